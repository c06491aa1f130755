/// The project's own labels for elements: each tag has a name, a kind and perhaps a list of allowed values. Their values
/// stand on the elements in a property set, where every other program reads them.

import { refuse } from '../../base/refusal';
import { dropSet } from '../model/project/info';
import { op } from '../write/operation';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';

/**
 * The dialog offers the kinds in this order. The names are stored with the definitions, and
 * `cleanTags` reads a name it does not find here as 'text'.
 */
export const TAG_KINDS = ['text', 'number', 'yesno', 'length', 'angle'] as const;
export type TagKind = (typeof TAG_KINDS)[number];
export type TagValue = string | number | boolean;

/**
 * The name ties a definition to its values: on the elements the property bears the same name,
 * which is why a rename has to reach them too.
 */
export interface Tag {
  name: string;
  kind: TagKind;
  values: TagValue[]; // any when empty
}

export const TAGS_PSET = 'Orvane_Tags';
/**
 * The definitions stand on the project as one JSON text, apart from the values on the elements.
 */
const DEFS_PSET = 'Orvane_TagDefinitions';
const FORMAT = 'orvane-tags 1';
const MOST = 100;
/**
 * Begins with a letter or digit and has at most 1 + 79 = 80 characters, none of them a control
 * character, a dot or a brace.
 */
const NAME = /^[\p{L}\p{N}][^\p{Cc}.{}]{0,79}$/u;
/**
 * Lengths are stored in the model's own unit and converted both ways. Angles are plain numbers, so
 * they stay in degrees whatever unit the model has for angles.
 */
const TYPES: Record<TagKind, string> = { text: 'IFCLABEL', number: 'IFCREAL', yesno: 'IFCBOOLEAN', length: 'IFCLENGTHMEASURE', angle: 'IFCREAL' };

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

export interface TagError {
  key: string;
  fill?: Record<string, unknown>;
}

/// The value as it is kept, from what a person typed or a file held; lengths in mm, angles in degrees.
export function checkValue({ name, kind, values }: Tag, given: unknown): { value: TagValue | null } | TagError {
  const text = String(given ?? '').trim();
  // Blank input is no error: null means that the tag has no value, and `tagElements` takes it off.
  if (!text) return { value: null };
  if (kind === 'yesno') {
    const yes = /^(true|yes|1|t)$/i.test(text);
    return yes || /^(false|no|0|f)$/i.test(text) ? { value: yes } : { key: 'tags.err.yesno', fill: { tag: name } };
  }
  // A decimal comma is accepted, so "12,5" gives 12.5. Just the first comma is replaced; a second
  // one makes the text no number.
  const number = Number(text.replace(',', '.'));
  if (kind !== 'text' && !Number.isFinite(number)) return { key: 'tags.err.number', fill: { tag: name } };
  const value = kind === 'text' ? text.slice(0, 255) : number;
  if (!values.length) return { value };
  // the list's own spelling is kept
  const allowed = values.find((each) => (typeof each === 'string' && typeof value === 'string' ? each.toLowerCase() === value.toLowerCase() : each === value));
  // Compared with undefined because an allowed 0 would otherwise count as not found.
  return allowed === undefined ? { key: 'tags.err.notallowed', fill: { tag: name, list: values.join(', ') } } : { value: allowed };
}

/**
 * Goes on after a bad entry and gives back both the good tags and the errors. `readTags` uses the
 * tags and ignores the errors, while `saveTags` refuses at the first error.
 */
export function cleanTags(raw: unknown): { tags: Tag[]; errors: TagError[] } {
  const tags: Tag[] = [];
  const errors: TagError[] = [];
  for (const each of Array.isArray(raw) ? raw.filter(isRecord) : []) {
    const name = String(each.name ?? '').replace(/\s+/g, ' ').trim();
    const kind = TAG_KINDS.find((known) => known === each.kind) ?? 'text';
    if (!NAME.test(name)) errors.push({ key: 'tags.err.name', fill: { tag: name } });
    else if (tags.some((tag) => tag.name.toLowerCase() === name.toLowerCase())) errors.push({ key: 'tags.err.twice', fill: { tag: name } });
    else {
      // Allowed values are checked against a tag without a list, which tests the kind alone.
      // Values that do not fit are dropped without an error, and a yes/no tag has no list.
      const values = (Array.isArray(each.values) && kind !== 'yesno' ? each.values : []).flatMap((value) => {
        const checked = checkValue({ name, kind, values: [] }, value);
        return 'value' in checked && checked.value !== null ? [checked.value] : [];
      });
      // Equal values are kept once: for a number, "12" and "12,0" both become 12.
      tags.push({ name, kind, values: [...new Set(values)] });
    }
  }
  // Too many tags stop a save, but when reading the first 100 are still used.
  if (tags.length > MOST) errors.push({ key: 'tags.err.many', fill: { n: MOST } });
  return { tags: tags.slice(0, MOST), errors };
}

/**
 * An empty list means that nothing is defined yet, undefined that the text could not be parsed.
 * `saveTags` needs the difference; for `readTags` both give no tags.
 */
const stored = (w: ModelWriter): unknown => {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? undefined : w.readPset(project, DEFS_PSET)?.Definitions;
  if (!text) return [];
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
};

