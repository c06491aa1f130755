/// How a schedule is laid out: which columns it shows in what order, how its rows are grouped, and what is added up.
/// What a layout leaves open, the office standard fills.

import { type Column, type ColumnKind, type Formatters, showNumber, type Table } from './table';

export const TOTALS = ['none', 'grand', 'groups'] as const;
export const CASES = ['upper', 'title'] as const;
export const GROUPS = ['none', 'level', 'type', 'room'] as const;
/**
 * The lengths cut text and don't refuse it; `columns` caps both the chosen columns and the heading
 * labels.
 */
export const LIMITS = { id: 60, label: 80, title: 200, columns: 60 };

type Totals = (typeof TOTALS)[number];
type Case = (typeof CASES)[number];

/**
 * An absent part means that the layout leaves it open, so cleaning drops unusable values and
 * doesn't put defaults in their place.
 */
export interface Layout {
  columns?: string[];
  groupBy?: string | null; // null: not grouped, whatever the office says
  totals?: Totals;
  title?: string;
  headings?: { case?: Case; columns?: Record<string, string> };
}

export interface Standard {
  group?: (typeof GROUPS)[number];
  totals?: Totals;
  title?: string;
  headings?: Case;
}

/**
 * A group line has a single cell and no `vals`; the other kinds have one entry for each shown
 * column. A null in `vals` means that there is no number, which differs from zero.
 */
export interface LaidLine {
  kind: 'row' | 'group' | 'subtotal' | 'total';
  cells: string[];
  vals: (number | null)[];
  ids: number[];
}

export interface Laid {
  title: string;
  head: string[];
  kinds: ColumnKind[];
  cols: Column[];
  lines: LaidLine[];
  note?: string;
}

export const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * The second trim removes a space that the cut may leave at the end: "ab cd" cut to 3 is "ab ",
 * then "ab". Whatever isn't a string gives '', so callers need only test for emptiness.
 */
export const tidy = (value: unknown, longest: number): string => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, longest).trim() : '');
const oneOf = <T extends string>(list: readonly T[], value: unknown): T | undefined => list.find((each) => each === value);

/// Comes out of a file: what doesn't fit is left out, the rest stays.
export function cleanLayout(given: unknown): Layout {
  if (!isRecord(given)) return {};
  const { columns, groupBy, totals, title, headings } = given;
  const clean: Layout = {};
  // Ids are tidied before the set is made, so "a" and " a " count once, and the cap applies after
  // empty and repeated ids are gone.
  const shown = Array.isArray(columns) ? [...new Set(columns.map((id) => tidy(id, LIMITS.id)).filter(Boolean))].slice(0, LIMITS.columns) : [];
  if (shown.length) clean.columns = shown;
  // Null and '' are a decision against grouping. Other unusable values leave `groupBy` undefined,
  // which lets the standard fill it.
  if (groupBy === null || groupBy === '') clean.groupBy = null;
  else if (tidy(groupBy, LIMITS.id)) clean.groupBy = tidy(groupBy, LIMITS.id);
  const adds = oneOf(TOTALS, totals);
  if (adds) clean.totals = adds;
  if (tidy(title, LIMITS.title)) clean.title = tidy(title, LIMITS.title);
  if (isRecord(headings)) {
    const labels = Object.entries(isRecord(headings.columns) ? headings.columns : {}).flatMap(([id, label]) => (tidy(id, LIMITS.id) && tidy(label, LIMITS.label) ? [[tidy(id, LIMITS.id), tidy(label, LIMITS.label)] as const] : []));
    const letters = oneOf(CASES, headings.case);
    // Spreading undefined or 0 adds no key, so `headings` holds only the parts that were usable.
    // If two ids are alike once tidied, the later label wins.
    if (letters || labels.length) clean.headings = { ...(letters && { case: letters }), ...(labels.length && { columns: Object.fromEntries(labels.slice(0, LIMITS.columns)) }) };
  }
  return clean;
}

