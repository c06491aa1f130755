/// Bolts, fillet welds of plates and anchors to EN 1993-1-8. N, mm and N/mm². Clauses name the standard and the pages of
/// the worked examples published by the Joint Research Centre.

import { BOLTS, boltClass, type BoltClass } from './bolt-sizes';
import { gradeProps, type SteelNA } from './settings';
import { betaOf, cleanWeldSettings, segmentChecks, type WeldSegment } from './welds';

/**
 * Sizes outside the table take 0.78 of the shank's area: 297 mm² for d = 22.
 */
export const threadOf = (d: number): number => BOLTS.find(([size]) => size === d)?.[1] ?? 0.78 * (Math.PI / 4) * d * d;
export const holeOf = (d: number): number => d + (d < 16 ? 1 : d < 27 ? 2 : 3); // EN 1090-2, table 11

type NA = Pick<SteelNA, 'gammaM2'>;
/**
 * A name that isn't in the table throws, so no check goes on without a strength. A class handed
 * over as an object is used as it is, which lets callers bring their own values.
 */
const clsOf = (cls: string | BoltClass): BoltClass => {
  const found = typeof cls === 'string' ? boltClass(cls) : cls;
  if (!found) throw new RangeError(`There are no bolts of class ${String(cls)}.`);
  return found;
};

export function boltShear({ cls, A, planes = 1, alphaV = null, unthreaded = false }: { cls: string | BoltClass; A: number; planes?: number; alphaV?: number | null; unthreaded?: boolean }, { gammaM2 }: NA) {
  const bolt = clsOf(cls);
  // A given factor comes first, then 0.6 for a plain shank, then that of the class. The area isn't
  // adapted: `A` must already be that of the shank or of the thread. One M20 of 8.8 with 245 mm²
  // and γM2 = 1.25 carries 94080 N in each plane.
  const alpha = alphaV ?? (unthreaded ? 0.6 : bolt.alphaV);
  return { FvRd: (planes * alpha * A * bolt.fub) / gammaM2, alphaV: alpha, clause: 'EN 1993-1-8 Table 3.4, JRC Table 2.4', page: 90 };
}

/**
 * e1 and p1 run along the force, e2 and p2 across it. A distance that is null sets no limit, as
 * for a single row without a pitch.
 */
interface Bearing {
  d: number;
  d0: number;
  t: number;
  fu: number;
  fub: number;
  e1?: number | null;
  p1?: number | null;
  e2?: number | null;
  p2?: number | null;
  conservative?: boolean;
  position?: 'end' | 'inner';
}

export function boltBearing({ d, d0, t, fu, fub, e1 = null, p1 = null, e2 = null, p2 = null, conservative = true, position = 'end' }: Bearing, { gammaM2 }: NA) {
  // On the conservative side each bolt meets both the end limit and the pitch limit. Otherwise
  // `position` picks one: an end bolt is held by e1 alone, an inner one by p1 alone.
  const end = e1 === null || (!conservative && position !== 'end') ? [] : [e1 / (3 * d0)];
  // For d0 = 22, e1 = 40 and p1 = 70 the limits are 0.606 and 0.811, so on the conservative side
  // the end distance decides.
  const inner = p1 === null || (!conservative && position === 'end') ? [] : [p1 / (3 * d0) - 0.25];
  // as worked examples round it; a value a hair below a step keeps the step
  const alphaB = Math.floor(1000 * Math.min(fub / fu, 1, ...end, ...inner) + 1e-9) / 1000;
  const k1 = Math.min(2.5, ...(e2 === null ? [] : [(2.8 * e2) / d0 - 1.7]), ...(p2 === null ? [] : [(1.4 * p2) / d0 - 1.7]));
  // An edge closer than about 0.61 d0 makes k1 negative; the resistance then stops at zero.
  return { FbRd: Math.max(0, (k1 * alphaB * fu * d * t) / gammaM2), k1, alphaB, clause: 'EN 1993-1-8 Table 3.4, JRC Table 2.4', page: 90 };
}

/**
 * A grade without values at this thickness is worked out as S235, first at the same thickness and
 * then at 0, so there is always a steel to go on with.
 */
const steelOf = (grade: string, t: number) => gradeProps('en', grade, t) ?? gradeProps('en', 'S235', t) ?? gradeProps('en', 'S235', 0)!;

