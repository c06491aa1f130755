/// Properties of elements as a table for spreadsheets: one row for each element, one column for each title,
/// with the GlobalIds by which the rows are found again. The first line under the heading says what kind of
/// values a column takes. Headings, kinds and yes or no are part of the file and are never translated.

import { csvText, parseCsv, readCsvCell, separatorOf, type Cell } from '../../../base/csv';
import { Refusal } from '../../../base/refusal';
import { runThrough } from '../../../base/slices';
import { readXlsx } from '../../../formats/xlsx/read';
import { MAX_CELL, writeXlsx } from '../../../formats/xlsx/write';
import { t } from '../../../shell/texts/i18n';
import { nextTurn } from '../../ifc/api';
import { ids as linesOf } from '../../write/lines';
import { ModelWriter } from '../../write/writer';
import { EDITABLE_ATTRS, type IfcEditor } from '../../model/editor';
import { NUMBER_PSET } from '../../model/element-numbers';
import { kindOfType } from '../../model/cell-values';
import { isRecord } from '../../write/own-values';
import { factReader, READ_ONLY, type Fact, type Facts, type FactValue } from './facts';

export interface ElementKind {
  cls: string; // "IfcDoor"
  guids: string[];
}

export interface PropsTable {
  head: string[];
  kinds: string[]; // "read only", "text", "number", "yes/no"; may be followed by a unit: "number (mm)"
  rows: Cell[][];
  guidCol: number;
  delimiter: string; // what separated the cells of a CSV file, else empty
}

export const LIMITS = { bytes: 50e6 };

export const READ_ONLY_KIND = 'read only';

const NUMBER = `${NUMBER_PSET}.Number`; // people name elements by it

// ---- kinds of elements

const SKIP_CLASS = /^Ifc(Opening|Voiding|Projection|SurfaceFeature|Earthworks|VirtualElement|Port|DistributionPort)/;

/// Walls of the standard kind are walls.
const baseClass = (cls: string): string => cls.replace(/(Standard|Elemented)Case$/, '');

/// What there is in the model, the most frequent kind first.
export function kindsOf(editor: IfcEditor): ElementKind[] {
  const { api, mid } = editor;
  const found = new Map<string, string[]>();
  if (mid === null) return [];
  const { read, file } = new ModelWriter(editor.W, api, mid);
  for (const root of ['IFCELEMENT', 'IFCSPACE']) {
    for (const id of linesOf(api, mid, root, true)) {
      const cls = baseClass(file.schema.entity(file.type(id) ?? '')?.name ?? '');
      const guid = read.str(read.a(id, 'GlobalId'));
      if (!guid || SKIP_CLASS.test(cls)) continue;
      const guids = found.get(cls);
      if (guids) guids.push(guid);
      else found.set(cls, [guid]);
    }
  }
  return [...found].map(([cls, guids]) => ({ cls, guids })).sort((a, b) => b.guids.length - a.guids.length || a.cls.localeCompare(b.cls));
}

// ---- the table of some elements

export const elementsTable = (editor: IfcEditor, guids: Iterable<string>): PropsTable => runThrough(elementsTableSteps(editor, guids));

export function* elementsTableSteps(editor: IfcEditor, guids: Iterable<string>): Generator<void, PropsTable> {
  const { api, mid } = editor;
  if (mid === null) return { head: ['GlobalId'], kinds: [READ_ONLY_KIND], rows: [], guidCol: 0, delimiter: '' };
  const w = new ModelWriter(editor.W, api, mid);
  const factsOf = factReader(w);
  const elements: { guid: string; facts: Facts }[] = [];
  for (const guid of new Set(guids)) {
    const id = w.productByGuid(guid);
    if (id !== null) elements.push({ guid, facts: factsOf(id) });
    yield;
  }

  const fixed: string[] = [...READ_ONLY, ...EDITABLE_ATTRS];
  const titles = new Map<string, Fact>(); // with a fact that tells the column's kind
  for (const { facts } of elements) {
    for (const [title, fact] of facts) if (!titles.get(title)?.type && (!isRecord(title) || title === NUMBER)) titles.set(title, fact);
  }
  const collator = new Intl.Collator('en', { numeric: true });
  const head = [...fixed.filter((title) => titles.has(title)), ...[...titles.keys()].filter((title) => !fixed.includes(title)).sort(collator.compare)];
  const units = unitMarks(w);
  return {
    head: ['GlobalId', ...head],
    kinds: [READ_ONLY_KIND, ...head.map((title) => kindWords(titles.get(title)!, units))],
    rows: elements.map(({ guid, facts }) => [guid, ...head.map((title) => cellOf(facts.get(title)?.value ?? null))]),
    guidCol: 0,
    delimiter: '',
  };
}

/// A value as it stands in a sheet. Spreadsheets show eleven characters of a number and keep no more when they
/// save it as text, so a fraction has nine digits and comes back as it went.
export function cellOf(value: FactValue): Cell {
  if (typeof value === 'string') return value.slice(0, MAX_CELL);
  if (typeof value === 'number') return Number.isInteger(value) ? value : Number(value.toPrecision(9));
  return value ?? '';
}

