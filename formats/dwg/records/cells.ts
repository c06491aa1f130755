/// What table styles, cell styles, table contents and fields are made of: values, formats, borders.

import type { BitReader } from '../bits/reader';
import type { Borders, CellStyle, CellValue, ContentFormat, Side } from '../objects';
import { list, type HandleReader } from './record';

/// A border's edge flag by its side. Flags 16 and 32 are the lines between cells, which the model has as the
/// sides of the cells.
export const EDGES: Readonly<Record<Side, number>> = { top: 1, right: 2, bottom: 4, left: 8 };

/**
 * Before version 21 a value is only its type and content. From 21 on flags stand in front, and
 * unit type, format and text behind; those three are kept only where they are not zero or empty.
 */
export function readValue(r: BitReader, h: HandleReader): CellValue {
  const newer = r.version >= 21;
  const value: CellValue = { dataType: 0 };
  if (newer) value.flags = r.BL();
  value.dataType = r.BL();
  // With flag 1 set no content is stored. Reading some anyway would take the unit type for it and
  // shift all that follows.
  if (!newer || !(value.flags! & 1)) Object.assign(value, stored(r, h, value.dataType));
  if (!newer) return value;
  const unitType = r.BL();
  const [format, text] = [r.TV(), r.TV()];
  if (unitType) value.unitType = unitType;
  if (format) value.format = format;
  if (text) value.text = text;
  return value;
}

function stored(r: BitReader, h: HandleReader, type: number): Partial<CellValue> {
  switch (type) {
    case 0:
    case 1:
      return { value: r.BL() };
    case 2:
      return { value: r.BD() };
    case 4: {
      const size = Math.max(0, r.BL()); // in bytes, with its closing zero
      // The size counts bytes, but from version 21 a character takes two: 12 bytes are 6
      // characters. Older text is decoded first and then loses its closing zeros.
      return { value: r.version >= 21 ? r.wide(size >> 1) : r.decode(r.bytes(size)).replace(/\0+$/, '') };
    }
    case 8:
      return { bytes: r.bytes(Math.max(0, r.BL())).slice() };
    case 16:
      r.BL();
      return { value: r.RD2() };
    case 32:
      r.BL();
      return { value: r.RD3() };
    case 64:
      return { id: h.text() };
    // Nothing is consumed for an unknown type, and the value keeps only its `dataType`.
    default:
      return {};
  }
}

export function contentFormat(r: BitReader, h: HandleReader): ContentFormat {
  return {
    overrides: r.BL(),
    propertyFlags: r.BL(),
    dataType: r.BL(),
    unitType: r.BL(),
    format: r.TV(),
    rotation: r.BD(),
    blockScale: r.BD(),
    align: r.BL(),
    color: r.CMC(true),
    textStyle: h.name(),
    textHeight: r.BD(),
  };
}

export function readCellStyle(r: BitReader, h: HandleReader): CellStyle {
  const style: CellStyle = { type: r.BL() };
  // A zero here ends the style, which then has nothing but its type.
  if (!r.BS()) return style;
  style.overrides = r.BL();
  style.mergeFlags = r.BL();
  style.background = r.CMC(true);
  style.contentLayout = r.BL();
  style.content = contentFormat(r, h);
  if (r.BS() & 1) style.margins = { vertical: r.BD(), horizontal: r.BD(), bottom: r.BD(), right: r.BD(), hSpacing: r.BD(), vSpacing: r.BD() };
  const borders: Borders = {};
  list(r, r.BL(), 2, () => {
    const edge = r.BL();
    // An edge of 0 has no border data behind it, so the next item starts right here.
    if (!edge) return;
    const border = {
      overrides: r.BL(),
      type: r.BL(),
      color: r.CMC(true),
      lineweight: r.BL(),
      linetype: h.name(),
      visible: r.BL() === 0,
      doubleSpacing: r.BD(),
    };
    // The flag is compared whole, not bit by bit: 4 sets `bottom`, while 16 matches no side. Such
    // a border is still read in full, so that the next one starts at the right place.
    for (const side of Object.keys(EDGES) as Side[]) if (edge === EDGES[side]) borders[side] = border;
  });
  if (Object.keys(borders).length) style.borders = borders;
  return style;
}
