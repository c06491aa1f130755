/// How long things last, from the times at which some of them failed.

import { msg } from './messages';
import { methodOf, type Method } from './methods';
import { problem, type Problem } from './problem';

const LANCZOS = [
  0.99999999999980993, 676.5203681218851, -1259.1392167224028, 771.32342877765313, -176.61502916214059, 12.507343278686905, -0.13857109526572012,
  9.9843695780195716e-6, 1.5056327351493116e-7,
];

/// Γ(x) for x > 0, by the Lanczos approximation with g = 7: right to about 1e-14.
export function gamma(x: number): number {
  if (x < 0.5) return Math.PI / (Math.sin(Math.PI * x) * gamma(1 - x));
  const y = x - 1;
  const sum = LANCZOS.reduce((total, c, i) => total + (i ? c / (y + i) : c), 0);
  const t = y + 7.5;
  return Math.sqrt(2 * Math.PI) * t ** (y + 0.5) * Math.exp(-t) * sum;
}

export interface LifePoint {
  t: number; // hours
  F: number; // the share failed by then
  x: number; // ln t
  y: number; // ln(−ln(1 − F)): a Weibull life is a straight line in x and y
}

export type WeibullFit = { problems: Problem[]; method: Method } & (
  | { ok: false }
  | {
      ok: true;
      beta: number; // shape
      eta: number; // scale, hours
      r2: number;
      points: LifePoint[];
      failures: number;
      mean: number;
      b10: number; // the time by which a tenth has failed
    }
);

/// Fits a Weibull distribution by median-rank regression. `censored` marks the units that still worked at their time.
export function fitMRR(times: readonly number[], censored: readonly boolean[] | null = null): WeibullFit {
  const method = methodOf('weibull');
  const problems = faultsOf(times, censored);
  if (problems.length) return { ok: false, problems, method };

  const points = medianRanks(times, censored ?? []).map(({ t, F }) => ({ t, F, x: Math.log(t), y: Math.log(-Math.log1p(-F)) }));
  const mean = (of: (point: LifePoint) => number) => points.reduce((sum, point) => sum + of(point), 0) / points.length;
  const [mx, my] = [mean(({ x }) => x), mean(({ y }) => y)];
  const [sxx, sxy, syy] = [mean(({ x }) => (x - mx) ** 2), mean(({ x, y }) => (x - mx) * (y - my)), mean(({ y }) => (y - my) ** 2)];
  const beta = sxy / sxx;
  const eta = Math.exp(mx - my / beta);
  const r2 = syy > 0 ? sxy ** 2 / (sxx * syy) : 1;
  if (r2 < 0.9) problems.push(problem('poor-fit', 'warning', msg('wjrisk.weibull.poorfit', { r2: r2.toFixed(2) }), [], { found: r2, req: 0.9 }));
  return {
    ok: true, beta, eta, r2, points, failures: points.length,
    mean: eta * gamma(1 + 1 / beta), b10: eta * (-Math.log(0.9)) ** (1 / beta), problems, method,
  };
}

function faultsOf(times: readonly number[], censored: readonly boolean[] | null): Problem[] {
  if (censored && censored.length !== times.length) {
    const facts = { found: censored.length, req: times.length };
    return [problem('weibull-censored', 'error', msg('wjrisk.weibull.censored', facts), [], facts)];
  }
  const problems = times.flatMap((found, i) => {
    if (found > 0 && found < Infinity) return [];
    const text = msg('wjrisk.weibull.time', { n: i + 1, value: String(found) });
    return [problem('weibull-time', 'error', text, [{ id: i + 1, kind: 'time' }], { found })];
  });
  const failed = new Set(times.filter((_, i) => !censored?.[i]));
  if (!problems.length && failed.size < 2) problems.push(problem('weibull-few', 'error', msg('wjrisk.weibull.few'), [], { found: failed.size, req: 2 }));
  return problems;
}

/// The share failed at each failure. A unit taken out before gives its rank to the later ones in equal parts (L. Johnson, 1964).
function medianRanks(times: readonly number[], censored: readonly boolean[]): { t: number; F: number }[] {
  const n = times.length;
  // of a failure and a removal at the same time, the failure came first
  const units = times.map((t, i) => ({ t, out: censored[i] === true })).sort((a, b) => a.t - b.t || Number(a.out) - Number(b.out));
  let rank = 0;
  return units.flatMap(({ t, out }, i) => {
    if (out) return [];
    rank += (n + 1 - rank) / (1 + n - i);
    return [{ t, F: (rank - 0.3) / (n + 0.4) }]; // Benard's approximation of the median rank
  });
}
