/// The electrical exchange document: the sources, panels, circuits, cables and loads of an installation as JSON. Whoever
/// draws the installation and whoever works it out send it back and forth with the same ids, and each takes what changed.
/// What a program doesn't know of a record travels through it untouched.

export const FORMAT = 'wj-elecx';
export const VERSION = 1;
export const KINDS = ['sources', 'panels', 'circuits', 'cables', 'loads'] as const;
export type Kind = (typeof KINDS)[number];
export const DEVICE_KINDS = ['mcb', 'breaker', 'relay', 'fuse', 'rcd', 'switch', 'other'] as const;

export interface Device {
  kind: (typeof DEVICE_KINDS)[number];
  ratingA: number | null;
  curve: string;
  points?: [number, number][]; // current and time
  [more: string]: unknown;
}

export interface Item {
  id: string;
  name?: string;
  [field: string]: unknown;
}

export interface Document extends Record<Kind, Item[]> {
  format: typeof FORMAT;
  version: number;
  origin: { app: string; tool: string; file: string; at: string };
  [more: string]: unknown;
}

/// Which fields of each list a program carries. What it doesn't carry it can't have changed.
export type Carried = Partial<Record<Kind, readonly string[]>>;

/// What the model of a building carries. Its boards don't say what feeds them.
export const BIM_FIELDS: Carried = {
  panels: ['name', 'tag'],
  circuits: ['panel', 'number', 'name', 'poles', 'phase', 'device.ratingA', 'loads'],
  cables: ['material', 'sizeMm2', 'lengthM'],
  loads: ['name', 'kind', 'watts'],
};

/// Names that would reach into every object of the page.
const UNSAFE = new Set(['__proto__', 'prototype', 'constructor']);

type Fields = Record<string, unknown>;
const isFields = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Numbers pass as text, so a circuit number 3 becomes "3"; anything but a string or a number
 * becomes empty.
 */
const text = (value: unknown, most = 200): string => (typeof value === 'string' || typeof value === 'number' ? String(value).slice(0, most) : '');
const number = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null);

/// A copy without unsafe names, at every depth.
function safe(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(safe);
  if (!isFields(value)) return value;
  return Object.fromEntries(Object.entries(value).filter(([key]) => !UNSAFE.has(key)).map(([key, each]) => [key, safe(each)]));
}

export function device(given: unknown): Device {
  const { points, ...record } = isFields(given) ? (safe(given) as Fields) : {};
  // Both numbers of a pair must be above zero: of [[10, 5], [0, 1], ['x', 2]] the first pair is
  // left. Null means there was no list, which differs from an empty one.
  const pairs = Array.isArray(points) ? points.filter((pair): pair is [number, number] => Array.isArray(pair) && (number(pair[0]) ?? 0) > 0 && (number(pair[1]) ?? 0) > 0).map(([amps, time]): [number, number] => [amps, time]) : null;
  return { ...record, kind: DEVICE_KINDS.find((kind) => kind === record.kind) ?? 'other', ratingA: number(record.ratingA), curve: text(record.curve, 12), ...(pairs && { points: pairs }) };
}

/// "L3L1" is AC, "RST" and "3P" are ABC.
export function phaseLetters(value: unknown): string {
  const given = text(value).toUpperCase().replace(/\s/g, '');
  if (given === '3P' || given === '3') return 'ABC';
  // L with a digit goes first, then R, S and T: "L3L1" becomes "CA".
  const letters = given.replace(/L([123])/g, (_, n: string) => 'ABC'[Number(n) - 1]).replace(/[RST]/g, (letter) => 'ABC'['RST'.indexOf(letter)]);
  // Picking from ABC puts the letters in order and drops repeats, so "CA" comes out as "AC".
  return [...'ABC'].filter((letter) => letters.includes(letter)).join('');
}

/**
 * The arrow keeps the index of map from reaching text as its length limit, which would empty the
 * first entry.
 */
