/// The register of sheet issues: which sheets went out, when, for what and in which revision, and the records that hang
/// on them. It is one record of the project; a file carries it to another one.

import { sha256 } from '../../base/sha256';
import { finite, line, listOf, naturally, parsed, recordOf, rowTexts, within } from '../write/rows';
import type { ModelWriter } from '../write/writer';

export const ISSUES_PSET = 'Orvane_Issues';
export const FORMAT = 'orvane-issues';
export const VERSION = 1;
/**
 * The bound ids is for the elements named by one record, while elements is for the prints packed
 * for one issue.
 */
export const LIMITS = { issues: 1000, records: 5000, sheets: 1000, text: 4000, ids: 2000, elements: 60_000 };

export const PURPOSES = ['information', 'comment', 'coordination', 'permit', 'tender', 'construction', 'record'] as const;
/**
 * A kind taken off this list makes cleanRecord drop the stored records that have it, whereas an
 * unknown status merely falls back to "open".
 */
export const RECORD_KINDS = ['shop-drawing', 'instruction', 'submittal', 'query'] as const;
export const RECORD_STATES = ['open', 'approved', 'approved-as-noted', 'revise', 'answered', 'closed'] as const;

export interface FileRecord {
  name: string;
  bytes: number;
  sha256: string;
}

export interface SheetScope {
  all: boolean;
  storeys: string[];
  classes: string[];
}

export interface IssuedSheet {
  id: string;
  number: string;
  title: string;
  hash: string; // of what it shows
  def: string; // of its definition alone
  scope: SheetScope | null;
  state: 'first' | 'revised' | 'unchanged';
  /**
   * The code of the issue in which the sheet last changed, so it can be older than the issue it
   * stands in.
   */
  rev: string;
  change?: string;
}

export interface Issue {
  id: string;
  code: string;
  purpose: (typeof PURPOSES)[number];
  name: string;
  date: string; // "YYYY-MM-DD" or empty
  by: string;
  note: string;
  app: string;
  stage: string;
  sheets: IssuedSheet[];
  elements: number; // prints that were kept with it
  snapshot: FileRecord | null;
}

export interface IssueRecord {
  id: string;
  kind: (typeof RECORD_KINDS)[number];
  /**
   * The id of an issue, or empty. It isn't checked against the register; changelog shows an empty
   * code when no issue has it.
   */
  issue: string;
  ref: string;
  title: string;
  date: string;
  by: string;
  note: string;
  status: (typeof RECORD_STATES)[number];
  sheets: string[];
  elements: string[];
  rev: string;
  link: string;
  file: FileRecord | null;
  app: string;
  target: string;
  /**
   * mergeHistory compares this as plain text to find the newer record, so its form has to sort in
   * the order of time.
   */
  at: string; // when it last changed
}

export interface IssueHistory {
  issues: Issue[]; // the oldest first
  records: IssueRecord[];
}

export const emptyHistory = (): IssueHistory => ({ issues: [], records: [] });

// Reading

export const idOk = (value: unknown): value is string => typeof value === 'string' && /^[\w.:$-]{1,80}$/.test(value);
const textOf = (value: unknown, longest: number): string => line(typeof value === 'number' ? String(value) : value, longest);
/**
 * Unlike the short fields, a note is only cut and keeps its line breaks, which changelogMarkdown
 * has to flatten later.
 */
const longText = (value: unknown): string => (typeof value === 'string' ? value.slice(0, LIMITS.text) : '');
const oneOf = <T extends string>(all: readonly T[], value: unknown, missing: T): T => all.find((each) => each === value) ?? missing;

/**
 * Gives the day back only if it exists in the calendar. The NaN check has to come before
 * toISOString, which throws on an invalid date. Comparing with the ISO text catches a day like
 * 2026-02-30, should Date roll it over into March.
 */
function dayOf(value: unknown): string {
  const day = typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value) ? new Date(`${value}T00:00:00Z`) : null;
  return day && !Number.isNaN(day.getTime()) && day.toISOString().startsWith(value as string) ? (value as string) : '';
}

function fileOf(raw: unknown): FileRecord | null {
  const { name, bytes, sha256: digest } = recordOf(raw);
  // Without a name there is no file. A digest that isn't 64 lower-case hex digits becomes empty,
  // but the rest is kept.
  return textOf(name, 200) ? { name: textOf(name, 200), bytes: Math.round(within(finite(bytes, 0), 0, Number.MAX_SAFE_INTEGER)), sha256: typeof digest === 'string' && /^[0-9a-f]{64}$/.test(digest) ? digest : '' } : null;
}

