/// What a person does with rooms, boundary lines, areas and tags, each as one undo step. GlobalIds come from
/// the change's own tape, so a redo makes the same elements and later steps still find them.

import { loopAt } from '../../base/loops';
import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { storeyId } from '../write/elements';
import { addArea, areaLoops, readAreas } from './areas';
import { addBound, cleanScheme, readBounds, type NewBound } from '../walls/loops/bounds';
import { makeRoom, renameRoom, syncAreas, syncDerived, syncTags } from './derive';
import { nameSpace } from '../write/space-line';
import { addTag, changeTag, readTags, retagImported, targetOf, type NewTag } from './tags';

export interface DrawnBounds {
  storey: string; // GlobalId
  kind?: 'room' | 'area';
  scheme?: string;
  lines: readonly Pick<NewBound, 'a' | 'b' | 'wall' | 'face'>[];
}

const result = (ids: number[]) => ({ id: ids[0] ?? null, ids });

export const drawBounds = ({ storey, kind = 'room', scheme = 'gross', lines }: DrawnBounds) =>
  op((w) => {
    const on = storeyId(w, storey);
    const ids = lines.map((line) => addBound(w, { ...line, storey: on, kind, scheme }).id);
    if (kind === 'room') syncDerived(w, on);
    else syncAreas(w, on);
    return result(ids);
  });

export const removeBounds = (guids: readonly string[]) =>
  op((w) => {
    const gone = readBounds(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    const storeys = (kind: 'room' | 'area') => new Set(gone.flatMap((each) => (each.kind === kind && each.storey !== null ? [each.storey] : [])));
    const derived = storeys('room');
    for (const storey of derived) syncDerived(w, storey);
    for (const storey of storeys('area')) if (!derived.has(storey)) syncAreas(w, storey);
    return result([]);
  });

export const nameRoom = (guid: string, changes: { number?: string; name?: string }) =>
  op((w) => {
    const room = targetOf(w, guid);
    if (!room || room.kind !== 'room') refuse('model.err.gone');
    renameRoom(w, room.id, changes);
    if (room.storey !== null) syncTags(w, room.storey);
    return result([room.id]);
  });

/// The same for a room that another program made, when somebody types it in its properties.
export const nameImported = (guid: string, changes: { number?: string; name?: string }) =>
  op((w) => {
    const id = w.byGuid(guid);
    if (id === null || w.file.type(id) !== 'IFCSPACE') refuse('model.err.gone');
    nameSpace(w, id, changes);
    const storey = w.storeyOfId(id);
    if (storey !== null) retagImported(w, storey, { id, guid });
    return result([id]);
  });

/// Makes a room where walls close one and none stands, as in files of other programs.
export const placeRoom = ({ storey, seed, number, name = '' }: { storey: string; seed: Point; number?: string; name?: string }) =>
  op((w) => result([makeRoom(w, storeyId(w, storey), seed, { number, name })]));

export interface PlacedArea {
  storey: string; // GlobalId
  scheme?: string;
  seed: Point;
  number?: string;
  name?: string;
  type?: string;
}

export const placeArea = ({ storey, ...spec }: PlacedArea) =>
  op((w) => {
    const on = storeyId(w, storey);
    const loops = areaLoops(readBounds(w, on), cleanScheme(spec.scheme) || 'gross');
    return result([addArea(w, { ...spec, storey: on }, loops)]);
  });

/// The area of a scheme that already measures the loop round a point, or nothing.
export function areaAt(w: ModelWriter, storey: number, scheme: string, point: Point) {
  const own = cleanScheme(scheme) || 'gross';
  const loop = loopAt(areaLoops(readBounds(w, storey), own), point);
  const area = loop && readAreas(w, storey).find((each) => each.scheme === own && loopAt([loop], each.seed));
  return { loop: loop ?? null, area: area ?? null };
}

const remove = (read: (w: ModelWriter) => { id: number; guid: string }[]) => (guids: readonly string[]) =>
  op((w) => {
    const gone = read(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return result([]);
  });

export const removeAreas = remove((w) => readAreas(w));
export const removeTags = remove((w) => readTags(w));

/// Places tags; those whose room or area is gone are left out.
export const placeTags = (specs: readonly NewTag[]) => op((w) => result(tagAll(w, specs)));

function tagAll(w: ModelWriter, specs: readonly NewTag[]): number[] {
  return specs.flatMap((spec) => {
    const target = targetOf(w, spec.target, { anchor: spec.anchor ?? null, roomArea: spec.area ?? 0 });
    return target ? [addTag(w, spec, target)] : [];
  });
}

export interface TagMove {
  guid: string;
  offset?: Point;
  paper?: number;
}

/// Places and moves tags after the example of one.
export const tagLikeOp = ({ place = [], move = [] }: { place?: readonly Omit<NewTag, 'lines'>[]; move?: readonly TagMove[] }) =>
  op((w) => {
    const made = tagAll(w, place);
    const moved = move.map(({ guid, offset, paper }) => changeTag(w, guid, { offset, paper }).id);
    return result([...made, ...moved]);
  });

export const moveTag = (guid: string, changes: { offset?: Point; paper?: number; lines?: string }) =>
  op((w) => result([changeTag(w, guid, changes).id]));
