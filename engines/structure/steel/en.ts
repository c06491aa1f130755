/// EN 1993-1-1 for rolled I- and H-sections. N, mm and N/mm²; forces and moments are magnitudes. Each check gives what
/// a table of it prints.

import type { FrameSection, SectionShape } from '../model';
import type { SteelNA } from './settings';

type IShape = Extract<SectionShape, { kind: 'I' }>;

/**
 * Sizes and stiffnesses that the checks below share. y is the strong axis and z the weak one.
 */
export interface EnProps extends IShape {
  hw: number; // web between the flanges
  c: number; // web between the fillets
  cf: number; // flange beside the fillet
  A: number;
  Iy: number;
  Iz: number;
  It: number;
  Wply: number;
  Wplz: number;
  Wely: number;
  Welz: number;
  Iw: number;
  Avz: number; // for shear along the web
  Avy: number;
  iy: number;
  iz: number;
  hb: number;
}

/// How far the middle of a root fillet stands off the faces it joins, in parts of its radius.
const FILLET = 0.2234;

/**
 * Area and second moments are taken from the section as given; the plastic moduli are built from
 * the plates and the four root fillets.
 */
export function props(shape: IShape, { A, Iy, Iz, J }: Pick<FrameSection, 'A' | 'Iy' | 'Iz' | 'J'>): EnProps {
  const { d: h, bf: b, tw, tf, r = 0 } = shape;
  const hc = h - 2 * tf;
  // A fillet fills a square of side r less a quarter circle: with r = 20 it is 0.2146 · 400 =
  // 85.8. Without a radius all its terms vanish.
  const Af = (1 - Math.PI / 4) * r * r;
  return {
    ...shape, r, hw: hc, c: hc - 2 * r, cf: (b - tw - 2 * r) / 2, A, Iy, Iz, It: J,
    Wply: b * tf * (h - tf) + (tw * hc * hc) / 4 + 4 * Af * (hc / 2 - FILLET * r),
    Wplz: (tf * b * b) / 2 + (hc * tw * tw) / 4 + 4 * Af * (tw / 2 + FILLET * r),
    Wely: Iy / (h / 2), Welz: Iz / (b / 2), Iw: (Iz * (h - tf) ** 2) / 4,
    Avz: Math.max(0, A - 2 * b * tf + (tw + 2 * r) * tf), Avy: A - hc * tw,
    iy: Math.sqrt(Iy / A), iz: Math.sqrt(Iz / A), hb: h / b,
  };
}

/**
 * The first limit that isn't passed gives the class, so limits must rise. At epsilon 1 a flange of
 * 9.5 passes 9 but not 10 and is class 2; beyond the last limit it is 4.
 */
const classOf = (ratio: number, limits: readonly number[], epsilon: number): number => {
  const at = limits.findIndex((limit) => ratio <= limit * epsilon);
  return at < 0 ? 4 : at + 1;
};
/**
 * Stronger steel reaches its yield at a higher stress and so needs stockier plates: 1 at 235,
 * about 0.81 at 355.
 */
export const epsilonOf = (fy: number): number => Math.sqrt(235 / fy);

/// Table 5.2, for pure bending and pure compression.
export function classify({ cf, tf, c, tw }: EnProps, fy: number) {
  const epsilon = epsilonOf(fy);
  const flange = classOf(cf / tf, [9, 10, 14], epsilon);
  const webBend = classOf(c / tw, [72, 83, 124], epsilon);
  const webComp = classOf(c / tw, [33, 38, 42], epsilon);
  // The weaker part decides, so the higher class of flange and web counts.
  return { flange, webBend, webComp, bending: Math.max(flange, webBend), compression: Math.max(flange, webComp), epsilon };
}

