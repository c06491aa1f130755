/// Property sets that a project defines itself: named sets of typed fields with starting values. Each action gives
/// the next list and what changes on the elements that carry the sets; it changes neither the list nor the model.

export const FIELD_KINDS = ['text', 'number', 'length', 'yesno', 'choice'] as const;
/**
 * startValue and checkValue treat a kind they don't name, such as length, as a number; a new kind
 * would fall there too.
 */
export type FieldKind = (typeof FIELD_KINDS)[number];
export type FieldValue = string | number | boolean;

export interface OwnField {
  name: string;
  kind: FieldKind;
  start: FieldValue; // of a length, in the file's unit
  list?: string[]; // of a choice
}

export interface OwnSet {
  name: string;
  fields: OwnField[];
}

export interface OwnSets {
  sets: OwnSet[];
}

/// What an element holds: the sets by their names in the list, each with its values by property.
export interface Holder {
  guid: string;
  /**
   * A null value still counts as a property that is there: keyOf looks at the keys, so renameSet
   * and splitSet don't put a starting value over it.
   */
  sets: Record<string, Record<string, FieldValue | null>>;
}

/// One step on one element. Without `prop`, the whole set is dropped or renamed. A moved property keeps
/// everything that the file says of it.
export type Change =
  | { do: 'put'; guid: string; set: string; prop: string; value: FieldValue; kind: FieldKind }
  | { do: 'drop'; guid: string; set: string; prop?: string }
  | { do: 'rename'; guid: string; set: string; prop?: string; to: string }
  | { do: 'move'; guid: string; set: string; prop: string; to: string };

/**
 * makeField returns this in place of a field; callers tell the two apart by `ok`, which a field
 * doesn't have.
 */
export interface Refused {
  ok: false;
  code: string;
  field?: string;
  error: string;
}

/**
 * List and changes belong together: with just one of them stored, the elements and the list could
 * disagree on names.
 */
export type Result = { ok: true; project: OwnSets; changes: Change[] } | Refused;

export interface FieldDescription {
  name?: unknown;
  kind?: unknown;
  start?: unknown;
  list?: unknown;
}

export const MAX_NAME = 80;

/**
 * Decides both lookup and uniqueness, so 'Care' and ' care ' are one name for sets and fields.
 */
export const same = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();
const no = (code: string, field?: string): Refused => ({ ok: false, code, error: field ? `${code}: ${field}` : code, ...(field !== undefined && { field }) });
const done = (sets: OwnSet[], changes: Change[] = []): Result => ({ ok: true, project: { sets }, changes });
/**
 * Gives the list's own object, which the actions then compare with === to replace or skip it.
 */
const setOf = ({ sets }: OwnSets, name: string) => sets.find((set) => same(set.name, name));
const fieldOf = ({ fields }: OwnSet, name: string) => fields.find((field) => same(field.name, name));

/// Why a set can't have a name: the standard's names and the suite's own sets mean something else.
export function nameProblem(name: string): string {
  const text = name.trim();
  if (!text) return 'setname';
  if (text.length > MAX_NAME) return 'setlong';
  // The underscore is part of the reserved prefix: 'PSET_Wall' is refused, 'Psetting' passes.
  // Callers take the empty text as no problem.
  return /^(pset|qto|orvane)_/i.test(text) ? 'setreserved' : '';
}

// ---- fields and values

export function startValue({ kind, start, list = [] }: { kind: FieldKind; start?: unknown; list?: readonly string[] }): FieldValue {
  // A start is never refused but falls back to a default, here false: even 'yes' starts as false,
  // though checkValue takes it as true.
  if (kind === 'yesno') return start === true || start === 'true';
  if (kind === 'choice') return list.find((each) => each === start) ?? list[0] ?? '';
  if (kind === 'text') return start === null || start === undefined ? '' : String(start);
  const number = start === '' || start === null || start === undefined ? 0 : numberOf(start);
  return Number.isFinite(number) ? number : 0;
}

