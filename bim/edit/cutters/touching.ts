/// Which elements a solid box meets, by their bodies as they are without any openings. Bounds are kept until an
/// element's lines change, so asking again costs little.

import { apply, invert, mul, scaling, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import { perFile, readingOf, stillStands, type Reading } from '../../write/readings';
import type { ModelWriter } from '../../write/writer';

export interface Bounds {
  min: Vec3;
  max: Vec3;
}

interface Kept {
  reading: Reading;
  bounds: Bounds | null; // in the element's own axes, file units
}

const kept = perFile(() => new Map<number, Kept>());
const SHAPE = 4; // levels from the element down to what its items are made of
const SLACK = 0.1; // mm that a solid must reach into an element

interface Body {
  pos: ArrayLike<number>;
  idx: ArrayLike<number>;
  matrix: Matrix;
}

function bodyOf(w: ModelWriter, id: number): Body[] {
  const geometry = w.api.geometry(w.mid);
  return geometry.bodyReps(id).flatMap((rep) =>
    w.read.refs(w.read.a(rep, 'Items')).flatMap((item) =>
      geometry.item(item).flatMap(({ mesh, geomId, matrix }) => {
        const found = mesh ?? geometry.store.get(geomId ?? 0);
        return found ? [{ pos: found.pos, idx: found.idx, matrix }] : [];
      }),
    ),
  );
}

function boundsOf(w: ModelWriter, id: number): Bounds | null {
  const known = kept(w.file).get(id);
  if (known && stillStands(w.file, known.reading)) return known.bounds;
  const bounds: Bounds = { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
  for (const { pos, matrix } of bodyOf(w, id)) for (let i = 0; i < pos.length; i += 3) include(bounds, apply(matrix, pos[i], pos[i + 1], pos[i + 2]));
  const made = { reading: readingOf(w, [id], SHAPE), bounds: bounds.min[0] <= bounds.max[0] ? bounds : null };
  kept(w.file).set(id, made);
  return made.bounds;
}

function include({ min, max }: Bounds, p: Vec3): void {
  for (let axis = 0; axis < 3; axis++) {
    if (p[axis] < min[axis]) min[axis] = p[axis];
    if (p[axis] > max[axis]) max[axis] = p[axis];
  }
}

const corners = ({ min, max }: Bounds): Vec3[] => [0, 1, 2, 3, 4, 5, 6, 7].map((i) => [0, 1, 2].map((axis) => ((i >> axis) & 1 ? max[axis] : min[axis])) as Vec3);
const apart = (a: Bounds, b: Bounds): boolean => [0, 1, 2].some((axis) => a.max[axis] - b.min[axis] < SLACK || b.max[axis] - a.min[axis] < SLACK);

/// An element's placement, in millimetres.
export function placeOf(w: ModelWriter, id: number): Matrix {
  const m = w.read.placement(w.read.r(id, 'ObjectPlacement'));
  return m.map((value, i) => (i > 11 && i < 15 ? value * w.unitMm : value));
}

/// Whether an element's body reaches into a box. `frame` is the box's own frame in the world, mm.
export function reaches(w: ModelWriter, id: number, box: Bounds, frame: Matrix): boolean {
  const own = boundsOf(w, id);
  const back = own && invert(frame);
  if (!back) return false;
  const toBox = mul(back, mul(placeOf(w, id), scaling(w.unitMm)));
  const around: Bounds = { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
  for (const corner of corners(own)) include(around, apply(toBox, ...corner));
  if (apart(around, box)) return false;
  const middle = [0, 1, 2].map((axis) => (box.min[axis] + box.max[axis]) / 2) as Vec3;
  let crossings = 0;
  for (const { pos, idx, matrix } of bodyOf(w, id)) {
    const to = mul(toBox, matrix);
    const at = (i: number) => apply(to, pos[idx[i] * 3], pos[idx[i] * 3 + 1], pos[idx[i] * 3 + 2]);
    for (let i = 0; i < idx.length; i += 3) {
      const triangle = [at(i), at(i + 1), at(i + 2)];
      if (meets(triangle, box)) return true;
      if (crosses(triangle, middle)) crossings++;
    }
  }
  return crossings % 2 === 1; // it lies wholly inside
}

/// Whether something of a triangle is left within a box.
function meets(triangle: Vec3[], { min, max }: Bounds): boolean {
  let left = triangle;
  for (let axis = 0; axis < 3 && left.length; axis++) {
    left = clip(left, (p) => p[axis] - min[axis] - SLACK);
    left = clip(left, (p) => max[axis] - SLACK - p[axis]);
  }
  return left.length > 0;
}

function clip(polygon: readonly Vec3[], inside: (p: Vec3) => number): Vec3[] {
  return polygon.flatMap((p, i) => {
    const q = polygon[(i + 1) % polygon.length];
    const [a, b] = [inside(p), inside(q)];
    const cut = a >= 0 === b >= 0 ? [] : [p.map((value, axis) => value + ((q[axis] - value) * a) / (a - b)) as Vec3];
    return a >= 0 ? [p, ...cut] : cut;
  });
}

/// Whether a ray upwards from a point goes through a triangle.
function crosses([a, b, c]: readonly Vec3[], [x, y, z]: Vec3): boolean {
  const side = (p: Vec3, q: Vec3) => (q[0] - p[0]) * (y - p[1]) - (q[1] - p[1]) * (x - p[0]);
  const [u, v, w] = [side(b, c), side(c, a), side(a, b)];
  if (!((u > 0 && v > 0 && w > 0) || (u < 0 && v < 0 && w < 0))) return false;
  return (u * a[2] + v * b[2] + w * c[2]) / (u + v + w) > z;
}
