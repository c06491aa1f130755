/// Sets of sheets: which sheets go out together, in which order, as what and under which names; and a receipt for each
/// writing, by which an issue finds its files again.

import { op } from '../write/operation';
import { finite, line, listOf, naturally, parsed, recordOf, rowTexts, within, writeRows } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import type { Sheet } from '../views/records/sheets';
import type { Issue } from './history';
import { safeName } from './print-names';

/**
 * Holds three rows, "sets", "receipts" and "order", each a record of its own. Projects already
 * saved are found by this name.
 */
export const SETS_PSET = 'Orvane_SheetSets';
/**
 * Applied when reading as well as when writing. Of too many sets the first are kept, of too many
 * receipts the last.
 */
export const LIMITS = { name: 120, sheetsPerSet: 1000, files: 1000, sets: 200, receipts: 200 };
export const OUTS = ['pdf-one', 'pdf-each', 'cad', 'svg-each'] as const;
export const ALL_ID = 'all';
export const DEFAULT_NAMING = '{number} - {title} - {revision}';

export interface SheetSet {
  id: string;
  name: string;
  sheets: string[]; // keys, in their order
  out: (typeof OUTS)[number];
  cad?: string;
  naming?: string;
  setup?: string; // the page setup that the sheets are printed through
}

export interface Receipt {
  id: string;
  set: string; // the set's name
  when: string;
  by: string;
  out: SheetSet['out'];
  files: ReceiptFile[];
}

/**
 * A file names its sheet in sheet and revision, or several in of. Where of is given, the
 * comparison with an issue reads that alone.
 */
export interface ReceiptFile {
  name: string;
  sheet: string;
  revision: string;
  pages: number;
  bytes: number;
  print: string;
  of?: { sheet: string; revision: string }[]; // the sheets of a file that holds several
}

const words = (value: unknown, longest: number): string => line(value, longest);
/**
 * An unknown way of writing becomes one PDF.
 */
const outOf = (value: unknown): SheetSet['out'] => OUTS.find((each) => each === value) ?? 'pdf-one';
/**
 * Keeps the first of equal keys and the order of the rest. Keys are cut to 64 characters before
 * comparing, so two that differ only after that count as one.
 */
const unique = (keys: readonly unknown[]): string[] => [...new Set(keys.flatMap((key) => (typeof key === 'string' && key ? [key.slice(0, 64)] : [])))];

/**
 * Used on reading and on writing, so both give the same shape. Only the id is required. An
 * optional field that is empty is left out, which is how choosing the empty page setup removes a
 * stored one.
 */
export function cleanSet(raw: unknown): SheetSet | null {
  const { id, name, sheets, out, cad, naming, setup } = recordOf(raw);
  if (!words(id, 40)) return null;
  return {
    id: words(id, 40), name: words(name, LIMITS.name) || 'Set', sheets: unique(listOf(sheets)).slice(0, LIMITS.sheetsPerSet), out: outOf(out),
    ...(words(cad, 20) && { cad: words(cad, 20) }), ...(words(naming, 120) && { naming: words(naming, 120) }), ...(words(setup, 64) && { setup: words(setup, 64) }),
  };
}

/**
 * Gives a list of one receipt, or an empty list without an id, so that flatMap drops what cannot
 * be used.
 */
function cleanReceipt(raw: unknown): Receipt[] {
  const { id, set, when, by, out, files } = recordOf(raw);
  // Keeps counts whole and not negative: 2.6 becomes 3, and -3 becomes 0.
  const count = (value: unknown) => Math.round(within(finite(value, 0), 0, Number.MAX_SAFE_INTEGER));
  const of = (list: unknown) => listOf(list).slice(0, LIMITS.sheetsPerSet).map((each) => ({ sheet: words(recordOf(each).sheet, 64), revision: words(recordOf(each).revision, 20) }));
  return words(id, 40)
    ? [{
        id: words(id, 40), set: words(set, LIMITS.name), when: words(when, 30), by: words(by, 80), out: outOf(out),
        files: listOf(files).slice(0, LIMITS.files).map((file) => {
          const each = recordOf(file);
          return { name: words(each.name, 200), sheet: words(each.sheet, 64), revision: words(each.revision, 20), pages: count(each.pages), bytes: count(each.bytes), print: words(each.print, 20), ...(Array.isArray(each.of) && { of: of(each.of) }) };
        }),
      }]
    : [];
}

