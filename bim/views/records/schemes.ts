/// Ways of organising the project's views and sheets: which to list, under which headings, in which order. Views and
/// sheets carry three free properties for it: a discipline, a tag and a stage.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { t } from '../../../shell/texts/i18n';
import { freeName, line, NAME, naturally, readRows, recordOf, rowTexts, writeRows, type Stored } from '../../write/rows';
import type { Sheet } from './sheets';

/**
 * Serves as the type and as the list that cleanScheme checks stored values against, so a new
 * property has to be added here to survive reading.
 */
export const ALL_PROPS = ['kind', 'level', 'scale', 'template', 'discipline', 'tag', 'stage', 'prefix'] as const;
export type SchemeProp = (typeof ALL_PROPS)[number];
export const SORT_BYS = ['name', 'number', 'level', 'scale'] as const;
export type SortBy = (typeof SORT_BYS)[number];
export interface Sorting {
  by: SortBy;
  dir: 'asc' | 'desc';
}

export interface Scheme {
  id: string;
  name: string;
  groupBy: SchemeProp[];
  sort: Sorting;
  filter: 'all' | 'on-sheet' | 'not-on-sheet' | { prop: SchemeProp; equals: string };
}

export const VIEW_PROPS = ['discipline', 'tag', 'stage'] as const;
export type ViewProp = (typeof VIEW_PROPS)[number];
export type ViewProps = Record<string, Partial<Record<ViewProp, string>>>; // by view key, or "sheet:" and a sheet's id

/// What the browser tells of one view or sheet.
export interface ViewRow extends Partial<Record<SchemeProp, string>> {
  key: string;
  name: string;
  id?: string; // of a sheet
  number?: string;
  elevation?: number; // of its level
  sheet?: string; // the first sheet it is placed on
  isSheet?: true;
}

/**
 * One group of rows. The count covers the rows under all its further headings too, while views is
 * filled on the last level alone.
 */
export interface Heading {
  prop: SchemeProp;
  value: string;
  label: string;
  count: number;
  elevation?: number;
  children: Heading[];
  views: ViewRow[]; // below the last heading only
}

const SCHEMES_PSET = 'Orvane_ViewSchemes';
export const MAX_SCHEMES = 200;
export const MAX_TEXT = NAME;
/// Far above any real project: beyond it, properties set last are not kept.
export const MAX_PROPS = 20_000;
/**
 * A kind in small letters or digits, a colon and up to 60 characters of a reference:
 * "sheet:sheet-3" passes, "Plan:x" does not.
 */
const KEY_OK = /^[a-z0-9]+:[\w$-]{1,60}$/;
export const NONE = '';

const one = <T extends string>(all: readonly T[], value: unknown): T | undefined => all.find((each) => each === value);

/**
 * Turns a stored or given record into a valid scheme. Without a proper id or a name it gives null;
 * anything else that is unusable falls back to a default: no grouping, by name ascending, all
 * views.
 */
export function cleanScheme(raw: Stored): Scheme | null {
  const { id, filter } = raw;
  const name = line(raw.name);
  if (typeof id !== 'string' || !/^scheme-\d+$/.test(id) || !name) return null;
  // Repeats go before the cut to three, so they use up no place: level, level, kind, tag, stage
  // becomes level, kind, tag.
  const groupBy = [...new Set(Array.isArray(raw.groupBy) ? raw.groupBy.flatMap((each) => one(ALL_PROPS, each) ?? []) : [])].slice(0, 3);
  const { by, dir } = recordOf(raw.sort);
  const prop = one(ALL_PROPS, recordOf(filter).prop);
  const { equals } = recordOf(filter);
  return {
    id,
    name,
    groupBy,
    sort: { by: one(SORT_BYS, by) ?? 'name', dir: dir === 'desc' ? 'desc' : 'asc' },
    filter: prop && typeof equals === 'string' ? { prop, equals: equals.slice(0, MAX_TEXT) } : (one(['on-sheet', 'not-on-sheet'] as const, filter) ?? 'all'),
  };
}

/**
 * Keeps well-formed keys with at least one text that is not empty. That is how setViewProps
 * removes things: an emptied property drops out here, and a key goes with its last one.
 */
export function cleanProps(raw: unknown): ViewProps {
  const kept: [string, ViewProps[string]][] = [];
  for (const [key, value] of Object.entries(recordOf(raw))) {
    const fields = VIEW_PROPS.map((prop) => [prop, line(recordOf(value)[prop], MAX_TEXT)] as const).filter(([, text]) => text);
    if (KEY_OK.test(key) && fields.length && kept.length < MAX_PROPS) kept.push([key, Object.fromEntries(fields)]);
  }
  return Object.fromEntries(kept);
}

