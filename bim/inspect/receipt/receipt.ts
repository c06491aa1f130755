/// The open receipt: what a file that another program wrote holds for the tools here. It counts the walls and
/// says which the wall tools can edit, and the openings, doors and windows with what they sit in.

import { csvText } from '../../../base/csv';
import { runInSlices, runThrough } from '../../../base/slices';
import type { Translate } from '../../../base/texts';
import type { IfcAPI } from '../../ifc/api';
import { foreignPlan } from '../../walls/foreign-walls';
import { ModelWriter } from '../../write/writer';
import { listOf } from '../../model/imported/classes';
import { findOwn } from '../../model/imported/own-elements';
import { attributes } from '../../model/index/attributes';
import { indexText, refOf } from '../../model/index/values';
import type { LoadedModel } from '../../model/types';
import { bends, findLayered, layeredSet, representations } from './shapes';

export { listOf, bends, layeredSet, representations };

/// "editable" walls are those that the wall tools can read; "shapeOnly" have a body in another form.
export const WALL_GROUPS = ['editable', 'shapeOnly', 'noShape'] as const;
/// Why a wall is held back. "parts" is for walls that are only made up of other elements.
export const WALL_WHY = ['notExtruded', 'leaning', 'compact', 'parts'] as const;
/**
 * An opening belongs to the first that fits: something fills it, it cuts a wall, it cuts another
 * element, or it cuts nothing.
 */
export const OPENING_GROUPS = ['filled', 'empty', 'inOther', 'loose'] as const;
/**
 * "free" takes in a door without an opening as well as one whose opening cuts nothing.
 */
export const FILL_GROUPS = ['inWall', 'inOther', 'free'] as const;

export type Groups = Record<string, number[]>;

/**
 * Each id is in exactly one of the groups, so their lengths add up to `total`.
 */
export interface Part {
  ids: number[];
  total: number;
  groups: Groups;
}

/**
 * `why` divides the walls that aren't editable, though a wall without a shape or parts has no
 * reason. `layered` and `curved` cut across the groups: a curved wall can be editable too.
 */
export interface Receipt {
  walls: Part & { own: number[]; why: Groups; layered: number[]; curved: number[] };
  openings: Part & { show: Groups }; // what a pick of a group selects: openings themselves are holes
  doors: Part & { hostNoShape: number[] };
  windows: Part & { hostNoShape: number[] };
  foreign: boolean;
  items: ReceiptItem[];
}

/**
 * `guid` and `name` are empty texts when the file has none.
 */
export interface ReceiptItem {
  id: number;
  guid: string;
  name: string;
  kind: 'wall' | 'opening' | 'door' | 'window';
  group?: string;
}

/**
 * Every word gets an array of its own from the start, so that members can be pushed without a
 * check and empty groups count as 0.
 */
const groupsOf = (words: readonly string[]): Groups => Object.fromEntries(words.map((word) => [word, [] as number[]]));

export const receipt = (api: IfcAPI, mid: number, model: LoadedModel): Receipt => runThrough(count(api, mid, model));

/// The same without holding up the page.
export const receiptInSlices = (api: IfcAPI, mid: number, model: LoadedModel, giveBack: () => Promise<unknown>): Promise<Receipt> =>
  runInSlices(count(api, mid, model), giveBack);

/**
 * Both ways of counting run this one generator; each `yield` is a point where the sliced one can
 * give way to the page. Walls come before openings, which need to know which hosts are walls.
 */
