/// The office's pens: a width for each class of what is drawn, and a palette of colours. The project chooses both, and a
/// view may choose its own, field by field. Besides the built-in sets a project keeps its own, which travel as files.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { isPenView } from '../views/looks/pens';
import { op } from '../write/operation';
import { finite, freeName, line, listOf, parsed, recordOf, rowTexts, within, writeRows } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { PALETTES, PEN_CLASSES, PEN_SETS, setForScale, type Palette, type PenClass, type PenWidths } from './drawing/pens';
import { cleanColourTable, cleanNamedStyles, DEFAULT_PEN, type PlotStyleTable } from '../../formats/plot-styles/tables';
import { PRINT_TABLES, type PrintStyle } from './print-style';

export const PENSETS_PSET = 'Orvane_PenSets';
/// The choice of whichever set suits a view's scale. It is also what holds where nobody chose.
export const FOLLOW = 'follow';

export interface PenChoice {
  set: string; // a built-in key, an own set's id, or FOLLOW; empty for none
  palette: string; // or empty
}

export interface PenSet {
  id: string;
  name: string;
  mm: PenWidths;
}

export interface PenSets {
  project: PenChoice | null;
  views: ReadonlyMap<string, PenChoice>;
  own: PenSet[];
  tables: PlotStyleTable[]; // of the project
  print: PrintStyle; // the table that all print through
}

const MOST_SETS = 50;
const MOST_TABLES = 20;
const isPalette = (key: unknown): key is keyof typeof PALETTES => typeof key === 'string' && Object.hasOwn(PALETTES, key);
const isBuiltin = (key: string): key is keyof typeof PEN_SETS => Object.hasOwn(PEN_SETS, key);

/// The pen that draws an item of a scene.
export function classOfItem({ kind, cls = '' }: { kind?: string; cls?: string }): PenClass {
  if (kind === 'wall') return 'cutWall';
  if (kind === 'door' || kind === 'window') return 'openings';
  if (kind === 'dimension') return 'dimension';
  if (kind === 'drafting') return 'hatch';
  const name = cls.toLowerCase();
  if (/^ifc(stair|ramp|railing)/.test(name)) return 'stairs';
  return /^ifc(furn|flow|light|sanitary)/.test(name) ? 'furniture' : 'cutSlab';
}

function cleanWidths(raw: unknown): PenWidths {
  const given = recordOf(raw);
  return Object.fromEntries(PEN_CLASSES.map((pen) => [pen, Math.round(within(finite(given[pen], PEN_SETS.standard[pen]), 0.05, 2.1) * 1000) / 1000])) as PenWidths;
}

const cleanOwn = (raw: unknown): PenSet[] => {
  const { id, name, mm } = recordOf(raw);
  return typeof id === 'string' && /^pens-\d+$/.test(id) && line(name) ? [{ id, name: line(name), mm: cleanWidths(mm) }] : [];
};

function cleanChoice(raw: unknown): PenChoice | null {
  const { set, palette } = recordOf(raw);
  const choice = { set: typeof set === 'string' ? set.slice(0, 24) : '', palette: isPalette(palette) ? palette : '' };
  return choice.set || choice.palette ? choice : null;
}

export function readPenSetsFrom(rows: ReadonlyMap<string, string>): PenSets {
  const views = new Map<string, PenChoice>();
  for (const [name, text] of rows) {
    const choice = name.startsWith('view:') && isPenView(name.slice(5)) ? cleanChoice(parsed(text)) : null;
    if (choice) views.set(name.slice(5), choice);
  }
  const { table } = recordOf(parsed(rows.get('print') ?? ''));
  const tables = listOf(recordOf(parsed(rows.get('tables') ?? '')).list).slice(0, MOST_TABLES).flatMap((each) => ('styles' in recordOf(each) ? cleanNamedStyles(each) : cleanColourTable(each)) ?? []);
  return {
    project: cleanChoice(parsed(rows.get('project') ?? '')),
    views,
    own: listOf(recordOf(parsed(rows.get('own') ?? '')).sets).slice(0, MOST_SETS).flatMap(cleanOwn),
    tables,
    print: PRINT_TABLES.find((each) => each === table) ?? tables.find(({ name }) => name === table) ?? '',
  };
}

