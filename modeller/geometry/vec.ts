/// Matrices of the modeller: 16 numbers, column by column, the translation in 12 to 14. Vectors are those of the camera.

import { add, cross, dot, length, sub, unit, type Vec3 } from '../../shell/view/camera';

export { add, cross, dot, length, sub, unit, type Vec3 };
export type Matrix = readonly number[];

/// The modeller's length tolerance, in metres.
export const EPS = 1e-6;

export const ident = (): number[] => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
export const IDENT: Matrix = ident();

export const scale = (v: Vec3, k: number): Vec3 => [v[0] * k, v[1] * k, v[2] * k];
export const distance = (a: Vec3, b: Vec3): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
export const mix = (a: Vec3, b: Vec3, t: number): Vec3 => [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t];

/// a · b: b is applied first.
export function mmul(a: Matrix, b: Matrix): number[] {
  const m = new Array<number>(16);
  for (let c = 0; c < 4; c++) for (let r = 0; r < 4; r++) m[c * 4 + r] = a[r] * b[c * 4] + a[4 + r] * b[c * 4 + 1] + a[8 + r] * b[c * 4 + 2] + a[12 + r] * b[c * 4 + 3];
  return m;
}

export const apply = (m: Matrix, [x, y, z]: Vec3): Vec3 => [m[0] * x + m[4] * y + m[8] * z + m[12], m[1] * x + m[5] * y + m[9] * z + m[13], m[2] * x + m[6] * y + m[10] * z + m[14]];
export const applyDir = (m: Matrix, [x, y, z]: Vec3): Vec3 => [m[0] * x + m[4] * y + m[8] * z, m[1] * x + m[5] * y + m[9] * z, m[2] * x + m[6] * y + m[10] * z];

/// The determinant of the turning part; negative for a matrix that mirrors.
export const det3 = (m: Matrix): number => m[0] * (m[5] * m[10] - m[9] * m[6]) - m[4] * (m[1] * m[10] - m[9] * m[2]) + m[8] * (m[1] * m[6] - m[5] * m[2]);

/// The inverse of a placement. One that flattens has none, and gives itself.
export function invert(m: Matrix): number[] {
  const det = det3(m);
  if (!det) return [...m];
  const k = 1 / det;
  const r = [
    (m[5] * m[10] - m[9] * m[6]) * k, (m[9] * m[2] - m[1] * m[10]) * k, (m[1] * m[6] - m[5] * m[2]) * k,
    (m[8] * m[6] - m[4] * m[10]) * k, (m[0] * m[10] - m[8] * m[2]) * k, (m[4] * m[2] - m[0] * m[6]) * k,
    (m[4] * m[9] - m[8] * m[5]) * k, (m[8] * m[1] - m[0] * m[9]) * k, (m[0] * m[5] - m[4] * m[1]) * k,
  ];
  const out = [r[0], r[1], r[2], 0, r[3], r[4], r[5], 0, r[6], r[7], r[8], 0, 0, 0, 0, 1];
  const [x, y, z] = applyDir(out, [m[12], m[13], m[14]]);
  [out[12], out[13], out[14]] = [-x, -y, -z];
  return out;
}

export const translation = ([x, y, z]: Vec3): number[] => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1];

/// About a point, along the axes: one factor for all, or one for each.
export function scaling(factor: number | Vec3, about: Vec3 = [0, 0, 0]): number[] {
  const f = typeof factor === 'number' ? ([factor, factor, factor] as const) : factor;
  return [f[0], 0, 0, 0, 0, f[1], 0, 0, 0, 0, f[2], 0, about[0] * (1 - f[0]), about[1] * (1 - f[1]), about[2] * (1 - f[2]), 1];
}

/// A turn about a unit axis through a point.
export function rotation([x, y, z]: Vec3, angle: number, about: Vec3 = [0, 0, 0]): number[] {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  const k = 1 - c;
  const m = [x * x * k + c, y * x * k + z * s, z * x * k - y * s, 0, x * y * k - z * s, y * y * k + c, z * y * k + x * s, 0, x * z * k + y * s, y * z * k - x * s, z * z * k + c, 0, 0, 0, 0, 1];
  const moved = apply(m, about);
  [m[12], m[13], m[14]] = [about[0] - moved[0], about[1] - moved[1], about[2] - moved[2]];
  return m;
}
