/// What control design asks of matrices, as lists of rows.

import { solveRows, type Matrix } from '../shared/linear';

export type { Matrix } from '../shared/linear';

export const identity = (n: number): Matrix => Array.from({ length: n }, (_, i) => Array.from({ length: n }, (__, j) => Number(i === j)));

export function multiply(a: Matrix, b: Matrix): Matrix {
  return a.map((row) => (b[0] ?? []).map((_, j) => row.reduce((sum, value, k) => sum + value * b[k][j], 0)));
}

export const scaled = (a: Matrix, factor: number): Matrix => a.map((row) => row.map((value) => value * factor));
export const sum = (a: Matrix, b: Matrix): Matrix => a.map((row, i) => row.map((value, j) => value + b[i][j]));

/// The inverse, or null when singular.
export function matInv(a: Matrix): Matrix | null {
  return solveRows(a, identity(a.length), 1e-300);
}

const largest = (a: Matrix) => a.reduce((most, row) => row.reduce((best, value) => Math.max(best, Math.abs(value)), most), 0);

/// How many rows are independent, up to `tol` of the largest entry.
export function rank(a: Matrix, tol = 1e-10): number {
  const rows = a.map((row) => row.slice());
  const least = Math.max(largest(a), 1e-300) * tol;
  let found = 0;
  for (let column = 0; column < (a[0]?.length ?? 0) && found < rows.length; column++) {
    let pivot = found;
    for (let i = found + 1; i < rows.length; i++) if (Math.abs(rows[i][column]) > Math.abs(rows[pivot][column])) pivot = i;
    if (Math.abs(rows[pivot][column]) <= least) continue;
    [rows[found], rows[pivot]] = [rows[pivot], rows[found]];
    const top = rows[found++];
    for (const row of rows.slice(found)) {
      const factor = row[column] / top[column];
      for (let j = column; j < row.length; j++) row[j] -= factor * top[j];
    }
  }
  return found;
}

/// e^A by scaling and squaring: the Taylor series of a small part of A, squared back up.
export function expm(a: Matrix): Matrix {
  if (!a.length) return [];
  const norm = a.reduce((most, row) => Math.max(most, row.reduce((total, value) => total + Math.abs(value), 0)), 0);
  const squarings = Math.max(0, Math.ceil(Math.log2(Math.max(norm, 1e-300))) + 2);
  const small = scaled(a, 2 ** -squarings);
  let term = identity(a.length);
  let result = term;
  for (let k = 1; k <= 20; k++) {
    term = scaled(multiply(term, small), 1 / k);
    result = sum(result, term);
  }
  for (let i = 0; i < squarings; i++) result = multiply(result, result);
  return result;
}
