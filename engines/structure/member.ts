/// One straight member in its own axes. Each end has six movements: along x, y and z and about them; end i counts 0 to
/// 5, end j 6 to 11. Across the member θz = dv/dx and θy = −dw/dx, and all signs below follow from these two.

import type { Axes, Direction, Load, Vec3 } from './model';

/// Stiffness of a slender member, without the softness in shear.
export function localK(E: number, G: number, A: number, Iy: number, Iz: number, J: number, L: number): Float64Array {
  const k = new Float64Array(144);
  const put = (p: number, q: number, value: number) => {
    k[p * 12 + q] = value;
    k[q * 12 + p] = value;
  };
  const pair = (at: number, value: number) => {
    put(at, at, value);
    put(at + 6, at + 6, value);
    put(at, at + 6, -value);
  };
  pair(0, (E * A) / L);
  pair(3, (G * J) / L);
  bend(put, [1, 5, 7, 11], 1, E * Iz, L);
  bend(put, [2, 4, 8, 10], -1, E * Iy, L);
  return k;
}

function bend(put: (p: number, q: number, value: number) => void, [v, r, w, s]: readonly number[], sign: number, EI: number, L: number): void {
  const [shear, mixed] = [(12 * EI) / L ** 3, (sign * 6 * EI) / L ** 2];
  put(v, v, shear);
  put(w, w, shear);
  put(v, w, -shear);
  put(v, r, mixed);
  put(v, s, mixed);
  put(r, w, -mixed);
  put(w, s, -mixed);
  put(r, r, (4 * EI) / L);
  put(s, s, (4 * EI) / L);
  put(r, s, (2 * EI) / L);
}

/// Adds what an axial force does to the bending: tension stiffens, compression softens.
export function addGeometric(k: Float64Array, N: number, L: number): Float64Array {
  if (!N) return k;
  const by = N / (30 * L);
  const rows = [[36, 3 * L, -36, 3 * L], [3 * L, 4 * L * L, -3 * L, -L * L], [-36, -3 * L, 36, -3 * L], [3 * L, -L * L, -3 * L, 4 * L * L]];
  for (const [dofs, signs] of [[[1, 5, 7, 11], [1, 1, 1, 1]], [[2, 4, 8, 10], [1, -1, 1, -1]]]) {
    for (let p = 0; p < 4; p++) for (let q = 0; q < 4; q++) k[dofs[p] * 12 + dofs[q]] += by * signs[p] * signs[q] * rows[p][q];
  }
  return k;
}

/// A load along one of the member's axes: 0 along it, 1 along y, 2 along z.
export type Piece = { comp: 0 | 1 | 2 } & ({ kind: 'point'; a: number; P: number } | { kind: 'dist'; a: number; b: number; w1: number; w2: number });

const OWN = { x: 0, y: 1, z: 2 } as const;
const GLOBAL = { X: 0, Y: 1, Z: 2 } as const;

const partsOf = (dir: Direction, { ex, ey, ez }: Axes): Vec3 => {
  if (dir in OWN) return [0, 1, 2].map((k) => (k === OWN[dir as 'x'] ? 1 : 0)) as unknown as Vec3;
  const k = GLOBAL[dir as 'X'];
  return [ex[k], ey[k], ez[k]];
};

const BEYOND = 1e-9; // mm

/// Appends what a member load means in the member's axes. What lies beyond its ends falls away.
export function pieces(load: Extract<Load, { type: 'point' | 'udl' }>, axes: Axes, out: Piece[]): void {
  const { L } = axes;
  partsOf(load.dir, axes).forEach((part, comp) => {
    if (Math.abs(part) < 1e-15) return;
    const along = comp as Piece['comp'];
    if (load.type === 'point') {
      if (load.a <= L + BEYOND) out.push({ comp: along, kind: 'point', a: Math.min(load.a, L), P: load.P * part });
      return;
    }
    const { w, w2 = w, a = 0, b = L } = load;
    const [from, to] = [Math.min(Math.max(a, 0), L), Math.min(Math.max(b, 0), L)];
    if (to - from < BEYOND) return;
    const at = (x: number) => (b > a ? w + ((w2 - w) * (x - a)) / (b - a) : w);
    out.push({ comp: along, kind: 'dist', a: from, b: to, w1: at(from) * part, w2: at(to) * part });
  });
}

/// The part of a load on a stretch of its member, measured from the stretch's start.
export function pieceOn(piece: Piece, x0: number, x1: number, last: boolean): Piece | null {
  if (piece.kind === 'point') return piece.a >= x0 && (piece.a < x1 || (last && piece.a <= x1 + BEYOND)) ? { ...piece, a: piece.a - x0 } : null;
  const { a, b, w1, w2 } = piece;
  const [from, to] = [Math.max(a, x0), Math.min(b, x1)];
  if (to - from < BEYOND) return null;
  const at = (x: number) => w1 + ((w2 - w1) * (x - a)) / (b - a);
  return { ...piece, a: from - x0, b: to - x0, w1: at(from), w2: at(to) };
}

/// Points and weights that integrate polynomials up to the seventh degree exactly.
export const GAUSS4 = [
  [-0.8611363115940526, 0.3478548451374538], [-0.3399810435848563, 0.6521451548625461],
  [0.3399810435848563, 0.6521451548625461], [0.8611363115940526, 0.3478548451374538],
] as const;

