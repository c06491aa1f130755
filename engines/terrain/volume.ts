/// Cut and fill: between two surfaces by sampling, and exactly for a stroke that only moved heights.

import type { Surface } from './surface';

export interface CutFill {
  cut: number;
  fill: number;
}

const SAME = 1e-6; // mm

/// Earth taken away and put on, in m³ for surfaces in mm. It is measured at the centres of the cells of a grid over the
/// existing ground; cells under triangles that both surfaces have give nothing and are left out.
export function cutFill(existing: Surface, finished: Surface, cell = 250): CutFill {
  const found = { cut: 0, fill: 0 };
  if (existing === finished || !existing.nT) return found;
  const { minX, minY, maxX, maxY } = existing.stats().bounds;
  const column = (x: number) => Math.ceil((x - minX) / cell - 0.5); // the first centre at or behind x
  for (const t of differing(existing, finished)) {
    const corners = [0, 1, 2].map((i) => finished.corner(finished.tris[3 * t + i]));
    const ys = corners.map(([, y]) => y);
    const first = Math.max(0, Math.ceil((Math.min(...ys) - minY) / cell - 0.5));
    for (let j = first; ; j++) {
      const y = minY + (j + 0.5) * cell;
      if (y >= Math.max(...ys) || y >= maxY) break;
      // each centre belongs to one triangle: its left border counts, its right one does not
      const cuts = corners.flatMap(([px, py], i) => {
        const [qx, qy] = corners[(i + 1) % 3];
        return py <= y === qy <= y ? [] : [px + ((qx - px) * (y - py)) / (qy - py)];
      });
      if (cuts.length < 2) continue;
      for (let i = Math.max(0, column(Math.min(...cuts))); i < column(Math.max(...cuts)); i++) {
        const x = minX + (i + 0.5) * cell;
        if (x >= maxX) break;
        const before = existing.elevationAt(x, y);
        if (before === null) continue;
        const d = (finished.heightIn(t, x, y) - before) * cell * cell;
        if (d > 0) found.fill += d;
        else found.cut -= d;
      }
    }
  }
  return { cut: found.cut / 1e9, fill: found.fill / 1e9 };
}

/// The triangles of one surface that another one, made from the same first points, does not have.
function* differing(one: Surface, other: Surface): Iterable<number> {
  const known = other.unlike(one);
  if (known) {
    for (const t of known) if (t < other.nT) yield t;
    return;
  }
  const shared = Math.min(one.X.length, other.X.length);
  const moved = new Uint8Array(other.X.length).fill(1, shared);
  for (let v = 0; v < shared; v++) {
    const same = Math.abs(one.Z[v] - other.Z[v]) < SAME && Math.abs(one.X[v] + one.ox - other.X[v] - other.ox) < SAME && Math.abs(one.Y[v] + one.oy - other.Y[v] - other.oy) < SAME;
    if (!same) moved[v] = 1;
  }
  const still = (tris: Uint32Array, t: number) => !moved[tris[3 * t]] && !moved[tris[3 * t + 1]] && !moved[tris[3 * t + 2]];
  if (one.tris === other.tris) {
    for (let t = 0; t < other.nT; t++) if (!still(other.tris, t)) yield t;
    return;
  }
  // a triangle by its smallest corner and the one after it; the third stands in the map
  const keyed = ({ tris }: Surface, t: number): [number, number] => {
    const corners = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
    const at = corners.indexOf(Math.min(...corners));
    return [corners[at] * 4294967296 + corners[(at + 1) % 3], corners[(at + 2) % 3]];
  };
  const thirds = new Map<number, number>();
  for (let t = 0; t < one.nT; t++) thirds.set(...keyed(one, t));
  for (let t = 0; t < other.nT; t++) {
    const [key, third] = keyed(other, t);
    if (!still(other.tris, t) || thirds.get(key) !== third) yield t;
  }
}

/// The integrals of the positive and of the negative part of a function that is linear over a triangle.
export function sliceParts(area: number, d: readonly [number, number, number]): { pos: number; neg: number } {
  const total = (area * (d[0] + d[1] + d[2])) / 3;
  if (d.every((value) => value >= 0)) return { pos: total, neg: 0 };
  if (d.every((value) => value <= 0)) return { pos: 0, neg: -total };
  const part: { at: readonly number[]; d: number }[] = []; // corners in shares of the triangle's own
  for (let i = 0; i < 3; i++) {
    const j = (i + 1) % 3;
    const own = (k: number) => [Number(k === 0), Number(k === 1)];
    if (d[i] >= 0) part.push({ at: own(i), d: d[i] });
    if (d[i] * d[j] >= 0) continue;
    const t = d[i] / (d[i] - d[j]);
    part.push({ at: own(i).map((value, axis) => value + (own(j)[axis] - value) * t), d: 0 });
  }
  let pos = 0;
  for (let i = 1; i + 1 < part.length; i++) {
    const [a, b, c] = [part[0], part[i], part[i + 1]];
    const det = (b.at[0] - a.at[0]) * (c.at[1] - a.at[1]) - (b.at[1] - a.at[1]) * (c.at[0] - a.at[0]);
    pos += (area * Math.abs(det) * (a.d + b.d + c.d)) / 3;
  }
  return { pos, neg: pos - total };
}

/// What a stroke moved, in cubic units of the coordinates. `those` are the triangles that touch a changed point; all
/// when left out.
export function strokeCutFill(surface: Surface, after: (v: number) => number, those?: Iterable<number>): CutFill {
  const { X, Y, Z, tris, nT } = surface;
  const found = { cut: 0, fill: 0 };
  for (const t of those ?? Array.from({ length: nT }, (_, i) => i)) {
    const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
    const area = Math.abs((X[b] - X[a]) * (Y[c] - Y[a]) - (Y[b] - Y[a]) * (X[c] - X[a])) / 2;
    if (!area) continue;
    const { pos, neg } = sliceParts(area, [after(a) - Z[a], after(b) - Z[b], after(c) - Z[c]]);
    found.fill += pos;
    found.cut += neg;
  }
  return found;
}
