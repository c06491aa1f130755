/// Money is counted in whole cents, so that shares, months and totals add up exactly.

export const DEFAULT_CURRENCY = 'EUR';

/// A three-letter code, or nothing.
export const cleanCurrency = (value: unknown): string => (typeof value === 'string' && /^[A-Z]{3}$/.test(value.trim().toUpperCase()) ? value.trim().toUpperCase() : '');

/// Halves go up; 1.005 is a half although the machine holds a little less.
export const cents = (amount: number): number => Math.round(Number((amount * 100).toPrecision(15)));

/// Shares whole cents out by weights. What the rounding leaves goes to the largest fractions, of equal ones to the first.
export function shareCents(total: number, weights: readonly number[], all = false): number[] {
  const sum = weights.reduce((one, other) => one + Math.max(0, other), 0);
  if (!(sum > 0)) return weights.map(() => 0);
  const exact = weights.map((weight) => (total * Math.max(0, weight)) / sum);
  // noise in the last digits must not tell equal fractions apart
  const shares = exact.map((share) => Math.floor(share + 1e-7));
  const fraction = exact.map((share, at) => Math.round(Math.max(0, share - shares[at]) * 1e6));
  const order = weights.map((_, at) => at).filter((at) => all || weights[at] > 0).sort((a, b) => Number(weights[a] <= 0) - Number(weights[b] <= 0) || fraction[b] - fraction[a] || a - b);
  let left = total - shares.reduce((one, other) => one + other, 0);
  for (let at = 0; left > 0; at = (at + 1) % order.length, left--) shares[order[at]]++;
  return shares;
}
