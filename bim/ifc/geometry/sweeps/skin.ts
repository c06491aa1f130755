/// The sides of swept solids: a skin over rows of points, each row the same ring farther along. Neighbouring
/// faces that meet at a small angle share vertices with a rounded normal; at sharper edges each side has
/// its own.

import type { Mesh } from '../mesh';

/// Rings have sixteen segments to the circle or more, so round faces meet at less than this.
const ROUND = Math.cos((31 * Math.PI) / 180);

let faces = new Float64Array(4 * 256); // unit normal and area of each face
let rounds = new Uint8Array(256);
let lower = new Uint32Array(512); // two vertices per point: where an edge ends, and where the next starts
let upper = new Uint32Array(512);

/// `at` holds x, y, z of `across` points per row. Faces turn to the side from which a ring runs clockwise to
/// its left, that is outward for a ring running counter-clockwise about the way the rows go; `inward` turns
/// them over. A `closed` skin ends on its first row again.
export function skin(mesh: Mesh, at: Float64Array, rows: number, across: number, inward = false, closed = false): void {
  const bands = rows - 1;
  if (bands < 1 || across < 3) return;
  if (faces.length < bands * across * 4) faces = new Float64Array(bands * across * 8);
  if (rounds.length < across) {
    rounds = new Uint8Array(across * 2);
    lower = new Uint32Array(across * 4);
    upper = new Uint32Array(across * 4);
  }
  faceNormals(at, bands, across, inward ? -1 : 1);
  for (let i = 0; i < across; i++) {
    const before = i === 0 ? across - 1 : i - 1;
    rounds[i] = 1;
    for (let k = 0; k < bands && rounds[i]; k++) if (!alike(k * across + before, k * across + i)) rounds[i] = 0;
  }
  mesh.reserve(rows * across, bands * across * 2);
  const seam = closed && smooth(bands - 1, 0, across);
  row(mesh, at, 0, across, seam ? bands - 1 : 0, 0, lower);
  for (let k = 0; k < bands; k++) {
    const last = k + 1 === bands;
    const on = last ? (seam ? 0 : k) : smooth(k, k + 1, across) ? k + 1 : k;
    row(mesh, at, k + 1, across, k, on, upper);
    for (let i = 0; i < across; i++) {
      const j = i + 1 === across ? 0 : i + 1;
      const a = lower[i * 2 + 1];
      const b = lower[j * 2];
      const c = upper[j * 2];
      const d = upper[i * 2 + 1];
      const p = (k * across + i) * 3;
      const q = (k * across + j) * 3;
      const up = across * 3;
      // rows that meet in a point, as on the axis of a turned solid, leave triangles
      if (!together(at, p, q) && !together(at, q, q + up)) {
        if (inward) mesh.triangle(a, c, b);
        else mesh.triangle(a, b, c);
      }
      if (!together(at, p + up, q + up) && !together(at, p, p + up)) {
        if (inward) mesh.triangle(a, d, c);
        else mesh.triangle(a, c, d);
      }
    }
    if (on === k && !last) row(mesh, at, k + 1, across, k + 1, k + 1, lower);
    else [lower, upper] = [upper, lower];
  }
}

const together = (at: Float64Array, p: number, q: number): boolean => at[p] === at[q] && at[p + 1] === at[q + 1] && at[p + 2] === at[q + 2];

function faceNormals(at: Float64Array, bands: number, across: number, sign: number): void {
  const up = across * 3;
  for (let k = 0, f = 0; k < bands; k++) {
    for (let i = 0; i < across; i++, f += 4) {
      const a = (k * across + i) * 3;
      const b = (k * across + (i + 1 === across ? 0 : i + 1)) * 3;
      // the cross product of the diagonals
      const ux = at[b + up] - at[a];
      const uy = at[b + up + 1] - at[a + 1];
      const uz = at[b + up + 2] - at[a + 2];
      const vx = at[a + up] - at[b];
      const vy = at[a + up + 1] - at[b + 1];
      const vz = at[a + up + 2] - at[b + 2];
      const x = uy * vz - uz * vy;
      const y = uz * vx - ux * vz;
      const z = ux * vy - uy * vx;
      const area = Math.sqrt(x * x + y * y + z * z);
      const l = sign / (area || 1);
      faces[f] = x * l;
      faces[f + 1] = y * l;
      faces[f + 2] = z * l;
      faces[f + 3] = area;
    }
  }
}

/// Whether two faces meet at a small angle; a face without area goes with any.
function alike(f: number, h: number): boolean {
  const p = f * 4;
  const q = h * 4;
  const likeness = faces[p] * faces[q] + faces[p + 1] * faces[q + 1] + faces[p + 2] * faces[q + 2];
  return likeness > ROUND || faces[p + 3] === 0 || faces[q + 3] === 0;
}

function smooth(band: number, next: number, across: number): boolean {
  for (let i = 0; i < across; i++) if (!alike(band * across + i, next * across + i)) return false;
  return true;
}

let nx = 0;
let ny = 0;
let nz = 0;

/// Adds a face's normal to the sum. Larger faces weigh more, so that a flat side stays flat up to the arc
/// that rounds its corner.
function gather(face: number): void {
  const f = face * 4;
  const area = faces[f + 3];
  nx += faces[f] * area;
  ny += faces[f + 1] * area;
  nz += faces[f + 2] * area;
}

/// Puts one row's vertices, with normals of the faces in bands k and h about them, and notes them in `into`.
function row(mesh: Mesh, at: Float64Array, r: number, across: number, k: number, h: number, into: Uint32Array): void {
  for (let i = 0; i < across; i++) {
    const before = i === 0 ? across - 1 : i - 1;
    const p = (r * across + i) * 3;
    nx = ny = nz = 0;
    gather(k * across + before);
    if (h !== k) gather(h * across + before);
    if (!rounds[i]) {
      into[i * 2] = put(mesh, at, p);
      nx = ny = nz = 0;
    }
    gather(k * across + i);
    if (h !== k) gather(h * across + i);
    into[i * 2 + 1] = put(mesh, at, p);
    if (rounds[i]) into[i * 2] = into[i * 2 + 1];
  }
}

function put(mesh: Mesh, at: Float64Array, p: number): number {
  const l = Math.sqrt(nx * nx + ny * ny + nz * nz) || 1;
  return mesh.put(at[p], at[p + 1], at[p + 2], nx / l, ny / l, nz / l);
}
