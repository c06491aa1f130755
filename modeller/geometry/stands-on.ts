/// Where a component stands when it is put on a face: on a floor, against a wall, under a ceiling.

import { add, cross, dot, length, scale, sub, unit, type Vec3 } from './vec';

export const GROUNDS = ['floor', 'wall', 'ceiling', 'any'] as const;

export interface Stands {
  on: (typeof GROUNDS)[number];
  back: 'x' | 'y' | 'z'; // its own axis that points out of the face; its least side lies against it
  margin?: number; // m, kept clear on each side when it is made to fit the face
}

const FLAT = 1e-6; // of a unit vector, that is as good as nothing
const LEVEL = Math.cos(Math.PI / 6); // of the tilt up to which a floor is one

/// The setting for a kind of ground: what hangs on a wall keeps its height upright.
export const standsFor = (on: Stands['on']): Stands => ({ on, back: on === 'wall' ? 'y' : 'z' });

export function cleanStands(given: unknown): Stands | null {
  const { on, back, margin } = (typeof given === 'object' && given !== null ? given : {}) as Record<keyof Stands, unknown>;
  const known = GROUNDS.find((each) => each === on);
  return known && (back === 'x' || back === 'y' || back === 'z') ? { on: known, back, ...(typeof margin === 'number' && margin > 0 && margin < 1000 && { margin }) } : null;
}

/// Whether a face that looks along `n` is of a kind.
export function faceOk(on: Stands['on'], n: Vec3, up: Vec3): boolean {
  const lift = dot(n, up);
  if (on === 'any') return true;
  return on === 'floor' ? lift > LEVEL : on === 'ceiling' ? lift < -LEVEL : Math.abs(lift) < 1 - LEVEL;
}

export interface Frame {
  cols: [Vec3, Vec3, Vec3]; // where the component's x, y and z go
  a: number; // the axis that points out of the face
  b: number; // the one that points up it
  c: number; // the one across
  level: boolean;
}

export function frameOn(n: Vec3, up: Vec3, back: Stands['back'], side: Vec3): Frame {
  const a = 'xyz'.indexOf(back);
  const b = back === 'z' ? 1 : 2;
  const c = 3 - a - b;
  const out = unit(n);
  const within = (v: Vec3) => sub(v, scale(out, dot(v, out)));
  // so that the frame keeps its handedness
  const s = (b - a + 3) % 3 === 1 ? 1 : -1;
  const cols: [Vec3, Vec3, Vec3] = [out, out, out];
  const upward = within(up);
  const level = length(upward) < FLAT;
  if (level) {
    const along = within(side);
    cols[c] = unit(length(along) < FLAT ? within([0, 1, 0]) : along);
    cols[b] = scale(cross(cols[c], out), s);
  } else {
    cols[b] = unit(upward);
    cols[c] = scale(cross(out, cols[b]), s);
  }
  return { cols, a, b, c, level };
}

/// Puts the middle of the component's back on a point of the face.
export function standMatrix({ min, max }: { min: Vec3; max: Vec3 }, { back }: Stands, n: Vec3, up: Vec3, side: Vec3, hit: Vec3): number[] {
  const { cols } = frameOn(n, up, back, side);
  const at = cols.reduce((p, column, k) => add(p, column, -('xyz'[k] === back ? min[k] : (min[k] + max[k]) / 2)), hit);
  return [...cols.flatMap((column) => [...column, 0]), ...at, 1];
}

// ---- fitting

export type Flat = readonly [x: number, y: number];

