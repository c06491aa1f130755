/// Lengths, areas and volumes as a person reads them, in metric units or in feet and inches. The model
/// holds millimetres. Nothing here throws: a value that isn't a finite number gives an empty text.

export type DisplayUnit = 'mm' | 'cm' | 'm' | 'in' | 'ftdec' | 'ftin';

/// Millimetres in the units that are written as decimals. "ftin" has none: it is feet, inches and sixteenths.
export const FACTOR: Readonly<Record<string, number>> = { mm: 1, cm: 10, m: 1000, in: 25.4, ftdec: 304.8 };

export const INCH = 25.4; // mm
const SQUARE_FOOT = 304.8 ** 2; // mm²
const CUBIC_FOOT = 304.8 ** 3; // mm³

/// What a shop drawing may round a fraction of an inch to.
export const FRACTION_STEPS: readonly number[] = [2, 4, 8, 16, 32, 64];

/// In steps; lets a half step that arrives a hair under still round up.
const HALF_STEP_SLACK = 1e-6;

export function isMetric(unit: string): boolean {
  return unit === 'mm' || unit === 'cm' || unit === 'm';
}

/// The mark behind a number. Feet and inches carry their marks inside, so theirs is the inch mark alone.
export function unitMark(unit: string): string {
  if (unit === 'ftdec') return 'ft';
  return unit === 'ftin' ? '"' : unit;
}

export function fmtLen(mm: number, unit: string = 'ftin', options: { unit?: boolean } = {}): string {
  if (!Number.isFinite(mm)) return '';
  const factor = Object.hasOwn(FACTOR, unit) ? FACTOR[unit] : undefined;
  if (factor === undefined) return feetAndInches(mm, Math.round((Math.abs(mm) * 16) / INCH), 16, true);
  const value = mm / factor;
  const decimals = unit === 'mm' ? (Math.abs(value) < 10 ? 1 : 0) : unit === 'in' ? 3 : 2;
  return trimmed(value, decimals) + (options.unit ? ` ${unitMark(unit)}` : '');
}

/// A length with its mark, as status texts show it.
export function lenMark(mm: number, unit: string = 'ftin'): string {
  return fmtLen(mm, unit, { unit: true });
}

/// A coordinate, always with the same decimals and a point, so that columns line up and programs can read it.
export function coordNumber(mm: number, unit: string = 'ftin'): string {
  if (!Number.isFinite(mm)) return '';
  const shown = unit === 'ftin' ? 'ftdec' : unit;
  const decimals: Record<string, number> = { mm: 1, cm: 2, m: 3, in: 2, ftdec: 3 };
  return fixed(mm / (FACTOR[shown] ?? 1), decimals[shown] ?? 3);
}

export function fmtPaper(width: number, height: number, unit: string = 'ftin'): string {
  if (!Number.isFinite(width) || !Number.isFinite(height)) return '';
  const shown = unit === 'ftin' ? 'in' : unit;
  const decimals = { m: 3, in: 2, ftdec: 3 }[shown] ?? 1;
  const side = (mm: number) => trimmed(mm / (FACTOR[shown] ?? 1), decimals);
  return `${side(width)} × ${side(height)} ${unitMark(unit)}`;
}

export interface ShopFormat {
  unit?: 'mm' | 'in' | 'ftin';
  style?: 'decimal' | 'fraction';
  step?: number; // denominator of the fraction, one of FRACTION_STEPS
  dec?: number; // decimals
}

/// A length as fabricators read it on a shop drawing.
export function fmtShop(mm: number, { unit = 'mm', style = 'decimal', step = 16, dec }: ShopFormat = {}): string {
  if (!Number.isFinite(mm)) return '';
  if (unit !== 'in' && unit !== 'ftin') return dec === undefined ? trimmed(mm, 2) : fixed(mm, dec);
  if (style === 'fraction') {
    const parts = FRACTION_STEPS.includes(step) ? step : 16;
    const count = Math.floor((Math.abs(mm) / INCH) * parts + 0.5 + HALF_STEP_SLACK);
    return feetAndInches(mm, count, parts, unit === 'ftin');
  }
  const decimals = dec ?? 3;
  if (unit === 'in') return fixed(mm / INCH, decimals);
  const inches = Number((Math.abs(mm) / INCH).toFixed(decimals));
  const feet = Math.floor(inches / 12);
  return `${mm < 0 && inches > 0 ? '-' : ''}${feet ? `${feet}'-` : ''}${(inches - feet * 12).toFixed(decimals)}"`;
}

