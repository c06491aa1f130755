/// Lengths as people type them into fields and beside the pointer, and the unit in which they read them.
/// Everything is millimetres inside. Tools take their formatters from here too.

import { FACTOR, fmtArea, fmtLen, INCH, isMetric, lenMark, unitMark, type DisplayUnit } from '../../shell/units/display';
import { typedNumber } from '../../base/typed-number';
import { choices, read } from '../../shell/units/preferences';

export { FACTOR, fmtArea, fmtLen, INCH, isMetric, lenMark, unitMark, type DisplayUnit };
export { fmtArea as fmtAreaMm2, fmtM2, fmtVolMm3, localizeQuantities } from '../../shell/units/display';

export const UNITS: readonly DisplayUnit[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];
const TABLE: Record<DisplayUnit, string> = { mm: 'mm', cm: 'cm', m: 'm', in: 'in', ftdec: 'ft', ftin: 'ft-in' };

/// What a person typed beside the pointer, in millimetres and degrees.
export type TypedPoint =
  | { kind: 'len'; len: number }
  | { kind: 'rel'; dx: number; dy: number }
  | { kind: 'polar'; len: number; angle: number }
  | { kind: 'abs'; x: number; y: number };

/// Millimetres in what people write behind a number.
const MARKS: Record<string, number> = {
  mm: 1, cm: 10, m: 1000, nm: 1e-6, 'µm': 1e-3, um: 1e-3, dm: 100, km: 1e6, '"': INCH, in: INCH, inch: INCH, inches: INCH, "'": 304.8, ft: 304.8, foot: 304.8, feet: 304.8,
  yd: 914.4, mi: 1_609_344, ch: 20_116.8, 'us ft': 1_200_000 / 3937, ftus: 1_200_000 / 3937,
};
const FRACTIONS: Record<string, string> = { '½': '1/2', '¼': '1/4', '¾': '3/4', '⅛': '1/8', '⅜': '3/8', '⅝': '5/8', '⅞': '7/8' };

