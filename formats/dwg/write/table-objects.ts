/// Tables, their styles and contents, and fields.

import type { TableEntity } from '../entities';
import type { Handle, Point3 } from '../model';
import type { CellContent, CellOverrides, CellStyle, CellStyleMap, CellValue, ContentFormat, FieldObject, RowStyle, TableCell, TableContent, TableContentObject, TableGeometry, TableStyle } from '../objects';
import { EDGES } from '../records/cells';
import { HARD_OWN, HARD_PTR, SOFT_PTR } from '../bits/writer';
import type { ObjectWriter } from './object-writer';

/**
 * Writes tables, their styles and geometry, and fields. tableEntity chooses between two layouts:
 * from R2010 a table is nested content of columns, rows and cells, which a content object shares;
 * before that it is a flat grid with merged ranges worked out cell by cell. In both, cellValue
 * decides what a cell stores and value writes it. Formats and borders of the newer layout run
 * through writeCellStyle, while toRow and fromRow turn the two kinds of style into each other.
 * Handles are looked up through w.to, where a result of 0 means that there is nothing to point at.
 */
const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };

/**
 * Before R2007 a value is just its type and data. From R2007 flags come first, and bit 1 of them
 * says that no data follows, so the empty value of cellValue (flags 3, type 0) goes straight on to
 * unit, format and text.
 */
export function value(w: ObjectWriter, { dataType, flags = 0, value: given, bytes, id, unitType = 0, format, text }: CellValue): void {
  const newer = w.r2007;
  if (newer) w.BL(flags);
  w.BL(dataType);
  if (!newer || !(flags & 1)) stored(w, dataType, given, bytes, id);
  if (!newer) return;
  w.BL(unitType);
  w.TV(format);
  w.TV(text);
}

/**
 * The type decides the form of the data, and a reader needs the same choice to find the next
 * field. A type without a branch here, such as 512, adds nothing.
 */
function stored(w: ObjectWriter, type: number, given: CellValue['value'], bytes: Uint8Array = new Uint8Array(), id?: Handle): void {
  if (type === 0 || type === 1) w.BL(Number(given) || 0);
  else if (type === 2) w.BD(Number(given) || 0);
  else if (type === 4) {
    // The closing zero counts towards the size: 'ab' has 3 units, which makes 6 bytes from R2007
    // and 3 before. A missing value still writes the zero.
    const text = `${typeof given === 'string' || typeof given === 'number' ? given : ''}\0`;
    w.BL(w.r2007 ? text.length * 2 : text.length);
    for (let i = 0; i < text.length; i++) {
      // Before R2007 a character takes one byte, so a code above 255 becomes 63, a question mark.
      if (w.r2007) w.RS(text.charCodeAt(i));
      else w.RC(text.charCodeAt(i) > 255 ? 63 : text.charCodeAt(i));
    }
  } else if (type === 8) {
    w.BL(bytes.length);
    w.raw(bytes);
  } else if (type === 16 || type === 32) {
    // Spreading over ZERO fills coordinates that the given point lacks, such as z.
    const point = typeof given === 'object' ? { ...ZERO, ...given } : ZERO;
    // The size is that of two or three raw doubles of 8 bytes.
    w.BL(type === 16 ? 16 : 24);
    if (type === 16) w.RD2(point);
    else w.RD3(point);
  } else if (type === 64) w.ref(SOFT_PTR, id);
}

/// What a text cell stores: its own data with the text that it shows now.
export function cellValue(cell: Pick<CellContent, 'data' | 'value'>): CellValue {
  const { data, value: now } = cell;
  // The cell's own data counts only if it isn't flagged as empty and has a type other than 0;
  // otherwise the value is made from the shown text below.
  if (data && !((data.flags ?? 0) & 1) && data.dataType) {
    // For text the shown value replaces the stored one. Type 512 keeps its value and changes just
    // its text, and other types, such as numbers, return untouched whatever the cell shows.
    if (data.dataType === 4) return { ...data, value: now ?? data.value };
    if (data.dataType === 512) return { ...data, text: now === undefined ? data.text : String(now) };
    return data;
  }
  if (now === undefined || now === '') return { flags: 3, dataType: 0 };
  // A shown number is stored as text here: 12.5 becomes '12.5' with type 4. An object has no text
  // form and gives an empty string.
  return { flags: 0, dataType: 4, value: typeof now === 'object' ? '' : String(now) };
}