export function cleanStandard(given: unknown): Standard {
  if (!isRecord(given)) return {};
  const [group, totals, letters, title] = [oneOf(GROUPS, given.group), oneOf(TOTALS, given.totals), oneOf(CASES, given.headings), tidy(given.title, LIMITS.title)];
  return { ...(group && { group }), ...(totals && { totals }), ...(title && { title }), ...(letters && { headings: letters }) };
}

/// The layout with the standard under it, and which parts came from there.
export function withStandard(given: unknown, office: unknown, { cols }: Pick<Table, 'cols'>): { layout: Layout; from: Partial<Record<'groupBy' | 'totals' | 'title' | 'headings', true>> } {
  const layout = cleanLayout(given);
  const { group, totals, title, headings } = cleanStandard(office);
  const from: ReturnType<typeof withStandard>['from'] = {};
  // The standard names a role, not a column, so it is translated to the first column with that
  // role. A schedule without one stays open and isn't marked in `from`.
  const column = group && group !== 'none' ? cols.find(({ role }) => role === group)?.id : undefined;
  // Compare with undefined, not for falsiness: null is the layout's own choice and must survive.
  // An office 'none' is written as null and does count as coming from the office.
  if (layout.groupBy === undefined && (group === 'none' || column)) {
    layout.groupBy = column ?? null;
    from.groupBy = true;
  }
  // The string 'none' is truthy, so a layout that asks for no totals keeps that against the
  // office.
  if (!layout.totals && totals) {
    layout.totals = totals;
    from.totals = true;
  }
  if (!layout.title && title) {
    layout.title = title;
    from.title = true;
  }
  if (!layout.headings?.case && headings) {
    // Only the case is filled in; the spread keeps the layout's own column labels.
    layout.headings = { ...layout.headings, case: headings };
    from.headings = true;
  }
  return { layout, from };
}

export interface LayoutWords {
  total: string;
  subtotal(n: number): string;
  novalue: string;
}

/**
 * Numeric order puts "Level 2" before "Level 10".
 */
const collator = new Intl.Collator(undefined, { numeric: true });

/// Rows that are shown whole and come again make the same line.
const whole = new WeakMap<readonly string[], LaidLine>();

