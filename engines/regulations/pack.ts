/// A pack: the rules of one place with their limits and clauses. Anybody can write one, so everything in it is cleaned,
/// and its faults are told in sentences for its author.

import { cleanNotes, cleanProcess, cleanSubmission, isHttps, isRecord, listOf, textOf, type Notes, type Process, type Submission } from './sections';

export const RULE_OPS = ['<=', '>=', 'between'] as const;
const UNITS = ['mm', 'm2', 'deg', 'ratio', 'count', 'lux', 'W/m2K', 'm2K/W', '%'];

/**
 * Which limits are set depends on `op`: `min` and `max` for "between", `value` for the other two.
 * `ruleOf` sees to this, and `ruleBounds` reads them back the same way.
 */
export interface Rule {
  id: string; // "stair.riser.max"; its first word is the group
  label: string;
  clause: string;
  note: string;
  op: (typeof RULE_OPS)[number];
  unit: string;
  value?: number;
  min?: number;
  max?: number;
  /**
   * Never taken from the document: `ruleOf` doesn't copy it, and it is filled in when packs are
   * joined into a profile.
   */
  from?: string; // pack of a chain that set it
  overrides?: { from: string; clause: string } | null;
}

export interface Table {
  name: string;
  kind: string;
  data: { rows: unknown[] };
}

export interface Pack {
  id: string;
  name: string;
  edition: string;
  /**
   * Null when the document gives no finite number; such a pack can't be pinned to a version.
   */
  version: number | null;
  jurisdiction: { country: string; region: string; name: string };
  review: { state: string };
  base: string; // pack that it builds on, or empty
  /**
   * Spelled `in_force` in the document, so a pack written out again has to be renamed back.
   */
  inForce: string;
  authority: string;
  source: string; // https address, or empty
  rules: Record<string, Rule>;
  tables: Table[];
  covers: string[]; // kinds of buildings
  engineerReview?: { text: string; low: number; high: number; currency: string; source: string };
  process?: Process;
  notes?: Notes;
  submission?: Submission;
}

/**
 * Neither this form nor that of a rule allows a colon, which lets "pack:rule" be split without
 * doubt.
 */
export const PACK_ID = /^[a-z0-9][a-z0-9-]{1,47}$/;
export const RULE_ID = /^[a-z0-9.]{3,60}$/;
/**
 * What goes beyond these counts is cut off, which bounds the work and the list of errors for a
 * huge document.
 */
const MOST = { rules: 1000, tables: 50, rows: 2000, errors: 200 };

/**
 * Errors may be present with `ok: true` as well: they then tell of sections that were left out.
 */
export type Cleaned = { ok: true; pack: Pack; errors: string[] } | { ok: false; pack: null; errors: string[] };

