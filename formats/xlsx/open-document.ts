/// The cells of OpenDocument spreadsheets (ODF 1.3, part 3), which LibreOffice saves by itself.

import type { ReadSheet, SheetValue, Visitor } from './read';

/**
 * An empty row may be saved as one cell that repeats 16,384 times, so a row's length stops here
 * whatever repeat it states.
 */
const LAST_COLUMN = 16_384;
const MOST_CELLS = 2e7; // a row may say of itself that it comes a million times

/// `walk` goes through the document's content.
export async function readOpenDocument(walk: (visit: Visitor) => Promise<void>): Promise<ReadSheet[]> {
  const sheets: ReadSheet[] = [];
  let row: SheetValue[] = [];
  let cell: { type: string; value: string; again: number } | null = null;
  let lines: string[] = [];
  let inLine = false;
  // A count and not a flag, since a frame may lie inside shapes or an annotation: cells and text
  // are taken up again only when the outermost has closed.
  let aside = 0; // inside comments and drawings
  let rowAgain = 1;
  let cells = 0;
  let empty = 0; // rows that count only when a filled one follows
  const valueOf = ({ type, value }: { type: string; value: string }): SheetValue => {
    if (/^(float|percentage|currency)$/.test(type)) return Number(value);
    if (type === 'boolean') return value === 'true';
    if (type === 'date') return value.replace(/T00:00:00$/, '');
    if (type === 'time') return value.replace(/^PT(\d+)H(\d+)M(\d+).*$/, '$1:$2:$3');
    // The stated value goes before the paragraphs shown; a cell with neither gives undefined,
    // which `close` turns into a gap.
    return (value || lines.join('\n')) || undefined;
  };
  await walk({
    open(tag, attributes) {
      // Tags arrive without their prefix, but attributes keep theirs.
      const said = (name: string) => attributes[`office:${name}`] ?? attributes[`table:${name}`] ?? attributes[`text:${name}`] ?? '';
      if (tag === 'annotation' || tag === 'shapes' || tag === 'frame') aside++;
      if (aside) return;
      if (tag === 'table') {
        sheets.push({ name: said('name'), rows: [] });
        // Empty rows that ended the table before are dropped here, not carried into this one.
        empty = 0;
      } else if (tag === 'table-row') {
        row = [];
        rowAgain = Number(said('number-rows-repeated')) || 1;
      } else if (tag === 'table-cell' || tag === 'covered-table-cell') {
        cell = { type: said('value-type'), value: said('value') || said('date-value') || said('time-value') || said('boolean-value') || said('string-value'), again: Number(said('number-columns-repeated')) || 1 };
        lines = [];
      } else if (tag === 'p') {
        lines.push('');
        inLine = true;
      } else if (inLine && (tag === 's' || tag === 'tab' || tag === 'line-break')) {
        lines[lines.length - 1] += tag === 's' ? ' '.repeat(Math.min(1000, Number(said('c')) || 1)) : tag === 'tab' ? '\t' : '\n';
      }
    },
    text(text) {
      if (inLine && !aside) lines[lines.length - 1] += text;
    },
    close(tag) {
      if (tag === 'annotation' || tag === 'shapes' || tag === 'frame') aside--;
      else if (aside) return;
      else if (tag === 'p') inLine = false;
      else if ((tag === 'table-cell' || tag === 'covered-table-cell') && cell) {
        const value = valueOf(cell);
        const end = row.length + cell.again;
        // Setting the length leaves holes, which the `in` test below tells from values: two empty
        // cells before 1.5 give length 2, and 1.5 lands at index 2.
        if (value === undefined) row.length = Math.min(LAST_COLUMN, end);
        else while (row.length < Math.min(LAST_COLUMN, end)) row.push(value);
        cell = null;
      } else if (tag === 'table-row') {
        const rows = sheets.at(-1)?.rows;
        if (!rows) return;
        // Takes off holes at the end only, so 16,384 empty cells shrink to length 0.
        while (row.length && !(row.length - 1 in row)) row.length--;
        if (!row.length) return void (empty += rowAgain);
        // Counted before anything is pushed: a row of 10 values repeated 3,000,000 times makes 3e7
        // and fails without filling memory.
        cells += empty + row.length * rowAgain;
        if (cells > MOST_CELLS) throw new Error('The workbook unpacks into too much to be read');
        for (; empty > 0; empty--) rows.push([]);
        // Each repeat gets its own copy, so changing one row leaves the others alone.
        for (let n = 0; n < rowAgain; n++) rows.push([...row]);
      }
    },
  });
  return sheets;
}
