/// What stands on a sheet beside its views: notes, the legend of keynotes, the table of revisions, scale bars and north
/// arrows. Those that nobody placed stand in a column at the right, or under the view that they belong to.

import type { DrawItem } from '../../formats/pdf/draw-list';
import type { LegendEntry } from '../views/records/legend';
import { finite, line, listOf, recordOf } from '../write/rows';
import type { Sheet } from '../views/records/sheets';
import type { ComposedView, SheetBlock } from './compose';
import { pointsFor } from './drawing/sketch';
import type { IssueHistory } from './history';
import { northArrow, northItems, revisionRows, revisionTable, scaleBar, scaleBarItems } from './marks';
import { COLUMN_W, fillFields, layoutNotes, ownNotesItems, pack, wrapText } from './own-notes';
import type { Room } from './title-block';

export interface BlockContext {
  notes: ReadonlyMap<string, { name: string; text: string }>; // the project's sets by id
  values: Readonly<Record<string, string>>; // what their field codes say
  issues: IssueHistory['issues'];
  units: string;
  t(key: string, values?: Record<string, unknown>): string;
}

const CLEAR = 4; // mm from the frame, and between unplaced blocks
const NORTH = 6; // mm, the arrow's radius
const AROUND = NORTH * 1.85; // with its letter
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
    ...(sheet.legend?.length ? [legendBlock(sheet, top - bottom - 2 * CLEAR, t)] : []),
    ...(sheet.marks ?? []).flatMap((mark, i): Unplaced[] => {
      const key = `mark:${i}`;
      const name = t(`smark.${mark.type}`);
      if (mark.type === 'revtable') {
        const rows = revisionRows(context.issues, sheet.id, sheet.clouds ?? [], mark);
        const { items, width, height } = revisionTable(rows, { x: 0, y: 0, words: (word) => t(`smark.rev.${word}`) });
        return [{ key, name, w: width, h: height, items, at: mark }];
      }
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
  const used = new Map<ComposedView, number>(); // from a view's right end, by what stands under it
  return blocks.map(({ at, under, ...block }) => {
    if (at?.x !== undefined && at.y !== undefined) return { ...block, x: at.x, y: at.y };
    if (under) {
      const taken = used.get(under) ?? 0;
      used.set(under, taken + block.w + 2 * CLEAR);
      return { ...block, x: under.box[2] - taken - block.w, y: under.box[1] - 2 };
    }
    const place = { ...block, x: right - CLEAR - block.w, y };
    y -= block.h + 2 * CLEAR;
    return place;
  });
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
export const sideWidth = ({ legend, ownNotes = [] }: Pick<Sheet, 'legend' | 'ownNotes'>): number => {
  const notes = ownNotes.filter(({ x }) => x === undefined).map(({ width, columns }) => width ?? columns * COLUMN_W);
  const widest = Math.max(0, ...notes, legend?.length ? LEGEND.width : 0);
  return widest && widest + 2 * CLEAR;
};