function writeContentFormat(w: ObjectWriter, format: Partial<ContentFormat> = {}): void {
  w.BL(format.overrides ?? 0);
  w.BL(format.propertyFlags ?? 0);
  w.BL(format.dataType ?? 512);
  w.BL(format.unitType ?? 0);
  w.TV(format.format);
  w.BD(format.rotation ?? 0);
  w.BD(format.blockScale ?? 1);
  // With || an alignment of 0 becomes 1 as well, unlike the fields around it, which keep a given
  // 0.
  w.BL(format.align || 1);
  w.CMC(format.color ?? { index: 0 }, true);
  w.hnd.H(HARD_PTR, format.textStyle ? w.to.style(format.textStyle) : 0);
  w.BD(format.textHeight ?? 0.18);
}

export function writeCellStyle(w: ObjectWriter, style: Partial<CellStyle> | CellOverrides = {}): void {
  w.BL(style.type ?? 1);
  // The test is for undefined, not for 0. A style with overrides 0, like those of fromRow, is
  // written in full, while one without the property ends after this short.
  w.BS(style.overrides === undefined ? 0 : 1);
  if (style.overrides === undefined) return;
  w.BL(style.overrides);
  w.BL(style.mergeFlags ?? 0);
  w.CMC(style.background ?? { index: 257 }, true);
  w.BL(style.contentLayout ?? 1);
  writeContentFormat(w, style.content);
  const { margins, borders = {} } = style;
  w.BS(margins ? 1 : 0);
  if (margins) for (const key of ['vertical', 'horizontal', 'bottom', 'right', 'hSpacing', 'vSpacing'] as const) w.BD(margins[key] ?? 0);
  // The sides follow the order of EDGES, not that in which the borders were set, and those without
  // a border are filtered out before the count is written.
  const sides = (Object.keys(EDGES) as (keyof typeof EDGES)[]).filter((side) => borders[side]);
  w.BL(sides.length);
  for (const side of sides) {
    const border = borders[side]!;
    w.BL(EDGES[side]);
    w.BL(border.overrides ?? 0);
    w.BL(border.type ?? 1);
    w.CMC(border.color ?? { index: 0 }, true);
    w.BL(border.lineweight ?? -2);
    w.hnd.H(HARD_PTR, border.linetype ? w.to.linetype(border.linetype).handle : 0);
    // This field is 1 for hidden, so a border that says nothing about visibility gets 0 and shows.
    w.BL(border.visible === false ? 1 : 0);
    w.BD(border.doubleSpacing ?? 0.045);
  }
}

function namedStyle(w: ObjectWriter, style: CellStyle): void {
  writeCellStyle(w, style);
  w.BL(style.id ?? 0);
  w.BL(style.styleClass ?? 0);
  w.TV(style.name);
}

export function cellStyleMap(w: ObjectWriter, { cellStyles }: CellStyleMap): void {
  w.BL(cellStyles.length);
  for (const style of cellStyles) namedStyle(w, style);
}

/**
 * Stands in for a row that is neither given nor found among the cell styles. Since fill is false,
 * fromRow turns its background into index 257.
 */
const ROW: RowStyle = { textHeight: 0.18, align: 5, color: { index: 0 }, background: { index: 7 }, fill: false, borders: {} };
/**
 * The order of borders in the old layout, which has no side numbers: all six are written, and a
 * missing one takes defaults.
 */
const BORDERS = ['top', 'insideHorizontal', 'bottom', 'left', 'insideVertical', 'right'] as const;
const KINDS = { data: 'DATA', title: 'TITLE', header: 'HEADER' } as const;