/// The first of those with one id.
const unique = <T extends { id: string }>(all: readonly T[]): T[] => [...new Map(all.toReversed().map((each) => [each.id, each])).values()].reverse();

function scopeOf(raw: unknown): SheetScope | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const { all, storeys, classes } = recordOf(raw);
  // An empty word becomes an empty list, which flatMap drops, so the limit of 500 counts only
  // words that say something.
  const words = (list: unknown) => listOf(list).flatMap((each) => textOf(each, 80) || []).slice(0, 500);
  return { all: all === true, storeys: words(storeys), classes: words(classes) };
}

/**
 * Returns a list of one or none, so that flatMap in cleanIssue leaves out a sheet without a usable
 * id.
 */
function cleanSheet(raw: unknown): IssuedSheet[] {
  const { id, number, title, hash, def, scope, state, rev, change } = recordOf(raw);
  if (!idOk(id)) return [];
  return [{
    id, number: textOf(number, 40), title: textOf(title, 200), hash: textOf(hash, 80), def: textOf(def, 80), scope: scopeOf(scope),
    state: oneOf(['first', 'revised', 'unchanged'], state, 'first'), rev: textOf(rev, 12), ...(textOf(change, 200) && { change: textOf(change, 200) }),
  }];
}

/**
 * Only a bad id loses the issue; every other field falls back to a default. Plans, stored
 * histories and files all pass through here, so a new field of Issue must be added here or it is
 * silently dropped.
 */
export function cleanIssue(raw: unknown): Issue | null {
  const { id, code, purpose, name, date, by, note, app, stage, sheets, elements, snapshot } = recordOf(raw);
  if (!idOk(id)) return null;
  return {
    id, code: textOf(code, 12) || 'A', purpose: oneOf(PURPOSES, purpose, 'information'), name: textOf(name, 160), date: dayOf(date), by: textOf(by, 120), note: longText(note),
    app: textOf(app, 40), stage: textOf(stage, 40), sheets: unique(listOf(sheets).flatMap(cleanSheet)).slice(0, LIMITS.sheets),
    elements: Math.max(0, Math.round(finite(elements, 0))), snapshot: fileOf(snapshot),
  };
}

export function cleanRecord(raw: unknown): IssueRecord | null {
  // Both the id and the kind must hold, since neither has a sensible default. References to an
  // issue or to elements that aren't usable ids are left out without losing the record.
  const given = recordOf(raw);
  const kind = RECORD_KINDS.find((each) => each === given.kind);
  if (!idOk(given.id) || !kind) return null;
  return {
    id: given.id, kind, issue: idOk(given.issue) ? given.issue : '', ref: textOf(given.ref, 40), title: textOf(given.title, 200), date: dayOf(given.date), by: textOf(given.by, 120),
    note: longText(given.note), status: oneOf(RECORD_STATES, given.status, 'open'), sheets: listOf(given.sheets).flatMap((each) => textOf(each, 40) || []).slice(0, 200),
    elements: listOf(given.elements).filter(idOk).slice(0, LIMITS.ids), rev: textOf(given.rev, 12), link: textOf(given.link, 500), file: fileOf(given.file), app: textOf(given.app, 40),
    target: textOf(given.target, 120), at: textOf(given.at, 40),
  };
}

export function cleanHistory(raw: unknown): IssueHistory {
  const { issues, records } = recordOf(raw);
  // Duplicates go before the cut, so they don't use up the limit. The cut keeps the front of each
  // list.
  return {
    issues: unique(listOf(issues).flatMap((each) => cleanIssue(each) ?? [])).slice(0, LIMITS.issues),
    records: unique(listOf(records).flatMap((each) => cleanRecord(each) ?? [])).slice(0, LIMITS.records),
  };
}

/// The project's own history. What doesn't read counts as none.
export const readHistory = (w: ModelWriter): IssueHistory => cleanHistory(parsed(rowTexts(w, ISSUES_PSET).get('History') ?? ''));

// Issuing

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ';

