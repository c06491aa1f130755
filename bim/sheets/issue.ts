/// Issuing sheets: what each one shows of the model, whether that changed since it last went out, and the step that
/// records it. A sheet is known by a fingerprint of its own definition and of the elements that it shows.

import { Refusal, refuse } from '../../base/refusal';
import { readLevels } from '../model/levels';
import { readViewRecords, copyRoot, type ViewCopy } from '../views/records/copies';
import type { Callout } from '../views/records/callouts';
import { readSheets, SHEETS_PSET, type Sheet } from '../views/records/sheets';
import { op } from '../write/operation';
import { readRows, recordOf, rowTexts, writeRows } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import {
  addIssue, cleanHistory, comparePrints, fingerprint, FORMAT, isFull, ISSUES_PSET, LIMITS, packPrints, planIssue, readHistory, unpackPrints, VERSION,
  type Issue, type IssueHistory, type IssuePlan, type Print, type PrintChanges, type Prints, type SheetScope,
} from './history';

/// Which elements the rows of a schedule come from. Rooms are found from the walls round them.
const WALLS = ['IfcWall', 'IfcWallStandardCase', 'IfcWallElementedCase'];
export const SCHEDULE_CLASSES: Readonly<Record<string, readonly string[]>> = {
  doors: ['IfcDoor', 'IfcDoorStandardCase'],
  windows: ['IfcWindow', 'IfcWindowStandardCase'],
  walls: WALLS,
  rooms: ['IfcSpace', ...WALLS],
};

export interface ScopeViews {
  levels: readonly { guid: string }[];
  callouts: readonly Callout[];
  copies?: readonly ViewCopy[];
}

export function sheetScope({ views }: Pick<Sheet, 'views'>, { levels, callouts, copies = [] }: ScopeViews): SheetScope {
  const isLevel = (guid: string) => levels.some((level) => level.guid === guid);
  const storeys = new Set<string>();
  const classes = new Set<string>();
  let all = false;
  for (const { kind, ref } of views) {
    if (kind === 'schedule') {
      const known = SCHEDULE_CLASSES[ref.split(':')[0]];
      for (const name of known ?? []) classes.add(name);
      all ||= !known;
      continue;
    }
    const root = kind === 'callout' ? copyRoot(copies, callouts, ref, { levels: isLevel }) : { kind, ref };
    if (root && (root.kind === 'plan' || root.kind === 'rcp') && isLevel(root.ref)) storeys.add(root.ref);
    else all = true;
  }
  return { all, storeys: [...storeys], classes: [...classes] };
}

export const inScope = ({ all, storeys, classes }: SheetScope, { s, c }: Pick<Print, 's' | 'c'>): boolean => all || storeys.includes(s) || classes.includes(c);

/// A value as text, whatever the order in which its fields were written.
const sorted = (value: unknown): unknown =>
  Array.isArray(value) ? value.map(sorted) : typeof value === 'object' && value !== null ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)).map(([key, each]) => [key, sorted(each)])) : value;
const sheetPrint = (value: unknown, parts: readonly string[] = []): string => fingerprint([JSON.stringify(sorted(value)), ...parts].join('\n'));

export type CurrentSheet = IssuePlan['sheets'][number];

/// All sheets as they are now. What an issue itself writes on a sheet, its revision and date and the letters of its
/// clouds, doesn't count.
export function sheetsNow(w: ModelWriter, prints: Prints | null): CurrentSheet[] {
  const levels = readLevels(w);
  const { callouts, copies } = readViewRecords(w, levels);
  const all = [...(prints ?? [])].sort(([a], [b]) => (a < b ? -1 : 1));
  return readSheets(w).map((sheet) => {
    const { id, cloudShow: _, clouds, fields: { revision: _revision, date: _date, ...fields }, ...rest } = sheet;
    // a list of the sheets changes with them
    const listed = sheet.marks?.some(({ type }) => type === 'sheetlist') && readSheets(w).map(({ number, title }) => [number, title]);
    const def = sheetPrint({ ...rest, fields, ...(listed && { listed }), ...(clouds && { clouds: clouds.map(({ rev: _rev, ...cloud }) => cloud) }) });
    const scope = sheetScope(sheet, { levels, callouts, copies });
    const shown = all.flatMap(([guid, print]) => (inScope(scope, print) ? [`${guid}:${print.p}:${print.g}`] : []));
    return { id, number: sheet.number, title: sheet.title, def, hash: sheetPrint(def, shown), scope };
  });
}

