/// Vectors, matrices and rings as the geometry kernel passes them about. Matrices are 4 × 4 and
/// column-major: elements 0 to 2 are the x axis, 4 to 6 the y axis, 8 to 10 the z axis and 12 to 14 the
/// origin. All of them are affine, so the last row is always 0, 0, 0, 1 and is never read.

export type Vec2 = [x: number, y: number];
export type Vec3 = [x: number, y: number, z: number];
/// What the operations take: any run of numbers that is long enough.
export type Vec = readonly number[];
export type Matrix = readonly number[];

export const add = (a: Vec, b: Vec): Vec3 => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const sub = (a: Vec, b: Vec): Vec3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const scale = (a: Vec, k: number): Vec3 => [a[0] * k, a[1] * k, a[2] * k];
export const dot = (a: Vec, b: Vec): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Vec, b: Vec): Vec3 => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];
export const len = (a: Vec): number => Math.sqrt(dot(a, a));
export const distance = (a: Vec, b: Vec): number => len(sub(a, b));

/// A curve point of two or three coordinates in space; a missing z is 0.
export const to3 = (p: Vec): Vec3 => [p[0] ?? 0, p[1] ?? 0, p[2] ?? 0];

/// `v` at unit length. The zero vector stays the zero vector: callers test for it.
export function norm(v: Vec): Vec3 {
  const l = len(v);
  return l > 0 && Number.isFinite(l) ? [v[0] / l, v[1] / l, v[2] / l] : [0, 0, 0];
}

export const isZero = (v: Vec): boolean => v[0] === 0 && v[1] === 0 && v[2] === 0;

/// A unit vector perpendicular to `v`, made with the axis that `v` leans on least.
export function perp(v: Vec): Vec3 {
  const x = Math.abs(v[0]);
  const y = Math.abs(v[1]);
  const z = Math.abs(v[2]);
  const axis: Vec3 = x <= y && x <= z ? [1, 0, 0] : y <= z ? [0, 1, 0] : [0, 0, 1];
  const out = norm(cross(v, axis));
  return isZero(out) ? [1, 0, 0] : out;
}

export const I4: Matrix = Object.freeze([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);

export const translation = (x: number, y: number, z: number): number[] => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1];

export const scaling = (x: number, y = x, z = x): number[] => [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1];

/// The matrix whose columns are `x`, `y`, `z` and the origin `o`.
export const frame = (o: Vec, x: Vec, y: Vec, z: Vec): number[] => [
  x[0], x[1], x[2], 0,
  y[0], y[1], y[2], 0,
  z[0], z[1], z[2], 0,
  o[0], o[1], o[2], 1,
];

/// a × b: `b` is applied first.
export function mul(a: Matrix, b: Matrix): number[] {
  const out = new Array<number>(16);
  for (let c = 0; c < 16; c += 4) {
    const x = b[c];
    const y = b[c + 1];
    const z = b[c + 2];
    const w = c === 12 ? 1 : 0;
    out[c] = a[0] * x + a[4] * y + a[8] * z + a[12] * w;
    out[c + 1] = a[1] * x + a[5] * y + a[9] * z + a[13] * w;
    out[c + 2] = a[2] * x + a[6] * y + a[10] * z + a[14] * w;
    out[c + 3] = w;
  }
  return out;
}

/// The determinant of the linear part: negative for a matrix that mirrors.
export const determinant = (m: Matrix): number =>
  m[0] * (m[5] * m[10] - m[6] * m[9]) - m[4] * (m[1] * m[10] - m[2] * m[9]) + m[8] * (m[1] * m[6] - m[2] * m[5]);

/// The cofactors of the linear part, column-major: its inverse transpose times the determinant.
function cofactors(m: Matrix): number[] {
  return [
    m[5] * m[10] - m[6] * m[9],
    m[6] * m[8] - m[4] * m[10],
    m[4] * m[9] - m[5] * m[8],
    m[2] * m[9] - m[1] * m[10],
    m[0] * m[10] - m[2] * m[8],
    m[1] * m[8] - m[0] * m[9],
    m[1] * m[6] - m[2] * m[5],
    m[2] * m[4] - m[0] * m[6],
    m[0] * m[5] - m[1] * m[4],
  ];
}

