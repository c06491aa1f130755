/// What an IDS file asks of a value, and values of an IFC file as a check sees them: numbers in SI units.

import type { Pattern } from './xsd-regex';

export interface Restriction {
  base?: string; // its type in XML Schema, "xs:string"
  enumeration?: string[];
  patterns?: Pattern[]; // one of them must match
  minExclusive?: number;
  minInclusive?: number;
  maxExclusive?: number;
  maxInclusive?: number;
  length?: number; // characters
  minLength?: number;
  maxLength?: number;
}

export type IdsValue = { simple: string } | Restriction;

export type IfcValue =
  | { kind: 'string' | 'enum'; v: string }
  | { kind: 'real' | 'integer'; v: number }
  | { kind: 'boolean'; v: boolean }
  | { kind: 'logical'; v: boolean | 'unknown' }
  | { kind: 'list'; v: IfcValue[] }
  | { kind: 'ref'; v: number }
  | { kind: 'derived'; v?: undefined }
  | { kind: 'other'; v?: unknown };

/// Whether it counts as having a value. False and zero do.
export function isPresent(value: IfcValue | null | undefined): value is IfcValue {
  if (!value) return false;
  switch (value.kind) {
    case 'string':
    case 'list':
      return value.v.length > 0;
    case 'logical':
      return value.v !== 'unknown';
    case 'derived':
    case 'other':
      return false;
    default:
      return true;
  }
}

/// Equal but for what writing a number costs.
export function nearlyEqual(x: number, v: number): boolean {
  if (!Number.isFinite(x) || !Number.isFinite(v)) return x === v;
  const d = Math.abs(v) * 1e-6 + 1e-6;
  const [lo, hi] = [v - d, v + d];
  const slack = Math.max(Math.abs(lo), Math.abs(hi)) * 4 * Number.EPSILON;
  return x >= lo - slack && x <= hi + slack;
}

const DOUBLE = /^[+-]?(\d+(\.\d*)?|\.\d+)([eE][+-]?\d+)?$/;

/// A number as XML Schema writes it, or nothing.
export function readDouble(text: string): number | null {
  const plain = text.trim();
  if (DOUBLE.test(plain)) return Number(plain);
  return { INF: Infinity, '+INF': Infinity, '-INF': -Infinity }[plain] ?? null;
}

const readInteger = (text: string): number | null => (/^[+-]?\d+$/.test(text.trim()) ? Number(text.trim()) : null);

export function equalsText(text: string, value: IfcValue): boolean {
  switch (value.kind) {
    case 'string':
    case 'enum':
      return text === value.v;
    case 'real': {
      const number = readDouble(text);
      return number !== null && nearlyEqual(value.v, number);
    }
    case 'integer':
      return readInteger(text) === value.v;
    case 'boolean':
    case 'logical':
      return (value.v === true && (text === 'true' || text === '1')) || (value.v === false && (text === 'false' || text === '0'));
    default:
      return false;
  }
}

export const restrictionHasBounds = (value: IdsValue): boolean =>
  !('simple' in value) && [value.minExclusive, value.minInclusive, value.maxExclusive, value.maxInclusive].some((bound) => bound !== undefined);

export function matchValue(wanted: IdsValue, value: IfcValue): boolean {
  if (value.kind === 'list' || value.kind === 'ref' || value.kind === 'derived' || value.kind === 'other') return false;
  if ('simple' in wanted) return equalsText(wanted.simple, value);
  const { enumeration, patterns, length, minLength = 0, maxLength = Infinity } = wanted;
  if (enumeration && !enumeration.some((text) => equalsText(text, value))) return false;
  const text = String(value.v);
  if (patterns && !patterns.some((pattern) => pattern.test(text))) return false;
  if (restrictionHasBounds(wanted) && !within(wanted, value)) return false;
  const letters = [...text].length;
  return (length === undefined || letters === length) && letters >= minLength && letters <= maxLength;
}

function within({ minExclusive, minInclusive, maxExclusive, maxInclusive }: Restriction, value: IfcValue): boolean {
  const number = typeof value.v === 'number' ? value.v : value.kind === 'string' ? readDouble(value.v) : null;
  if (number === null) return false;
  const alike = value.kind === 'integer' ? (bound: number) => bound === number : (bound: number) => nearlyEqual(number, bound);
  return (
    (minExclusive === undefined || (number > minExclusive && !alike(minExclusive))) &&
    (minInclusive === undefined || number >= minInclusive || alike(minInclusive)) &&
    (maxExclusive === undefined || (number < maxExclusive && !alike(maxExclusive))) &&
    (maxInclusive === undefined || number <= maxInclusive || alike(maxInclusive))
  );
}

export const matchName = (wanted: IdsValue, text: string): boolean => matchValue(wanted, { kind: 'string', v: text });

// ---- in words

export function valueText(value: IfcValue | null | undefined): string {
  if (!value) return '';
  switch (value.kind) {
    case 'real':
    case 'integer':
      return String(Math.round(value.v * 1e9) / 1e9);
    case 'list':
      return `(${value.v.map(valueText).join(', ')})`;
    case 'ref':
      return `#${value.v}`;
    default:
      return value.v === undefined || value.v === null ? '' : String(value.v);
  }
}

const BOUNDS = [['minExclusive', '>'], ['minInclusive', '≥'], ['maxExclusive', '<'], ['maxInclusive', '≤']] as const;

/// `patternOf` says how patterns are written: as converted, or for editing as they came.
export function paramText(value: IdsValue, patternOf: (pattern: Pattern) => string = ({ source }) => source): string {
  if ('simple' in value) return value.simple;
  const { enumeration, patterns, length, minLength, maxLength } = value;
  const bounds = BOUNDS.flatMap(([name, sign]) => (value[name] === undefined ? [] : [`${sign} ${value[name]}`]));
  const between = [minLength !== undefined && `${minLength} ≤`, '|x|', maxLength !== undefined && `≤ ${maxLength}`].filter(Boolean);
  return [
    enumeration?.join(' | '),
    patterns?.map((pattern) => `/${patternOf(pattern)}/`).join(' | '),
    bounds.join(', '),
    length === undefined ? '' : `|x| = ${length}`,
    between.length > 1 ? between.join(' ') : '',
  ].filter(Boolean).join('; ');
}