/// Up to R2007 a style has three kinds of rows, from R2010 any number of cell styles; each is made of the other.
export function tableStyle(w: ObjectWriter, style: TableStyle): void {
  w.TV(style.description);
  if (w.r2010) {
    w.RC(0);
    w.BL(0);
    w.hnd.H(HARD_OWN, 0);
    // Without cell styles the three rows are converted, and the order of this list sets their ids:
    // title 1, header 2, data 3. fromRow relies on that when it picks the class.
    const styles = style.cellStyles ?? (['title', 'header', 'data'] as const).map((kind, i) => fromRow(style.rows?.[kind] ?? ROW, KINDS[kind], i + 1));
    w.BL(101);
    namedStyle(w, style.table ?? { type: 1, id: 101, styleClass: 1, name: 'Table' });
    w.BL(styles.length);
    styles.forEach((each, i) => {
      // A style without an id is numbered by its place, counted from 1.
      w.BL(each.id ?? i + 1);
      namedStyle(w, each);
    });
    return;
  }
  w.BS(style.flow ?? 0);
  w.BS(style.flags ?? 0);
  w.BD(style.hMargin ?? 0.06);
  w.BD(style.vMargin ?? 0.06);
  w.B(style.titleSuppressed);
  w.B(style.headerSuppressed);
  for (const kind of ['data', 'title', 'header'] as const) {
    // A given row wins; otherwise the cell style is found by name, without a leading underscore
    // and in any case, so '_Title' and 'TITLE' both match. If none matches, toRow returns ROW.
    const row = style.rows?.[kind] ?? toRow(style.cellStyles?.find(({ name }) => name?.replace(/^_/, '').toUpperCase() === KINDS[kind]));
    w.hnd.H(HARD_PTR, w.to.style(row.textStyle ?? 'Standard'));
    w.BD(row.textHeight);
    w.BS(row.align);
    w.CMC(row.color, true);
    w.CMC(row.background, true);
    w.B(row.fill);
    for (const side of BORDERS) {
      const border = row.borders[side];
      w.BS(border?.lineweight ?? -2);
      w.B(border?.visible !== false);
      w.CMC(border?.color ?? { index: 0 }, true);
    }
    // The data type, unit and format of a row exist in this layout from R2007 on; older versions
    // go on to the next kind at once.
    if (!w.r2007) continue;
    w.BL(row.dataType ?? 512);
    w.BL(row.unitType ?? 0);
    w.TV(row.format);
  }
}

function toRow(style: CellStyle | undefined): RowStyle {
  const { content, background, borders = {} } = style ?? {};
  // Without content nothing of the style is used, not even its background.
  if (!content) return ROW;
  const { textStyle, textHeight, align, color, dataType, unitType, format } = content;
  // The fill is derived from the background: index 1 gives true, while index 257 or no background
  // gives false. This reverses fromRow, which writes 257 for a row that isn't filled.
  return { textStyle, textHeight, align, color, dataType, unitType, format, background: background ?? ROW.background, fill: background !== undefined && background.index !== 257, borders: borders as RowStyle['borders'] };
}

/**
 * The overrides are 0 and not left out, because writeCellStyle would otherwise drop the whole
 * content. The leading underscore of the name is what tableStyle strips when it looks for a row.
 */
const fromRow = (row: RowStyle, name: string, id: number): CellStyle => ({
  type: 1,
  overrides: 0,
  background: row.fill ? row.background : { index: 257 },
  content: { overrides: 0, propertyFlags: 0, dataType: row.dataType ?? 512, unitType: row.unitType ?? 0, format: row.format ?? '', rotation: 0, blockScale: 1, align: row.align, color: row.color, textStyle: row.textStyle, textHeight: row.textHeight },
  id,
  styleClass: id === 3 ? 1 : 2,
  name: `_${name}`,
});

export function tableContentObject(w: ObjectWriter, { content }: TableContentObject): void {
  tableContent(w, content);
}

export function tableContent(w: ObjectWriter, table: TableContent): void {
  // The same two zeros stand behind the name of each column and behind the cells of each row.
  const custom = () => {
    w.BL(0);
    w.BL(0);
  };
  w.TV(table.name);
  w.TV(table.description);
  w.BL(table.columns.length);
  for (const column of table.columns) {
    w.TV(column.name);
    custom();
    writeCellStyle(w, column.overrides);
    w.BL(column.styleId ?? 0);
    w.BD(column.width);
  }
  w.BL(table.rows.length);
  table.rows.forEach((row, at) => {
    // The number of rows comes from table.rows. A row without a list of cells is written with 0
    // cells, and lists beyond the last row are not written as cells.
    const cells = table.cells[at] ?? [];
    w.BL(cells.length);
    for (const cell of cells) tableCell(w, cell);
    custom();
    writeCellStyle(w, row.overrides);
    w.BL(row.styleId ?? 0);
    w.BD(row.height);
  });
  // A field that several cells share is listed once, and handles that resolve to 0 are dropped
  // before the count. These are the owning references; cellContent merely points softly at the
  // same fields.
  const fields = new Set(table.cells.flatMap((row) => row.map(({ field: own }) => w.to.of(own?.handle)).filter(Boolean)));
  w.BL(fields.size);
  for (const handle of fields) w.hnd.H(HARD_OWN, handle);
  writeCellStyle(w, table.overrides);
  w.BL(table.merged.length);
  // Both ends of a range are inclusive, which is why oldTable adds 1 to get a size.
  for (const { top, left, bottom, right } of table.merged) for (const index of [top, left, bottom, right]) w.BL(index);
  w.ref(HARD_PTR, table.style);
}

