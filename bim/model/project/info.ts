/// Facts about the project that title blocks and documents print: client, addresses, numbers, dates. The core
/// ones are attributes of the IFC project. The others stand in property sets on it, one for each group, where
/// other programs see them too; a record beside them keeps the order, the kinds and the stable keys.
///
/// Property sets of other programs are shown as groups of their own and never written.

import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import type { LineScalar } from '../../ifc/types';
import type { Row } from '../../write/line-writer';
import { refsOf, type Plain } from '../../write/lines';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { readNumber, readYesNo } from '../cell-values';

export const INFO_KINDS = ['text', 'longtext', 'number', 'date', 'yesno', 'link'] as const;
export type InfoKind = (typeof INFO_KINDS)[number];
export type InfoValue = string | number | boolean | null;

export interface InfoField {
  key: string; // "client.name": stable, title blocks name the field by it
  name: string; // the label, and the property's name
  kind: InfoKind;
  value: InfoValue; // null is empty
  /// What the file holds where that is no value of the kind, or more than fits. It stays until the field gets
  /// another value.
  unread?: string;
}

export interface InfoGroup {
  id: string; // "project" holds the core fields first
  name: string;
  fields: InfoField[];
  foreign?: true; // another program's property set
}

export interface ProjectInfo {
  groups: InfoGroup[];
}

export const LIMITS = { groups: 40, fields: 100, name: 100, key: 49, text: 250, link: 2000, longtext: 4000 };

/// The fields that are attributes of the IFC project.
export const CORE: Readonly<Record<string, string>> = { 'project.name': 'Name', 'project.longname': 'LongName', 'project.phase': 'Phase' };

const INDEX_PSET = 'Orvane_ProjectInfo';
const OWN_NAME = 'Orvane_Info_';

/// What a new project starts with, by group. The texts of "pi.group." and "pi.field." name them.
const STARTERS: Record<string, Record<string, InfoKind>> = {
  project: { number: 'text', start: 'date', completion: 'date', website: 'link' },
  client: { name: 'text', contact: 'text', address: 'longtext', phone: 'text', email: 'text' },
  site: { address: 'longtext', parcel: 'text', area: 'number', listed: 'yesno' },
  office: { name: 'text', architect: 'text', address: 'longtext', phone: 'text', email: 'text' },
  permit: { authority: 'text', reference: 'text', submitted: 'date', granted: 'date' },
};

export const isCore = (key: string): boolean => Object.hasOwn(CORE, key);

export const limitOf = (kind: InfoKind): number => (kind === 'link' ? LIMITS.link : kind === 'longtext' ? LIMITS.longtext : LIMITS.text);

// ---- values

/// The value that a field gets from a stored or imported one.
export function storedValue(kind: InfoKind, value: Plain | undefined): InfoValue {
  if (value === null || value === undefined || value === '') return null;
  if (kind === 'yesno') return typeof value === 'boolean' ? value : readYesNo(String(value));
  if (kind === 'number') return typeof value === 'number' ? value : readNumber(String(value).trim());
  return checkInfoValue(kind, value) ?? String(value).slice(0, LIMITS.text);
}

/// A text in the form that its kind asks for, or null when it isn't one.
function checkInfoValue(kind: InfoKind, value: Plain): string | null {
  const text = String(value);
  if (text.length > limitOf(kind)) return null;
  if (kind !== 'date') return text;
  const day = /^(\d{4}-\d\d-\d\d)(T.*)?$/.exec(text.trim())?.[1];
  return day && !Number.isNaN(Date.parse(day)) ? day : null;
}

const VALUE_TYPE: Record<InfoKind, string> = { yesno: 'IFCBOOLEAN', number: 'IFCREAL', text: 'IFCLABEL', date: 'IFCLABEL', longtext: 'IFCTEXT', link: 'IFCTEXT' };

// ---- reading