/// A section with faults is left out with them; a pack without a name, an id or anything to say is refused.
export function cleanPack(raw: unknown): Cleaned {
  const errors: string[] = [];
  const problem = (text: string) => void (errors.length < MOST.errors && errors.push(text));
  const refused = (): Cleaned => ({ ok: false, pack: null, errors });
  if (!isRecord(raw)) {
    problem('a pack is an object');
    return refused();
  }
  const id = typeof raw.id === 'string' ? raw.id : '';
  const name = textOf(raw.name, 120);
  const place = isRecord(raw.jurisdiction) ? raw.jurisdiction : {};
  const country = textOf(place.country, 2);
  if (!PACK_ID.test(id)) problem('id has 2 to 48 lower-case letters, digits and hyphens');
  if (!name) problem('name is missing');
  if (!/^[A-Z]{2}$/.test(country)) problem('jurisdiction.country has two upper-case letters');
  // All faults of the head are gathered before refusing, so the author sees them together. From
  // here on `errors` is empty, which the count in `bad` relies on.
  if (errors.length) return refused();

  const rules: Record<string, Rule> = {};
  // Rules may come as an object keyed by id or as a list whose rows carry their id. In the object
  // the key counts, and an `id` inside the value is ignored.
  const given = isRecord(raw.rules) ? Object.entries(raw.rules) : listOf(raw.rules).map((each): [string, unknown] => [isRecord(each) ? String(each.id) : '', each]);
  for (const [rule, value] of given.slice(0, MOST.rules)) {
    const clean = ruleOf(rule, value, problem);
    if (clean) rules[rule] = clean;
  }
  // Counts the faults of the rules alone, so it must be taken before the sections are read. One
  // bad rule refuses the whole pack, because a limit that is quietly missing would look like one
  // that doesn't exist; a bad section only drops out.
  const bad = errors.length;
  // Absent and null are no fault. A cleaner that returns null without having told why gets a
  // general sentence, so nothing is dropped in silence; that is what comparing the number of
  // errors before and after is for.
  const section = <T>(name: string, value: unknown, clean: (value: unknown, problem: (text: string) => void) => T | null): T | undefined => {
    if (value === undefined || value === null) return undefined;
    const before = errors.length;
    const found = clean(value, problem);
    // a fault in one step leaves the others
    return found ?? (errors.length > before ? undefined : (problem(`${name} can't be read`), undefined));
  };
  const process = section('process', raw.process, cleanProcess);
  const notes = section('notes', raw.notes, cleanNotes);
  const submission = section('submission', raw.submission, cleanSubmission);
  if (!Object.keys(rules).length && !process && !notes && !submission) problem('the pack has no rules');
  // The emptiness is tested again instead of looking at `errors`, which may by now hold faults of
  // sections that don't refuse the pack.
  if (bad || (!Object.keys(rules).length && !process && !notes && !submission)) return refused();

  const review = isRecord(raw.review) ? raw.review : {};
  const source = textOf(raw.source, 400);
  const engineer = isRecord(raw.engineerReview) ? raw.engineerReview : null;
  // A missing figure becomes NaN and fails the finite test below, which leaves out the whole
  // `engineerReview`. Figures written as strings, such as "500", pass.
  const [low, high] = [Number(engineer?.low), Number(engineer?.high)];
  return {
    ok: true,
    errors,
    pack: {
      id, name, edition: textOf(raw.edition, 80), version: typeof raw.version === 'number' && Number.isFinite(raw.version) ? raw.version : null,
      jurisdiction: { country, region: textOf(place.region, 80), name: textOf(place.name, 120) },
      review: { state: ['reviewed', 'draft'].find((state) => state === review.state) ?? 'draft' },
      base: typeof raw.base === 'string' && PACK_ID.test(raw.base) && raw.base !== id ? raw.base : '',
      inForce: textOf(raw.in_force, 40), authority: textOf(raw.authority, 200), source: isHttps(source) ? source : '',
      rules,
      tables: listOf(raw.tables, MOST.tables).flatMap((each) => (isRecord(each) && isRecord(each.data) ? [{ name: textOf(each.name, 120), kind: textOf(each.kind, 40), data: { rows: listOf(each.data.rows, MOST.rows) } }] : [])),
      covers: listOf(raw.covers, 20).map((each) => textOf(each, 80)).filter(Boolean),
      ...(engineer && isHttps(textOf(engineer.source, 400)) && Number.isFinite(low) && Number.isFinite(high) && { engineerReview: { text: textOf(engineer.text, 300), low, high, currency: textOf(engineer.currency, 3), source: textOf(engineer.source, 400) } }),
      ...(process && { process }), ...(notes && { notes }), ...(submission && { submission }),
    },
  };
}

/**
 * Builds the rule from known fields only, so anything else in the document is lost here. The
 * checks stop at the first fault, giving at most one sentence for each rule.
 */
function ruleOf(id: string, raw: unknown, problem: (text: string) => void): Rule | null {
  // Returns null so that a check can report and leave in one statement. The id is cut because it
  // has not been checked yet when the first fault is told.
  const fault = (text: string) => {
    problem(`rule ${id.slice(0, 60)}: ${text}`);
    return null;
  };
  if (!RULE_ID.test(id)) return fault('an id has 3 to 60 lower-case letters, digits and points');
  if (!isRecord(raw)) return fault('it is an object');
  const op = RULE_OPS.find((each) => each === raw.op);
  if (!op) return fault(`op is one of ${RULE_OPS.join(', ')}`);
  const unit = UNITS.find((each) => each === raw.unit);
  if (!unit) return fault(`unit is one of ${UNITS.join(', ')}`);
  const number = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
  const { value, min, max } = raw;
  const words = { id, label: textOf(raw.label, 120) || id, clause: textOf(raw.clause, 80), note: textOf(raw.note, 400), op, unit };
  // Equal bounds are allowed and ask for one exact value.
  if (op === 'between') return number(min) && number(max) && min <= max ? { ...words, min, max } : fault('it needs min and max');
  return number(value) ? { ...words, value } : fault('it needs a value');
}
