/// Turns and shifts without scale, as 4 × 4 matrices in row order: the translation in the 4th, 8th and 12th number,
/// the last row 0, 0, 0, 1. The matrices of the 3D view are in column order; the two never mix.

import { eigenSym } from './linear';

export type Matrix = readonly number[]; // 16 numbers
export type Point = readonly [number, number, number];

export const IDENTITY: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

export function apply(M: Matrix, point: ArrayLike<number>): [number, number, number] {
  const { 0: x, 1: y, 2: z } = point;
  return [M[0] * x + M[1] * y + M[2] * z + M[3], M[4] * x + M[5] * y + M[6] * z + M[7], M[8] * x + M[9] * y + M[10] * z + M[11]];
}

/// First B, then A.
export function multiply(A: Matrix, B: Matrix): number[] {
  return Array.from({ length: 16 }, (_, k) => {
    const row = k & ~3;
    const column = k & 3;
    return A[row] * B[column] + A[row + 1] * B[column + 4] + A[row + 2] * B[column + 8] + A[row + 3] * B[column + 12];
  });
}

export function inverse(M: Matrix): number[] {
  const rows = [0, 1, 2].map((k) => [M[k], M[4 + k], M[8 + k]]); // the turn back is the turn's transpose
  return [...rows.flatMap((row) => [...row, -(row[0] * M[3] + row[1] * M[7] + row[2] * M[11])]), 0, 0, 0, 1];
}

/// Points, three numbers each, through a matrix.
export function transformPts(points: ArrayLike<number>, M: Matrix): Float64Array {
  const out = new Float64Array(points.length);
  const [a, b, c, d, e, f, g, h, i, j, k, l] = M;
  for (let at = 0; at + 2 < points.length; at += 3) {
    const x = points[at];
    const y = points[at + 1];
    const z = points[at + 2];
    out[at] = a * x + b * y + c * z + d;
    out[at + 1] = e * x + f * y + g * z + h;
    out[at + 2] = i * x + j * y + k * z + l;
  }
  return out;
}

/// The same placement for coordinates relative to `o`, or `back` to the coordinates that `o` was taken from.
export function shiftM(M: Matrix, o: ArrayLike<number>, back = false): number[] {
  const out = [...M];
  for (let row = 0; row < 3; row++) {
    const moved = M[row * 4] * o[0] + M[row * 4 + 1] * o[1] + M[row * 4 + 2] * o[2] - o[row];
    out[row * 4 + 3] += back ? -moved : moved;
  }
  return out;
}

/// Whether a matrix is a turn and a shift: no scale, no shear, no mirror.
export function isRigid(M: readonly unknown[], tol = 1e-6): M is number[] {
  if (M.length !== 16 || !M.every(Number.isFinite)) return false;
  const m = M as number[];
  const near = (value: number, wanted: number) => Math.abs(value - wanted) <= tol;
  const dot = (a: number, b: number) => m[a] * m[b] + m[a + 1] * m[b + 1] + m[a + 2] * m[b + 2];
  const determinant =
    m[0] * (m[5] * m[10] - m[6] * m[9]) - m[1] * (m[4] * m[10] - m[6] * m[8]) + m[2] * (m[4] * m[9] - m[5] * m[8]);
  return (
    [12, 13, 14].every((k) => near(m[k], 0)) &&
    near(m[15], 1) &&
    [0, 4, 8].every((row) => near(Math.sqrt(dot(row, row)), 1)) &&
    near(dot(0, 4), 0) &&
    near(dot(0, 8), 0) &&
    near(dot(4, 8), 0) &&
    near(determinant, 1)
  );
}

/// A turn by an angle in radians about a unit axis through a point (Rodrigues' formula).
export function rotation4(axis: ArrayLike<number>, angle: number, centre: ArrayLike<number> = [0, 0, 0]): number[] {
  const [x, y, z] = [axis[0], axis[1], axis[2]];
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const rest = 1 - cos;
  const R = [
    [cos + x * x * rest, x * y * rest - z * sin, x * z * rest + y * sin],
    [y * x * rest + z * sin, cos + y * y * rest, y * z * rest - x * sin],
    [z * x * rest - y * sin, z * y * rest + x * sin, cos + z * z * rest],
  ];
  return [...R.flatMap((row, k) => [...row, centre[k] - row[0] * centre[0] - row[1] * centre[1] - row[2] * centre[2]]), 0, 0, 0, 1];
}

export interface Fit {
  M: number[];
  rms: number;
  residuals: number[]; // a point pair each
}

/// The turn and shift that brings points closest to their targets, by least squares: the turn is the unit
/// quaternion that belongs to the largest eigenvalue of a 4 × 4 matrix made of the points' products (Horn 1987).
export function fitRigid(points: readonly Point[], targets: readonly Point[]): Fit {
  const middle = (list: readonly Point[]) => [0, 1, 2].map((k) => list.reduce((sum, point) => sum + point[k], 0) / list.length);
  const from = middle(points);
  const to = middle(targets);
  const S = [0, 1, 2].map((a) => [0, 1, 2].map((b) => points.reduce((sum, point, n) => sum + (point[a] - from[a]) * (targets[n][b] - to[b]), 0)));
  const [[xx, xy, xz], [yx, yy, yz], [zx, zy, zz]] = S;
  const { vectors } = eigenSym([
    [xx + yy + zz, yz - zy, zx - xz, xy - yx],
    [yz - zy, xx - yy - zz, xy + yx, zx + xz],
    [zx - xz, xy + yx, yy - xx - zz, yz + zy],
    [xy - yx, zx + xz, yz + zy, zz - xx - yy],
  ]);
  const [w, x, y, z] = vectors[0];
  const R = [
    [w * w + x * x - y * y - z * z, 2 * (x * y - w * z), 2 * (x * z + w * y)],
    [2 * (x * y + w * z), w * w - x * x + y * y - z * z, 2 * (y * z - w * x)],
    [2 * (x * z - w * y), 2 * (y * z + w * x), w * w - x * x - y * y + z * z],
  ];
  const M = [...R.flatMap((row, k) => [...row, to[k] - row[0] * from[0] - row[1] * from[1] - row[2] * from[2]]), 0, 0, 0, 1];
  const residuals = points.map((point, n) => distance(apply(M, point), targets[n]));
  return { M, residuals, rms: Math.sqrt(residuals.reduce((sum, r) => sum + r * r, 0) / residuals.length) };
}

/// Whether points span a plane, so that they fix a turn. Points in a line leave it open.
export function spansPlane(points: readonly Point[]): boolean {
  const middle = [0, 1, 2].map((k) => points.reduce((sum, point) => sum + point[k], 0) / points.length);
  const { values } = eigenSym([0, 1, 2].map((a) => [0, 1, 2].map((b) => points.reduce((sum, p) => sum + (p[a] - middle[a]) * (p[b] - middle[b]), 0))));
  return values[1] > values[0] * 1e-4;
}

export const distance = (a: ArrayLike<number>, b: ArrayLike<number>): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