const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map((each) => text(each)).filter(Boolean) : []);

/// The known fields of each list, when a record has them.
const SHAPES: Record<Kind, Record<string, (value: unknown) => unknown>> = {
  sources: { name: text, kind: text, volts: number, phases: number, earthing: text, kva: number, ukPct: number },
  panels: { name: text, tag: text, fedFrom: text },
  circuits: { panel: text, number: text, name: text, poles: number, phase: phaseLetters, feeds: text, device, loads: texts, cable: text },
  cables: { material: text, insulation: text, sizeMm2: number, peMm2: number, lengthM: number, parallel: number },
  loads: { name: text, kind: text, watts: number, pf: number, qty: number },
};

/**
 * Brings whatever comes into the shape of a document, and a value that isn't an object gives one
 * with empty lists. It builds new records and leaves its input as it was.
 */
export function clean(given: unknown): Document {
  const doc = isFields(given) ? (safe(given) as Fields) : {};
  const origin = isFields(doc.origin) ? doc.origin : {};
  const lists = Object.fromEntries(
    KINDS.map((kind) => [
      kind,
      (Array.isArray(doc[kind]) ? doc[kind] : []).filter(isFields).map((record): Item => {
        // A known field is read just where the record has it. Filling the others in would make a
        // field nobody sent look like a change in diff.
        const known = Object.entries(SHAPES[kind]).flatMap(([field, read]) => (Object.hasOwn(record, field) ? [[field, read(record[field])]] : []));
        return { ...record, ...Object.fromEntries(known), id: text(record.id) };
      }),
    ]),
  ) as Record<Kind, Item[]>;
  // Unknown fields of the document stay, but the given version is overwritten, so fromText has to
  // look at it before cleaning.
  return { ...doc, format: FORMAT, version: VERSION, origin: { app: text(origin.app, 40), tool: text(origin.tool, 40), file: text(origin.file), at: text(origin.at, 40) }, ...lists };
}

export function same(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  // The tolerance is 1e-9 up to a size of 1 and grows with the numbers beyond: 0.1 + 0.2 and 0.3
  // are the same, 10 and 16 aren't.
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  // Equal counts make it enough to look up the keys of one side. Lists are compared by position,
  // so their order counts.
  return keys.length === Object.keys(b).length && keys.every((key) => Object.hasOwn(b, key) && same((a as Fields)[key], (b as Fields)[key]));
}

/// Nested objects as dotted fields; lists stay whole.
function flat(record: Fields, before = ''): Map<string, unknown> {
  const found = new Map<string, unknown>();
  for (const [key, value] of Object.entries(record)) {
    // A device with a ratingA of 10 gives device.ratingA with 10; an empty object leaves no entry
    // at all.
    if (isFields(value)) for (const [path, each] of flat(value, `${before}${key}.`)) found.set(path, each);
    else found.set(before + key, value);
  }
  return found;
}

export interface Change {
  kind: Kind;
  id: string;
  change: 'added' | 'changed' | 'removed';
  name: string;
  fields: { field: string; from: unknown; to: unknown }[];
}

/// What `theirs` has otherwise. Where `only` is given, a list that it lacks is left alone, and so are other fields.
export function diff(mine: unknown, theirs: unknown, only: Carried | null = null): Change[] {
  // Both sides are cleaned first, so that "L3L1" here and "AC" there is no change.
  const [own, other] = [clean(mine), clean(theirs)];
  return KINDS.flatMap((kind): Change[] => {
    if (only && !only[kind]) return [];
    const carried = only?.[kind] && new Set(only[kind]);
    // Of records with the same id the last one stays in the map, which merge has to match.
    const [have, come] = [own, other].map((doc) => new Map(doc[kind].map((record) => [record.id, record])));
    const named = (record: Item) => text(record.name) || text(record.number);
    return [
      ...[...come].flatMap(([id, record]): Change[] => {
        const before = have.get(id);
        if (!before) return [{ kind, id, change: 'added', name: named(record), fields: [] }];
        const [from, to] = [flat(before), flat(record)];
        // The fields of both sides are gone through, so one that theirs lacks shows up too, with
        // null as its new value.
        const fields = [...new Set([...from.keys(), ...to.keys()])]
          .filter((field) => (!carried || carried.has(field)) && !same(from.get(field) ?? null, to.get(field) ?? null))
          .map((field) => ({ field, from: from.get(field) ?? null, to: to.get(field) ?? null }));
        return fields.length ? [{ kind, id, change: 'changed', name: text(record.name) || text(before.name), fields }] : [];
      }),
      ...[...have].flatMap(([id, record]): Change[] => (come.has(id) ? [] : [{ kind, id, change: 'removed', name: named(record), fields: [] }])),
    ];
  });
}

