/// The sizes below or above which the design checks speak up. Each starts with a usual value; the person's own ones
/// are kept in this browser.

import { recordOf } from '../../write/rows';

export type LimitUnit = 'mm' | 'm2' | 'ratio';

const TABLE = {
  roomMin: ['m2', 2, 0.5, 50], // smaller closed spaces are no rooms
  doorWidth: ['mm', 700, 400, 2000],
  doorHeight: ['mm', 1950, 1500, 3000],
  sillMin: ['mm', 800, 0, 1500], // of windows that one can fall from
  cornerMin: ['mm', 50, 0, 1000], // wall beside an opening
  riserMax: ['mm', 200, 100, 300],
  treadMin: ['mm', 220, 150, 500],
  stairWidth: ['mm', 800, 500, 5000],
  headroom: ['mm', 2000, 1500, 4000],
  rampSlope: ['ratio', 12, 4, 50], // run for one of rise
  columnAcross: ['mm', 80, 20, 1000],
  columnHeight: ['mm', 1500, 100, 5000],
  edgeDrop: ['mm', 600, 100, 3000],
  wayWidth: ['mm', 600, 400, 2000], // past furniture
} as const satisfies Record<string, readonly [unit: LimitUnit, start: number, lo: number, hi: number]>;

export type LimitField = keyof typeof TABLE;
export type LimitValues = Record<LimitField, number>;

export const DESIGN_FIELDS = Object.keys(TABLE) as LimitField[];
const column = <T>(at: 0 | 1) => Object.fromEntries(DESIGN_FIELDS.map((field) => [field, TABLE[field][at]])) as Record<LimitField, T>;
export const DESIGN_UNITS = column<LimitUnit>(0);
export const DESIGN_START = column<number>(1);

export interface CleanLimits {
  values: LimitValues;
  from: Record<LimitField, 'start' | 'yours'>;
  problems: { field: LimitField; lo: number; hi: number }[]; // stored values that were refused
}

export function cleanLimits(raw: unknown): CleanLimits {
  const given = recordOf(raw);
  const clean: CleanLimits = { values: { ...DESIGN_START }, from: Object.fromEntries(DESIGN_FIELDS.map((field) => [field, 'start'])) as CleanLimits['from'], problems: [] };
  for (const field of DESIGN_FIELDS) {
    const value = given[field];
    if (value === undefined || value === null || value === '') continue;
    const [, , lo, hi] = TABLE[field];
    const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : NaN;
    if (number >= lo && number <= hi) {
      clean.values[field] = number;
      clean.from[field] = 'yours';
    } else clean.problems.push({ field, lo, hi });
  }
  return clean;
}
