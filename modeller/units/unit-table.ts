/// Quantities of several kinds as people type them, and the table of the units they are typed in.

import { typedNumber } from '../../base/typed-number';

export type QuantityKind = 'length' | 'area' | 'volume' | 'angle' | 'slope' | 'temperature';

/**
 * factor and the trio n, d and pi hold the same ratio twice, and convert() uses either, so they
 * must agree; entry() derives one from the other. An inch is 127 / 5000 = 0.0254 m.
 */
export interface UnitEntry {
  id: string;
  kind: QuantityKind;
  factor: number; // in the kind's base: m, m², m³, radians, grade, kelvin
  n: number; // the factor as n / d · π^pi, so that a conversion rounds once
  d: number;
  pi: number;
  pre?: number; // the base value of its zero, for a scale with a zero of its own
  /**
   * The first mark of a length also builds the marks of its area and volume in power(), so the
   * order counts.
   */
  marks: readonly string[];
}

const entry = (kind: QuantityKind, id: string, n: number, d: number, marks: string[], more: { pi?: number; pre?: number } = {}): UnitEntry => ({
  ...{ id, kind, n, d, pi: 0, marks, ...more },
  factor: (n / d) * Math.PI ** (more.pi ?? 0),
});

/// Lengths give the areas and volumes their factors: a power of n and of d.
const LENGTHS: [id: string, n: number, d: number, marks: string[]][] = [
  ['mm', 1, 1000, ['mm']],
  ['cm', 1, 100, ['cm']],
  ['m', 1, 1, ['m']],
  ['km', 1000, 1, ['km']],
  ['um', 1, 1_000_000, ['µm', 'μm', 'um']],
  ['in', 127, 5000, ['in', '"', 'inch', 'inches']],
  ['ft', 381, 1250, ['ft', "'", 'foot', 'feet']],
  ['yd', 1143, 1250, ['yd']],
  ['mi', 201_168, 125, ['mi']],
  ['mil', 127, 5_000_000, ['mil']],
];
/**
 * Raises n and d separately, so both stay whole: in becomes in2 with 127² / 5000² = 0.00064516 m²
 * and the marks in², in2 and "sq in".
 */
const power = (kind: QuantityKind, exponent: 2 | 3, sign: string, word: string) =>
  LENGTHS.map(([id, n, d, [mark]]) => entry(kind, `${id}${exponent}`, n ** exponent, d ** exponent, [`${mark}${sign}`, `${mark}${exponent}`, `${word} ${mark}`]));

/**
 * hv and riserun have no marks, so no typed mark selects them: they come from slope() or as the
 * bare unit.
 */
const UNITS: readonly UnitEntry[] = [
  ...LENGTHS.map(([id, n, d, marks]) => entry('length', id, n, d, marks)),
  ...power('area', 2, '²', 'sq'),
  ...power('volume', 3, '³', 'cu'),
  entry('angle', 'deg', 1, 180, ['°', 'deg', 'd'], { pi: 1 }),
  entry('angle', 'gon', 1, 200, ['gon'], { pi: 1 }),
  entry('angle', 'rad', 1, 1, ['rad']),
  entry('slope', 'pct', 1, 100, ['%']),
  entry('slope', 'hv', 1, 1, []),
  entry('slope', 'riserun', 1, 1, []),
  entry('temperature', 'k', 1, 1, ['K']),
  entry('temperature', 'degc', 1, 1, ['°C', 'C'], { pre: 273.15 }),
  entry('temperature', 'degf', 5, 9, ['°F', 'F'], { pre: (459.67 * 5) / 9 }),
];
/**
 * Ids must be unique across all kinds, since a later entry would replace an earlier one; the
 * suffixes 2 and 3 keep m, m2 and m3 apart.
 */
export const BY_ID: ReadonlyMap<string, UnitEntry> = new Map(UNITS.map((unit) => [unit.id, unit]));

/**
 * value is in the base of the kind, amount in the unit per: 6" gives value 0.1524, amount 6 and
 * per "in".
 */
export type Parsed = { ok: true; value: number; amount: number; per: string } | { ok: false; code: 'empty' | 'number' };

/**
 * Unknown ids, units of different kinds and numbers that aren't finite all give NaN, so a caller
 * has to test the result.
 */
