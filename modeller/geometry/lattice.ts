/// A cage of points around what is shown of a mesh. Who moves a point takes along what lies near it; the mesh itself stays
/// as it is. Between the points the shape follows a smooth curve through them, so that it goes exactly where they go.

import { add, type Vec3 } from './vec';

export interface Lattice {
  min: Vec3; // the box that the cage was put around
  max: Vec3;
  n: number; // points along each side
  moved: readonly [at: number, by: Vec3][]; // of those that don't stand in their place; x runs first, then y
}

const [LEAST, MOST, FARTHEST] = [2, 6, 10_000];

export const cageAround = ({ min, max }: { min: Vec3; max: Vec3 }, n: number): Lattice => ({ min, max, n, moved: [] });

const isVec = (value: unknown): value is Vec3 => Array.isArray(value) && value.length === 3 && value.every((each) => typeof each === 'number' && Number.isFinite(each) && Math.abs(each) <= FARTHEST);

/// Reads the cage of a file. One without a box of its own stands around the mesh.
export function latticeOf(given: unknown, mesh: { bounds(): { min: Vec3; max: Vec3 } | null }): Lattice | null {
  if (typeof given !== 'object' || given === null) return null;
  const { min, max, n, moved } = given as Record<keyof Lattice, unknown>;
  const box = isVec(min) && isVec(max) && min.every((low, k) => low <= max[k]) ? { min, max } : mesh.bounds();
  if (!box || !Number.isInteger(n) || (n as number) < LEAST || (n as number) > MOST) return null;
  const points = new Map<number, Vec3>();
  for (const each of Array.isArray(moved) ? moved.slice(0, MOST ** 3) : []) if (Array.isArray(each) && Number.isInteger(each[0]) && each[0] >= 0 && each[0] < (n as number) ** 3 && isVec(each[1])) points.set(each[0] as number, each[1]);
  return { min: [...box.min], max: [...box.max], n: n as number, moved: [...points] };
}

/// Where the points of a cage stand.
export function cagePoints({ min, max, n, moved }: Lattice): Vec3[] {
  const by = new Map(moved);
  return Array.from({ length: n ** 3 }, (_, i) => {
    const place = [i % n, Math.floor(i / n) % n, Math.floor(i / n / n)].map((at, k) => min[k] + ((max[k] - min[k]) * at) / (n - 1)) as unknown as Vec3;
    return add(place, by.get(i) ?? [0, 0, 0]);
  });
}

/// The pairs of neighbouring points.
export const cageLines = ({ n }: Lattice): [number, number][] =>
  Array.from({ length: n ** 3 }, (_, i) => i).flatMap((i) => [1, n, n * n].flatMap((step, k): [number, number][] => (Math.floor(i / [1, n, n * n][k]) % n < n - 1 ? [[i, i + step]] : [])));

/// Moves points of the cage further.
export function pullCage(lattice: Lattice, points: Iterable<number>, by: Vec3): Lattice {
  const moved = new Map(lattice.moved);
  for (const i of points) moved.set(i, add(moved.get(i) ?? [0, 0, 0], by));
  return { ...lattice, moved: [...moved].filter(([, way]) => way.some(Boolean)) };
}

/// How much each of `n` points in a row counts at a place from 0 to 1 (Catmull and Rom; straight on beyond the ends).
function weights(n: number, place: number): number[] {
  const out = new Array<number>(n).fill(0);
  const at = Math.max(0, Math.min(1, place)) * (n - 1);
  const i = Math.min(n - 2, Math.floor(at));
  const t = at - i;
  const parts = [((2 - t) * t - 1) * t, (3 * t - 5) * t * t + 2, ((4 - 3 * t) * t + 1) * t, (t - 1) * t * t].map((each) => each / 2);
  parts.forEach((weight, k) => {
    const j = i - 1 + k;
    if (j >= 0 && j < n) out[j] += weight;
    else {
      // twice the end less its neighbour
      const [end, next] = j < 0 ? [0, 1] : [n - 1, n - 2];
      out[end] += 2 * weight;
      out[next] -= weight;
    }
  });
  return out;
}

/// How far the cage takes a point.
export function cageWay({ min, max, n, moved }: Lattice, p: ArrayLike<number>): Vec3 {
  const [x, y, z] = [0, 1, 2].map((k) => weights(n, max[k] > min[k] ? (p[k] - min[k]) / (max[k] - min[k]) : 0));
  let way: Vec3 = [0, 0, 0];
  for (const [i, by] of moved) way = add(way, by, x[i % n] * y[Math.floor(i / n) % n] * z[Math.floor(i / n / n)]);
  return way;
}

/// The same shape with another number of points, as near as these can follow.
export function withPoints(lattice: Lattice, n: number): Lattice {
  const cage = cageAround(lattice, n);
  return { ...cage, moved: cagePoints(cage).flatMap((p, i): [number, Vec3][] => [[i, cageWay(lattice, p)]]).filter(([, way]) => way.some((value) => Math.abs(value) > 1e-12)) };
}
