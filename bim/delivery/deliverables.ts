/// What the project owes and when: sheets, schedules and other documents, who delivers them, in which stage, by which day,
/// and the issue that carried them.

import { csvText } from '../../base/csv';
import { refuse } from '../../base/refusal';
import { dayText, parseDay, today } from '../planning/days';
import type { Schedule } from '../plan/schedules/schedules';
import type { Issue } from '../sheets/history';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { isRecord, type Kept, newId, oneLine, readDocument, writeDocument } from './document';
import { cleanResponsibilities, type Party, readResponsibilities, writeResponsibilities } from './responsibilities';

/**
 * The list is read and written under this one key, and issueInto looks here to tell whether the
 * project has a list at all.
 */
const KEPT: Kept = { set: 'Orvane_Deliverables', property: 'Data', format: 'orvane-deliverables 1' };
/**
 * The order is also that of the rows in matrixTable. These words are stored in the model and
 * written to the CSV as they are, so a kind that is renamed here would be read from older files as
 * "other".
 */
export const KINDS = ['sheet', 'schedule', 'model', 'report', 'other'] as const;
export const STATUSES = ['not started', 'in progress', 'issued', 'accepted'] as const;
export type Status = (typeof STATUSES)[number];
export const MARK: Record<Status, string> = { 'not started': '○', 'in progress': '◐', issued: '●', accepted: '✓' };
/**
 * More rows or stages than this are refused on saving, while names that are too long are cut.
 */
export const LIMITS = { rows: 1000, stages: 20, name: 200 };
export const STARTER_STAGES = ['concept', 'design', 'tender', 'construction'] as const;

export interface Deliverable {
  id: string;
  title: string;
  kind: (typeof KINDS)[number];
  /**
   * The id of the sheet or schedule, which liveOf looks up to show its present title; empty for
   * rows that were typed in.
   */
  ref: string; // of a sheet or schedule
  /**
   * The id of a party. It isn't checked against the parties when the list is cleaned, so it may
   * point to one that is gone; the tables then show no name.
   */
  party: string;
  stage: string;
  due: string; // "2026-09-22"
  status: Status;
  /**
   * The name and date are copied from the issue, so the row can show them without looking the
   * issue up.
   */
  issue: { id: string; name: string; date: string } | null;
  note: string;
}

export interface Stage {
  id: string;
  name: string;
  date?: string;
}

export interface Deliverables {
  deliverables: Deliverable[];
  stages: Stage[];
}

const list = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
/**
 * Anything that parseDay can't read becomes empty text, which stands for no date.
 */
const day = (value: unknown): string => (parseDay(value) === undefined ? '' : String(value).trim());

/**
 * Runs on reading and again before saving, so both sides keep the same rules: ids and titles are
 * not empty, ids occur once with the first one winning, and unknown kinds and statuses fall back
 * to "other" and "not started". Stages come first because the rows are checked against them.
 */
export function cleanDeliverables(raw: unknown): Deliverables {
  const given = isRecord(raw) ? raw : {};
  const stages: Stage[] = [];
  for (const { id, name, date } of list(given.stages)) {
    const stage = { id: oneLine(id, 40), name: oneLine(name, LIMITS.name), ...(day(date) && { date: day(date) }) };
    if (stage.id && stage.name && !stages.some((each) => each.id === stage.id)) stages.push(stage);
  }
  const seen = new Set<string>();
  const deliverables = list(given.deliverables).flatMap((each): Deliverable[] => {
    const [id, title] = [oneLine(each.id, 40), oneLine(each.title, LIMITS.name)];
    if (!id || !title || seen.has(id)) return [];
    seen.add(id);
    const issue = isRecord(each.issue) ? { id: oneLine(each.issue.id, 80), name: oneLine(each.issue.name, LIMITS.name), date: day(each.issue.date) } : null;
    // A stage that isn't in the cleaned list is emptied here, so a row never points to a stage
    // that was dropped above.
    return [{
      id, title, issue, kind: KINDS.find((kind) => kind === each.kind) ?? 'other', ref: oneLine(each.ref, 80), party: oneLine(each.party, 40),
      stage: stages.some((stage) => stage.id === each.stage) ? String(each.stage) : '', due: day(each.due), status: STATUSES.find((status) => status === each.status) ?? 'not started', note: oneLine(each.note, 500),
    }];
  });
  return { deliverables, stages };
}

export const readDeliverables = (w: ModelWriter): Deliverables => cleanDeliverables(readDocument(w, KEPT));

/**
 * The given fields come last and win over the defaults, even when they are undefined, so callers
 * have to leave out what they don't know.
 */
const fresh = (given: Partial<Deliverable> & Pick<Deliverable, 'id' | 'title' | 'kind'>): Deliverable => ({ ref: '', party: '', stage: '', due: '', status: 'not started', issue: null, note: '', ...given });

