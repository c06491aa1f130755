/// Construction tasks as tables hold them: one line for each link of a task to the elements that it builds.

import { csvText, readCsvCell } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { type Day, dayText, mondayOf, parseDay, today } from './days';

export type LinkType = 'FS' | 'SS' | 'FF' | 'SF';

export interface Predecessor {
  uid: string;
  type: LinkType;
  lag: number; // days, negative for a lead
}

export interface Need {
  name: string; // of a resource
  n: number;
}

/// A field of elements and its value: the task builds all that have it.
export interface TaskLink {
  field: string;
  value: string;
  line?: number; // of the text it was read from
}

export interface Task {
  uid: string;
  name: string;
  start: Day;
  finish: Day;
  stage: string;
  package: string;
  preds: Predecessor[];
  needs: Need[];
  rows: TaskLink[];
}

export type TaskProblem = 'head' | 'name' | 'start' | 'finish' | 'order' | 'preds' | 'needs' | 'many' | 'nofield' | 'nomatch';
export interface TaskError {
  line: number;
  message: TaskProblem;
  value?: string;
  task?: string;
  field?: string;
}

export const MAX_ROWS = 50_000;

export const newTask = (given: Partial<Task> & Pick<Task, 'name' | 'start' | 'finish'>): Task => ({ uid: '', stage: '', package: '', preds: [], needs: [], rows: [], ...given });

// Cells

/// "12", "12SS-2d" or "12+3d": without a kind, a number behind a sign is a lag only with its "d".
const PRED = /^([^\s:|;]+?)(?:\s*(FS|SS|FF|SF)\s*([+-]\s*\d{1,5})?\s*d?|\s*([+-]\s*\d{1,5})\s*d)?$/i;

/// "12FS+3d|14SS" as predecessors; what isn't one is given back.
export function parsePreds(text: string): { preds: Predecessor[]; bad: string[] } {
  const preds: Predecessor[] = [];
  const bad: string[] = [];
  for (const part of partsOf(text)) {
    const found = PRED.exec(part);
    if (!found) bad.push(part);
    else preds.push({ uid: found[1], type: (found[2]?.toUpperCase() as LinkType | undefined) ?? 'FS', lag: Number((found[3] ?? found[4] ?? '0').replace(/\s/g, '')) });
  }
  return { preds, bad };
}

export const predsText = (preds: readonly Predecessor[]): string => preds.map(({ uid, type, lag }) => `${uid}${type}${lag ? `${lag < 0 ? '-' : '+'}${Math.abs(lag)}d` : ''}`).join('|');

const partsOf = (text: string) => text.split(/[;|]/).map((part) => part.trim()).filter(Boolean);
const MOST_NEEDED = 1_000_000;
export const sameName = (name: string): string => name.trim().toLowerCase().replace(/\s+/g, ' ');

/// "Crane:1|Mason:4" as needs; a name alone needs one.
export function parseNeeds(text: string): { needs: Need[]; bad: string[] } {
  const needs: Need[] = [];
  const bad: string[] = [];
  for (const part of partsOf(text)) {
    const found = /^([^:]+?)\s*(?::\s*(\d+))?$/.exec(part);
    const n = Number(found?.[2] ?? 1);
    if (!found || n < 1 || n > MOST_NEEDED) {
      bad.push(part);
      continue;
    }
    const name = found[1].slice(0, 80);
    const known = needs.find((need) => sameName(need.name) === sameName(name));
    if (known) known.n += n;
    else needs.push({ name, n });
  }
  return { needs, bad };
}

export const needsText = (needs: readonly Need[]): string => needs.map(({ name, n }) => `${name}:${n}`).join('|');

// Tables

const COLUMNS: Record<string, readonly string[]> = {
  uid: ['uid', 'id'],
  name: ['task', 'name', 'task name'],
  start: ['start'],
  finish: ['finish', 'end'],
  stage: ['stage'],
  package: ['package', 'work package'],
  preds: ['predecessors', 'predecessor'],
  needs: ['resources'],
  field: ['field'],
  value: ['value'],
};

