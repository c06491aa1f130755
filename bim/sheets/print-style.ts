/// Printing through a table: every line and text in black, everything in greys, or each colour through the pen that the
/// office's own plot style table has for it.

import { nearestAci } from '../../formats/dwg/colors';
import { rgbOf, type DrawItem, type DrawList } from '../../formats/pdf/draw-list';
import { applyPen, penOf, type PlotStyleTable } from '../../formats/plot-styles/tables';
import { t } from '../../shell/texts/i18n';
import { isCadLayer } from './drawing/sketch';

export const PRINT_TABLES = ['monochrome', 'grayscale'] as const;
export type PrintTable = (typeof PRINT_TABLES)[number];
export type PrintStyle = PrintTable | PlotStyleTable | ''; // empty for as drawn

/// The sheets with their items made ready for print.
export function printSheets<S extends DrawList>(sheets: readonly S[], style: PrintStyle): DrawList[] {
  const print = typeof style === 'object' ? throughPens(style) : (item: DrawItem) => printed(item, style as PrintTable);
  return sheets.map(({ w, h, items }) => ({ w, h, items: style ? items.map(print) : items }));
}

/// The name of the file that CAD programs look for.
export const styleSheetOf = (style: PrintStyle): string => (typeof style === 'object' ? `${style.name}.${'named' in style ? 'stb' : 'ctb'}` : style && `${style}.ctb`);

const INK = 7;

function throughPens(table: PlotStyleTable): (item: DrawItem) => DrawItem {
  const layerOf = (layer = '') => (isCadLayer(layer) ? t(`cad.layer.${layer}`) : layer);
  return (item) => {
    if (item.t === 'image') return item;
    const drawn = 'color' in item && rgbOf(item.color) ? item.color! : greyText(item.g);
    if (item.t === 'fill' && drawn === '#ffffff') return item; // hides what lies under it
    const pen = penOf(table, drawn === '#000000' ? INK : nearestAci(parseInt(drawn.slice(1), 16)), layerOf(item.layer));
    if (item.t === 'fill' && pen.color) return printed(item, 'grayscale'); // a tone stays one: it would hide what it holds
    const { color, lw } = applyPen(pen, drawn, item.t === 'line' ? item.w : 0);
    const { g: _, ...rest } = item;
    const ink = item.t === 'text' || /^#(..)\1\1$/.test(color) ? { color: undefined, g: greyOf(color) } : { color };
    return { ...rest, ...ink, ...(item.t === 'line' && { w: lw }) } as DrawItem;
  };
}

const greyText = (g = 0): string => `#${Math.round(Math.min(1, Math.max(0, g)) * 255).toString(16).padStart(2, '0').repeat(3)}`;
const greyOf = (color: string): number => {
  const [r, g, b] = rgbOf(color) ?? [0, 0, 0];
  return 0.299 * r + 0.587 * g + 0.114 * b;
};

function printed(item: DrawItem, table: PrintTable): DrawItem {
  if (item.t === 'image') return item;
  const { color, ...plain } = item as Exclude<DrawItem, { t: 'image' }> & { color?: string };
  const own = rgbOf(color) ? greyOf(color!) : (item.g ?? 0);
  // an area is a tone: filled with black it would hide what it holds
  return { ...plain, g: table === 'monochrome' && item.t !== 'fill' ? 0 : own } as DrawItem;
}
