/// What was checked against the site: each element may say whether its shape was measured there, by whom, when and how.

import { csvText } from '../../base/csv';
import { refuse } from '../../base/refusal';
import { dropSet } from '../model/project/info';
import { parseDay } from '../planning/days';
import { op } from '../write/operation';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';

export const VERIFY_PSET = 'Orvane_Verification';
export const ASBUILT_PSET = 'Orvane_AsBuilt';
const ASBUILT_FORMAT = 'orvane-asbuilt 1';
export const FIELD_LOD = 500;
export const STATES = ['unverified', 'checked', 'field-verified'] as const;
export type State = (typeof STATES)[number];
export const METHODS = ['tape', 'laser', 'total-station', 'scan', 'photo'] as const;
export const SOURCES = ['drawing', 'survey', 'scan', 'assumed'] as const;
/**
 * Counted in UTF-16 units by `slice`. They hold both for the records of elements and for the
 * statement on the project.
 */
const LIMITS = { by: 120, note: 500 };

export interface Verification {
  state: State;
  by: string;
  on: string; // "2026-09-22"
  method: string;
  source: string;
  note: string;
}

/**
 * A value that is no string becomes '' and is not converted, so the number 5 as a note is lost.
 * Line breaks and tabs turn into single spaces before the cut, so they take up little of the
 * limit.
 */
const text = (value: unknown, most: number): string => (typeof value === 'string' ? value.replace(/[\p{Cc}\s]+/gu, ' ').trim().slice(0, most) : '');
const oneOf = (list: readonly string[], value: unknown): string => list.find((each) => each === value) ?? '';

/// A record out of a form or out of a property set; nothing without a known state.
export function cleanRecord(raw: unknown): Verification | null {
  const given = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
  // A form sends `state`, while `rowsOf` writes `State`, so both spellings are looked up. The
  // small one wins unless it is null or undefined; an empty string there still hides the capital
  // one.
  const field = (name: string) => given[name] ?? given[name[0].toUpperCase() + name.slice(1)];
  const state = STATES.find((each) => each === field('state'));
  if (!state) return null;
  const on = text(field('on'), 10);
  // The day was cut to 10 characters first, so "2026-09-22T08:00" is judged as "2026-09-22"; one
  // that `parseDay` gives nothing for becomes ''. A method stays only with field-verified: a
  // checked record given `laser` loses it.
  return { state, by: text(field('by'), LIMITS.by), on: parseDay(on) === undefined ? '' : on, method: state === 'field-verified' ? oneOf(METHODS, field('method')) : '', source: oneOf(SOURCES, field('source')), note: text(field('note'), LIMITS.note) };
}

/// The record of a new state. Where an element's shape came from stays known through all of them.
export function makeRecord(state: string, fields: Partial<Verification>, before: unknown): Verification {
  if (!STATES.includes(state as State)) refuse('verify.err.state');
  const old = cleanRecord(before);
  // The spread comes first so that `state` and `source` override what the fields hold. With an old
  // source of `survey` and none or an unknown one given, `survey` stays; who, when, method and
  // note are not carried over. The `!` relies on the refusal of unknown states above.
  const record = cleanRecord({ ...fields, state, source: oneOf(SOURCES, fields.source) || old?.source })!;
  // Leaves before the demands below, since this state needs nobody's name and no day. Both are
  // blanked even when given, while source and note stay.
  if (state === 'unverified') return { ...record, by: '', on: '' };
  if (!record.by) refuse('verify.err.by');
  if (!record.on) refuse('verify.err.on');
  if (state === 'field-verified' && !record.method) refuse('verify.err.method');
  return record;
}

/**
 * The names are those of `Verification` with a capital first letter, which is how `cleanRecord`
 * finds them again. `LevelOfDevelopment` is derived from the state and is not read back.
 */
const rowsOf = ({ state, by, on, method, source, note }: Verification): Row[] => [
  ['State', 'IFCLABEL', state], ['By', 'IFCLABEL', by], ['On', 'IFCLABEL', on], ['Method', 'IFCLABEL', method], ['Source', 'IFCLABEL', source], ['Note', 'IFCTEXT', note],
  ['LevelOfDevelopment', 'IFCLABEL', state === 'field-verified' ? `LOD ${FIELD_LOD}` : ''],
];

