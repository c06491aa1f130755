/// Linear systems, as lists of rows. An engine stands alone, so each that needs this file holds the same copy.

export type Matrix = number[][];

/// X in A·X = B by elimination with partial pivoting, or null when a pivot isn't larger than `least`.
export function solveRows(a: readonly (readonly number[])[], b: readonly (readonly number[])[], least: number): Matrix | null {
  const n = a.length;
  const rows = a.map((row, i) => [...row, ...b[i]]);
  for (let k = 0; k < n; k++) {
    let pivot = k;
    for (let i = k + 1; i < n; i++) if (Math.abs(rows[i][k]) > Math.abs(rows[pivot][k])) pivot = i;
    if (!(Math.abs(rows[pivot][k]) > least)) return null;
    [rows[k], rows[pivot]] = [rows[pivot], rows[k]];
    for (let i = k + 1; i < n; i++) subtract(rows[i], rows[k], rows[i][k] / rows[k][k], k);
  }
  for (let k = n - 1; k >= 0; k--) {
    for (let j = n; j < rows[k].length; j++) rows[k][j] /= rows[k][k];
    for (let i = 0; i < k; i++) subtract(rows[i], rows[k], rows[i][k], n);
  }
  return rows.map((row) => row.slice(n));
}

function subtract(from: number[], row: readonly number[], factor: number, start: number): void {
  if (factor !== 0) for (let j = start; j < row.length; j++) from[j] -= factor * row[j];
}

/// x in A·x = b, or null.
export function solveRow(a: readonly (readonly number[])[], b: readonly number[], least: number): number[] | null {
  return solveRows(a, b.map((value) => [value]), least)?.map(([value]) => value) ?? null;
}