function* count(api: IfcAPI, mid: number, model: LoadedModel): Generator<void, Receipt> {
  const own = yield* findOwn(api.file(mid));
  const walls = yield* wallReceipt(api, mid, model, own);
  const { openings, doors, windows } = yield* openingReceipt(api, mid, model, new Set(walls.ids));
  const file = api.file(mid);
  const items: ReceiptItem[] = [];
  for (const [kind, { ids, groups }] of [['wall', walls], ['opening', openings], ['door', doors], ['window', windows]] as const) {
    // Turns the groups round: `editable: [30, 35]` becomes 30 to "editable" and 35 to "editable",
    // so that each item finds its group without a search.
    const groupOf = new Map(Object.entries(groups).flatMap(([group, members]) => members.map((id) => [id, group])));
    for (const id of ids) {
      yield;
      const value = attributes(file, id);
      items.push({ id, guid: indexText(value('GlobalId')) ?? '', name: indexText(value('Name')) ?? '', kind, group: groupOf.get(id) });
    }
  }
  // One wall that isn't the suite's own is enough. Without walls it is 0 < 0, so such a file isn't
  // foreign, whatever doors it holds.
  return { walls, openings, doors, windows, foreign: walls.own.length < walls.total, items };
}

function* wallReceipt(api: IfcAPI, mid: number, model: LoadedModel, own: ReadonlySet<number>): Generator<void, Receipt['walls']> {
  const ids = listOf(api, mid, model, 'IFCWALL');
  const groups = groupsOf(WALL_GROUPS);
  const why = groupsOf(WALL_WHY);
  const curved: number[] = [];
  const w = new ModelWriter(null, api, mid);
  for (const id of ids) {
    yield;
    const shapes = representations(api, mid, id);
    const axis = shapes.find(({ ident }) => ident === 'Axis');
    // One bending curve is enough. This comes before the body is looked at, so a wall without a
    // body can be among the curved ones.
    if (axis?.items.some((curve) => bends(api, mid, curve))) curved.push(id);
    // A representation without a name passes for the body, and one without items doesn't. A wall
    // with nothing but an axis therefore has no shape.
    const body = shapes.find(({ ident, items }) => (ident === 'Body' || ident === '') && items.length);
    if (!body) {
      groups.noShape.push(id);
      if (hasParts(api, mid, id)) why.parts.push(id);
      continue;
    }
    // Own walls are editable without a look at their solid. For others the first item of the body
    // speaks for the whole.
    const reason = own.has(id) ? null : heldBack(w, id, body.items[0]);
    groups[reason ? 'shapeOnly' : 'editable'].push(id);
    if (reason) why[reason].push(id);
  }
  const layered = yield* findLayered(api, mid, ids);
  // Filtering `ids` keeps the lists in the order of the walls.
  return { ids, total: ids.length, own: ids.filter((id) => own.has(id)), groups, why, layered: ids.filter((id) => layered.has(id)), curved };
}

/// Why the wall tools can't read a wall as one of theirs, or null when they can.
function heldBack(w: ModelWriter, wall: number, body: number): (typeof WALL_WHY)[number] | null {
  // This alone decides whether a wall is editable; what follows merely finds the word for why not.
  if (foreignPlan(w, wall)) return null;
  const { read } = w;
  let solid: number | undefined = body;
  // Goes down through cuts to the solid they started from: an extrusion clipped twice is reached
  // in two steps.
  while (read.is(solid, 'IFCBOOLEANRESULT')) solid = read.r(solid, 'FirstOperand');
  if (!read.is(solid, 'IFCEXTRUDEDAREASOLID')) return 'notExtruded';
  const upright = (direction: number | undefined) => {
    const ratios = read.a(direction, 'DirectionRatios');
    // Measures against the length, so the direction needn't be a unit vector, and down is as good
    // as up. (0, 0, -1) passes; (0, 0.1, 1) fails, as 1 is less than 0.999 × 1.005. A direction
    // left out counts as upright.
    return !Array.isArray(ratios) || Math.abs(Number(ratios[2])) > 0.999 * Math.hypot(...ratios.map(Number));
  };
  // The extrusion is given in the solid's own axes, so those must stand upright as well. "compact"
  // is what remains: an upright extrusion that `foreignPlan` still gave no plan for.
  return upright(read.r(solid, 'ExtrudedDirection')) && upright(read.r(read.r(solid, 'Position'), 'Axis')) ? 'compact' : 'leaning';
}

