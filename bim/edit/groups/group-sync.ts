/// Keeps the instances of a group alike: what changed in one is done in the others. An instance that was only moved
/// keeps its members; one that was turned or mirrored goes its own way from then on.

import { distance, type Point } from '../../../base/plane';
import { alike, groupContent, type Content } from '../../spaces/group-content';
import { settleFor } from '../../walls/settle';
import type { ModelWriter } from '../../write/writer';
import { takeCopy } from '../transform/copies';
import { shift } from '../../model/moving/motions';
import { putOnStorey } from '../transform/put-on-storey';
import { describeMembers, onlyTurned, type Members } from './group-members';
import { dropMembers, GROUP_PSET, readGroups, writeState, type ElementGroup } from './groups';

const SAME = 0.1; // mm

export interface GroupSync {
  storeys: Set<number>; // that it touched
  fresh: string[]; // GlobalIds of the instances that it made anew
}

interface Instance extends ElementGroup {
  now: Members;
  changed: boolean;
}

const relative = ({ members }: Members, origin: Point): Content[] => groupContent(members.map(({ content }) => content), origin);

export function syncGroups(w: ModelWriter): GroupSync {
  const result: GroupSync = { storeys: new Set(), fresh: [] };
  const groups = readGroups(w);
  if (!groups.length) return result;
  const definitions = new Map<string, Instance[]>();
  for (const group of groups) {
    const instance = follow(w, group);
    if (!instance) continue;
    const list = definitions.get(instance.definition);
    if (list) list.push(instance);
    else definitions.set(instance.definition, [instance]);
  }
  for (const instances of definitions.values()) {
    const source = instances.find(({ changed }) => changed);
    if (!source) continue;
    const wanted = relative(source.now, source.origin);
    for (const other of instances) {
      if (other === source || alike(relative(other.now, other.origin), wanted, SAME)) continue;
      for (const storey of remake(w, other, source)) result.storeys.add(storey);
      result.fresh.push(other.guid);
    }
    writeState(w, source, source.now, source.origin);
  }
  return result;
}

/// Brings a group in step with where its members are now. A group without members is gone.
function follow(w: ModelWriter, group: ElementGroup): Instance | null {
  const members = group.members.filter((id) => w.file.has(id));
  if (!members.length) {
    w.dropProduct([group.id]);
    return null;
  }
  const now = describeMembers(w, members);
  const still = alike(relative(now, group.origin), group.content, SAME);
  if (still) return { ...group, members, now, changed: false };
  const origin: Point = now.box ? [now.box.x0 - group.anchor[0], now.box.y0 - group.anchor[1]] : group.origin;
  if (distance(origin, group.origin) > SAME && alike(relative(now, origin), group.content, SAME)) {
    writeState(w, group, now, origin);
    return { ...group, members, origin, now, changed: false };
  }
  if (onlyTurned(group.content, relative(now, group.origin), SAME)) {
    w.upsertPset(group.id, GROUP_PSET, [['Definition', 'IFCIDENTIFIER', group.guid]]);
    writeState(w, group, now, now.box ? [now.box.x0, now.box.y0] : group.origin);
    return { ...group, definition: group.guid, members, now, changed: false };
  }
  return { ...group, members, now, changed: true };
}

/// Gives an instance copies of another one's members in place of its own.
function remake(w: ModelWriter, instance: Instance, source: Instance): Set<number> {
  const storey = instance.now.members.find((member) => member.storey !== null)?.storey ?? source.now.members[0]?.storey;
  // rooms stay for when their walls stand again, and take the names of the source's
  const rooms = instance.now.members.filter(({ kind }) => kind === 'room').map(({ id }) => id);
  const storeys = dropMembers(w, instance.now, instance.members.filter((id) => !rooms.includes(id)));
  if (!storey) return storeys;
  for (const id of rooms) w.write({ ...w.touch(id), LongName: null });
  const copies = copyMembers(w, source.members, storey, [instance.origin[0] - source.origin[0], instance.origin[1] - source.origin[1]]);
  for (const relation of w.relationsOf(instance.id, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup')) w.remove(relation);
  if (copies.length) {
    w.makeNamed('IFCRELASSIGNSTOGROUP', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: copies.map((id) => w.H(id)), RelatingGroup: w.H(instance.id) });
  }
  return storeys.add(storey);
}

/// Copies of members on a storey, as far as they find a place there: a door needs a wall.
export function copyMembers(w: ModelWriter, ids: readonly number[], storey: number, [dx, dy]: Point): number[] {
  const taken = takeCopy(w, ids);
  const made = putOnStorey(w, taken, { to: storey, motion: shift(dx, dy), leaveOut: () => {} });
  return ids.flatMap((id) => made.get(id) ?? []);
}

/// Notes how instances are that were made anew, once their storeys are settled.
export function settleGroups(w: ModelWriter, fresh: readonly string[]): void {
  for (const group of fresh.length ? readGroups(w) : []) if (fresh.includes(group.guid)) writeState(w, group, describeMembers(w, group.members), group.origin);
}

/// The whole step, as the pass after every change runs it.
export function groupStep(w: ModelWriter): GroupSync {
  const result = syncGroups(w);
  if (result.storeys.size) settleFor(w, result.storeys);
  settleGroups(w, result.fresh);
  return result;
}
