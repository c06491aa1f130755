/// Matrices as IFCX writes them: four rows, the last with the translation; points are multiplied as rows.

export type Rows = readonly (readonly number[])[];

export const IDENTITY: Rows = [
  [1, 0, 0, 0],
  [0, 1, 0, 0],
  [0, 0, 1, 0],
  [0, 0, 0, 1],
];

/// First a, then b.
export function times(a: Rows, b: Rows): Rows {
  // Compared by reference, not by value. Handing back the other matrix itself keeps IDENTITY the
  // same object through a chain of products, which the quick tests for it here and in the IFC4
  // writer need.
  if (a === IDENTITY) return b;
  if (b === IDENTITY) return a;
  return a.map((row) => [0, 1, 2, 3].map((k) => row[0] * b[0][k] + row[1] * b[1][k] + row[2] * b[2][k] + row[3] * b[3][k]));
}

/// The identity where a matrix has no inverse.
export function inverse(m: Rows): Rows {
  if (m === IDENTITY) return m;
  const [[a, b, c], [d, e, f], [g, h, i], o] = m;
  const det = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  if (Math.abs(det) < 1e-30) return IDENTITY;
  const turned = [
    [e * i - f * h, c * h - b * i, b * f - c * e],
    [f * g - d * i, a * i - c * g, c * d - a * f],
    [d * h - e * g, b * g - a * h, a * e - b * d],
  ].map((row) => row.map((one) => one / det));
  // The translation goes back through the inverted axes: with unturned axes, an origin of (2, 0,
  // 0) gives (-2, 0, 0).
  const back = [0, 1, 2].map((k) => -(o[0] * turned[0][k] + o[1] * turned[1][k] + o[2] * turned[2][k]));
  return [...turned.map((row) => [...row, 0]), [...back, 1]];
}

/**
 * The point counts as a row with a fourth member of 1, hence the last row is added whole.
 */
export const moved = (p: ArrayLike<number>, m: Rows): number[] => [0, 1, 2].map((k) => p[0] * m[0][k] + p[1] * m[1][k] + p[2] * m[2][k] + m[3][k]);

export const isIdentity = (m: Rows): boolean => m === IDENTITY || m.every((row, i) => row.every((one, k) => Math.abs(one - IDENTITY[i][k]) < 1e-9));

/**
 * A negative determinant of the three axes: scaling by (-1, 1, 1) gives -1.
 */
export function mirrors([x, y, z]: Rows): boolean {
  return x[0] * (y[1] * z[2] - y[2] * z[1]) - x[1] * (y[0] * z[2] - y[2] * z[0]) + x[2] * (y[0] * z[1] - y[1] * z[0]) < 0;
}
