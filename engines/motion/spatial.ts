/// Vectors, rotations as row-major lists of nine numbers, and the transforms made of both: x ↦ R·x + p.

import { solveRow } from './shared/linear';

export type Vec = readonly [number, number, number];
export type Rotation = readonly number[];

export interface Transform {
  readonly R: Rotation;
  readonly p: Vec;
}

export const plus = (a: Vec, b: Vec): Vec => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const minus = (a: Vec, b: Vec): Vec => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const scaled = (a: Vec, k: number): Vec => [a[0] * k, a[1] * k, a[2] * k];
export const dot = (a: Vec, b: Vec): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Vec, b: Vec): Vec => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
export const unit = (a: Vec): Vec => scaled(a, 1 / (Math.hypot(...a) || 1));

export const IDENTITY: Transform = { R: [1, 0, 0, 0, 1, 0, 0, 0, 1], p: [0, 0, 0] };

export const turned = (R: Rotation, v: Vec): Vec =>
  [R[0] * v[0] + R[1] * v[1] + R[2] * v[2], R[3] * v[0] + R[4] * v[1] + R[5] * v[2], R[6] * v[0] + R[7] * v[1] + R[8] * v[2]];

export const transposed = (R: Rotation): Rotation => [R[0], R[3], R[6], R[1], R[4], R[7], R[2], R[5], R[8]];

export function product(a: Rotation, b: Rotation): Rotation {
  const columns = [0, 1, 2].map((j) => turned(a, [b[j], b[j + 3], b[j + 6]]));
  return [0, 1, 2].flatMap((i) => columns.map((column) => column[i]));
}

export const moved = ({ R, p }: Transform, point: Vec): Vec => plus(turned(R, point), p);
export const composed = (a: Transform, b: Transform): Transform => ({ R: product(a.R, b.R), p: moved(a, b.p) });

/// The rotation by an angle about an axis.
export function axisAngle(axis: Vec, angle: number): Rotation {
  const [x, y, z] = unit(axis);
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  const t = 1 - c;
  return [
    t * x * x + c, t * x * y - s * z, t * x * z + s * y,
    t * x * y + s * z, t * y * y + c, t * y * z - s * x,
    t * x * z - s * y, t * y * z + s * x, t * z * z + c,
  ];
}

/// The axis of a rotation, as long as its angle.
export function rotvec(R: Rotation): Vec {
  const angle = Math.acos(Math.min(1, Math.max(-1, (R[0] + R[4] + R[8] - 1) / 2)));
  const w: Vec = [R[7] - R[5], R[2] - R[6], R[3] - R[1]];
  if (angle < 1e-9) return scaled(w, 0.5);
  if (Math.PI - angle >= 1e-6) return scaled(w, angle / (2 * Math.sin(angle)));
  // near half a turn only the diagonal tells the axis, and the other entries how its signs relate
  const [x, y, z] = [R[0], R[4], R[8]].map((value) => Math.sqrt(Math.max(0, (value + 1) / 2)));
  const axis: Vec = x < 1e-6 ? [x, y, R[5] + R[7] < 0 ? -z : z] : [x, R[1] + R[3] < 0 ? -y : y, R[2] + R[6] < 0 ? -z : z];
  return scaled(unit(axis), angle);
}

/// The unit quaternion [w, x, y, z] of a rotation, with w ≥ 0.
export function quatOfR(R: Rotation): [number, number, number, number] {
  const trace = R[0] + R[4] + R[8];
  const raw = (() => {
    if (trace > 0) return [trace + 1, R[7] - R[5], R[2] - R[6], R[3] - R[1]];
    if (R[0] > R[4] && R[0] > R[8]) return [R[7] - R[5], 1 + R[0] - R[4] - R[8], R[1] + R[3], R[2] + R[6]];
    if (R[4] > R[8]) return [R[2] - R[6], R[1] + R[3], 1 + R[4] - R[0] - R[8], R[5] + R[7]];
    return [R[3] - R[1], R[2] + R[6], R[5] + R[7], 1 + R[8] - R[0] - R[4]];
  })();
  const length = Math.hypot(...raw) * (raw[0] < 0 ? -1 : 1);
  const [w, x, y, z] = raw.map((value) => value / length + 0); // no negative zeros
  return [w, x, y, z];
}

/// x of A·x = b, or null when A is singular.
export const solve = (A: readonly (readonly number[])[], b: readonly number[]): number[] | null => solveRow(A, b, 1e-14);

/// The singular values of a matrix, the largest first: from the smaller of J·Jᵀ and Jᵀ·J by Jacobi's rotations.
export function singularValues(J: readonly (readonly number[])[]): number[] {
  const columns = J[0]?.length ?? 0;
  if (!columns) return [];
  const lines = J.length <= columns ? J : J[0].map((_, j) => J.map((row) => row[j]));
  const A = lines.map((a) => lines.map((b) => a.reduce((sum, value, k) => sum + value * b[k], 0)));
  const n = A.length;
  for (let sweep = 0; sweep < 60; sweep++) {
    let off = 0;
    for (let p = 0; p < n; p++) for (let q = p + 1; q < n; q++) off += 2 * A[p][q] ** 2;
    if (off < 1e-26) break;
    for (let p = 0; p < n; p++) {
      for (let q = p + 1; q < n; q++) {
        if (Math.abs(A[p][q]) < 1e-30) continue;
        const theta = (A[q][q] - A[p][p]) / (2 * A[p][q]);
        const t = (theta < 0 ? -1 : 1) / (Math.abs(theta) + Math.sqrt(theta * theta + 1));
        const c = 1 / Math.sqrt(t * t + 1);
        const s = t * c;
        for (const row of A) [row[p], row[q]] = [c * row[p] - s * row[q], s * row[p] + c * row[q]];
        for (let k = 0; k < n; k++) [A[p][k], A[q][k]] = [c * A[p][k] - s * A[q][k], s * A[p][k] + c * A[q][k]];
      }
    }
  }
  return A.map((row, i) => Math.sqrt(Math.max(0, row[i]))).sort((a, b) => b - a);
}
