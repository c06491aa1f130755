/// Sets of text that sheets place: notes, and calculations whose results are worked out when the sheet is drawn.

import { refuse } from '../../../base/refusal';
import { op, type OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { byName, freeName, line, listOf, readRows, recordOf, writeRows } from '../../write/rows';
import { SHEETS_PSET, IS_SHEET_ID } from './sheets';

export interface TextSet {
  id: string;
  name: string;
  text: string;
}

/**
 * What sets notes and calculations apart. The functions below take one of these, so a rule changed
 * there holds for both.
 */
interface Kind {
  word: string; // of the ids
  set: string; // property set
  placed: string; // field of the sheets that place it
  most: number;
  err: string; // beginning of its refusals
  answer: 'noteSet' | 'calcSet'; // under which its id is told
}

export const MAX_SETS = 500;
export const MAX_CALC_SETS = 500;
/**
 * Longer text is cut at this length without a refusal.
 */
const LONGEST = 100_000; // characters

const NOTES: Kind = { word: 'notes', set: 'Orvane_NoteSets', placed: 'ownNotes', most: MAX_SETS, err: 'model.err.ns', answer: 'noteSet' };
const CALCS: Kind = { word: 'calc', set: 'Orvane_CalcSets', placed: 'calcBlocks', most: MAX_CALC_SETS, err: 'model.err.cs', answer: 'calcSet' };

const clean = (id: string, { name, text }: { name?: unknown; text?: unknown }): TextSet => ({ id, name: line(name), text: typeof text === 'string' ? text.slice(0, LONGEST) : '' });

/**
 * One to four digits: notes-12 passes, notes-12345 and calc-12 don't.
 */
const isId = ({ word }: Kind, id: string) => new RegExp(`^${word}-\\d{1,4}$`).test(id);

/**
 * Rows under other keys are skipped. Sorting comes before the cut, so beyond the limit the last
 * names are the ones left out.
 */
const read = (w: ModelWriter, kind: Kind): TextSet[] =>
  [...readRows(w, kind.set)].flatMap(([id, row]) => (isId(kind, id) ? [clean(id, row)] : [])).sort(byName).slice(0, kind.most);

const save = (kind: Kind, given: Partial<TextSet>) => {
  const set = clean(given.id ?? '', given);
  return op((w): OpResult & { noteSet?: string; calcSet?: string } => {
    if (!set.name) refuse(`${kind.err}.name`);
    const rows = readRows(w, kind.set);
    // The limit holds back new sets only; a stored one can still be changed when the property set
    // is full.
    if (!rows.has(set.id) && rows.size >= kind.most) refuse(`${kind.err}.many`);
    // A well-formed id is kept even if no row has it yet; an empty or malformed one gives way to a
    // free name.
    const id = isId(kind, set.id) ? set.id : freeName(kind.word, rows.keys());
    return { ...writeRows(w, kind.set, [[id, { name: set.name, text: set.text }]]), [kind.answer]: id };
  });
};

/**
 * Takes the set off the sheets and then out of its own property set, in one operation, so that no
 * sheet keeps a block of a set that is gone.
 */
const remove = (kind: Kind, id: string) =>
  op((w) => {
    if (!read(w, kind).some((set) => set.id === id)) refuse(`${kind.err}.gone`);
    const sheets = [...readRows(w, SHEETS_PSET)].flatMap(([sheet, { [kind.placed]: placed, ...others }]): [string, object][] => {
      const blocks = listOf(placed);
      const left = blocks.filter((block) => recordOf(block).set !== id);
      // Sheets without a block of this set are not written again. When the last block goes, the
      // field is left out instead of kept as an empty list.
      return !IS_SHEET_ID.test(sheet) || left.length === blocks.length ? [] : [[sheet, { ...others, ...(left.length && { [kind.placed]: left }) }]];
    });
    writeRows(w, SHEETS_PSET, sheets);
    return writeRows(w, kind.set, [[id, null]]);
  });

export const readNoteSets = (w: ModelWriter): TextSet[] => read(w, NOTES);
export const readCalcSets = (w: ModelWriter): TextSet[] => read(w, CALCS);

/// A set without an id is a new one.
export const saveNoteSet = (set: Partial<TextSet>) => save(NOTES, set);
export const saveCalcSet = (set: Partial<TextSet>) => save(CALCS, set);
export const deleteNoteSet = (id: string) => remove(NOTES, id);
export const deleteCalcSet = (id: string) => remove(CALCS, id);
