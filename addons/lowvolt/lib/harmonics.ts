/// Currents at multiples of the mains frequency, which rectifiers draw: how far they bend current and voltage, and how
/// much of them meets in the neutral.

import type { Result } from './calc';
import { settingOf } from './requirements';
import { eachLine, numbersOf, type LineFault } from './values';

export const MAX_ORDER = 50;

/// Orders of usual loads; a load of that kind draws each of them at 100 / order percent.
export const PRESETS: Readonly<Record<string, readonly number[]>> = {
  electronics: [3, 5, 7, 9, 11, 13, 15],
  'six-pulse': [5, 7, 11, 13, 17, 19, 23, 25],
  'twelve-pulse': [11, 13, 23, 25, 35, 37, 47, 49],
};

/**
 * One harmonic of a load: order 5 at 20 percent is 2 A beside a fundamental of 10 A.
 */
export interface SpectrumLine {
  h: number;
  pct: number; // of the fundamental
}

/**
 * The text is either the id of a preset or lines of order and percent. `six-pulse` gives order 5
 * at 100 / 5 = 20 percent.
 */
export function parseSpectrum(text: string): { ok: boolean; lines: SpectrumLine[]; errors: LineFault[]; preset: string } {
  const id = text.trim();
  // `hasOwn` keeps inherited names such as `constructor` from passing as presets.
  if (Object.hasOwn(PRESETS, id)) return { ok: true, lines: PRESETS[id].map((h) => ({ h, pct: 100 / h })), errors: [], preset: id };
  const lines: SpectrumLine[] = [];
  const errors = eachLine(text, {}, (line, first) => {
    const [h, pct] = numbersOf(line);
    // A first line that doesn't start with a number counts as a heading.
    if (first && Number.isNaN(h)) return true;
    // The negated range also refuses NaN, for which both comparisons are false. Order 1 is the
    // fundamental itself, and a repeated order would be added twice.
    if (!Number.isInteger(h) || h < 2 || h > MAX_ORDER || !(pct >= 0 && pct <= 200) || lines.some((each) => each.h === h)) return false;
    lines.push({ h, pct });
    return true;
  });
  lines.sort((a, b) => a.h - b.h);
  return { ok: !errors.length, lines, errors, preset: '' };
}

export const isTriplen = (h: number): boolean => h % 3 === 0;

export interface Harmonic {
  h: number;
  a: number;
}

export interface Distortion {
  /**
   * 0.2 stands for 20 percent; the panel multiplies by 100.
   */
  thd: number; // a ratio
  rms: number;
  k: number;
  neutral: number;
}

/**
 * With 10 A of fundamental, 3 A of order 3 and 4 A of order 5, the squares of the harmonics sum to
 * 25: thd is 5 / 10 = 0.5, rms √125 = 11.2 A, k (100 + 81 + 400) / 125 = 4.65, and the neutral
 * carries 3 × 3 = 9 A. Without any current thd is 0 and k is 1, so nothing is divided by zero.
 */
export function distortion(i1: number, ih: readonly Harmonic[]): Distortion {
  const sum = (of: (each: Harmonic) => number) => ih.reduce((total, each) => total + of(each), 0);
  const squares = sum(({ a }) => a * a);
  const all = i1 ** 2 + squares;
  return {
    thd: i1 > 0 ? Math.sqrt(squares) / i1 : 0,
    rms: Math.sqrt(all),
    k: all ? (i1 ** 2 + sum(({ h, a }) => h * h * a * a)) / all : 1,
    // those of the three phases swing together and add up
    neutral: 3 * Math.sqrt(sum(({ h, a }) => (isTriplen(h) ? a * a : 0))),
  };
}

/**
 * Adds equal orders as plain amounts, without their phase angles: 2 A and 3 A of order 5 make 5 A.
 */
const together = (lists: readonly (readonly Harmonic[])[]): Harmonic[] => {
  const sum = new Map<number, number>();
  for (const { h, a } of lists.flat()) sum.set(h, (sum.get(h) ?? 0) + a);
  return [...sum].map(([h, a]) => ({ h, a })).sort((a, b) => a.h - b.h);
};

export interface HarmonicCircuit extends Distortion {
  id: string;
  name: string;
  board: string;
  i1: number;
  ih: Harmonic[];
  /**
   * Null leaves both flags below false, as there is nothing to compare with.
   */
  iz: number | null;
  neutralOver: boolean;
  rmsOver: boolean;
}

