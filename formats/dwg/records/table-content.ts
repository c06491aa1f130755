/// The content of tables: as an object of its own and inside the entity from R2010, and the older layout cell
/// by cell.

import type { BitReader } from '../bits/reader';
import type { TableEntity } from '../entities';
import type { CellContent, CellOverrides, Side, TableBreaks, TableCell, TableContent, TableGeometry } from '../objects';
import { contentFormat, readCellStyle, readValue } from './cells';
import type { EntityDecoders, ObjectDecoders } from './decoder';
import { insertHandles, insertPart } from './inserts';
import { fits, handleText, list, type HandleReader, type ReadContext } from './record';

/**
 * Reads tables of two layouts into one TableContent shape. ACAD_TABLE takes the insert data first
 * and then goes by version: newTable wraps tableContent, which the TABLECONTENT object also uses,
 * while oldTable reads flat cells and then the overrides of the table. Both table readers finish
 * with canonicalBorders, which needs all cells in place. Data comes from r and handles from h, two
 * cursors that advance independently, so even values that are not kept have to be read in their
 * stored order. Handles of fields in cells are queued in ctx.cellFields.
 */
export const tableEntity = {
  ACAD_TABLE(r, h, rec, ctx) {
    // insertPart runs first, as it is the argument, so the insert data is consumed before its
    // handles and both before the table. The attribs are split off and do not reach the result.
    const { attribs: _, ...place } = insertHandles(insertPart(r, ctx), h, rec, ctx);
    return { ...place, ...(ctx.ver >= 24 ? newTable(r, h, ctx) : oldTable(r, h, ctx)) };
  },
} satisfies EntityDecoders;

export const tableObjects = {
  TABLECONTENT: (r, h, _rec, ctx) => ({ content: tableContent(r, h, ctx) }),

  // The cells form one flat list with a count of its own, which is not checked against rows and
  // cols.
  TABLEGEOMETRY: (r, h) => ({ rows: r.BL(), cols: r.BL(), cells: list(r, r.BL(), 8, () => cellGeometry(r, h)) }),
} satisfies ObjectDecoders;

function cellGeometry(r: BitReader, h: HandleReader): TableGeometry['cells'][number] {
  return {
    flags: r.BL(),
    widthWithGap: r.BD(),
    heightWithGap: r.BD(),
    unknown: h.text(),
    contents: list(r, r.BL(), 8, () => ({
      topLeft: r.BD3(),
      center: r.BD3(),
      contentWidth: r.BD(),
      contentHeight: r.BD(),
      width: r.BD(),
      height: r.BD(),
      unknown: r.BL(),
    })),
  };
}

/**
 * What either table reader adds to the placement that comes from the insert.
 */
type Shown = Pick<TableEntity, 'horizDir' | 'table'>;

function newTable(r: BitReader, h: HandleReader, ctx: ReadContext): Shown {
  r.RC();
  h.next();
  r.BL();
  // The width of this skipped value depends on the version; the wrong read would shift everything
  // behind it.
  if (ctx.ver >= 27) r.BL();
  else r.B();
  const table = tableContent(r, h, ctx);
  canonicalBorders(table.cells);
  r.BS();
  const horizDir = r.BD3();
  const broken = r.BL() !== 0;
  const breaks: TableBreaks = { options: 0, flow: 0, spacing: 0, heights: [], rows: [] };
  if (broken) {
    breaks.options = r.BL();
    breaks.flow = r.BL();
    breaks.spacing = r.BD();
    r.BL();
    r.BL();
    breaks.heights = list(r, r.BL(), 8, () => ({ position: r.BD3(), height: r.BD(), flags: r.BL() }));
  }
  // The row ranges are stored whether or not broken is set. With ranges alone, breaks is still
  // attached and its other fields keep their zero and empty defaults.
  breaks.rows = list(r, r.BL(), 8, () => ({ position: r.BD3(), first: r.BL(), last: r.BL() }));
  if (broken || breaks.rows.length) table.breaks = breaks;
  return { horizDir, table };
}

export function tableContent(r: BitReader, h: HandleReader, ctx: ReadContext): TableContent {
  const [name, description] = [r.TV(), r.TV()];
  const columns = list(r, r.BL(), 8, () => {
    const column = r.TV();
    customData(r, h);
    return { name: column, overrides: ownStyle(r, h), styleId: r.BL(), width: r.BD() };
  });
  // Filled as a side effect of reading the rows, because the cells of a row stand before its style
  // and height. cells[i] therefore belongs to rows[i], and its length comes from its own count,
  // not from columns.
  const cells: TableCell[][] = [];
  const rows = list(r, r.BL(), 8, () => {
    cells.push(list(r, r.BL(), 8, () => tableCell(r, h, ctx)));
    customData(r, h);
    return { overrides: ownStyle(r, h), styleId: r.BL(), height: r.BD() };
  });
  // The count is in r and the handles are in h. They are not kept, but skipping them would give
  // the style at the end a wrong handle.
  h.hrefs(r.BL()); // fields
  const overrides = ownStyle(r, h);
  const merged = list(r, r.BL(), 8, () => ({ top: r.BL(), left: r.BL(), bottom: r.BL(), right: r.BL() }));
  return { name, description, columns, rows, cells, merged, overrides, style: h.text() };
}

