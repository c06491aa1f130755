/// Typing into schedules: what a cell stands for, what a text or a pasted block changes, and writing all of it as one
/// step. Cells that can't take a value are left out and counted by the reason.

import { pastedRows } from '../../../base/csv';
import { refuse, Refusal } from '../../../base/refusal';
import { typed } from '../../model/cell-values';
import type { ColumnAbout } from '../../plan/schedules/schedules';
import { renameRoom } from '../../spaces/derive';
import { updateOpening } from '../../walls/openings/opening-writer';
import { op } from '../../write/operation';
import { isRecord, takeFromType } from '../../write/own-values';
import type { ModelWriter } from '../../write/writer';
import type { Laid } from '../layout/layout';
import { type PropertyHint, type PropertyTarget, targetFor } from './standard-properties';

export type CellKind = NonNullable<ColumnAbout['edit']> | 'prop';
export type SkipReason = 'outside' | 'total' | 'several' | 'fixed' | 'value' | 'refused';
export type Skipped = Partial<Record<SkipReason, number>>;

export type Cell = { why: SkipReason } | { kind: CellKind; id: number; prop?: string; shown: string; value?: number | null };

export interface CellEdit {
  kind: CellKind;
  guid: string;
  value: string | number; // mm for sizes
  prop?: string;
  hint?: PropertyHint;
}

/// What the cell of a laid schedule stands for.
export function cellAt({ lines, cols }: Pick<Laid, 'lines' | 'cols'>, row: number, col: number): Cell {
  const [line, column] = [lines[row], cols[col]];
  if (!line || !column) return { why: 'outside' };
  if (line.kind !== 'row') return { why: 'total' };
  const kind = column.edit ?? (column.prop ? 'prop' : null);
  if (!kind) return { why: 'fixed' };
  if (line.ids.length !== 1) return { why: 'several' };
  return { kind, id: line.ids[0], shown: line.cells[col], value: line.vals[col], ...(column.prop && { prop: column.prop }) };
}

export interface EditOptions {
  guidOf(id: number): string;
  length(text: string): number; // mm, or not-a-number
  /// Where an element's property was found.
  hint?(id: number, prop: string): PropertyHint | undefined;
}

/// What a text typed into a cell changes: nothing when it says the same.
export function editOf(cell: Exclude<Cell, { why: SkipReason }>, given: string, { guidOf, length, hint }: EditOptions): CellEdit | null | { error: SkipReason } {
  const { kind, id, prop } = cell;
  const text = given.trim();
  if (text === cell.shown.trim()) return null;
  if (kind === 'prop') return { kind, guid: guidOf(id), value: text, prop, hint: hint?.(id, prop!) };
  if (kind === 'width' || kind === 'height' || kind === 'sill') {
    const mm = length(text);
    // a spreadsheet may show more decimals of the same length: "1.250" for "1.25"
    const exact = decimals(text) >= decimals(cell.shown) && typeof cell.value === 'number' && Math.abs(mm - cell.value) <= (0.51 * length('1')) / 10 ** decimals(text);
    if (exact) return null;
    return mm > 0 || (kind === 'sill' && mm === 0) ? { kind, guid: guidOf(id), value: mm } : { error: 'value' };
  }
  // a room always has a number and a name
  return text || kind === 'mark' ? { kind, guid: guidOf(id), value: text } : { error: 'value' };
}

/// A spreadsheet gives numbers without their unit and with other decimals.
function isShown(text: string, shown = ''): boolean {
  if (text.trim() === shown.trim()) return true;
  const [number] = /^-?[\d.]+(?= \D+$|$)/.exec(shown) ?? [];
  return !!number && !!text.trim() && Math.abs(Number(text) - Number(number)) < 1.001 / 10 ** decimals(number);
}
const decimals = (text: string) => /[.,](\d+)/.exec(text)?.[1].length ?? 0;

export interface PastePlan {
  edits: CellEdit[];
  skipped: Skipped;
}

/// What stands in a pasted block as it is shown changes nothing, and neither do the headings above it.
export function planPaste(laid: Pick<Laid, 'lines' | 'cols'> & { head?: readonly string[] }, [row, col]: readonly [row: number, col: number], block: string, options: EditOptions): PastePlan {
  const plan: PastePlan = { edits: [], skipped: {} };
  const skip = (why: SkipReason) => void (plan.skipped[why] = (plan.skipped[why] ?? 0) + 1);
  const rows = pastedRows(block);
  const isHeading = (text: string, k: number) => !!laid.head?.[col + k] && (text === laid.head[col + k] || text.startsWith(`${laid.head[col + k]} (`));
  if (rows.length > 1 && rows[0].every(isHeading)) rows.shift();
  rows.forEach((texts, i) =>
    texts.forEach((text, k) => {
      const cell = cellAt(laid, row + i, col + k);
      if ('why' in cell) return isShown(text, laid.lines[row + i]?.cells[col + k]) ? undefined : skip(cell.why);
      const edit = editOf(cell, text, options);
      if (edit && 'error' in edit) skip(edit.error);
      else if (edit) plan.edits.push(edit);
    }),
  );
  return plan;
}

/// Writes the edits as one step. One that the model refuses undoes only itself; when none is left, its refusal holds.
export const writeCells = (edits: readonly CellEdit[]) =>
  op((w) => {
    const changed = new Set<number>();
    const failed: unknown[] = [];
    for (const edit of edits) {
      try {
        changed.add(w.attempt(() => writeCell(w, edit)));
      } catch (error) {
        failed.push(error);
      }
    }
    if (!changed.size) throw failed.find((error) => error instanceof Refusal) ?? failed[0] ?? new Refusal('sched.cell.err.none');
    const ids = [...changed];
    return { id: ids[0], ids, cells: edits.length - failed.length, failed: failed.length };
  });

function writeCell(w: ModelWriter, { kind, guid, value, prop = '', hint }: CellEdit): number {
  const id = w.productByGuid(guid) ?? refuse('model.err.gone');
  if (kind === 'width' || kind === 'height' || kind === 'sill') updateOpening(w, guid, { [kind]: Number(value) });
  else if (kind === 'number' || kind === 'name') renameRoom(w, id, { [kind]: String(value) });
  else if (kind === 'prop') writeProperty(w, id, targetFor(w, id, prop, hint), String(value));
  else {
    const line = w.touch(id);
    if (!('Tag' in line)) refuse('sched.cell.err.mark');
    w.write({ ...line, Tag: value ? w.T('IFCIDENTIFIER', value) : null });
  }
  return id;
}

/// Writes a property as the element's own. It keeps the type that the model gave it.
function writeProperty(w: ModelWriter, id: number, { set, name, type }: PropertyTarget, text: string): void {
  if (isRecord(`${set}.${name}`)) refuse('propsheet.why.readonly');
  const place = { set, property: name };
  takeFromType(w, id, place);
  const stored = w.defsNamed(id, set, 'IFCPROPERTYSET').map((def) => w.propsOf(def)[name]).find(Boolean);
  const value = stored && w.read.a(stored.id, 'NominalValue');
  const known = typeof value === 'object' && value !== null && 'typed' in value ? value.typed : type;
  const read = typed(known, text, ';'); // people write a comma for the decimal point
  if (read.reason) refuse(`propsheet.why.${read.reason}`);
  w.upsertPset(id, set, [[name, known, read.value]]);
}