/// `mine` with the changes that were picked: "circuits:ID", or "circuits:ID:device.ratingA" for one field.
export function merge(mine: unknown, theirs: unknown, picks: ReadonlySet<string> | null = null, only: Carried | null = null): Document {
  const doc = structuredClone(clean(mine));
  const other = clean(theirs);
  // The changes are worked out anew, so picks must come from a diff of the same documents with the
  // same only.
  for (const { kind, id, change, fields } of diff(mine, theirs, only)) {
    // Records that were added or removed are taken whole or not at all; the key of a field does
    // nothing for them.
    const whole = !picks || picks.has(`${kind}:${id}`);
    if (change === 'added' && whole) doc[kind].push(structuredClone(other[kind].find((record) => record.id === id)!));
    if (change === 'removed' && whole) doc[kind] = doc[kind].filter((record) => record.id !== id);
    if (change !== 'changed') continue;
    // The last record of this id is the one that diff compared.
    const record = doc[kind].findLast((each) => each.id === id)!;
    // With circuits:c1:device.ratingA picked, the rating goes from 10 to 16 and the name stays as
    // it was. A field gone from theirs is set to null, not deleted.
    for (const { field, to } of fields) if (whole || picks!.has(`${kind}:${id}:${field}`)) setPath(record, field.split('.'), structuredClone(to));
  }
  return doc;
}

function setPath(record: Fields, [first, ...rest]: string[], value: unknown): void {
  if (!rest.length) record[first] = value;
  else setPath(isFields(record[first]) ? record[first] : ((record[first] = {}) as Fields), rest, value);
}

export interface ReadFault {
  code: 'json' | 'format' | 'version' | 'id';
  about: string;
  message: string;
}
type Words = (key: string, values?: Record<string, unknown>) => string;

/**
 * Stops at the first fault, so errors holds one entry or none, and doc is null unless ok is true.
 */
export function fromText(given: string, t: Words): { ok: boolean; doc: Document | null; errors: ReadFault[] } {
  const no = (code: ReadFault['code'], values: Record<string, unknown> = {}, about = '') => ({ ok: false, doc: null, errors: [{ code, about, message: t(`elecx.err.${code}`, values) }] });
  let value: unknown;
  try {
    value = JSON.parse(given);
  } catch (error) {
    return no('json', { why: (error instanceof Error ? error.message : String(error)).slice(0, 120) });
  }
  if (!isFields(value) || value.format !== FORMAT) return no('format');
  // A lower version passes and comes out marked with the present one.
  if (typeof value.version !== 'number' || value.version > VERSION) return no('version');
  const doc = clean(value);
  for (const kind of KINDS) {
    const ids = doc[kind].map(({ id }) => id);
    // An id is wrong when it is empty or stands earlier in the list: in a, b, a the third is found
    // at 0 and not at 2. An empty id is falsy, hence the test against undefined below.
    const wrong = ids.find((id, at) => !id || ids.indexOf(id) !== at);
    if (wrong !== undefined) return no('id', { list: kind, id: wrong }, kind);
  }
  return { ok: true, doc, errors: [] };
}
