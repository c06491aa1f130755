/// An office's drawing conventions: text heights, the title block, drawing layers, templates and schedules. A
/// project may carry its own copy, a team share one, and single default choices stand in for the rest. All of it
/// comes from outside and is cleaned first.

import { has, t } from '../../../shell/texts/i18n';

/**
 * A field after cleaning: `key` fits the pattern and occurs once in its block, and `label` falls
 * back to the key when it is blank.
 */
export interface TitleField {
  key: string;
  label: string;
  value: string;
}

export interface DrawingLayer {
  name: string;
  color: string; // "#rrggbb", or empty for the drawing's own
  purpose: string;
}

/**
 * Names as they stand behind `all.schedule.` in the default choices. Both directions of the
 * conversion use them, so renaming one cuts it off from choices already given.
 */
const POLICY = ['group', 'totals', 'title', 'headings'] as const;
type PolicyName = (typeof POLICY)[number];

/**
 * The shape that `cleanStandard` gives. Lists are present even when empty, so readers need no
 * checks for them; a height or a policy that wasn't usable is absent, not zero or blank.
 */
export interface OfficeStandard {
  name: string;
  annotation: { heights: Partial<Record<AnnotationKind, number>> }; // mm on paper
  titleBlock: { paper: string; fields: TitleField[] };
  drawingLayers: DrawingLayer[];
  templates: { id: string; name: string }[];
  schedules: { policy: Partial<Record<PolicyName, string>>; layouts: Record<string, unknown>[] };
}

/**
 * The order here is the order of keys in a cleaned standard. Each kind is also the end of a policy
 * id, such as `all.anno.text`.
 */
export const ANNOTATION_KINDS = ['text', 'note', 'dimension', 'tag', 'title'] as const;
export type AnnotationKind = (typeof ANNOTATION_KINDS)[number];

export const HEIGHT = { least: 0.5, most: 50 }; // mm
/**
 * Both ends are allowed. NaN fails both comparisons, and a number written as text, such as "2.5",
 * is refused, not converted.
 */
export const isHeight = (value: unknown): value is number => typeof value === 'number' && value >= HEIGHT.least && value <= HEIGHT.most;
const NAME = 120;
/**
 * A small letter, then up to 31 small letters, digits or underscores: `job_no` fits, `Job-No`
 * doesn't. The title block uses the same pattern for a project's values, so both sides agree on
 * what can be a key.
 */
const KEY = /^[a-z][a-z\d_]{0,31}$/;
/**
 * Entries read from each list; what comes after them is dropped without a word.
 */
const MOST = { fields: 60, layers: 500, templates: 100, layouts: 100 };
export const LONGEST_BODY = 400_000; // characters of a row's JSON

type Raw = Record<string, unknown>;
const isRecord = (value: unknown): value is Raw => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Turns whatever isn't a plain record into an empty one, so that nested fields can be read in a
 * chain without a check at each level.
 */
const record = (value: unknown): Raw => (isRecord(value) ? value : {});
/**
 * Cuts first and filters afterwards, so entries that are no records also count towards the limit,
 * and a huge list is never walked to its end.
 */
const list = (value: unknown, most: number): Raw[] => (Array.isArray(value) ? value.slice(0, most).filter(isRecord) : []);
/**
 * Texts and numbers become one line: each run of control characters turns into one space, then the
 * ends are trimmed and the rest is cut. Everything else, null and objects included, gives an empty
 * text, which callers take as missing.
 */
const words = (value: unknown, most = NAME): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replace(/\p{Cc}+/gu, ' ').trim().slice(0, most) : '';

/**
 * Builds a new standard from anything at all and doesn't throw on a wrong shape: each part is read
 * through `record`, `list` or `words`, and what doesn't fit is left out. A given name wins over
 * the one inside. Layouts are the exception, as their contents pass through unchecked.
 */