/// An area given in mm².
export function fmtArea(mm2: number, unit: string = 'ftin', mark = true): string {
  if (!Number.isFinite(mm2)) return '';
  const text = isMetric(unit) ? trimmed(mm2 / 1e6, 2) : trimmed(mm2 / SQUARE_FOOT, 1);
  return mark ? `${text} ${isMetric(unit) ? 'm²' : 'ft²'}` : text;
}

/// An area given in m².
export function fmtM2(m2: number, unit: string = 'ftin', mark = true): string {
  return fmtArea(m2 * 1e6, unit, mark);
}

/// A volume given in mm³.
export function fmtVolMm3(mm3: number, unit: string = 'ftin'): string {
  if (!Number.isFinite(mm3)) return '';
  return isMetric(unit) ? `${trimmed(mm3 / 1e9, 2)} m³` : `${trimmed(mm3 / CUBIC_FOOT, 1)} ft³`;
}

/// A volume given in m³.
export function fmtM3(m3: number, unit: string = 'ftin'): string {
  return fmtVolMm3(m3 * 1e9, unit);
}

// Not inside a number ("1,200 mm", "1 200 mm"), and not the second half of a range ("10-20 mm").
const QUANTITY = /(?<![\d.,]|\d[-–]|\d[ \u00a0\u2009\u202f](?=\d{3}(?!\d)))(-?\d+(?:\.\d+)?)[ \u00a0]?(mm|m)([²³]?)(?![\p{L}\d/²³])/gu;

/// Turns the metric figures in a calculation's text into the display unit. Figures in mm² and mm³ stay:
/// they are the calculation's own, such as bar areas, not a room's.
export function localizeQuantities(text: string, unit: string = 'ftin'): string {
  if (/\d[ \u00a0]?['"]/.test(text)) return text;
  return text.replace(QUANTITY, (found, digits: string, mark: string, power: string) => {
    const value = Number(digits);
    if (!power) return lenMark(mark === 'm' ? value * 1000 : value, unit);
    if (mark === 'mm') return found;
    return power === '²' ? fmtM2(value, unit) : fmtM3(value, unit);
  });
}

/// The unit of a coordinate system, to show beside its coordinates when it isn't the display unit.
export function crsUnitNote(display: string, stated?: string | null): string {
  if (!stated) return '';
  const system = /us/i.test(stated) ? 'us-ft' : /^(ft|foot|feet)/i.test(stated) ? 'ft' : /^m/i.test(stated) ? 'm' : stated;
  const shown = display === 'ftin' || display === 'ftdec' ? 'ft' : display;
  return system === shown ? '' : system;
}

/// `count` parts of an inch as feet, inches and a reduced fraction: 10'-0 1/4".
function feetAndInches(mm: number, count: number, parts: number, withFeet: boolean): string {
  const feet = withFeet ? Math.floor(count / (12 * parts)) : 0;
  const rest = count - feet * 12 * parts;
  const inches = Math.floor(rest / parts);
  let over = rest % parts;
  let under = parts;
  while (over && over % 2 === 0) {
    over /= 2;
    under /= 2;
  }
  const whole = feet || inches || !over ? String(inches) : '';
  const fraction = over ? `${over}/${under}` : '';
  return `${mm < 0 && count > 0 ? '-' : ''}${feet ? `${feet}'-` : ''}${[whole, fraction].filter(Boolean).join(' ')}"`;
}

/// `toFixed` rounds on the exact value of the number, halves away from zero; scaling it first would not.
function fixed(value: number, decimals: number): string {
  const text = value.toFixed(decimals);
  return Number(text) === 0 ? text.replace('-', '') : text;
}

function trimmed(value: number, decimals: number): string {
  const text = fixed(value, decimals);
  return text.includes('.') ? text.replace(/\.?0+$/, '') : text;
}
