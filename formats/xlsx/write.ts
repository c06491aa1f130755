/// Writes spreadsheet workbooks (Office Open XML, ECMA-376). Every text is written as text, so a spreadsheet
/// neither runs it as a formula nor turns it into a date. The same workbook always gives the same bytes.

import { Zip, ZipDeflate } from 'fflate';
import { joinBytes } from '../../base/bytes';
import type { Cell } from '../../base/csv';

export interface SheetColumn {
  width?: number; // characters
  text?: boolean; // what is typed into its empty cells stays text, too: "007"
  numbers?: NumberFormat; // how its numbers are shown; absent: as they are
}

/// Decimals, or money. Only money parts its thousands: what is copied from a spreadsheet comes as it is shown there,
/// and "1.250" would be read as another number elsewhere.
export type NumberFormat = 0 | 1 | 2 | 3 | 'money';

export interface Sheet {
  name: string;
  rows: readonly (readonly Cell[])[];
  columns?: readonly SheetColumn[];
  headings?: number; // first rows that are shown bold
  strong?: ReadonlySet<number>; // further ones, counted from 0
  frozen?: number; // first rows that stay in view
}

export interface Workbook {
  title?: string;
  sheets: readonly Sheet[];
}

/// More characters make a spreadsheet program call the file damaged, so texts are cut to as many.
export const MAX_CELL = 32_767;

const ROWS_AT_ONCE = 500;
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

