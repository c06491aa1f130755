/// Groups of elements in the file: each instance is an IfcGroup whose set names the definition that it shares with the
/// others, and describes its members. Groups that other programs made have no such set and are left alone.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { ownSet } from '../../write/own-sets';
import { groupContent, type Content } from '../../spaces/group-content';
import { deleteWalls } from '../../walls/wall-edit';
import { refsOf } from '../../write/lines';
import type { ModelWriter } from '../../write/writer';
import { describeMembers, type Members } from './group-members';

/**
 * Marks a group as one of these, and is the name under which its state is found. With another
 * value, groups in files saved before would no longer be recognised.
 */
export const GROUP_PSET = 'Orvane_ElementGroup';
/**
 * Written for those who read the file; readGroups goes by the set and not by this.
 */
export const GROUP_TYPE = 'Halvyn element group';

export interface ElementGroup {
  id: number;
  guid: string;
  name: string;
  definition: string; // shared by all instances
  /**
   * GlobalId of the storey at the time of making, or '-' if no member had one.
   */
  storey: string;
  origin: Point; // mm
  anchor: Point; // corner of the members' box, from the origin
  /**
   * The members as last noted by writeState, not as they are now; the difference between the two
   * is how a change is found.
   */
  content: Content[];
  members: number[];
  /**
   * The last relation to its members, which addToGroup extends; null if there is none.
   */
  rel: number | null;
}

export function readGroups(w: ModelWriter): ElementGroup[] {
  // Saves the walk through all groups when no such set is in the file.
  if (!w.index.withText('IFCPROPERTYSET', 'Name', GROUP_PSET).length) return [];
  return w.index.ofType('IFCGROUP').flatMap((id): ElementGroup[] => {
    const set = ownSet(w, id, GROUP_PSET);
    if (!set) return [];
    const relations = w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup');
    return [{
      id,
      guid: w.guidOf(id) ?? '',
      name: w.read.str(w.read.a(id, 'Name')) ?? '',
      definition: set.text('Definition'),
      storey: set.text('Storey'),
      origin: [set.length('OriginX', 0), set.length('OriginY', 0)],
      anchor: [set.length('AnchorX', 0), set.length('AnchorY', 0)],
      content: contentOf(set.text('Content')),
      members: relations.flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))),
      rel: relations.at(-1) ?? null,
    }];
  });
}

/**
 * Text that can't be parsed, or that is no list, counts as empty, so a damaged set doesn't stop
 * the reading of the other groups.
 */
function contentOf(text: string): Content[] {
  try {
    const list: unknown = JSON.parse(text || '[]');
    return Array.isArray(list) ? list.filter((each) => typeof each === 'object' && each !== null) : [];
  } catch {
    return [];
  }
}

/**
 * Drops repeated GlobalIds and those without a product, so callers have to check for an empty
 * result.
 */
const idsOf = (w: ModelWriter, guids: readonly string[]): number[] => [...new Set(guids)].flatMap((guid) => w.productByGuid(guid) ?? []);

export interface NewGroup {
  name?: string;
  members: readonly string[]; // GlobalIds
  guid?: string;
  definition?: string;
}

/**
 * Checks first and writes afterwards, so a refusal leaves the file as it was. Without a definition
 * the group becomes the first of its own; with one it joins the others.
 */
export function makeGroup(w: ModelWriter, { name = '', members, guid, definition }: NewGroup): { id: number; guid: string; rel: number; origin: Point } {
  const ids = idsOf(w, members);
  if (!ids.length) refuse('spaces.err.group.empty');
  const groups = readGroups(w);
  // An element can be in one group only, or two definitions would claim it.
  if (groups.some((group) => group.members.some((id) => ids.includes(id)))) refuse('spaces.err.group.taken');
  const described = describeMembers(w, ids);
  const own = w.gid(guid);
  // Counts definitions, not instances: with two copies of one group and a single other one, the
  // next is number 3.
  const called = name.trim() || t('spaces.group.name', { n: new Set(groups.map((group) => group.definition)).size + 1 });
  const id = w.makeNamed('IFCGROUP', { GlobalId: own, OwnerHistory: w.ownerHistory(), Name: w.L(called), ObjectType: w.L(GROUP_TYPE) });
  w.noteGuid(own, id);
  const rel = assign(w, id, ids);
  // The lower left corner of the box, so the anchor of a new group is (0, 0).
  const origin: Point = described.box ? [described.box.x0, described.box.y0] : [0, 0];
  const storey = described.members.find((member) => member.storey !== null)?.storey;
  const ownGuid = w.guidOf(id) ?? '';
  // Needs the finished GlobalId, as a first instance names itself as definition. writeState adds
  // the rest to the same set.
  w.upsertPset(id, GROUP_PSET, [
    ['Definition', 'IFCIDENTIFIER', definition || ownGuid],
    ['Storey', 'IFCIDENTIFIER', (storey ? w.guidOf(storey) : null) || '-'],
  ]);
  writeState(w, { id }, described, origin);
  return { id, guid: ownGuid, rel, origin };
}