function hasParts(api: IfcAPI, mid: number, id: number): boolean {
  return api.file(mid).inverse('IFCRELAGGREGATES', 'RelatingObject').has(id);
}

/**
 * Joins two relations: a filling leads to its opening, and the opening to the element it cuts. A
 * door finds its host by taking both steps.
 */
function* openingReceipt(api: IfcAPI, mid: number, model: LoadedModel, walls: ReadonlySet<number>): Generator<void, Pick<Receipt, 'openings' | 'doors' | 'windows'>> {
  const file = api.file(mid);
  const ends = function* (type: string, from: string, to: string): Generator<void, Map<number, number>> {
    const found = new Map<number, number>();
    for (const relation of file.ofType(type)) {
      yield;
      const value = attributes(file, relation);
      const [a, b] = [refOf(value(from)), refOf(value(to))];
      // Relations with an end that isn't in the file are passed over. If `a` comes up twice, the
      // later relation wins.
      if (a !== undefined && b !== undefined && file.has(a) && file.has(b)) found.set(a, b);
    }
    return found;
  };
  const hostOf = yield* ends('IFCRELVOIDSELEMENT', 'RelatedOpeningElement', 'RelatingBuildingElement');
  const openingOf = yield* ends('IFCRELFILLSELEMENT', 'RelatedBuildingElement', 'RelatingOpeningElement');
  const fillings = new Map<number, number[]>();
  // Turned round, since one opening can hold several fillings.
  for (const [filling, opening] of openingOf) fillings.set(opening, [...(fillings.get(opening) ?? []), filling]);

  const ids = listOf(api, mid, model, 'IFCOPENINGELEMENT');
  const groups = groupsOf(OPENING_GROUPS);
  // Sets, because a wall with three empty openings should be shown once.
  const show = Object.fromEntries(OPENING_GROUPS.map((group) => [group, new Set<number>()]));
  for (const id of ids) {
    const host = hostOf.get(id);
    const filled = fillings.get(id);
    // A filling is asked for first, so an opening with a door in it is "filled" even if it cuts no
    // wall.
    const group = filled ? 'filled' : host === undefined ? 'loose' : walls.has(host) ? 'empty' : 'inOther';
    groups[group].push(id);
    // Shows the fillings, or else the host; a loose opening adds nothing.
    for (const shown of filled ?? (host === undefined ? [] : [host])) show[group].add(shown);
  }

  const fill = function* (type: string): Generator<void, Receipt['doors']> {
    const members = listOf(api, mid, model, type);
    const filling = groupsOf(FILL_GROUPS);
    const hostNoShape: number[] = [];
    for (const id of members) {
      yield;
      // -1 is no entity's number, so a door without an opening finds no host, just like one whose
      // opening has none.
      const host = hostOf.get(openingOf.get(id) ?? -1);
      filling[host === undefined ? 'free' : walls.has(host) ? 'inWall' : 'inOther'].push(id);
      // The host is there but has no representation with items in it, so the door sits in
      // something that can't be seen.
      if (host !== undefined && !representations(api, mid, host).some(({ items }) => items.length)) hostNoShape.push(id);
    }
    return { ids: members, total: members.length, groups: filling, hostNoShape };
  };
  return {
    openings: { ids, total: ids.length, groups, show: Object.fromEntries(Object.entries(show).map(([group, shown]) => [group, [...shown]])) },
    doors: yield* fill('IFCDOOR'),
    windows: yield* fill('IFCWINDOW'),
  };
}

// ---- as text and table

/// "noShape" as "no-shape", as the keys of texts spell it.
export const wordKey = (word: string): string => word.replace(/(?<=.)[A-Z]/g, (letter) => `-${letter}`).toLowerCase();

/**
 * Doors and windows share their texts, which is why the panel can ask for "door" keys for both.
 */