/// The file's bytes. `pause` gives the page back between the rows of a large sheet.
export async function writeXlsx({ title = '', sheets }: Workbook, pause?: () => Promise<unknown>): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    chunks.push(chunk);
  });
  const encoder = new TextEncoder();
  const begin = (path: string) => {
    const file = new ZipDeflate(path, { level: 6 });
    file.mtime = new Date(1980, 0, 1);
    zip.add(file);
    return (text: string, last = false) => file.push(encoder.encode(text), last);
  };
  const part = (path: string, xml: string) => begin(path)(HEAD + xml, true);
  const names = sheetNames(sheets);
  const numbers = sheets.map((_, at) => at + 1);

  const override = (path: string, type: string) => `<Override PartName="/${path}" ContentType="${type}"/>`;
  part(
    '[Content_Types].xml',
    `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>` +
      override('xl/workbook.xml', `${TYPE}.sheet.main+xml`) +
      override('xl/styles.xml', `${TYPE}.styles+xml`) +
      override('docProps/core.xml', 'application/vnd.openxmlformats-package.core-properties+xml') +
      numbers.map((n) => override(`xl/worksheets/sheet${n}.xml`, `${TYPE}.worksheet+xml`)).join('') +
      '</Types>',
  );
  const relations = (list: [type: string, target: string][]) =>
    `<Relationships xmlns="${PACKAGE}/relationships">${list.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${type}" Target="${target}"/>`).join('')}</Relationships>`;
  part('_rels/.rels', relations([[`${OFFICE}/officeDocument`, 'xl/workbook.xml'], [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml']]));
  part('docProps/core.xml', `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${escape(title)}</dc:title></cp:coreProperties>`);
  part(
    'xl/workbook.xml',
    `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><bookViews><workbookView/></bookViews><sheets>${numbers.map((n) => `<sheet name="${escape(names[n - 1])}" sheetId="${n}" r:id="rId${n}"/>`).join('')}</sheets></workbook>`,
  );
  part('xl/_rels/workbook.xml.rels', relations([...numbers.map((n): [string, string] => [`${OFFICE}/worksheet`, `worksheets/sheet${n}.xml`]), [`${OFFICE}/styles`, 'styles.xml']]));
  part('xl/styles.xml', STYLES);

  for (const [at, sheet] of sheets.entries()) {
    const write = begin(`xl/worksheets/sheet${at + 1}.xml`);
    write(`${HEAD}<worksheet xmlns="${MAIN}">${viewOf(sheet)}${columnsOf(sheet)}<sheetData>`);
    for (let row = 0; row < sheet.rows.length; row += ROWS_AT_ONCE) {
      const some = sheet.rows.slice(row, row + ROWS_AT_ONCE);
      write(some.map((cells, i) => rowXml(cells, row + i + 1, row + i < (sheet.headings ?? 0) || !!sheet.strong?.has(row + i), sheet.columns)).join(''));
      await pause?.();
    }
    write('</sheetData></worksheet>', true);
  }
  zip.end();
  return joinBytes(chunks);
}

/// Formats by their place: 0 as typed, 1 heading, 2 text, 3 a number in a bold row, then those of NUMBERS, and the
/// same for bold rows.
const GENERAL = 0;
const HEADING = 1;
const TEXT = 2;
const STRONG = 3;
const NUMBERS: readonly [NumberFormat, id: number][] = [[0, 1], [1, 164], [2, 2], [3, 165], ['money', 4]]; // ids below 164 are built in
const STYLES =
  `<styleSheet xmlns="${MAIN}"><numFmts count="2"><numFmt numFmtId="164" formatCode="0.0"/><numFmt numFmtId="165" formatCode="0.000"/></numFmts><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>` +
  '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>' +
  '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>' +
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>' +
  `<cellXfs count="${4 + 2 * NUMBERS.length}"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>` +
  '<xf numFmtId="49" fontId="1" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/>' +
  '<xf numFmtId="49" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>' +
  '<xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/>' +
  [0, 1].map((font) => NUMBERS.map(([, format]) => `<xf numFmtId="${format}" fontId="${font}" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/>`).join('')).join('') +
  '</cellXfs>' +
  '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>';

function viewOf({ frozen }: Sheet): string {
  if (!frozen) return '';
  return `<sheetViews><sheetView workbookViewId="0"><pane ySplit="${frozen}" topLeftCell="A${frozen + 1}" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>`;
}

function columnsOf({ columns = [] }: Sheet): string {
  if (!columns.length) return '';
  return `<cols>${columns.map(({ width = 9, text }, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" style="${text ? TEXT : GENERAL}" customWidth="1"/>`).join('')}</cols>`;
}

function rowXml(cells: readonly Cell[], row: number, heading: boolean, columns: readonly SheetColumn[] = []): string {
  const numberStyle = (column: number) => {
    const at = NUMBERS.findIndex(([format]) => format === columns[column]?.numbers);
    if (at < 0) return heading ? STRONG : GENERAL;
    return STRONG + 1 + at + (heading ? NUMBERS.length : 0);
  };
  const written = cells.map((cell, column) => {
    const place = ` r="${columnName(column)}${row}"`;
    if (typeof cell === 'boolean') return `<c${place} t="b"><v>${Number(cell)}</v></c>`;
    if (typeof cell === 'number') return Number.isFinite(cell) ? `<c${place}${numberStyle(column) ? ` s="${numberStyle(column)}"` : ''}><v>${cell}</v></c>` : '';
    if (!cell) return '';
    return `<c${place} s="${heading ? HEADING : TEXT}" t="inlineStr"><is><t xml:space="preserve">${escape(cell.slice(0, MAX_CELL))}</t></is></c>`;
  });
  return `<row r="${row}">${written.join('')}</row>`;
}

/// "A" for the first column, "AA" for the 27th.
export function columnName(column: number): string {
  let name = '';
  for (let rest = column + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) name = String.fromCharCode(65 + ((rest - 1) % 26)) + name;
  return name;
}

/// Characters that XML can't hold are written by their code, as _x0007_; a text that looks like one keeps
/// its first line as _x005F_.
function escape(text: string): string {
  return text
    .replace(/_(?=x[0-9a-f]{4}_)/gi, '_x005F_')
    .replace(/(?![\t\n])[\p{Cc}\ufffe\uffff]/gu, (c) => `_x${c.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`)
    .replace(/[&<>"]/g, (c) => `&#${c.charCodeAt(0)};`);
}

/// Names that spreadsheets take: at most 31 characters, none of []:*?/\, no two alike.
function sheetNames(sheets: readonly Sheet[]): string[] {
  const taken = new Set<string>();
  return sheets.map(({ name }, at) => {
    const clean = name.replace(/[[\]:*?/\\]/g, ' ').replace(/^'+|'+$/g, '').trim() || `Sheet${at + 1}`;
    let unique = clean.slice(0, 31);
    for (let n = 2; taken.has(unique.toLowerCase()); n++) unique = `${clean.slice(0, 31 - ` ${n}`.length)} ${n}`;
    taken.add(unique.toLowerCase());
    return unique;
  });
}