/**
 * The first comma is read as the decimal sign: '2,75' is 2.75. Blank text must become NaN here, as
 * Number('') would be 0 and pass for a typed value.
 */
const numberOf = (value: unknown) => (typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value.trim().replace(',', '.')) : NaN);

export function makeField({ name, kind, start, list }: FieldDescription): OwnField | Refused {
  const text = String(name ?? '').trim();
  if (!text) return no('name');
  if (text.length > MAX_NAME) return no('namelong', text);
  const known = FIELD_KINDS.find((each) => each === kind);
  if (!known) return no('badkind', text);
  if (known !== 'choice') return { name: text, kind: known, start: startValue({ kind: known, start }) };
  // Trimming comes before the Set, so that ' a' and 'a' make one entry. Case is kept: 'A' and 'a'
  // are two.
  const entries = [...new Set((Array.isArray(list) ? list : []).map((each) => String(each ?? '').trim()).filter(Boolean))];
  return entries.length ? { name: text, kind: known, start: startValue({ kind: known, start, list: entries }), list: entries } : no('nolist', text);
}

const YES_NO: Record<string, boolean | undefined> = { yes: true, true: true, 1: true, y: true, no: false, false: false, 0: false, n: false };

export function checkValue(field: Pick<OwnField, 'kind' | 'list'>, typed: unknown): { value: FieldValue } | { code: string } {
  switch (field.kind) {
    case 'yesno': {
      const value = typeof typed === 'boolean' ? typed : YES_NO[String(typed ?? '').trim().toLowerCase()];
      return value === undefined ? { code: 'valyesno' } : { value };
    }
    case 'choice': {
      // Must match an entry exactly, case and spaces included.
      const value = field.list?.find((each) => each === typed);
      return value === undefined ? { code: 'valchoice' } : { value };
    }
    case 'text':
      return { value: String(typed ?? '') };
    // A number or a length. The length is still in the unit it was typed in; setValue converts it.
    default: {
      const value = numberOf(typed);
      return Number.isFinite(value) ? { value } : { code: 'valnumber' };
    }
  }
}

export interface LengthUnits {
  displayMm?: number; // of the unit that lengths are typed in
  fileMm?: number; // of the file's
}

/**
 * Twelve digits cut off binary noise: 3 in units of 0.1 mm would otherwise give
 * 0.30000000000000004 in a file of millimetres. A unit left out counts as 1 mm.
 */
export const inFileUnits = (value: number, { displayMm = 1, fileMm = 1 }: LengthUnits): number => Number(((value * displayMm) / fileMm).toPrecision(12));

// ---- actions

export function addSet(project: OwnSets, name: string, described: readonly FieldDescription[] = []): Result {
  const problem = nameProblem(name);
  if (problem) return no(problem);
  if (setOf(project, name)) return no('setexists');
  const fields: OwnField[] = [];
  for (const each of described) {
    const field = makeField(each);
    // One bad field refuses the whole set, unlike in cleanOwnSets, which leaves out just that
    // field.
    if ('ok' in field) return field;
    if (fields.some((other) => same(other.name, field.name))) return no('dupfield', field.name);
    fields.push(field);
  }
  // No changes, as the set is only defined here; putSet gives it to elements.
  return done([...project.sets, { name: name.trim(), fields }]);
}

/// The elements' sets are renamed as they stand: a set that came with the file may hold more than the fields.
export function renameSet(project: OwnSets, name: string, to: string, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const problem = nameProblem(to);
  if (problem) return no(problem);
  const next = to.trim();
  // The set itself is left out of the comparison, so 'care' can be renamed to 'Care'.
  if (project.sets.some((other) => other !== set && same(other.name, next))) return no('setexists');
  // The order counts: the puts name the set by its new name, so the rename must come first.
  // Otherwise they would start a second set, which the rename then replaces in applyToHolders.
  // Fields that an element lacks are filled in with their starts.
  const changes = holding(holders, set).flatMap(({ guid, values }): Change[] => [
    { do: 'rename', guid, set: set.name, to: next },
    ...set.fields.filter((field) => keyOf(values, field.name) === undefined).map((field) => starting(guid, next, field)),
  ]);
  return done(project.sets.map((each) => (each === set ? { ...set, name: next } : each)), changes);
}

