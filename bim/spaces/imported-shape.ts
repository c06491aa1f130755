/// The bodies of rooms that other programs made, seen as outlines in the storey's plan. A new outline leaves them what
/// they are: an extrusion keeps its foot and its height, and the corners of faces go where the outline's corners went.

import { anticlockwise, distance, nearestOn, mix, polygonArea, segmentDistance, type Point, type Polygon } from '../../base/plane';
import { itemMesh } from '../ifc/geometry/items';
import { apply, invert, mul, type Matrix } from '../ifc/geometry/math';
import { profileShapes } from '../ifc/geometry/sweeps/profiles';
import { chainLoops, triCut } from '../plan/cut/plane-cut';
import { clean } from '../walls/faces';
import { referencesOf } from '../write/line-index';
import { scaleT, type ModelWriter } from '../write/writer';
import type { RoomRings } from './follow-walls';

export interface ImportedShape extends RoomRings {
  base: number; // mm above the storey
  height: number;
  /// Gives the body another outline; false where it can't have it.
  reshape(rings: RoomRings): boolean;
}

/**
 * Turns away a space without both placements, without a representation, or with any number of body
 * items other than one. The one item is then read as an extrusion or, whatever else it is, through
 * its mesh.
 */
export function importedShape(w: ModelWriter, storey: number, space: number): ImportedShape | null {
  const { read } = w;
  const [from, to] = [read.r(storey, 'ObjectPlacement'), read.r(space, 'ObjectPlacement')];
  const items = w.bodyItemsOf(space);
  const shape = read.r(space, 'Representation');
  if (from === undefined || to === undefined || shape === undefined || items.length !== 1) return null;
  const place = w.relMatrix(from, to);
  // A representation with a second user would change for that user too. The space's z axis must
  // also stand upright in the storey, within about 0.8 degrees, or a flat outline couldn't
  // describe the body.
  if (w.index.users(shape).length > 1 || place[10] < 0.9999) return null;
  return w.file.type(items[0]) === 'IFCEXTRUDEDAREASOLID' ? extruded(w, items[0], place) : faced(w, items[0], place);
}

/**
 * Sends the point through at z = 0 and drops the z that comes out. That loses nothing as long as
 * the matrix keeps z vertical, since height then has no say in x and y.
 */
function mapped(place: Matrix): (p: Point) => Point {
  return ([x, y]) => {
    const [px, py] = apply(place, x, y, 0);
    return [px, py];
  };
}

function extruded(w: ModelWriter, solid: number, product: Matrix): ImportedShape | null {
  const { read } = w;
  const profile = read.r(solid, 'SweptArea');
  const [shape, ...more] = profileShapes(read, profile);
  // Leads from the profile's coordinates, in mm, through the solid's own position into the storey.
  const place = mul(product, scaleT(read.axis2(read.r(solid, 'Position')), w.unitMm));
  const back = invert(place);
  const up = read.dir(read.r(solid, 'ExtrudedDirection'), [0, 0, 1]);
  // Upside down is allowed here, hence the absolute values, but a slanting extrusion is not: its
  // outline would shift with the height.
  if (!shape || more.length || profile === undefined || !back || Math.abs(place[10]) < 0.9999 || Math.abs(up[2]) < 0.9999) return null;
  const depth = read.n(solid, 'Depth', 0) * w.unitMm;
  const toPlan = mapped(place);
  const ring = (points: readonly (readonly number[])[]): Point[] => points.map(([x, y]) => toPlan([x * w.unitMm, y * w.unitMm]));
  // The profile lies at place[14], which is the foot only if the body runs upwards from it. A
  // profile at 2700 with a depth of 2700 running down has its base at 0.
  return {
    poly: clean(ring(shape.outer)),
    holes: shape.holes.map(ring),
    base: place[14] - (place[10] * up[2] > 0 ? 0 : depth),
    height: depth,
    reshape({ poly, holes }) {
      // The turn is set after the mapping, because going back into a solid that lies upside down
      // reverses the ring.
      const own = (points: Polygon) => anticlockwise(points.map(mapped(back)));
      w.write({ ...w.touch(solid), SweptArea: w.H(w.profileVoids(own(poly), holes.map(own))) });
      // Comes after the write, when the solid no longer refers to the old profile.
      w.dropTree(profile);
      return true;
    },
  };
}

const CORNER = 1; // mm

