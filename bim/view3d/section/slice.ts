/// Cuts display batches with a plane. Only elements whose box the plane crosses are looked at. What comes
/// out are segments with the solid on their left, seen against the plane's normal, and for each element
/// whose segments close the triangles that fill them: a fan from one of its points, whose turns add up to
/// 0 outside the solid. The stencil does that adding up.

import { Grow } from '../../model/batches';
import type { ModelBatch } from '../../model/types';

export interface Slice {
  lines: Grow<Float32Array>; // six numbers a segment
  fill: Grow<Float32Array>; // nine numbers a triangle
}

export function newSlice(): Slice {
  const floats = () => new Grow<Float32Array>((length) => new Float32Array(length));
  return { lines: floats(), fill: floats() };
}

const CROSSED = 1e-4; // m an element must reach beyond the plane on both sides
const CLOSED = 1e-3; // m by which the segments of a closed surface may miss adding up to nothing

/// `plane` is a unit normal and a distance, in the batch's own space: a point is on the plane when n·p = d.
export function sliceBatch(batch: ModelBatch, boxes: Float32Array, plane: readonly [number, number, number, number], wanted: (key: number) => boolean, out: Slice): void {
  const { positions: p, indices, elems } = batch;
  const [nx, ny, nz, d] = plane;
  const height = (at: number) => nx * p[at] + ny * p[at + 1] + nz * p[at + 2] - d;
  const put = (data: Float32Array, at: number, low: number, high: number, lowHeight: number, highHeight: number) => {
    const f = lowHeight / (lowHeight - highHeight);
    data[at] = p[low] + (p[high] - p[low]) * f;
    data[at + 1] = p[low + 1] + (p[high + 1] - p[low + 1]) * f;
    data[at + 2] = p[low + 2] + (p[high + 2] - p[low + 2]) * f;
  };

  for (let run = 0, box = 0; run < elems.ids.length; run++, box += 6) {
    const most = nx * boxes[nx > 0 ? box + 3 : box] + ny * boxes[ny > 0 ? box + 4 : box + 1] + nz * boxes[nz > 0 ? box + 5 : box + 2] - d;
    const least = nx * boxes[nx > 0 ? box : box + 3] + ny * boxes[ny > 0 ? box + 1 : box + 4] + nz * boxes[nz > 0 ? box + 2 : box + 5] - d;
    if (most < CROSSED || least > -CROSSED || !wanted(elems.ids[run])) continue;

    const first = out.lines.n;
    for (let corner = elems.t0[run] * 3, end = corner + elems.tn[run] * 3; corner < end; corner += 3) {
      let a = indices[corner] * 3;
      let b = indices[corner + 1] * 3;
      let c = indices[corner + 2] * 3;
      let ha = height(a);
      let hb = height(b);
      let hc = height(c);
      const above = (ha >= 0 ? 1 : 0) + (hb >= 0 ? 1 : 0) + (hc >= 0 ? 1 : 0);
      if (above === 0 || above === 3) continue;
      // turn the triangle until `a` is the corner that is alone on its side
      while (ha >= 0 === (above === 2)) {
        [a, b, c] = [b, c, a];
        [ha, hb, hc] = [hb, hc, ha];
      }
      const data = out.lines.room(6);
      const at = out.lines.n;
      const alone = above === 1;
      put(data, alone ? at : at + 3, a, b, ha, hb);
      put(data, alone ? at + 3 : at, a, c, ha, hc);
      out.lines.n += 6;
    }
    fillElement(out, first);
  }
}

/// Fills what the segments from `first` on enclose, when they close.
function fillElement({ lines, fill }: Slice, first: number): void {
  const data = lines.room(0);
  let [x, y, z] = [0, 0, 0];
  for (let at = first; at < lines.n; at += 6) {
    x += data[at + 3] - data[at];
    y += data[at + 4] - data[at + 1];
    z += data[at + 5] - data[at + 2];
  }
  if (lines.n === first || Math.hypot(x, y, z) > CLOSED) return;
  const target = fill.room(((lines.n - first) / 6) * 9);
  for (let at = first; at < lines.n; at += 6) {
    for (let axis = 0; axis < 3; axis++) {
      target[fill.n + axis] = data[first + axis];
      target[fill.n + 3 + axis] = data[at + axis];
      target[fill.n + 6 + axis] = data[at + 3 + axis];
    }
    fill.n += 9;
  }
}