/// The class under the forces that act: a web that is hardly pressed yields before it buckles.
export function classUnder(p: EnProps, fy: number, N: number): number {
  const { c, tw, A } = p;
  const epsilon = epsilonOf(fy);
  const { flange, webBend } = classify(p, fy);
  if (N <= 0) return Math.max(flange, webBend);
  // With c·tw·fy = 470 000 and N = 235 000 this is 0.75, and the plastic limits below are 396/8.75
  // = 45.3 and 52.1. From N = c·tw·fy on it stays 1, which gives the 33 and 38 of pure
  // compression.
  const alpha = Math.min(1, 0.5 * (1 + N / (c * tw * fy))); // the part of the web that is pressed
  // The stress at one edge of the web over that at the other: near -1 for a small force, and 1
  // when the whole section is pressed to yield.
  const psi = Math.min(1, (2 * N) / (A * fy) - 1);
  const plastic = alpha > 0.5 ? [396 / (13 * alpha - 1), 456 / (13 * alpha - 1)] : [36 / alpha, 41.5 / alpha];
  const elastic = psi > -1 ? 42 / (0.67 + 0.33 * psi) : 62 * (1 - psi) * Math.sqrt(-psi);
  // The limit of class 3 is kept from falling below that of class 2, so the list stays in order
  // for classOf.
  return Math.max(flange, classOf(c / tw, [...plastic, Math.max(elastic, plastic[1])], epsilon));
}

/// 6.2.6 with EN 1993-1-5, 5: a web without stiffeners may buckle in shear.
export function shearMajor({ Avz, hw, tw }: EnProps, fy: number, { eta, gammaM0, gammaM1 }: SteelNA) {
  const Av = Math.max(Avz, eta * hw * tw);
  const VplRd = (Av * fy) / (Math.sqrt(3) * gammaM0);
  const epsilon = epsilonOf(fy);
  // Both ways return VplRd, because the reduction of bending needs it even when buckling governs
  // VRd.
  if (hw / tw <= (72 * epsilon) / eta) return { VplRd, Av, buckling: false, VRd: VplRd };
  const lamW = hw / (86.4 * tw * epsilon);
  // With hw/tw = 100, epsilon 1 and eta 1.2, lamW is 1.157. That is above 0.83/1.2 = 0.69, so the
  // factor is 0.83/1.157 = 0.72.
  const chiW = lamW < 0.83 / eta ? eta : 0.83 / lamW;
  const VbRd = (Math.min(chiW, eta) * fy * hw * tw) / (Math.sqrt(3) * gammaM1);
  return { VplRd, Av, buckling: true, VRd: VbRd, lamW, chiW, VbRd };
}

const bendingMajor = ({ Wply, Wely }: EnProps, fy: number, cls: number, { gammaM0 }: SteelNA): number => ((cls <= 2 ? Wply : Wely) * fy) / gammaM0;

/// 6.2.5 and 6.2.8.
export function bendingWithShear(p: EnProps, fy: number, na: SteelNA, cls: number, VEd: number, VplRd: number): { McRd: number; rho: number } {
  const plain = bendingMajor(p, fy, cls, na);
  if (VEd <= 0.5 * VplRd) return { McRd: plain, rho: 0 };
  // Grows from 0 at half the shear resistance to 1 at all of it; at three quarters it is 0.25.
  const rho = ((2 * VEd) / VplRd - 1) ** 2;
  // What is taken off is rho times the plastic modulus of the web alone, hw²·tw/4.
  const W = cls <= 2 ? p.Wply - (rho * (p.hw * p.tw) ** 2) / (4 * p.tw) : p.Wely;
  return { McRd: Math.min(plain, (W * fy) / na.gammaM0), rho };
}

