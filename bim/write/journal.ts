/// The undo record of one change to a model: which lines it made, and how the others stood before it first
/// touched them. Undoing it gives back the file exactly: a line that the change found as it was read is
/// again copied from the file's own bytes when the model is saved.

import type { IfcAPI } from '../ifc/api';
import type { IfcFile } from '../ifc/model';
import type { LineObject, StepValue } from '../ifc/types';
import { removeLine, restoreLine, setLine, writeLine } from './lines';
import { release } from './release';

export interface Journal {
  created: number[]; // in the order they were made
  before: Map<number, LineObject>; // each line's first state
  retyped: number[]; // lines whose class the change replaced
}

/// One finished run inside a change that is still open.
export interface OpenRun {
  mid: number;
  journal: Journal;
}

declare module '../ifc/api' {
  interface IfcAPI {
    /// The runs of the change that `atomic` holds open; absent at other times.
    wjTxn?: OpenRun[];
  }
}

export const openJournal = (): Journal => ({ created: [], before: new Map(), retyped: [] });

/// One journal of two changes that followed each other. Either may be missing.
export function mergeJournals(a: Journal | null | undefined, b: Journal | null | undefined): Journal {
  const merged = openJournal();
  if (a) addJournal(merged, a);
  if (b) addJournal(merged, b);
  return merged;
}

/// Adds a later change to a journal: the first state of a line stands. Adding one twice changes nothing.
export function addJournal(to: Journal, later: Journal): void {
  const made = madeIn(to);
  for (const [id, line] of later.before) if (!to.before.has(id) && !made.has(id)) to.before.set(id, line);
  for (const id of later.created) if (!made.has(id)) to.created.push(id);
  for (const id of later.retyped ?? []) if (!to.retyped.includes(id)) to.retyped.push(id);
}

/// The created lines of each journal as a set, as far as they have been looked at.
const made = new WeakMap<Journal, { ids: Set<number>; count: number }>();

export function madeIn(journal: Journal): ReadonlySet<number> {
  let known = made.get(journal);
  if (!known) made.set(journal, (known = { ids: new Set(), count: 0 }));
  for (; known.count < journal.created.length; known.count++) known.ids.add(journal.created[known.count]);
  return known.ids;
}

/// How a line stood: as it was written since the file was read, or as read (null), or not at all.
type State = { type: string; params: StepValue[] } | null | undefined;

/// The exact state behind a kept line object. Journals from elsewhere may hold line objects without one.
const exact = new WeakMap<LineObject, { file: WeakRef<IfcFile>; state: State }>();

/// The present state of a line as a journal keeps it, or null when there is no such line.
export function keepLine(api: IfcAPI, mid: number, id: number): LineObject | null {
  const file = api.file(mid);
  // a record of several classes has no line object, but a state
  const line: LineObject | null = api.GetLine(mid, id) ?? (file.has(id) ? { expressID: id, type: 0 } : null);
  if (line) exact.set(line, { file: new WeakRef(file), state: stateOf(file, id) });
  return line;
}

function stateOf(file: IfcFile, id: number): State {
  return file.edits.get(id) ?? (file.has(id) ? null : undefined);
}

/// Takes a change back, and gives what brings it again. When it fails half-way, the model is as it was.
export function undoJournal(api: IfcAPI, mid: number, journal: Journal): () => void {
  const file = api.file(mid);
  const present = new Map<number, State>();
  const keep = (id: number) => {
    if (!present.has(id)) present.set(id, stateOf(file, id));
  };
  const restore = () => {
    for (const [id, state] of present) putBack(file, id, state);
  };
  try {
    const gone = new Set(journal.created);
    for (const id of journal.created.toReversed()) {
      if (!file.has(id)) continue;
      keep(id);
      removeLine(file, id);
    }
    for (const [id, line] of journal.before) {
      keep(id);
      const known = exact.get(line);
      // a model that was read anew has other bytes, but the same lines
      if (known && (known.state || known.file.deref() === file)) putBack(file, id, known.state);
      else writeLine(api, mid, { ...line, expressID: id });
      gone.delete(id);
    }
    release(file, gone, keep);
  } catch (error) {
    restore();
    throw error;
  }
  return restore;
}

/// Takes lines that are gone out of the relationships that still name them.
export function pruneRefs(api: IfcAPI, mid: number, goneIds: Iterable<number>): void {
  release(api.file(mid), new Set(goneIds), () => {});
}

function putBack(file: IfcFile, id: number, state: State): void {
  if (state) setLine(file, id, state.type, state.params);
  else if (state === null) restoreLine(file, id);
  else if (file.has(id)) removeLine(file, id);
}

/// Runs one change of the editor, which may hold several runs: all of it stays written, or nothing.
export function atomic<T>(api: IfcAPI, change: () => T): T {
  const around = api.wjTxn;
  const runs: OpenRun[] = [];
  api.wjTxn = runs;
  try {
    const result = change();
    around?.push(...runs);
    return result;
  } catch (error) {
    for (const { mid, journal } of runs.reverse()) undoJournal(api, mid, journal);
    throw error;
  } finally {
    if (around) api.wjTxn = around;
    else delete api.wjTxn;
  }
}
