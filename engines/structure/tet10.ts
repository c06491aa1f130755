/// The ten-node tetrahedron: solids whose stresses are straight in each element. N, mm.

export type Point3 = readonly [number, number, number];
const DL: readonly Point3[] = [[-1, -1, -1], [1, 0, 0], [0, 1, 0], [0, 0, 1]];
/// The corners between which the nodes 4 to 9 lie.
export const EDGE = [[0, 1], [1, 2], [0, 2], [0, 3], [1, 3], [2, 3]] as const;
/// Counterclockwise from outside.
export const FACES = [[0, 2, 1], [0, 1, 3], [1, 2, 3], [0, 3, 2]] as const;
export const midOf = (i: number, j: number): number => 4 + EDGE.findIndex(([a, b]) => (a === i && b === j) || (a === j && b === i));

const GL3 = [[-Math.sqrt(0.6), 5 / 9], [0, 8 / 9], [Math.sqrt(0.6), 5 / 9]] as const;
export const RULE: readonly (readonly [x: number, y: number, z: number, weight: number])[] = GL3.flatMap(([a, wa]) => GL3.flatMap(([b, wb]) => GL3.map(([c, wc]) => {
  const [u, v, w] = [(a + 1) / 2, (b + 1) / 2, (c + 1) / 2];
  return [u, v * (1 - u), w * (1 - u) * (1 - v), ((wa * wb * wc) / 8) * (1 - u) ** 2 * (1 - v)] as const;
})));

export interface ShapeData {
  N: Float64Array;
  dN: Float64Array; // by x, y and z of the element's own coordinates
}

export function shapes(x: number, y: number, z: number): ShapeData {
  const L = [1 - x - y - z, x, y, z];
  const [N, dN] = [new Float64Array(10), new Float64Array(30)];
  for (let i = 0; i < 4; i++) {
    N[i] = L[i] * (2 * L[i] - 1);
    for (let c = 0; c < 3; c++) dN[3 * i + c] = (4 * L[i] - 1) * DL[i][c];
  }
  EDGE.forEach(([i, j], k) => {
    N[4 + k] = 4 * L[i] * L[j];
    for (let c = 0; c < 3; c++) dN[3 * (4 + k) + c] = 4 * (L[i] * DL[j][c] + L[j] * DL[i][c]);
  });
  return { N, dN };
}

export function jacobian(X: ArrayLike<number>, dN: ArrayLike<number>): { det: number; inv: Float64Array } {
  const J = new Float64Array(9);
  for (let a = 0; a < 10; a++) for (let r = 0; r < 3; r++) for (let c = 0; c < 3; c++) J[3 * r + c] += dN[3 * a + c] * X[3 * a + r];
  const minor = (r: number, c: number) => {
    const [r1, r2, c1, c2] = [(r + 1) % 3, (r + 2) % 3, (c + 1) % 3, (c + 2) % 3];
    return J[3 * r1 + c1] * J[3 * r2 + c2] - J[3 * r1 + c2] * J[3 * r2 + c1];
  };
  const det = J[0] * minor(0, 0) + J[1] * minor(0, 1) + J[2] * minor(0, 2);
  return { det, inv: Float64Array.from({ length: 9 }, (_, k) => minor(k % 3, Math.floor(k / 3)) / det) };
}

/// Into `g`: the derivative of each node's function by x, y and z of the model.
export function gradients(_X: ArrayLike<number>, dN: ArrayLike<number>, inv: ArrayLike<number>, g = new Float64Array(30)): Float64Array {
  for (let a = 0; a < 10; a++) for (let c = 0; c < 3; c++) g[3 * a + c] = dN[3 * a] * inv[c] + dN[3 * a + 1] * inv[3 + c] + dN[3 * a + 2] * inv[6 + c];
  return g;
}

export function dMatrix(E: number, nu: number): Float64Array {
  const [lambda, mu] = [(E * nu) / ((1 + nu) * (1 - 2 * nu)), E / (2 * (1 + nu))];
  return Float64Array.from({ length: 36 }, (_, k) => {
    const [r, c] = [Math.floor(k / 6), k % 6];
    if (r < 3 && c < 3) return r === c ? lambda + 2 * mu : lambda;
    return r === c ? mu : 0;
  });
}

/// The strains εx, εy, εz, γxy, γyz, γzx of a movement of each node: which component of which gradient counts.
const STRAIN = [[[0, 0]], [[1, 1]], [[2, 2]], [[0, 1], [1, 0]], [[1, 2], [2, 1]], [[2, 0], [0, 2]]] as const;