export const readRecord = (w: ModelWriter, id: number): Verification | null => cleanRecord(w.readPset(id, VERIFY_PSET));

/// Sets the record of elements, or takes it off with an empty state.
export const verify = (guids: readonly string[], state: State | '', fields: Partial<Verification> = {}) =>
  op((w) => {
    // Every guid is resolved before the first write, so one that is gone stops the operation with
    // no set changed. Duplicates fall away, and the check for an empty list is what lets `ids[0]`
    // be used below.
    const ids = [...new Set(guids)].map((guid) => w.productByGuid(guid) ?? refuse('model.err.gone'));
    if (!ids.length) refuse('model.err.gone');
    for (const id of ids) {
      // Reads each element's own old set, so elements with different sources keep them in one
      // call. What `makeRecord` refuses depends on `state` and `fields` alone, so a refusal comes
      // at the first element, before any write.
      if (state) w.upsertPset(id, VERIFY_PSET, rowsOf(makeRecord(state, fields, w.readPset(id, VERIFY_PSET))));
      else dropSet(w, id, VERIFY_PSET);
    }
    return { id: ids[0], ids };
  });

export interface Summary {
  total: number;
  none: number;
  unverified: number;
  checked: number;
  fieldVerified: number;
}

export function summary(records: readonly (Verification | null)[]): Summary {
  // A null record has the state undefined through `?.`, so `count(undefined)` gives the elements
  // without a record. The four counts add up to the total: [null, checked, checked] gives 3 in
  // all, 1 none and 2 checked.
  const count = (state: State | undefined) => records.filter((record) => record?.state === state).length;
  return { total: records.length, none: count(undefined), unverified: count('unverified'), checked: count('checked'), fieldVerified: count('field-verified') };
}

/// Writes on the project how much of it was measured on site, and what that means.
export const stateAsBuilt = (given: Summary, { by = '', on = '', note = '' }: { by?: string; on?: string; note?: string }) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('verify.err.noproject');
    // This sentence repeats the state's name as plain text, so it has to change along with
    // `STATES` and with what `rowsOf` writes.
    const statement = `Each element measured on site carries the property set ${VERIFY_PSET} with State field-verified, who, when and how. An element without that set, or with another State, was not measured on site.`;
    // The counts are written as the caller gave them and are not taken from the model again, so
    // `given` must be fresh.
    w.upsertPset(project, ASBUILT_PSET, [
      ['Format', 'IFCLABEL', ASBUILT_FORMAT], ['Status', 'IFCLABEL', 'As built'], ['Date', 'IFCLABEL', parseDay(on) === undefined ? '' : on], ['By', 'IFCLABEL', text(by, LIMITS.by)],
      ['Elements', 'IFCINTEGER', given.total], ['FieldVerified', 'IFCINTEGER', given.fieldVerified], ['Checked', 'IFCINTEGER', given.checked], ['Unverified', 'IFCINTEGER', given.unverified], ['NotStated', 'IFCINTEGER', given.none],
      ['Statement', 'IFCTEXT', statement], ['Note', 'IFCTEXT', text(note, LIMITS.note)],
    ]);
    return { id: project, ids: [project] };
  });

export interface VerifiedRow {
  guid: string;
  cls: string;
  name: string;
  level: string;
  record: Verification | null;
}
const HEAD = ['GlobalId', 'Class', 'Name', 'Level', 'State', 'By', 'On', 'Method', 'Source', 'Note'];

/**
 * The cells follow the order of `HEAD`, so another `head` may rename columns but not move them. An
 * element without a record keeps its row, with its last six cells undefined.
 */
export const verifiedCsv = (list: readonly VerifiedRow[], head: readonly string[] = HEAD): string =>
  csvText([head, ...list.map(({ guid, cls, name, level, record }) => [guid, cls, name, level, record?.state, record?.by, record?.on, record?.method, record?.source, record?.note])]);
