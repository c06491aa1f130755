/// The construction details that describe a kind of element: each with the sheet of this project that shows it, or with
/// what it is called in a drawing elsewhere.

import { hashText } from '../../../base/hash';
import { refuse } from '../../../base/refusal';
import type { ModelWriter } from '../../write/writer';
import { isRecord, oneLine, readDocument, writeDocument } from '../document';

const KEPT = { set: 'Orvane_TypeDetails', property: 'Links', format: 'orvane-type-details 1' };
export const LIMIT = { kinds: 500, each: 20, title: 120, ref: 120, sheet: 40, note: 300 };

export interface Detail {
  id: string;
  title: string;
  ref: string; // "D-12", or the name of a file
  sheet: string; // id of a sheet of the project; empty for a drawing elsewhere
  note: string;
}

/// By the id of the kind's section in the specification.
export type Details = Readonly<Record<string, readonly Detail[]>>;

/// Nothing leads to a detail that has neither a reference nor a sheet.
export function cleanDetail(given: unknown): Detail | null {
  if (!isRecord(given)) return null;
  const [title, ref, sheet, note] = (['title', 'ref', 'sheet', 'note'] as const).map((name) => oneLine(given[name], LIMIT[name]));
  const id = typeof given.id === 'string' && /^[a-z0-9]{3,16}$/.test(given.id) ? given.id : hashText([title, ref, sheet].join('|')).toLowerCase().replace(/[^a-z0-9]/g, '').slice(0, 16);
  return title && (ref || sheet) ? { id, title, ref, sheet, note } : null;
}

export function cleanDetails(given: unknown): Details {
  const links = isRecord(given) && isRecord(given.links) ? given.links : {};
  return Object.fromEntries(
    Object.entries(links).slice(0, LIMIT.kinds).flatMap(([kind, list]) => {
      const own = (Array.isArray(list) ? list : []).flatMap((each) => cleanDetail(each) ?? []).slice(0, LIMIT.each);
      return own.length && oneLine(kind) === kind && kind !== '__proto__' ? [[kind, own] as const] : [];
    }),
  );
}

export const readDetails = (w: ModelWriter): Details => cleanDetails(readDocument(w, KEPT));

/// Inside a run. It gives the project.
export function writeDetails(w: ModelWriter, details: Details): number {
  if (Object.keys(details).length > LIMIT.kinds || Object.values(details).some((list) => list.length > LIMIT.each)) refuse('spec.err.many', { n: LIMIT.each, kinds: LIMIT.kinds });
  return writeDocument(w, KEPT, { version: 1, links: cleanDetails({ links: details }) });
}

// ---- sizes

const FACTOR: Readonly<Record<string, number>> = { mm: 1, cm: 10, m: 1000 };
const SIZE = /(\d+(?:[.,]\d+)?)(?:\s*(mm|cm|m)\b)?/gi;
const two = (value: number): number => Math.round(value * 100) / 100;

/// The sizes that texts mention, as they stand and in millimetres.
export function knownSizes(texts: readonly string[]): Set<number> {
  const sizes = new Set<number>();
  for (const text of texts) {
    for (const [, digits, unit] of text.matchAll(SIZE)) {
      const value = Number(digits.replace(',', '.'));
      sizes.add(two(value));
      if (unit) sizes.add(two(value * FACTOR[unit.toLowerCase()]));
    }
  }
  return sizes;
}

/// Sizes with a unit that a text asks for and no fact of the model mentions.
export function strangeSizes(text: string, facts: readonly string[]): string[] {
  const known = knownSizes(facts);
  const strange = [...text.matchAll(SIZE)].filter(([, digits, unit]) => unit && !known.has(two(Number(digits.replace(',', '.')) * FACTOR[unit.toLowerCase()])));
  return known.size ? [...new Set(strange.map(([size]) => size.trim()))] : [];
}