export const readTags = (w: ModelWriter): Tag[] => cleanTags(stored(w)).tags;

/// Saves the definitions. Tags that got another name get it on the elements too, all worked out from the old names.
export function saveTags(raw: readonly unknown[], renames: Readonly<Record<string, string>> = {}) {
  const { tags, errors: [error] } = cleanTags(raw);
  if (error) refuse(error.key, error.fill);
  // A rename counts only if its new name is among the tags being saved; otherwise values would
  // move to a name without a definition.
  const changed = new Map(Object.entries(renames).filter(([from, to]) => from && to && from !== to && tags.some(({ name }) => name === to)));
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('tags.err.noproject');
    // Definitions that cannot be read are not written over: the save is refused before anything
    // changes.
    if (stored(w) === undefined) refuse('tags.err.damaged');
    w.upsertPset(project, DEFS_PSET, [['Definitions', 'IFCTEXT', JSON.stringify(tags)], ['Format', 'IFCLABEL', FORMAT]]);
    let renamed = 0;
    if (changed.size) {
      for (const id of taggedIds(w)) {
        const set = w.defNamed(id, TAGS_PSET);
        // Looks before calling `own`, so elements without a renamed tag are passed over untouched.
        if (!set || !Object.keys(w.propsOf(set.def)).some((name) => changed.has(name))) continue;
        const own = w.own(id, TAGS_PSET)!;
        // The properties are listed once under their old names and each is renamed at most once.
        // With A to B and B to A the two change places instead of ending up under one name.
        for (const [name, property] of Object.entries(w.propsOf(own.def))) {
          const next = changed.get(name);
          if (!next) continue;
          w.write({ ...w.touch(property.id), Name: w.T('IFCIDENTIFIER', next) });
          renamed++;
        }
      }
    }
    return { id: project, ids: [project], renamed };
  });
}

/**
 * Goes from the sets of that name through their relations to the elements. A set can serve several
 * elements and an element can be reached twice, so the ids are gathered in a Set.
 */
export function taggedIds(w: ModelWriter): number[] {
  const found = new Set<number>();
  for (const set of w.index.withText('IFCPROPERTYSET', 'Name', TAGS_PSET)) {
    for (const relation of w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')) for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) found.add(id);
  }
  return [...found];
}

/// An element's values of the defined tags; lengths in mm.
export function tagValues(w: ModelWriter, id: number, tags: readonly Tag[]): Map<string, TagValue> {
  const set = w.readPset(id, TAGS_PSET) ?? {};
  return new Map(tags.flatMap(({ name, kind }) => {
    const value = set[name];
    // Only missing and empty values are skipped; false and 0 are values and stay.
    if (value === undefined || value === null || value === '') return [];
    // Rounding to six decimals takes off what the multiplication leaves: 1.005 in metres gives
    // 1004.9999999999999 and becomes 1005 mm.
    return [[name, kind === 'length' && typeof value === 'number' ? Math.round(value * w.unitMm * 1e6) / 1e6 : (value as TagValue)] as const];
  }));
}

/// Tags elements; an empty value takes the tag off. Other elements that share a set keep theirs.
export const tagElements = (guids: readonly string[], values: Readonly<Record<string, unknown>>) =>
  op((w) => {
    const tags = readTags(w);
    const rows: Row[] = [];
    const off = new Set<string>();
    for (const [name, given] of Object.entries(values)) {
      // Each name must match a defined tag exactly. All names and values are checked before the
      // first element is changed.
      const tag = tags.find((each) => each.name === name) ?? refuse('tags.err.unknown', { tag: name });
      const checked = checkValue(tag, given);
      if ('key' in checked) refuse(checked.key, checked.fill);
      if (checked.value === null) off.add(name);
      else rows.push([name, TYPES[tag.kind], tag.kind === 'length' ? w.round(w.u(Number(checked.value))) : checked.value]);
    }
    // Repeated guids count once and unknown ones are passed over. It is refused only if no element
    // is left.
    const ids = [...new Set(guids)].flatMap((guid) => w.productByGuid(guid) ?? []);
    if (!ids.length) refuse('model.err.gone');
    for (const id of ids) {
      if (off.size) dropProperties(w, id, TAGS_PSET, off);
      if (rows.length) w.upsertPset(id, TAGS_PSET, rows);
    }
    return { id: ids[0], ids };
  });

/// Takes properties off an element's set; the set goes with the last of them. Others that share it keep theirs.
export function dropProperties(w: ModelWriter, id: number, set: string, names: ReadonlySet<string>): void {
  const found = w.defNamed(id, set);
  if (!found) return;
  const all = Object.keys(w.propsOf(found.def));
  // Returns before `own` is called, so an element without these properties keeps its set as it is.
  if (!all.some((name) => names.has(name))) return;
  if (all.every((name) => names.has(name))) return void dropSet(w, id, set);
  const own = w.own(id, set)!;
  // The ids are read again from the set that `own` gave, since it may not be the one found above;
  // ids from the earlier one could belong to other elements.
  const gone = Object.entries(w.propsOf(own.def)).filter(([name]) => names.has(name)).map(([, property]) => property.id);
  w.dropProduct(gone);
}
