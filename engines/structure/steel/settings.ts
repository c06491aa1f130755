/// How steel members are checked: the code, the grade, buckling lengths, limits and the values of the national annex.
/// Whatever record is handed in, cleaning it gives settings that a check can use.

import { FORM, type Bars, type Concrete, type RcForm } from '../concrete';
import { cleanSlab, type SlabSettings } from '../slab-settings';
import { boltClass, BOLTS } from './bolt-sizes';

/**
 * With 'none' there are no grades to choose from, and checkJoints answers 'no-code'.
 */
export type DesignCode = 'en' | 'asce-aisc' | 'none';

export interface SteelNA {
  gammaM0: number;
  gammaM1: number;
  gammaM2: number;
  eta: number; // of shear areas and web buckling
  ltbMethod: 'general' | 'rolled'; // EN 1993-1-1, 6.3.2.2 or 6.3.2.3
  lamLT0: number;
  beta: number;
  gammaC: number;
  betaJ: number;
}

/// EN 1990, tables A1.1 and A1.2(B).
export interface ComboNA {
  gammaG: number;
  gammaGinf: number;
  gammaQ: number;
  xi: number;
  psi0: Record<VariableKind, number>;
  psi1: Record<VariableKind, number>;
  psi2: Record<VariableKind, number>;
}
export type VariableKind = 'live' | 'roof' | 'snow' | 'wind';

/**
 * Besides giving the fallback values, the keys of the psi tables decide which kinds of load
 * cleanNA lets through.
 */
export const EN_NA: ComboNA = {
  gammaG: 1.35, gammaGinf: 1, gammaQ: 1.5, xi: 0.85,
  psi0: { live: 0.7, roof: 0, snow: 0.5, wind: 0.6 },
  psi1: { live: 0.5, roof: 0, snow: 0.2, wind: 0.2 },
  psi2: { live: 0.3, roof: 0, snow: 0, wind: 0 },
};

/**
 * A field that is absent leaves the general setting of the design in force.
 */
export interface Override {
  ky?: number;
  kz?: number;
  lb?: number; // mm
  grade?: string;
}

export interface Design {
  code: DesignCode;
  grade: string;
  ky: number; // buckling length factors
  kz: number;
  sway: number; // the same of columns in a first-order analysis, where the frame may move sideways; 1 where it is braced
  lbRatio: number; // lateral-torsional buckling length in parts of the member's
  deflLimit: number; // span over deflection
  eq: '6.10' | '6.10ab';
  torsionFree: boolean; // members may twist between their ends
  na: { combos: ComboNA; steel: SteelNA };
  /**
   * By the reference of the drawn element, or the member's own id where it has none, as
   * checkJoints looks them up.
   */
  overrides: Record<string, Override>;
  concrete: Concrete;
  slab: SlabSettings;
  joints: JointSettings;
}

export interface JointSettings {
  bolt: number; // diameter, mm
  cls: string;
  plate: number; // thickness of fin plates, mm
  anchor: string; // class
}
export const JOINTS: JointSettings = { bolt: 20, cls: '8.8', plate: 10, anchor: '4.6' };

interface Grade {
  /**
   * Rows must go from thin to thick, since gradeProps takes the first one that fits.
   */
  fy: readonly (readonly [t: number, fy: number, fu: number])[]; // up to a thickness, mm
}

/// EN 1993-1-1, table 3.1 (EN 10025-2 and -3); ASTM A6 and A500 in N/mm².
export const GRADES: Record<Exclude<DesignCode, 'none'>, Record<string, Grade>> = {
  en: {
    S235: { fy: [[40, 235, 360], [80, 215, 360]] },
    S275: { fy: [[40, 275, 430], [80, 255, 410]] },
    S355: { fy: [[40, 355, 490], [80, 335, 470]] },
    S420: { fy: [[40, 420, 520], [80, 390, 520]] },
    S460: { fy: [[40, 460, 540], [80, 430, 540]] },
  },
  'asce-aisc': {
    A992: { fy: [[Infinity, 345, 450]] },
    A36: { fy: [[Infinity, 250, 400]] },
    'A572-50': { fy: [[Infinity, 345, 450]] },
    'A500-B': { fy: [[Infinity, 315, 400]] },
    'A500-C': { fy: [[Infinity, 345, 425]] },
  },
};
const USUAL = { en: 'S355', 'asce-aisc': 'A992' } as const;