/**
 * Elements that carry the set already are passed over, so their values stay and fields they lack
 * aren't filled in. A set without fields yields no changes at all.
 */
export function putSet(project: OwnSets, name: string, guids: readonly string[], holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const have = new Set(holding(holders, set).map(({ guid }) => guid));
  return done(project.sets, [...new Set(guids)].filter((guid) => !have.has(guid)).flatMap((guid) => set.fields.map((field) => starting(guid, set.name, field))));
}

export function setValue(project: OwnSets, name: string, fieldName: string, typed: unknown, guids: readonly string[], units: LengthUnits, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const field = fieldOf(set, fieldName);
  if (!field) return no('nofield', fieldName);
  const checked = checkValue(field, typed);
  if ('code' in checked) return no(checked.code, field.name);
  const value = field.kind === 'length' ? inFileUnits(Number(checked.value), units) : checked.value;
  const wanted = new Set(guids);
  // A wanted element without the set is passed over in silence; setting a value doesn't give it
  // the set.
  const changes = holding(holders, set).flatMap(({ guid }): Change[] => (wanted.has(guid) ? [{ do: 'put', guid, set: set.name, prop: field.name, value, kind: field.kind }] : []));
  return done(project.sets, changes);
}

export function addField(project: OwnSets, name: string, described: FieldDescription, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const field = makeField(described);
  if ('ok' in field) return field;
  if (fieldOf(set, field.name)) return no('fieldexists', field.name);
  // The start is put on each carrying element passed in, even over a property of that name which
  // came with the file. With no holders, only the list gains the field.
  return done(withFields(project, set, [...set.fields, field]), holding(holders, set).map(({ guid }) => starting(guid, set.name, field)));
}

export function renameField(project: OwnSets, name: string, fieldName: string, to: string, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const field = fieldOf(set, fieldName);
  if (!field) return no('nofield', fieldName);
  const next = to.trim();
  // An empty name and one that is too long share this code, unlike in makeField.
  if (!next || next.length > MAX_NAME) return no('name');
  if (set.fields.some((other) => other !== field && same(other.name, next))) return no('fieldexists', next);
  const fields = set.fields.map((each) => (each === field ? { ...field, name: next } : each));
  return done(withFields(project, set, fields), holding(holders, set).map(({ guid }): Change => ({ do: 'rename', guid, set: set.name, prop: field.name, to: next })));
}

export function removeField(project: OwnSets, name: string, fieldName: string, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const field = fieldOf(set, fieldName);
  if (!field) return no('nofield', fieldName);
  const fields = set.fields.filter((each) => each !== field);
  // The last field may go too; applyToHolders then takes the set off an element that has no other
  // property in it.
  return done(withFields(project, set, fields), holding(holders, set).map(({ guid }): Change => ({ do: 'drop', guid, set: set.name, prop: field.name })));
}

/// Moves fields into a new set; at least one stays.
export function splitSet(project: OwnSets, name: string, fieldNames: readonly string[], to: string, holders: readonly Holder[]): Result {
  const set = setOf(project, name);
  if (!set) return no('noset');
  const problem = nameProblem(to);
  if (problem) return no(problem);
  if (setOf(project, to)) return no('setexists');
  // Holds the list's own field objects, so a field named twice counts once. The size check below
  // relies on that.
  const moved = new Set<OwnField>();
  for (const each of fieldNames) {
    const field = fieldOf(set, each);
    if (!field) return no('nofield', each);
    moved.add(field);
  }
  if (!moved.size) return no('pickfield');
  if (moved.size === set.fields.length) return no('keepfield');
  const next = to.trim();
  // An element that lacks the property has nothing to move and gets the start in the new set
  // instead.
  const changes = holding(holders, set).flatMap(({ guid, values }) =>
    [...moved].map((field): Change => (keyOf(values, field.name) === undefined ? starting(guid, next, field) : { do: 'move', guid, set: set.name, prop: field.name, to: next })),
  );
  return done([...withFields(project, set, set.fields.filter((each) => !moved.has(each))), { name: next, fields: [...moved] }], changes);
}

