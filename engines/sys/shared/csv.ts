/// Tables as comma-separated text. A spreadsheet runs what looks like a formula, so a text that begins like
/// one gets an apostrophe in front. An engine stands alone, so each that needs this file holds the same copy.

export type CellValue = string | number | boolean | null | undefined;

export function cell(value: CellValue): string {
  const text = value === null || value === undefined ? '' : String(value);
  const safe = /^[=+\-@\t\r]/.test(text) && !/^-?\d+(\.\d+)?$/.test(text) ? `'${text}` : text;
  return /[",\n\r]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}

/// Rows of cells; every line ends with CR LF.
export function csv(rows: readonly (readonly CellValue[])[]): string {
  return rows.map((row) => `${row.map(cell).join(',')}\r\n`).join('');
}

/// The text behind a cell that `cell` wrote, its quotes already taken off.
export function uncell(text: string): string {
  return text.replace(/^'(?=[=+\-@])/, '');
}
