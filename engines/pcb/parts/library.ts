/// A parts library: the facts for buying parts, shared by several boards as a JSON file. Nothing empty or unknown ever
/// replaces what is known.

import { isRecord, parsed, text } from '../board/read';
import type { CodeProblem } from '../checks/clean';
import { cleanFields, daysBetween, FIELD_KEYS, isLineKey, type PartFields, type PartsRow } from './list';

export const LIBRARY_FORMAT = 'wj-parts-library';
export const LIBRARY_VERSION = 1;

export interface Change {
  at: string; // ISO time
  by: string;
  changed: string[]; // names of fields; "new" for a new entry
}

export interface LibraryPart extends PartFields {
  key: string;
  description: string;
  footprint: string;
  updated: string; // ISO time or empty
  by: string;
  history: Change[]; // the last 50
}

export interface PartsLibrary {
  format: typeof LIBRARY_FORMAT;
  version: number;
  name: string;
  updated: string;
  parts: Record<string, LibraryPart>;
}

/**
 * The cut also limits merging: `goesOn` finds an entry’s last change in the other copy only while
 * at most 49 newer ones follow it there.
 */
const HISTORY = 50;
/**
 * The fields that are compared, copied and merged. `key`, `updated`, `by` and `history` are not
 * among them, so a difference in those alone is no change.
 */
const TEXTS = ['description', 'footprint', ...FIELD_KEYS] as const;
type Texts = Pick<LibraryPart, (typeof TEXTS)[number]>;

/**
 * A time that does not pass `isTime` becomes empty instead of failing.
 */
export const newLibrary = (name: string, time = ''): PartsLibrary => ({ format: LIBRARY_FORMAT, version: LIBRARY_VERSION, name, updated: isTime(time) ? time : '', parts: {} });

/**
 * Gives null only for input that can’t be parsed or has another format. A single bad entry is
 * dropped and reported, and the rest is kept.
 */
export function readLibrary(input: unknown): { library: PartsLibrary | null; problems: CodeProblem[] } {
  const raw = parsed(input);
  if (raw === undefined) return { library: null, problems: [{ code: 'lib.json' }] };
  if (!isRecord(raw) || raw.format !== LIBRARY_FORMAT) return { library: null, problems: [{ code: 'lib.format' }] };
  const problems: CodeProblem[] = [];
  // A newer version is reported but still read; the result carries this code’s own version number.
  if (typeof raw.version === 'number' && raw.version > LIBRARY_VERSION) problems.push({ code: 'lib.version', version: raw.version });
  const parts = Object.entries(isRecord(raw.parts) ? raw.parts : {}).filter(([key, entry]) => {
    const sound = isLineKey(key) && isRecord(entry);
    if (!sound) problems.push({ code: 'lib.part', key: key.slice(0, 60) });
    return sound;
  });
  const library = { ...newLibrary(text(raw.name), text(raw.updated)), parts: Object.fromEntries(parts.map(([key, entry]) => [key, cleanPart(key, entry as Record<string, unknown>)])) };
  return { library, problems };
}

function cleanPart(key: string, raw: Record<string, unknown>): LibraryPart {
  // Changes without a valid time go, because `joined` sorts by it.
  const history = (Array.isArray(raw.history) ? raw.history : []).filter(isRecord).filter(({ at }) => isTime(at));
  return {
    key, description: text(raw.description).slice(0, 160), footprint: text(raw.footprint).slice(0, 80), ...cleanFields(raw),
    updated: isTime(raw.updated) ? raw.updated : '',
    by: text(raw.by).slice(0, 60),
    history: history.slice(-HISTORY).map(({ at, by, changed }): Change => ({
      at: at as string, by: text(by).slice(0, 60), changed: (Array.isArray(changed) ? changed : []).slice(0, 12).map((name) => text(name).slice(0, 20)),
    })),
  };
}

/**
 * The pattern demands a zone, so that a time means the same on each machine; `Date.parse` then
 * rejects what merely looks right, such as month 13.
 */
const isTime = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d)$/.test(value) && Number.isFinite(Date.parse(value));

/**
 * “unknown” counts as empty in each field, so it neither replaces a value nor makes a conflict.
 */
const known = (value: string): boolean => value !== '' && value !== 'unknown';
/// The fields of one record that know something else than another.
const news = (from: Texts, than: Texts): (keyof Texts)[] => TEXTS.filter((key) => known(from[key]) && from[key] !== than[key]);
const take = <T extends Texts>(into: T, from: Texts, keys: readonly (keyof Texts)[]): T => ({ ...into, ...Object.fromEntries(keys.map((key) => [key, from[key]])) });

export type LibraryRow = Pick<PartsRow, 'key' | 'footprint'> & Partial<PartsRow> & { description?: string };

/// Writes what a board's lines know into a copy of the library.
export function updateFromBoard(library: PartsLibrary, rows: readonly LibraryRow[], { at = '', by = '' }: { at?: string; by?: string } = {}) {
  // Entries are replaced in this map and not edited, so the library passed in stays as it was. A
  // later row with the same key is compared with what the earlier one left.
  const parts = new Map(Object.entries(library.parts));
  const counts = { added: 0, changed: 0, unchanged: 0 };
  for (const row of rows) {
    // The value serves as description only where the row names no part. The cuts at 160 and 80
    // match `cleanPart`; without them a long text would count as changed again after each reading.
    const texts: Texts = { description: (row.description || (row.part ? '' : (row.value ?? ''))).slice(0, 160), footprint: (row.footprint ?? '').slice(0, 80), ...cleanFields(row) };
    const old = parts.get(row.key);
    const changed = old ? news(texts, old) : ['new'];
    const change: Change = { at, by: by.slice(0, 60), changed };
    if (!old) parts.set(row.key, { key: row.key, ...texts, updated: at, by: change.by, history: [change] });
    else if (changed.length) parts.set(row.key, { ...take(old, texts, changed as (keyof Texts)[]), updated: at || old.updated, by: change.by, history: [...old.history, change].slice(-HISTORY) });
    counts[!old ? 'added' : changed.length ? 'changed' : 'unchanged']++;
  }
  // A given `at` becomes the library’s time even when no row changed anything.
  return { library: { ...library, updated: at || library.updated, parts: Object.fromEntries(parts) }, ...counts };
}

