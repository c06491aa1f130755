/// Records of the project. Each is one property of a property set on the IFC project, and its value is JSON. A
/// record is removed by emptying its property, so its name stays known. Readers pass over what does not read.

import { refuse } from '../../base/refusal';
import type { ModelWriter } from './writer';

export type Stored = Record<string, unknown>;

/// The names of a set's properties and their texts, those of removed records too.
export function rowTexts(w: ModelWriter, set: string): Map<string, string> {
  const [project] = w.index.ofType('IFCPROJECT');
  const values = project === undefined ? null : w.readPset(project, set);
  return new Map(Object.entries(values ?? {}).map(([name, value]) => [name, typeof value === 'string' ? value : '']));
}

export function readRows(w: ModelWriter, set: string): Map<string, Stored> {
  const rows = new Map<string, Stored>();
  for (const [name, text] of rowTexts(w, set)) {
    const value = parsed(text);
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) rows.set(name, value as Stored);
  }
  return rows;
}

export function parsed(text: string): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/// Writes records by name; null removes one. It gives what operations on records answer with.
export function writeRows(w: ModelWriter, set: string, rows: Iterable<readonly [name: string, value: object | string | null]>): { id: number; ids: number[] } {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) return refuse('views.err.noproject');
  const texts = [...rows].map(([name, value]) => [name, 'IFCTEXT', typeof value === 'string' ? value : value ? JSON.stringify(value) : ''] as const);
  if (texts.length) w.upsertPset(project, set, texts.map(([name, type, text]) => [name, type, text]));
  return { id: project, ids: [] };
}

/// A kind word, "-" and the lowest number from 1 that is not taken.
export function freeName(kind: string, taken: Iterable<string>): string {
  const names = new Set(taken);
  for (let n = 1; ; n++) if (!names.has(`${kind}-${n}`)) return `${kind}-${n}`;
}

// Values

const collator = new Intl.Collator(undefined, { numeric: true });
/// The order in which people look for names: 2 before 10.
export const naturally = (a: string, b: string): number => collator.compare(a, b);

export const byName = (a: { name: string; id: string }, b: { name: string; id: string }): number => naturally(a.name, b.name) || naturally(a.id, b.id);

export const NAME = 80; // characters

/// A text in one line, or empty.
export const line = (value: unknown, longest = NAME): string =>
  typeof value === 'string' ? value.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, longest).replace(/[\uD800-\uDBFF]$/, '').trim() : ''; // no half of a character

export const finite = <M>(value: unknown, missing: M): number | M => (typeof value === 'number' && Number.isFinite(value) ? value : missing);

export const within = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const textsOf = (value: unknown, most = 5000): string[] => listOf(value).filter((each): each is string => typeof each === 'string' && each !== '').slice(0, most);

export const recordOf = (value: unknown): Stored => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Stored) : {});
