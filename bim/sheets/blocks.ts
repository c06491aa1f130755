/// What stands on a sheet beside its views: notes, the legend of keynotes, the table of revisions, scale bars and north
/// arrows. Those that nobody placed stand in a column at the right, or under the view that they belong to.

import type { DrawItem } from '../../formats/pdf/draw-list';
import type { LegendEntry } from '../views/records/legend';
import { finite, line, listOf, recordOf } from '../write/rows';
import type { Sheet } from '../views/records/sheets';
import { layoutCalc, type CalcRow } from './calc';
import type { ComposedView, SheetBlock } from './compose';
import { capitalOf, pointsFor, runOf } from './drawing/sketch';
import { BETWEEN, columnsFor, ROW, tableColumns, tableItems } from './drawing/table';
import type { IssueHistory } from './history';
import { northArrow, northItems, revisionRows, revisionTable, scaleBar, scaleBarItems } from './marks';
import { calcItems, COLUMN_W, fillFields, layoutNotes, ownNotesItems, pack, wrapText } from './own-notes';
import { symbolLegend, type LegendSymbol } from './symbol-legend';
import type { Room } from './title-block';

export interface BlockContext {
  notes: ReadonlyMap<string, { name: string; text: string }>; // the project's sets by id
  values: Readonly<Record<string, string>>; // what their field codes say
  issues: IssueHistory['issues'];
  sheets: readonly Pick<Sheet, 'number' | 'title' | 'fields'>[]; // all of the project, in their order
  symbols(): readonly LegendSymbol[]; // on the project's plans
  /// What a calculation of the project comes to, once the model was read for it.
  calc(set: string): { name: string; rows: readonly CalcRow[] } | null;
  credits(): readonly (readonly string[])[]; // maker, licence and file of library items
  units: string;
  t(key: string, values?: Record<string, unknown>): string;
}

const CLEAR = 4; // mm from the frame, and between unplaced blocks
const NORTH = 6; // mm, the arrow's radius
const AROUND = NORTH * 1.85; // with its letter
const LIST = { width: 130, capital: 2.2, head: 7 };
const TITLE = { width: 170, capital: 9, below: 3 };
const LEGEND = { width: 66, number: 8, capital: 1.7, gap: 6, head: 7 };

type Unplaced = Omit<SheetBlock, 'x' | 'y'> & { at?: { x?: number; y?: number }; under?: ComposedView };

export function sheetBlocks(sheet: Sheet, views: readonly ComposedView[], [, bottom, right, top]: Room, context: BlockContext): SheetBlock[] {
  const { t } = context;
  const blocks: Unplaced[] = [
    ...(sheet.ownNotes ?? []).flatMap((placed, i): Unplaced[] => {
      const set = context.notes.get(placed.set);
      if (!set) return [];
      const layout = layoutNotes(fillFields(set.text, context.values).text, placed);
      const w = layout.columns.length * (layout.colWidth + layout.gap) - layout.gap;
      return [{ key: `own:${i}`, name: set.name, w: Math.max(w, layout.colWidth), h: layout.height, items: ownNotesItems(layout, { x: 0, y: 0 }), at: placed }];
    }),
    ...(sheet.calcBlocks ?? []).flatMap((placed, i): Unplaced[] => {
      const set = context.calc(placed.set);
      if (!set) return [];
      const width = placed.width ?? COLUMN_W;
      const layout = layoutCalc(set.rows, width);
      return [{ key: `calc:${i}`, name: set.name, w: width, h: layout.height, items: calcItems(layout, { x: 0, y: 0 }), at: placed }];
    }),
    ...(sheet.symbolLegend ? symbolBlock(sheet, context) : []),
    ...(sheet.legend?.length ? [legendBlock(sheet, top - bottom - 2 * CLEAR, t)] : []),
    ...(sheet.marks ?? []).flatMap((mark, i): Unplaced[] => {
      const key = `mark:${i}`;
      const name = t(`smark.${mark.type}`);
      if (mark.type === 'revtable') {
        const rows = revisionRows(context.issues, sheet.id, sheet.clouds ?? [], mark);
        const { items, width, height } = revisionTable(rows, { x: 0, y: 0, words: (word) => t(`smark.rev.${word}`) });
        return [{ key, name, w: width, h: height, items, at: mark }];
      }
      if (mark.type === 'sheetlist') return [{ key, name, ...sheetList(context, (mark.y ?? top) - bottom - CLEAR), at: mark }];
      if (mark.type === 'credits') return [{ key, name, ...creditsBlock(context, (mark.y ?? top) - bottom - CLEAR), at: mark }];
      if (mark.type === 'project') return [{ key, name, ...projectTitle(context.values), at: mark }];
      const view = views.find((each) => each.i === mark.view);
      if (mark.type === 'north') {
        const items = view?.north ? northItems(northArrow(view.north), { x: AROUND, y: -AROUND, r: NORTH }) : [];
        return items.length ? [{ key, name, w: 2 * AROUND, h: 2 * AROUND, items, at: mark, under: view }] : [];
      }
      const bar = view?.scale ? scaleBar(view.ratio, context.units) : null;
      return bar ? [{ key, name, w: bar.total, h: 5, items: scaleBarItems(bar, { x: 0, y: -3.4 }), at: mark, under: view }] : [];
    }),
  ];
  let y = top - CLEAR;
  const fixed = blocks.flatMap(({ at, w, h }) => (at?.x !== undefined && at.y !== undefined ? [{ x: at.x, y: at.y, w, h }] : []));
  const used = new Map<ComposedView, number>(); // from a drawing's right end, by what stands under it
  return blocks.map(({ at, under, ...block }) => {
    if (at?.x !== undefined && at.y !== undefined) return { ...block, x: at.x, y: at.y };
    if (under) {
      const taken = used.get(under) ?? 0;
      used.set(under, taken + block.w + 2 * CLEAR);
      return { ...block, x: 2 * under.x - under.box[0] - taken - block.w, y: under.box[1] - 2 };
    }
    const x = right - CLEAR - block.w;
    // the column goes round what somebody put there
    for (const other of fixed.toSorted((a, b) => b.y - a.y)) if (other.x + other.w > x && other.y > y - block.h && other.y - other.h < y) y = other.y - other.h - 2 * CLEAR;
    const place = { ...block, x, y };
    y -= block.h + 2 * CLEAR;
    return place;
  });
}

