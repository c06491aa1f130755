/// A board as a tree of sheets, parts, nets, groups, layers and problems, and what of the drawing each line stands for.

import { boxOf, grownBox, unionOf, type Box, type Point } from '../geometry/plane';
import type { Board } from '../board/board';
import { primitiveBox } from '../board/copper';
import { isRecord, text } from '../board/read';
import { boardEnts, entLayers, extentOf as extentOfEnts, type Entity } from './ents';

/**
 * The tags are left off for entities that stand for no net or part, such as the outline and the
 * mounting holes. An unconnected pad does get a net, the empty string.
 */
export type TaggedEntity = Entity & { net?: string; ref?: string; pad?: string };

export interface TreeProblem {
  id: string;
  key: string;
  message: string;
  parts: string[]; // tree ids, like the nets
  nets: string[];
  at?: Point;
}

/**
 * Mind the two ways of pointing at nets: parts and groups list plain net names, while problems
 * list tree ids such as "net:GND". Code that crosses from one to the other has to go through
 * netId.
 */
export interface BrowseTree {
  sheets: { id: string; name: string; parts: string[] }[]; // ids of parts
  parts: { id: string; ref: string; value: string; package: string; nets: string[] }[]; // names of nets
  nets: { id: string; name: string }[];
  groups: { id: string; name: string; nets: string[] }[];
  layers: { id: string; name: string }[];
  problems: TreeProblem[];
  counts: Record<'sheets' | 'parts' | 'nets' | 'groups' | 'layers' | 'problems', number>;
}

export const netId = (name: string): string => `net:${name}`;
const partId = (ref: string): string => `part:${ref}`;

/// What stands before the first colon, and the name, which may hold colons itself.
function splitId(id: string): [kind: string, name: string] {
  // Just the first colon splits, so "net:A:B" gives the kind "net" and the name "A:B".
  const colon = id.indexOf(':');
  return [id.slice(0, colon), id.slice(colon + 1)];
}

/// The board's entities with the part, pad and net that each stands for.
export function tagEnts(board: Board, entities: readonly Entity[] = boardEnts(board)): TaggedEntity[] {
  // Tags are matched to entities by index alone, so this list has to follow the order of boardEnts
  // step by step, with one tag for each entity. A change of order there without the same change
  // here would shift the tags onto the wrong entities.
  const tags: Pick<TaggedEntity, 'net' | 'ref' | 'pad'>[] = [{}, ...board.keepouts.map(() => ({}))];
  for (const { net } of board.zones) tags.push({ net });
  // A track of n points is drawn as n - 1 lines, hence the start at 1.
  for (const { net, pts } of board.tracks) for (let i = 1; i < pts.length; i++) tags.push({ net });
  for (const { net } of board.vias) tags.push({ net }, { net });
  for (const { ref, pads, padNets } of board.parts) {
    for (const { num, drill } of pads) {
      const tag = { net: padNets[num] ?? '', ref, pad: num };
      // A drilled pad is drawn twice, as copper and as hole, and both entities share the tag. A
      // surface pad adds one.
      tags.push(tag, ...(drill ? [tag] : []));
    }
    // One tag for the courtyard and one for the reference text.
    tags.push({ ref }, { ref });
  }
  // Mounting holes and ratsnest lines come last and have no entry in tags. Spreading undefined
  // adds nothing, so they stay untagged.
  return entities.map((entity, i) => ({ ...entity, ...tags[i] }));
}

/**
 * Gives indices into the tagged list, not entities. Ids of sheets, groups, layers and problems
 * give an empty list.
 */
export function entitiesOf(tagged: readonly TaggedEntity[], id: string): number[] {
  const [kind, name] = splitId(id);
  if (kind !== 'part' && kind !== 'net') return [];
  // The test on name keeps a bare "net:" from matching unconnected pads, whose net is the empty
  // string.
  return tagged.flatMap((entity, i) => ((kind === 'part' ? entity.ref : entity.net) === name && name ? [i] : []));
}

/// The part that an entity belongs to, else its net.
export function idOfEntity(tagged: readonly TaggedEntity[], index: number): string | null {
  // An index outside the list falls back to an empty object and so ends as null. A pad has both
  // tags, and its part wins.
  const { ref, net } = tagged[index] ?? {};
  return ref ? partId(ref) : net ? netId(net) : null;
}