export type IssueSpec = Partial<Pick<Issue, 'id' | 'code' | 'purpose' | 'name' | 'date' | 'by' | 'note' | 'stage' | 'snapshot'>> & { sheetIds?: readonly string[] | null };

/// The issue that would go out now, not written yet.
export function planFor(w: ModelWriter, prints: Prints | null, { sheetIds = null, ...given }: IssueSpec = {}): Issue {
  const sheets = sheetsNow(w, prints).filter(({ id }) => !sheetIds || sheetIds.includes(id));
  if (!sheets.length) throw new Refusal('issued.err.nosheets');
  const count = prints?.size ?? 0;
  return planIssue(readHistory(w), { ...given, app: 'halvyn', sheets, elements: count <= LIMITS.elements ? count : 0 });
}

// Writing

const printsRow = (issue: string) => `Prints_${issue}`;

export interface KeptPrints {
  dropPrints?: readonly string[]; // ids of issues
  keepPrints?: Readonly<Record<string, string>>; // packed, by the issue's id
}

/// Inside a run.
export function writeHistory(w: ModelWriter, given: IssueHistory, { dropPrints = [], keepPrints = {} }: KeptPrints = {}) {
  const history = cleanHistory(given);
  const has = new Set(history.issues.map(({ id }) => id));
  const dropped = dropPrints.filter((id) => !has.has(id)).map((id) => [printsRow(id), null] as const);
  const kept = Object.entries(keepPrints).filter(([id]) => has.has(id)).map(([id, text]) => [printsRow(id), text] as const);
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) return refuse('views.err.noproject');
  w.upsertPset(project, ISSUES_PSET, [['Format', 'IFCLABEL', `${FORMAT} ${VERSION}`]]);
  return writeRows(w, ISSUES_PSET, [['History', history], ...dropped, ...kept]);
}

/// Writes the whole history, with prints that come along or go.
export const setHistoryOp = (history: IssueHistory, prints?: KeptPrints) => op((w) => writeHistory(w, history, prints));

/// What else takes a new issue, in the same step: lists of deliverables plug themselves in here.
export const alongWithIssue: ((w: ModelWriter, issue: Issue) => void)[] = [];

/// Records a planned issue with what the model was like. Sheets that go out first or revised get their revision and
/// date in the same step, and their new clouds its letter: written later, that would count as a change of the sheet.
export const recordIssueOp = (issue: Issue, prints: Prints | null) =>
  op((w) => {
    const history = readHistory(w);
    if (isFull(history)) refuse('issued.err.full', { n: LIMITS.issues });
    const added = addIssue(history, issue);
    if (added === history) refuse('issued.err.same');
    const rows = readRows(w, SHEETS_PSET);
    const clouds = new Map(readSheets(w).map((sheet) => [sheet.id, sheet.clouds]));
    const stamped = issue.sheets.flatMap(({ id, state, rev }): [string, object][] => {
      const row = rows.get(id);
      if (!row || state === 'unchanged') return [];
      const fields = { ...recordOf(row.fields), revision: rev, ...(issue.date && { date: issue.date }) };
      return [[id, { ...row, fields, ...(clouds.get(id) && { clouds: clouds.get(id)!.map((cloud) => ({ ...cloud, rev: cloud.rev || rev })) }) }]];
    });
    writeRows(w, SHEETS_PSET, stamped);
    const written = writeHistory(w, added, { keepPrints: issue.elements && prints ? { [issue.id]: packPrints(prints) } : {} });
    for (const take of alongWithIssue) take(w, issue);
    return written;
  });

// Looking back

/// The prints that an issue kept, packed; empty when it kept none.
export const keptPrints = (w: ModelWriter, issue: string): string => rowTexts(w, ISSUES_PSET).get(printsRow(issue)) ?? '';

export interface ChangesSince {
  counts: { changed: number; added: number; removed: number; same: number };
  elements: PrintChanges;
}

/// What happened to the model since an issue, or null when the issue kept nothing to compare with.
export function changesFor(w: ModelWriter, issue: string, now: Prints): ChangesSince | null {
  const then = unpackPrints(keptPrints(w, issue));
  if (!then.size) return null;
  const elements = comparePrints(then, now);
  const { added, removed, changed, same } = elements;
  return { counts: { changed: changed.length, added: added.length, removed: removed.length, same }, elements };
}

/// A merge of another project's history into this one's. Prints come along only for issues whose own the project lacks.
export function printsToKeep(w: ModelWriter, given: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(given).filter(([id, text]) => unpackPrints(text).size && !unpackPrints(keptPrints(w, id)).size));
}