/**
 * A length's start is in the file's unit already, so it goes in unconverted.
 */
const starting = (guid: string, set: string, { name, kind, start }: OwnField): Change => ({ do: 'put', guid, set, prop: name, value: start, kind });
/**
 * Finds the set by identity: it must come from this very list, or nothing is replaced.
 */
const withFields = ({ sets }: OwnSets, set: OwnSet, fields: OwnField[]) => sets.map((each) => (each === set ? { ...set, fields } : each));
/**
 * Set names are matched exactly here, unlike property names: holders must be keyed by the list's
 * spelling, not the file's.
 */
const holding = (holders: readonly Holder[], { name }: OwnSet) => holders.flatMap(({ guid, sets }) => (Object.hasOwn(sets, name) ? [{ guid, values: sets[name] }] : []));
/**
 * Returns the spelling that the element uses, which may differ in case from the field's.
 */
const keyOf = (values: Record<string, unknown>, name: string) => Object.keys(values).find((each) => same(each, name));

/// The holders as they are after some changes.
export function applyToHolders(holders: readonly Holder[], changes: readonly Change[]): Holder[] {
  // The clone keeps the caller's holders as they were, since the steps below alter the records in
  // place.
  const next = new Map(structuredClone(holders as Holder[]).map((each) => [each.guid, each]));
  for (const change of changes) {
    const { guid, set } = change;
    // An element not among the holders gets a record, as putSet may name one that carries no set
    // yet.
    const sets = (next.get(guid) ?? next.set(guid, { guid, sets: {} }).get(guid)!).sets;
    if (change.do === 'put') {
      const values = (sets[set] ??= {});
      values[keyOf(values, change.prop) ?? change.prop] = change.value;
      continue;
    }
    const values = sets[set];
    if (!values) continue;
    if (change.prop === undefined) {
      // Deleted before it is set again, so that a rename to the very same name keeps the values.
      // The same goes for a property below.
      delete sets[set];
      if (change.do === 'rename') sets[change.to] = values;
      continue;
    }
    const key = keyOf(values, change.prop);
    if (key === undefined) continue;
    const value = values[key];
    delete values[key];
    if (change.do === 'rename') values[change.to] = value;
    else {
      // The property keeps its own spelling in the new set, which the first move or put creates.
      if (change.do === 'move') (sets[change.to] ??= {})[key] = value;
      // A drop or move that takes the last property takes the set with it, so no empty set stays
      // behind.
      if (!Object.keys(values).length) delete sets[set];
    }
  }
  return [...next.values()];
}

/// The list in a stored text; whatever isn't part of one is left out.
export function cleanOwnSets(stored: unknown): OwnSets {
  let raw = stored;
  if (typeof raw === 'string') {
    try {
      raw = JSON.parse(raw);
    } catch {
      return { sets: [] };
    }
  }
  const list = typeof raw === 'object' && raw !== null && 'sets' in raw && Array.isArray(raw.sets) ? (raw.sets as ({ name?: unknown; fields?: unknown } | null)[]) : [];
  const sets: OwnSet[] = [];
  for (const each of list) {
    const name = typeof each?.name === 'string' ? each.name.trim() : '';
    // The first of two sets with the same name wins, and stored names obey the same rules as typed
    // ones.
    if (nameProblem(name) || sets.some((other) => same(other.name, name))) continue;
    const fields: OwnField[] = [];
    for (const described of Array.isArray(each?.fields) ? (each.fields as (FieldDescription | null)[]) : []) {
      // A null entry turns into an empty description, which makeField refuses for want of a name.
      const field = makeField(described ?? {});
      if (!('ok' in field) && !fields.some((other) => same(other.name, field.name))) fields.push(field);
    }
    // A set stays even when none of its fields could be kept.
    sets.push({ name, fields });
  }
  return { sets };
}