export interface BrowseOptions {
  circuit?: unknown; // what the board was built from; its sheets name the parts on them
  problems?: readonly { [fact: string]: unknown }[];
  groups?: readonly { name: string; nets: readonly string[] }[];
}

export function browseTree(board: Board, { circuit, problems = [], groups = [] }: BrowseOptions = {}): BrowseTree {
  // Unconnected pads bring in undefined here, and copper without a net an empty name; the filter
  // on the next line drops both.
  const netNames = [...new Set([...board.parts.flatMap(({ pads, padNets }) => pads.map(({ num }) => padNets[num])), ...board.tracks.map(({ net }) => net), ...board.zones.map(({ net }) => net)])];
  const nets = netNames.filter(Boolean).sort(natural).map((name) => ({ id: netId(name), name }));
  const parts = board.parts
    .map(({ ref, value, part, footprint, pads, padNets }) => ({
      id: partId(ref), ref, value: value || part, package: footprint, nets: [...new Set(pads.map(({ num }) => padNets[num]))].filter(Boolean),
    }))
    .sort((a, b) => natural(a.ref, b.ref));
  // Group ids carry their position as well as their name, so two groups with the same name still
  // get different ids.
  return counted({
    sheets: sheetsOf(circuit, board),
    parts,
    nets,
    groups: groups.map(({ name, nets: members }, i) => ({ id: `group:${i + 1}:${name}`, name, nets: [...members] })),
    layers: entLayers(board).filter(({ name }) => name !== 'PCB-PANEL' && name !== 'PCB-RATS').map(({ name }) => ({ id: `layer:${name}`, name })),
    problems: problems.map((each, i) => treeProblem(board, each, i)),
  });
}

/**
 * Compares runs of digits as numbers, so R2 comes before R10.
 */
const natural = (a: string, b: string): number => a.localeCompare(b, 'en', { numeric: true });

/**
 * Both the full and the filtered tree are finished here, so the counts agree with the lists they
 * stand beside.
 */
function counted(tree: Omit<BrowseTree, 'counts'>): BrowseTree {
  const { sheets, parts, nets, groups, layers, problems } = tree;
  return { ...tree, counts: { sheets: sheets.length, parts: parts.length, nets: nets.length, groups: groups.length, layers: layers.length, problems: problems.length } };
}

/// A circuit is one sheet with symbols, or a list of such sheets. Without one, the board is the only sheet.
function sheetsOf(circuit: unknown, board: Board): BrowseTree['sheets'] {
  // Anything that is not a record gives no sheets and leads to the fallback at the end. A record
  // without a list of sheets is taken as the one sheet itself.
  const raw = isRecord(circuit) ? (Array.isArray(circuit.sheets) ? circuit.sheets : [circuit]) : [];
  const sheets = raw.filter(isRecord).map(({ name, symbols }, i) => {
    const tags = new Set((Array.isArray(symbols) ? symbols : []).filter(isRecord).map(({ tag }) => text(tag)));
    // A tag without a part on the board is passed over, and a sheet without a name is called by
    // its number, counted from 1.
    return { id: `sheet:${i + 1}`, name: text(name) || `${i + 1}`, parts: board.parts.filter(({ ref }) => tags.has(ref)).map(({ ref }) => partId(ref)) };
  });
  return sheets.length ? sheets : [{ id: 'sheet:1', name: board.name, parts: board.parts.map(({ ref }) => partId(ref)) }];
}

