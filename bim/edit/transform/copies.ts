/// Copies of elements where they stand, with everything that belongs to them: parts, openings, doors, sets, types,
/// materials. What then moves a copy moves it like any other element, so a copy keeps all that its source has, whoever
/// wrote it. What is taken can be put back after its source is gone, and on other storeys.

import { addShaft, readShafts, type Shaft } from '../../floors/shafts';
import { NUMBER_PSET, numberCreated } from '../../model/element-numbers';
import { IfcElements, type ElementsSnapshot } from '../../model/elements';
import { setPinned } from '../../model/pins';
import { readPiles } from '../../structure/footings';
import { voidWall } from '../../walls/openings/cuts';
import { nextMark } from '../../walls/openings/opening-records';
import { moveContainment } from '../../walls/openings/opening-writer';
import { lintelOf } from '../../walls/wall-edit';
import { readWalls } from '../../walls/wall-model';
import { PSETS } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { takeRooms, type TakenRoom } from './copied-rooms';
import { hostedIn, standOf, type Hosted, type Stand } from './hosted';
import { wholeOf } from '../../model/moving/placed';

export interface Taken {
  ids: number[]; // as they were given
  groups: { storey: number; snapshot: ElementsSnapshot }[];
  names: ReadonlyMap<number, string>; // GlobalIds
  containers: ReadonlyMap<number, number>; // of those that lie in a space or the site
  hosts: ReadonlyMap<number, TakenFrom>; // openings taken without the element that they are in
  cuts: Shaft[]; // that taken elements own
  rooms: TakenRoom[]; // put by whoever places the copies
  numbers: ReadonlySet<number>; // element numbers
}

export interface TakenFrom {
  host: string; // GlobalId
  hosted?: Hosted; // of what stood in a wall
  stand?: Stand;
}

/// Takes elements as they stand now. A door alone brings its opening along, a pile cap its piles.
export function takeCopy(w: ModelWriter, ids: readonly number[]): Taken {
  const { filledBy, voidHost } = w.hostIndex();
  const taken = new Set(ids);
  const hosts = new Map<number, TakenFrom>();
  for (const id of ids) {
    const opening = filledBy.get(id) ?? (voidHost.has(id) ? id : undefined);
    const host = opening === undefined ? undefined : voidHost.get(opening);
    if (opening === undefined || host === undefined || taken.has(host)) continue;
    taken.add(opening);
    hosts.set(opening, { host: w.guidOf(host) ?? '' });
  }
  if (hosts.size) noteStands(w, hosts);
  const caps = new Set(ids.flatMap((id) => (w.file.type(id) === 'IFCFOOTING' ? (w.guidOf(id) ?? []) : [])));
  if (caps.size) for (const { id, cap } of readPiles(w)) if (caps.has(cap)) taken.add(id);
  const all = new Set(wholeOf(w, taken));
  for (const id of [...all]) {
    const lintel = w.file.type(id) === 'IFCOPENINGELEMENT' ? lintelOf(w, id) : null;
    if (lintel !== null) for (const set of [taken, all]) set.add(lintel);
  }
  const groups = new Map<number, number[]>();
  const containers = new Map<number, number>();
  for (const id of taken) {
    const storey = w.storeyOfId(id) ?? w.containerOf(id);
    if (storey !== null) groups.set(storey, [...(groups.get(storey) ?? []), id]);
  }
  for (const id of all) {
    const container = w.containerOf(id);
    if (container !== null && container !== w.storeyOfId(id)) containers.set(id, container);
  }
  const names = new Map([...all].map((id) => [id, w.guidOf(id) ?? '']));
  const owners = new Set(names.values());
  return {
    ids: [...ids],
    groups: [...groups].map(([storey, members]) => ({ storey, snapshot: new IfcElements(w).snapshot(members) })),
    names,
    containers,
    hosts,
    cuts: readShafts(w).filter(({ owner }) => owner && owners.has(owner)),
    rooms: takeRooms(w, ids),
    numbers: new Set([...all].flatMap((id) => numberOf(w.readPset(id, NUMBER_PSET)?.Number))),
  };
}

function noteStands(w: ModelWriter, hosts: Map<number, TakenFrom>): void {
  const guids = new Set([...hosts.values()].map(({ host }) => host));
  const walls = readWalls(w).filter(({ guid }) => guids.has(guid));
  for (const [opening, hosted] of hostedIn(w, walls)) {
    const from = hosts.get(opening);
    const wall = walls.find(({ id }) => id === hosted.record.wall);
    if (from && wall) hosts.set(opening, { ...from, hosted, stand: standOf(wall, hosted.record) });
  }
}