/// Saves the list; given parties take the place of those of the responsibilities, in the same step.
export function saveDeliverables(raw: Deliverables, parties: readonly Party[] | null = null) {
  // Cleaning comes before the limits, so rows that it drops don't count. Both refusals happen
  // before the operation is made, and nothing is written then.
  const data = cleanDeliverables(raw);
  if (data.deliverables.length > LIMITS.rows) refuse('dlv.err.toomany', { n: LIMITS.rows });
  if (data.stages.length > LIMITS.stages) refuse('dlv.err.toomanystages', { n: LIMITS.stages });
  // The operation runs later; the copy keeps changes that the caller makes to its parties
  // meanwhile out of the file.
  const given = parties && structuredClone(parties);
  return op((w) => {
    // Only the parties are replaced; the rest of the responsibilities is read at this moment and
    // written back with them.
    if (given) writeResponsibilities(w, cleanResponsibilities({ ...readResponsibilities(w), parties: given }));
    const id = writeDocument(w, KEPT, data);
    return { id, ids: [id] };
  });
}

export interface Listed {
  id: string;
  number?: string;
  title: string;
}

/**
 * The new id is set after the given fields and replaces any id among them. The list passed in
 * stays as it was, though the result shares its stages and older rows.
 */
export const addDeliverable = (data: Deliverables, given: Pick<Deliverable, 'title' | 'kind'> & Partial<Deliverable>): Deliverables => ({ ...data, deliverables: [...data.deliverables, fresh({ ...given, id: newId(data.deliverables, 'd') })] });

/// The list with a row for each sheet and schedule that it lacks.
export function addFromModel(data: Deliverables, sheets: readonly Listed[], schedules: readonly Listed[]): { data: Deliverables; added: number } {
  // The kind is part of the key, since a sheet and a schedule might have the same id.
  const listed = new Set(data.deliverables.filter(({ ref }) => ref).map(({ kind, ref }) => `${kind} ${ref}`));
  let next = data;
  const add = (kind: 'sheet' | 'schedule', { id, number = '', title }: Listed) => {
    // At the limit further sheets and schedules are left out without an error; the returned count
    // tells how many went in.
    if (listed.has(`${kind} ${id}`) || next.deliverables.length >= LIMITS.rows) return;
    next = addDeliverable(next, { kind, ref: id, title: oneLine(`${number} ${title}`, LIMITS.name) || id });
  };
  for (const sheet of sheets) add('sheet', sheet);
  for (const schedule of schedules) add('schedule', schedule);
  return { data: next, added: next.deliverables.length - data.deliverables.length };
}

/// What a deliverable is called now, and whether the sheet or schedule behind it is gone.
export function liveOf({ kind, ref, title }: Pick<Deliverable, 'kind' | 'ref' | 'title'>, sheets: readonly Listed[], schedules: readonly Listed[] | null): { label: string; removed: boolean } {
  // Null schedules mean that they aren't known here, which is different from an empty list: the
  // saved title is shown and nothing is called removed. With an empty list each schedule row would
  // count as removed.
  const known = !ref ? null : kind === 'sheet' ? sheets : kind === 'schedule' ? schedules : null;
  if (!known) return { label: title, removed: false };
  const found = known.find(({ id }) => id === ref);
  return { label: (found && `${found.number ?? ''} ${found.title}`.trim()) || title, removed: !found };
}

/// Sheets that went out are issued; what was accepted stays so.
export function applyIssue(data: Deliverables, issue: Pick<Issue, 'id' | 'name' | 'code' | 'date'> & { sheets: readonly { id: string }[] }): { data: Deliverables; changed: number } {
  const out = new Set(issue.sheets.map(({ id }) => id));
  let changed = 0;
  const deliverables = data.deliverables.map((each): Deliverable => {
    // A sheet that was issued before is not skipped: it takes the newer issue and counts as
    // changed.
    if (each.kind !== 'sheet' || !out.has(each.ref) || each.status === 'accepted') return each;
    changed++;
    return { ...each, status: 'issued', issue: { id: String(issue.id), name: oneLine(issue.name || issue.code, LIMITS.name), date: issue.date } };
  });
  return { data: { ...data, deliverables }, changed };
}

/// What an issue of sheets writes along with itself, inside its run.
export function issueInto(w: ModelWriter, issue: Issue): boolean {
  // A project without a list gets none through an issue. The list is also not rewritten when none
  // of its rows is touched.
  if (!isRecord(readDocument(w, KEPT))) return false;
  const { data, changed } = applyIssue(readDeliverables(w), issue);
  if (changed) writeDocument(w, KEPT, data);
  return changed > 0;
}

export const isDone = ({ status }: Pick<Deliverable, 'status'>): boolean => status === 'issued' || status === 'accepted';
/**
 * Days are compared as text, which works because the year comes first and months and days have two
 * digits. Something due on 2026-09-22 is late from 2026-09-23 on, not on the day itself.
 */
