/// Conductor sizes as people write them, read into one label and an area. A bare number is mm²; gauges carry their unit.

export interface Size {
  label: string; // "2.5", "12 AWG", "1/0 AWG", "250 kcmil"
  mm2: number;
}

export type SizeFamily = 'metric' | 'awg';

/// One thousand circular mils, each the area of a circle of a thousandth of an inch.
export const KCMIL_MM2 = 0.5067075;

const LARGEST = 2000; // mm²

/// Gauge 0 is written 1/0, -1 is 2/0, and so on.
const awgName = (gauge: number): string => `${gauge > 0 ? gauge : `${1 - gauge}/0`} AWG`;

/// By definition the diameter grows by the 39th root of 92 from one gauge to the next; number 36 has 0.127 mm.
const awgArea = (gauge: number): number => (Math.PI / 4) * (0.127 * 92 ** ((36 - gauge) / 39)) ** 2;

const gaugeSize = (gauge: number): Size => ({ label: awgName(gauge), mm2: awgArea(gauge) });

const NUMBER = String.raw`(\d+(?:\.\d+)?|\.\d+)`;
const KCMIL = new RegExp(String.raw`^${NUMBER}\s*(?:kcmil|mcm)$`);
const METRIC = new RegExp(String.raw`^${NUMBER}(?:\s*(?:mm(?:²|\^?2)?|sq\.?\s?mm))?$`);

export function parseSize(given: string | null | undefined): Size | null {
  const whole = (given ?? '').trim().toLowerCase();
  const text = whole.replace(/^#\s*/, '');
  const aught = /^([1-4])\s*\/\s*0(?:\s*awg)?$/.exec(text);
  if (aught) return gaugeSize(1 - Number(aught[1]));
  const gauge = (whole.startsWith('#') ? /^(\d+)$/.exec(text) : null) ?? /^(\d+)\s*(?:awg|ga|gauge)$/.exec(text);
  if (gauge) {
    const number = Number(gauge[1]);
    return number >= 1 && number <= 40 ? gaugeSize(number) : null;
  }
  const mils = Number(KCMIL.exec(text)?.[1] ?? 0);
  if (mils > 0) return { label: `${mils} kcmil`, mm2: mils * KCMIL_MM2 };
  const mm2 = Number(METRIC.exec(text)?.[1] ?? 0);
  return mm2 > 0 && mm2 <= LARGEST ? { label: String(mm2), mm2 } : null;
}

export const sizeLabel = (text: string | null | undefined): string | null => parseSize(text)?.label ?? null;

const METRIC_SIZES = [1.5, 2.5, 4, 6, 10, 16, 25, 35, 50, 70, 95, 120, 150, 185, 240, 300, 400, 500, 630];
const GAUGES = [14, 12, 10, 8, 6, 4, 3, 2, 1, 0, -1, -2, -3];
const MILS = [250, 300, 350, 400, 500, 600, 700, 750, 800, 900, 1000];

/// The sizes that are made, from the thinnest up.
export function sizeList(family: SizeFamily): Size[] {
  if (family === 'metric') return METRIC_SIZES.map((mm2) => ({ label: String(mm2), mm2 }));
  return [...GAUGES.map(gaugeSize), ...MILS.map((mils) => ({ label: `${mils} kcmil`, mm2: mils * KCMIL_MM2 }))];
}

/// What each size carries, in amperes, by its label.
export type Ampacity = Map<string, number>;

export interface AmpacityText {
  ok: boolean; // it has a row at least
  rows: Ampacity;
  errors: { line: number; key: 'cells' | 'size' | 'amps' }[];
}

/// Reads a table that somebody typed: a size and its amperes in each line. What follows a # is a remark.
export function parseAmpacity(text: string): AmpacityText {
  const rows: Ampacity = new Map();
  const errors: AmpacityText['errors'] = [];
  text.split(/\r?\n/).forEach((line, at) => {
    const used = line.replace(/#.*/, '').trim();
    if (!used) return;
    // where another mark parts the cells, a comma is a decimal mark
    const marked = /[;\t]/.test(used);
    const [first, second] = used.split(marked ? /[;\t]/ : ',').map((cell) => (marked ? cell.trim().replace(/(\d),(\d)/, '$1.$2') : cell.trim()));
    if (second === undefined) return void errors.push({ line: at + 1, key: 'cells' });
    const size = parseSize(first);
    const amps = second ? Number(second) : NaN;
    if (size && amps > 0 && Number.isFinite(amps)) return void rows.set(size.label, amps);
    if (at === 0 && !/\d/.test(second)) return undefined; // a heading
    return void errors.push({ line: at + 1, key: size ? 'amps' : 'size' });
  });
  return { ok: rows.size > 0, rows, errors };
}
