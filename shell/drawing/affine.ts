/// Affine transforms of the plane: (a, b, c, d, e, f) takes a point (x, y) to (a·x + c·y + e, b·x + d·y + f).

export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export const IDENTITY: Affine = [1, 0, 0, 1, 0, 0];

/// Applies `q` first and then `p`.
export const multiply = (p: Affine, q: Affine): Affine => [
  p[0] * q[0] + p[2] * q[1],
  p[1] * q[0] + p[3] * q[1],
  p[0] * q[2] + p[2] * q[3],
  p[1] * q[2] + p[3] * q[3],
  p[0] * q[4] + p[2] * q[5] + p[4],
  p[1] * q[4] + p[3] * q[5] + p[5],
];

export const translation = (x: number, y: number): Affine => [1, 0, 0, 1, x, y];
export const scaling = (x: number, y = x): Affine => [x, 0, 0, y, 0, 0];

/// Counter-clockwise, in radians.
export function rotation(angle: number): Affine {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return [c, s, -s, c, 0, 0];
}

export const applyX = (m: Affine, x: number, y: number): number => m[0] * x + m[2] * y + m[4];
export const applyY = (m: Affine, x: number, y: number): number => m[1] * x + m[3] * y + m[5];

export const mirrors = (m: Affine): boolean => m[0] * m[3] - m[1] * m[2] < 0;

/// The way back, or null where the transform flattens the plane.
export function inverse(m: Affine): Affine | null {
  const det = m[0] * m[3] - m[1] * m[2];
  if (!(Math.abs(det) > 1e-300)) return null;
  const [a, b, c, d] = [m[3] / det, -m[1] / det, -m[2] / det, m[0] / det];
  return [a, b, c, d, -(a * m[4] + c * m[5]), -(b * m[4] + d * m[5])];
}
