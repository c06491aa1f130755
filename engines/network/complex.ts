/// Complex numbers as pairs of a real and an imaginary part, and the inverse of a matrix of them.

export type Complex = readonly [re: number, im: number];
export type ComplexMatrix = Complex[][];

export const add = (a: Complex, b: Complex): Complex => [a[0] + b[0], a[1] + b[1]];
export const sub = (a: Complex, b: Complex): Complex => [a[0] - b[0], a[1] - b[1]];
export const mul = (a: Complex, b: Complex): Complex => [a[0] * b[0] - a[1] * b[1], a[0] * b[1] + a[1] * b[0]];
export const scale = (a: Complex, by: number): Complex => [a[0] * by, a[1] * by];
export const conjugate = (a: Complex): Complex => [a[0], -a[1]];
export const magnitude = (a: Complex): number => Math.hypot(a[0], a[1]);
/**
 * In radians from -π to π.
 */
export const argument = (a: Complex): number => Math.atan2(a[1], a[0]);
export const polar = (size: number, angle: number): Complex => [size * Math.cos(angle), size * Math.sin(angle)];
/**
 * Multiplies by the conjugate of `b` over its squared size: (1 + 2i) / (3 + 4i) has the square 25
 * and gives 0.44 + 0.08i. Dividing by zero gives NaN and does not throw.
 */
export function div(a: Complex, b: Complex): Complex {
  const square = b[0] * b[0] + b[1] * b[1];
  return [(a[0] * b[0] + a[1] * b[1]) / square, (a[1] * b[0] - a[0] * b[1]) / square];
}

/**
 * Each row is an array of its own, so setting an entry leaves the other rows alone.
 */
export const zeros = (n: number): ComplexMatrix => Array.from({ length: n }, () => Array.from({ length: n }, (): Complex => [0, 0]));

/// Gauss–Jordan beside the identity; null when the matrix is singular.
export function cinvert(A: readonly (readonly Complex[])[]): ComplexMatrix | null {
  const n = A.length;
  // The rows are copied, so `A` stays as it was.
  const rows = A.map((row, i) => [...row, ...row.map((_, j): Complex => [i === j ? 1 : 0, 0])]);
  // The bound follows the largest entry: with 100 it is 1e-12. The floor keeps it above zero for a
  // matrix of zeros.
  const threshold = Math.max(1e-300, ...A.flat().map(magnitude)) * 1e-14;
  for (let at = 0; at < n; at++) {
    let pivot = at;
    for (let i = at + 1; i < n; i++) if (magnitude(rows[i][at]) > magnitude(rows[pivot][at])) pivot = i;
    // Written as a negation so that NaN also ends in null.
    if (!(magnitude(rows[pivot][at]) > threshold)) return null;
    [rows[at], rows[pivot]] = [rows[pivot], rows[at]];
    // Kept aside, as the pivot itself becomes 1 when the row is divided.
    const head = rows[at][at];
    rows[at] = rows[at].map((each) => div(each, head));
    for (let i = 0; i < n; i++) {
      const factor = rows[i][at];
      if (i === at || (factor[0] === 0 && factor[1] === 0)) continue;
      rows[i] = rows[i].map((each, j) => sub(each, mul(factor, rows[at][j])));
    }
  }
  // The left half is now the identity, and the right half, which went through the same steps, is
  // the inverse.
  return rows.map((row) => row.slice(n));
}
