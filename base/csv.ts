/// Tables as comma-separated text for spreadsheets. A spreadsheet runs what looks like a formula, so a text
/// that begins like one gets an apostrophe in front and is then shown as text.

export type Cell = string | number | boolean | null | undefined;

const FORMULA = /^[=+\-@\t\r]/;
const PLAIN_NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/// One cell. With `strict`, a text that is a plain number is guarded like any other.
export function csvCell(cell: Cell, strict = false): string {
  const text = cell === null || cell === undefined ? '' : String(cell);
  const number = typeof cell === 'number' || (!strict && PLAIN_NUMBER.test(text));
  const safe = FORMULA.test(text) && !number ? `'${text}` : text;
  return /[",;\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}

/// Rows of cells; every row ends with CR LF.
export function csvText(rows: readonly (readonly Cell[])[], strict = false): string {
  return rows.map((row) => `${row.map((cell) => csvCell(cell, strict)).join(',')}\r\n`).join('');
}
