/// Tables as comma-separated text for spreadsheets. A spreadsheet runs what looks like a formula, so a text
/// that begins like one gets an apostrophe in front and is then shown as text.

export type Cell = string | number | boolean | null | undefined;

/// Apostrophes before it belong to the text, and one more tells them from the guard.
const FORMULA = /^'*[=+\-@\t\r]/;
/// Where semicolons separate, a cell falls into parts, and each of them may look like a formula. Numbers don't.
const PART = String.raw`(?<=[;\t\n])(?!'*[+-]?(?:\d+\.?\d*|\.\d+)(?:[;\t\r\n]|$))`;
const UNGUARDED = new RegExp(`${PART}(?='*[=+\\-@])`, 'g');
const GUARDED = new RegExp(`${PART}'(?='*[=+\\-@])`, 'g');
const PLAIN_NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/// One cell. With `strict`, a text that is a plain number is guarded like any other.
export function csvCell(cell: Cell, strict = false): string {
  const text = cell === null || cell === undefined ? '' : String(cell);
  const number = typeof cell === 'number' || (!strict && PLAIN_NUMBER.test(text));
  const safe = (FORMULA.test(text) && !number ? `'${text}` : text).replace(UNGUARDED, "'");
  return /[",;\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}

/// Rows of cells; every row ends with CR LF.
export function csvText(rows: readonly (readonly Cell[])[], strict = false): string {
  return rows.map((row) => `${row.map((cell) => csvCell(cell, strict)).join(',')}\r\n`).join('');
}

/// The text behind a cell of a table that was written here: without the apostrophe put before a formula.
export function readCsvCell(cell: string): string {
  const text = cell.replace(GUARDED, '');
  return text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
}

/// The rows of a comma-separated text. Quoted cells may hold separators, line breaks and doubled quotes;
/// lines end with LF, CR or both; blank lines are left out. With `inches`, a quote within a cell, as in 3" pipe, is text.
export function parseCsv(text: string, separator = ',', inches = false): string[][] {
  const rows: string[][] = [];
  const special = new RegExp(`["\\r\\n${separator}]`, 'g');
  let row: string[] = [];
  let cell = '';
  for (let at = text.startsWith('\ufeff') ? 1 : 0; at <= text.length; at++) {
    special.lastIndex = at;
    const next = special.exec(text)?.index ?? text.length;
    cell += text.slice(at, next);
    at = next;
    if (text[at] === '"' && cell && inches) cell += '"';
    else if (text[at] === '"') {
      let end = text.indexOf('"', at + 1);
      for (; end >= 0 && text[end + 1] === '"'; end = text.indexOf('"', at + 1)) {
        cell += text.slice(at + 1, end + 1);
        at = end + 1;
      }
      cell += text.slice(at + 1, end < 0 ? undefined : end);
      at = end < 0 ? text.length - 1 : end;
    } else if (text[at] === separator) {
      row.push(cell);
      cell = '';
    } else {
      if (text[at] === '\r' && text[at + 1] === '\n') at++;
      if (cell || row.length) rows.push([...row, cell]);
      row = [];
      cell = '';
    }
  }
  return rows;
}

/// What separates the cells of a text, by its first line: most programs write a comma, those that mark
/// decimals with one a semicolon, some a tab.
export function separatorOf(text: string): ',' | ';' | '\t' {
  const [line] = text.slice(0, 65_536).replace(/"(?:[^"]|"")*"/g, '').split(/[\r\n]/, 1);
  const count = (separator: string) => line.split(separator).length;
  return ([',', ';', '\t'] as const).reduce((best, each) => (count(each) > count(best) ? each : best));
}

const PASTED = { rows: 5000, cells: 80 };

/// The cells of what was copied from a spreadsheet. Blocks beyond every sensible size are cut.
export const pastedRows = (block: string): string[][] =>
  block.replace(/\r\n?/g, '\n').replace(/\n$/, '').split('\n').slice(0, PASTED.rows).map((line) => line.split('\t').slice(0, PASTED.cells));
