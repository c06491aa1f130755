/// Small systems of linear algebra.

const NOTHING = 1e-300;

export interface Eigen {
  values: number[]; // from the largest down
  vectors: number[][]; // of unit length, in the same order
}

/// Eigenvalues and eigenvectors of a symmetric matrix: cyclic Jacobi turns until nothing is left beside the diagonal.
export function eigenSym(matrix: readonly (readonly number[])[]): Eigen {
  const n = matrix.length;
  const A = matrix.map((row) => [...row]);
  const V = A.map((_, row) => A.map((__, column) => (row === column ? 1 : 0)));
  for (let sweep = 0; sweep < 60; sweep++) {
    let beside = 0;
    for (let p = 0; p < n; p++) for (let q = p + 1; q < n; q++) beside += A[p][q] ** 2;
    if (beside < NOTHING) break;
    for (let p = 0; p < n; p++) {
      for (let q = p + 1; q < n; q++) {
        if (Math.abs(A[p][q]) < NOTHING) continue;
        const theta = (A[q][q] - A[p][p]) / (2 * A[p][q]);
        const t = (theta < 0 ? -1 : 1) / (Math.abs(theta) + Math.sqrt(theta * theta + 1));
        const c = 1 / Math.sqrt(t * t + 1);
        const s = t * c;
        for (let k = 0; k < n; k++) turn(A[k], p, q, c, s);
        for (let k = 0; k < n; k++) turn(V[k], p, q, c, s);
        for (let k = 0; k < n; k++) {
          const a = A[p][k];
          const b = A[q][k];
          A[p][k] = c * a - s * b;
          A[q][k] = s * a + c * b;
        }
      }
    }
  }
  const order = A.map((_, k) => k).sort((a, b) => A[b][b] - A[a][a]);
  return { values: order.map((k) => A[k][k]), vectors: order.map((k) => V.map((row) => row[k])) };
}

function turn(row: number[], p: number, q: number, c: number, s: number): void {
  const a = row[p];
  const b = row[q];
  row[p] = c * a - s * b;
  row[q] = s * a + c * b;
}

/// Solves A x = b by elimination with the largest pivot of each column; null when A is singular.
export function solveLinear(A: readonly (readonly number[])[], b: readonly number[]): number[] | null {
  const n = b.length;
  const rows = A.map((row, k) => [...row, b[k]]);
  for (let column = 0; column < n; column++) {
    let best = column;
    for (let row = column + 1; row < n; row++) if (Math.abs(rows[row][column]) > Math.abs(rows[best][column])) best = row;
    [rows[column], rows[best]] = [rows[best], rows[column]];
    const pivot = rows[column];
    if (Math.abs(pivot[column]) < NOTHING) return null;
    for (let row = column + 1; row < n; row++) {
      const factor = rows[row][column] / pivot[column];
      for (let k = column; factor && k <= n; k++) rows[row][k] -= factor * pivot[k];
    }
  }
  const x = new Array<number>(n).fill(0);
  for (let row = n - 1; row >= 0; row--) {
    let rest = rows[row][n];
    for (let k = row + 1; k < n; k++) rest -= rows[row][k] * x[k];
    x[row] = rest / rows[row][row];
  }
  return x;
}
