/// The triangles of the model's elements for views from the side, and how triangles, lines and polygons are cut to
/// what a view shows. A triangle is nine numbers: its corners' x, y and, in a view, depth.

import type { Box, Point } from '../../../base/plane';
import type { Matrix } from '../../ifc/geometry/math';
import type { LoadedModel, ModelBatch } from '../../model/types';

export interface ElementTris {
  key: number; // element key
  cls: string; // IFC class name, or empty
  tris: Float64Array;
  parts: { end: number; color: number }[]; // where in `tris` each colour ends, and the colour as 0xrrggbb
}

export interface TriangleOptions {
  skip?: ReadonlySet<number>; // element keys
  classes?: RegExp;
}

type LoadedPart = Pick<LoadedModel, 'batches' | 'keyBase' | 'classOf'>;

/// One record an element, in the order in which they are first met. `matrix` takes the viewer's metres wherever
/// the caller wants them.
export const modelTriangles = (model: LoadedPart, matrix: Matrix, options?: TriangleOptions): ElementTris[] => [...eachElement(model, matrix, options)];

/// The same one after the other, so that a large model's triangles never stand in memory all at once.
export function* eachElement(model: LoadedPart, m: Matrix, { skip, classes }: TriangleOptions = {}): Generator<ElementTris> {
  const runs = new Map<number, [batch: ModelBatch, run: number][]>();
  for (const batch of model.batches) {
    if (batch.space) continue;
    batch.elems.ids.forEach((key, run) => {
      const own = runs.get(key);
      if (own) own.push([batch, run]);
      else if (!skip?.has(key)) runs.set(key, [[batch, run]]);
    });
  }
  for (const [key, own] of runs) {
    const cls = model.classOf.get(key - model.keyBase) ?? '';
    if (classes && !classes.test(cls)) continue;
    const tris = new Float64Array(own.reduce((sum, [batch, run]) => sum + batch.elems.tn[run], 0) * 9);
    const parts: ElementTris['parts'] = [];
    let to = 0;
    for (const [{ positions: p, indices, elems, color: [r, g, b] }, run] of own) {
      const end = (elems.t0[run] + elems.tn[run]) * 3;
      for (let i = elems.t0[run] * 3; i < end; i++) {
        const at = indices[i] * 3;
        const [x, y, z] = [p[at], p[at + 1], p[at + 2]];
        tris[to++] = m[0] * x + m[4] * y + m[8] * z + m[12];
        tris[to++] = m[1] * x + m[5] * y + m[9] * z + m[13];
        tris[to++] = m[2] * x + m[6] * y + m[10] * z + m[14];
      }
      parts.push({ end: to, color: (Math.round(r * 255) << 16) | (Math.round(g * 255) << 8) | Math.round(b * 255) });
    }
    yield { key, cls, tris, parts };
  }
}

/// The part of a view triangle beyond a depth (side 1) or before it (side -1), as up to two triangles.
export function clipTri(tri: ArrayLike<number>, d0: number, side: 1 | -1 = 1): number[][] {
  const stays = [0, 3, 6].map((at) => side * (tri[at + 2] - d0) >= 0);
  if (stays.every(Boolean)) return [Array.from(tri)];
  const corners: number[][] = [];
  for (let i = 0; i < 3; i++) {
    const [p, q] = [i * 3, ((i + 1) % 3) * 3];
    if (stays[i]) corners.push([tri[p], tri[p + 1], tri[p + 2]]);
    if (stays[i] === stays[(i + 1) % 3]) continue;
    const t = (d0 - tri[p + 2]) / (tri[q + 2] - tri[p + 2]);
    corners.push([tri[p] + (tri[q] - tri[p]) * t, tri[p + 1] + (tri[q + 1] - tri[p + 1]) * t, d0]);
  }
  return corners.slice(2).map((corner, i) => [...corners[0], ...corners[i + 1], ...corner]);
}

/// A line as x0, y0, x1, y1 and one value that goes along.
export type Seg = [x0: number, y0: number, x1: number, y1: number, value: number];

/// The part of a line inside a box, or null. One wholly inside comes back as it is.
export function clipSeg(seg: Seg, box: Box): Seg | null {
  const [x0, y0, x1, y1, value] = seg;
  const [dx, dy] = [x1 - x0, y1 - y0];
  let [enter, leave] = [0, 1];
  for (const [p, q] of [[-dx, x0 - box.x0], [dx, box.x1 - x0], [-dy, y0 - box.y0], [dy, box.y1 - y0]]) {
    if (Math.abs(p) < 1e-12) {
      if (q < -1e-9) return null;
      continue;
    }
    const r = q / p;
    if (p < 0) {
      if (r > leave) return null;
      enter = Math.max(enter, r);
    } else {
      if (r < enter) return null;
      leave = Math.min(leave, r);
    }
  }
  return enter === 0 && leave === 1 ? seg : [x0 + dx * enter, y0 + dy * enter, x0 + dx * leave, y0 + dy * leave, value];
}

/// The part of a polygon inside a box.
export function clipPoly(polygon: readonly Point[], { x0, x1, y0, y1 }: Box): Point[] {
  let kept = [...polygon];
  for (const [axis, at, side] of [[0, x0, 1], [0, x1, -1], [1, y0, 1], [1, y1, -1]] as const) {
    const inside = (p: Point) => side * (p[axis] - at) >= 0;
    kept = kept.flatMap((p, i): Point[] => {
      const q = kept[(i + 1) % kept.length];
      const own = inside(p) ? [p] : [];
      if (inside(p) === inside(q)) return own;
      const t = (at - p[axis]) / (q[axis] - p[axis]);
      const other = p[1 - axis] + (q[1 - axis] - p[1 - axis]) * t;
      return [...own, axis ? [other, at] : [at, other]];
    });
    if (!kept.length) return [];
  }
  return kept;
}
