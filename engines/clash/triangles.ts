/// Two triangles: the line in which they cross, and how far apart they are.

import { closest, found, type Vec3 } from './surface';

/// Distances below this are the noise of single precision a few hundred metres from the origin.
export const NOISE = 1e-4; // m

/// The ends of the line that `meet` found last.
export const line = new Float64Array(6);

const cuts = new Float64Array(12); // two points of each triangle
const sides = new Float64Array(6);

/// Whether two triangles that don't lie in one plane share points. Those in one plane touch; they don't cross.
export function meet(a: Float32Array, i: number, b: Float32Array, j: number): boolean {
  const n = normal(a, i);
  const m = normal(b, j);
  if (!n || !m || !sidesOf(b, j, a, i, n, 3) || !sidesOf(a, i, b, j, m, 0)) return false;
  const way: Vec3 = [n[1] * m[2] - n[2] * m[1], n[2] * m[0] - n[0] * m[2], n[0] * m[1] - n[1] * m[0]];
  const sizes = way.map(Math.abs);
  const most = Math.max(...sizes);
  if (most < 1e-6) return false;
  const axis = sizes.indexOf(most);
  if (!cut(a, i, 0, 0) || !cut(b, j, 3, 6)) return false;
  const [p, q, r, s] = [cuts[axis], cuts[axis + 3], cuts[axis + 6], cuts[axis + 9]];
  const low = Math.max(Math.min(p, q), Math.min(r, s));
  const high = Math.min(Math.max(p, q), Math.max(r, s));
  if (low > high + NOISE) return false;
  for (const [at, value] of [[0, low], [3, high]]) {
    const part = Math.abs(q - p) < 1e-9 ? 0 : Math.min(1, Math.max(0, (value - p) / (q - p)));
    for (let k = 0; k < 3; k++) line[at + k] = cuts[k] + (cuts[k + 3] - cuts[k]) * part;
  }
  return true;
}

function normal(t: Float32Array, i: number): Vec3 | null {
  const [ax, ay, az] = [t[i + 3] - t[i], t[i + 4] - t[i + 1], t[i + 5] - t[i + 2]];
  const [bx, by, bz] = [t[i + 6] - t[i], t[i + 7] - t[i + 1], t[i + 8] - t[i + 2]];
  const [x, y, z] = [ay * bz - az * by, az * bx - ax * bz, ax * by - ay * bx];
  const length = Math.sqrt(x * x + y * y + z * z);
  return length > 1e-12 ? [x / length, y / length, z / length] : null;
}

/// The corners' distances from the other triangle's plane; false when all lie on one side of it, or in it.
function sidesOf(t: Float32Array, i: number, other: Float32Array, j: number, [x, y, z]: Vec3, at: number): boolean {
  let [above, below] = [0, 0];
  for (let k = 0; k < 3; k++) {
    const o = i + k * 3;
    const value = (t[o] - other[j]) * x + (t[o + 1] - other[j + 1]) * y + (t[o + 2] - other[j + 2]) * z;
    sides[at + k] = Math.abs(value) <= NOISE ? 0 : value;
    if (sides[at + k] > 0) above++;
    else if (sides[at + k] < 0) below++;
  }
  return above < 3 && below < 3 && above + below > 0;
}

/// Where a triangle goes through the other's plane: two points, or one twice.
function cut(t: Float32Array, i: number, at: number, out: number): boolean {
  let points = 0;
  for (let k = 0; k < 3 && points < 2; k++) {
    const next = (k + 1) % 3;
    const [here, there] = [sides[at + k], sides[at + next]];
    if (here !== 0 && here * there >= 0) continue;
    const part = here === 0 ? 0 : here / (here - there);
    for (let axis = 0; axis < 3; axis++) {
      const value = t[i + k * 3 + axis];
      cuts[out + points * 3 + axis] = value + (t[i + next * 3 + axis] - value) * part;
    }
    points++;
  }
  if (points === 1) cuts.copyWithin(out + 3, out, out + 3);
  return points > 0;
}

/// The middle between the two nearest points that `gap` found last.
export const between: Vec3 = [0, 0, 0];

/// The squared distance of two triangles: from corners to faces, and between edges, which counts where two bars
/// pass each other.
export function gap(a: Float32Array, i: number, b: Float32Array, j: number): number {
  if (meet(a, i, b, j)) {
    for (let k = 0; k < 3; k++) between[k] = (line[k] + line[k + 3]) / 2;
    return 0;
  }
  let best = Infinity;
  const keep = (squared: number, x: number, y: number, z: number) => {
    if (squared >= best) return;
    best = squared;
    between[0] = x;
    between[1] = y;
    between[2] = z;
  };
  for (const [s, p, t, q] of [[a, i, b, j], [b, j, a, i]] as const) {
    for (let k = p; k < p + 9; k += 3) {
      const squared = closest(t, q, s[k], s[k + 1], s[k + 2]);
      keep(squared, (s[k] + found[0]) / 2, (s[k + 1] + found[1]) / 2, (s[k + 2] + found[2]) / 2);
    }
  }
  for (let k = 0; k < 3; k++) for (let l = 0; l < 3; l++) edges(a, i + k * 3, i + ((k + 1) % 3) * 3, b, j + l * 3, j + ((l + 1) % 3) * 3, keep);
  return best;
}

/// Two edges, where both are nearest between their ends; the ends are corners and were asked already.
function edges(a: Float32Array, i: number, k: number, b: Float32Array, j: number, l: number, keep: (squared: number, x: number, y: number, z: number) => void): void {
  const [ux, uy, uz] = [a[k] - a[i], a[k + 1] - a[i + 1], a[k + 2] - a[i + 2]];
  const [vx, vy, vz] = [b[l] - b[j], b[l + 1] - b[j + 1], b[l + 2] - b[j + 2]];
  const [wx, wy, wz] = [a[i] - b[j], a[i + 1] - b[j + 1], a[i + 2] - b[j + 2]];
  const [uu, uv, vv] = [ux * ux + uy * uy + uz * uz, ux * vx + uy * vy + uz * vz, vx * vx + vy * vy + vz * vz];
  const [uw, vw] = [ux * wx + uy * wy + uz * wz, vx * wx + vy * wy + vz * wz];
  const size = uu * vv - uv * uv;
  if (size < 1e-12) return;
  const [s, t] = [(uv * vw - vv * uw) / size, (uu * vw - uv * uw) / size];
  if (s < 0 || s > 1 || t < 0 || t > 1) return;
  const [px, py, pz] = [a[i] + ux * s, a[i + 1] + uy * s, a[i + 2] + uz * s];
  const [qx, qy, qz] = [b[j] + vx * t, b[j + 1] + vy * t, b[j + 2] + vz * t];
  keep((px - qx) ** 2 + (py - qy) ** 2 + (pz - qz) ** 2, (px + qx) / 2, (py + qy) / 2, (pz + qz) / 2);
}