/// The revision after one: letters count on, and so does a number at the end.
export function nextRev(rev: unknown): string {
  const text = String(rev ?? '').toUpperCase();
  const numbered = /^([A-Z]*)(\d+)$/.exec(text);
  // BigInt keeps long numbers exact, and the padding keeps leading zeros: "P09" gives "P" and
  // "10", while "99" outgrows its width and gives "100".
  if (numbered) return numbered[1] + String(BigInt(numbered[2]) + 1n).padStart(numbered[2].length, '0');
  if (!text || [...text].some((letter) => !LETTERS.includes(letter))) return 'A';
  const letters = [...text];
  // Counts like an odometer from the last letter. In "AZ" the Z wraps to A and carries on to the
  // left, where A becomes B, giving "BA".
  for (let i = letters.length - 1; i >= 0; i--) {
    const at = LETTERS.indexOf(letters[i]) + 1;
    letters[i] = LETTERS[at % LETTERS.length];
    if (at < LETTERS.length) return letters.join('');
  }
  // Reached only when every letter was Z and has wrapped, so one more is put in front: "ZZ" gives
  // "AAA".
  return LETTERS[0] + letters.join('');
}

/**
 * Counts on from the code of the last issue in the list, not from the highest code; an empty
 * history starts at A.
 */
export const nextCode = ({ issues }: IssueHistory): string => nextRev(issues.at(-1)?.code ?? '');

export const fingerprint = (text: string): string => sha256(new TextEncoder().encode(text)).slice(0, 24);

/**
 * Searches from the newest issue back, as a sheet need not be part of each issue. Gives undefined
 * for a sheet that never went out.
 */
const lastWith = (issues: readonly Issue[], sheet: string): IssuedSheet | undefined =>
  issues.findLast(({ sheets }) => sheets.some(({ id }) => id === sheet))?.sheets.find(({ id }) => id === sheet);

/**
 * The sheets come without state and revision, because planIssue works these out from the history.
 */
export type IssuePlan = Partial<Omit<Issue, 'sheets'>> & { sheets: readonly Pick<IssuedSheet, 'id' | 'number' | 'title' | 'hash' | 'def' | 'scope'>[] };

/// The next issue, not added yet: each sheet is new, revised or as it was.
export function planIssue(history: IssueHistory, { sheets, ...given }: IssuePlan): Issue {
  const code = textOf(given.code, 12) || nextCode(history);
  const planned = sheets.map((sheet) => {
    const before = lastWith(history.issues, sheet.id);
    // An unchanged sheet keeps its earlier revision; a first or revised one takes the code of this
    // issue. A sheet at revision A that changes in issue C becomes C, even if B went out without
    // it.
    const state = !before ? 'first' : before.hash === sheet.hash ? 'unchanged' : 'revised';
    return { ...sheet, state, rev: state === 'unchanged' ? before!.rev : code };
  });
  // The number of issues so far goes into the id, so sending the same sheets out again later under
  // the same code and date still makes a separate issue.
  const parts = [code, given.date ?? '', given.name ?? '', history.issues.length, sheets.map(({ id, hash }) => id + hash).join(',')];
  // An id given by the caller must pass idOk, because cleanIssue returns null otherwise and the
  // assertion here hides that.
  return cleanIssue({ ...given, id: given.id || `i${fingerprint(parts.join('|'))}`, code, sheets: planned })!;
}

/// Whether another issue can be added. A full register takes none, so that no old one is lost.
export const isFull = ({ issues }: IssueHistory): boolean => issues.length >= LIMITS.issues;

export function addIssue(history: IssueHistory, issue: Issue): IssueHistory {
  const clean = cleanIssue(issue);
  // An issue that is invalid, already there or too many returns the very same history object, so a
  // caller can tell by identity that nothing was added.
  return clean && !isFull(history) && !history.issues.some(({ id }) => id === clean.id) ? { ...history, issues: [...history.issues, clean] } : history;
}

export function putRecord(history: IssueHistory, record: unknown): IssueHistory {
  const clean = cleanRecord(record);
  if (!clean) return history;
  const at = history.records.findIndex(({ id }) => id === clean.id);
  // A known record is replaced in its place. A new one goes to the end, and past the limit it
  // pushes out the record at the front, unlike issues, where a full register refuses the new one.
  return { ...history, records: at < 0 ? [...history.records, clean].slice(-LIMITS.records) : history.records.with(at, clean) };
}

// Element prints: what an issue remembers of the model

export interface Print {
  p: string; // its properties
  g: string; // its shape
  c: string; // class
  s: string; // storey
}
export type Prints = ReadonlyMap<string, Print>;

/**
 * Replaces whatever could be mistaken for a separator of the packed text: comma, bar, semicolon
 * and space. "Ifc Wall" therefore comes back as "Ifc_Wall".
 */
const word = (value: unknown): string => String(value ?? '').slice(0, 60).replace(/[^\w.:$-]/g, '_');