/**
 * One property set holds the schemes, the row "props" and the mark "offer". The last two drop out
 * of the schemes because cleanScheme accepts no such id. The mark is a bare text, so it is
 * compared as text.
 */
export function readSchemes(w: ModelWriter): { schemes: Scheme[]; props: ViewProps; offered: boolean } {
  const rows = readRows(w, SCHEMES_PSET);
  // Cuts off "scheme-" and compares numbers, which puts scheme-10 after scheme-9.
  const number = ({ id }: Scheme) => Number(id.slice(7));
  return {
    schemes: [...rows].flatMap(([id, row]) => cleanScheme({ ...row, id }) ?? []).sort((a, b) => number(a) - number(b)),
    props: cleanProps(rows.get('props')),
    offered: rowTexts(w, SCHEMES_PSET).get('offer') === 'done',
  };
}

const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
/**
 * The id is the name of the row and is put back on reading, so it is not stored inside.
 */
const body = ({ id: _, ...scheme }: Scheme) => scheme;

/**
 * Writes the whole scheme: what the spec leaves out goes back to its default, even for a known id.
 * An id that is not found counts as a new scheme and is replaced by a free one.
 */
export const saveScheme = (spec: Partial<Scheme>) =>
  op((w) => {
    const name = line(spec.name) || refuse('model.err.vs.name');
    const { schemes } = readSchemes(w);
    const known = schemes.find(({ id }) => id === spec.id);
    if (!known && schemes.length >= MAX_SCHEMES) refuse('model.err.vs.max');
    // A scheme is not compared with itself, so it can be saved under its own name or with other
    // capitals.
    if (schemes.some((other) => other !== known && sameName(other.name, name))) refuse('model.err.vs.dup');
    const id = known?.id ?? freeName('scheme', schemes.map((scheme) => scheme.id));
    return { ...writeRows(w, SCHEMES_PSET, [[id, body(cleanScheme({ ...spec, id, name })!)]]), scheme: id };
  });

export const deleteScheme = (id: string) =>
  op((w) => {
    if (!readSchemes(w).schemes.some((scheme) => scheme.id === id)) refuse('model.err.vs.gone');
    return { ...writeRows(w, SCHEMES_PSET, [[id, null]]), scheme: null };
  });

/// Sets the named properties of views and sheets; an empty text takes one away.
export const setViewProps = (keys: readonly string[], fields: Partial<Record<ViewProp, string>>) =>
  op((w) => {
    // One malformed key refuses the whole call. Without this check cleanProps would drop that key
    // silently.
    if (!keys.every((key) => KEY_OK.test(key))) refuse('model.err.vs.view');
    const props = new Map(Object.entries(readSchemes(w).props));
    // New fields go over the old ones, so properties that are not named stay as they were.
    for (const key of keys) props.set(key, { ...props.get(key), ...fields });
    const clean = cleanProps(Object.fromEntries(props));
    return { ...writeRows(w, SCHEMES_PSET, [['props', Object.keys(clean).length ? clean : null]]), scheme: null };
  });

// Ready-made ones

const READY: [text: string, Pick<Scheme, 'groupBy' | 'sort' | 'filter'>][] = [
  ['model.vs.ready.level', { groupBy: ['level', 'kind'], sort: { by: 'name', dir: 'asc' }, filter: 'all' }],
  ['model.vs.ready.discipline', { groupBy: ['discipline', 'level'], sort: { by: 'name', dir: 'asc' }, filter: 'all' }],
  ['model.vs.ready.stage', { groupBy: ['stage', 'kind'], sort: { by: 'name', dir: 'asc' }, filter: 'all' }],
  ['model.vs.ready.unplaced', { groupBy: ['kind'], sort: { by: 'name', dir: 'asc' }, filter: 'not-on-sheet' }],
];

/**
 * Adds the ready-made schemes whose names, in the current language, are not in use yet. The mark
 * "offer" is written even when none is added, and readSchemes then reports offered as true.
 */
export const addReadyMade = () =>
  op((w) => {
    const { schemes } = readSchemes(w);
    const ids = schemes.map(({ id }) => id);
    const rows: [string, object | string][] = [];
    for (const [text, scheme] of READY) {
      const name = t(text);
      if (schemes.some((other) => sameName(other.name, name))) continue;
      const id = freeName('scheme', ids);
      // Nothing is written until the end, so each new id must be noted here, or the next scheme
      // could get the same one.
      ids.push(id);
      rows.push([id, { name, ...scheme }]);
    }
    return { ...writeRows(w, SCHEMES_PSET, [...rows, ['offer', 'done']]), scheme: null };
  });

// Grouping

const passes = (row: ViewRow, filter: Scheme['filter']): boolean =>
  typeof filter === 'object' ? row[filter.prop] === filter.equals : filter === 'all' || (filter === 'on-sheet') === !!row.sheet;

