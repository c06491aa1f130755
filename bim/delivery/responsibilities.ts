/// Who does what in the project: tasks under headings, and for each party whether it is responsible, accountable,
/// consulted or informed.

import { csvText, readCsvCell, separatorOf } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { isRecord, type Kept, newId, oneLine, readDocument, sameText, writeDocument } from './document';

/**
 * Stores a responsibility matrix as one document in the project, and trades it with CSV files.
 * Whatever is read or saved passes through one cleaning function, so the rest can rely on unique
 * ids and on letters that belong to known parties. Saving adds limits on size before it makes an
 * operation. The CSV import works on a copy and gives back a new table with a count of changes and
 * a list of errors; it writes nothing itself.
 */
const KEPT: Kept = { set: 'Orvane_Responsibilities', property: 'Table', format: 'orvane-responsibilities 1' };
/**
 * The one list of accepted letters: the type and the check in letterOf both come from it.
 */
export const LETTERS = ['R', 'A', 'C', 'I'] as const;
export type Letter = (typeof LETTERS)[number];
/**
 * The numbers of parties and tasks are checked on saving, the length of names while cleaning, and
 * the CSV size in characters before parsing.
 */
export const LIMITS = { parties: 40, tasks: 500, name: 200, csv: 2_000_000 };

export interface Party {
  id: string;
  name: string;
  role: string;
}

export interface Duty {
  id: string;
  name: string;
  note: string;
  /**
   * A party without a part in the task has no key here, rather than an empty letter.
   */
  cells: Record<string, Letter>; // by party
}

export interface DutyGroup {
  id: string;
  name: string;
  tasks: Duty[];
}

export interface Responsibilities {
  parties: Party[];
  groups: DutyGroup[];
}

const list = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
/**
 * Forgives case and blanks around it, so " r " gives R. Empty or unknown text gives undefined,
 * which callers take as no letter.
 */
const letterOf = (value: unknown): Letter | undefined => LETTERS.find((each) => each === String(value ?? '').trim().toUpperCase());

export function cleanResponsibilities(raw: unknown): Responsibilities {
  const given = isRecord(raw) ? raw : {};
  const parties: Party[] = [];
  for (const { id, name, role } of list(given.parties)) {
    const party = { id: oneLine(id, 40), name: oneLine(name, LIMITS.name), role: oneLine(role, LIMITS.name) };
    // The first of two parties with the same id or the same name stays. Names must be unique
    // because the CSV finds parties by name.
    if (party.id && party.name && !parties.some((each) => each.id === party.id || sameText(each.name, party.name))) parties.push(party);
  }
  // Headings and tasks share this set, so no id occurs twice anywhere in the table. Asking once()
  // also claims the id, hence it may be asked one time for each item.
  const seen = new Set<string>();
  const once = (id: string) => id !== '' && !seen.has(id) && !!seen.add(id);
  const groups = list(given.groups).flatMap((group): DutyGroup[] => {
    const [id, name] = [oneLine(group.id, 40), oneLine(group.name, LIMITS.name)];
    // A heading with an empty or repeated id goes with all its tasks, while one without a name
    // stays.
    if (!once(id)) return [];
    const tasks = list(group.tasks).flatMap((task): Duty[] => {
      // Letters of parties that did not pass the cleaning above are dropped, which is why parties
      // have to be cleaned first.
      const cells = isRecord(task.cells) ? Object.entries(task.cells).flatMap(([party, letter]) => (parties.some((each) => each.id === party) && letterOf(letter) ? [[party, letterOf(letter)!] as const] : [])) : [];
      // The id is claimed before the name is looked at, so a nameless task is dropped and still
      // blocks a later one with its id.
      return once(oneLine(task.id, 40)) && oneLine(task.name) ? [{ id: oneLine(task.id, 40), name: oneLine(task.name, LIMITS.name), note: oneLine(task.note, 500), cells: Object.fromEntries(cells) }] : [];
    });
    return [{ id, name, tasks }];
  });
  return { parties, groups };
}

export const readResponsibilities = (w: ModelWriter): Responsibilities => cleanResponsibilities(readDocument(w, KEPT));

/// Inside a run.
export const writeResponsibilities = (w: ModelWriter, table: Responsibilities): number => writeDocument(w, KEPT, { format: 'orvane-responsibilities', version: 1, ...table });

const dutiesOf = ({ groups }: Responsibilities) => groups.flatMap(({ tasks }) => tasks);

export function saveResponsibilities(raw: unknown) {
  const table = cleanResponsibilities(raw);
  // Counted after cleaning, so duplicates that were dropped don't use up the limit: 40 parties
  // pass and 41 are refused.
  if (table.parties.length > LIMITS.parties) refuse('resp.err.toomanyparties', { n: LIMITS.parties });
  if (dutiesOf(table).length > LIMITS.tasks) refuse('resp.err.toomanytasks', { n: LIMITS.tasks });
  return op((w) => {
    const id = writeResponsibilities(w, table);
    return { id, ids: [id] };
  });
}