export function filletCapacity({ a, L, grade = 'S235', fu = null, betaW = null, tmax = 0 }: { a: number; L: number; grade?: string; fu?: number | null; betaW?: number | null; tmax?: number }, na: SteelNA) {
  const steel = steelOf(grade, tmax);
  const own = { fu: fu ?? steel.fu, fy: steel.fy, betaW: betaW ?? betaOf(grade) ?? 1 };
  // The segment takes the leg of the weld and not its throat: a = 5 becomes 7.07. It lies along y,
  // from 0 to L.
  const segment: WeldSegment = { kind: 'fillet', size: a * Math.SQRT2, t: tmax, y1: 0, z1: 0, y2: L, z2: 0 };
  const settings = cleanWeldSettings({ code: 'en' });
  // A force of 1 per mm along the weld is enough, since only the capacity is read from the check.
  // The caller's national values replace those of the default settings.
  const [{ capacity: perMm }] = segmentChecks(segment, { qx: 0, qy: 1, qz: 0 }, { ...settings, na: { ...settings.na, steel: na } }, own);
  return { perMm, FwRd: perMm * L, fvwd: perMm / a, betaW: own.betaW, fu: own.fu, clause: 'EN 1993-1-8 §4.5.3.3 (4.3), (4.4), JRC pp. 103-105', page: 103 };
}

/// Two fillets, one each side of a plate, under shear along them and a moment in the plate's plane.
export function finPlateWeld({ a, L, VEd, MEd, grade = 'S235', fu = null, betaW = null }: { a: number; L: number; VEd: number; MEd: number; grade?: string; fu?: number | null; betaW?: number | null }, { gammaM2 }: NA) {
  const strength = fu ?? steelOf(grade, 0).fu;
  // The two throats are taken as one rectangle of width 2a and height L, with the modulus 2aL² /
  // 6. For a = 5, L = 200 and 10 kNm that is 150 N/mm².
  const sigW = MEd / ((2 * a * L * L) / 6);
  // The throat lies at 45°, so the stress splits into equal parts across and along it, 106 each
  // for 150. With a τ of 100 along the weld the combined stress below becomes 274.
  const sigPerp = sigW / Math.SQRT2;
  const tauPar = VEd / (2 * a * L);
  return {
    sigW, sigPerp, tauPerp: sigPerp, tauPar, vonMises: Math.sqrt(sigPerp ** 2 + 3 * (sigPerp ** 2 + tauPar ** 2)),
    limitEq: strength / ((betaW ?? betaOf(grade) ?? 1) * gammaM2), limitPerp: (0.9 * strength) / gammaM2, limitPerpJrc: strength / gammaM2, unverifiedLimitPerp: true,
    clause: 'EN 1993-1-8 §4.5.3.2 (4.1), JRC pp. 106-107', page: 107,
  };
}

/// Friction under the base plate and `n` anchors; 6.2.2(7).
export function anchorShear({ cls, As, n, NcEd, Cfd = 0.2 }: { cls: string | BoltClass; As: number; n: number; NcEd: number; Cfd?: number }, na: NA) {
  const bolt = clsOf(cls);
  // Friction needs compression, which is positive here; uplift or no force gives none.
  const Ff = NcEd > 0 ? Cfd * NcEd : 0;
  const F1 = boltShear({ cls: bolt, A: As }, na).FvRd;
  // For 8.8 this is 0.248, so an anchor of 245 mm² gets 38.9 kN at γM2 = 1.25, against 94.1 kN
  // from plain bolt shear. The lesser of the two counts for every anchor.
  const alphaBc = 0.44 - 0.0003 * bolt.fyb;
  const F2 = (alphaBc * bolt.fub * As) / na.gammaM2;
  return { FvRd: Ff + n * Math.min(F1, F2), Ff, F1, F2, alphaBc, unverifiedF1: true, clause: 'EN 1993-1-8 §6.2.2, JRC p. 125 (2.71)-(2.74)', page: 125 };
}

/// 0.9·fub·As / γM2, table 3.4.
export const boltTension = (cls: string | BoltClass, As: number, { gammaM2 }: NA): number => (0.9 * clsOf(cls).fub * As) / gammaM2;