/// How much of a triangle lies in a rectangle (Sutherland and Hodgman).
export function clipArea(t: readonly Flat[], x0: number, x1: number, y0: number, y1: number): number {
  let shape = [...t];
  for (const [k, at, side] of [[0, x0, 1], [0, x1, -1], [1, y0, 1], [1, y1, -1]] as const) {
    const inside = (p: Flat) => (p[k] - at) * side >= 0;
    shape = shape.flatMap((p, i) => {
      const q = shape[(i + 1) % shape.length];
      const s = (at - p[k]) / (q[k] - p[k]);
      const crossing: Flat[] = inside(p) === inside(q) ? [] : [[p[0] + (q[0] - p[0]) * s, p[1] + (q[1] - p[1]) * s]];
      return inside(p) ? [p, ...crossing] : crossing;
    });
    if (!shape.length) return 0;
  }
  const [o] = shape;
  return Math.abs(shape.slice(2).reduce((sum, q, i) => sum + (shape[i + 1][0] - o[0]) * (q[1] - o[1]) - (shape[i + 1][1] - o[1]) * (q[0] - o[0]), 0)) / 2;
}

export interface FaceRect {
  u0: number;
  u1: number;
  v0: number;
  v1: number;
  centre: Vec3;
}

const SAME = 1e-6; // m
const MOST_SIDES = 30; // lines to either side of the point that a rectangle may end at

/// The largest rectangle of a face around a point, with its sides along two directions through corners of the face: a
/// wall beside its doors has one between them.
export function faceRect(tris: readonly (readonly Vec3[])[], hit: Vec3, u: Vec3, v: Vec3): FaceRect | null {
  const flat = tris.map((tri) => tri.map((p): Flat => [dot(p, u), dot(p, v)]));
  const at: Flat = [dot(hit, u), dot(hit, v)];
  const lines = (k: 0 | 1): { below: number[]; above: number[] } => {
    const all = [...new Set(flat.flat().map((p) => Math.round(p[k] / SAME)))].map((value) => value * SAME).sort((p, q) => p - q);
    return { below: all.filter((value) => value < at[k] - SAME).reverse().slice(0, MOST_SIDES), above: all.filter((value) => value > at[k] + SAME).slice(0, MOST_SIDES) };
  };
  const [across, up] = [lines(0), lines(1)];
  const full = (u0: number, u1: number, v0: number, v1: number): boolean => {
    const size = (u1 - u0) * (v1 - v0);
    return size - flat.reduce((sum, tri) => sum + clipArea(tri, u0, u1, v0, v1), 0) <= SAME * (1 + size);
  };
  let [best, most]: [FaceRect | null, number] = [null, 0];
  for (const u0 of across.below) {
    for (const u1 of across.above) {
      let [v0, v1] = [up.below[0], up.above[0]];
      // a wider one is no fuller
      if (v0 === undefined || v1 === undefined || !full(u0, u1, v0, v1)) break;
      for (const next of up.below.slice(1)) if (full(u0, u1, next, v0)) v0 = next; else break;
      for (const next of up.above.slice(1)) if (full(u0, u1, v1, next)) v1 = next; else break;
      const size = (u1 - u0) * (v1 - v0);
      if (size > most * (1 + SAME)) [best, most] = [{ u0, u1, v0, v1, centre: add(add(hit, u, (u0 + u1) / 2 - at[0]), v, (v0 + v1) / 2 - at[1]) }, size];
    }
  }
  return best;
}

/// The size that a component has when it fills a face but for its margin, and the middle of that part of the face.
export function fitSize({ min, max }: { min: Vec3; max: Vec3 }, { margin = 0 }: Stands, { cols, b, c }: Frame, tris: readonly (readonly Vec3[])[], hit: Vec3): { size: Vec3; rect: FaceRect; centre: Vec3 } | null {
  const rect = faceRect(tris, hit, cols[b], cols[c]);
  if (!rect) return null;
  const widths = [rect.u1 - rect.u0 - 2 * margin, rect.v1 - rect.v0 - 2 * margin];
  if (!widths.every((width) => width > 1e-9)) return null;
  const size = max.map((value, k) => (k === b ? widths[0] : k === c ? widths[1] : value - min[k])) as unknown as Vec3;
  return { size, rect, centre: rect.centre };
}