/// 6.2.9: bending about both axes with an axial force.
export function momentAxial(p: EnProps, fy: number, { gammaM0 }: SteelNA, cls: number, NEd: number, My: number, Mz: number): { ratio: number; eq: '6.41' | '6.42' } {
  const [N, y, z] = [NEd, My, Mz].map(Math.abs);
  // From class 3 on stresses are added up elastically and compared with the yield strength.
  if (cls >= 3) return { ratio: (N / p.A + y / p.Wely + z / p.Welz) / (fy / gammaM0), eq: '6.42' };
  const n = N / ((p.A * fy) / gammaM0);
  // Nothing is left for bending, and the formulas below would divide by zero or less. The infinite
  // ratio is cut to a finite one where it is noted.
  if (n >= 1) return { ratio: Infinity, eq: '6.41' };
  // The web's share of the area, up to one half.
  const a = Math.min((p.A - 2 * p.bf * p.tf) / p.A, 0.5);
  const [plY, plZ] = [(p.Wply * fy) / gammaM0, (p.Wplz * fy) / gammaM0];
  const MNy = Math.min((plY * (1 - n)) / (1 - 0.5 * a), plY);
  const MNz = n <= a ? plZ : plZ * (1 - ((n - a) / (1 - a)) ** 2);
  return { ratio: (y / MNy) ** 2 + (z / MNz) ** Math.max(5 * n, 1), eq: '6.41' };
}

export type Curve = 'a0' | 'a' | 'b' | 'c' | 'd';
/**
 * The larger the factor, the more is lost to imperfections at the same slenderness.
 */
export const ALPHA: Record<Curve, number> = { a0: 0.13, a: 0.21, b: 0.34, c: 0.49, d: 0.76 };

/**
 * Gives 1 up to lam0 and falls beyond it: at a slenderness of 1 with alpha 0.34, phi is 1.136 and
 * the result about 0.60.
 */
export function chiOf(lam: number, alpha: number, lam0 = 0.2): number {
  const phi = 0.5 * (1 + alpha * (lam - lam0) + lam * lam);
  return Math.min(1, 1 / (phi + Math.sqrt(Math.max(0, phi * phi - lam * lam))));
}

/// Table 6.2 for rolled I-sections.
export function curvesOf({ hb, tf }: EnProps, fy: number): { y: Curve; z: Curve } {
  const strong = fy >= 460;
  if (hb > 1.2) return tf <= 40 ? (strong ? { y: 'a0', z: 'a0' } : { y: 'a', z: 'b' }) : strong ? { y: 'a', z: 'a' } : { y: 'b', z: 'c' };
  return tf <= 100 ? (strong ? { y: 'a', z: 'a' } : { y: 'b', z: 'c' }) : strong ? { y: 'c', z: 'c' } : { y: 'd', z: 'd' };
}

/// 6.3.1: flexural and torsional buckling.
export function buckling(p: EnProps, fy: number, E: number, G: number, Lcy: number, Lcz: number, Lt: number, { gammaM1 }: Pick<SteelNA, 'gammaM1'>) {
  const NRk = p.A * fy;
  const curves = curvesOf(p, fy);
  // Also used with the warping constant, where dividing by the polar radius squared turns the
  // result into a force.
  const euler = (I: number, L: number) => (Math.PI ** 2 * E * I) / L ** 2;
  const polar = (p.Iy + p.Iz) / p.A;
  const [lamY, lamZ, lamT] = [euler(p.Iy, Lcy), euler(p.Iz, Lcz), (euler(p.Iw, Lt) + G * p.It) / polar].map((Ncr) => Math.sqrt(NRk / Ncr));
  // Twisting takes the curve of the weak axis.
  const [chiY, chiZ, chiT] = [chiOf(lamY, ALPHA[curves.y]), chiOf(lamZ, ALPHA[curves.z]), chiOf(lamT, ALPHA[curves.z])];
  // The lowest factor governs; of equal ones the first stays, in the order y, z, t.
  const [mode, chi] = ([['y', chiY], ['z', chiZ], ['t', chiT]] as const).reduce((best, each) => (each[1] < best[1] ? each : best));
  return { NbRd: (chi * NRk) / gammaM1, chi, mode, lamY, lamZ, lamT, chiY, chiZ, chiT, curves };
}

/**
 * Shared by both methods below. The modulus returned must also be the one used for the resistance,
 * as the slenderness was built with it.
 */
