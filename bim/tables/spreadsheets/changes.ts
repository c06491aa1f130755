/// Bringing a table back into the model: first a plan of what would change, then the changes as one step.
/// A cell that says what the model says already is no change, however a spreadsheet wrote it.

import type { Cell } from '../../../base/csv';
import { refuse } from '../../../base/refusal';
import { runThrough } from '../../../base/slices';
import { op } from '../../write/operation';
import { isRecord, takeFromType } from '../../write/own-values';
import { ModelWriter } from '../../write/writer';
import type { IfcEditor } from '../../model/editor';
import { typed, type CellReason } from '../../model/cell-values';
import { factReader, READ_ONLY, type Fact, type FactPlace, type Facts, type FactValue } from './facts';
import { cellOf, cellText, READ_ONLY_KIND, SheetError, type PropsTable } from './table';

/// Why a cell was not taken. "propsheet.why." and the reason is its text.
export type SkipReason = CellReason | 'noelement' | 'readonly' | 'column' | 'twice';

export interface PlannedChange {
  guid: string;
  name: string; // of the element
  column: string;
  old: FactValue;
  value: FactValue;
  note?: 'type' | 'added'; // its type has said it so far, or nothing has
  type: string; // IFC type of the value
  place: FactPlace;
}

export interface SkippedCell {
  guid: string;
  name: string;
  column: string;
  value: string;
  reason: SkipReason;
}

export interface ChangePlan {
  changes: PlannedChange[];
  same: number; // cells that hold their value already
  skipped: SkippedCell[];
}

export const planChanges = (editor: IfcEditor, table: PropsTable): ChangePlan => runThrough(planSteps(editor, table));

export function* planSteps(editor: IfcEditor, table: PropsTable): Generator<void, ChangePlan> {
  const { head, guidCol, rows, delimiter } = table;
  const { mid } = editor;
  if (guidCol < 0 || mid === null) throw new SheetError('noguid');
  const w = new ModelWriter(editor.W, editor.api, mid);
  const read = factReader(w);
  const plan: ChangePlan = { changes: [], same: 0, skipped: [] };
  const planned = new Map<string, FactValue>(); // by element and column

  const elements: { guid: string; row: Cell[]; facts: Facts[] }[] = [];
  for (const row of rows) {
    const guid = cellText(row[guidCol]).trim();
    const ids = guid ? w.index.withGuid(guid).filter((id) => w.read.is(id, 'IFCPRODUCT')) : [];
    elements.push({ guid, row, facts: ids.map(read) });
    yield;
  }
  const types = columnTypes(table, elements.flatMap(({ facts }) => facts));
  for (const { guid, row, facts } of elements) {
    yield;
    if (!guid) continue; // a row of a model that isn't this one, or no row at all
    const [own] = facts;
    const name = cellText(own?.get('Name')?.value ?? '');
    if (!own) {
      plan.skipped.push({ guid, name: '', column: '', value: '', reason: 'noelement' });
      continue;
    }
    for (const [at, column] of head.entries()) {
      if (at === guidCol || !column) continue;
      const text = cellText(row[at]);
      const skip = (reason: SkipReason) => void plan.skipped.push({ guid, name, column, value: text, reason });
      const fixed = table.kinds[at] === READ_ONLY_KIND || READ_ONLY.some((title) => title === column);
      if (facts.some((each) => isSame(row[at], each.get(column), delimiter))) {
        if (!fixed) plan.same++;
        continue;
      }
      const fact = own.get(column);
      if (facts.length > 1) skip('twice');
      else if (fixed || (fact ? !fact.type : isRecord(column))) skip('readonly');
      else {
        const place = fact?.place ?? placeOf(column);
        const type = fact?.type ?? types[at];
        const { value, reason } = typed(type, text, delimiter);
        const key = `${guid}\n${column}`;
        if (!place) skip('column');
        else if (reason) skip(reason);
        else if (planned.has(key)) {
          if (planned.get(key) !== value) skip('twice');
        } else {
          planned.set(key, value);
          const note = !fact ? 'added' : fact.fromType ? 'type' : undefined;
          plan.changes.push({ guid, name, column, old: fact?.value ?? null, value, ...(note && { note }), type, place });
        }
      }
    }
  }
  return plan;
}

/// Whether a cell says what the model says.
function isSame(cell: Cell, fact: Fact | undefined, delimiter: string): boolean {
  const text = plainText(cellText(cell));
  const held = cellOf(fact?.value ?? null);
  if (text === plainText(cellText(held))) return true;
  if (typeof held !== 'number' && typeof held !== 'boolean') return false;
  const { value } = typed(fact?.type ?? (typeof held === 'number' ? 'IFCREAL' : 'IFCBOOLEAN'), text, delimiter);
  return value !== undefined && cellOf(value) === held;
}

/// Spreadsheets write line breaks in their own way.
const plainText = (text: string) => text.replace(/\r\n?/g, '\n');

/// The set and the property behind a title that no element has yet.
function placeOf(column: string): FactPlace | null {
  const [, set, property] = /^([^.]+)\.(.+)$/.exec(column) ?? [];
  return set && property && !/^qto_/i.test(set) ? { set, property } : null;
}

/// The IFC type that a new value of each column gets: that of the other elements, else what its kind says.
function columnTypes({ head, kinds, rows }: PropsTable, facts: readonly Facts[]): string[] {
  return head.map((column, at) => {
    const known = facts.find((each) => each.get(column)?.type)?.get(column)?.type;
    if (known) return known;
    const kind = (kinds[at] ?? '').replace(/ \(.*/, '');
    if (kind === 'yes/no') return 'IFCBOOLEAN';
    if (kind === 'number') return 'IFCREAL';
    return rows.some((row) => cellText(row[at]).length > 255) ? 'IFCTEXT' : 'IFCLABEL';
  });
}

export interface Applied {
  values: number;
  elements: number;
  ids: number[];
  guids: string[];
}

/// Writes the planned changes as one step.
export function applyChanges(editor: IfcEditor, { changes }: Pick<ChangePlan, 'changes'>, { label = 'Properties from spreadsheet', verb = '' } = {}): Applied {
  if (!changes.length) return { values: 0, elements: 0, ids: [], guids: [] };
  const { ids } = editor.modelChange(writeOp(structuredClone(changes)), { label, verb });
  return { values: changes.length, elements: ids.length, ids, guids: [...new Set(changes.map(({ guid }) => guid))] };
}

const writeOp = (changes: readonly PlannedChange[]) =>
  op((w) => {
    const ids = new Set<number>();
    for (const { guid, place, type, value } of changes) {
      const id = w.productByGuid(guid) ?? refuse('propsheet.err.gone', { guid });
      ids.add(id);
      if ('attribute' in place) w.write({ ...w.touch(id), [place.attribute]: value === null || value === '' ? null : w.T(type, value) });
      else {
        takeFromType(w, id, place);
        w.upsertPset(id, place.set, [[place.property, type, value]]);
      }
    }
    return { id: [...ids][0], ids: [...ids] };
  });