/// The symbols on the levels whose plans the sheet shows. Without any, the place says so.
function symbolBlock({ views, symbolLegend: at }: Sheet, { symbols, t }: BlockContext): Unplaced[] {
  const levels = new Set(views.flatMap(({ kind, ref }) => (kind === 'plan' || kind === 'rcp' ? ref : [])));
  const made = symbolLegend(symbols(), levels) ?? { w: 60, h: 4, items: [{ t: 'text', s: t('smark.symbols.none'), x: 0, y: -3, size: pointsFor(1.8), align: 'left', g: 0.4 } as const] };
  return [{ key: 'symbols', name: t('smark.symbols'), ...made, at }];
}

/// All sheets by number, with their revisions: what a set of drawings begins with.
function sheetList({ sheets, t }: BlockContext, high: number): Pick<SheetBlock, 'w' | 'h' | 'items'> {
  const rows = sheets.map(({ number, title, fields }) => [number, title || t('model.sh.untitled'), fields.revision ?? '', fields.revision ? (fields.date ?? '') : '']);
  const table = { title: '', head: [t('issued.h.sheet'), t('issued.h.title'), t('smark.rev.rev'), t('smark.rev.date')], rows, widths: [0.16, 0.54, 0.1, 0.2] };
  const columns = tableColumns(table, LIST.capital, columnsFor(table, LIST.capital, high - LIST.head), LIST.width);
  const title = pointsFor(LIST.capital * 1.5);
  const items: DrawItem[] = [{ t: 'text', s: t('smark.sheetlist'), x: 0, y: -capitalOf(title), size: title, align: 'left', bold: true }, ...columns.flatMap(({ part, x, size }) => tableItems(part, x, -LIST.head, size).items)];
  return { w: columns.length * (LIST.width + BETWEEN) - BETWEEN, h: columns[0].size.height + LIST.head, items };
}

/// Whose work the project's library items are. Long credits run on over several lines.
function creditsBlock({ credits, t }: BlockContext, high: number): Pick<SheetBlock, 'w' | 'h' | 'items'> {
  const size = pointsFor(LIST.capital);
  const widths = [0.6, 0.2, 0.2];
  const rows = credits().flatMap((cells) => {
    const lines = cells.map((text, i) => wrapText(text, LIST.width * widths[i] - 4, size));
    return Array.from({ length: Math.max(...lines.map(({ length }) => length)) }, (_, i) => lines.map((each) => each[i] ?? ''));
  });
  const title = pointsFor(LIST.capital * 1.5);
  const head: DrawItem = { t: 'text', s: t('smark.credits'), x: 0, y: -capitalOf(title), size: title, align: 'left', bold: true };
  if (!rows.length) return { w: LIST.width / 2, h: LIST.head * 2, items: [head, { t: 'text', s: t('smark.credits.none'), x: 0, y: -LIST.head - LIST.capital, size, align: 'left', g: 0.4 }] };
  const table = { title: '', head: [t('credits.by'), t('credits.license'), t('credits.file')], rows, widths, runsOn: true };
  const columns = tableColumns(table, LIST.capital, columnsFor(table, LIST.capital, high - LIST.head), LIST.width);
  return { w: columns.length * (LIST.width + BETWEEN) - BETWEEN, h: columns[0].size.height + LIST.head, items: [head, ...columns.flatMap(({ part, x, size: of }) => tableItems(part, x, -LIST.head, of).items)] };
}

