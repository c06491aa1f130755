/// How texts from tables become values. Spreadsheets of many languages write a comma for the decimal point,
/// and then a semicolon between the cells; elsewhere a comma in a number says nothing for certain.

import { schemaFor } from '../ifc/schema';

export type CellKind = 'yesno' | 'number' | 'text' | 'list';
export type CellReason = 'yesno' | 'number' | 'whole' | 'toolong';
export type TypedCell = { value: string | number | boolean; reason?: undefined } | { value?: undefined; reason: CellReason };

const LONGEST_LABEL = 255;

/// What kind of value an IFC type holds, by its underlying type in the schema.
export function kindOfType(type: string): CellKind {
  const base = (['IFC4X3', 'IFC4', 'IFC2X3'] as const).map((schema) => schemaFor(schema).typeCode(type)).find((code) => code !== undefined) ?? 's';
  if (base.startsWith('[')) return 'list';
  return base === 'b' || base === 'l' ? 'yesno' : base === 'r' || base === 'n' || base === 'i' ? 'number' : 'text';
}

export function readYesNo(text: string): boolean | null {
  const word = text.trim().toLowerCase();
  return ['true', 'yes', '1'].includes(word) ? true : ['false', 'no', '0'].includes(word) ? false : null;
}

/// A plain decimal number; `separator` is that of the table the text came in. No blanks, no thousands marks.
export function readNumber(text: string, separator = ''): number | null {
  const plain = separator === ';' && /^[+-]?\d+,\d+(e[+-]?\d+)?$/i.test(text) ? text.replace(',', '.') : text;
  const number = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain) ? Number(plain) : NaN;
  return Number.isFinite(number) ? number : null;
}

/// The value that a cell's text gives a property of an IFC type, or why it gives none.
export function typed(type: string, text: string, separator = ''): TypedCell {
  const name = type.toUpperCase();
  const kind = kindOfType(name);
  if (kind === 'yesno') {
    const value = readYesNo(text);
    return value === null ? { reason: 'yesno' } : { value };
  }
  if (kind === 'number') {
    const value = readNumber(text, separator);
    if (value === null) return { reason: 'number' };
    return /INTEGER|COUNT|TIMESTAMP/.test(name) && !Number.isInteger(value) ? { reason: 'whole' } : { value };
  }
  return /IFCLABEL|IFCIDENTIFIER/.test(name) && text.length > LONGEST_LABEL ? { reason: 'toolong' } : { value: text };
}