export function cleanStandard(raw: unknown, name = ''): OfficeStandard {
  const { annotation, titleBlock, drawingLayers, templates, schedules, name: own } = record(raw);
  const heights = record(record(annotation).heights);
  const policy = record(record(schedules).policy);
  // Walks the known keys, not those of the input, so unknown ones can't get in. A value is tested
  // but kept as it came: a title of " Doors " keeps its spaces.
  const named = <T extends string>(keys: readonly T[], from: Raw, keep: (value: unknown) => unknown) => Object.fromEntries(keys.flatMap((key) => (keep(from[key]) ? [[key, from[key]]] : [])));
  // Of two title fields with the same key the first stays. `add` returns the set, which is truthy,
  // so the key is noted within the condition itself.
  const unique = new Set<string>();
  return {
    name: words(name) || words(own),
    annotation: { heights: named(ANNOTATION_KINDS, heights, isHeight) },
    titleBlock: {
      paper: words(record(titleBlock).paper, 40),
      fields: list(record(titleBlock).fields, MOST.fields).flatMap(({ key, label, value }) =>
        typeof key === 'string' && KEY.test(key) && !unique.has(key) && unique.add(key) ? [{ key, label: words(label) || key, value: words(value, 250) }] : [],
      ),
    },
    drawingLayers: list(drawingLayers, MOST.layers).flatMap(({ name: layer, color, purpose }) =>
      words(layer) ? [{ name: words(layer), color: typeof color === 'string' && /^#[\da-f]{6}$/i.test(color) ? color.toLowerCase() : '', purpose: words(purpose) }] : [],
    ),
    templates: list(templates, MOST.templates).flatMap(({ id, name: template }) => (words(template) ? [{ id: words(id), name: words(template) }] : [])),
    schedules: { policy: named(POLICY, policy, (value) => typeof value === 'string' && value.trim()), layouts: list(record(schedules).layouts, MOST.layouts) },
  };
}

/**
 * Counts what each section holds; two schedule policies and one layout make 3. The name and the
 * paper size aren't counted.
 */
export function summary({ annotation, titleBlock, drawingLayers, templates, schedules }: OfficeStandard) {
  return {
    annotation: Object.keys(annotation.heights).length,
    titleBlockFields: titleBlock.fields.length,
    drawingLayers: drawingLayers.length,
    templates: templates.length,
    schedules: Object.keys(schedules.policy).length + schedules.layouts.length,
  };
}

export function describe(standard: OfficeStandard): { section: string; text: string }[] {
  const counts = summary(standard);
  const rows = [
    ['annotation', 'annotation', counts.annotation],
    ['titleBlock', 'titleblock', counts.titleBlockFields],
    ['drawingLayers', 'layers', counts.drawingLayers],
    ['templates', 'templates', counts.templates],
    ['schedules', 'schedules', counts.schedules],
  ] as const;
  // A section with a count of 0 is left out, so an empty standard gives an empty list.
  return rows.flatMap(([section, key, n]) => (n ? [{ section, text: msg(`office.desc.${key}`, { n }) }] : []));
}

/**
 * A source with no more than a name or a paper size holds nothing by this measure, and `resolve`
 * goes on to the next.
 */
const holdsAnything = (standard: OfficeStandard): boolean => Object.values(summary(standard)).some(Boolean);

export interface Sources {
  project?: unknown;
  shared?: unknown;
  policies?: unknown;
}

/// The standard in force: the project's own, else the office's, else what single default choices say.
export function resolve({ project, shared, policies }: Sources, name = ''): { standard: OfficeStandard; from: 'project' | 'shared' | 'policies' | 'none' } {
  // The order of this list is the order of precedence. The first source with any content is taken
  // whole; sources are not merged, so a project with one layer hides all heights of the shared
  // standard.
  for (const [from, source] of [['project', project], ['shared', shared]] as const) {
    // Null, texts and arrays are passed over here, before `body` is looked up on them.
    if (!isRecord(source)) continue;
    // a stored row stands for its body
    const standard = cleanStandard(isRecord(source.body) && !('format' in source) ? source.body : source);
    if (holdsAnything(standard)) return { standard, from };
  }
  // Reached only when neither copy holds anything. `name` is used from here on; a project or
  // shared standard keeps its own.
  const standard = fromPolicies(policies, name);
  return holdsAnything(standard) ? { standard, from: 'policies' } : { standard: cleanStandard({}, name), from: 'none' };
}

/// The title block with a project's values. Values beyond the standard's fields come along under their keys.
export function titleBlock({ titleBlock: { paper, fields } }: OfficeStandard, values: Readonly<Raw> = {}): OfficeStandard['titleBlock'] {
  // Fields of the standard come first in their own order, and the set keeps their keys from being
  // added a second time by the values.
  const known = new Set(fields.map(({ key }) => key));
  // A value of null empties the field, whereas a key that is absent leaves the standard's own
  // value in place. A job number of 12 becomes "12".
  const text = (value: unknown) => (value === null || value === undefined ? '' : String(value));
  return {
    paper,
    fields: [
      ...fields.map((field) => (Object.hasOwn(values, field.key) ? { ...field, value: text(values[field.key]) } : field)),
      ...Object.entries(values).flatMap(([key, value]) => (KEY.test(key) && !known.has(key) ? [{ key, label: key, value: text(value) }] : [])),
    ],
  };
}

/**
 * Compares by small letters but answers in the spelling of each side. With A-WALL and A-DOOR in
 * the standard and a-wall and 0 present, A-DOOR is to be added, A-WALL is there and 0 is extra.
 */
export function layerPlan({ drawingLayers }: OfficeStandard, present: readonly string[]): { add: DrawingLayer[]; have: string[]; extra: string[] } {
  const lower = (name: string) => name.toLowerCase();
  const there = new Set(present.map(lower));
  const listed = new Set(drawingLayers.map(({ name }) => lower(name)));
  return {
    add: drawingLayers.filter(({ name }) => !there.has(lower(name))),
    have: drawingLayers.flatMap(({ name }) => (there.has(lower(name)) ? [name] : [])),
    extra: present.filter((name) => !listed.has(lower(name))),
  };
}

/**
 * Gives only heights and schedule policies; the title block, layers, templates and layouts have no
 * counterpart among single choices and are lost on the way.
 */
export function toPolicies({ annotation, schedules }: OfficeStandard): Record<string, string | number> {
  return Object.fromEntries([
    ...Object.entries(annotation.heights).map(([kind, height]) => [`all.anno.${kind}`, height]),
    ...Object.entries(schedules.policy).map(([name, value]) => [`all.schedule.${name}`, value]),
  ]);
}

/**
 * Reverse of `toPolicies`. Ids that nobody set come through `pick` as undefined, and
 * `cleanStandard` drops them with the heights out of range.
 */
export function fromPolicies(document: unknown, name = ''): OfficeStandard {
  const policies = record(record(document).policies);
  const pick = (names: readonly string[], prefix: string) => Object.fromEntries(names.map((each) => [each, policies[prefix + each]]));
  return cleanStandard({ annotation: { heights: pick(ANNOTATION_KINDS, 'all.anno.') }, schedules: { policy: pick(POLICY, 'all.schedule.') } }, name);
}

// Rows as they are stored

export interface OfficeRow {
  id: string;
  name: string;
  /**
   * At least 1. `keepShared` counts on from the row before, and a project's copy notes this number
   * as its `source_version`.
   */
  record_version: number;
  owner: string;
  team_uuid: string;
  body: OfficeStandard;
  created_at: number;
  updated_at: number;
  deleted_at: number | null;
}

/**
 * Rounds to a whole number and never goes below `least`: 2.4 gives 2, while NaN, infinity or a
 * text gives `least`.
 */
const version = (value: unknown, least: number) => (typeof value === 'number' && Number.isFinite(value) ? Math.max(least, Math.round(value)) : least);

/// The office's shared standard as a row, or nothing when it is too large for one.
export function officeRow(body: unknown, given: { id: string; name?: string; version?: number; owner?: string; team?: string; created?: number }, now = Date.now()): OfficeRow | null {
  const standard = cleanStandard(body, given.name);
  // Measured after cleaning, so what was dropped doesn't count. Only the body is measured, not the
  // other columns, and exactly `LONGEST_BODY` characters still fit.
  if (JSON.stringify(standard).length > LONGEST_BODY) return null;
  return {
    id: given.id,
    name: standard.name,
    record_version: version(given.version, 1),
    owner: words(given.owner).toLowerCase(),
    team_uuid: words(given.team),
    body: standard,
    created_at: given.created ?? now,
    updated_at: now,
    deleted_at: null,
  };
}

/// The project's own copy, with where it was taken from.
export function projectRow(body: unknown, { from, by = '' }: { from?: Pick<OfficeRow, 'id' | 'name' | 'record_version'>; by?: string } = {}, now = Date.now()) {
  // Without a source the id is empty and version and copy time are 0. Version 0 can't be mistaken
  // for a shared row, as those begin at 1.
  return {
    id: 'project',
    source_id: from?.id ?? '',
    source_version: version(from?.record_version, 0),
    source_name: words(from?.name),
    body: cleanStandard(body),
    copied_at: from ? now : 0,
    updated_at: now,
    updated_by: words(by, 80),
    deleted_at: null,
  };
}

/// The words of a key; in a page without the catalogue the key itself.
export const msg = (key: string, values?: Record<string, unknown>): string => (has(key) ? t(key, values) : key);