function strainRows(g: Float64Array): Float64Array {
  const B = new Float64Array(180);
  STRAIN.forEach((parts, r) => {
    for (let a = 0; a < 10; a++) for (const [move, by] of parts) B[30 * r + 3 * a + move] = g[3 * a + by];
  });
  return B;
}

const SH = RULE.map(([x, y, z]) => shapes(x, y, z));

/// 30 × 30, three movements for each node.
export function tetK(X: ArrayLike<number>, E: number, nu: number, K = new Float64Array(900)): Float64Array {
  K.fill(0);
  const D = dMatrix(E, nu);
  const g = new Float64Array(30);
  SH.forEach(({ dN }, at) => {
    const { det, inv } = jacobian(X, dN);
    const B = strainRows(gradients(X, dN, inv, g));
    const weight = det * RULE[at][3];
    const DB = new Float64Array(180);
    for (let r = 0; r < 6; r++) for (let k = 0; k < 6; k++) if (D[6 * r + k]) for (let c = 0; c < 30; c++) DB[30 * r + c] += D[6 * r + k] * B[30 * k + c];
    for (let r = 0; r < 30; r++) for (let k = 0; k < 6; k++) if (B[30 * k + r]) for (let c = 0; c < 30; c++) K[30 * r + c] += weight * B[30 * k + r] * DB[30 * k + c];
  });
  return K;
}

/// σx, σy, σz, τxy, τyz, τzx at a place in volume coordinates; the middle when none is given.
export function tetStress(X: ArrayLike<number>, u: ArrayLike<number>, E: number, nu: number, L: readonly number[] = [0.25, 0.25, 0.25, 0.25]): Float64Array {
  const { dN } = shapes(L[1], L[2], L[3]);
  const B = strainRows(gradients(X, dN, jacobian(X, dN).inv));
  const strain = Array.from({ length: 6 }, (_, r) => Array.from({ length: 30 }, (__, c) => B[30 * r + c] * u[c]).reduce((a, b) => a + b, 0));
  const D = dMatrix(E, nu);
  return Float64Array.from({ length: 6 }, (_, r) => strain.reduce((sum, value, c) => sum + D[6 * r + c] * value, 0));
}

export const vonMises = ([x, y, z, xy, yz, zx]: ArrayLike<number> & Iterable<number>): number => Math.sqrt(((x - y) ** 2 + (y - z) ** 2 + (z - x) ** 2) / 2 + 3 * (xy ** 2 + yz ** 2 + zx ** 2));

/// The quadratic triangle.
export function tri6(a: number, b: number): { N: number[]; da: number[]; db: number[] } {
  const c = 1 - a - b;
  return { N: [a * (2 * a - 1), b * (2 * b - 1), c * (2 * c - 1), 4 * a * b, 4 * b * c, 4 * c * a], da: [4 * a - 1, 0, -(4 * c - 1), 4 * b, -4 * b, 4 * (c - a)], db: [0, 4 * b - 1, -(4 * c - 1), 4 * a, 4 * (c - b), -4 * a] };
}

/// Exact for fourth powers.
const T6 = ([[0.445948490915965, 0.223381589678011], [0.091576213509771, 0.109951743655322]] as const).flatMap(([a, w]) => [[a, a, w], [a, 1 - 2 * a, w], [1 - 2 * a, a, w]] as const);

/// The forces of a pressure on a face, three for each node; it presses into the solid where it is positive.
export function faceLoad(X: ArrayLike<number>, face: number, p: number): Float64Array {
  const out = new Float64Array(30);
  const [c0, c1, c2] = FACES[face];
  const nodes = [c0, c1, c2, midOf(c0, c1), midOf(c1, c2), midOf(c2, c0)];
  for (const [a, b, w] of T6) {
    const { N, da, db } = tri6(a, b);
    const along = (d: readonly number[]) => [0, 1, 2].map((r) => nodes.reduce((sum, node, k) => sum + d[k] * X[3 * node + r], 0));
    const [tu, tv] = [along(da), along(db)];
    const n = [tu[1] * tv[2] - tu[2] * tv[1], tu[2] * tv[0] - tu[0] * tv[2], tu[0] * tv[1] - tu[1] * tv[0]];
    nodes.forEach((node, k) => n.forEach((part, r) => (out[3 * node + r] -= (p * N[k] * part * w) / 2)));
  }
  return out;
}