export function packPrints(prints: Prints): string {
  // Class and storey names repeat across many elements, so each name is written once and the rows
  // refer to it by its index.
  const tables = [new Map<string, number>(), new Map<string, number>()];
  const indexIn = (table: Map<string, number>, value: string) => {
    const clean = word(value);
    // The size before the insertion is the index of the new name. A Map keeps the order of
    // insertion, so joining the keys later puts each name at its index.
    if (!table.has(clean)) table.set(clean, table.size);
    return table.get(clean)!;
  };
  // The limit is applied before the rows are built, so the tables hold only names that a kept row
  // uses. For a wall and a door on one storey the rows end in "0 0" and "1 0".
  const rows = [...prints].filter(([guid]) => idOk(guid)).slice(0, LIMITS.elements).map(([guid, { p, g, c, s }]) => [guid, word(p), word(g), indexIn(tables[0], c), indexIn(tables[1], s)].join(' '));
  return rows.length ? [[...tables[0].keys()].join(','), [...tables[1].keys()].join(','), rows.join(';')].join('|') : '';
}

export function unpackPrints(text: unknown): Map<string, Print> {
  const prints = new Map<string, Print>();
  const parts = typeof text === 'string' ? text.split('|') : [];
  // The text is class names, storey names and rows; anything else gives an empty map instead of an
  // error.
  if (parts.length !== 3) return prints;
  const [classes, storeys] = parts.map((part) => part.split(','));
  for (const row of parts[2].split(';')) {
    const [guid, p, g, c, s, ...more] = row.split(' ');
    // A row needs exactly five fields. A damaged one is skipped alone, and the others are still
    // read.
    if (s === undefined || more.length || !idOk(guid)) continue;
    if (prints.size >= LIMITS.elements) break;
    // An index that points outside its table leaves the name empty but keeps the print, as
    // comparing needs only p and g.
    prints.set(guid, { p, g, c: classes[Number(c)] ?? '', s: storeys[Number(s)] ?? '' });
  }
  return prints;
}

export interface PrintChanges {
  added: string[];
  removed: string[];
  changed: { guid: string; props: boolean; shape: boolean }[];
  same: number;
}

/// The site instructions that speak of what changed since an issue: those given for it, or on its day and later.
export function explainChanges({ changed, added, removed }: PrintChanges, records: readonly IssueRecord[], issue: Pick<Issue, 'id' | 'date'>): { explained: number; refs: string[] } {
  const told = new Map<string, string[]>();
  for (const { kind, ref, elements, issue: against, date } of records) {
    // Days are compared as text, which works for the form YYYY-MM-DD. An undated instruction
    // counts only if it names the issue, while an issue without a date lets every instruction
    // count.
    if (kind === 'instruction' && (against === issue.id || date >= issue.date)) for (const guid of elements) told.set(guid, [...(told.get(guid) ?? []), ref]);
  }
  // One entry for each changed element that an instruction mentions, so explained counts elements,
  // not instructions. An element with two instructions counts once but gives both references.
  const found = [...changed.map(({ guid }) => guid), ...added, ...removed].flatMap((guid) => (told.has(guid) ? [told.get(guid)!] : []));
  return { explained: found.length, refs: [...new Set(found.flat())] };
}

/**
 * Without old prints everything counts as added. Class and storey aren't compared: an element
 * whose p and g stay equal is the same, even on another storey.
 */
export function comparePrints(old: Prints = new Map(), now: Prints = new Map()): PrintChanges {
  const found: PrintChanges = { added: [...now.keys()].filter((guid) => !old.has(guid)), removed: [], changed: [], same: 0 };
  for (const [guid, before] of old) {
    const after = now.get(guid);
    if (!after) found.removed.push(guid);
    else if (after.p !== before.p || after.g !== before.g) found.changed.push({ guid, props: after.p !== before.p, shape: after.g !== before.g });
    else found.same++;
  }
  return found;
}

// The change log