/// A cell style that says nothing counts as none.
function ownStyle(r: BitReader, h: HandleReader): CellOverrides | undefined {
  // The style is read in full before the test, so both cursors move on even when undefined is
  // returned.
  const style = readCellStyle(r, h);
  return style.overrides === undefined ? undefined : style;
}

/// Values that programs leave with a part of the table.
function customData(r: BitReader, h: HandleReader): void {
  r.BL();
  // The pairs are discarded; readValue gets h as well, as a value may involve handles.
  list(r, r.BL(), 4, () => [r.TV(), readValue(r, h)]);
}

function tableCell(r: BitReader, h: HandleReader, ctx: ReadContext): TableCell {
  const cell: TableCell = { state: r.BL(), tooltip: r.TV() };
  customData(r, h);
  if (r.BL()) {
    h.next(); // linked data: its object, rows and columns
    r.BL();
    r.BL();
    r.BL();
  }
  // An empty list leaves first undefined, which Object.assign ignores, and more empty, so the cell
  // gets no content.
  const [first, ...more] = list(r, r.BL(), 4, () => cellContent(r, h, ctx));
  Object.assign(cell, first);
  if (more.length) cell.more = more;
  cell.overrides = ownStyle(r, h);
  cell.styleId = r.BL();
  if (r.BL()) cellGeometry(r, h); // the table's geometry object has it as well
  return cell;
}

function cellContent(r: BitReader, h: HandleReader, ctx: ReadContext): CellContent {
  const content: CellContent = {};
  // Kinds other than 1, 2 and 4 add nothing of their own, but the attributes and the format mark
  // are read for every kind.
  const kind = r.BL();
  if (kind === 1) {
    content.data = readValue(r, h);
    // The operator ?? falls back to the text only for null or undefined, so a value of 0 or an
    // empty string is kept.
    content.value = content.data.value ?? content.data.text;
  } else if (kind === 2) ctx.cellFields.push({ content, handle: h.next() });
  else if (kind === 4) content.block = h.text();
  // Here the text stands before the index, while the attributes in oldCell have them the other way
  // round.
  const attributes = list(r, r.BL(), 4, () => ({ attdef: h.text(), text: r.TV(), index: r.BL() }));
  if (attributes.length) content.attributes = attributes;
  if (r.BS()) content.format = contentFormat(r, h);
  return content;
}

function oldTable(r: BitReader, h: HandleReader, ctx: ReadContext): Shown {
  r.BS(); // flags
  const horizDir = r.BD3();
  const [cols, rows] = [fits(r, r.BL(), 2), fits(r, r.BL(), 2)];
  // The literal is evaluated in order: widths, heights, then the style handle, which has to leave
  // h before any handle of a cell.
  const table: TableContent = {
    columns: list(r, cols, 2, () => ({ width: r.BD() })),
    rows: list(r, rows, 2, () => ({ height: r.BD() })),
    cells: [],
    merged: [],
    style: h.text(),
  };
  // The result is not used; the call puts the product to the test after each count alone, as 300
  // rows and 200 columns make 60000 cells.
  fits(r, rows * cols, 8);
  for (let row = 0; row < rows; row++) {
    table.cells.push(
      list(r, cols, 8, (col) => {
        const { cell, width, height } = oldCell(r, h, ctx);
        // The bounds are inclusive: a cell at row 2, column 1 with width 3 and height 2 gives
        // bottom 3 and right 3. A single cell makes no entry.
        if (width > 1 || height > 1) table.merged.push({ top: row, left: col, bottom: row + height - 1, right: col + width - 1 });
        return cell;
      }),
    );
  }
  tableOverrides(r, h, table);
  canonicalBorders(table.cells);
  return { horizDir, table };
}

/// Keeps every edge that two cells share once: as the upper cell's bottom and the left cell's right.
export function canonicalBorders(cells: readonly TableCell[][]): void {
  cells.forEach((row, y) =>
    row.forEach((cell, x) => {
      // In the first row and column the neighbour is undefined, so outer top and left borders stay
      // where they are.
      move(cell, 'top', cells[y - 1]?.[x], 'bottom');
      move(cell, 'left', row[x - 1], 'right');
      if (!cell.overrides) return;
      // Moving can empty the holders. Borders go first, so that overrides that held nothing else
      // are then empty and go too.
      if (cell.overrides.borders && !Object.keys(cell.overrides.borders).length) delete cell.overrides.borders;
      if (!Object.keys(cell.overrides).length) delete cell.overrides;
    }),
  );
}

