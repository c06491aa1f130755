/// Drains by fixture units: what each fixture sends off, and what a pipe carries at its fall. The numbers are starting
/// values in the manner of the US codes and of the Brazilian standard NBR 8160; the code that holds on the site decides.

export type DrainStandard = 'us' | 'br';

export interface FixtureLoad {
  dfu: number; // US drainage fixture units
  uhc: number; // Brazilian contribution units
  trapIn: string; // least size, in inches
  dnMin: string; // the same under the Brazilian standard
  wsfu: number; // water supply fixture units, cold
  wsfuHot: number;
}

export const FIXTURES: Record<string, FixtureLoad> = {
  wc: { dfu: 3, uhc: 6, trapIn: '3', dnMin: '100', wsfu: 2.2, wsfuHot: 0 },
  lavatory: { dfu: 1, uhc: 1, trapIn: '1-1/4', dnMin: '40', wsfu: 0.5, wsfuHot: 0.5 },
  bath: { dfu: 2, uhc: 2, trapIn: '1-1/2', dnMin: '40', wsfu: 1, wsfuHot: 1 },
  shower: { dfu: 2, uhc: 2, trapIn: '2', dnMin: '40', wsfu: 1, wsfuHot: 1 },
  sink: { dfu: 2, uhc: 3, trapIn: '1-1/2', dnMin: '50', wsfu: 1, wsfuHot: 1 },
  washer: { dfu: 2, uhc: 3, trapIn: '2', dnMin: '50', wsfu: 1, wsfuHot: 0 },
  dishwasher: { dfu: 2, uhc: 2, trapIn: '1-1/2', dnMin: '50', wsfu: 1.4, wsfuHot: 0 },
  urinal: { dfu: 4, uhc: 6, trapIn: '2', dnMin: '75', wsfu: 3, wsfuHot: 0 },
  bidet: { dfu: 1, uhc: 1, trapIn: '1-1/4', dnMin: '40', wsfu: 1, wsfuHot: 1 },
  floordrain: { dfu: 2, uhc: 1, trapIn: '2', dnMin: '50', wsfu: 0, wsfuHot: 0 },
};

interface DrainTable {
  slopes: readonly number[]; // rising
  main: Readonly<Record<string, readonly number[]>>; // units by size, a column for each slope
  branch: Readonly<Record<string, number>>;
}

export const DRAIN_TABLES: Record<DrainStandard, DrainTable> = {
  us: {
    slopes: [1 / 192, 1 / 96, 1 / 48, 1 / 24], // 1/16" to 1/2" a foot
    main: {
      '1-1/4': [0, 0, 1, 1], '1-1/2': [0, 0, 3, 3], '2': [0, 0, 21, 26], '2-1/2': [0, 0, 24, 31], '3': [0, 36, 42, 50], '4': [0, 180, 216, 250],
      '5': [0, 390, 480, 575], '6': [0, 700, 840, 1000], '8': [1400, 1600, 1920, 2300], '10': [2500, 2900, 3500, 4200], '12': [3900, 4600, 5600, 6700],
    },
    branch: { '1-1/4': 1, '1-1/2': 3, '2': 6, '2-1/2': 12, '3': 20, '4': 160, '5': 360, '6': 620, '8': 1400, '10': 2500, '12': 3900 },
  },
  br: {
    slopes: [0.005, 0.01, 0.02, 0.04],
    main: { '100': [0, 180, 216, 250], '150': [0, 700, 840, 1000], '200': [1400, 1600, 1920, 2300] },
    branch: { '40': 3, '50': 6, '75': 20, '100': 160, '150': 620 },
  },
};

/// The fixture units that a drain of a size carries at a fall. 0 for what no table has.
export function capacity(standard: string, size: string, slope: number, role: 'main' | 'branch' = 'branch'): number {
  if (!Object.hasOwn(DRAIN_TABLES, standard)) return 0;
  const { slopes, main, branch } = DRAIN_TABLES[standard as DrainStandard];
  const column = slopes.findLastIndex((each) => each <= slope + 1e-9);
  const asMain = (column >= 0 && Object.hasOwn(main, size) && main[size][column]) || 0;
  const asBranch = Object.hasOwn(branch, size) ? branch[size] : 0;
  return role === 'main' ? asMain || asBranch : asBranch || asMain;
}

export interface DrainSize {
  size: string; // as the pipe's material names it
  table: string; // as the tables do
}

/// The smallest size that carries the units and is no smaller than what flows into it; null when none is.
export function drainSize(sizes: readonly DrainSize[], ask: { standard: string; units: number; slope: number; role: 'main' | 'branch'; least: number }): string | null {
  for (const [i, { size, table }] of sizes.entries()) if (i >= ask.least && capacity(ask.standard, table, ask.slope, ask.role) >= ask.units) return size;
  return null;
}
