/// What a cable carries, loses and withstands, and the thinnest one that will do.

import { parseSize, resistancePerM, sizeList } from '../../../engines/conductors';
import type { Cable } from './model';
import { eachLine, type LineFault } from './values';

export const SQ3 = Math.sqrt(3);
export const SIZES = sizeList('metric').map(({ mm2 }) => mm2);
export const X_DEFAULT = 0.08; // mΩ/m, IEC 60364-5-52 annex G
export const REFERENCE_C = 30; // air temperature that capacity tables are made for

/// The hottest that a conductor may run, and the factor of what it stands in a fault (IEC 60364-4-43, table 43A).
export const INSULATION = {
  pvc: { maxC: 70, k: { cu: 115, al: 76 } },
  xlpe: { maxC: 90, k: { cu: 143, al: 94 } },
} as const;

type Metal = Cable['material'];

export const rPerM = (material: Metal, mm2: number, tempC: number): number => resistancePerM(material, mm2, tempC);
export const withstandK = ({ insulation, material }: Pick<Cable, 'insulation' | 'material'>): number => INSULATION[insulation].k[material];

/// Heat goes with the square of the current, and what may be added shrinks with the air's temperature.
export function tempFactor(ambientC: number | null, insulation: Cable['insulation']): number {
  const { maxC } = INSULATION[insulation];
  return ambientC === null ? 1 : Math.sqrt(Math.max(0, maxC - ambientC) / (maxC - REFERENCE_C));
}

export interface CapacityRow {
  label: string;
  mm2: number;
  amps: number;
}

/// A size and its amperes in each line.
export function parseCapacity(text: string): { ok: boolean; rows: CapacityRow[]; errors: LineFault[] } {
  const rows: CapacityRow[] = [];
  const errors = eachLine(text, { gauges: true }, (line, first) => {
    // where a semicolon or a tab parts the cells, a comma is a decimal mark
    const marked = /[;\t]/.test(line);
    let cells = line.split(marked ? /[;\t]/ : /,|\s{2,}/).map((cell) => (marked ? cell.trim().replace(/(\d),(\d)/, '$1.$2') : cell.trim()));
    if (cells.length < 2) cells = /^(.*\S)\s+(\S+)$/.exec(line)?.slice(1) ?? cells;
    const size = parseSize(cells[0]);
    const amps = cells[1] ? Number(cells[1]) : NaN;
    if (!size || !(amps > 0)) return first && !size;
    if (rows.some(({ mm2 }) => Math.abs(mm2 - size.mm2) < 1e-9)) return false;
    rows.push({ ...size, amps });
    return true;
  });
  rows.sort((a, b) => a.mm2 - b.mm2);
  return { ok: rows.length > 0 && !errors.length, rows, errors };
}

interface Factors {
  kTemp?: number;
  kGroup?: number;
  kOther?: number;
  parallel?: number;
}

/// Null where the table doesn't have the size.
export function capacityInUse(rows: readonly CapacityRow[], mm2: number, { kTemp = 1, kGroup = 1, kOther = 1, parallel = 1 }: Factors): { it: number | null; iz: number | null } {
  const it = rows.find((row) => Math.abs(row.mm2 - mm2) < 1e-6)?.amps ?? null;
  return { it, iz: it === null ? null : it * kTemp * kGroup * kOther * parallel };
}

interface Drop {
  amps: number;
  lengthM: number;
  r: number; // Ω/m
  x: number;
  pf: number;
  phases: 1 | 3;
  parallel?: number;
}

export const dropVolts = ({ amps, lengthM, r, x, pf, phases, parallel = 1 }: Drop): number =>
  ((phases === 3 ? SQ3 : 2) * amps * lengthM * (r * pf + x * Math.sqrt(Math.max(0, 1 - pf * pf)))) / parallel;

export interface SizeRequest extends Factors, Omit<Drop, 'r' | 'parallel'> {
  rows: readonly CapacityRow[];
  need: number;
  i2?: number;
  volts: number;
  material: Metal;
  tempC: number;
  maxDropPct?: number;
  roomPct?: number;
}

export interface PickedSize {
  mm2: number;
  label: string;
  iz: number | null;
  it: number | null;
  dropPct: number;
  capacityChecked: boolean;
}

export function pickSize({ rows, need, i2 = 0, volts, material, tempC, maxDropPct = Infinity, roomPct = Infinity, ...rest }: SizeRequest): PickedSize | null {
  const checked = rows.length > 0;
  for (const { mm2, label } of checked ? rows : SIZES.map((size) => ({ mm2: size, label: String(size) }))) {
    const { it, iz } = capacityInUse(rows, mm2, rest);
    if (checked && (iz === null || iz + 1e-9 < need || (i2 > 0 && i2 > 1.45 * iz + 1e-9))) continue;
    const dropPct = volts > 0 ? (dropVolts({ ...rest, r: rPerM(material, mm2, tempC) }) / volts) * 100 : 0;
    if (dropPct > Math.min(maxDropPct, roomPct) + 1e-9) continue;
    return { mm2, label, iz, it, dropPct, capacityChecked: checked };
  }
  return null;
}
