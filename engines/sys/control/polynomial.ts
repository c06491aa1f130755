/// Complex numbers as pairs [re, im], and polynomials as lists of coefficients, the highest power first.

export type Complex = readonly [re: number, im: number];

export const plus = (a: Complex, b: Complex): Complex => [a[0] + b[0], a[1] + b[1]];
export const minus = (a: Complex, b: Complex): Complex => [a[0] - b[0], a[1] - b[1]];
export const times = (a: Complex, b: Complex): Complex => [a[0] * b[0] - a[1] * b[1], a[0] * b[1] + a[1] * b[0]];
export const size = ([re, im]: Complex): number => Math.hypot(re, im);

export function over(a: Complex, b: Complex): Complex {
  const scale = Math.max(Math.abs(b[0]), Math.abs(b[1])); // keeps the squares in range
  const [re, im] = [b[0] / scale, b[1] / scale];
  const square = (re * re + im * im) * scale;
  return [(a[0] * re + a[1] * im) / square, (a[1] * re - a[0] * im) / square];
}

export function complexRoot([re, im]: Complex): Complex {
  const length = Math.hypot(re, im);
  return [Math.sqrt((length + re) / 2), Math.sign(im || 1) * Math.sqrt(Math.max(0, length - re) / 2)];
}

export function valueAt(poly: readonly number[], x: Complex): Complex {
  return poly.reduce<Complex>((sum, c) => [sum[0] * x[0] - sum[1] * x[1] + c, sum[0] * x[1] + sum[1] * x[0]], [0, 0]);
}

export function product(a: readonly number[], b: readonly number[]): number[] {
  const result = new Array<number>(a.length + b.length - 1).fill(0);
  a.forEach((x, i) => b.forEach((y, j) => (result[i + j] += x * y)));
  return result;
}

/// The monic polynomial with these roots; pairs of conjugates make its coefficients real.
export function polyFromRoots(roots: readonly (number | Complex)[]): number[] {
  let poly: Complex[] = [[1, 0]];
  for (const root of roots) {
    const r: Complex = typeof root === 'number' ? [root, 0] : root;
    poly = [...poly, [0, 0] as const].map((c, i) => (i ? minus(c, times(r, poly[i - 1])) : c));
  }
  return poly.map(([re]) => re);
}

/// All roots at once, by the method of Aberth and Ehrlich.
export function rootsOf(given: readonly number[]): Complex[] {
  const first = given.findIndex((c) => c !== 0);
  const poly = first < 0 ? [] : given.slice(first);
  let zeros = 0;
  while (poly.length > 1 && poly.at(-1) === 0) {
    poly.pop();
    zeros++;
  }
  const n = poly.length - 1;
  const none = Array.from({ length: zeros }, (): Complex => [0, 0]);
  if (n < 1) return none;
  // a circle of the size of the roots' geometric mean, turned so that no guess lies on the real axis
  const radius = Math.abs(poly[n] / poly[0]) ** (1 / n);
  const roots = Array.from({ length: n }, (_, i): Complex => {
    const angle = (2 * Math.PI * i) / n + 0.4;
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
  const slope = poly.slice(0, n).map((c, i) => c * (n - i));
  for (let round = 0; round < 200; round++) {
    let moved = 0;
    for (let i = 0; i < n; i++) {
      const value = valueAt(poly, roots[i]);
      if (size(value) === 0) continue;
      const newton = over(value, valueAt(slope, roots[i]));
      const pull = roots.reduce<Complex>((sum, other, j) => (j === i ? sum : plus(sum, over([1, 0], minus(roots[i], other)))), [0, 0]);
      const step = over(newton, minus([1, 0], times(newton, pull)));
      if (!Number.isFinite(step[0] + step[1])) continue;
      roots[i] = minus(roots[i], step);
      moved = Math.max(moved, size(step) / Math.max(size(roots[i]), Number.MIN_VALUE));
    }
    if (moved < 1e-15) break;
  }
  return [...roots, ...none];
}