export function changelog(history: IssueHistory, { records = [] }: { records?: readonly IssueRecord[] } = {}) {
  const { issues } = history;
  // A record found both in the history and in the options is listed once, with the version of the
  // history.
  const all = unique([...history.records, ...records]);
  const states = (sheets: readonly IssuedSheet[], state: IssuedSheet['state']) => sheets.filter((sheet) => sheet.state === state).length;
  const ids = [...new Set(issues.flatMap(({ sheets }) => sheets.map(({ id }) => id)))];
  return {
    issues: issues.map(({ id, code, date, purpose, name, by, note, stage, app, sheets }) => ({
      id, code, date, purpose, name, by, note, stage, app, sheets: sheets.length,
      first: states(sheets, 'first'), revised: states(sheets, 'revised'), unchanged: states(sheets, 'unchanged'), records: all.filter(({ issue }) => issue === id).length,
    })),
    sheets: ids
      .map((id) => {
        // Can't be undefined, since the ids were collected from these same issues. Number and
        // title come from the latest issue with the sheet, so a renamed sheet shows its newest
        // title.
        const last = lastWith(issues, id)!;
        // One entry for each issue, null where the sheet wasn't part of it. changelogTable relies
        // on this to line the cells up with the issue columns.
        const revs = issues.map((issue) => {
          const sheet = issue.sheets.find((each) => each.id === id);
          return sheet ? { issue: issue.id, code: issue.code, rev: sheet.rev, state: sheet.state } : null;
        });
        return { id, number: last.number, title: last.title, revs, current: last.rev };
      })
      .sort((a, b) => naturally(a.number, b.number)),
    records: all.map((record) => ({ ...record, issueCode: issues.find(({ id }) => id === record.issue)?.code ?? '' })),
  };
}

export type LogWords = Readonly<Record<string, string>>;
const ENGLISH: LogWords = {
  none: 'Nothing has been issued yet.', sheet: 'Sheet', title: 'Title', current: 'Current revision', issue: 'Issue', date: 'Date', purpose: 'Purpose', sheets: 'Sheets', revised: 'Revised',
  note: 'Note', ref: 'Reference', kind: 'Kind', status: 'Status',
};
/**
 * The caller's words come first, then the given fallback, and the English text only where no
 * fallback was given. A key that none of them knows is shown itself.
 */
const saying = (words: LogWords = {}) => (key: string, missing = ENGLISH[key] ?? key) => words[key] ?? missing;

export function changelogTable(history: IssueHistory, words?: LogWords, options?: Parameters<typeof changelog>[1]) {
  const say = saying(words);
  const log = changelog(history, options);
  // An unchanged sheet shows its revision in brackets and an absent one an empty cell, so a row
  // reads like A, (A), (A) and then the current A.
  return {
    head: [say('sheet'), say('title'), ...log.issues.map(({ code, date }) => (date ? `${code} ${date}` : code)), say('current')],
    rows: log.sheets.map(({ number, title, revs, current }) => [number, title, ...revs.map((rev) => (rev ? (rev.state === 'unchanged' ? `(${rev.rev})` : rev.rev) : '')), current]),
    log,
  };
}

export function changelogMarkdown(history: IssueHistory, words?: LogWords, options?: Parameters<typeof changelog>[1]): string {
  const say = saying(words);
  if (!history.issues.length) return say('none');
  const { head, rows, log } = changelogTable(history, words, options);
  // White space is flattened first, as a line break in a note would end the table row. The
  // backslash is escaped along with the bar, so that one already in the text can't cancel the
  // escape.
  const cell = (text: string) => text.replace(/\s+/g, ' ').replace(/[\\|]/g, '\\$&');
  const table = (titles: string[], lines: string[][]) => [titles, titles.map(() => '---'), ...lines].map((cells, i) => `| ${(i === 1 ? cells : cells.map(cell)).join(' | ')} |`).join('\n');
  const heads = (...keys: string[]) => keys.map((key) => say(key));
  return [
    table(heads('issue', 'date', 'purpose', 'sheets', 'revised', 'note'), log.issues.map(({ code, date, purpose, sheets, revised, name, note }) => [code, date, say(`purpose.${purpose}`, purpose), String(sheets), String(revised), [name, note].filter(Boolean).join(': ')])),
    table(head, rows),
    ...(log.records.length ? [table(heads('ref', 'kind', 'issue', 'date', 'title', 'status'), log.records.map(({ ref, kind, issueCode, date, title, status }) => [ref, say(`kind.${kind}`, kind), issueCode, date, title, say(`status.${status}`, status)]))] : []),
  ].join('\n\n');
}

// To and from other projects

const LARGEST = 64 * 1024 * 1024; // characters