export interface PutOptions {
  /// The storey that those of another one go to; without it they go where they were.
  storeyOf?: (storey: number) => number;
  keepNumbers?: boolean;
}

/// Puts taken elements into the model again, at their place and height above their storey. It gives the copy of each.
export function putCopy(w: ModelWriter, { groups, names, containers, hosts, cuts }: Taken, { storeyOf = (storey) => storey, keepNumbers = false }: PutOptions = {}): Map<number, number> {
  const made = new Map<number, number>();
  const here = { x: 0, y: 0 };
  for (const { storey, snapshot } of groups) {
    const to = storeyOf(storey);
    const { ids } = new IfcElements(w).paste(snapshot, { storey: to, from: here, to: here, keepNumbers });
    snapshot.ids.forEach((id, i) => made.set(id, ids[i]));
    numberCreated(w, { created: ids });
    if (to !== storey) continue;
    for (const id of snapshot.ids) {
      const container = containers.get(id);
      const copy = made.get(id);
      if (container !== undefined && copy !== undefined && w.file.has(container) && w.containerOf(copy) !== container) moveContainment(w, copy, container);
    }
  }
  for (const [opening, { host }] of hosts) {
    const [copy, wall] = [made.get(opening), w.productByGuid(host)];
    if (copy !== undefined && wall !== null) voidWall(w, wall, copy);
  }
  const copies = new Map([...made].map(([id, copy]) => [names.get(id) ?? '', w.guidOf(copy) ?? '']));
  for (const copy of made.values()) {
    renameReferences(w, copy, copies);
    renumber(w, copy, keepNumbers);
  }
  setPinned(w, copies.values(), false);
  for (const { owner, name, openings: _, id: __, guid: ___, ...shaft } of cuts) {
    const storey = w.byGuid(shaft.storey);
    const on = storey === null ? shaft.storey : (w.guidOf(storeyOf(storey)) ?? shaft.storey);
    addShaft(w, { ...shaft, storey: on, name, owner: copies.get(owner) ?? '', host: copies.get(shaft.host) ?? shaft.host });
  }
  return made;
}

/// The copies without the rooms that they enclose.
export const copyIn = (w: ModelWriter, ids: readonly number[]): Map<number, number> => putCopy(w, takeCopy(w, ids));

/// Marks and item numbers belong to one element.
function renumber(w: ModelWriter, copy: number, keep: boolean): void {
  if (keep) return;
  const type = w.file.type(copy) ?? '';
  if (w.read.str(w.read.a(copy, 'Tag'))) {
    const mark = /^IFC(DOOR|WINDOW)/.test(type) ? nextMark(w, type.startsWith('IFCDOOR')) : null;
    w.write({ ...w.touch(copy), Tag: mark === null ? null : { type: 1, name: 'IFCIDENTIFIER', value: mark } });
  }
  if (w.defNamed(copy, PSETS.placement)) w.upsertPset(copy, PSETS.placement, [['ItemNumber', 'IFCLABEL', w.nextItemNumber()]]);
}

const numberOf = (value: unknown): number[] => (typeof value === 'number' ? [value] : []);

/// Whether none of the numbers that taken elements had is in use, as after a cut that was not undone.
export const numbersFree = (w: ModelWriter, { numbers }: Taken): boolean =>
  w.index.withText('IFCPROPERTYSET', 'Name', NUMBER_PSET).every((set) => numberOf(w.propsOf(set).Number?.value).every((number) => !numbers.has(number)));

const GUID = /[0-3][\w$]{21}/g;
const OWN_SETS = /^Orvane_/;

/// Own sets name other elements by their GlobalIds: of those that were copied too, a copy names the copies.
function renameReferences(w: ModelWriter, id: number, names: ReadonlyMap<string, string>): void {
  for (const { def } of w.defs(id)) {
    const set = w.psetName(def);
    if (!OWN_SETS.test(set) || set === NUMBER_PSET || w.file.type(def) !== 'IFCPROPERTYSET') continue;
    for (const [name, { id: line, value }] of Object.entries(w.propsOf(def))) {
      if (typeof value !== 'string' || value.length < 22) continue;
      const next = value.replace(GUID, (guid) => names.get(guid) ?? guid);
      if (next === value) continue;
      const nominal = w.file.attr(line, 'NominalValue');
      w.upsertPset(id, set, [[name, typeof nominal === 'object' && nominal !== null && 'typed' in nominal ? nominal.typed : 'IFCTEXT', next]]);
    }
  }
}
