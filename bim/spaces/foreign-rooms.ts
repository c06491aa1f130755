/// Rooms that came with the file from another program. The application measures and tags them, and makes no
/// room of its own where one of them stands.

import { labelPoint, type PlanLoop } from '../../base/loops';
import { centroidOf, inPolygon, polygonArea, type Point } from '../../base/plane';
import { itemMesh } from '../ifc/geometry/items';
import { apply } from '../ifc/geometry/math';
import type { NamedRoom } from '../walls/loops/named-rooms';
import type { ModelWriter } from '../write/writer';
import { AREA_PSET } from './areas';
import { spacesOf } from '../write/space-line';
import { ROOM_PSET } from './spaces';

/// Features whose walls enclose no rooms of the project tell here which loops are theirs.
export const noRooms: ((w: ModelWriter, storey: number) => (loop: PlanLoop) => boolean)[] = [];

/// Tells of a loop whether spaces of another program cover its middle or most of it: a hall round a stair well may be
/// drawn without the well's far side. The spaces are read once, when asked.
export function foreignRooms(w: ModelWriter, storey: number): (loop: PlanLoop) => boolean {
  let triangles: Point[][] | null = null;
  const others = noRooms.map((of) => of(w, storey));
  return (loop) => {
    if (others.some((isTheirs) => isTheirs(loop))) return true;
    triangles ??= foreignSpaces(w, storey).flatMap((space) => trianglesFromAbove(w, storey, space));
    const at = labelPoint(loop.poly, loop.holes);
    if (triangles.some((triangle) => inPolygon(triangle, at))) return true;
    const within = triangles.filter((triangle) => {
      const middle = centroidOf(triangle);
      return inPolygon(loop.poly, middle) && !loop.holes.some((hole) => inPolygon(hole, middle));
    });
    // every place is seen twice, on the floor and on the ceiling
    return within.reduce((sum, triangle) => sum + Math.abs(polygonArea(triangle)), 0) / 2 > loop.area / 2;
  };
}

/// The spaces with a shape that are no rooms or areas of our own. Those known to be own may be named, which saves
/// looking through their sets.
export function foreignSpaces(w: ModelWriter, storey: number, known: ReadonlySet<number> = new Set()): number[] {
  const own = new Set([ROOM_PSET, AREA_PSET]);
  return spacesOf(w, storey)
    .map(({ id }) => id)
    .filter((id) => !known.has(id) && w.read.r(id, 'Representation') !== undefined && !w.defs(id).some(({ def }) => own.has(w.psetName(def))));
}

/// Their names, each with a place in the room.
export function importedRooms(w: ModelWriter, storey: number): NamedRoom[] {
  return foreignSpaces(w, storey).flatMap((id) => {
    const [largest] = trianglesFromAbove(w, storey, id).sort((a, b) => Math.abs(polygonArea(b)) - Math.abs(polygonArea(a)));
    const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    return largest ? [{ guid: text('GlobalId'), number: text('Name'), name: text('LongName') || text('Name'), seed: centroidOf(largest) }] : [];
  });
}

/// A space's faces in the storey's plan.
function trianglesFromAbove(w: ModelWriter, storey: number, space: number): Point[][] {
  const { read } = w;
  const [from, to] = [read.r(storey, 'ObjectPlacement'), read.r(space, 'ObjectPlacement')];
  if (from === undefined || to === undefined) return [];
  const place = w.relMatrix(from, to);
  return w.bodyItemsOf(space).flatMap((item) => {
    const mesh = itemMesh(read, item);
    if (!mesh) return [];
    const corner = (i: number): Point => {
      const at = 3 * mesh.idx[i];
      const [x, y, z] = [0, 1, 2].map((axis) => mesh.pos[at + axis] * w.unitMm);
      return apply(place, x, y, z).slice(0, 2) as Point;
    };
    return Array.from({ length: mesh.idx.length / 3 }, (_, i) => [corner(3 * i), corner(3 * i + 1), corner(3 * i + 2)]);
  });
}