export function convert(v: number, from: string, to: string): number {
  const [a, b] = [BY_ID.get(from), BY_ID.get(to)];
  if (!a || !b || a.kind !== b.kind || !Number.isFinite(v)) return NaN;
  if (a === b) return v;
  if (a.kind === 'slope') return fromBase(toBase(v, a), b);
  if (a.kind === 'temperature') {
    // The direct formula avoids the detour over kelvin and its rounding: 100 °C gives exactly 212.
    if (from === 'degc' && to === 'degf') return (v * 9) / 5 + 32;
    if (from === 'degf' && to === 'degc') return ((v - 32) * 5) / 9;
    return fromBase(toBase(v, a), b);
  }
  if (a.factor === b.factor) return v;
  // With equal powers of π these cancel, and one ratio is left to multiply by: inches to feet is
  // (127 · 1250) / (5000 · 381) = 1/12. Degrees to radians differ in pi and go through the
  // factors.
  return a.pi === b.pi ? v * ((a.n * b.d) / (a.d * b.n)) : (v * a.factor) / b.factor;
}

/// A horizontal-to-vertical slope counts the other way round: 3 is three across for one up.
function toBase(v: number, unit: UnitEntry): number {
  // For hv a 0 becomes Infinity, which parseAbs() turns down with its finite check.
  return unit.id === 'hv' ? 1 / v : v * unit.factor + (unit.pre ?? 0);
}
function fromBase(v: number, unit: UnitEntry): number {
  return unit.id === 'hv' ? 1 / v : (v - (unit.pre ?? 0)) / unit.factor;
}

/// One spelling for the marks and blanks that keyboards and other programs write.
export function clean(text: string): string {
  // Single quotes are unified before two of them become one inch mark, so 6’’ also ends up as 6".
  // In the other order the curly pair would stay two foot marks.
  return text
    .replace(/[\u00a0\u2007\u2009\u202f]/g, ' ')
    .replace(/[−–]/g, '-')
    .replace(/[′’‘]/g, "'")
    .replace(/[″”“]|''/g, '"')
    .trim();
}

export function parse(text: string, kind: QuantityKind, { unit }: { unit: string }): Parsed {
  const whole = clean(text);
  if (!whole) return { ok: false, code: 'empty' };
  // Both groups may be empty, so this matches any text. A lone "-" leaves no rest and ends as
  // "number".
  const [, sign, rest] = /^([-+]?)\s*(.*)$/s.exec(whole)!;
  const read = rest ? parseAbs(rest, kind, unit) : null;
  if (!read) return { ok: false, code: 'number' };
  if (!read.ok || sign !== '-') return read;
  const per = BY_ID.get(read.per);
  const amount = -read.amount;
  // A scale with its own zero must negate the amount and then add the offset: -10 °C is -10 +
  // 273.15 = 263.15 K, not -283.15.
  return { ...read, amount, value: per?.pre !== undefined ? toBase(amount, per) : -read.value };
}

function parseAbs(text: string, kind: QuantityKind, bare: string): Parsed | null {
  // A fraction typed as a slope is rise over run even where the bare unit is percent: 1/2 is a
  // grade of 0.5. A plain 2 is no slope form and falls through to the bare unit.
  if (kind === 'slope') {
    const read = slope(text, bare);
    if (read && !read.ok) return read;
    const per = read && BY_ID.get(read.unit);
    if (read && per) return { ok: true, value: read.value, amount: fromBase(read.value, per), per: per.id };
  }
  if (kind === 'length') {
    const inches = feetInches(text);
    if (inches !== null) return { ok: true, value: inches * 0.0254, amount: inches, per: 'in' };
  }
  if (kind === 'angle') {
    // "45 deg" isn't matched here, because letters follow the d; it is read below as a number with
    // a mark.
    const degrees = dms(text);
    if (degrees !== null) return { ok: true, value: (degrees * Math.PI) / 180, amount: degrees, per: 'deg' };
  }
  const [, digits, mark] = /^([\d.,/ ]*[\d.])\s*(.*)$/s.exec(text) ?? [];
  const amount = plainNumber(digits);
  // Letter case is ignored, and the first match in table order wins. The bare unit is not filtered
  // by kind here, hence the check on the next line.
  const named = mark ? UNITS.find((unit) => unit.kind === kind && unit.marks.some((each) => each === mark || each.toLowerCase() === mark.toLowerCase())) : BY_ID.get(bare);
  if (amount === null || named?.kind !== kind) return null;
  const value = toBase(amount, named);
  return Number.isFinite(value) ? { ok: true, value, amount, per: named.id } : null;
}