/**
 * Filters the rows, then either nests them under headings or, when no grouping is left, returns
 * them as one sorted list. Either nodes or views is filled, not both.
 */
export function groupViews(rows: readonly ViewRow[], { groupBy, filter, sort }: Pick<Scheme, 'groupBy' | 'filter' | 'sort'>): { total: number; nodes: Heading[]; views: ViewRow[] } {
  const kept = rows.filter((row) => passes(row, filter));
  // A property that no remaining row has a value for is skipped, which spares a level with "none"
  // as its single heading.
  const props = groupBy.filter((prop) => !kept.length || kept.some((row) => row[prop]));
  // Groups by the first property and hands each group to itself with the rest: level, kind gives
  // levels with kinds inside. It needs at least one property.
  const split = (list: readonly ViewRow[], [prop, ...further]: SchemeProp[]): Heading[] => {
    const groups = new Map<string, ViewRow[]>();
    for (const row of list) {
      const value = row[prop] || NONE;
      const group = groups.get(value);
      if (group) group.push(row);
      else groups.set(value, [row]);
    }
    return [...groups]
      .map(([value, own]): Heading => ({
        prop,
        value,
        label: labelOf(prop, value),
        count: own.length,
        elevation: own[0].elevation,
        children: further.length ? split(own, further) : [],
        views: further.length ? [] : sortViews(own, sort),
      }))
      .sort(cmpHeading);
  };
  return { total: kept.length, nodes: props.length ? split(kept, props) : [], views: props.length ? [] : sortViews(kept, sort) };
}

function labelOf(prop: SchemeProp, value: string): string {
  if (value === NONE) return t('model.vs.none');
  if (prop === 'kind') return t(`model.vs.kind.${value}`);
  return prop === 'scale' ? `1 : ${value}` : value;
}

/**
 * Puts the heading for rows without a value last, sorts scales as numbers and levels by height,
 * and everything else by label.
 */
export function cmpHeading(a: Heading, b: Heading): number {
  if (a.value === NONE || b.value === NONE) return Number(a.value === NONE) - Number(b.value === NONE);
  if (a.prop === 'scale') return Number(a.value) - Number(b.value);
  const height = ({ elevation }: Heading) => (Number.isFinite(elevation) ? elevation! : Infinity);
  // Two levels without a height are both Infinity; the comparison keeps them from being
  // subtracted, which would give NaN, and leaves them to their labels.
  const higher = a.prop === 'level' && height(a) !== height(b) ? height(a) - height(b) : 0;
  return higher || naturally(a.label, b.label);
}

/// Records without a value for the sorting stay last either way; equal ones follow by name.
export function sortViews(list: readonly ViewRow[], sort?: Partial<Sorting>): ViewRow[] {
  const by = sort?.by ?? 'name';
  const way = sort?.dir === 'desc' ? -1 : 1;
  const fieldOf = (row: ViewRow): string | number | undefined => {
    // Levels sort by height where it is known, otherwise by their name.
    const value = by === 'level' ? (row.elevation ?? row.level) : row[by];
    return value === '' ? undefined : value;
  };
  const compare = (p: string | number, q: string | number) => {
    const [m, n] = [Number(p), Number(q)];
    // Numbers in texts compare as numbers, so "9" comes before "10"; as soon as one side is no
    // number, both compare as text.
    return Number.isFinite(m) && Number.isFinite(n) ? m - n : naturally(String(p), String(q));
  };
  return [...list].sort((a, b) => {
    const [p, q] = [fieldOf(a), fieldOf(b)];
    // The direction applies to two present values only, which is what keeps missing ones last when
    // descending.
    const field = p === undefined || q === undefined ? Number(p === undefined) - Number(q === undefined) : way * compare(p, q);
    return field || naturally(a.name, b.name) || naturally(a.key, b.key);
  });
}

/// The project's sheets as records for grouping.
export function sheetRecords(sheets: readonly Pick<Sheet, 'id' | 'number' | 'title'>[], props: ViewProps): ViewRow[] {
  return sheets.map(({ id, number, title }) => {
    const key = `sheet:${id}`;
    // The prefix runs up to the first space, dot, underscore, slash or hyphen: "A-101" gives "A",
    // "A101" stays whole. The pattern also matches nothing at all, so exec finds a match even in
    // an empty number. An empty sheet makes these rows count as not on a sheet, and the stored
    // properties come last to replace the empty ones.
    return { isSheet: true, key, id, kind: 'sheet', name: number ? `${number} ${title}` : title, number, prefix: /^[^\s._/-]*/.exec(number)![0], sheet: '', discipline: '', stage: '', tag: '', ...props[key] };
  });
}