function move(cell: TableCell, side: Side, neighbour: TableCell | undefined, to: Side): void {
  const border = cell.overrides?.borders?.[side];
  if (!border || !neighbour) return;
  const borders = ((neighbour.overrides ??= {}).borders ??= {});
  // Merged by property, with the moved border winning: a bottom of lineweight 25 and visible true
  // that meets a top of lineweight 50 becomes lineweight 50, still visible.
  borders[to] = { ...borders[to], ...border };
  delete cell.overrides!.borders![side];
}

function oldCell(r: BitReader, h: HandleReader, ctx: ReadContext): { cell: TableCell; width: number; height: number } {
  const kind = r.BS();
  r.RC(); // edges that are drawn as another cell says
  r.B(); // covered by another cell
  const cell: TableCell = { autoFit: r.B() === 1 };
  const [width, height] = [r.BL(), r.BL()];
  cell.rotation = r.BD();
  // Read for both kinds of cell. For kind 1 an empty handle means plain text, which stands here
  // only before version 21; later versions have it in the value at the end.
  const shown = h.next(); // a field, or the block
  if (kind === 1) {
    if (shown) ctx.cellFields.push({ content: cell, handle: shown });
    else if (ctx.ver < 21) cell.value = r.TV();
  } else {
    cell.block = handleText(shown);
    cell.blockScale = r.BD();
    if (r.B()) cell.attributes = list(r, r.BS(), 4, () => ({ attdef: h.text(), index: r.BS(), text: r.TV() }));
  }
  if (r.B()) cell.overrides = oldOverrides(r, h);
  if (ctx.ver >= 21) {
    r.BL();
    cell.data = readValue(r, h);
    cell.value = cell.data.value ?? cell.data.text;
  }
  return { cell, width, height };
}

/// Only what the flags name is stored.
function oldOverrides(r: BitReader, h: HandleReader): CellOverrides {
  const overrides: CellOverrides = {};
  const flags = r.BL();
  r.RC(); // edges taken from the neighbours
  const content: CellOverrides['content'] = {};
  if (flags & 0x01) content.align = r.BS();
  // The stored bit is inverted: 0 means filled.
  if (flags & 0x02) overrides.fill = r.B() === 0;
  if (flags & 0x04) overrides.background = r.CMC(true);
  if (flags & 0x08) content.color = r.CMC(true);
  if (flags & 0x10) content.textStyle = h.name();
  if (flags & 0x20) content.textHeight = r.BD();
  if (Object.keys(content).length) overrides.content = content;
  // The sides are listed in stored order. Colour uses the bit itself, lineweight the bit shifted
  // by 4 and visibility by 8, so top has 0x40, 0x400 and 0x4000.
  for (const [side, bit] of [['top', 0x40], ['right', 0x80], ['bottom', 0x100], ['left', 0x200]] as const) {
    const border = {
      ...(flags & bit ? { color: r.CMC(true) } : {}),
      ...(flags & (bit << 4) ? { lineweight: r.BS() } : {}),
      ...(flags & (bit << 8) ? { visible: r.BS() !== 0 } : {}),
    };
    if (Object.keys(border).length) (overrides.borders ??= {})[side] = border;
  }
  return overrides;
}

/// What the table sets against its style: first settings and looks of the three kinds of rows, then colours,
/// weights and visibility of their borders.
function tableOverrides(r: BitReader, h: HandleReader, table: TableContent): void {
  if (r.B()) {
    const flags = r.BL();
    const overrides: NonNullable<TableContent['overrides']> = {};
    if (flags & 0x0001) overrides.titleSuppressed = r.B() === 1;
    if (flags & 0x0002) overrides.headerSuppressed = true; // without data of its own
    if (flags & 0x0004) overrides.flow = r.BS();
    if (flags & 0x0008) r.BD();
    if (flags & 0x0010) r.BD();
    // From here on values are read only to advance the cursors, in the order of rising bits.
    for (const bit of [0x20, 0x40, 0x80]) if (flags & bit) r.CMC(true);
    for (const bit of [0x100, 0x200, 0x400]) if (flags & bit) r.B();
    for (const bit of [0x800, 0x1000, 0x2000]) if (flags & bit) r.CMC(true);
    for (const bit of [0x4000, 0x8000, 0x10000]) if (flags & bit) r.BS();
    for (const bit of [0x20000, 0x40000, 0x80000]) if (flags & bit) h.next();
    for (const bit of [0x100000, 0x200000, 0x400000]) if (flags & bit) r.BD();
    table.overrides = overrides;
  }
  // flags &= flags - 1 clears the lowest set bit, so the loop reads one colour per set bit: 1011
  // becomes 1010, 1000 and 0, which makes three reads.
  if (r.B()) for (let flags = r.BL(); flags; flags &= flags - 1) r.CMC(true);
  if (r.B()) for (let flags = r.BL(); flags; flags &= flags - 1) r.BS();
  if (r.B()) for (let flags = r.BL(); flags; flags &= flags - 1) r.BS();
}