export const readPenSets = (w: ModelWriter): PenSets => readPenSetsFrom(rowTexts(w, PENSETS_PSET));

/// Stores the choice of the project or of a view's key.
export const setPenChoice = (key: string, choice: Partial<PenChoice> | null) =>
  op((w) => {
    if (key !== 'project' && !isPenView(key)) refuse('model.err.pens.view');
    return writeRows(w, PENSETS_PSET, [[key === 'project' ? key : `view:${key}`, cleanChoice(choice)]]);
  });

/// Keeps a plot style table, in place of one of its name, and prints through it.
export const addPrintTable = (table: PlotStyleTable) =>
  op((w) => {
    const { tables } = readPenSets(w);
    const others = tables.filter(({ name }) => name !== table.name);
    if (others.length >= MOST_TABLES) refuse('model.err.pens.many');
    const plain = JSON.stringify(DEFAULT_PEN);
    const small = 'named' in table ? table : { ...table, pens: Object.fromEntries(Object.entries(table.pens).filter(([, pen]) => JSON.stringify(pen) !== plain)) };
    return writeRows(w, PENSETS_PSET, [['tables', { list: [...others, small] }], printRow(table.name)]);
  });

export const deletePrintTable = (name: string) => op((w) => writeRows(w, PENSETS_PSET, [['tables', { list: readPenSets(w).tables.filter((each) => each.name !== name) }], printRow('')]));

const printRow = (table: string): [string, object | null] => ['print', table ? { mode: 'table', table, name: table } : null];

/// All prints through a table of this name; empty for as drawn.
export const setPrintTable = (table: string) => op((w) => writeRows(w, PENSETS_PSET, [printRow(table)]));

/// Makes or changes a set of the project.
export const savePenSet = (set: Partial<PenSet>) => {
  const given = structuredClone(set);
  return op((w) => {
    const { own } = readPenSets(w);
    const name = line(given.name) || refuse('model.err.pens.name');
    if (own.some((each) => each.id !== given.id && each.name === name)) refuse('model.err.pens.name');
    if (!given.id && own.length >= MOST_SETS) refuse('model.err.pens.many');
    const made = { id: given.id ?? freeName('pens', own.map(({ id }) => id)), name, mm: cleanWidths(given.mm) };
    const sets = own.some(({ id }) => id === made.id) ? own.map((each) => (each.id === made.id ? made : each)) : [...own, made];
    return { ...writeRows(w, PENSETS_PSET, [['own', { sets }]]), penSet: made.id };
  });
};

export const deletePenSet = (id: string) => op((w) => writeRows(w, PENSETS_PSET, [['own', { sets: readPenSets(w).own.filter((each) => each.id !== id) }]]));

/// The view's choice, field by field over the project's.
export function choiceFor({ project, views }: Pick<PenSets, 'project' | 'views'>, viewKey: string): PenChoice | null {
  const view = views.get(viewKey);
  return view && project ? { set: view.set || project.set, palette: view.palette || project.palette } : (view ?? project);
}

/// What a choice comes to at a scale of 1 : ratio.
export function resolveBase(choice: PenChoice | null, ratio: number, own: readonly PenSet[]): { set: PenSet | null; palette: Palette | null } | null {
  if (!choice) return null;
  const key = choice.set === FOLLOW ? setForScale(ratio) : choice.set;
  const set = isBuiltin(key) ? { id: key, name: t(`model.ps.set.${key}`), mm: PEN_SETS[key] } : (own.find(({ id }) => id === key) ?? null);
  const palette = isPalette(choice.palette) ? PALETTES[choice.palette] : null;
  return set || palette ? { set, palette } : null;
}

// Files

const FILE = 'orvane-penset-file';

export const exportSet = ({ name, mm }: Pick<PenSet, 'name' | 'mm'>): string => `${JSON.stringify({ format: FILE, name, mm }, null, 1)}\n`;

export function importSet(text: string): { ok: true; set: PenSet } | { ok: false; error: 'json' | 'format' } {
  const given = parsed(text);
  if (given === undefined) return { ok: false, error: 'json' };
  const { format, name, mm } = recordOf(given);
  if (format !== FILE || !line(name) || typeof mm !== 'object' || mm === null) return { ok: false, error: 'format' };
  return { ok: true, set: { id: '', name: line(name), mm: cleanWidths(mm) } };
}
