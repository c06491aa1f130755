/// Notes and dimensions of elevations and sections. Each is a record of the project under its own name, in the axes of its
/// view. The name of a removed one is used again.

import { distance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { finite, freeName, listOf, naturally, readRows, recordOf, writeRows } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { isUpright } from '../keys';

/**
 * Keeps notes and dimensions of upright views as rows in two sets of the model and gives them back
 * checked and sorted. Reading goes through `rows`, which drops a row that does not fit instead of
 * failing. A change is an operation that refuses bad input before it writes, so a refusal leaves
 * the rows as they were. Changes and removals find their target through the same readers, so a row
 * that those drop counts as gone.
 */
const NOTES = { set: 'Orvane_ViewNotes', kind: 'note' };
const DIMS = { set: 'Orvane_ViewDimensions', kind: 'dim' };
export const LONGEST = 400; // characters of a note
const OFF = 8;
const SHORTEST = 10; // mm

export interface ViewNote {
  id: string;
  view: string;
  x: number;
  y: number;
  text: string;
}
export interface ViewDim {
  id: string;
  view: string;
  a: Point;
  b: Point; // level with `a`, or above it
  off: number; // of its line, mm to the left of a → b
  len: number;
}

/**
 * The cut comes after the trim and may split a surrogate pair, so a lone first half at the end is
 * dropped: 399 letters and an emoji come out as the 399 letters. Anything but a string gives an
 * empty text, which the callers treat as no note.
 */
const cleanText = (text: unknown) => (typeof text === 'string' ? text.replace(/\r\n?/g, '\n').trim().slice(0, LONGEST).replace(/[\uD800-\uDBFF]$/, '') : '');
const point = (value: unknown): Point | null => {
  const [x, y] = listOf(value).map((each) => finite(each, NaN));
  return Number.isFinite(x) && Number.isFinite(y) ? [Math.round(x), Math.round(y)] : null;
};

function rows<T extends { id: string; view: string }>(w: ModelWriter, { set, kind }: typeof NOTES, clean: (id: string, row: Record<string, unknown>) => T | null, view?: string): T[] {
  return [...readRows(w, set)]
    .flatMap(([id, row]) => (new RegExp(`^${kind}-\\d+$`).test(id) ? (clean(id, recordOf(row)) ?? []) : []))
    .filter((each) => isUpright(each.view) && (view === undefined || each.view === view))
    .sort((a, b) => naturally(a.id, b.id));
}

export const readViewNotes = (w: ModelWriter, view?: string): ViewNote[] =>
  rows(w, NOTES, (id, row) => {
    const [at, text] = [point([row.x, row.y]), cleanText(row.text)];
    return at && text && typeof row.view === 'string' ? { id, view: row.view, x: at[0], y: at[1], text } : null;
  }, view);

export const readViewDims = (w: ModelWriter, view?: string): ViewDim[] =>
  rows(w, DIMS, (id, row) => {
    const [a, b] = [point(row.a), point(row.b)];
    return a && b && typeof row.view === 'string' ? { id, view: row.view, a, b, off: finite(row.off, OFF), len: distance(a, b) } : null;
  }, view);

/**
 * Takes the names from the raw rows, so one that the readers skip still keeps its name from being
 * given out again.
 */
const free = (w: ModelWriter, { set, kind }: typeof NOTES) => freeName(kind, readRows(w, set).keys());
const inUpright = (view: string) => (isUpright(view) ? view : refuse('model.err.ev.view'));

export function addViewNote({ view, x, y, text }: Omit<ViewNote, 'id'>) {
  let note = ''; // done again, it gets the same name
  return op((w) => {
    const row = { view: inUpright(view), x: Math.round(x), y: Math.round(y), text: cleanText(text) };
    if (!Number.isFinite(row.x) || !Number.isFinite(row.y) || !row.text) refuse('model.err.ev.note');
    note ||= free(w, NOTES);
    return { ...writeRows(w, NOTES.set, [[note, row]]), note };
  });
}

export const changeViewNote = (id: string, change: Partial<Pick<ViewNote, 'x' | 'y' | 'text'>>) =>
  op((w) => {
    const { id: _, ...note } = readViewNotes(w).find((each) => each.id === id) ?? refuse('model.err.gone');
    // A field that is present but undefined in `change` replaces the stored one too: an x of
    // undefined rounds to NaN and is refused.
    const next = { ...note, ...change };
    const row = { ...next, x: Math.round(next.x), y: Math.round(next.y), text: cleanText(next.text) };
    if (!Number.isFinite(row.x) || !Number.isFinite(row.y) || !row.text) refuse('model.err.ev.note');
    return writeRows(w, NOTES.set, [[id, row]]);
  });

/// A dimension between two points, level or upright, whichever it nearly is.
export function squared(a: Point, b: Point): [Point, Point] {
  const [p, q] = [point(a), point(b)];
  if (!p || !q) refuse('model.err.ev.dim');
  // The larger difference of the points before rounding decides, and a tie goes level: from [0, 0]
  // to [1000, 30] the second point becomes [1000, 0].
  return [p, Math.abs(b[0] - a[0]) >= Math.abs(b[1] - a[1]) ? [q[0], p[1]] : [p[0], q[1]]];
}

export function addViewDim({ view, a, b, off = OFF }: Omit<ViewDim, 'id' | 'len' | 'off'> & { off?: number }) {
  let dim = '';
  return op((w) => {
    const [p, q] = squared(a, b);
    // Measured after squaring: [0, 0] to [9, 9] becomes 9 mm long and is refused, though the
    // slanted distance is nearly 13.
    if (distance(p, q) < SHORTEST) refuse('model.err.ev.dim');
    dim ||= free(w, DIMS);
    return { ...writeRows(w, DIMS.set, [[dim, { view: inUpright(view), a: p, b: q, off: finite(off, OFF) }]]), dim };
  });
}

export const changeViewDim = (id: string, change: Partial<Pick<ViewDim, 'off'>>) =>
  op((w) => {
    // `len` is worked out from the points at each reading, so it is kept out of the stored row, as
    // is the id, which is the row's name.
    const { id: _, len: __, ...dim } = readViewDims(w).find((each) => each.id === id) ?? refuse('model.err.gone');
    return writeRows(w, DIMS.set, [[id, { ...dim, ...change }]]);
  });

export const removeViewItems = ({ dims = [], notes = [] }: { dims?: readonly string[]; notes?: readonly string[] }) =>
  op((w) => {
    const known = new Set([...readViewDims(w), ...readViewNotes(w)].map(({ id }) => id));
    if (!dims.length && !notes.length) refuse('model.err.gone');
    // All names are checked before the first write, so one unknown name keeps the others from
    // being removed too.
    if (![...dims, ...notes].every((id) => known.has(id))) refuse('model.err.gone');
    if (dims.length) writeRows(w, DIMS.set, dims.map((id) => [id, null]));
    if (notes.length) writeRows(w, NOTES.set, notes.map((id) => [id, null]));
    return { id: null, ids: [] };
  });