function lateral(p: EnProps, fy: number, E: number, G: number, Lb: number, C1: number, cls: number) {
  const W = cls <= 2 ? p.Wply : p.Wely;
  const Mcr = ((C1 * Math.PI ** 2 * E * p.Iz) / Lb ** 2) * Math.sqrt(p.Iw / p.Iz + (Lb ** 2 * G * p.It) / (Math.PI ** 2 * E * p.Iz));
  return { W, Mcr, lamLT: Math.sqrt((W * fy) / Mcr) };
}

/// 6.3.2.2: lateral-torsional buckling, the general case; the load acts at the shear centre.
export function ltb(p: EnProps, fy: number, E: number, G: number, Lb: number, C1: number, cls: number, { gammaM1 }: Pick<SteelNA, 'gammaM1'>) {
  const { W, Mcr, lamLT } = lateral(p, fy, E, G, Lb, C1, cls);
  const curve: Curve = p.hb <= 2 ? 'a' : 'b';
  const chiLT = chiOf(lamLT, ALPHA[curve]);
  return { MbRd: (chiLT * W * fy) / gammaM1, chiLT, lamLT, Mcr, curve };
}

/// 6.3.2.3: the same for rolled sections.
export function ltbRolled(p: EnProps, fy: number, E: number, G: number, Lb: number, C1: number, cls: number, { gammaM1, lamLT0, beta }: SteelNA, kc = 1) {
  const { W, Mcr, lamLT } = lateral(p, fy, E, G, Lb, C1, cls);
  const curve: Curve = p.hb <= 2 ? 'b' : 'c';
  const phi = 0.5 * (1 + ALPHA[curve] * (lamLT - lamLT0) + beta * lamLT ** 2);
  // Up to lamLT0 there is no loss. Beyond it, 1/lamLT² keeps the resistance from passing the
  // elastic critical moment.
  const chiLTraw = lamLT <= lamLT0 ? 1 : Math.min(1, 1 / lamLT ** 2, 1 / (phi + Math.sqrt(Math.max(0, phi ** 2 - beta * lamLT ** 2))));
  // With kc = 0.752 at a slenderness of 0.8 this is 0.876. Dividing by it raises the factor, so
  // the limits are applied again afterwards.
  const f = Math.min(1, 1 - 0.5 * (1 - kc) * (1 - 2 * (lamLT - 0.8) ** 2));
  const chiLT = lamLT <= lamLT0 ? 1 : Math.min(1, 1 / lamLT ** 2, chiLTraw / f);
  return { MbRd: (chiLT * W * fy) / gammaM1, chiLT, chiLTraw, f, kc, lamLT, Mcr, curve, method: 'rolled' as const };
}

// ---- what the shape of a moment diagram is worth

const NOTHING = 1e-9; // N·mm

function endsOf(x: ArrayLike<number>, M: ArrayLike<number>): { peak: number; linear: boolean; psi: number } {
  const last = x.length - 1;
  let peak = 0;
  for (let at = 0; at <= last; at++) peak = Math.max(peak, Math.abs(M[at]));
  let linear = true;
  for (let at = 0; at <= last; at++) {
    // The last term avoids a division by zero when the stations all lie at one place.
    const straight = M[0] + ((M[last] - M[0]) * (x[at] - x[0])) / (x[last] - x[0] || 1);
    // A diagram counts as straight if each station lies within 2 % of the peak from the line
    // between its ends.
    if (Math.abs(M[at] - straight) > 0.02 * peak) linear = false;
  }
  // The end with the smaller size goes on top, which keeps psi from -1 to 1. It is negative when
  // the ends bend opposite ways.
  const [small, large] = Math.abs(M[0]) <= Math.abs(M[last]) ? [M[0], M[last]] : [M[last], M[0]];
  return { peak, linear, psi: large ? Math.min(1, Math.max(-1, small / large)) : 1 };
}