const DECIMAL = /^\+?\d+,\d+\s*[a-zµ'"′″’”]+$/i;
const NUMBER = String.raw`(?:\d+(?:\.\d*)?|\.\d+)`;
const FEET = String.raw`(${NUMBER})\s*(?:'|ft|feet|foot)`;
const INCHES = String.raw`(?:(${NUMBER})(?:[\s-]+|$))?(?:(\d+)\s*/\s*(\d+))?`;
const MARKED = new RegExp(`^(?:${FEET}[\\s-]*)?(?:${INCHES.replace('[\\s-]+|$', '[\\s-]+(?=\\d+\\s*/)|(?![\\d.])')}\\s*("|in|inch|inches)?)?$`);

/// Millimetres, or not-a-number. A plain number counts in the display unit, in feet and inches as inches. Feet and
/// inches are read as people write them: 12'6-1/2", 12-6, 12ft 6in.
export function parseLen(text: string | null | undefined, unit: string = 'ftin'): number {
  const typed = tidy(text ?? '', unit);
  // with a minus, feet and inches both run below zero
  if (typed.startsWith('-')) return typed.startsWith('--') ? NaN : -parseLen(typed.slice(1), unit);
  const plain = new RegExp(`^(${NUMBER})(e[-+]?\\d+)?\\s*(\\D.*)?$`).exec(typed);
  if (plain) {
    const factor = plain[3] === undefined ? (FACTOR[unit] ?? INCH) : MARKS[plain[3]];
    if (factor) return Number(plain[1] + (plain[2] ?? '')) * factor;
  }
  // "12-6" and "12-6-1/2" are feet and inches to whoever reads feet
  const dashed = isMetric(unit) ? null : /^(\d+)-(\d+(?:\.\d+)?(?:[\s-]+\d+\/\d+)?)"?$/.exec(typed);
  const found = MARKED.exec(dashed && Number(dashed[2].split(/[\s-]/)[0]) < 12 ? `${dashed[1]}'${dashed[2]}` : typed);
  if (!found) return NaN;
  const [, feet, whole, over, under, mark] = found;
  // without any mark, a fraction is one of inches, which a metric field doesn't guess
  if ((!feet && !mark && isMetric(unit)) || !(feet ?? whole ?? over) || (over && !Number(under))) return NaN;
  return (Number(feet ?? 0) * 12 + Number(whole ?? 0) + (over ? Number(over) / Number(under) : 0)) * INCH;
}

/// One way to write what keyboards and languages write differently. A comma is a point, unless it parts thousands.
function tidy(text: string, unit: string): string {
  const typed = text
    .trim()
    .toLowerCase()
    .replace(/[½¼¾⅛⅜⅝⅞]/g, (fraction) => ` ${FRACTIONS[fraction]}`)
    .replace(/[′’]/g, "'")
    .replace(/''|[″”]/g, '"')
    .replace(/^[−–]/, '-')
    .replace(/^\+/, '')
    .replace(/(\d)[\s\u00a0\u202f](?=\d{3}(?!\d|\s*\/))/g, '$1');
  const thousands = /^-?\d{1,3}(,\d{3})+(?!\d)/.test(typed) && (unit === 'mm' || !isMetric(unit));
  return thousands ? typed.replaceAll(',', '') : typed.replace(/(\d),(\d)/, '$1.$2').trim();
}

/// A length, a step ("@1000,-500"), a direction ("3000<45") or a place ("100;200"); null for anything else. "2,5" is a
/// place as well, but "2,5 m" is a length, since one unit for both numbers is what people write behind a decimal.
export function parseTyped(text: string | null | undefined, unit: string = 'ftin'): TypedPoint | null {
  const typed = (text ?? '').trim();
  const pair = (both: string): [number, number] | null => {
    const halves = both.split(both.includes(';') ? ';' : ',').map((half) => parseLen(half, unit));
    return halves.length === 2 && halves.every(Number.isFinite) ? [halves[0], halves[1]] : null;
  };
  if (typed.startsWith('@')) {
    const step = pair(typed.slice(1));
    return step && { kind: 'rel', dx: step[0], dy: step[1] };
  }
  const corner = typed.indexOf('<');
  if (corner > 0) {
    const len = parseLen(typed.slice(0, corner), unit);
    const angle = typedNumber(typed.slice(corner + 1).replace(/\s*°\s*$/, ''));
    return len > 0 && Number.isFinite(angle) ? { kind: 'polar', len, angle } : null;
  }
  if (/[,;]/.test(typed) && !DECIMAL.test(typed)) {
    const place = pair(typed);
    return place && { kind: 'abs', x: place[0], y: place[1] };
  }
  const len = parseLen(typed, unit);
  return len > 0 ? { kind: 'len', len } : null;
}

/// A roof's pitch in degrees from "45°", "6/12", "6:12" or "6 in 12"; not-a-number for anything else.
export function parsePitch(text: string | null | undefined): number {
  const typed = (text ?? '').trim().replace(/\s*°$/, '').replace(/(\d),(?=\d)/g, '$1.');
  const slope = /^(\d+(?:\.\d+)?)\s*(?:\/|:|in)\s*(\d+(?:\.\d+)?)$/i.exec(typed);
  if (slope) return Number(slope[2]) ? (Math.atan(Number(slope[1]) / Number(slope[2])) * 180) / Math.PI : NaN;
  return typed ? Number(typed) : NaN;
}

// The unit in force

const KEY = 'halvyn.model.units';
const OWN: DisplayUnit = 'mm';
let chosen: DisplayUnit | null = null; // in this page
let ofModel: DisplayUnit | null = null; // that the open model is written in

const offer = (...keep: (string | null)[]) =>
  choices('length', { offer: Object.values(TABLE), keep: [...keep, ofModel].filter((unit): unit is DisplayUnit => !!unit && Object.hasOwn(TABLE, unit)).map((unit) => TABLE[unit]) });

/// Until the person chooses a unit, a metric model is read in metric units and one in feet in feet.
export function readAsWritten(unit: DisplayUnit | null): void {
  ofModel = unit;
}

export function getDisplayUnits(): DisplayUnit {
  const offered = offer();
  const fits = (unit: DisplayUnit | null | undefined): unit is DisplayUnit => !!unit && UNITS.includes(unit) && offered.includes(TABLE[unit]);
  if (fits(chosen)) return chosen;
  let kept: string | null = null;
  try {
    kept = localStorage.getItem(KEY);
  } catch {
    // without a store the preferences decide
  }
  if (fits(kept as DisplayUnit)) return kept as DisplayUnit;
  const { length: star } = read().star;
  const starred = UNITS.find((unit) => TABLE[unit] === star);
  const usual = starred ?? (fits(OWN) ? OWN : (UNITS.find(fits) ?? OWN));
  return ofModel && isMetric(ofModel) !== isMetric(usual) ? ofModel : usual;
}

export function setDisplayUnits(unit: DisplayUnit): void {
  chosen = unit;
  try {
    localStorage.setItem(KEY, unit);
  } catch {
    // it then holds until the page closes
  }
}

const ownLabels = new WeakMap<HTMLSelectElement, Map<string, string>>();

/// Offers the person's units in a choice list and gives their ids. The list keeps its own labels.
export function fillUnitSelect(select: HTMLSelectElement | null, current: string): string[] {
  if (!select) return [];
  let labels = ownLabels.get(select);
  if (!labels) ownLabels.set(select, (labels = new Map(Array.from(select.options, ({ value, text }) => [value, text]))));
  const shown = offer(current);
  const units = UNITS.filter((unit) => shown.includes(TABLE[unit]));
  select.replaceChildren(...units.map((unit) => new Option(labels.get(unit) ?? unit, unit)));
  select.value = current;
  return units;
}

/// How a tool shows and reads lengths, in the unit that is in force at each use.
export interface LengthHooks {
  text(mm: number): string; // with its mark
  num(mm: number): string;
  mark(): string;
  point(p: readonly [number, number]): string;
  small(mm: number): string;
  smallMark(): string;
  parse(text: string): number;
}

export function lengthHooks(unit: string | (() => string) = getDisplayUnits): LengthHooks {
  const now = () => (typeof unit === 'function' ? unit() : unit);
  return {
    text: (mm) => lenMark(mm, now()),
    num: (mm) => fmtLen(mm, now()),
    mark: () => (now() === 'ftin' ? 'ft-in' : unitMark(now())),
    point: ([x, y]) => `${fmtLen(x, now())}, ${lenMark(y, now())}`,
    small: (mm) => smallNumber(mm, now()),
    smallMark: () => smallMark(now()),
    parse: (text) => parseLen(text, now()),
  };
}

/// Sizes such as a layer's thickness, which are small in every unit: millimetres, or inches.
export const smallNumber = (mm: number, unit: string): string => fmtLen(mm, isMetric(unit) ? 'mm' : 'in');
export const smallMark = (unit: string): string => (isMetric(unit) ? 'mm' : 'in');
export const fmtAngle = (degrees: number): string => `${Math.round(degrees * 10) / 10}°`;
/// A pitch in degrees, or as a rise in 12 where feet are used.
export const fmtPitch = (degrees: number, unit: string): string =>
  isMetric(unit) ? fmtAngle(degrees) : `${Math.round(Math.tan((degrees * Math.PI) / 180) * 120) / 10}/12`;