/// Every property set on an object: its name, and its values by property name.
export function allSets(w: ModelWriter, project: number): Map<string, Map<string, Plain>> {
  const sets = new Map<string, Map<string, Plain>>();
  for (const { def } of w.defs(project)) {
    const name = w.psetName(def);
    if (w.file.type(def) !== 'IFCPROPERTYSET' || sets.has(name)) continue;
    const properties = Object.entries(w.propsOf(def)).filter(([property]) => property);
    sets.set(name, new Map(properties.map(([property, { value }]) => [property, value])));
  }
  return sets;
}

interface IndexGroup {
  id: string;
  name: string;
  set: string; // the property set that holds its values
  fields: Pick<InfoField, 'key' | 'name' | 'kind'>[];
}

/// The groups that were written here, or null for a project that has none yet.
function readIndex(w: ModelWriter, project: number): IndexGroup[] | null {
  let record: unknown;
  try {
    record = JSON.parse(String(w.readPset(project, INDEX_PSET)?.Groups ?? ''));
  } catch {
    return null;
  }
  if (!Array.isArray(record)) return null;
  const keys = new Set(Object.keys(CORE));
  const groups: IndexGroup[] = [];
  for (const each of record.slice(0, LIMITS.groups) as Partial<IndexGroup>[]) {
    const { id, name, set, fields } = each ?? {};
    if (typeof id !== 'string' || !/^[a-z0-9]+$/.test(id) || groups.some((group) => group.id === id)) continue;
    if (typeof name !== 'string' || typeof set !== 'string' || !Array.isArray(fields)) continue;
    const clean: IndexGroup['fields'] = [];
    for (const field of fields.slice(0, LIMITS.fields)) {
      const { key, name: label, kind } = field ?? {};
      if (typeof key !== 'string' || !/^[a-z0-9.]+$/.test(key) || keys.has(key) || !INFO_KINDS.includes(kind)) continue;
      if (typeof label !== 'string' || !label || clean.some((other) => other.name === label)) continue;
      keys.add(key);
      clean.push({ key, name: label, kind });
    }
    groups.push({ id, name, set, fields: clean });
  }
  return groups;
}

/// The table as the model holds it. A project without one starts with the usual groups, still empty.
export function readProjectInfo(w: ModelWriter): ProjectInfo {
  const [project] = w.index.ofType('IFCPROJECT');
  const core = Object.entries(CORE).map(([key, attribute]): InfoField => {
    const value = project === undefined ? null : (w.read.str(w.read.a(project, attribute)) ?? null);
    return { key, name: t(`pi.field.${key}`), kind: 'text', value: value || null };
  });
  if (project === undefined) return { groups: [{ id: 'project', name: t('pi.group.project'), fields: core }] };

  const index = readIndex(w, project);
  const sets = allSets(w, project);
  const taken = (index ?? starters()).flatMap(({ fields }) => fields); // a key names one field of the whole table
  const keyFor = (group: string, name: string) => {
    const key = newKey(group, name, taken);
    taken.push({ key, name, kind: 'text' });
    return key;
  };
  const own = (index ?? starters()).map(({ id, name, set, fields }): InfoGroup => {
    const values = new Map(index ? Object.entries(w.readPset(project, set) ?? {}) : []);
    const all: InfoField[] = fields.map((field) => ({ ...field, ...heldValue(field.kind, values.get(field.name)) }));
    for (const [property, value] of values) {
      // another program may have put a property into the set
      if (property && !all.some((field) => field.name === property)) all.push({ key: keyFor(id, property), name: property, kind: 'text', ...heldValue('text', value) });
    }
    return { id, name, fields: all };
  });
  const first = own.find(({ id }) => id === 'project') ?? { id: 'project', name: t('pi.group.project'), fields: [] };
  const written = new Set(index?.map(({ set }) => set));
  const foreign = [...sets].filter(([name]) => !written.has(name) && !/^orvane_/i.test(name));
  return {
    groups: [
      { ...first, fields: [...core, ...first.fields] },
      ...own.filter((group) => group !== first),
      ...foreign.map(([name, values]): InfoGroup => {
        const id = slug(name, 20) || 'set';
        const fields: InfoField[] = [];
        for (const [property, value] of values) fields.push({ key: keyFor(id, property), name: property, kind: 'text', value: value === null ? null : shown(value) });
        return { id: `set:${name}`, name, fields, foreign: true };
      }),
    ],
  };
}

