/// Compares two versions of a model, element by element through their GlobalIds: what was added, removed,
/// moved, reshaped, and which property values changed.

import { type Cell, csvText } from '../../../base/csv';
import { runInSlices, runThrough } from '../../../base/slices';
import type { IndexValue, PropertyIndex } from '../../model/index/property-index';
import type { LoadedModel } from '../../model/types';
import { sameValue } from './same-value';
import { shapeChange, shapeSums } from './shape-sums';

export { sameValue };

export interface Side {
  ix: PropertyIndex;
  model: LoadedModel;
  matrix?: ArrayLike<number> | null; // its place in the view, column-major
}

export interface PropChange {
  field: string;
  before?: IndexValue;
  after?: IndexValue;
}

export interface ElementChange {
  a: number; // key on the old side
  b: number; // key on the new side
  moved?: number; // m
  reshaped: boolean;
  props: PropChange[];
}

export interface Comparison {
  added: number[]; // keys of the new side
  removed: number[]; // keys of the old side
  changed: ElementChange[];
  duplicates?: string[]; // GlobalIds that several elements of one side have
}

export const compareModels = (old: Side, now: Side): Comparison => runThrough(compare(old, now));

/// The same without holding up the page.
export const compareInSlices = (old: Side, now: Side, giveBack: () => Promise<unknown>): Promise<Comparison> => runInSlices(compare(old, now), giveBack);

function* compare(old: Side, now: Side): Generator<void, Comparison> {
  const duplicates = new Set<string>();
  const [before, after] = [byGuid(old.ix, duplicates), byGuid(now.ix, duplicates)];
  const shapesBefore = yield* shapeSums(old.model, old.matrix);
  const shapesAfter = yield* shapeSums(now.model, now.matrix);
  const changed: ElementChange[] = [];
  for (const [guid, id] of after) {
    yield;
    const was = before.get(guid);
    if (was === undefined) continue;
    const [a, b] = [old.ix.keyBase + was, now.ix.keyBase + id];
    const props = propChanges(old.ix.valuesOf(was), now.ix.valuesOf(id));
    const shape = shapeChange(shapesBefore.get(a), shapesAfter.get(b));
    if (shape.moved || shape.reshaped || props.length) changed.push({ a, b, ...shape, props });
  }
  const missing = (from: Map<string, number>, other: Map<string, number>, { keyBase }: PropertyIndex) =>
    [...from].flatMap(([guid, id]) => (other.has(guid) ? [] : [keyBase + id]));
  return { added: missing(after, before, now.ix), removed: missing(before, after, old.ix), changed, ...(duplicates.size && { duplicates: [...duplicates] }) };
}

/// GlobalId to element. Nobody can say which is which of several with one GlobalId: the first is compared with the
/// first, the second with the second, and what one side has more of was added or removed.
function byGuid(index: PropertyIndex, duplicates: Set<string>): Map<string, number> {
  const found = new Map<string, number>();
  const counts = new Map<string, number>();
  for (const id of index.ids) {
    const guid = index.value('guid', id);
    if (guid === undefined) continue;
    const count = counts.get(String(guid)) ?? 0;
    counts.set(String(guid), count + 1);
    if (count) duplicates.add(String(guid));
    found.set(count ? `${guid} ${count}` : String(guid), id);
  }
  return found;
}

function propChanges(before: Map<string, IndexValue>, after: Map<string, IndexValue>): PropChange[] {
  const changes: PropChange[] = [];
  for (const [field, value] of before) if (!sameValue(value, after.get(field))) changes.push({ field, before: value, after: after.get(field) });
  for (const [field, value] of after) if (!before.has(field)) changes.push({ field, after: value });
  return changes;
}

// ---- in words and as a table

export interface CompareNames {
  name?: (side: 'a' | 'b', key: number) => string;
  label?: (field: string) => string;
}

export interface WordsOptions extends CompareNames {
  say: Record<'added' | 'removed' | 'moved' | 'reshaped' | 'prop', (values: Record<string, unknown>) => string>;
  max?: number;
}

const NOTHING = '—';

export function compareWords({ added, removed, changed }: Comparison, { name = (_, key) => String(key), label = (field) => field, say, max = 500 }: WordsOptions): { lines: string[]; total: number } {
  const lines: string[] = [];
  let total = 0;
  const tell = (sentence: () => string) => {
    if (total++ < max) lines.push(sentence());
  };
  for (const key of added) tell(() => say.added({ name: name('b', key) }));
  for (const key of removed) tell(() => say.removed({ name: name('a', key) }));
  for (const { b, moved, reshaped, props } of changed) {
    if (moved) tell(() => say.moved({ name: name('b', b), d: Math.round(moved * 1000) / 1000 }));
    if (reshaped) tell(() => say.reshaped({ name: name('b', b) }));
    for (const { field, before, after } of props) tell(() => say.prop({ name: name('b', b), field: label(field), before: shown(before), after: shown(after) }));
  }
  return { lines, total };
}

const shown = (value: IndexValue | undefined | null) => (value === undefined || value === null || value === '' ? NOTHING : String(value));

export type CompareWord = 'change' | 'element' | 'what' | 'before' | 'after' | 'added' | 'removed' | 'changed' | 'reshaped' | 'moved';

export interface CsvOptions extends CompareNames {
  guid?: (side: 'a' | 'b', key: number) => string;
  words: Record<CompareWord, string>;
}

/// One row per change, without a byte order mark.
export function compareCsv({ added, removed, changed }: Comparison, { name = (_, key) => String(key), guid = () => '', label = (field) => field, words }: CsvOptions): string {
  const row = (change: string, side: 'a' | 'b', key: number, ...rest: Cell[]): Cell[] => [change, name(side, key), guid(side, key), ...rest];
  return csvText([
    [words.change, words.element, 'GlobalId', words.what, words.before, words.after],
    ...added.map((key) => row(words.added, 'b', key, '', '', '')),
    ...removed.map((key) => row(words.removed, 'a', key, '', '', '')),
    ...changed.flatMap(({ b, moved, reshaped, props }) => [
      ...(moved ? [row(words.changed, 'b', b, words.moved, '', Math.round(moved * 1000) / 1000)] : []),
      ...(reshaped ? [row(words.changed, 'b', b, words.reshaped, '', '')] : []),
      ...props.map(({ field, before, after }) => row(words.changed, 'b', b, label(field), before, after)),
    ]),
  ]);
}
