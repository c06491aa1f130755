/// The flat face that a triangle is part of: the triangles of its element that lie in one plane and hang
/// together. Measuring takes its corners, its outline and its area.

import type { ModelBatch } from '../../model/types';

export interface FlatFace {
  tris: number[]; // triangle indices in the batch
  normal: [number, number, number]; // unit, in the batch's space
  area: number; // m²
}

const FLAT = Math.cos((0.5 * Math.PI) / 180);
const LEVEL = 1e-3; // m
const CELL = 1e4; // corners are matched to a tenth of a millimetre

export function flatFace(batch: ModelBatch, tri: number, run: number): FlatFace {
  const { positions, indices, elems } = batch;
  const corner = (t: number, k: number) => indices[t * 3 + k] * 3;
  const cross = (t: number): [number, number, number] => {
    const [a, b, c] = [corner(t, 0), corner(t, 1), corner(t, 2)];
    const u = [0, 1, 2].map((k) => positions[b + k] - positions[a + k]);
    const v = [0, 1, 2].map((k) => positions[c + k] - positions[a + k]);
    return [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
  };
  const first = cross(tri);
  const length = Math.hypot(...first) || 1;
  const normal: FlatFace['normal'] = [first[0] / length, first[1] / length, first[2] / length];
  const height = (at: number) => normal[0] * positions[at] + normal[1] * positions[at + 1] + normal[2] * positions[at + 2];
  const level = height(corner(tri, 0));
  const name = (at: number) =>
    `${Math.round(positions[at] * CELL)},${Math.round(positions[at + 1] * CELL)},${Math.round(positions[at + 2] * CELL)}`;

  // by corner: the triangles in the plane, each with the directions of its two sides there
  const inPlane = new Map<string, { t: number; sides: Side[] }[]>();
  for (let t = elems.t0[run], end = t + elems.tn[run]; t < end; t++) {
    if ([0, 1, 2].some((k) => Math.abs(height(corner(t, k)) - level) > LEVEL)) continue;
    const n = cross(t);
    const size = Math.hypot(...n);
    if (size && Math.abs(n[0] * normal[0] + n[1] * normal[1] + n[2] * normal[2]) < FLAT * size) continue;
    for (let k = 0; k < 3; k++) {
      const at = name(corner(t, k));
      const sides = [1, 2].map((step) => sideOf(positions, corner(t, k), corner(t, (k + step) % 3)));
      const list = inPlane.get(at);
      if (list) list.push({ t, sides });
      else inPlane.set(at, [{ t, sides }]);
    }
  }
  // neighbours have a side in common, or a part of it from a corner on; a corner alone doesn't join them
  const found = new Set([tri]);
  for (const t of found) {
    for (let k = 0; k < 3; k++) {
      const here = inPlane.get(name(corner(t, k))) ?? [];
      const own = here.find((each) => each.t === t)?.sides ?? [];
      for (const next of here) if (!found.has(next.t) && next.sides.some((side) => own.some((mine) => alike(side, mine)))) found.add(next.t);
    }
  }
  let area = 0;
  for (const t of found) area += Math.hypot(...cross(t)) / 2;
  return { tris: [...found], normal, area };
}

type Side = [number, number, number];

function sideOf(positions: ArrayLike<number>, from: number, to: number): Side {
  const way = [0, 1, 2].map((k) => positions[to + k] - positions[from + k]);
  const length = Math.hypot(...way) || 1;
  return way.map((part) => part / length) as Side;
}

const alike = (a: Side, b: Side) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2] > 1 - 1e-6;

/// The outline of some triangles: the edges that only one of them has, six numbers each.
export function outlineOf(tris: readonly number[]): number[] {
  const once = new Map<string, number[] | null>();
  const name = (at: number) => `${Math.round(tris[at] * CELL)},${Math.round(tris[at + 1] * CELL)},${Math.round(tris[at + 2] * CELL)}`;
  for (let t = 0; t < tris.length; t += 9) {
    for (const [a, b] of [
      [t, t + 3],
      [t + 3, t + 6],
      [t + 6, t],
    ]) {
      const key = [name(a), name(b)].sort().join('|');
      once.set(key, once.has(key) ? null : [tris[a], tris[a + 1], tris[a + 2], tris[b], tris[b + 1], tris[b + 2]]);
    }
  }
  return [...once.values()].flatMap((edge) => edge ?? []);
}
