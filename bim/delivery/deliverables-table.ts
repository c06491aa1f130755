/// The list of deliverables back from a spreadsheet, in which it was filled in.

import { readCsvCell, separatorOf } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { parseDay } from '../planning/days';
import { addDeliverable, type Deliverable, type Deliverables, KINDS, STATUSES } from './deliverables';
import { newId, oneLine, sameText } from './document';
import type { Party } from './responsibilities';

/**
 * Outcome of one reading: the new list and parties, how many rows were added or changed, and the
 * cells that could not be read. An unreadable cell doesn't stop its row; the other cells still
 * count.
 */
export interface ReadList {
  data: Deliverables;
  parties: Party[];
  added: number;
  changed: number;
  errors: { key: string; fill?: Record<string, unknown> }[];
}

/// Rows are known by their id, others by their title. What the table doesn't hold stays as it is; parties and stages
/// that it names are added.
export function readDeliverablesCsv(text: string, before: Deliverables, known: readonly Party[]): ReadList {
  const [head, ...records] = csvRecords(text, separatorOf(text));
  const columns = (head?.cells ?? []).map((cell) => readCsvCell(cell).trim().toLowerCase());
  if (!columns.includes('title')) return { data: before, parties: [...known], added: 0, changed: 0, errors: [{ key: 'dlv.err.csvhead' }] };
  // Both are copied because the loop below pushes stages and parties and assigns to rows in place;
  // without the copies the caller's own list would change before anything is saved.
  const found: ReadList = { data: structuredClone(before), parties: structuredClone([...known]), added: 0, changed: 0, errors: [] };
  const idOf = (list: { id: string; name: string }[], prefix: string, name: string, make: (id: string) => void): string => {
    const there = list.find((each) => sameText(each.name, name));
    if (there) return there.id;
    // The ids that rows already use are handed over too: a row may still name a party that has
    // left the list, and a new party under that id would take the row over.
    const id = newId(list, prefix, before.deliverables.flatMap(({ party, stage }) => [party, stage]));
    make(id);
    return id;
  };
  for (const { cells, line } of records) {
    // Undefined means that the table has no such column, so the field stays as it was; an empty
    // text means that the cell was emptied, which clears party, stage, due or note.
    const cell = (name: string) => (columns.includes(name) ? oneLine(readCsvCell(cells[columns.indexOf(name)] ?? ''), 500) : undefined);
    const title = cell('title');
    if (!title) continue;
    const changes: Partial<Deliverable> = { title: title.slice(0, 200) };
    const [party, stage, due, status, kind, note] = [cell('party'), cell('stage'), cell('due'), cell('status'), cell('kind'), cell('note')];
    if (party !== undefined) changes.party = party && idOf(found.parties, 'p', party, (id) => found.parties.push({ id, name: party, role: '' }));
    if (stage !== undefined) changes.stage = stage && idOf(found.data.stages, 's', stage, (id) => found.data.stages.push({ id, name: stage }));
    if (note !== undefined) changes.note = note;
    const wrong = (value: string) => void found.errors.push({ key: 'dlv.err.csvcell', fill: { line, value: value.slice(0, 40) } });
    if (due !== undefined) {
      const day = dayOf(due);
      if (day === null) wrong(due);
      else changes.due = day;
    }
    // An empty status cell changes nothing. An unknown word is noted as an error and left
    // undefined, which is dropped below.
    if (status) changes.status = STATUSES.find((each) => sameText(each, status)) ?? (wrong(status), undefined);
    const word = kind && KINDS.find((each) => sameText(each, kind));
    if (kind && !word) wrong(kind);
    const id = cell('id');
    // A row whose id isn't found is not looked up by its title but added, under a new id. Rows
    // added earlier in the same table are found here as well.
    const own = found.data.deliverables.find((each) => id && each.id === id) ?? found.data.deliverables.find((each) => !id && sameText(each.title, title));
    // Undefined values must go, or they would overwrite the defaults of a new row and the fields
    // of an existing one.
    const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined)) as Partial<Deliverable>;
    if (!own) {
      // a sheet or schedule is one by what it refers to, which a table can't say
      found.data = addDeliverable(found.data, { ...given, title, kind: word && word !== 'sheet' && word !== 'schedule' ? word : 'other' });
      found.added++;
    } else if (Object.entries(given).some(([name, value]) => own[name as keyof Deliverable] !== value)) {
      Object.assign(own, given);
      found.changed++;
    }
  }
  return found;
}

/// Spreadsheets may write a date as 22.09.2026. Slashes mean different days in different places.
function dayOf(text: string): string | null {
  // 22.9.2026 becomes 2026-09-22; other text goes to parseDay as it stands.
  const [, day, month, year] = /^(\d{1,2})\.(\d{1,2})\.(\d{4})$/.exec(text) ?? [];
  const iso = year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : text;
  // Empty text passes, so that an emptied cell clears the date; null means that the text is no
  // day.
  return !iso || parseDay(iso) !== undefined ? iso : null;
}