/// A decimal, a fraction, or a whole number and a fraction.
function plainNumber(text: string | undefined): number | null {
  const parts = (text ?? '').trim().split(/\s+/);
  // Two parts must be a whole number and a fraction: "2 1/2" is 2.5, while "2 3" and "1.5 1/2" are
  // refused.
  if (!parts[0] || parts.length > 2 || (parts.length === 2 && (!/^\d+$/.test(parts[0]) || !parts[1].includes('/')))) return null;
  const sum = parts.reduce((total, part) => {
    const [over, under, more] = part.split('/');
    if (more !== undefined) return NaN;
    return total + typedNumber(over) / (under === undefined ? 1 : typedNumber(under));
  }, 0);
  return Number.isFinite(sum) ? sum : null;
}

/// Inches of 12'-6 1/2" and its like, or null. A bare 6 is not feet and inches.
export function feetInches(s: string): number | null {
  // An empty part counts as 0 further down, so without this check a bare -" would read as 0
  // inches.
  if (!/\d/.test(s)) return null;
  // A dash before a fraction joins it to the whole inches: 12'-6-1/2" turns into 12'-6 1/2", which
  // gives 150.5.
  const text = s.trim().replace(/\s*-\s*(?=\d+\s*\/)/g, ' ');
  const [, feet, inches] = /^(?:([\d./ ]+)')?\s*-?\s*([\d./ -]+"?)?$/.exec(text) ?? [];
  if (feet === undefined && !inches?.endsWith('"')) return null;
  const part = (given: string | undefined) => (given?.trim() ? plainNumber(given) : 0);
  const [f, i] = [part(feet), part(inches?.replace('"', '').replaceAll('-', ' '))];
  return f === null || i === null ? null : f * 12 + i;
}

/// Degrees of 45° 30' 15" and 45d30m15s, or null.
export function dms(s: string): number | null {
  const [, degrees, minutes = '0', seconds = '0'] = /^\s*(\d+(?:\.\d+)?)\s*[°d]\s*(?:(\d+(?:\.\d+)?)\s*['m]\s*)?(?:(\d+(?:\.\d+)?)\s*["s]\s*)?$/i.exec(s) ?? [];
  // Minutes and seconds must stay below 60, so 45°60' is refused. Degrees have no upper limit, and
  // a sign has to be taken off before the call.
  if (degrees === undefined || Number(minutes) >= 60 || Number(seconds) >= 60) return null;
  return Number(degrees) + Number(minutes) / 60 + Number(seconds) / 3600;
}

export type Slope = { ok: true; value: number; unit: 'pct' | 'hv' | 'riserun' } | { ok: false; code: 'number' };

/// The grade of 2%, 3H:1V, 1V:3H, 1:3, 6/12 and 6 in 12, or null for what is no slope.
export function slope(s: string, bareUnit?: string): Slope | null {
  const number = String.raw`(\d+(?:[.,]\d+)?|[.,]\d+)`;
  const read = (form: string) => new RegExp(`^\\s*${form}\\s*$`, 'i').exec(s)?.slice(1);
  // A run of 0 gives a failure rather than null: the text had the form of a slope but has no
  // grade.
  const grade = (rise: string, run: string, unit: 'hv' | 'riserun'): Slope => {
    const value = typedNumber(rise) / typedNumber(run);
    return Number.isFinite(value) ? { ok: true, value, unit } : { ok: false, code: 'number' };
  };
  const percent = read(`${number}\\s*%`);
  if (percent) return { ok: true, value: typedNumber(percent[0]) / 100, unit: 'pct' };
  const across = read(`${number}\\s*H\\s*:\\s*${number}\\s*V`);
  if (across) return grade(across[1], across[0], 'hv');
  const upright = read(`${number}\\s*V\\s*:\\s*${number}\\s*H`);
  if (upright) return grade(upright[0], upright[1], 'riserun');
  const pair = read(`${number}\\s*(:|/|in)\\s*${number}`);
  if (!pair) return null;
  const [a, separator, b] = pair;
  // Only a colon follows the bare unit: with hv, 3:1 is 1 / 3, but 6/12 stays rise over run, 0.5.
  return separator === ':' && bareUnit === 'hv' ? grade(b, a, 'hv') : grade(a, b, 'riserun');
}