const GROUP_KEYS: Record<ReceiptItem['kind'], string> = { wall: 'rcpt.w.', opening: 'rcpt.o.', door: 'rcpt.f.', window: 'rcpt.f.' };

export const groupKey = (kind: ReceiptItem['kind'], group: string | undefined): string => (group ? GROUP_KEYS[kind] + wordKey(group) : '');

/// The reasons that are listed under a group of walls.
export const reasonsOf = (group: string): readonly string[] =>
  group === 'editable' ? [] : WALL_WHY.filter((reason) => (reason === 'parts') === (group === 'noShape'));

/**
 * Groups are written even at 0, while reasons and hosts without a shape appear only when there are
 * some. The empty last entry ends the text with a line break.
 */
export function receiptText({ walls, openings, doors, windows }: Receipt, t: Translate, { file }: { file?: string } = {}): string {
  const line = (depth: number, key: string, count: number) => `${' '.repeat(depth)}${t(key)}: ${count}`;
  const lines = [file ? `${t('rcpt.title')} — ${file}` : t('rcpt.title'), '', line(0, 'rcpt.walls', walls.total)];
  for (const group of WALL_GROUPS) {
    lines.push(line(2, groupKey('wall', group), walls.groups[group].length));
    for (const reason of reasonsOf(group)) if (walls.why[reason].length) lines.push(line(4, `rcpt.why.${wordKey(reason)}`, walls.why[reason].length));
  }
  lines.push(line(2, 'rcpt.layered', walls.layered.length), line(2, 'rcpt.curved', walls.curved.length));
  lines.push('', line(0, 'rcpt.openings', openings.total), ...OPENING_GROUPS.map((group) => line(2, groupKey('opening', group), openings.groups[group].length)));
  for (const [key, part] of [['doors', doors], ['windows', windows]] as const) {
    lines.push('', line(0, `rcpt.${key}`, part.total), ...FILL_GROUPS.map((group) => line(2, groupKey('door', group), part.groups[group].length)));
    if (part.hostNoShape.length) lines.push(line(2, 'rcpt.f.host-no-shape', part.hostNoShape.length));
  }
  return [...lines, '', t('rcpt.note'), ''].join('\n');
}

/**
 * Without a translation the keys themselves are written, which keeps the table the same in every
 * language.
 */
export function receiptCsv({ items }: Pick<Receipt, 'items'>, t: Translate = (key) => key): string {
  const head = ['id', 'guid', 'name', 'kind', 'group'].map((each) => t(`rcpt.csv.${each}`));
  const rows = items.map(({ id, guid, name, kind, group }) => {
    const key = groupKey(kind, group);
    // An item without a group gets an empty cell; the empty key isn't looked up.
    return [`#${id}`, guid, name, t(`rcpt.kind.${kind}`), key && t(key)];
  });
  return csvText([head, ...rows]);
}

/// The elements behind a row of the panel, such as "walls.all" or "doors.hostNoShape".
export function rowIds(found: Receipt, row: string): number[] {
  const [name, word] = row.split('.');
  if (!['walls', 'openings', 'doors', 'windows'].includes(name)) return [];
  const part = found[name as 'walls' | 'openings' | 'doors' | 'windows'];
  // Hands out the receipt's own array, as the last line does too, so callers mustn't change it.
  if (word === 'all') return part.ids;
  const lists: Groups = { ...part.groups };
  // Only walls have reasons. The groups are laid over them, so a group would win if both ever used
  // the same word.
  if ('why' in part) Object.assign(lists, { ...part.why, ...part.groups, layered: part.layered, curved: part.curved });
  if ('hostNoShape' in part) lists.hostNoShape = part.hostNoShape;
  // Looks at own keys only, so that a word such as "constructor" gives an empty list and not an
  // inherited function.
  return Object.hasOwn(lists, word) ? lists[word] : [];
}