/// Walks over a load as single forces.
export function forces(piece: Piece, tell: (x: number, force: number) => void): void {
  if (piece.kind === 'point') return tell(piece.a, piece.P);
  const { a, b, w1, w2 } = piece;
  const half = (b - a) / 2;
  for (const [g, weight] of GAUSS4) tell(a + half * (g + 1), (w1 + ((w2 - w1) * (g + 1)) / 2) * weight * half);
}

/// Adds the forces and moments with which a load acts on the member's ends.
export function equivalentLoads(piece: Piece, L: number, into = new Float64Array(12)): Float64Array {
  const { comp } = piece;
  forces(piece, (x, q) => {
    const s = x / L;
    if (comp === 0) {
      into[0] += q * (1 - s);
      into[6] += q * s;
      return;
    }
    const [turn, sign] = comp === 1 ? [5, 1] : [4, -1];
    into[comp] += q * (1 - 3 * s * s + 2 * s ** 3);
    into[turn] += sign * q * L * (s - 2 * s * s + s ** 3);
    into[comp + 6] += q * (3 * s * s - 2 * s ** 3);
    into[turn + 6] += sign * q * L * (s ** 3 - s * s);
  });
  return into;
}

/// The inverse of a small matrix, or null when it has none.
export function invSmall(matrix: ArrayLike<number>, n: number): Float64Array | null {
  const wide = 2 * n;
  const a = new Float64Array(n * wide);
  let largest = 1e-300;
  for (let r = 0; r < n; r++) {
    for (let c = 0; c < n; c++) {
      a[r * wide + c] = matrix[r * n + c];
      largest = Math.max(largest, Math.abs(matrix[r * n + c]));
    }
    a[r * wide + n + r] = 1;
  }
  for (let c = 0; c < n; c++) {
    let pivot = c;
    for (let r = c + 1; r < n; r++) if (Math.abs(a[r * wide + c]) > Math.abs(a[pivot * wide + c])) pivot = r;
    if (!(Math.abs(a[pivot * wide + c]) >= 1e-12 * largest)) return null;
    if (pivot !== c) for (let k = c; k < wide; k++) [a[c * wide + k], a[pivot * wide + k]] = [a[pivot * wide + k], a[c * wide + k]];
    const by = 1 / a[c * wide + c];
    for (let k = c; k < wide; k++) a[c * wide + k] *= by;
    for (let r = 0; r < n; r++) {
      const f = a[r * wide + c];
      if (r !== c && f) for (let k = c; k < wide; k++) a[r * wide + k] -= f * a[c * wide + k];
    }
  }
  const inverse = new Float64Array(n * n);
  for (let r = 0; r < n; r++) for (let c = 0; c < n; c++) inverse[r * n + c] = a[r * wide + n + c];
  return inverse;
}

/// A stiffness in which some movements follow by themselves, because nothing outside holds them.
export interface Condensed {
  k: Float64Array; // n × n, with empty rows at what was let go
  n: number;
  free: readonly number[]; // what was let go
  kept: readonly number[];
  G: Float64Array; // kept × free: K_kf · K_ff⁻¹
  inverse: Float64Array; // of the free block
}

/// Null when the free movements hold each other nowhere, as with a member that may spin.
export function condense(full: Float64Array, free: readonly number[], n = 12): Condensed | null {
  const kept = Array.from({ length: n }, (_, at) => at).filter((at) => !free.includes(at));
  const f = free.length;
  if (!f) return { k: full, n, free, kept, G: new Float64Array(0), inverse: new Float64Array(0) };
  const block = new Float64Array(f * f);
  free.forEach((p, r) => free.forEach((q, c) => (block[r * f + c] = full[p * n + q])));
  // turns and shifts differ by the square of the length: scaled, both count alike
  const scale = free.map((p) => 1 / Math.sqrt(Math.abs(full[p * n + p]) || 1));
  const inverse = invSmall(block.map((value, at) => value * scale[Math.floor(at / f)] * scale[at % f]), f);
  if (!inverse) return null;
  for (let at = 0; at < f * f; at++) inverse[at] *= scale[Math.floor(at / f)] * scale[at % f];
  const G = new Float64Array(kept.length * f);
  const k = new Float64Array(n * n);
  kept.forEach((p, r) => {
    for (let c = 0; c < f; c++) {
      let sum = 0;
      for (let m = 0; m < f; m++) sum += full[p * n + free[m]] * inverse[m * f + c];
      G[r * f + c] = sum;
    }
  });
  kept.forEach((p, r) => {
    for (const q of kept) {
      let sum = full[p * n + q];
      for (let m = 0; m < f; m++) sum -= G[r * f + m] * full[free[m] * n + q];
      k[p * n + q] = sum;
    }
  });
  return { k, n, free, kept, G, inverse };
}

/// The loads that reach the kept movements.
export function condensedLoads({ free, kept, G, n }: Condensed, p: Float64Array): Float64Array {
  if (!free.length) return p;
  const out = new Float64Array(n);
  kept.forEach((at, r) => {
    let sum = p[at];
    for (let m = 0; m < free.length; m++) sum -= G[r * free.length + m] * p[free[m]];
    out[at] = sum;
  });
  return out;
}

/// All movements, once the kept ones are known.
export function restored({ free, kept, G, inverse, n }: Condensed, u: ArrayLike<number>, p: ArrayLike<number>): Float64Array {
  const out = new Float64Array(n);
  for (const at of kept) out[at] = u[at];
  const f = free.length;
  free.forEach((at, r) => {
    let sum = 0;
    for (let m = 0; m < f; m++) sum += inverse[r * f + m] * p[free[m]];
    kept.forEach((other, c) => (sum -= G[c * f + r] * u[other]));
    out[at] = sum;
  });
  return out;
}