/// The room that the list of so many sheets takes, in as many columns as a height asks for.
export function listSize(sheets: number, high: number): { w: number; h: number } {
  const row = LIST.capital * ROW;
  const columns = Math.max(1, Math.ceil(sheets / Math.max(1, Math.floor((high - LIST.head) / row) - 1)));
  return { w: columns * (LIST.width + BETWEEN) - BETWEEN, h: (Math.ceil(sheets / columns) + 1) * row + LIST.head };
}

/// The project's name in large letters, with its address, its client and its phase below.
function projectTitle(values: BlockContext['values']): Pick<SheetBlock, 'w' | 'h' | 'items'> {
  const name = values['project.longname'] || values['project.name'] || '';
  const size = Math.min(pointsFor(TITLE.capital), (pointsFor(TITLE.capital) * TITLE.width) / Math.max(1, runOf(name, pointsFor(TITLE.capital), true)));
  const below = [values['site.address']?.replace(/\s*\n\s*/g, ', '), values['client.name'], values['project.phase']].filter((text): text is string => !!text);
  const [small, leading] = [pointsFor(TITLE.below), TITLE.below * 2];
  let y = -capitalOf(size);
  const items: DrawItem[] = [{ t: 'text', s: name, x: 0, y, size, align: 'left', bold: true }];
  y -= TITLE.below * 0.8;
  for (const text of below) {
    y -= leading;
    items.push({ t: 'text', s: text, x: 0, y, size: small, align: 'left', g: 0.25 });
  }
  return { w: Math.max(...items.map((item) => (item.t === 'text' ? runOf(item.s, item.size, item.bold) : 0))), h: -y + 1, items };
}

/// The numbered keys of the drawing with their texts, in as many columns as its room's height asks for.
function legendBlock({ legend = [], legendTitle = '' }: Sheet, high: number, t: BlockContext['t']): Unplaced {
  const name = legendTitle || t('model.sh.legend.title');
  const size = pointsFor(LEGEND.capital);
  const leading = LEGEND.capital * 1.75;
  const units = (listOf(legend).map(recordOf) as Partial<LegendEntry>[]).map(({ n, text }) => {
    const lines = wrapText(line(text, 500), LEGEND.width - LEGEND.number, size);
    return { n: String(finite(n, 0) || ''), lines, h: lines.length * leading, gap: 1.6 };
  });
  const columns = pack(units, Math.max(20, high - LEGEND.head));
  const items: DrawItem[] = [{ t: 'text', s: name, x: 0, y: -LEGEND.capital * 1.4, size: pointsFor(LEGEND.capital * 1.4), align: 'left', bold: true }];
  let lowest = 0;
  columns.forEach((column, c) => {
    const x = c * (LEGEND.width + LEGEND.gap);
    let y = -LEGEND.head;
    items.push({ t: 'line', pts: [[x, y + 1.5], [x + LEGEND.width, y + 1.5]], w: 0.25 });
    for (const { n, lines, h, gap } of column) {
      items.push({ t: 'text', s: n, x, y: y - LEGEND.capital, size, align: 'left', bold: true });
      lines.forEach((s, i) => items.push({ t: 'text', s, x: x + LEGEND.number, y: y - LEGEND.capital - i * leading, size, align: 'left' }));
      y -= h + gap;
    }
    lowest = Math.min(lowest, y);
  });
  return { key: 'legend', name, w: columns.length * (LEGEND.width + LEGEND.gap) - LEGEND.gap, h: -lowest, items };
}

/// The width that unplaced notes and the legend take from the drawing area.
export const sideWidth = ({ legend, ownNotes = [], calcBlocks = [] }: Pick<Sheet, 'legend' | 'ownNotes' | 'calcBlocks'>): number => {
  const notes = [...ownNotes, ...calcBlocks.map((block) => ({ ...block, columns: 1 }))].filter(({ x }) => x === undefined).map(({ width, columns }) => width ?? columns * COLUMN_W);
  const widest = Math.max(0, ...notes, legend?.length ? LEGEND.width : 0);
  return widest && widest + 2 * CLEAR;
};