export interface HarmonicBoard {
  id: string;
  name: string;
  i1: null;
  ih: Harmonic[];
  thdI: number;
  /**
   * A ratio to the voltage from phase to neutral.
   */
  thdV: number;
  vh: { h: number; v: number }[];
  k: number;
  over: boolean;
}

export interface HarmonicStudy {
  circuits: HarmonicCircuit[];
  boards: HarmonicBoard[];
  any: boolean; // a load carries a spectrum
  /**
   * A circuit gives one entry at most; `neutral` goes before `rms` where both apply.
   */
  problems: { code: 'neutral' | 'rms' | 'thdv'; id: string; name: string }[];
}

export function calculate({ circuits: rows, boards, project }: Result): HarmonicStudy {
  const loads = new Map(project.loads.map((load) => [load.id, load]));
  const own = new Map(project.circuits.map((circuit) => [circuit.id, circuit]));
  const circuits = rows.flatMap((row): HarmonicCircuit[] => {
    // The assertions hold because `rows` and `project` belong to the same result and
    // `cleanProject` keeps only known load ids.
    const fed = own.get(row.id)!.loads.map((id) => loads.get(id)!);
    const bent = fed.filter(({ harm }) => parseSpectrum(harm).lines.length);
    if (!bent.length) return [];
    // Apparent power of each load in VA. Three of 1000 W that a controller holds to 2000 W, with
    // factor 0.8 and pf 0.8, give 2000 × 0.8 / 0.8 = 2000 VA. Loads without a spectrum count too,
    // as they are part of the fundamental.
    const sizes = new Map(fed.map((load) => [load, (Math.min(load.watts * load.qty, load.managedW ?? Infinity) * load.factor) / load.pf]));
    const total = [...sizes.values()].reduce((sum, each) => sum + each, 0);
    const i1 = row.phases === 3 ? total / (Math.sqrt(3) * row.volts) : total / row.volts;
    // Each load bends only its own share of the current: half of 10 A at 20 percent is 1 A. `|| 1`
    // avoids 0 / 0 when no load draws power.
    const ih = together(bent.map((load) => parseSpectrum(load.harm).lines.map(({ h, pct }) => ({ h, a: (i1 * (sizes.get(load)! / (total || 1)) * pct) / 100 }))));
    const found = distortion(i1, ih);
    // what one phase sends out comes back in its own neutral
    const neutral = row.phases === 3 ? found.neutral : found.rms;
    // `neutral` has to follow the spread, or the three-phase figure in `found` would replace it.
    return [{ id: row.id, name: row.name || row.number, board: row.board, i1, ih, ...found, neutral, iz: row.iz, neutralOver: row.iz !== null && neutral > row.iz, rmsOver: row.iz !== null && found.rms > row.iz }];
  });

  // The board and those that its feeders reach. `seen` holds the path so far and ends the walk
  // where feeders form a ring.
  const below = (board: string, seen: readonly string[] = []): string[] => (seen.includes(board) ? [] : [board, ...rows.flatMap((row) => (row.board === board && row.feeds ? below(row.feeds, [...seen, board]) : []))]);
  const U0 = project.source.phases === 3 ? project.source.volts / Math.sqrt(3) : project.source.volts;
  const limit = settingOf(project.settings, 'thdVPct') / 100;
  const found = boards.flatMap(({ id, name, tag, z }): HarmonicBoard[] => {
    const all = new Set(below(id));
    const ih = together(circuits.filter(({ board }) => all.has(board)).map((each) => each.ih));
    if (!ih.length) return [];
    // Feeders are left out, or the loads behind them would count twice.
    const i1 = rows.filter(({ board, feeds }) => all.has(board) && !feeds).reduce((sum, { ib }) => sum + ib, 0);
    // reactance grows with the frequency
    const vh = z ? ih.map(({ h, a }) => ({ h, v: a * Math.hypot(z[0], h * z[1]) })) : [];
    // A board without an impedance has an empty `vh`, so this is 0 and never over the limit.
    const thdV = Math.sqrt(vh.reduce((sum, { v }) => sum + v * v, 0)) / U0;
    const { thd, k } = distortion(i1, ih);
    return [{ id, name: name || tag, i1: null, ih, thdI: thd, thdV, vh, k, over: thdV > limit }];
  });
  return {
    circuits,
    boards: found,
    any: circuits.length > 0,
    problems: [
      ...circuits.filter(({ neutralOver, rmsOver }) => neutralOver || rmsOver).map(({ id, name, neutralOver }) => ({ code: neutralOver ? ('neutral' as const) : ('rms' as const), id, name })),
      ...found.filter(({ over }) => over).map(({ id, name }) => ({ code: 'thdv' as const, id, name })),
    ],
  };
}
