/// What a person assumes, loads and combines: one record for each project, kept as JSON in a property set of it.
/// Whatever text stands there, reading it gives a record that the analysis can use, or null.

import { cleanDesign, COMBINATIONS, generateCombos, GROUNDS, RISKS, SEISMIC_SYSTEMS, SHAKES, SITE_CLASSES, type AccelerationUnit, type Combination, type Design, type DesignCode, type Direction, type Risk, type SeismicSystem, type Shake, type Six, type Vec3 } from '../../../engines/structure';
import { listOf, parsed, readRows, recordOf, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

export type Hold = 'fixed' | 'pinned';
export type Link = 'rigid' | 'pinned';

/// Loads name drawn elements by their GlobalId and measure along them; forces are N, lengths mm.
export type CaseLoad =
  | { type: 'node'; at: Vec3; F: readonly number[] }
  | { type: 'point'; member: string; dir: Direction; P: number; a: number }
  | { type: 'udl'; member: string; dir: Direction; w: number; w2?: number; a?: number; b?: number }
  | { type: 'total'; members: readonly string[]; dir: Direction; F: number; share: 'equal' | 'length' }
  | { type: 'floor'; p: number } // N/mm² on all slabs, upwards
  | { type: 'settle'; at: Vec3; dir: 'X' | 'Y' | 'Z'; by: number }; // a support that moves, mm

export const CASE_KINDS = ['dead', 'live', 'roof', 'snow', 'wind', 'seismic', 'other'] as const;
export type CaseKind = (typeof CASE_KINDS)[number];

/// Earthquakes with the weight a little to either side, and winds both ways.
export const MADE_CASES = ['WX1', 'WX2', 'WY1', 'WY2', 'EX1', 'EX2', 'EY1', 'EY2'] as const;
export type MadeCase = (typeof MADE_CASES)[number];

/// Wind and earthquake; there is none without the values of the site.
export interface Lateral {
  rigid: boolean; // floors keep their shape
  speed: number; // of the wind, m/s
  ground: string; // terrain category or exposure
  SDS: number;
  SD1: number;
  S1: number;
  R: number;
  Cd: number;
  Tx: number; // s, of the frame itself; 0: by its height
  Ty: number;
  risk: Risk;
  system: SeismicSystem;
  site: { Ss: number; cls: string; Fa: number; Fv: number }; // what SDS and SD1 came from; 0: by the tables
}

/// An earthquake by the modes of the frame.
export interface QuakeSettings {
  rows: readonly (readonly [T: number, Sa: number])[]; // of the design spectrum; empty: by the values of the site
  unit: AccelerationUnit;
  xi: number;
  method: Combination;
  rule: 'percent' | 'srss';
  kind: Shake | 'record';
  axis: 0 | 1;
  amp: number; // g, or times the record
  f: number;
  cycles: number;
  dur: number;
  dt: number; // of records that don't say it
}

export interface AnalysisCase {
  id: string;
  name: string;
  kind: CaseKind;
  selfWeight: number;
  loads: readonly CaseLoad[];
  made?: MadeCase; // its forces on the floors are worked out
}

export interface AnalysisCombo {
  id: string;
  name: string;
  factors: readonly { case: string; f: number }[];
  limit?: string; // on generated ones
}

export interface NodeLock {
  from: Vec3; // the node's own place
  at: Vec3;
}

export interface AnalysisSettings {
  bases: Hold;
  beamEnds: Link;
  braces: Link;
  slabs: boolean; // carry load, as plates
  cases: readonly AnalysisCase[];
  combos: readonly AnalysisCombo[];
  supports: readonly { at: Vec3; fix: Six }[]; // instead of what the feet of columns get; all free: none
  ends: readonly { member: string; i?: Link; j?: Link }[];
  locks: readonly NodeLock[];
  secondOrder: boolean;
  design: Design;
  lateral: Lateral;
  quake: QuakeSettings;
  fem: { modes: number; mass: readonly { case: string; f: number }[] | null }; // null: by the kind of each load
}

export interface DefaultNames {
  dead: string;
  live: string;
  both: string;
}

function cleanLateral(value: unknown): Lateral {
  const { rigid, speed, ground, SDS, SD1, S1, R, Cd, Tx, Ty, risk, system, site } = recordOf(value);
  const { Ss, cls, Fa, Fv } = recordOf(site);
  const within = (given: unknown, low: number, high: number, usual: number) => (typeof given === 'number' && given >= low && given <= high ? given : usual);
  return {
    rigid: rigid === true, speed: within(speed, 0, 150, 0), ground: one(ground, [...GROUNDS.en, ...GROUNDS['asce-aisc']], ''),
    SDS: within(SDS, 0, 5, 0), SD1: within(SD1, 0, 5, 0), S1: within(S1, 0, 5, 0),
    R: within(R, 1, 10, 3), Cd: within(Cd, 1, 10, 3), Tx: within(Tx, 0, 20, 0), Ty: within(Ty, 0, 20, 0), // steel that is not detailed for earthquakes
    risk: one(risk, RISKS, 'II'), system: one(system, SEISMIC_SYSTEMS, 'other'),
    site: { Ss: within(Ss, 0, 5, 0), cls: one(cls, SITE_CLASSES, 'D'), Fa: within(Fa, 0, 10, 0), Fv: within(Fv, 0, 10, 0) },
  };
}

function cleanQuake(value: unknown): QuakeSettings {
  const { rows, unit, xi, method, rule, kind, axis, amp, f, cycles, dur, dt } = recordOf(value);
  const within = (given: unknown, low: number, high: number, usual: number) => (typeof given === 'number' && given >= low && given <= high ? given : usual);
  return {
    rows: listOf(rows).slice(0, 500).flatMap((row): [number, number][] => {
      const [T, Sa] = listOf(row);
      return typeof T === 'number' && typeof Sa === 'number' && T >= 0 && Sa >= 0 ? [[T, Sa]] : [];
    }),
    unit: one(unit, ['g', 'ms2', 'mms2'], 'g'), xi: within(xi, 0.001, 0.3, 0.05), method: one(method, COMBINATIONS, 'cqc'), rule: one(rule, ['percent', 'srss'], 'percent'),
    kind: one(kind, [...SHAKES, 'record'], 'sine'), axis: axis === 1 ? 1 : 0, amp: within(amp, 0.001, 1000, 0.1), f: within(f, 0.05, 50, 1), cycles: within(cycles, 1, 500, 10), dur: within(dur, 0.01, 60, 0.5), dt: within(dt, 1e-4, 1, 0.01),
  };
}

export const defaultAnalysis = ({ dead, live, both }: DefaultNames): AnalysisSettings => ({
  bases: 'fixed',
  beamEnds: 'rigid',
  braces: 'pinned',
  slabs: false,
  cases: [
    { id: 'D', name: dead, kind: 'dead', selfWeight: 1, loads: [] },
    { id: 'L', name: live, kind: 'live', selfWeight: 0, loads: [] },
  ],
  combos: [{ id: 'C1', name: both, factors: [{ case: 'D', f: 1 }, { case: 'L', f: 1 }] }],
  supports: [],
  ends: [],
  locks: [],
  secondOrder: false,
  design: cleanDesign({}),
  lateral: cleanLateral({}),
  quake: cleanQuake({}),
  fem: { modes: 6, mass: null },
});

export const MODE_COUNTS = [6, 10, 12, 20, 30, 40] as const;
const SWINGING: Partial<Record<CaseKind, number>> = { dead: 1, live: 0.3 }; // as EN 1998-1, 3.2.4 has it for homes and offices

/// The loads that swing along with the members, each with its part.
export const massesOf = ({ cases, fem }: AnalysisSettings): { case: string; f: number }[] =>
  fem.mass ? [...fem.mass] : cases.flatMap(({ id, kind }) => (SWINGING[kind] ? [{ case: id, f: SWINGING[kind] }] : []));

/// What a model without settings starts from: the usual ones, with the checks and combinations of a design code.
export const proposedAnalysis = (names: DefaultNames, code: DesignCode): AnalysisSettings => withMadeCombos({ ...defaultAnalysis(names), design: cleanDesign({ code }) });

/// Makes the combinations of the design code anew; those that a person wrote stay in front of them.
export function withMadeCombos(settings: AnalysisSettings): AnalysisSettings {
  const { cases, combos, design: { code, na, eq }, lateral: { SDS } } = settings;
  return { ...settings, combos: [...combos.filter(({ limit }) => !limit), ...generateCombos(code, cases, { na: na.combos, eq, SDS }).combos] };
}

/// What the made combinations follow from.
export const comboBasis = ({ cases, design: { code, na, eq }, lateral: { SDS } }: AnalysisSettings): string => JSON.stringify([code, eq, SDS, na.combos, cases.map(({ id, kind }) => [id, kind])]);

const MOST = { cases: 100, combos: 500, loads: 50_000, supports: 5000, name: 200 };
const FAR = 1e9; // mm
const LARGE = 1e12; // N and N·mm

const number = (value: unknown, largest: number): number | null => (typeof value === 'number' && Math.abs(value) <= largest ? value : null);
const word = (value: unknown): string => (typeof value === 'string' ? value.slice(0, MOST.name) : '');
const one = <T extends string>(value: unknown, allowed: readonly T[], otherwise: T): T => allowed.find((each) => each === value) ?? otherwise;

const place = (value: unknown): Vec3 | null => {
  const at = listOf(value).map((each) => number(each, FAR));
  return at.length === 3 && at.every((each) => each !== null) ? (at as unknown as Vec3) : null;
};
const flags = (value: unknown): Six => [0, 1, 2, 3, 4, 5].map((k) => listOf(value)[k] === true) as unknown as Six;

const DIRECTIONS: readonly Direction[] = ['X', 'Y', 'Z', 'x', 'y', 'z'];

function cleanLoad(value: unknown): CaseLoad[] {
  const load = recordOf(value);
  const dir = one(load.dir, DIRECTIONS, 'Z');
  const member = word(load.member);
  const optional = (name: string, largest: number) => {
    const found = number(load[name], largest);
    return found === null ? {} : { [name]: found };
  };
  switch (load.type) {
    case 'node': {
      const at = place(load.at);
      const F = [0, 1, 2, 3, 4, 5].map((k) => number(listOf(load.F)[k], LARGE) ?? 0);
      return at && F.some(Boolean) ? [{ type: 'node', at, F }] : [];
    }
    case 'point': {
      const [P, a] = [number(load.P, LARGE), number(load.a, FAR)];
      return member && P && a !== null ? [{ type: 'point', member, dir, P, a: Math.max(0, a) }] : [];
    }
    case 'udl': {
      const w = number(load.w, LARGE);
      const rest = { ...optional('w2', LARGE), ...optional('a', FAR), ...optional('b', FAR) };
      return member && w !== null && (w || 'w2' in rest) ? [{ type: 'udl', member, dir, w, ...rest }] : [];
    }
    case 'total': {
      const members = [...new Set(listOf(load.members).map(word).filter(Boolean))];
      const F = number(load.F, LARGE);
      return members.length && F ? [{ type: 'total', members, dir, F, share: one(load.share, ['equal', 'length'], 'length') }] : [];
    }
    case 'settle': {
      const [at, by] = [place(load.at), number(load.by, 1e4)];
      return at && by ? [{ type: 'settle', at, dir: one(load.dir, ['X', 'Y', 'Z'], 'Z'), by }] : [];
    }
    case 'floor': {
      const p = number(load.p, 1e3);
      return p ? [{ type: 'floor', p }] : [];
    }
    default:
      return [];
  }
}

export function cleanAnalysis(value: unknown, names: DefaultNames): AnalysisSettings {
  const given = recordOf(value);
  const usual = defaultAnalysis(names);
  const seen = new Set<string>();
  const cases = listOf(given.cases).slice(0, MOST.cases).flatMap((each): AnalysisCase[] => {
    const { id, name, kind, selfWeight, loads, made } = recordOf(each);
    const own = word(id);
    const known = MADE_CASES.find((known) => known === made);
    if (!own || seen.has(own)) return [];
    seen.add(own);
    return [{ id: own, name: word(name) || own, kind: one(kind, CASE_KINDS, 'other'), selfWeight: number(selfWeight, 100) ?? 0, loads: listOf(loads).slice(0, MOST.loads).flatMap(cleanLoad), ...(known ? { made: known } : {}) }];
  });
  const combos = listOf(given.combos).slice(0, MOST.combos).flatMap((each): AnalysisCombo[] => {
    const { id, name, factors, limit } = recordOf(each);
    const kept = listOf(factors).flatMap((factor) => {
      const { case: of, f } = recordOf(factor);
      const by = number(f, 1000);
      return typeof of === 'string' && seen.has(of) && by !== null ? [{ case: of, f: by }] : [];
    });
    return word(id) && kept.length ? [{ id: word(id), name: word(name) || word(id), factors: kept, ...(word(limit) ? { limit: word(limit) } : {}) }] : [];
  });
  return {
    bases: one(given.bases, ['fixed', 'pinned'], usual.bases),
    beamEnds: one(given.beamEnds, ['rigid', 'pinned'], usual.beamEnds),
    braces: one(given.braces, ['pinned', 'rigid'], usual.braces),
    slabs: given.slabs === true,
    cases: cases.length ? cases : usual.cases,
    combos: Array.isArray(given.combos) ? combos : cases.length ? [] : usual.combos,
    supports: listOf(given.supports).slice(0, MOST.supports).flatMap((each) => {
      const at = place(recordOf(each).at);
      return at ? [{ at, fix: flags(recordOf(each).fix) }] : [];
    }),
    ends: listOf(given.ends).slice(0, MOST.supports).flatMap((each) => {
      const { member, i, j } = recordOf(each);
      const link = (end: 'i' | 'j', to: unknown) => (to === 'rigid' || to === 'pinned' ? { [end]: to } : {});
      return word(member) ? [{ member: word(member), ...link('i', i), ...link('j', j) }] : [];
    }),
    locks: listOf(given.locks).slice(0, MOST.supports).flatMap((each) => {
      const [from, at] = [place(recordOf(each).from), place(recordOf(each).at)];
      return from && at ? [{ from, at }] : [];
    }),
    secondOrder: given.secondOrder === true,
    design: cleanDesign(given.design),
    lateral: cleanLateral(given.lateral),
    quake: cleanQuake(given.quake),
    fem: {
      modes: MODE_COUNTS.find((each) => each === recordOf(given.fem).modes) ?? 6,
      mass: Array.isArray(recordOf(given.fem).mass) ? listOf(recordOf(given.fem).mass).flatMap((each) => {
        const { case: of, f } = recordOf(each);
        return typeof of === 'string' && seen.has(of) && typeof f === 'number' && f > 0 && f <= 10 ? [{ case: of, f }] : [];
      }) : null,
    },
  };
}

export const ANALYSIS_PSET = 'Orvane_Analysis';
const PROPERTY = 'Settings';

/// Null when the project has none.
export function readAnalysis(w: ModelWriter, names: DefaultNames): AnalysisSettings | null {
  const stored = readRows(w, ANALYSIS_PSET).get(PROPERTY);
  return stored ? cleanAnalysis(stored, names) : null;
}

export const writeAnalysis = (json: string) => op((w) => writeRows(w, ANALYSIS_PSET, [[PROPERTY, recordOf(parsed(json))]]));