function tableCell(w: ObjectWriter, cell: TableCell): void {
  w.BL(cell.state ?? 0);
  w.TV(cell.tooltip);
  w.BL(0);
  w.BL(0);
  w.BL(0);
  // An empty string still counts as content, as value is compared with undefined. A cell with none
  // of the four writes a count of 0.
  const shows = (part: CellContent) => part.block || part.field || part.data || part.value !== undefined;
  // The cell is itself the first content, and those in more follow it.
  const contents = [cell, ...(cell.more ?? [])].filter(shows);
  w.BL(contents.length);
  for (const content of contents) cellContent(w, content);
  writeCellStyle(w, cell.overrides);
  w.BL(cell.styleId ?? 0);
  w.BL(0);
}

function cellContent(w: ObjectWriter, content: CellContent): void {
  // A field comes before a block, and a block before a value. The test is on the resolved handle,
  // so a field that resolves to 0 falls through to the next kind instead of leaving an empty
  // reference.
  const owned = w.to.of(content.field?.handle);
  if (owned) {
    w.BL(2);
    w.hnd.H(SOFT_PTR, owned);
  } else if (content.block) {
    w.BL(4);
    w.ref(SOFT_PTR, content.block);
  } else {
    w.BL(1);
    value(w, cellValue(content));
  }
  const attributes = content.attributes ?? [];
  w.BL(attributes.length);
  for (const { attdef, text, index } of attributes) {
    w.ref(SOFT_PTR, attdef);
    w.TV(text);
    w.BL(index);
  }
  w.BS(content.format ? 1 : 0);
  if (content.format) writeContentFormat(w, content.format);
}

/// What a table entity adds behind its block reference.
export function tableEntity(w: ObjectWriter, { table, horizDir = { x: 1, y: 0, z: 0 } }: Pick<TableEntity, 'table' | 'horizDir'>): void {
  // A missing table is written as an empty one, because the counts must be there in either layout.
  const content: TableContent = table ?? { columns: [], rows: [], cells: [], merged: [] };
  if (w.r2010) newTable(w, content, horizDir);
  else oldTable(w, content, horizDir);
}

function newTable(w: ObjectWriter, content: TableContent, horizDir: Point3): void {
  const { breaks } = content;
  w.RC(0);
  w.hnd.H(SOFT_PTR, 0);
  w.BL(0);
  if (w.r2013) w.BL(0);
  else w.B(0);
  tableContent(w, content);
  w.BS(0);
  w.BD3(horizDir);
  // The block of breaks needs an option or a height to be written. The row ranges below it are
  // outside this condition, and their count is written even if there are no breaks.
  const broken = breaks && (breaks.options || breaks.heights.length);
  w.BL(broken ? 1 : 0);
  if (broken) {
    w.BL(breaks.options);
    w.BL(breaks.flow);
    w.BD(breaks.spacing);
    w.BL(0);
    w.BL(0);
    w.BL(breaks.heights.length);
    for (const { position, height, flags } of breaks.heights) {
      w.BD3(position);
      w.BD(height);
      w.BL(flags);
    }
  }
  w.BL(breaks?.rows.length ?? 0);
  for (const { position, first, last } of breaks?.rows ?? []) {
    w.BD3(position);
    w.BL(first);
    w.BL(last);
  }
}

