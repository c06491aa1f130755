/// Earthquake loads by the equivalent lateral force procedure of ASCE/SEI 7-22, chapter 12, and the drifts it allows.

import type { StoryDrift } from './floors';

export const RISKS = ['I', 'II', 'III', 'IV'] as const;
export type Risk = (typeof RISKS)[number];
export const IMPORTANCE: Record<Risk, number> = { I: 1, II: 1, III: 1.25, IV: 1.5 }; // table 1.5-2
export const DRIFT_LIMITS: Record<Risk, number> = { I: 0.02, II: 0.02, III: 0.015, IV: 0.01 }; // table 12.12-1, all other structures

/// Table 12.8-2, for heights in metres.
const PERIODS = { 'steel-moment': [0.0724, 0.8], 'concrete-moment': [0.0466, 0.9], 'steel-eccentric': [0.0731, 0.75], other: [0.0488, 0.75] } as const;
export type SeismicSystem = keyof typeof PERIODS;
export const SEISMIC_SYSTEMS = Object.keys(PERIODS) as SeismicSystem[];

/**
 * Pairs of SD1 and Cu in rising order, which `cuFactor` relies on when it looks for the first pair
 * that isn't exceeded.
 */
const CU = [[0.1, 1.7], [0.15, 1.6], [0.2, 1.5], [0.3, 1.4], [0.4, 1.4]] as const;

/// Table 12.8-1.
export function cuFactor(SD1: number): number {
  if (SD1 <= CU[0][0]) return CU[0][1];
  const at = CU.findIndex(([to]) => SD1 <= to);
  if (at < 0) return CU[CU.length - 1][1];
  // `at` is at least 1, as the first pair was dealt with above. SD1 = 0.25 lies between 0.2 and
  // 0.3 and gives 1.45.
  const [[x0, y0], [x1, y1]] = [CU[at - 1], CU[at]];
  return y0 + ((y1 - y0) * (SD1 - x0)) / (x1 - x0);
}

export interface SeismicInput {
  SDS: number;
  SD1: number;
  S1?: number;
  R: number;
  Ie?: number;
  TL?: number;
}

/**
 * The upper limit is applied before the lower one, so the lower one wins where they cross. With
 * SDS = 1, SD1 = 0.6, R = 8 and T = 1, `raw` is 0.125, `max` 0.075 and `min` 0.044: Cs is 0.075 by
 * 12.8-3.
 */
export function seismicCs({ SDS, SD1, S1 = 0, R, Ie = 1, T, TL = 8 }: SeismicInput & { T: number }) {
  const RI = R / Ie;
  const raw = SDS / RI;
  const max = T <= TL ? SD1 / (T * RI) : (SD1 * TL) / (T ** 2 * RI);
  const near = S1 >= 0.6 ? (0.5 * S1) / RI : 0;
  const least = Math.max(0.044 * SDS * Ie, 0.01);
  const min = Math.max(least, near);
  let [Cs, eq] = [raw, '12.8-2'];
  if (max < Cs) [Cs, eq] = [max, T <= TL ? '12.8-3' : '12.8-4'];
  if (min > Cs) [Cs, eq] = [min, near > least ? '12.8-6' : '12.8-5'];
  return { Cs, eq, raw, max, min };
}

export interface SeismicLevel {
  id: string;
  z: number; // mm
  w: number;
}

/**
 * Heights are in mm and are turned into metres for the period and the shares. Levels may come in
 * any order and go back sorted from the bottom up.
 */
export function elf({ levels, base = 0, T: computed = null, system = 'other', ...input }: SeismicInput & { levels: readonly SeismicLevel[]; base?: number; T?: number | null; system?: SeismicSystem }) {
  const sorted = [...levels].sort((a, b) => a.z - b.z).map((level) => ({ ...level, hx: level.z - base }));
  const hn = sorted.at(-1)?.hx ?? 0;
  const [Ct, x] = PERIODS[system];
  const Ta = Ct * (hn / 1000) ** x;
  const Cu = cuFactor(input.SD1);
  // A computed period counts up to Cu times the approximate one, since a longer period would lower
  // the force. Null or 0 falls back to Ta.
  const T = computed ? Math.min(computed, Cu * Ta) : Ta;
  const cs = seismicCs({ ...input, T });
  const W = sorted.reduce((sum, { w }) => sum + w, 0);
  const V = cs.Cs * W;
  // 1 up to a period of 0.5 s, 2 from 2.5 s on and straight between: 1.5 s gives 1.5.
  const k = Math.min(2, Math.max(1, 1 + (T - 0.5) / 2));
  const parts = sorted.map(({ w, hx }) => w * (hx / 1000) ** k);
  const whole = parts.reduce((a, b) => a + b, 0);
  let Vx = 0;
  // Storey shear adds up from the roof down, hence the two reversals, and includes the level's own
  // force. Two equal weights at 3 and 6 m with k = 1 take a third and two thirds of V.
  const loaded = sorted.map((level, at) => ({ ...level, Cvx: whole ? parts[at] / whole : 0 })).reverse().map((level) => {
    const Fx = level.Cvx * V;
    Vx += Fx;
    return { ...level, Fx, Vx };
  }).reverse();
  return { V, W, Cs: cs.Cs, csEq: cs.eq, cs, T, Ta, Cu, k, hn, levels: loaded };
}
export type Elf = ReturnType<typeof elf>;

export interface DriftOptions {
  Cd: number;
  Ie?: number;
  risk?: Risk;
  limit?: number | null;
  dir?: 'X' | 'Y';
}

/// 12.8.6 and table 12.12-1.
export function driftCheck(drifts: readonly StoryDrift[], { Cd, Ie = 1, risk = 'II', limit = null, dir = 'X' }: DriftOptions) {
  return drifts.map(({ id, name, h, maxX, maxY }) => {
    const { value, node } = dir === 'X' ? maxX : maxY;
    const elastic = Math.abs(value);
    // An elastic drift of 10 mm with Cd = 5.5 and Ie = 1 becomes 55 mm; a storey of 3000 mm in
    // risk II allows 60, a ratio of 0.92.
    const design = (Cd * elastic) / Ie;
    const allowed = (limit ?? DRIFT_LIMITS[risk]) * h;
    return { id, name, h, elastic, design, allowed, ratio: design / allowed, node };
  });
}