const rowOf = (w: ModelWriter, name: string) => recordOf(parsed(rowTexts(w, SETS_PSET).get(name) ?? ''));

export const readSets = (w: ModelWriter): SheetSet[] => listOf(rowOf(w, 'sets').sets).slice(0, LIMITS.sets).flatMap((each) => cleanSet(each) ?? []);
export const readReceipts = (w: ModelWriter): Receipt[] => listOf(rowOf(w, 'receipts').list).slice(-LIMITS.receipts).flatMap(cleanReceipt);

export const saveSets = (sets: readonly SheetSet[]) => {
  // The operation runs later than this call. The copy fixes the sets as they are now, whatever the
  // caller does with them in between.
  const given = structuredClone(sets);
  return op((w) => writeRows(w, SETS_PSET, [['sets', { sets: given.flatMap((set) => cleanSet(set) ?? []).slice(0, LIMITS.sets) }]]));
};
/**
 * The given receipt must have an id, since cleaning gives an empty list without one.
 */
export const makeReceipt = (given: Receipt): Receipt => cleanReceipt(given)[0];
/**
 * The stored receipts are read within the operation, so the new one joins what is there at that
 * moment. With 200 stored, the oldest falls out.
 */
export const addReceipt = (receipt: Receipt) => op((w) => writeRows(w, SETS_PSET, [['receipts', { list: [...readReceipts(w), makeReceipt(receipt)].slice(-LIMITS.receipts) }]]));

/// Sets without the sheets of the project that are gone. Keys of other sheets stay.
export const dropGoneSheets = (sets: readonly SheetSet[], keep: ReadonlySet<string>): SheetSet[] =>
  sets.map((set) => ({ ...set, sheets: set.sheets.filter((key) => !/^sheet-\d+$/.test(key) || keep.has(key)) }));

/**
 * Takes the order as given, without comparing it with the old one. The caller has to pass every
 * sheet that should stay.
 */
export const orderSet = (sets: readonly SheetSet[], id: string, order: readonly string[]): SheetSet[] => sets.map((set) => (set.id === id ? { ...set, sheets: [...order] } : set));

// Names of files

export interface NameFields {
  number?: string;
  title?: string;
  revision?: string;
  set?: string;
  date?: string;
}

/// A name from a pattern such as "{number} - {title}". The dash before a field that is empty goes with it.
export function fileName(pattern: string, fields: NameFields): string {
  // A field of nothing but spaces counts as empty.
  const valueOf = (name: string) => (fields[name as keyof NameFields] ?? '').trim();
  // Only these names are replaced. Others keep their braces.
  const known = '(number|title|revision|set|date)';
  // Dashes are dropped while the fields are still in braces, so a dash inside a title is not
  // mistaken for one of the pattern. With title "Plan" alone, the default pattern loses its last
  // part, becomes " - Plan" and then "Plan". Values come from functions, so a dollar sign in one
  // has no special meaning.
  const text = pattern
    .replace(new RegExp(`\\s*[-–—]\\s*\\{${known}\\}`, 'g'), (part, name: string) => (valueOf(name) ? part : ''))
    .replace(new RegExp(`\\{${known}\\}\\s*[-–—]\\s*$`), (part, name: string) => (valueOf(name) ? part : ''))
    .replace(new RegExp(`\\{${known}\\}`, 'g'), (_, name: string) => valueOf(name))
    .replace(/^\s*[-–—]\s*/, ''); // left where the first field is empty
  return safeName(text);
}

/// Names for several files, the later of two equal ones numbered, whatever the case.
export function distinctNames(names: readonly string[]): string[] {
  // Also holds the numbered names. For "A", "A (2)", "A" the last finds 2 taken and becomes "A
  // (3)".
  const taken = new Set<string>();
  return names.map((name) => {
    let free = name;
    for (let n = 2; taken.has(free.toLowerCase()); n++) free = `${name} (${n})`;
    taken.add(free.toLowerCase());
    return free;
  });
}

// Receipts and issues

const sheetsIn = ({ files }: Receipt) => files.flatMap(({ of, sheet, revision }) => of ?? [{ sheet, revision }]);

export const pagesOf = ({ files }: Receipt): number => files.reduce((sum, { pages }) => sum + pages, 0);