export function readHistoryJson(text: unknown): { ok: true; history: IssueHistory; prints: Record<string, string> } | { ok: false; why: 'size' | 'json' | 'format' | 'newer' } {
  // Text is measured before it is parsed, so an oversized file costs no parsing. A value that is
  // already parsed goes straight to the checks of format and version.
  let given = text;
  if (typeof text === 'string') {
    if (text.length > LARGEST) return { ok: false, why: 'size' };
    try {
      given = JSON.parse(text);
    } catch {
      return { ok: false, why: 'json' };
    }
  }
  const { format, version, prints, ...rest } = recordOf(given);
  if (format !== FORMAT) return { ok: false, why: 'format' };
  // A missing version gives NaN, which is never greater, so such a file is read.
  if (Number(version) > VERSION) return { ok: false, why: 'newer' };
  // The prints stay packed, under ids that pass idOk; unpackPrints checks their content when they
  // are needed.
  const kept = Object.entries(recordOf(prints)).filter((entry): entry is [string, string] => idOk(entry[0]) && typeof entry[1] === 'string');
  return { ok: true, history: cleanHistory(rest), prints: Object.fromEntries(kept) };
}

/// The file of a history, with the element prints that its issues kept.
export const historyJson = (history: IssueHistory, prints: Readonly<Record<string, string>>): string =>
  `${JSON.stringify({ format: FORMAT, version: VERSION, ...cleanHistory(history), prints }, null, 1)}\n`;

/// Both together. Dated issues come in the order of their dates; undated ones stay where they are.
export function mergeHistory(a: unknown, b: unknown): IssueHistory & { added: { issues: number; records: number } } {
  const [own, other] = [cleanHistory(a), cleanHistory(b)];
  // For an id that both sides have, the own issue stays as it is and the other one is ignored.
  const fresh = other.issues.filter(({ id }) => !own.issues.some((issue) => issue.id === id));
  const issues = [...own.issues, ...fresh];
  if (fresh.length) {
    const dated = issues.filter(({ date }) => date).sort((p, q) => (p.date < q.date ? -1 : p.date > q.date ? 1 : 0));
    // Fills only the places that held a dated issue, so there are exactly as many places as sorted
    // issues. March, undated, January becomes January, undated, March.
    issues.forEach(({ date }, i) => date && (issues[i] = dated.shift()!));
  }
  const records = new Map(own.records.map((record) => [record.id, record]));
  // On equal times the own record stays. Setting a known id in a Map keeps its position, so a
  // replaced record doesn't move.
  const newer = other.records.filter(({ id, at }) => !records.has(id) || at > records.get(id)!.at);
  // Has to be counted before the loop below puts the new ids into the map. Records that were only
  // replaced don't count as added.
  const added = { issues: fresh.length, records: other.records.filter(({ id }) => !records.has(id)).length };
  for (const record of newer) records.set(record.id, record);
  return { issues, records: [...records.values()], added };
}

export interface SheetIssue {
  sheet: string;
  number: string;
  rev: string;
  date: string;
  note: string;
  hash?: unknown;
}

/// A history from a flat list: what went out on one day with one note is one issue.
export function fromSheetIssues(entries: readonly SheetIssue[], { app = '', purpose = 'construction', titles }: { app?: string; purpose?: string; titles?: ReadonlyMap<string, string> } = {}): IssueHistory {
  const groups = new Map<string, SheetIssue[]>();
  for (const entry of entries) {
    const key = `${entry.date}|${entry.note}`;
    groups.set(key, [...(groups.get(key) ?? []), entry]);
  }
  const seen = new Set<string>();
  // The key starts with the date, so sorting by it brings the groups into the order of time. The
  // states below depend on that, as seen marks the earliest appearance of a sheet as first.
  const issues = [...groups].sort(([p], [q]) => (p < q ? -1 : 1)).map(([key, group]) => {
    // The highest revision in the group names the issue. Shorter ones sort first, so AA comes
    // after Z rather than before B.
    const code = group.map(({ rev }) => rev).sort((p, q) => p.length - q.length || (p < q ? -1 : 1)).at(-1) || 'A';
    const sheets = group.map(({ sheet, number, rev, hash }) => {
      const id = sheet.replace(/[^\w.:$-]/g, '_');
      const state = seen.has(id) ? 'revised' : 'first';
      seen.add(id);
      return { id, number, rev, title: titles?.get(sheet) ?? '', hash: String(hash ?? ''), scope: null, state };
    });
    // Built from the app, day and note alone, so reading the same list again gives the same ids
    // and mergeHistory adds no second copy.
    return { id: `i${fingerprint(`${app}|${key}`)}`, code, purpose, date: group[0].date, note: group[0].note, app, sheets };
  });
  // Cleaning also settles the purpose, which may be any text here: an unknown one becomes
  // "information".
  return cleanHistory({ issues });
}