export interface ApplyOptions {
  today?: string;
  staleDays?: number;
  overwrite?: boolean; // else only what the board does not know is filled in
  current?: Readonly<Record<string, unknown>>; // the fields the board has now, by line key
}

/// What the library knows about a board's lines.
export function applyToBoard(library: PartsLibrary, rows: readonly Pick<PartsRow, 'key'>[], { today = '', staleDays = 365, overwrite = false, current = {} }: ApplyOptions = {}) {
  const fields = new Map<string, PartFields>();
  const result = { found: 0, missing: [] as string[], stale: [] as { key: string; days: number }[], unknown: 0 };
  for (const { key } of rows) {
    // An own-property check, so that a key like “constructor” does not find something inherited.
    if (!Object.hasOwn(library.parts, key)) {
      result.missing.push(key);
      continue;
    }
    result.found++;
    const kept = cleanFields(Object.hasOwn(current, key) ? current[key] : null);
    const offered = cleanFields(library.parts[key]);
    if (offered.lifecycle === 'unknown') result.unknown++;
    // `overwrite` lets the library win over known values, but an offered “unknown” is still
    // skipped and the board keeps its own.
    const taken = FIELD_KEYS.filter((field) => known(offered[field]) && (overwrite || !known(kept[field])));
    fields.set(key, { ...kept, ...Object.fromEntries(taken.map((field) => [field, offered[field]])) });
    const days = daysBetween(offered.checked, today);
    // The limit itself is not stale: with 365, a part checked 365 days ago passes and one of 366
    // is listed.
    if (days !== null && days > staleDays) result.stale.push({ key, days });
  }
  return { fields: Object.fromEntries(fields), ...result };
}

export interface LibraryConflict {
  key: string;
  fields: string[]; // those that both sides know differently
  taken: 'local' | 'remote';
}

/// Brings two libraries together. An entry that goes on from the other's last change replaces it; where both went their
/// own ways, the later one wins and the difference is reported.
export function mergeLibraries(local: PartsLibrary, remote: PartsLibrary) {
  // Each key of either library is counted once, so the five numbers add up to the size of the
  // result.
  const taken = { same: 0, local: 0, onlyLocal: 0, remote: 0, onlyRemote: 0 };
  const conflicts: LibraryConflict[] = [];
  const parts = new Map(Object.entries(local.parts));
  for (const key of parts.keys()) if (!Object.hasOwn(remote.parts, key)) taken.onlyLocal++;
  for (const [key, theirs] of Object.entries(remote.parts)) {
    const ours = parts.get(key);
    if (!ours) {
      parts.set(key, theirs);
      taken.onlyRemote++;
      continue;
    }
    if (!news(theirs, ours).length && !news(ours, theirs).length) {
      taken.same++;
      continue;
    }
    // With our history a and theirs a, b, theirs goes on from ours and wins. With a, c against a,
    // b neither does, and the time decides.
    const side = goesOn(ours, theirs) ? 'remote' : goesOn(theirs, ours) ? 'local' : null;
    // Equal times keep the local entry.
    const later = side ?? (Date.parse(theirs.updated || '0') > Date.parse(ours.updated || '0') ? 'remote' : 'local');
    const [winner, other] = later === 'remote' ? [theirs, ours] : [ours, theirs];
    // A field that just one side knows is no conflict; it is filled in below.
    const fields = TEXTS.filter((field) => known(ours[field]) && known(theirs[field]) && ours[field] !== theirs[field]);
    if (!side && fields.length) conflicts.push({ key, fields, taken: later });
    // The loser still fills the winner’s gaps, and both histories are kept.
    parts.set(key, { ...take(winner, other, TEXTS.filter((field) => !known(winner[field]) && known(other[field]))), history: joined(ours.history, theirs.history) });
    taken[later]++;
  }
  // Sorted as times, not as text, since zones may differ; the second is the later.
  const updated = [local.updated, remote.updated].sort((a, b) => Date.parse(a || '0') - Date.parse(b || '0'))[1];
  return { library: { ...local, updated, parts: Object.fromEntries(parts) }, conflicts, taken };
}

const sameChange = (a: Change, b: Change): boolean => a.at === b.at && a.by === b.by && a.changed.join() === b.changed.join();

/// Whether the later entry knows the earlier one's last change.
function goesOn(earlier: LibraryPart, later: LibraryPart): boolean {
  // An entry without history can’t be followed, which leaves the choice to `updated`.
  const last = earlier.history.at(-1);
  // The newest change is left out: otherwise two entries with the same last change would each seem
  // to go on from the other.
  return last !== undefined && later.history.slice(0, -1).some((change) => sameChange(change, last));
}

function joined(a: readonly Change[], b: readonly Change[]): Change[] {
  // A change both sides hold is taken once. The new array also keeps the sort away from the
  // callers’ histories.
  const all = [...a, ...b.filter((change) => !a.some((other) => sameChange(change, other)))];
  // Cut after sorting, so the oldest go: 70 different changes lose the first 20.
  return all.sort((one, other) => Date.parse(one.at) - Date.parse(other.at)).slice(-HISTORY);
}
