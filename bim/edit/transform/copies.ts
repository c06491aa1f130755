/// Copies of elements in place, with everything that belongs to them: parts, openings, doors, sets, types, materials.
/// What then moves a copy moves it like any other element, so a copy keeps all that its source has, whatever wrote it.

import { numberCreated } from '../../model/element-numbers';
import { IfcElements } from '../../model/elements';
import { addShaft, readShafts } from '../../building/floors/shafts';
import { openJournal } from '../../write/journal';
import { PSETS } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { voidWall } from '../../walls/openings/cuts';
import { nextMark } from '../../walls/openings/opening-records';
import { moveContainment } from '../../walls/openings/opening-writer';
import { lintelOf } from '../../walls/wall-edit';
import { wholeOf } from './placed';

const GUID = /[0-3][\w$]{21}/g;
const OWN_SETS = /^Orvane_/;

/// Copies elements to where they stand and gives the copies, in the order of the given ids.
export function copyIn(w: ModelWriter, ids: readonly number[]): Map<number, number> {
  const { filledBy, voidHost } = w.hostIndex();
  // a door alone brings its opening along, which then cuts the same wall
  const taken = new Set(ids);
  const hosts = new Map<number, number>(); // opening to the element that it cuts
  for (const id of ids) {
    const opening = filledBy.get(id) ?? (voidHost.has(id) ? id : undefined);
    const host = opening === undefined ? undefined : voidHost.get(opening);
    if (opening === undefined || host === undefined || taken.has(host)) continue;
    taken.add(opening);
    hosts.set(opening, host);
  }
  for (const id of wholeOf(w, taken)) {
    const lintel = w.file.type(id) === 'IFCOPENINGELEMENT' ? lintelOf(w, id) : null;
    if (lintel !== null) taken.add(lintel);
  }

  const made = new Map<number, number>();
  const groups = new Map<number, number[]>(); // by storey
  for (const id of taken) {
    const place = w.storeyOfId(id) ?? w.containerOf(id);
    if (place !== null) groups.set(place, [...(groups.get(place) ?? []), id]);
  }
  const here = { x: 0, y: 0 };
  for (const [storey, members] of groups) {
    const elements = new IfcElements(w);
    const snapshot = elements.snapshot(members);
    const before = w.file.maxId;
    const { ids: copies } = elements.paste(snapshot, { storey, from: here, to: here });
    snapshot.ids.forEach((id, i) => made.set(id, copies[i]));
    numberCreated(w, { ...openJournal(), created: copies.filter((id) => id > before) });
  }
  for (const [opening, host] of hosts) {
    const copy = made.get(opening);
    if (copy !== undefined) voidWall(w, host, copy);
  }
  settleCopies(w, made);
  return made;
}

/// Copies refer to each other as their sources do, and have marks, item numbers and cuts of their own.
function settleCopies(w: ModelWriter, made: ReadonlyMap<number, number>): void {
  const names = new Map([...made].map(([id, copy]) => [w.guidOf(id) ?? '', w.guidOf(copy) ?? '']));
  for (const [id, copy] of made) {
    const container = w.containerOf(id);
    if (container !== null && w.containerOf(copy) !== container) moveContainment(w, copy, container);
    renameReferences(w, copy, names);
    const type = w.file.type(copy) ?? '';
    if (w.read.str(w.read.a(copy, 'Tag'))) {
      const mark = /^IFC(DOOR|WINDOW)/.test(type) ? nextMark(w, type.startsWith('IFCDOOR')) : null;
      w.write({ ...w.touch(copy), Tag: mark === null ? null : { type: 1, name: 'IFCIDENTIFIER', value: mark } });
    }
    if (w.defNamed(copy, PSETS.placement)) w.upsertPset(copy, PSETS.placement, [['ItemNumber', 'IFCLABEL', w.nextItemNumber()]]);
  }
  for (const { owner, name, openings: _, id: __, guid: ___, ...shaft } of readShafts(w)) {
    const copy = owner && names.get(owner);
    if (copy) addShaft(w, { ...shaft, name, owner: copy, host: names.get(shaft.host) ?? shaft.host });
  }
}

/// Own sets name other elements by their GlobalIds: of those that were copied too, a copy names the copies.
function renameReferences(w: ModelWriter, id: number, names: ReadonlyMap<string, string>): void {
  for (const { def } of w.defs(id)) {
    const set = w.psetName(def);
    if (!OWN_SETS.test(set) || w.file.type(def) !== 'IFCPROPERTYSET') continue;
    for (const [name, { id: line, value }] of Object.entries(w.propsOf(def))) {
      if (typeof value !== 'string' || value.length < 22) continue;
      const next = value.replace(GUID, (guid) => names.get(guid) ?? guid);
      const nominal = w.file.attr(line, 'NominalValue');
      const type = typeof nominal === 'object' && nominal !== null && 'typed' in nominal ? nominal.typed : 'IFCTEXT';
      if (next !== value) w.upsertPset(id, set, [[name, type, next]]);
    }
  }
}