/// A matrix counts as singular when its volume is lost in the rounding of its own axes, whatever
/// their unit: a scale from millimetres to kilometres is still invertible.
function isSingular(m: Matrix, det: number): boolean {
  const size = Math.hypot(m[0], m[1], m[2]) * Math.hypot(m[4], m[5], m[6]) * Math.hypot(m[8], m[9], m[10]);
  return !(Math.abs(det) > size * 1e-14);
}

/// The inverse, or undefined for a singular matrix.
export function invert(m: Matrix): number[] | undefined {
  const det = determinant(m);
  if (isSingular(m, det)) return undefined;
  const c = cofactors(m).map((v) => v / det);
  const [x, y, z] = [m[12], m[13], m[14]];
  return [
    c[0], c[3], c[6], 0,
    c[1], c[4], c[7], 0,
    c[2], c[5], c[8], 0,
    -(c[0] * x + c[1] * y + c[2] * z), -(c[3] * x + c[4] * y + c[5] * z), -(c[6] * x + c[7] * y + c[8] * z), 1,
  ];
}

/// What turns normals when `m` turns points: the inverse transpose of its linear part, 3 × 3 and
/// column-major. Without an inverse the transpose of the linear part stands in.
export function normalMatrix(m: Matrix): number[] {
  const det = determinant(m);
  if (isSingular(m, det)) return [m[0], m[4], m[8], m[1], m[5], m[9], m[2], m[6], m[10]];
  return cofactors(m).map((v) => v / det);
}

export const apply = (m: Matrix, x: number, y: number, z: number): Vec3 => [
  m[0] * x + m[4] * y + m[8] * z + m[12],
  m[1] * x + m[5] * y + m[9] * z + m[13],
  m[2] * x + m[6] * y + m[10] * z + m[14],
];

/// Brings points of one plan into another, by a matrix that leaves upright lines upright.
export const pointThrough = (m: Matrix) => ([x, y]: Vec): Vec2 => [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]];

/// A direction through `m`: turned and scaled, not moved.
export const applyDir = (m: Matrix, v: Vec): Vec3 => [
  m[0] * v[0] + m[4] * v[1] + m[8] * v[2],
  m[1] * v[0] + m[5] * v[1] + m[9] * v[2],
  m[2] * v[0] + m[6] * v[1] + m[10] * v[2],
];

/// The turn about a unit axis, counter-clockwise seen from its tip.
export function rotation(axis: Vec, angle: number): number[] {
  const [x, y, z] = axis;
  const c = Math.cos(angle);
  const s = Math.sin(angle);
  const t = 1 - c;
  return [
    t * x * x + c, t * x * y + s * z, t * x * z - s * y, 0,
    t * x * y - s * z, t * y * y + c, t * y * z + s * x, 0,
    t * x * z + s * y, t * y * z - s * x, t * z * z + c, 0,
    0, 0, 0, 1,
  ];
}

/// The signed area of a plane ring, positive when it runs counter-clockwise.
export function area2(ring: readonly Vec[]): number {
  if (ring.length < 3) return 0;
  // measured from the first point, so that a small ring far from the origin keeps its digits
  const [ox, oy] = ring[0];
  let sum = 0;
  for (let i = 1; i + 1 < ring.length; i++) {
    const a = ring[i];
    const b = ring[i + 1];
    sum += (a[0] - ox) * (b[1] - oy) - (b[0] - ox) * (a[1] - oy);
  }
  return sum / 2;
}

/// The normal of a ring in space about which it runs counter-clockwise, as long as twice its area.
export function newell(ring: readonly Vec[]): Vec3 {
  const n: Vec3 = [0, 0, 0];
  if (ring.length < 3) return n;
  const [ox, oy, oz] = ring[0];
  for (let i = 1; i + 1 < ring.length; i++) {
    const a = ring[i];
    const b = ring[i + 1];
    const ax = a[0] - ox;
    const ay = a[1] - oy;
    const az = a[2] - oz;
    const bx = b[0] - ox;
    const by = b[1] - oy;
    const bz = b[2] - oz;
    n[0] += ay * bz - az * by;
    n[1] += az * bx - ax * bz;
    n[2] += ax * by - ay * bx;
  }
  return n;
}