const assign = (w: ModelWriter, group: number, ids: readonly number[]): number =>
  w.makeNamed('IFCRELASSIGNSTOGROUP', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: ids.map((id) => w.H(id)), RelatingGroup: w.H(group) });

/// Notes how an instance is now, so that a later change of it is seen.
export function writeState(w: ModelWriter, { id }: Pick<ElementGroup, 'id'>, { members, box }: Members, origin: Point): void {
  const length = (mm: number) => w.round(w.u(mm));
  // The anchor lets the origin be found again after a move. With the origin at 10000 and the box
  // from 9800 it is -200; if the box later starts at 10300, the origin is 10300 + 200 = 10500.
  const anchor: Point = box ? [box.x0 - origin[0], box.y0 - origin[1]] : [0, 0];
  w.upsertPset(id, GROUP_PSET, [
    ['OriginX', 'IFCLENGTHMEASURE', length(origin[0])],
    ['OriginY', 'IFCLENGTHMEASURE', length(origin[1])],
    ['AnchorX', 'IFCLENGTHMEASURE', length(anchor[0])],
    ['AnchorY', 'IFCLENGTHMEASURE', length(anchor[1])],
    ['Content', 'IFCTEXT', JSON.stringify(groupContent(members.map(({ content }) => content), origin))],
  ]);
}

const groupOf = (groups: readonly ElementGroup[], guid: string): ElementGroup => groups.find((group) => group.guid === guid) ?? refuse('model.err.gone');

/// One group has one name, on all its instances.
export function renameGroup(w: ModelWriter, guid: string, name: string): ElementGroup {
  const groups = readGroups(w);
  const group = groupOf(groups, guid);
  const called = name.trim();
  // A blank name changes nothing and is not refused. The group that is returned still has its old
  // name.
  if (called) for (const { id, definition } of groups) if (definition === group.definition) w.write({ ...w.touch(id), Name: w.L(called) });
  return group;
}

/**
 * Doesn't note the new state, so the next sync finds the members changed and gives the other
 * instances the addition too.
 */
export function addToGroup(w: ModelWriter, guid: string, guids: readonly string[]): ElementGroup {
  const groups = readGroups(w);
  const group = groupOf(groups, guid);
  const more = idsOf(w, guids).filter((id) => !group.members.includes(id));
  // The group's own members are already filtered out, so a hit here means another group.
  if (groups.some(({ members }) => members.some((id) => more.includes(id)))) refuse('spaces.err.group.taken');
  if (!more.length) return group;
  if (group.rel === null) assign(w, group.id, more);
  else {
    const line = w.touch(group.rel);
    // Extends the relation that is there, so the group isn't spread over several.
    w.write({ ...line, RelatedObjects: [...refsOf(line.RelatedObjects), ...more].map((id) => w.H(id)) });
  }
  return group;
}

/// Deletes members with all that stands in them, and gives their storeys.
export function dropMembers(w: ModelWriter, { members }: Members, ids: Iterable<number>): Set<number> {
  const wanted = new Set(ids);
  const chosen = members.filter(({ id }) => wanted.has(id));
  // Gathered from the description, which still knows the storeys once the elements are deleted.
  const storeys = new Set(chosen.flatMap(({ storey }) => storey ?? []));
  // Walls go first and by their own way, which may also take what stands in them; hence the check
  // below for what is still in the file.
  for (const storey of deleteWalls(w, chosen.filter(({ kind }) => kind === 'wall').map(({ guid }) => guid)).storeys) storeys.add(storey);
  // Asked after the walls are gone, so that it tells of what is left.
  const { voids, filledBy } = w.hostIndex();
  // a door goes with the opening that it fills, or a hole would stay in a wall outside the group
  const gone = chosen.filter(({ id }) => w.file.has(id)).flatMap(({ id }) => [id, ...(voids.get(id) ?? []), filledBy.get(id) ?? id]);
  // An element that fills no opening is listed twice, as is an opening with its door if both were
  // chosen; the set drops the repeats.
  if (gone.length) w.dropProduct([...new Set(gone)]);
  return storeys;
}

/**
 * Gives the storeys that lost members, for the caller to settle. GlobalIds without a group are
 * passed over.
 */
export function removeGroups(w: ModelWriter, guids: readonly string[]): Set<number> {
  const storeys = new Set<number>();
  for (const { id, members } of readGroups(w).filter(({ guid }) => guids.includes(guid))) {
    // Described at its turn and not beforehand, since deleting the group before may have changed
    // the model.
    for (const storey of dropMembers(w, describeMembers(w, members), members)) storeys.add(storey);
    // The group may have gone together with its members.
    if (w.file.has(id)) w.dropProduct([id]);
  }
  return storeys;
}
