/// Small dense matrices, row by row, and the exponential that moves a linear system through time.

export type Matrix = number[][];

/**
 * Array.from runs its callback for each row, so the rows are separate arrays. With one shared row,
 * a write to result[i][j] would show in all of them.
 */
export const zeros = (rows: number, cols: number): Matrix => Array.from({ length: rows }, () => new Array<number>(cols).fill(0));

export function identity(n: number): Matrix {
  const result = zeros(n, n);
  for (let i = 0; i < n; i++) result[i][i] = 1;
  return result;
}

export function multiply(a: Matrix, b: Matrix): Matrix {
  const result = zeros(a.length, b[0]?.length ?? 0);
  a.forEach((row, i) => {
    const into = result[i];
    for (let k = 0; k < row.length; k++) {
      const factor = row[k];
      // Many entries of a circuit's matrices may be zero; skipping them saves the whole inner
      // loop.
      if (factor === 0) continue;
      const from = b[k];
      for (let j = 0; j < into.length; j++) into[j] += factor * from[j];
    }
  });
  return result;
}

/// X in A·X = B, or null when A is singular.
export function solveMat(a: Matrix, b: Matrix): Matrix | null {
  const n = a.length;
  // Elimination works in place, so both inputs are copied and the caller's matrices stay as they
  // were.
  const left = a.map((row) => row.slice());
  const right = b.map((row) => row.slice());
  for (let k = 0; k < n; k++) {
    let pivot = k;
    for (let i = k + 1; i < n; i++) if (Math.abs(left[i][k]) > Math.abs(left[pivot][k])) pivot = i;
    // Written as a negated comparison so that a NaN pivot also ends in null, not only one that is
    // zero or nearly so.
    if (!(Math.abs(left[pivot][k]) > 1e-300)) return null;
    [left[k], left[pivot], right[k], right[pivot]] = [left[pivot], left[k], right[pivot], right[k]];
    for (let i = k + 1; i < n; i++) subtract(left, right, i, k, left[i][k] / left[k][k]);
  }
  // Back substitution runs from the last row up: row k is final once divided by its pivot, and is
  // then taken out of the rows above it.
  for (let k = n - 1; k >= 0; k--) {
    for (let j = 0; j < right[k].length; j++) right[k][j] /= left[k][k];
    for (let i = 0; i < k; i++) for (let j = 0; j < right[k].length; j++) right[i][j] -= left[i][k] * right[k][j];
  }
  return right;
}

function subtract(left: Matrix, right: Matrix, i: number, k: number, factor: number): void {
  if (factor === 0) return;
  // Starts at column k because the columns before it are already eliminated in row k.
  for (let j = k; j < left.length; j++) left[i][j] -= factor * left[k][j];
  for (let j = 0; j < right[i].length; j++) right[i][j] -= factor * right[k][j];
}

/// e^A − 1, exact also where A is small: the diagonal Padé approximant of degree 6 after scaling, then squaring.
export function expm1(a: Matrix): Matrix {
  const n = a.length;
  const norm = a.reduce((most, row) => Math.max(most, row.reduce((sum, value) => sum + Math.abs(value), 0)), 0);
  if (!Number.isFinite(norm) || a.some((row) => row.some(Number.isNaN))) throw new Error('expm: the matrix is not finite');
  // Halves the matrix until its norm is at most 0.5. A norm of 3 gives log2(6) ≈ 2.58, so 3
  // squarings and a scaled norm of 0.375.
  const squarings = norm > 0.5 ? Math.max(0, Math.ceil(Math.log2(norm / 0.5))) : 0;
  const scaled = a.map((row) => row.map((value) => value * 2 ** -squarings));
  const twice = zeros(n, n); // 2U, with e^A = (V + U) / (V − U) and so e^A − 1 = 2U / (V − U)
  const below = identity(n); // V − U
  let power = identity(n);
  for (let k = 1, c = 1; k <= 6; k++) {
    // Each coefficient follows from the last: 6/12 = 1/2 for k = 1, then 1/2 · 5/22 = 5/44 for k =
    // 2.
    c *= (7 - k) / ((13 - k) * k);
    power = multiply(scaled, power);
    const odd = k % 2 === 1;
    for (let i = 0; i < n; i++) {
      for (let j = 0; j < n; j++) {
        const term = c * power[i][j];
        if (odd) twice[i][j] += 2 * term;
        below[i][j] += odd ? -term : term;
      }
    }
  }
  let result = solveMat(below, twice);
  if (!result) throw new Error('expm: Padé denominator is singular');
  // Undoes the halvings with (1 + E)² − 1 = E² + 2E. The 1 is not added at any step, so small
  // entries keep their digits.
  for (let s = 0; s < squarings; s++) {
    const square = multiply(result, result);
    result = square.map((row, i) => row.map((value, j) => value + 2 * result![i][j]));
  }
  return result;
}