/// The writings that hold exactly the sheets of an issue in its revisions.
export function receiptsForIssue(receipts: readonly Receipt[], { sheets }: Pick<Issue, 'sheets'>): Receipt[] {
  const wanted = new Map(sheets.map(({ id, rev }) => [id, rev]));
  // Otherwise an issue without sheets would match each receipt that holds none.
  if (!wanted.size) return [];
  return receipts.filter((receipt) => {
    const held = sheetsIn(receipt);
    // An equal count of different sheets, with each of them wanted, means that both hold the same
    // ones. A sheet spread over several files counts once, but its revision must fit in each.
    return new Set(held.map(({ sheet }) => sheet)).size === wanted.size && held.every(({ sheet, revision }) => wanted.has(sheet) && (!revision || revision === wanted.get(sheet)));
  });
}

// What is wrong with sheets

export interface Advice {
  kind: 'empty' | 'gone' | 'norev';
  sheet: string;
  view?: string;
}

/**
 * A revision or a list of gone views given here stands before what the sheet's own fields and
 * views say.
 */
type Advised = Pick<Sheet, 'id' | 'views' | 'fields'> & { revision?: string; gone?: readonly number[] };

/**
 * Reports at most one of empty and gone for each sheet, in that order, and of several gone views
 * only the first. Missing revisions follow as a group of their own, so a sheet can appear twice.
 */
export function advice(sheets: readonly Advised[], { issued = false, gone, empty }: { issued?: boolean; gone(view: Sheet['views'][number], sheet: Advised): boolean; empty(sheet: Advised): boolean }): Advice[] {
  const found = sheets.flatMap((sheet): Advice[] => {
    if (empty(sheet)) return [{ kind: 'empty', sheet: sheet.id }];
    if (sheet.gone?.length) return [{ kind: 'gone', sheet: sheet.id }];
    const view = sheet.views.find((each) => gone(each, sheet));
    return view ? [{ kind: 'gone', sheet: sheet.id, view: view.ref }] : [];
  });
  // A revision that is given but empty counts as missing, even if the sheet's fields have one.
  const without = issued ? sheets.filter(({ revision, fields }) => !(revision ?? fields.revision ?? '').trim()) : [];
  return [...found, ...without.map(({ id }): Advice => ({ kind: 'norev', sheet: id }))];
}

// The order of sheets

export interface SheetOrder {
  by: 'made' | 'number' | 'prefix';
  list: string[]; // the letters that begin numbers, in their wanted order
}

export function cleanSheetOrder(raw: unknown): SheetOrder {
  const { by, list } = recordOf(raw);
  // Anything unknown means by number. Prefixes are put in capitals, as sheetOrder compares them
  // so, and empty ones are dropped.
  return { by: by === 'made' || by === 'prefix' ? by : 'number', list: listOf(list).flatMap((each) => words(each, 10).toUpperCase() || []).slice(0, 50) };
}

export const byNumber = (a: { number: string }, b: { number: string }): number => naturally(a.number, b.number);
export const readSheetOrder = (w: ModelWriter): SheetOrder => cleanSheetOrder(rowOf(w, 'order'));
export const setSheetOrder = (order: SheetOrder) => op((w) => writeRows(w, SETS_PSET, [['order', cleanSheetOrder(order)]]));

/**
 * Cleans the setting itself, so a raw one will do. The result is a new list in each case, and the
 * given one keeps its order.
 */
export function sheetOrder<S extends { number: string }>(sheets: readonly S[], setting: unknown): S[] {
  const { by, list } = cleanSheetOrder(setting);
  if (by === 'made') return [...sheets];
  if (by === 'number') return sheets.toSorted(byNumber);
  const rankOf = ({ number }: S) => {
    const prefix = /^\s*(\p{L}+)/u.exec(number)?.[1].toUpperCase();
    // Numbers that do not begin with letters come after everything, even after letters that are
    // not listed.
    if (!prefix) return list.length + 1;
    // The whole prefix is tried before its first letter: with A and AR listed, AR-1 takes the
    // place of AR, and with only A listed it goes to A.
    const at = list.indexOf(prefix) >= 0 ? list.indexOf(prefix) : list.indexOf([...prefix][0]);
    return at >= 0 ? at : list.length;
  };
  // Sheets of equal rank are ordered by number, which also mixes all unlisted prefixes into one
  // group.
  return sheets.toSorted((a, b) => rankOf(a) - rankOf(b) || byNumber(a, b));
}
