/// Shop drawings that come in and instructions that go out while the building is built. They stand in the project's
/// history beside its issues; what the history has no room for is kept beside it.

import { refuse } from '../../base/refusal';
import type { Translate } from '../../base/texts';
import type { GivenProblem } from '../../shell/problems/problems';
import { dropSet } from '../model/project/info';
import { type IssueHistory, type IssueRecord, nextRev, putRecord, readHistory } from '../sheets/history';
import { writeHistory } from '../sheets/issue';
import type { Row } from '../write/line-writer';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { isRecord, oneLine, readDocument, writeDocument } from './document';

/**
 * Keeps shop drawings and site instructions as records of the issue history, with trade, due day,
 * cost, time and reviews in a document of their own, joined by record id. Reading filters the
 * history by kind and merges both halves. Adding, describing, reviewing and resubmitting all pass
 * through one shared step, which lets the caller's function make the new record, then writes the
 * history, the marks on the elements and the extras in a single operation. Refusals raised while
 * the record is made therefore come before anything is written.
 */
const KEPT = { set: 'Orvane_RecordExtras', property: 'Extras', format: 'orvane-record-extras 1' };
/**
 * The newest reviews that a record keeps; the 51st pushes out the oldest.
 */
const REVIEWS = 50;

/**
 * The keys decide which history records count as site records, and the values are the prefixes of
 * their numbers, so changing a prefix starts a new count.
 */
export const SITE_KINDS = { 'shop-drawing': 'SD', instruction: 'SI' } as const;
export type SiteKind = keyof typeof SITE_KINDS;
/// What may become of each; a drawing that came back is open again in its next revision.
export const STATES = { 'shop-drawing': ['open', 'approved', 'approved-as-noted', 'revise', 'closed'], instruction: ['open', 'answered', 'closed'] } as const;
type State = IssueRecord['status'];

/**
 * One verdict, with the revision that it was given on, so that reviews of earlier revisions stay
 * readable after a resubmission.
 */
export interface Review {
  rev: string;
  state: string;
  by: string;
  on: string;
}

/**
 * Everything here is text, and an empty string means that nothing was said.
 */
export interface Extras {
  trade: string;
  due: string; // "2026-12-24"
  cost: string; // what an instruction changes, in words
  time: string;
  reviews: Review[];
}

export interface SiteRecord extends IssueRecord, Extras {
  kind: SiteKind;
}

/**
 * hasOwn rather than "in", so that a kind such as "toString" is not found on the prototype.
 */
const isSite = (record: IssueRecord): record is IssueRecord & { kind: SiteKind } => Object.hasOwn(SITE_KINDS, record.kind);
/**
 * Anything not shaped like 2026-12-24 becomes empty. The fixed width is what lets isOverdue
 * compare days as plain strings.
 */
const dayOf = (value: unknown): string => (typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value) ? value : '');

/**
 * Used on the way in and on the way out, so callers get complete extras even when the stored value
 * is absent or malformed.
 */
function cleanExtras(raw: unknown): Extras {
  const given = isRecord(raw) ? raw : {};
  const reviews = (Array.isArray(given.reviews) ? given.reviews : []).filter(isRecord).slice(-REVIEWS);
  return { trade: oneLine(given.trade, 80), due: dayOf(given.due), cost: oneLine(given.cost), time: oneLine(given.time), reviews: reviews.map(({ rev, state, by, on }) => ({ rev: oneLine(rev, 12), state: oneLine(state, 20), by: oneLine(by, 120), on: dayOf(on) })) };
}

/// The newest first.
export function readSiteRecords(w: ModelWriter): SiteRecord[] {
  const extras = readDocument(w, KEPT);
  const said = isRecord(extras) ? extras : {};
  // The extras are spread last, so they win over a history field of the same name. A record
  // without stored extras gets empty ones.
  return readHistory(w).records.filter(isSite).map((record) => ({ ...record, ...cleanExtras(said[record.id]) })).reverse();
}

/// Told without reading the history, which may be long.
export const hasSiteRecords = (w: ModelWriter): boolean => readDocument(w, KEPT) !== null;

/**
 * A drawing due on 2026-12-24 is late from 2026-12-25 on, not on the day itself. The test for an
 * empty day is needed because an empty string sorts before every date.
 */