function oldTable(w: ObjectWriter, table: TableContent, horizDir: Point3): void {
  const [columns, rows] = [table.columns.length, table.rows.length];
  w.BS(0);
  w.BD3(horizDir);
  w.BL(columns);
  w.BL(rows);
  for (const { width } of table.columns) w.BD(width);
  for (const { height } of table.rows) w.BD(height);
  w.ref(HARD_PTR, table.style);
  for (let y = 0; y < rows; y++) {
    for (let x = 0; x < columns; x++) {
      // For a range from row 0 to 1 and column 1 to 3, the cell at row 0, column 1 is the first
      // and gets width 3 and height 2. The other five cells are marked as covered and get 1 by 1,
      // as does a cell outside any range, which isn't marked.
      const range = table.merged.find(({ top, left, bottom, right }) => y >= top && y <= bottom && x >= left && x <= right);
      const first = !range || (range.top === y && range.left === x);
      // Every place of the grid is written, with an empty cell where the content has none, since
      // the reader counts rows times columns.
      oldCell(w, table.cells[y]?.[x] ?? {}, first, range && first ? [range.right - range.left + 1, range.bottom - range.top + 1] : [1, 1]);
    }
  }
  w.bits(0, 4); // nothing set against the style
}

function oldCell(w: ObjectWriter, cell: TableCell, first: boolean, [width, height]: readonly [number, number]): void {
  // A block that doesn't resolve to a handle makes this a text cell. When it does resolve, the
  // block wins over a field, the other way round from cellContent.
  const asBlock = cell.block !== undefined && w.to.of(cell.block) > 0;
  const owned = asBlock ? 0 : w.to.of(cell.field?.handle);
  w.BS(asBlock ? 2 : 1);
  w.RC(0);
  w.B(!first);
  w.B(cell.autoFit);
  w.BL(width);
  w.BL(height);
  w.BD(cell.rotation ?? 0);
  if (asBlock) {
    w.ref(HARD_PTR, cell.block);
    w.BD(cell.blockScale ?? 1);
    const attributes = cell.attributes ?? [];
    // The count of attributes follows just when this bit is set.
    w.B(attributes.length);
    if (attributes.length) w.BS(attributes.length);
    for (const { attdef, text, index } of attributes) {
      w.ref(SOFT_PTR, attdef);
      w.BS(index);
      w.TV(text);
    }
  } else {
    w.hnd.H(HARD_OWN, owned);
    // The plain text is written before R2007 and only without a field. An object as value falls
    // back to the text kept in the cell's data.
    if (!owned && !w.r2007) w.TV(cell.value === undefined || typeof cell.value === 'object' ? (cell.data?.text ?? '') : String(cell.value));
  }
  w.B(0);
  if (!w.r2007) return;
  w.BL(0);
  // From R2007 the value stands at the end instead, behind block cells too.
  value(w, cellValue(cell));
}

export function tableGeometry(w: ObjectWriter, { rows, cols, cells }: TableGeometry): void {
  w.BL(rows);
  w.BL(cols);
  w.BL(cells.length);
  for (const cell of cells) {
    w.BL(cell.flags);
    w.BD(cell.widthWithGap);
    w.BD(cell.heightWithGap);
    w.ref(SOFT_PTR, cell.unknown);
    w.BL(cell.contents.length);
    for (const content of cell.contents) {
      w.BD3(content.topLeft);
      w.BD3(content.center);
      for (const size of [content.contentWidth, content.contentHeight, content.width, content.height]) w.BD(size);
      w.BL(content.unknown);
    }
  }
}

export function writeField(w: ObjectWriter, own: FieldObject): void {
  // Children and objects that don't resolve are removed before counting, so that each count equals
  // the references behind it.
  const children = (own.children ?? []).filter((child) => w.to.of(child));
  const others = (own.objects ?? []).filter((object) => w.to.of(object));
  w.TV(own.evaluatorId);
  w.TV(own.code);
  w.BL(children.length);
  for (const child of children) w.ref(HARD_OWN, child);
  w.BL(others.length);
  for (const object of others) w.ref(SOFT_PTR, object);
  // Before R2007 value() writes no format, so it is written here; an empty one of the field gives
  // way to that of its value.
  if (!w.r2007) w.TV(own.format || own.value.format);
  w.BL(own.evalOptions ?? 63);
  w.BL(own.filingOptions ?? 0);
  w.BL(own.state ?? 13);
  w.BL(own.evalStatus ?? 2);
  w.BL(own.evalError ?? 0);
  w.TV(own.evalMessage);
  value(w, own.value);
  w.TV(own.valueString);
  // The length counts UTF-16 units without a closing zero: 'abc' gives 3.
  w.BL(own.valueString?.length ?? 0);
  const parts = own.childValues ?? [];
  w.BL(parts.length);
  for (const { key, value: part } of parts) {
    w.TV(key);
    value(w, part);
  }
}