/// Tasks that nobody does, or that several answer for.
export const dutyIssues = (table: Responsibilities): { task: string; kinds: ('noR' | 'manyA')[] }[] =>
  dutiesOf(table).flatMap(({ id, cells }) => {
    const letters = Object.values(cells);
    // One task can have both kinds: with the letters A, A and C it has no R and more than one A.
    const kinds = [...(letters.includes('R') ? [] : ['noR' as const]), ...(letters.filter((letter) => letter === 'A').length > 1 ? ['manyA' as const] : [])];
    return kinds.length ? [{ task: id, kinds }] : [];
  });

/// How many tasks each heading of the starter table has.
const STARTER = [4, 5, 4, 4];
/**
 * Task ids step by 6 for each heading, so the first has t1 to t4 and the second t7 to t11. A
 * heading in STARTER may have at most 6 tasks before ids collide.
 */
export const starterTable = (t: (key: string) => string, parties: readonly Party[] = []): Responsibilities => ({
  parties: [...parties],
  groups: STARTER.map((n, at) => ({ id: `g${at + 1}`, name: t(`resp.starter.${at + 1}`), tasks: Array.from({ length: n }, (_, i) => ({ id: `t${at * 6 + i + 1}`, name: t(`resp.starter.${at + 1}.${i + 1}`), note: '', cells: {} })) })),
});

const HEAD = ['Heading', 'Task', 'Note'];

/**
 * One line for each task, with its heading repeated, and one column for each party after the first
 * three. Headings without tasks and the roles of parties don't appear in the file.
 */
export const responsibilitiesCsv = ({ parties, groups }: Responsibilities, head: readonly string[] = HEAD): string =>
  csvText([[...head, ...parties.map(({ name }) => name)], ...groups.flatMap(({ name, tasks }) => tasks.map((task) => [name, task.name, task.note, ...parties.map(({ id }) => task.cells[id])]))]);

/// The table with what a file says: its tasks are found by heading and name, new ones and new parties are added.
export function readResponsibilitiesCsv(text: string, before: Responsibilities): { table: Responsibilities; changed: number; errors: { key: string; fill?: Record<string, unknown> }[] } {
  // The caller's table stays untouched, so it can be given back as it was when the file can't be
  // used at all.
  const table = structuredClone(before);
  const failed = (key: string) => ({ table: before, changed: 0, errors: [{ key }] });
  if (text.length > LIMITS.csv) return failed('resp.err.csvbig');
  const [head, ...records] = csvRecords(text, separatorOf(text));
  // Heading, task and note must be there; their titles are not compared, so a translated head
  // works as well.
  if (!head || head.cells.length < 3) return failed('resp.err.csvhead');
  const errors: { key: string; fill?: Record<string, unknown> }[] = [];
  let changed = 0;
  const parties = head.cells.slice(3).map((cell) => {
    const name = oneLine(readCsvCell(cell), LIMITS.name);
    // A column without a name keeps its place as null. Leaving it out would shift the letters of
    // the columns after it to the wrong party.
    if (!name) return null;
    let party = table.parties.find((each) => sameText(each.name, name));
    if (!party) {
      table.parties.push((party = { id: newId(table.parties, 'p'), name, role: '' }));
      changed++;
    }
    return party;
  });
  for (const { cells, line } of records) {
    // A missing note becomes empty text and replaces the stored one, so a row that stops after the
    // task name clears the note.
    const [heading, name, note = '', ...letters] = cells.map((cell) => readCsvCell(cell).trim());
    if (!name) {
      // A bad row is reported with its line, and the import goes on with the next one.
      errors.push({ key: 'resp.err.csvtask', fill: { line } });
      continue;
    }
    let group = table.groups.find((each) => sameText(each.name, heading));
    // Not counted as a change by itself, as a new heading comes with a new task that is counted
    // below.
    if (!group) table.groups.push((group = { id: newId(table.groups, 'g'), name: oneLine(heading), tasks: [] }));
    let task = group.tasks.find((each) => sameText(each.name, name));
    if (!task) {
      // The new id is chosen against the tasks of all headings, because ids have to be unique
      // across the whole table.
      group.tasks.push((task = { id: newId(dutiesOf(table), 't'), name: oneLine(name), note: '', cells: {} }));
      changed++;
    }
    if (task.note !== oneLine(note, 500)) {
      task.note = oneLine(note, 500);
      changed++;
    }
    parties.forEach((party, at) => {
      const letter = letterOf(letters[at]);
      // An unknown letter leaves the cell as it was, whereas an empty one goes on to the next
      // branch and removes the stored letter.
      if (letters[at] && !letter) errors.push({ key: 'resp.err.csvletter', fill: { line, value: letters[at].slice(0, 20) } });
      else if (party && task.cells[party.id] !== letter) {
        if (letter) task.cells[party.id] = letter;
        else delete task.cells[party.id];
        changed++;
      }
    });
  }
  return { table, changed, errors };
}