export const isOverdue = ({ status, due }: Pick<SiteRecord, 'status' | 'due'>, today: string): boolean => status === 'open' && due !== '' && due < today;

const MARKS = { 'shop-drawing': 'Orvane_ShopDrawing', instruction: 'Orvane_SiteInstruction' } as const;

/// What elements say of it themselves, so that other programs read it, too: the newest shop drawing of each, and the
/// instructions that are still open.
function marksOf(records: readonly IssueRecord[], kind: SiteKind): Map<string, Row[]> {
  const marks = new Map<string, Row[]>();
  const open = new Map<string, string[]>();
  // The filter makes a new array, so reversing it leaves the caller's history in order while the
  // newest record comes first here.
  for (const { ref, rev, status, elements } of records.filter((record) => record.kind === kind).reverse()) {
    for (const guid of elements) {
      if (kind === 'shop-drawing') {
        // The first record met is the newest one, so later ones must not overwrite it. It counts
        // even when it is closed.
        if (!marks.has(guid)) marks.set(guid, [['Reference', 'IFCLABEL', ref], ['Revision', 'IFCLABEL', rev], ['Status', 'IFCLABEL', status]]);
      } else if (status !== 'closed') {
        // An element can be under several instructions, and those answered but not closed count
        // too. If SI-1 and SI-3 both name it, the row ends as "SI-3, SI-1", cut to the 255
        // characters that an IfcLabel may have.
        open.set(guid, [...(open.get(guid) ?? []), ref]);
        marks.set(guid, [['References', 'IFCLABEL', open.get(guid)!.join(', ').slice(0, 255)]]);
      }
    }
  }
  return marks;
}

/**
 * Compares the marks from before and after the change and touches the elements whose marks differ,
 * so a long history does not rewrite the property sets of the whole model.
 */
function mark(w: ModelWriter, before: readonly IssueRecord[], after: readonly IssueRecord[]): void {
  for (const [kind, set] of Object.entries(MARKS) as [SiteKind, string][]) {
    const [old, now] = [marksOf(before, kind), marksOf(after, kind)];
    // Both sides are needed: an element found only among the old marks has lost its last record
    // and must lose its set.
    for (const guid of new Set([...old.keys(), ...now.keys()])) {
      const rows = now.get(guid);
      const id = w.productByGuid(guid);
      // Elements that are no longer in the model are passed over. Rows are built in a fixed order,
      // so equal marks give equal JSON.
      if (id === null || JSON.stringify(old.get(guid)) === JSON.stringify(rows)) continue;
      if (rows) w.upsertPset(id, set, rows);
      else dropSet(w, id, set);
    }
  }
}

/// What a person should look after: drawings that are late, and those that go back.
export function recordProblems(w: ModelWriter, today: string, t: Translate): GivenProblem[] {
  if (!hasSiteRecords(w)) return [];
  return readSiteRecords(w).flatMap((record): GivenProblem[] => {
    const { id, kind, ref, rev, title, due, status, elements } = record;
    // The two codes can't meet, since overdue asks for the status "open". Instructions give no
    // problem at all.
    const code = kind !== 'shop-drawing' ? '' : isOverdue(record, today) ? 'overdue' : status === 'revise' ? 'revise' : '';
    if (!code) return [];
    const vars = { ref, title, due, rev };
    const about = elements.slice(0, 20).map((guid) => ({ kind: 'element', id: guid, label: ref }));
    // The code is part of the id, so a drawing that goes from overdue to revise counts as another
    // problem.
    return [{ id: `${id}:${code}`, code: `shop.${code}`, severity: code === 'revise' ? 'note' : 'warning', msg: { key: `site.p.${code}`, vars }, text: t(`site.p.${code}`, vars), about }];
  });
}