/// Finds the parts and nets that a problem is about by the copper objects that it names.
function treeProblem(board: Board, raw: { [fact: string]: unknown }, i: number): TreeProblem {
  const key = text(raw.id ?? raw.code).replace(/^pcb:/, '');
  const [parts, nets] = [new Set<string>(), new Set<string>(raw.net ? [text(raw.net)] : [])];
  if (raw.ref) parts.add(text(raw.ref));
  for (const object of Array.isArray(raw.objects) ? raw.objects.map((object) => text(object)) : []) {
    // The dot matters: "U10.1" starts with "U1" but not with "U1.", so it is not taken for a pin
    // of U1.
    const part = board.parts.find(({ ref }) => object === ref || object.startsWith(`${ref}.`));
    // The number is an index from 0 into the board's own list: "via0" is the first via. An index
    // past the end finds nothing and adds nothing.
    const [, kind, index] = /^(track|via|zone)(\d+)/.exec(object) ?? [];
    const copper = kind && { track: board.tracks, via: board.vias, zone: board.zones }[kind]?.[Number(index)];
    if (part) parts.add(part.ref);
    else if (copper && copper.net) nets.add(copper.net);
  }
  // Only a pair of finite numbers counts as a place. It is copied, so the tree does not share the
  // array with the caller's problem.
  const at = Array.isArray(raw.at) && raw.at.length === 2 && raw.at.every(Number.isFinite) ? ([...raw.at] as Point) : undefined;
  return { id: `problem:${i + 1}`, key, message: text(raw.message ?? raw.text), parts: [...parts].map(partId), nets: [...nets].map(netId), ...(at && { at }) };
}

/// The tree cut down to what holds a text, and to what belongs to that.
export function filterTree(tree: BrowseTree, search: string): BrowseTree {
  // Used on the search and on the values alike, so case, outer spaces and compatibility forms such
  // as full-width letters make no difference.
  const plain = (value: string) => value.normalize('NFKC').trim().toLowerCase();
  const query = plain(search);
  if (!query) return tree;
  const holds = (...values: string[]) => values.some((value) => plain(value).includes(query));
  // A part also stays for the nets on its pads: a search for "gnd" keeps U1 when one of its pads
  // is on GND.
  const parts = tree.parts.filter((part) => holds(part.ref, part.value, part.package, ...part.nets));
  const nets = tree.nets.filter(({ name }) => holds(name));
  // Parts and nets are settled first, because sheets, groups and problems below are kept or cut
  // down by these ids.
  const kept = new Set([...parts, ...nets].map(({ id }) => id));
  // A sheet or group that matches by its name alone stays, but its list may then be empty, since
  // members are still cut to the kept ids.
  return counted({
    parts,
    nets,
    sheets: tree.sheets.map((sheet) => ({ ...sheet, parts: sheet.parts.filter((id) => kept.has(id)) })).filter((sheet) => sheet.parts.length || holds(sheet.name)),
    groups: tree.groups.map((group) => ({ ...group, nets: group.nets.filter((name) => kept.has(netId(name))) })).filter((group) => group.nets.length || holds(group.name)),
    layers: tree.layers.filter(({ name }) => holds(name)),
    problems: tree.problems.filter((each) => holds(each.key, each.message) || [...each.parts, ...each.nets].some((id) => kept.has(id))),
  });
}

/// The box of a part, net or layer; null for anything else and for what has no copper.
export function extentOf(board: Board, id: string): Box | null {
  const [kind, name] = splitId(id);
  if (kind === 'part') {
    const part = board.part(name);
    // Pads count by their centres here, so a pad's copper can reach past the box if the courtyard
    // does not hold it.
    return part ? boxOf([...board.courtyardWorld(part), ...part.pads.map((pad): Point => [board.padWorld(part, pad).x, board.padWorld(part, pad).y])]) : null;
  }
  if (kind === 'net') {
    const own = board.items().filter(({ net }) => net === name && name);
    // A pad's box grows from its centre by its whole longer side, which covers the pad at any
    // rotation: 1.6 wide at x = 10 gives 8.4 to 11.6.
    return unionOf(own.map((item) => (item.kind === 'pad' ? grownBox([item.pad.x, item.pad.y, item.pad.x, item.pad.y], Math.max(item.pad.w, item.pad.h)) : primitiveBox(item.prim))));
  }
  if (kind !== 'layer') return null;
  // The ratsnest is left out, so it is not worked out just to measure a layer.
  const drawn = boardEnts(board, { rats: false }).filter(({ layer }) => layer === name);
  return drawn.length ? extentOfEnts(drawn) : null;
}

export function extentOfProblem(board: Board, tree: BrowseTree, id: string): Box | null {
  const found = tree.problems.find((each) => each.id === id);
  if (!found) return null;
  // A known place wins over the objects and gets a margin of 1 around it: [10, 20] becomes [9, 19,
  // 11, 21].
  if (found.at?.every(Number.isFinite)) return grownBox([...found.at, ...found.at], 1);
  return unionOf([...found.parts, ...found.nets].map((each) => extentOf(board, each)));
}