/// The tasks of a table with at least the columns Task, Start and Finish. Lines of one UID are one task; without a UID
/// those are that agree in name and days.
export function readTasks(text: string): { tasks: Task[]; errors: TaskError[] } {
  const [first = ''] = text.slice(0, 65_536).split(/[\r\n]/, 1);
  const count = (mark: string) => first.split(mark).length;
  const [head, ...records] = csvRecords(text, count(';') > count(',') ? ';' : ',', MAX_ROWS + 1);
  const titles = head?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
  const place = Object.fromEntries(Object.entries(COLUMNS).map(([name, words]) => [name, titles.findIndex((title) => words.includes(title))]));
  if (!head || place.name < 0 || place.start < 0 || place.finish < 0) return { tasks: [], errors: [{ line: 1, message: 'head' }] };
  const tasks = new Map<string, Task>();
  const errors: TaskError[] = records.length >= MAX_ROWS ? [{ line: records[MAX_ROWS - 1].line, message: 'many' }] : [];
  for (const { cells, line } of records) {
    const cell = (name: string) => readCsvCell(cells[place[name]] ?? '').trim();
    const [uid, name, days] = [cell('uid'), cell('name'), [cell('start'), cell('finish')]];
    const [start, finish] = days.map(parseDay);
    const problem: TaskProblem | null = !name ? 'name' : start === undefined ? 'start' : finish === undefined ? 'finish' : finish < start ? 'order' : null;
    if (problem || start === undefined || finish === undefined) {
      errors.push({ line, message: problem ?? 'start', value: problem === 'finish' ? days[1] : days[0], task: name });
      continue;
    }
    const key = uid ? `u ${uid}` : `n ${name} ${start} ${finish}`;
    let task = tasks.get(key);
    if (!task) {
      const { preds, bad } = parsePreds(cell('preds'));
      const { needs, bad: unneeded } = parseNeeds(cell('needs'));
      if (bad.length) errors.push({ line, message: 'preds', value: bad.join(', '), task: name });
      if (unneeded.length) errors.push({ line, message: 'needs', value: unneeded.join(', '), task: name });
      tasks.set(key, (task = { uid, name, start, finish, stage: cell('stage'), package: cell('package'), preds, needs, rows: [] }));
    }
    const [field, value] = [cell('field'), cell('value')];
    if (field && value) task.rows.push({ field, value, line });
  }
  return { tasks: [...tasks.values()], errors };
}

/// The tasks with their links, to be read back by `readTasks`. Tasks without a UID get one, so that they stay apart.
export function writeTasks(given: readonly Task[]): string {
  const taken = new Set(given.map(({ uid }) => uid));
  let next = 1;
  const tasks = given.map((task) => {
    if (task.uid) return task;
    while (taken.has(String(next))) next++;
    taken.add(String(next));
    return { ...task, uid: String(next) };
  });
  const needing = tasks.some(({ needs }) => needs.length);
  const head = ['UID', 'Task', 'Start', 'Finish', 'Stage', 'Package', 'Predecessors', ...(needing ? ['Resources'] : []), 'Field', 'Value'];
  const lines = tasks.flatMap((task) =>
    (task.rows.length ? task.rows : [{ field: '', value: '' }]).map(({ field, value }, at) => [
      task.uid, task.name, dayText(task.start), dayText(task.finish), task.stage, task.package,
      at ? '' : predsText(task.preds), ...(needing ? [at ? '' : needsText(task.needs)] : []), field, value,
    ]),
  );
  return csvText([head, ...lines]);
}

/// One working week for each storey, one after another, as a beginning.
export function storeyTasks(storeys: readonly string[], first: Day = mondayOf(today()) + 7): Task[] {
  return storeys.filter(Boolean).map((name, at) => newTask({ name, start: first + at * 7, finish: first + at * 7 + 4, rows: [{ field: 'Storey', value: name }] }));
}

export const templateCsv = (storeys: readonly string[], first?: Day): string =>
  csvText([['Task', 'Start', 'Finish', 'Field', 'Value'], ...storeyTasks(storeys, first).map(({ name, start, finish, rows: [{ field, value }] }) => [name, dayText(start), dayText(finish), field, value])]);
