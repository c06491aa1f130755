/// Table styles and cell style maps.

import type { BitReader } from '../bits/reader';
import type { CellStyle, RowStyle, TableStyle } from '../objects';
import { readCellStyle } from './cells';
import type { ObjectDecoders } from './decoder';
import { list, type HandleReader, type ReadContext } from './record';

/**
 * Reads table styles and cell style maps. Up to version 23 a TABLESTYLE holds fixed margins and
 * three row styles, read by rowStyle; from 24 on newStyle reads keyed cell styles through
 * namedCellStyle, which CELLSTYLEMAP shares. As elsewhere, the order of properties in a literal is
 * the order of reading.
 */
export const tableStyles = {
  CELLSTYLEMAP: (r, h) => ({ cellStyles: list(r, r.BL(), 8, () => namedCellStyle(r, h)) }),

  TABLESTYLE(r, h, _rec, ctx): Omit<TableStyle, 'type' | 'handle'> {
    if (ctx.ver >= 24) return newStyle(r, h);
    const style = { description: r.TV(), flow: r.BS(), flags: r.BS(), hMargin: r.BD(), vMargin: r.BD() };
    const suppressed = { titleSuppressed: r.B() === 1, headerSuppressed: r.B() === 1 };
    // Data rows come first, then title and header; reordering these would swap their styles.
    return { ...style, ...suppressed, rows: { data: rowStyle(r, h, ctx), title: rowStyle(r, h, ctx), header: rowStyle(r, h, ctx) } };
  },
} satisfies ObjectDecoders;

function namedCellStyle(r: BitReader, h: HandleReader): CellStyle {
  // The spread runs first because the style body stands before its id, class and name.
  return { ...readCellStyle(r, h), id: r.BL(), styleClass: r.BL(), name: r.TV() };
}

/// From R2010: a cell style for the whole table and one for each kind of row, each behind its key.
function newStyle(r: BitReader, h: HandleReader): Omit<TableStyle, 'type' | 'handle'> {
  const description = r.TV();
  r.RC();
  r.BL();
  h.next();
  // The key is read and dropped, both for the table's own style and for each listed one.
  const keyed = () => {
    r.BL();
    return namedCellStyle(r, h);
  };
  return { description, table: keyed(), cellStyles: list(r, r.BL(), 8, keyed) };
}

/**
 * The order in which rowStyle reads the borders, so it must not be sorted.
 */
const BORDERS = ['top', 'insideHorizontal', 'bottom', 'left', 'insideVertical', 'right'] as const;

function rowStyle(r: BitReader, h: HandleReader, { ver }: ReadContext): RowStyle {
  const text = { textStyle: h.name(), textHeight: r.BD(), align: r.BS(), color: r.CMC(true), background: r.CMC(true), fill: r.B() === 1 };
  const borders: RowStyle['borders'] = {};
  for (const side of BORDERS) borders[side] = { lineweight: r.BS(), visible: r.B() === 1, color: r.CMC(true) };
  const row: RowStyle = { ...text, borders };
  // These three fields end the row style only from version 21; reading them earlier would eat into
  // the next row.
  return ver >= 21 ? { ...row, dataType: r.BL(), unitType: r.BL(), format: r.TV() } : row;
}
