/// Rooms that other programs made go with the walls that they stand between: their bodies, and the areas, perimeters
/// and volumes that the file says of them under whatever name.

import { labelPoint, type PlanLoop } from '../../base/loops';
import { inPolygon, perimeterOf, polygonArea } from '../../base/plane';
import type { Region } from '../../base/overlay';
import { outlinesOf } from '../walls/outlines';
import { readWalls } from '../walls/wall-model';
import { wallsBefore } from '../walls/walls-before';
import type { ModelWriter } from '../write/writer';
import { setBody } from '../write/elements';
import { unitOf } from '../write/quantities';
import { followWallMoves, netArea, netPerimeter, type RoomRings } from './follow-walls';
import { foreignSpaces } from './foreign-rooms';
import { importedShape, type ImportedShape } from './imported-shape';
import { overlapArea } from '../plan/geometry/space-geometry';
import { addSpaceLine } from '../write/space-line';
import { writeQuantities } from './spaces';
import { retagImported } from './tags';

/// What a new wall cut off a room.
export interface CutOff {
  region: Region;
  from: Pick<ImportedShape, 'base' | 'height'>;
}

export function followImported(w: ModelWriter, storey: number, own: ReadonlySet<number>): CutOff[] {
  const before = wallsBefore(w, storey, () => readWalls(w, storey));
  const spaces = before ? foreignSpaces(w, storey, own) : [];
  if (!before || !spaces.length) return [];
  const walls = readWalls(w, storey);
  const now = new Set(walls);
  if (before.length === walls.length && before.every((wall) => now.has(wall))) return [];
  const rooms = spaces.flatMap((id) => {
    const shape = importedShape(w, storey, id);
    return shape ? [{ ...shape, id }] : [];
  });
  const moves = followWallMoves(rooms, { walls: before, outlines: outlinesOf(before) }, { walls, outlines: outlinesOf(walls) });
  return [...moves].flatMap(([room, [kept, ...others]]) => {
    if (!room.reshape(kept)) return [];
    measureAgain(w, room.id, room, kept, room.height);
    const guid = w.guidOf(room.id) ?? '';
    retagImported(w, storey, { id: room.id, guid, area: netArea(kept) }, (was) => (inPolygon(kept.poly, was) ? was : labelPoint(kept.poly, kept.holes)));
    return others.map((region) => ({ region, from: room }));
  });
}

/// Makes rooms of what was cut off, but for what walls close: that is found as a room anyway.
export function roomsCutOff(w: ModelWriter, storey: number, parts: readonly CutOff[], loops: readonly PlanLoop[], number: () => string): void {
  for (const { region, from } of parts) {
    const area = netArea(region);
    if (loops.some((loop) => Math.min(area, overlapArea(loop, region)) > 0.98 * Math.max(area, loop.area))) continue;
    const id = addSpaceLine(w, storey, { number: number(), name: '' });
    setBody(w, id, [w.extrude(w.profileVoids(region.poly, region.holes), from.base, from.height)]);
    writeQuantities(w, id, from.height, [netPerimeter(region), perimeterOf(region.poly)], [area, Math.abs(polygonArea(region.poly))], area * from.height);
  }
}

const KINDS = {
  IFCQUANTITYAREA: ['area', 'AreaValue'],
  IFCQUANTITYLENGTH: ['length', 'LengthValue'],
  IFCQUANTITYVOLUME: ['volume', 'VolumeValue'],
} as const;
const MEASURES = { IFCAREAMEASURE: 'area', IFCLENGTHMEASURE: 'length', IFCPOSITIVELENGTHMEASURE: 'length', IFCVOLUMEMEASURE: 'volume' } as const;
/// Names of what is measured on the floor. Walls have areas as well, and what somebody planned stays planned.
const NAMES = { area: /area$/i, length: /perimeter$/i, volume: /volume$/i };
const OTHERS = /wall|window|door|opening|planned|required|target|per\b/i;

/// Brings in step what the sets of a space say of its size. Programs measure a little differently, so each value
/// changes by as much as the outline did.
function measureAgain(w: ModelWriter, space: number, before: RoomRings, after: RoomRings, height: number): void {
  const area = netArea(after) - netArea(before);
  const more = { area, length: netPerimeter(after) - netPerimeter(before), volume: area * height };
  const changed = (name: string, kind: keyof typeof more, value: number) =>
    NAMES[kind].test(name) && !OTHERS.test(name) && value > 0 ? w.round(Math.max(0, value + more[kind] / unitOf(w, kind))) : null;
  const { read, file } = w;
  /// The attribute and the new value of one line of a set, or null when it stays.
  const next = (line: number) => {
    const name = read.str(read.a(line, 'Name')) ?? '';
    const quantity = KINDS[file.type(line) as keyof typeof KINDS];
    if (quantity) {
      const value = changed(name, quantity[0], read.n(line, quantity[1], 0));
      return value === null ? null : { attribute: quantity[1], value };
    }
    const nominal = file.type(line) === 'IFCPROPERTYSINGLEVALUE' ? read.a(line, 'NominalValue') : null;
    const type = typeof nominal === 'object' && nominal !== null && 'typed' in nominal ? nominal.typed : '';
    const kind = MEASURES[type as keyof typeof MEASURES];
    const value = kind ? changed(name, kind, read.n(line, 'NominalValue', 0)) : null;
    return value === null ? null : { attribute: 'NominalValue', value: w.T(type, value) };
  };
  const linesOf = (set: number) => read.refs(read.a(set, file.type(set) === 'IFCELEMENTQUANTITY' ? 'Quantities' : 'HasProperties'));
  for (const { def } of w.defs(space)) {
    if (!linesOf(def).some((line) => next(line))) continue;
    for (const line of linesOf(w.ownSet(space, def).def)) {
      const change = next(line);
      if (change) w.write({ ...w.touch(line), [change.attribute]: change.value });
    }
  }
}