function heldValue(kind: InfoKind, stored: Plain | undefined): Pick<InfoField, 'value' | 'unread'> {
  const value = storedValue(kind, stored);
  if (stored === null || stored === undefined || stored === '') return { value };
  const cut = typeof value === 'string' && kind !== 'date' && value.length < String(stored).length;
  return value === null || cut ? { value, unread: shown(stored) } : { value };
}

const shown = (value: Plain): string => (typeof value === 'boolean' ? t(value ? 'pi.yes' : 'pi.no') : Array.isArray(value) ? value.map(shown).join(', ') : String(value ?? ''));

function starters(): IndexGroup[] {
  return Object.entries(STARTERS).map(([id, fields]) => ({
    id,
    name: t(`pi.group.${id}`),
    set: '',
    fields: Object.entries(fields).map(([field, kind]) => ({ key: `${id}.${field}`, name: t(`pi.field.${id}.${field}`), kind })),
  }));
}

const slug = (text: string, length: number) => text.toLowerCase().normalize('NFKD').replace(/[^a-z0-9]/g, '').slice(0, length);

/// A key for a new field, in the letters that title blocks can name.
export function newKey(group: string, name: string, fields: readonly Pick<InfoField, 'key'>[]): string {
  const start = `${slug(group, 20) || 'group'}.${slug(name, 24) || 'field'}`;
  let key = start;
  for (let n = 2; isCore(key) || fields.some((field) => field.key === key); n++) key = `${start}${n}`;
  return key;
}

// ---- writing

/// The property set that each group writes: its own name where nothing else has it.
export function setNames(groups: readonly Pick<InfoGroup, 'id' | 'name'>[], foreign: Iterable<string>): Map<string, string> {
  const taken = new Set([...foreign].map((name) => name.toLowerCase()));
  return new Map(
    groups.map(({ id, name }) => {
      const free = isSetName(name) && !taken.has(name.toLowerCase());
      const set = free ? name : `${OWN_NAME}${id}`;
      taken.add(set.toLowerCase());
      return [id, set];
    }),
  );
}

/// "Pset_" and "Qto_" stand for sets of the standard.
const isSetName = (name: string) => name.trim() === name && name.length > 0 && name.length <= LIMITS.name && !/^(orvane|pset|qto)_|\p{Cc}/iu.test(name);

/// Takes a property set off the project. It stays whole for other objects, and so does a property that
/// another set lists too.
export function dropSet(w: ModelWriter, project: number, name: string): boolean {
  const found = w.defNamed(project, name);
  if (!found) return false;
  const { def, rel } = found;
  const related = w.read.refs(w.read.a(rel, 'RelatedObjects'));
  const others = w.defs(project).filter((other) => other.rel === rel && other.def !== def);
  if (related.length > 1 || others.length) {
    const left = related.filter((id) => id !== project);
    if (left.length) w.write({ ...w.touch(rel), RelatedObjects: left.map((id) => w.H(id)) });
    else w.remove(rel);
    for (const other of others) w.relate(project, other.def);
  } else {
    w.remove(rel);
  }
  if (!w.index.someUser(def, () => true)) w.dropProduct([def]);
  return true;
}

/// Takes properties out of the project's own set of a name. An empty set goes.
function dropProperties(w: ModelWriter, project: number, set: string, names: ReadonlySet<string>): void {
  const own = w.own(project, set);
  if (!own) return;
  const all = refsOf(own.line.HasProperties);
  const left = all.filter((id) => !names.has(w.read.str(w.read.a(id, 'Name')) ?? ''));
  if (left.length === all.length) return;
  if (!left.length) return void dropSet(w, project, set);
  w.write({ ...w.touch(own.def), HasProperties: left.map((id) => w.H(id)) });
  for (const id of all) if (!left.includes(id)) w.dropTree(id);
}