/// Table 6.6.
export function kc(x: ArrayLike<number>, M: ArrayLike<number>, hasPointLoad: boolean): number {
  const { peak, linear, psi } = endsOf(x, M);
  if (peak < NOTHING) return 1;
  // Gives 1 for an even moment, 0.75 for one that falls to zero and 0.60 for equal and opposite
  // ends.
  if (linear) return 1 / (1.33 - 0.33 * psi);
  const last = x.length - 1;
  let span = 0;
  // Keeps the sign of the largest moment between the ends, since the next step compares signs.
  for (let at = 1; at < last; at++) if (Math.abs(M[at]) > Math.abs(span)) span = M[at];
  // An end counts as held when its moment is opposite to that of the span and above 2 % of the
  // peak; the count of 0, 1 or 2 picks the value.
  const held = [M[0], M[last]].filter((end) => end * span < 0 && Math.abs(end) > 0.02 * peak).length;
  return (hasPointLoad ? [0.86, 0.82, 0.77] : [0.94, 0.91, 0.9])[held];
}

/// Table B.3.
export function cm(x: ArrayLike<number>, M: ArrayLike<number>, hasPointLoad: boolean): number {
  const { peak, linear, psi } = endsOf(x, M);
  if (peak < NOTHING) return 1;
  if (linear) return Math.max(0.6 + 0.4 * psi, 0.4);
  const last = x.length - 1;
  let sag = -Infinity;
  for (let at = 0; at <= last; at++) sag = Math.max(sag, M[at]);
  const hog = Math.max(0, -Math.min(M[0], M[last]));
  // With 50 at an end and 100 in the span alpha is 0.5, which gives 0.975, or 0.95 under a single
  // force.
  const alpha = sag > NOTHING ? Math.min(hog / sag, 1) : 0;
  return hasPointLoad ? 0.9 + 0.1 * alpha : 0.95 + 0.05 * alpha;
}

/// 6.3.3 with annex B.
export function interaction(
  { NEd, My, Mz }: { NEd: number; My: number; Mz: number },
  { NRk, MyRk, MzRk }: { NRk: number; MyRk: number; MzRk: number },
  { chiY, chiZ, lamY, lamZ }: { chiY: number; chiZ: number; lamY: number; lamZ: number },
  { chiLT }: { chiLT: number },
  Cm: { y: number; z: number; LT: number },
  cls: number,
  { gammaM1 }: Pick<SteelNA, 'gammaM1'>,
  braced = false,
) {
  const ny = NEd / ((chiY * NRk) / gammaM1);
  const nz = NEd / ((chiZ * NRk) / gammaM1);
  const plastic = cls <= 2;
  // The second term is the cap: the two are equal at a slenderness of 1, and beyond that the
  // factor grows no more.
  const kyy = plastic ? Math.min(Cm.y * (1 + (lamY - 0.2) * ny), Cm.y * (1 + 0.8 * ny)) : Math.min(Cm.y * (1 + 0.6 * lamY * ny), Cm.y * (1 + 0.6 * ny));
  const kzz = plastic ? Math.min(Cm.z * (1 + (2 * lamZ - 0.6) * nz), Cm.z * (1 + 1.4 * nz)) : Math.min(Cm.z * (1 + 0.6 * lamZ * nz), Cm.z * (1 + 0.6 * nz));
  const kyz = plastic ? 0.6 * kzz : kzz;
  // Cm.LT must be above 0.25; cm gives at least 0.4.
  const by = (plastic ? 0.1 : 0.05) / (Cm.LT - 0.25);
  // Without restraint the factor starts at 1 and falls with compression, and the larger term stops
  // that at a slenderness of 1. Held against twisting, it is a share of kyy instead.
  const kzy = braced ? (plastic ? 0.6 : 0.8) * kyy : Math.max(1 - by * lamZ * nz, 1 - by * nz);
  // Only bending about the strong axis is reduced for lateral-torsional buckling.
  const [y, z] = [My / ((chiLT * MyRk) / gammaM1), Mz / (MzRk / gammaM1)];
  return { r1: ny + kyy * y + kyz * z, r2: nz + kzy * y + kzz * z, kyy, kzz, kyz, kzy };
}