/// Undefined for an unknown grade, or plate that is thicker than its table.
export function gradeProps(code: DesignCode, grade: string, t: number): { fy: number; fu: number } | undefined {
  // hasOwn keeps inherited names such as 'toString' from passing as a grade. For S355, 40 mm still
  // gives 355, 41 mm gives 335 and 81 mm finds no row.
  const row = code === 'none' || !Object.hasOwn(GRADES[code], grade) ? undefined : GRADES[code][grade].fy.find(([most]) => t <= most);
  return row && { fy: row[1], fu: row[2] };
}

export const gradesOf = (code: DesignCode): string[] => (code === 'none' ? [] : Object.keys(GRADES[code]));

type Given = Record<string, unknown>;
/**
 * Anything that is no plain record, null and arrays included, becomes an empty one, so the
 * cleaners can read fields without testing first.
 */
const record = (x: unknown): Given => (typeof x === 'object' && x !== null && !Array.isArray(x) ? (x as Given) : {});
/**
 * NaN fails both comparisons, and numbers written as text are refused.
 */
const inside = (value: unknown, low: number, high: number): value is number => typeof value === 'number' && value >= low && value <= high;
/**
 * A value out of range is replaced, not clamped: a gammaM0 of 3 becomes the usual 1, not the limit
 * 2.
 */
const within = (value: unknown, low: number, high: number, otherwise: number): number => (inside(value, low, high) ? value : otherwise);

export function cleanSteelNA(x: unknown): SteelNA {
  const na = record(x);
  return {
    gammaM0: within(na.gammaM0, 0.8, 2, 1), gammaM1: within(na.gammaM1, 0.8, 2, 1), gammaM2: within(na.gammaM2, 0.8, 2, 1.25), eta: within(na.eta, 1, 1.5, 1.2),
    ltbMethod: na.ltbMethod === 'rolled' ? 'rolled' : 'general', lamLT0: within(na.lamLT0, 0.2, 0.4, 0.4), beta: within(na.beta, 0.75, 1, 0.75),
    gammaC: within(na.gammaC, 1, 2, 1.5), betaJ: within(na.betaJ, 0.5, 1, 2 / 3),
  };
}

export function cleanNA(x: unknown): ComboNA {
  const na = record(x);
  // Walks the keys of EN_NA and not those handed in, so each table comes out with its four kinds
  // and unknown ones are dropped.
  const psi = (name: 'psi0' | 'psi1' | 'psi2') =>
    Object.fromEntries(Object.entries(EN_NA[name]).map(([kind, usual]) => [kind, within(record(na[name])[kind], 0, 1, usual)])) as Record<VariableKind, number>;
  return {
    gammaG: within(na.gammaG, 1, 2, EN_NA.gammaG), gammaGinf: within(na.gammaGinf, 0.5, 1.2, EN_NA.gammaGinf), gammaQ: within(na.gammaQ, 1, 2, EN_NA.gammaQ), xi: within(na.xi, 0.5, 1, EN_NA.xi),
    psi0: psi('psi0'), psi1: psi('psi1'), psi2: psi('psi2'),
  };
}

function cleanJoints(x: unknown): JointSettings {
  const { bolt, cls, plate, anchor } = record(x);
  const known = (value: unknown, usual: string) => (typeof value === 'string' && boltClass(value) ? value : usual);
  // The diameter must be exactly one listed in BOLTS; 21 gives the usual 20 and not the nearest
  // size.
  return { bolt: BOLTS.find(([d]) => d === bolt)?.[0] ?? JOINTS.bolt, cls: known(cls, JOINTS.cls), plate: within(plate, 4, 60, JOINTS.plate), anchor: known(anchor, JOINTS.anchor) };
}

/// What concrete and its bars usually have, N/mm².
export const usualConcrete = (code: DesignCode): Pick<Concrete, 'fc' | 'fy'> => (code === 'en' ? { fc: 30, fy: 500 } : { fc: 28, fy: 420 });