/// Writes the whole table. What has not changed keeps its lines.
export const saveInfoOp = (info: ProjectInfo) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('pi.err.noproject');
    const groups = info.groups.filter((group) => !group.foreign);
    for (const group of groups) checkGroup(group);

    const fields = groups.flatMap((group) => group.fields);
    writeCore(w, project, new Map(fields.map(({ key, value }) => [key, value])));

    const before = readIndex(w, project) ?? [];
    const old = new Map(before.map(({ set }) => [set, w.readPset(project, set) ?? {}]));
    const foreign = [...allSets(w, project).keys()].filter((name) => !old.has(name));
    const names = setNames(groups, foreign);
    const held = new Map<string, Row[]>(); // by set: what it has to hold
    for (const group of groups) {
      const rows = group.fields.flatMap((field): Row[] => {
        const value: LineScalar = field.unread ?? field.value;
        return isCore(field.key) || value === null || value === '' ? [] : [[field.name, VALUE_TYPE[field.unread === undefined ? field.kind : 'longtext'], value]];
      });
      if (rows.length) held.set(names.get(group.id)!, rows);
    }
    for (const [set, values] of old) {
      const rows = held.get(set);
      if (!rows) dropSet(w, project, set);
      else dropProperties(w, project, set, new Set(Object.keys(values).filter((name) => !rows.some(([kept]) => kept === name))));
    }
    const kinds = new Map(groups.flatMap((group) => group.fields.map(({ name, kind }) => [`${names.get(group.id)}\n${name}`, kind])));
    for (const [set, rows] of held) {
      const stored = old.get(set) ?? {};
      const changed = rows.filter(([name, , value]) => {
        const now = heldValue(kinds.get(`${set}\n${name}`)!, stored[name]);
        return (now.unread ?? now.value) !== value;
      });
      if (changed.length) w.upsertPset(project, set, changed);
    }
    const index = groups.map(({ id, name, fields: all }) => ({
      id,
      name,
      set: names.get(id)!,
      fields: all.filter(({ key }) => !isCore(key)).map(({ key, name: label, kind }) => ({ key, name: label, kind })),
    }));
    w.upsertPset(project, INDEX_PSET, [['Groups', 'IFCTEXT', JSON.stringify(index)]]);
    return { id: project, ids: [project] };
  });

function checkGroup({ name: group, fields }: InfoGroup): void {
  const names = new Set<string>();
  for (const { key, name, kind, value } of fields) {
    if (isCore(key)) continue;
    if (names.has(name)) refuse('pi.err.fielddup', { name, group });
    names.add(name);
    if (kind === 'number' && value !== null && !Number.isFinite(value)) refuse('pi.err.number', { name });
    if (typeof value === 'string' && value.length > limitOf(kind)) refuse('pi.err.long', { name, n: limitOf(kind) });
  }
  if (names.size > LIMITS.fields) refuse('pi.err.full', { group, n: LIMITS.fields });
}

function writeCore(w: ModelWriter, project: number, values: ReadonlyMap<string, InfoValue>): void {
  const changed = Object.entries(CORE).filter(([key, attribute]) => values.has(key) && (w.read.str(w.read.a(project, attribute)) || null) !== (values.get(key) || null));
  if (!changed.length) return;
  const line = w.touch(project);
  for (const [key, attribute] of changed) line[attribute] = w.L(String(values.get(key) || '') || null);
  w.write(line);
}

/// Empties every field. The groups and their fields stay, and so does the project's name.
export const clearValuesOp = () =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return {};
    const index = readIndex(w, project);
    if (!index) return { id: project, ids: [] };
    for (const { set } of index) if (set) dropSet(w, project, set);
    writeCore(w, project, new Map([['project.longname', null], ['project.phase', null]]));
    return { id: project, ids: [project] };
  });