/// One step: history and extras change together or not at all.
const change = (make: (history: IssueHistory, extras: (id: string) => Extras) => { record: IssueRecord; extras: Extras }) =>
  op((w) => {
    const history = readHistory(w);
    const stored = readDocument(w, KEPT);
    const all = isRecord(stored) ? stored : {};
    // The caller's function sees the history as it was and cleaned extras for any id, even one
    // that has none yet.
    const { record, extras } = make(history, (id) => cleanExtras(all[id]));
    const next = putRecord(history, record);
    // Extras whose record is not in the new history are left out below, so the two stores don't
    // drift apart.
    const kept = new Set(next.records.map(({ id }) => id));
    writeHistory(w, next);
    mark(w, history.records, next.records);
    // The changed record comes last because fromEntries lets the later of two equal keys win.
    // Writing this document on every change is also what makes hasSiteRecords true after the first
    // record.
    const project = writeDocument(w, KEPT, Object.fromEntries([...Object.entries(all).filter(([id]) => kept.has(id)), [record.id, extras]]));
    return { id: project, ids: [project], ref: record.ref };
  });

/**
 * An id that belongs to another kind of issue is refused just like one that is gone, so these
 * operations can't alter ordinary issues.
 */
const find = (history: IssueHistory, id: string) => history.records.find((record) => record.id === id && isSite(record)) ?? refuse('site.err.gone');

export interface NewRecord {
  kind: SiteKind;
  title: string;
  elements?: readonly string[]; // GlobalIds
  by?: string;
  on: string;
}

export function addSiteRecord({ kind, title, elements = [], by = '', on }: NewRecord) {
  // Checked before the operation is made, so an empty title is refused without a run.
  const name = oneLine(title) || refuse('site.err.title');
  return change(({ records }) => {
    // two drawings may have the same title, so records are told apart by numbers that are never given twice
    const prefix = SITE_KINDS[kind];
    // Takes the highest number found in ids and refs with this prefix: SI-1 and SI-3 give SI-4,
    // leaving the gap, while SD-7 does not match. The 0 makes the first record number 1.
    const last = Math.max(0, ...records.flatMap(({ id, ref }) => [id, ref]).map((text) => Number(new RegExp(`^${prefix}-(\\d+)$`).exec(text)?.[1] ?? 0)));
    const id = `${prefix}-${last + 1}`;
    const record: IssueRecord = { id, kind, issue: '', ref: id, title: name, date: on, by, note: '', status: 'open', sheets: [], elements: [...elements], rev: kind === 'shop-drawing' ? 'A' : '', link: '', file: null, app: 'halvyn', target: '', at: on };
    return { record, extras: cleanExtras({}) };
  });
}

export const describeSiteRecord = (id: string, { title, ...extras }: Partial<Pick<SiteRecord, 'title' | 'trade' | 'due' | 'cost' | 'time'>>) =>
  change((history, extrasOf) => {
    const record = find(history, id);
    // An empty title keeps the old one, whereas an empty trade, day, cost or time clears what was
    // stored.
    return { record: { ...record, title: oneLine(title) || record.title }, extras: cleanExtras({ ...extrasOf(id), ...extras }) };
  });

export function reviewSiteRecord(id: string, state: string, { by = '', on }: { by?: string; on: string }) {
  return change((history, extrasOf) => {
    const record = find(history, id);
    const allowed: readonly State[] = STATES[record.kind as SiteKind];
    // The state arrives as plain text from a select; finding it in the list of this kind both
    // checks and narrows it, so "approved" is refused for an instruction.
    const status = allowed.find((each) => each === state) ?? refuse('site.err.state');
    const extras = extrasOf(id);
    // The review takes the revision that was judged. The record's own date stays, and "at" moves
    // to the day of the review.
    return { record: { ...record, status, at: on }, extras: cleanExtras({ ...extras, reviews: [...extras.reviews, { rev: record.rev, state: status, by, on }] }) };
  });
}

/// A drawing that came back changed. Without new elements it keeps those that it had.
export const resubmit = (id: string, { elements, on }: { elements?: readonly string[]; on: string }) =>
  change((history, extrasOf) => {
    const record = find(history, id);
    // Drawings that are open, to be revised or approved as noted may come in again.
    if (record.kind !== 'shop-drawing' || record.status === 'approved' || record.status === 'closed') refuse('site.err.settled');
    // An empty list counts as no new elements, since a length of 0 spreads nothing. The extras are
    // passed on unchanged, so the reviews of earlier revisions remain.
    return { record: { ...record, rev: nextRev(record.rev), status: 'open', date: on, at: on, ...(elements?.length && { elements: [...elements] }) }, extras: extrasOf(id) };
  });
