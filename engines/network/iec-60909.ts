/// Impedances of transformers and generators for short-circuit currents, with the corrections of IEC 60909-0.
/// Voltages in kV, powers in MVA, losses in MW, impedances in ohms.

import type { Complex } from './complex';

interface Transformer {
  Ur: number;
  Sr: number;
  uk: number; // %
  ur?: number; // %
  Pk?: number;
  cmax?: number;
  correct?: boolean;
}

export function transformerZ({ Ur, Sr, uk, ur, Pk, cmax = 1.1, correct = true }: Transformer): { Z: Complex; KT: number; xT: number; plain: Complex } {
  const base = Ur ** 2 / Sr;
  const Z = (uk / 100) * base;
  const R = ur !== undefined ? (ur / 100) * base : Pk !== undefined ? (Pk * Ur ** 2) / Sr ** 2 : 0;
  const X = Math.sqrt(Math.max(0, Z ** 2 - R ** 2));
  const xT = X / base;
  const KT = correct ? (0.95 * cmax) / (1 + 0.6 * xT) : 1;
  return { Z: [R * KT, X * KT], KT, xT, plain: [R, X] };
}

interface Generator {
  Un: number;
  Ur?: number;
  Sr: number;
  xd2: number;
  R?: number;
  cosphi?: number;
  cmax?: number;
  correct?: boolean;
}

const sinOf = (cosphi: number): number => Math.sqrt(Math.max(0, 1 - cosphi ** 2));

export function generatorZ({ Un, Ur, Sr, xd2, R, cosphi = 0.8, cmax = 1.1, correct = true }: Generator): { Z: Complex; KG: number; plain: Complex } {
  const U = Ur ?? Un;
  const X = (xd2 * U ** 2) / Sr;
  // the fictitious resistance, from which the peak current decays as it does in truth
  const own = R ?? X * (U <= 1 ? 0.15 : Sr >= 100 ? 0.05 : 0.07);
  const KG = correct ? ((Un / U) * cmax) / (1 + xd2 * sinOf(cosphi)) : 1;
  return { Z: [own * KG, X * KG], KG, plain: [own, X] };
}

interface Unit {
  UnQ: number;
  UrG: number;
  SrG: number;
  xd2: number;
  RG?: number;
  cosphi?: number;
  UrTHV: number;
  UrTLV: number;
  SrT: number;
  uk: number;
  ur?: number;
  cmax?: number;
}

/// A generator with its transformer and on-load tap changer, seen from the high-voltage side.
export function unitZ({ UnQ, UrG, SrG, xd2, RG = 0, cosphi = 0.8, UrTHV, UrTLV, SrT, uk, ur = 0, cmax = 1.1 }: Unit): { Z: Complex; KS: number } {
  const XG = (xd2 * UrG ** 2) / SrG;
  const base = UrTHV ** 2 / SrT;
  const RT = (ur / 100) * base;
  const XT = Math.sqrt(Math.max(0, ((uk / 100) * base) ** 2 - RT ** 2));
  const turns = (UrTHV / UrTLV) ** 2;
  const KS = ((UnQ ** 2 / UrG ** 2) * (UrTLV ** 2 / UrTHV ** 2) * cmax) / (1 + Math.abs(xd2 - XT / base) * sinOf(cosphi));
  return { Z: [KS * (turns * RG + RT), KS * (turns * XG + XT)], KS };
}

const DELAYS = [[0.02, 0.84, 0.26, 0.26], [0.05, 0.71, 0.51, 0.3], [0.1, 0.62, 0.72, 0.32], [0.25, 0.56, 0.94, 0.38]] as const;

/// How much of the first current is left to break near a generator, after the least delay in seconds.
export function mu(ratio: number, tmin = 0.1): number {
  if (!(ratio > 2)) return 1;
  const at = ([, a, b, c]: (typeof DELAYS)[number]) => Math.min(1, a + b * Math.exp(-c * ratio));
  const next = DELAYS.findIndex(([delay]) => delay >= tmin);
  if (next < 0) return at(DELAYS[DELAYS.length - 1]);
  if (next === 0) return at(DELAYS[0]);
  const [low, high] = [DELAYS[next - 1], DELAYS[next]];
  const part = (tmin - low[0]) / (high[0] - low[0]);
  return at(low) + part * (at(high) - at(low));
}