function faced(w: ModelWriter, item: number, place: Matrix): ImportedShape | null {
  const { read } = w;
  const mesh = itemMesh(read, item);
  const back = invert(place);
  if (!mesh || !back) return null;
  const corners = Array.from({ length: mesh.pos.length / 3 }, (_, i) => apply(place, ...([0, 1, 2].map((axis) => mesh.pos[3 * i + axis] * w.unitMm) as [number, number, number])));
  const [X, Y, Z] = [0, 1, 2].map((axis) => corners.map((corner) => corner[axis]));
  const [low, high] = [Math.min(...Z), Math.max(...Z)];
  // The cut is made halfway up, at 1250 for a body from 0 to 2500, well away from level floor and
  // ceiling faces.
  const segments: number[] = [];
  for (let i = 0; i < mesh.idx.length; i += 3) triCut(X, Y, Z, mesh.idx[i], mesh.idx[i + 1], mesh.idx[i + 2], (low + high) / 2, segments);
  const rings = chainLoops(segments).map((loop) => clean(Array.from({ length: loop.length / 2 - 1 }, (_, i): Point => [loop[2 * i], loop[2 * i + 1]])));
  // A body with a shaft through it, or one in two parts, cuts into several rings and is declined.
  if (rings.length !== 1) return null;
  const poly = anticlockwise(rings[0]);
  return {
    poly,
    holes: [],
    base: low,
    height: high - low,
    // Both checks come before the first write, so a refusal leaves the model as it was.
    reshape(next) {
      const went = cornersOf(poly, next);
      const loops = went && loopsUnder(w, item);
      if (!loops) return false;
      // A point on a corner goes with the corner, and one on an edge keeps its share of it: 1000
      // along an edge of 4000 that grows to 6000 becomes 1500. Others stay.
      const move = (p: Point): Point => {
        const corner = poly.findIndex((each) => distance(each, p) < CORNER);
        if (corner >= 0) return went[corner];
        const edge = poly.findIndex((each, i) => segmentDistance(p, each, poly[(i + 1) % poly.length]) < CORNER);
        const end = (edge + 1) % poly.length;
        return edge < 0 ? p : mix(went[edge], went[end], nearestOn(p, poly[edge], poly[end]));
      };
      // One new point for each old one across all loops, so faces that met in a point still share
      // it.
      const made = new Map<number, number>();
      for (const loop of loops) {
        const points = read.refs(read.a(loop, 'Polygon'));
        const next = points.map((point) => {
          const [x, y, z] = read.point(point).map((value) => value * w.unitMm);
          const [px, py, pz] = apply(place, x, y, z);
          const [nx, ny] = move([px, py]);
          if (distance([px, py], [nx, ny]) < 1e-3) return point;
          if (!made.has(point)) made.set(point, w.point3(...(apply(back, nx, ny, pz).map((value) => w.u(value)) as [number, number, number])));
          return made.get(point)!;
        });
        if (next.some((point, i) => point !== points[i])) w.write({ ...w.touch(loop), Polygon: next.map((point) => w.H(point)) });
      }
      // Waits until all loops are rewritten, since a later loop may use a point that an earlier
      // one has replaced.
      for (const point of made.keys()) w.dropTree(point);
      return true;
    },
  };
}

/// The corners of a ring in the order of those that they came from, or null when there are more or fewer.
function cornersOf(before: Polygon, { poly, holes }: RoomRings): Point[] | null {
  const after = anticlockwise(clean(poly));
  if (holes.length || after.length !== before.length || polygonArea(before) <= 0) return null;
  const turns = after.map((_, turn) => after.map((_, i) => after[(i + turn) % after.length]));
  const far = (ring: Polygon) => ring.reduce((sum, p, i) => sum + distance(p, before[i]), 0);
  // The new ring may start at another corner, so the turn with the smallest total distance wins.
  // When 4000 by 3000 grows to 5000 by 3000, the right turn moves two corners by 1000, a total of
  // 2000.
  return turns.reduce((best, ring) => (far(ring) < far(best) ? ring : best));
}

/// The loops round an item's faces, or null when something else has them too.
function loopsUnder(w: ModelWriter, item: number): number[] | null {
  const seen = new Set([item]);
  // The set grows while it is walked and the loop visits what is added, so this reaches everything
  // below the item. An id already seen isn't added again, which ends the walk.
  for (const id of seen) for (const next of referencesOf(w.file.readable(id) ?? [])) seen.add(next);
  const loops = [...seen].filter((id) => w.file.type(id) === 'IFCPOLYLOOP');
  const own = loops.every((id) => w.index.users(id).every((user) => seen.has(user)));
  return loops.length && own ? loops : null;
}