export const isLate = (each: Pick<Deliverable, 'status' | 'due'>, now = dayText(today())): boolean => !!each.due && each.due < now && !isDone(each);

// Tables

type Words = (key: string, values?: Record<string, unknown>) => string;
export interface TableOptions {
  t: Words;
  now?: string;
  sheets: readonly Listed[];
  schedules?: readonly Listed[] | null;
}
const nameOf = (all: readonly { id: string; name: string }[], id: string) => all.find((each) => each.id === id)?.name ?? '';
/**
 * "not started" becomes "notstarted", as the keys of the texts have no spaces.
 */
const plainKey = (status: Status) => status.replace(/ /g, '');

/**
 * The ids are one empty list for each row, because the rows stand for deliverables and not for
 * elements of the model.
 */
export function listTable({ deliverables, stages }: Deliverables, parties: readonly Party[], { t, now, sheets, schedules = null }: TableOptions): Schedule {
  return {
    title: t('dlv.sch.list'),
    head: ['title', 'kind', 'party', 'stage', 'due', 'status', 'issue'].map((name) => t(`dlv.col.${name}`)),
    rows: deliverables.map((each) => {
      const { label, removed } = liveOf(each, sheets, schedules);
      return [removed ? `${label} (${t('dlv.removed')})` : label, t(`dlv.kind.${each.kind}`), nameOf(parties, each.party), nameOf(stages, each.stage), each.due, t(`dlv.status.${plainKey(each.status)}`) + (isLate(each, now) ? ` (${t('dlv.late')})` : ''), each.issue?.name ?? ''];
    }),
    ids: deliverables.map(() => []),
    total: [t('dlv.total', { n: deliverables.length, done: deliverables.filter(isDone).length })],
  };
}

/// Which stage or party owes what, and how far it is.
export function matrixTable({ deliverables, stages }: Deliverables, parties: readonly Party[], { t, now, sheets }: TableOptions, by: 'stage' | 'party' = 'stage'): Schedule {
  const columns = (by === 'stage' ? stages : parties).map(({ id, name }) => ({ id, name }));
  const known = new Set(columns.map(({ id }) => id));
  // Rows without a stage or party, and rows that name one that is gone, share the column with the
  // empty id. That column is added below only if such a row exists, so no row drops out of the
  // totals.
  const columnOf = (each: Deliverable) => (known.has(each[by]) ? each[by] : '');
  if (deliverables.some((each) => !columnOf(each))) columns.push({ id: '', name: t('dlv.none') });
  const ordered = KINDS.flatMap((kind) => deliverables.filter((each) => each.kind === kind));
  return {
    title: t(`dlv.sch.matrix.${by}`),
    head: [t('dlv.col.title'), ...columns.map(({ name }) => name)],
    rows: ordered.map((each) => [liveOf(each, sheets, null).label, ...columns.map(({ id }) => (columnOf(each) === id ? MARK[each.status] + (isLate(each, now) ? '!' : '') : ''))]),
    ids: ordered.map(() => []),
    total: [t('dlv.total.col'), ...columns.map(({ id }) => {
      // Three rows of which two are done give "3 · 67%"; an empty column gives 0% instead of a
      // division by zero.
      const own = deliverables.filter((each) => columnOf(each) === id);
      return `${own.length} · ${own.length ? Math.round((100 * own.filter(isDone).length) / own.length) : 0}%`;
    })],
  };
}

/**
 * Heads, kinds and statuses are not translated, so that readDeliverablesCsv finds them again. The
 * Id column lets a row keep its identity when its title is edited; Reference and Issue are for the
 * reader and are not taken back.
 */
export const deliverablesCsv = ({ deliverables, stages }: Deliverables, parties: readonly Party[]): string =>
  csvText([
    ['Id', 'Title', 'Kind', 'Reference', 'Party', 'Stage', 'Due', 'Status', 'Issue', 'Note'],
    ...deliverables.map((each) => [each.id, each.title, each.kind, each.ref, nameOf(parties, each.party), nameOf(stages, each.stage), each.due, each.status, [each.issue?.name, each.issue?.date].filter(Boolean).join(' '), each.note]),
  ]);

/// The stages that a new list begins with: those that sheets were issued for, or the usual ones.
export function firstStages(named: readonly string[], t: Words): Stage[] {
  // Empty names go, and of names that differ only in case the first stays: "Tender", "tender"
  // gives one stage.
  const names = named.map((name) => oneLine(name, LIMITS.name)).filter((name, at, all) => name && all.findIndex((each) => each.toLowerCase() === name.toLowerCase()) === at);
  // Ids simply follow the place, s1, s2 and so on, which suits a new list that no row refers to
  // yet.
  return (names.length ? names : STARTER_STAGES.map((key) => t(`dlv.stage.${key}`))).slice(0, LIMITS.stages).map((name, at) => ({ id: `s${at + 1}`, name }));
}
