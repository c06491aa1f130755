/// Printing through a table: every line and text in black, or everything in greys, whatever colours the drawing has.

import { rgbOf, type DrawItem, type DrawList } from '../../formats/pdf/draw-list';

export const PRINT_TABLES = ['monochrome', 'grayscale'] as const;
export type PrintTable = (typeof PRINT_TABLES)[number];

/// The sheets with their items made ready for print.
export function printSheets<S extends DrawList>(sheets: readonly S[], table: PrintTable | ''): DrawList[] {
  return sheets.map(({ w, h, items }) => ({ w, h, items: table ? items.map((item) => printed(item, table)) : items }));
}

function printed(item: DrawItem, table: PrintTable): DrawItem {
  if (item.t === 'image') return item;
  const { color, ...plain } = item as Exclude<DrawItem, { t: 'image' }> & { color?: string };
  const rgb = rgbOf(color);
  const own = rgb ? 0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2] : (item.g ?? 0);
  // an area is a tone: filled with black it would hide what it holds
  return { ...plain, g: table === 'monochrome' && item.t !== 'fill' ? 0 : own } as DrawItem;
}