export const cellText = (cell: Cell): string => (typeof cell === 'boolean' ? (cell ? 'yes' : 'no') : String(cell ?? ''));

const KIND_WORDS = { yesno: 'yes/no', number: 'number', text: 'text', list: READ_ONLY_KIND };

function kindWords({ type }: Fact, units: Record<string, string | undefined>): string {
  if (!type) return READ_ONLY_KIND;
  const unit = units[type.replace(/POSITIVE|NONNEGATIVE/, '')];
  return KIND_WORDS[kindOfType(type)] + (unit ? ` (${unit})` : '');
}

/// Lengths are in the file's own unit, which the person must know to change them.
function unitMarks({ unitMm }: ModelWriter): Record<string, string | undefined> {
  const known: Record<string, string | undefined> = { '1': 'mm', '10': 'cm', '1000': 'm', '25.4': 'in', '304.8': 'ft' };
  return { IFCLENGTHMEASURE: known[String(Number(unitMm.toPrecision(6)))] };
}

// ---- files

type Written = Pick<PropsTable, 'head' | 'kinds' | 'rows'>;

export function tableToXlsx({ head, kinds, rows }: Written): Promise<Uint8Array> {
  const cells = rows.map((row) => row.map((cell) => (typeof cell === 'boolean' ? cellText(cell) : cell)));
  const columns = head.map((title, at) => ({ width: at ? Math.min(48, Math.max(12, title.length + 2)) : 26, text: !kinds[at]?.startsWith('number') }));
  return writeXlsx({ title: 'Element properties', sheets: [{ name: 'Properties', rows: [head, kinds, ...cells], columns, headings: 1, frozen: 2 }] }, nextTurn);
}

export function tableToCsv({ head, kinds, rows }: Written): string {
  // the mark tells spreadsheets that the text is UTF-8
  return `\ufeff${csvText([head, kinds, ...rows.map((row) => row.map((cell) => (typeof cell === 'boolean' ? cellText(cell) : cell)))])}`;
}

/// Why a file can't be taken: "noguid" when nothing in it tells which elements it speaks of.
export class SheetError extends Refusal {
  readonly code: 'noguid' | 'format';

  constructor(code: 'noguid' | 'format') {
    super(`propsheet.in.${code}`);
    this.message = t(this.key); // for callers that show the message
    this.code = code;
  }
}

const GUID_HEAD = /^\s*(ifc)?[\s_-]*(global[\s_-]*id|guid)\s*$/i;
const GUID = /^[\w$]{22}$/;

export async function readPropsTable(bytes: Uint8Array, name: string): Promise<PropsTable> {
  const zipped = bytes[0] === 0x50 && bytes[1] === 0x4b;
  if (!zipped && /\.(xls|xlsb|numbers)$/i.test(name)) throw new SheetError('format');
  if (zipped) {
    const sheets = (await readXlsx(bytes, { pause: nextTurn })).map(({ rows }) => rows);
    const found = sheets.map((rows) => tableOf(rows, '')).find((table) => table !== null);
    return found ?? noGuids();
  }
  const text = textOf(bytes);
  const delimiter = separatorOf(text);
  return tableOf(parseCsv(text, delimiter).map((row) => row.map(readCsvCell)), delimiter) ?? noGuids();
}

function noGuids(): never {
  throw new SheetError('noguid');
}

/// Spreadsheets save text in UTF-8, as UTF-16 with a mark, or in the system's older encoding.
function textOf(bytes: Uint8Array): string {
  const [a, b] = bytes;
  if ((a === 0xff && b === 0xfe) || (a === 0xfe && b === 0xff)) return new TextDecoder(a === 0xff ? 'utf-16le' : 'utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

/// The table in a sheet's rows, or null when no column has GlobalIds.
function tableOf(rows: readonly Cell[][], delimiter: string): PropsTable | null {
  const text = (cell: Cell) => cellText(cell);
  let top = rows.findIndex((row) => row.some((cell) => GUID_HEAD.test(text(cell))));
  let guidCol = top < 0 ? -1 : rows[top].findIndex((cell) => GUID_HEAD.test(text(cell)));
  if (top < 0) {
    // the column may be called anything
    const first = rows.findIndex((row) => row.some((cell) => GUID.test(text(cell))));
    if (first < 1) return null;
    top = first - 1;
    guidCol = rows[first].findIndex((cell) => GUID.test(text(cell)));
  }
  // cells that a spreadsheet left out are holes
  const head = Array.from(rows[top], (cell) => text(cell).trim());
  const own = text(rows[top + 1]?.[guidCol]) === READ_ONLY_KIND;
  return {
    head,
    kinds: head.map((_, at) => (own ? text(rows[top + 1][at]) : at === guidCol ? READ_ONLY_KIND : '')),
    rows: rows.slice(top + (own ? 2 : 1)).map((row) => head.map((_, at) => row[at] ?? '')),
    guidCol,
    delimiter,
  };
}
