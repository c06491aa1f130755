/// A document that the project keeps as one text. What can't be read stays as it is: nothing is written over it.

import { refuse } from '../../base/refusal';
import type { ModelWriter } from '../write/writer';

export interface Kept {
  set: string;
  property: string;
  format: string;
}

const textOf = (w: ModelWriter, { set, property }: Kept): unknown => {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? undefined : w.readPset(project, set)?.[property];
};

/// The parsed text; null when there is none, undefined when it is damaged.
export function readDocument(w: ModelWriter, kept: Kept): unknown {
  const text = textOf(w, kept);
  if (!text) return null;
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
}

/// Inside a run. It gives the project.
export function writeDocument(w: ModelWriter, kept: Kept, value: unknown): number {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) refuse('dlv.err.noproject');
  if (readDocument(w, kept) === undefined) refuse('dlv.err.damaged');
  w.upsertPset(project, kept.set, [[kept.property, 'IFCTEXT', JSON.stringify(value)], ['Format', 'IFCLABEL', kept.format]]);
  return project;
}

export const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
export const oneLine = (value: unknown, most = 200): string => (typeof value === 'string' ? value.replace(/[\p{Cc}\s]+/gu, ' ').trim().slice(0, most).trim() : '');
export const sameText = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();

/// An id that was never given before: others may still point at one that is gone, so the highest number counts on.
export function newId(list: readonly { id: string }[], prefix: string, pointed: Iterable<string> = []): string {
  const numbers = [...list.map(({ id }) => id), ...pointed].map((id) => Number(new RegExp(`^${prefix}(\\d+)$`).exec(id)?.[1] ?? 0));
  return `${prefix}${Math.max(0, ...numbers) + 1}`;
}