export function applyLayout(table: Table, given: unknown, { fmt, words, vars = {} }: { fmt: Formatters; words: LayoutWords; vars?: Record<string, string> }): Laid {
  const layout = cleanLayout(given);
  // Columns follow the order of the layout. Unknown ids are dropped, and if none is left the whole
  // table is shown.
  const chosen = (layout.columns ?? []).flatMap((id) => table.cols.findIndex((column) => column.id === id)).filter((at) => at >= 0);
  const places = chosen.length ? chosen : table.cols.map((_, at) => at);
  // A group column that the table lacks gives -1, and the rows are then laid out ungrouped.
  const by = layout.groupBy ? table.cols.findIndex(({ id }) => id === layout.groupBy) : -1;
  // a column that heads the groups says nothing in each row
  const shown = by >= 0 && places.length > 1 && !layout.columns ? places.filter((at) => at !== by) : places;
  const cols = shown.map((at) => table.cols[at]);
  const everything = shown.length === table.cols.length && shown.every((column, at) => column === at);
  const row = (line: number): LaidLine => {
    const [cells, vals, ids] = [table.rows[line], table.vals[line], table.ids[line] ?? []];
    if (everything) {
      // A line is reused only if its cells, numbers and ids are the very same arrays, compared by
      // identity. Reused lines are shared between results and hold the table's own arrays, so
      // nobody may change them in place.
      const before = whole.get(cells);
      if (before?.vals === vals && before.ids === ids) return before;
      const made: LaidLine = { kind: 'row', cells, vals, ids };
      whole.set(cells, made);
      return made;
    }
    return { kind: 'row', cells: shown.map((at) => cells[at]), vals: shown.map((at) => vals[at]), ids };
  };
  const sums = (kind: 'subtotal' | 'total', label: string, of: readonly LaidLine[]): LaidLine => {
    const vals = cols.map((column, at) => {
      if (!adds(column)) return null;
      let sum: number | null = null;
      // Nulls are skipped: [null, 2, 3] gives 5, while a column of nothing but nulls stays null
      // and shows no sum, not 0.
      for (const { vals: own } of of) if (own[at] !== null) sum = (sum ?? 0) + own[at];
      return sum;
    });
    return { kind, cells: cols.map((column, at) => (vals[at] !== null ? showNumber(vals[at], column.kind, fmt) : at === 0 ? label : '')), vals, ids: idsOf(of) };
  };
  const all = table.rows.map((_, line) => line);
  let lines: LaidLine[] = [];
  if (by < 0) lines = all.map(row);
  else {
    // Rows are gathered by the text of their cell, so they needn't be neighbours; within a group
    // they keep the order of the table.
    const groups = new Map<string, number[]>();
    for (const line of all) {
      const label = table.rows[line][by];
      const members = groups.get(label);
      if (members) members.push(line);
      else groups.set(label, [line]);
    }
    // The group without a value goes last: for '' against "A" the first term is 1 - 0 = 1, which
    // decides before the collator is asked.
    const order = [...groups].sort(([a], [b]) => Number(!a) - Number(!b) || collator.compare(a, b));
    for (const [label, members] of order) {
      const own = members.map(row);
      lines.push({ kind: 'group', cells: [label || words.novalue], vals: [], ids: idsOf(own) });
      for (const line of own) lines.push(line);
      if (layout.totals === 'groups') lines.push(sums('subtotal', words.subtotal(own.length), own));
    }
  }
  // 'groups' brings the grand total as well. Only plain rows are added up, otherwise each subtotal
  // would count its rows a second time.
  if (layout.totals && layout.totals !== 'none') lines.push(sums('total', words.total, lines.filter(({ kind }) => kind === 'row')));
  // "Doors {level}" with `level` set to "2" becomes "Doors 2"; a name that `vars` lacks stays as
  // written, braces included.
  const title = (layout.title ?? table.title).replace(/\{([@\w]+)\}/g, (whole, name: string) => vars[name] ?? whole);
  // Labels are keyed by column id. A column without one keeps the table's heading, and the case is
  // applied to either.
  const labels = layout.headings?.columns ?? {};
  return {
    title,
    head: cols.map(({ id, title: heading }) => letters(labels[id] ?? heading, layout.headings?.case)),
    kinds: cols.map(({ kind }) => kind),
    cols,
    lines,
    ...(table.note && { note: table.note }),
  };
}

/**
 * Ids aren't made unique: an element that stands in two rows is listed twice.
 */
function idsOf(lines: readonly LaidLine[]): number[] {
  const all: number[] = [];
  for (const { ids } of lines) for (const id of ids) all.push(id);
  return all;
}

/**
 * Only an explicit `sum: false` keeps a number column from being added up; leaving it out means
 * yes.
 */
const adds = ({ kind, sum, bad }: Column): boolean => kind !== 'text' && sum !== false && !bad;

function letters(text: string, how?: Case): string {
  if (how === 'upper') return text.toLocaleUpperCase();
  // Raises a small letter that has no letter before it and leaves the others alone: "net IFC area"
  // becomes "Net IFC Area".
  return how === 'title' ? text.replace(/(?<!\p{L})\p{Ll}/gu, (letter) => letter.toLocaleUpperCase()) : text;
}

/// The laid schedule as plain rows, for whoever knows nothing of groups.
export function flat({ title, head, lines, note }: Laid): { title: string; head: string[]; rows: string[][]; ids: number[][]; total?: string[]; note?: string } {
  // Fills group lines up to the width of the heading, since they carry one cell only.
  const padded = ({ cells }: LaidLine) => head.map((_, at) => cells[at] ?? '');
  // Group and subtotal lines stay among the rows. Rows and ids come from the same list, so their
  // positions match.
  const body = lines.filter(({ kind }) => kind !== 'total');
  const total = lines.find(({ kind }) => kind === 'total');
  return { title, head, rows: body.map(padded), ids: body.map(({ ids }) => ids), ...(total && { total: padded(total) }), ...(note && { note }) };
}
