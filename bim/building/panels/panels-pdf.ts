/// The cut lists of framing panels on paper: every panel drawn with its marks over its list, and what to buy last.

import type { Translate } from '../../../base/texts';
import { nestPanels } from './nesting';
import { cutList, type Panel } from './panel';
import type { BuiltPanel } from './panel-hosts';
import { A4, fitted, PdfPages } from './pdf-pages';

const MARGIN = 42;
const RIGHT = A4.width - MARGIN;
/**
 * The last height at which a row may begin. The page numbers stand below it.
 */
const FOOT = A4.height - 54;
const ROW = 14;

export interface PdfWords {
  project: string;
  date: string; // year-month-day
  t: Translate;
}

interface Column {
  key: string;
  x: number; // where it begins, or ends when it holds numbers
  number?: boolean;
}

/**
 * The order of the columns has to match the cells of each row, which `table` pairs by index. The
 * keys also pick the headings' texts.
 */
const CUTS: Column[] = [{ key: 'mark', x: MARGIN }, { key: 'piece', x: 84 }, { key: 'size', x: 268 }, { key: 'length', x: 418, number: true }, { key: 'count', x: 478, number: true }, { key: 'total', x: RIGHT, number: true }];
const STOCK: Column[] = [{ key: 'size', x: MARGIN }, { key: 'stock', x: 268, number: true }, { key: 'cuts', x: 330, number: true }, { key: 'drop', x: RIGHT, number: true }];

export function panelsPdf(built: readonly BuiltPanel[], { project, date, t }: PdfWords): Uint8Array {
  const title = t('frm.title');
  const pages = new PdfPages(`${project} ${title}`);
  // The height of the next line, counted down the page. `open`, `table` and the loop over the
  // panels all move it.
  let y = 0;
  const open = () => {
    pages.add();
    pages.text(MARGIN, 40, fitted(project, 330, 9), { grey: 0.35 });
    pages.text(RIGHT, 40, `${title}, ${date}`, { align: 'right', grey: 0.35 });
    y = 72;
  };
  const table = (columns: readonly Column[], rows: readonly (string | number)[][]) => {
    const heads = () => {
      for (const { key, x, number } of columns) pages.text(x, y, t(`frm.col.${key}`), { size: 8, grey: 0.35, align: number ? 'right' : 'left' });
      pages.line(MARGIN, y + 4, RIGHT, y + 4);
      y += ROW + 2;
    };
    heads();
    for (const row of rows) {
      // A row that would pass the foot starts a new page, and the headings are written again
      // there.
      if (y > FOOT) {
        open();
        heads();
      }
      row.forEach((cell, i) => {
        const { x, number } = columns[i];
        // Text is cut 8 short of the next column's x, or of the right margin after the last.
        // Numbers are written whole.
        const width = (columns[i + 1]?.x ?? RIGHT) - x - 8;
        pages.text(x, y, number ? String(cell) : fitted(String(cell), width, 9), { align: number ? 'right' : 'left', bold: columns === CUTS && !i });
      });
      y += ROW;
    }
  };

  for (const { name, panel } of built) {
    // Fits the width of the page and at most 260 of its height. A panel of unknown size measures 0
    // by 0, and the 1 avoids dividing by it.
    const scale = Math.min((RIGHT - MARGIN) / (panel.width || 1), 260 / (panel.height || 1));
    // The six rows extra keep the name, the drawing and the start of its list on one page.
    if (!pages.count || y + panel.height * scale + 6 * ROW > FOOT) open();
    pages.text(MARGIN, y, fitted(name, RIGHT - MARGIN, 13, true), { size: 13, bold: true });
    y += 14;
    draw(pages, panel, y, scale);
    y += panel.height * scale + 22;
    table(CUTS, cutList(panel).map(({ mark, kind, size, length, count, total }) => [mark, t(`frm.piece.${kind}`), size, Math.round(length * 10) / 10, count, total]));
    y += 18;
  }
  // All panels are nested together, so pieces of different panels can share a bar. Each bar gets a
  // row.
  const bars = nestPanels(built.map(({ panel }) => panel)).groups.flatMap((group) => group.bars.map((bar) => [group.profile, bar.stock, bar.cuts.length, Math.round(bar.drop)]));
  // With no panels at all there is no page yet, and the stock table needs one.
  if (!pages.count || y + 5 * ROW > FOOT) open();
  pages.text(MARGIN, y, t('frm.stock'), { size: 13, bold: true });
  y += 22;
  table(STOCK, bars);
  // The total is known only now, so the numbers are added to the finished pages by index.
  for (let page = 0; page < pages.count; page++) pages.text(RIGHT, A4.height - 30, `${page + 1} / ${pages.count}`, { size: 8, align: 'right', grey: 0.35 }, page);
  return pages.bytes();
}

/// The panel from its foot up, with a mark on every piece that has room for one.
function draw(pages: PdfPages, { pieces, height }: Panel, top: number, scale: number): void {
  // Panels count y from the foot up and pages from the top down, so the piece's upper edge, `y +
  // h`, sets where its box begins.
  for (const { x, y, w, h } of pieces) pages.box(MARGIN + x * scale, top + (height - y - h) * scale, w * scale, h * scale);
  const size = 6;
  const written: [x: number, y: number][] = [];
  for (const { x, y, w, h, mark } of pieces) {
    const [cx, cy] = [MARGIN + (x + w / 2) * scale, top + (height - y - h / 2) * scale];
    // A piece under 12 long on paper gets no mark, nor does one whose middle is within 6 of a mark
    // already written; the earlier piece keeps its place.
    if (Math.max(w, h) * scale < size * 2 || written.some(([ox, oy]) => Math.hypot(ox - cx, oy - cy) < size)) continue;
    written.push([cx, cy]);
    const upright = h > w;
    // Text stands on its baseline, so it is moved by about a third of its size to look centred,
    // sideways when it is upright.
    pages.text(cx + (upright ? size * 0.35 : 0), cy + (upright ? 0 : size * 0.35), mark, { size, align: 'middle', upright });
  }
}