function cleanConcrete(x: unknown, usual: Pick<Concrete, 'fc' | 'fy'>): Concrete {
  const given = record(x);
  // The count is rounded after its range is tested, so 2.6 bars become 3, while 40.3 is refused
  // and gives the usual number. Diameters keep their fractions.
  const bars = (value: unknown, usual: Bars): Bars => ({ n: Math.round(within(record(value).n, 0, 40, usual.n)), d: within(record(value).d, 6, 60, usual.d) });
  // Missing bars and ties are filled in from FORM, but fc and fy stay absent unless usable, so a
  // form without strengths of its own can be told apart.
  const form = (value: unknown): RcForm => {
    const { bottom, top, side, tie, fc, fy } = record(value);
    const { legs, d, s } = record(tie);
    return {
      bottom: bars(bottom, FORM.bottom), top: bars(top, FORM.top), side: bars(side, FORM.side),
      tie: { legs: Math.round(within(legs, 0, 12, FORM.tie.legs)), d: within(d, 4, 25, FORM.tie.d), s: within(s, 25, 1000, FORM.tie.s) },
      ...(inside(fc, 12, 100) ? { fc } : {}), ...(inside(fy, 200, 690) ? { fy } : {}),
    };
  };
  // Names are stored in capitals, so a lookup must use capitals too. Two names that differ only in
  // case become one entry, and the later wins.
  return {
    fc: within(given.fc, 12, 100, usual.fc), fy: within(given.fy, 200, 690, usual.fy), cover: within(given.cover, 10, 150, 40),
    forms: Object.fromEntries(Object.entries(record(given.forms)).slice(0, 500).map(([name, each]) => [name.slice(0, 200).toUpperCase(), form(each)])),
  };
}

/**
 * Counted before cleaning, so entries that are then dropped use up places as well.
 */
const MOST_OVERRIDES = 5000;
export const SWAY = 2; // fixed at the foot, free to move at the head

export function cleanDesign(x: unknown): Design {
  const given = record(x);
  // Settled first, because the grades that are accepted and the usual steel and concrete strengths
  // all depend on it.
  const code: DesignCode = given.code === 'en' || given.code === 'asce-aisc' ? given.code : 'none';
  // A grade counts only under the chosen code: A992 under 'en' gives way to S355, and under 'none'
  // no grade passes.
  const known = (grade: unknown): grade is string => typeof grade === 'string' && gradesOf(code).includes(grade);
  const overrides = Object.entries(record(given.overrides)).slice(0, MOST_OVERRIDES).flatMap(([id, each]) => {
    const { ky, kz, lb, grade } = record(each);
    const kept: Override = {
      ...(inside(ky, 0.1, 10) ? { ky } : {}), ...(inside(kz, 0.1, 10) ? { kz } : {}), ...(inside(lb, 1, 1e7) ? { lb } : {}), ...(known(grade) ? { grade } : {}),
    };
    // An override with no usable field vanishes. The id is cut to 80 characters, and of two that
    // become equal the later stays.
    return Object.keys(kept).length ? [[id.slice(0, 80), kept] as const] : [];
  });
  // Each field is built anew, so unknown ones in the input are lost. torsionFree is on unless it
  // is exactly false, and sway can't go below the braced value of 1. For the slab, the code's
  // usual strengths are spread first so that given ones replace them.
  return {
    code,
    grade: known(given.grade) ? given.grade : code === 'none' ? '' : USUAL[code],
    ky: within(given.ky, 0.1, 10, 1), kz: within(given.kz, 0.1, 10, 1), sway: within(given.sway, 1, 10, SWAY), lbRatio: within(given.lbRatio, 0.01, 1, 1), deflLimit: within(given.deflLimit, 10, 5000, 360),
    eq: given.eq === '6.10ab' ? '6.10ab' : '6.10',
    torsionFree: given.torsionFree !== false,
    na: { combos: cleanNA(record(given.na).combos), steel: cleanSteelNA(record(given.na).steel) },
    overrides: Object.fromEntries(overrides),
    concrete: cleanConcrete(given.concrete, usualConcrete(code)),
    slab: cleanSlab({ ...usualConcrete(code), ...record(given.slab) })!,
    joints: cleanJoints(given.joints),
  };
}
