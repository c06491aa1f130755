/// Lays a sheet out: its title block, and each placed view at its scale and place. The sheet editor shows what comes out
/// of here and the PDF is written from it, so that a sheet prints as it looks.

import type { Box, Point } from '../../base/plane';
import { runThrough } from '../../base/slices';
import type { DrawItem, DrawList, PagePoint } from '../../formats/pdf/draw-list';
import type { PlacedView, Sheet } from '../views/records/sheets';
import { scalesFor, scaleText } from '../views/records/scales';
import { pointsFor, runOf, shifted } from './drawing/sketch';
import type { Place } from './drawing/strokes';
import type { Room } from './title-block';

/// What a placed view draws.
export interface DrawingCell {
  title: string;
  bounds: Box; // mm of its own
  pad?: readonly [left: number, bottom: number, right: number, top: number]; // mm on paper round the bounds
  paper?: boolean; // its sizes are those of the paper, such as a schedule's
  bare?: boolean; // without its title and a scale
  empty?: boolean; // a schedule without rows, or a plan in which nothing stands
  north?: Point; // where north is on the paper, for plans
  /// For a CAD drawing hatches stay whole, and what hides something else is left to the caller.
  draw(place: Place, ratio: number, cad?: boolean): DrawItem[];
  /// The same in steps, where it may take long.
  drawing?(place: Place, ratio: number): Generator<void, DrawItem[]>;
  /// The same in a form that fits a height on paper: a long table in several columns.
  fitted?(high: number): DrawingCell;
}

export interface ComposedView {
  i: number; // which of the sheet's placed views
  box: readonly [x0: number, y0: number, x1: number, y1: number]; // mm on the paper
  ratio: number;
  scale: string; // in words, or empty for a schedule
  title: string;
  x: number; // the middle of its bounds
  y: number;
  place: Place;
  cell: DrawingCell;
  north: Point | null;
  items: readonly DrawItem[]; // about the middle: moving a view draws nothing anew
}

/// Notes, tables and marks beside the views.
export interface SheetBlock {
  key: string; // "own:0": which list of the sheet, and where in it
  name: string; // words
  x: number; // its top left corner
  y: number;
  w: number;
  h: number;
  items: readonly DrawItem[]; // from that corner
}

export interface ComposedSheet extends DrawList {
  views: ComposedView[];
  blocks: SheetBlock[];
  gone: number[]; // placed views that there are no more
  area: Room; // what the title block leaves
  scale: string;
  frame: readonly DrawItem[]; // the title block and the clouds, which nothing moves
}

export interface SheetOptions {
  size: readonly [width: number, height: number];
  units: string;
  /// The title block with what the sheet says, and the room that it leaves.
  block(scale: string): { items: DrawItem[]; room: Room };
  cellOf(view: PlacedView, i: number): DrawingCell | null;
  asShown: string; // what the title block says of several scales
  /// What stands beside the views, which may need to know where they are.
  blocks?(views: readonly ComposedView[], area: Room): SheetBlock[];
  clouds?: readonly DrawItem[];
  side?: number; // mm at the right that notes take from the drawing area
}

export const TITLE = 9; // mm under a view for its title
const CLEAR = 4; // mm kept free at the frame by what is fitted

/// The largest of the usual scales at which a drawing fits a room on paper.
export function scaleFor(w: number, h: number, room: readonly [number, number], units: string, least = 0): number {
  const fits = scalesFor(units).find((ratio) => ratio > 0 && ratio >= least && w / ratio <= room[0] && h / ratio <= room[1]);
  return fits ?? Math.ceil(Math.max(w / room[0], h / room[1], 1));
}

const drawn = new WeakMap<DrawingCell, Map<string, readonly DrawItem[]>>();

/// The cell at a scale with its title, about its middle. Kept, since moving a view and printing a sheet ask for the same.
function* itemsOf(cell: DrawingCell, ratio: number, scale: string): Generator<void, readonly DrawItem[]> {
  let known = drawn.get(cell);
  if (!known) drawn.set(cell, (known = new Map()));
  const name = `${ratio} ${scale}`;
  let items = known.get(name);
  if (items) return items;
  const place = placeOf(cell, ratio, 0, 0);
  items = [...(cell.drawing ? yield* cell.drawing(place, ratio) : cell.draw(place, ratio)), ...viewTitle(cell, ratio, scale)];
  known.set(name, items);
  return items;
}

function placeOf({ bounds: { x0, y0, x1, y1 } }: DrawingCell, ratio: number, x: number, y: number): Place {
  const [k, cx, cy] = [1 / ratio, (x0 + x1) / 2, (y0 + y1) / 2];
  return { k, at: ([px, py]: Point) => [x + (px - cx) * k, y + (py - cy) * k] };
}

export const composeSheet = (...asked: Parameters<typeof composing>): ComposedSheet => runThrough(composing(...asked));

export function* composing(sheet: Pick<Sheet, 'views'>, { size: [w, h], units, block, cellOf, asShown, blocks: blocksOf, clouds = [], side = 0 }: SheetOptions): Generator<void, ComposedSheet> {
  const { room } = block('');
  const cells = sheet.views.map((view, i) => {
    const cell = cellOf(view, i);
    return cell?.fitted?.(room[3] - room[1] - 2 * CLEAR - TITLE) ?? cell;
  });
  // views that fit themselves share the sheet
  const [across, down] = [sheet.views.length > 1 ? 2 : 1, sheet.views.length > 2 ? 2 : 1];
  const area: Room = [room[0], room[1], Math.max(room[0] + 1, room[2] - side), room[3]];
  const share = [(area[2] - area[0]) / across - 2 * CLEAR, (room[3] - room[1]) / down - 2 * CLEAR - TITLE];
  const views: ComposedView[] = [];
  for (const [i, view] of sheet.views.entries()) {
    const cell = cells[i];
    if (!cell) continue;
    const { bounds, pad = [0, 0, 0, 0], paper, bare } = cell;
    const [wide, high] = [Math.max(1, bounds.x1 - bounds.x0), Math.max(1, bounds.y1 - bounds.y0)];
    const free = [Math.max(10, share[0] - pad[0] - pad[2]), Math.max(10, share[1] - pad[1] - pad[3])] as const;
    const ratio = paper ? 1 : view.ratio || scaleFor(wide, high, free, units);
    const [hw, hh] = [wide / ratio / 2, high / ratio / 2];
    const { x, y } = view;
    const box = [x - hw - pad[0], y - hh - pad[1], x + hw + pad[2], y + hh + pad[3]] as const;
    const scale = paper || bare ? '' : scaleText(ratio, units);
    views.push({ i, box, ratio, scale, title: cell.title, x, y, place: placeOf(cell, ratio, x, y), cell, north: cell.north ?? null, items: yield* itemsOf(cell, ratio, scale) });
  }
  const scales = new Set(views.flatMap(({ scale }) => scale || []));
  const scale = scales.size > 1 ? asShown : ([...scales][0] ?? '');
  const frame = [...block(scale).items, ...clouds];
  const blocks = blocksOf?.(views, room) ?? [];
  return {
    w,
    h,
    views,
    blocks,
    scale,
    area,
    frame,
    gone: cells.flatMap((cell, i) => (cell ? [] : [i])),
    get items() {
      return [...[...views, ...blocks].flatMap(({ items, x, y }) => moved(items, x, y)), ...frame];
    },
  };
}

/// The title of a cell that is drawn about its middle: under a drawing, above a table.
export function viewTitle({ bounds, pad = [0, 0, 0, 0], paper, bare, title }: DrawingCell, ratio: number, scale: string): DrawItem[] {
  const [hw, hh] = [(bounds.x1 - bounds.x0) / ratio / 2, (bounds.y1 - bounds.y0) / ratio / 2];
  return bare ? [] : titleItems(title, scale, -hw - pad[0], paper ? hh + 3.2 : -hh - pad[1] - 6);
}

/// What stands under a view: its name, its scale, and a line between them and the drawing.
function titleItems(title: string, scale: string, x: number, y: number): DrawItem[] {
  const [large, small] = [pointsFor(2.5), pointsFor(1.8)];
  const run = runOf(title, large, true);
  return [
    { t: 'text', s: title, x, y, size: large, align: 'left', bold: true },
    ...(scale
      ? ([
          { t: 'text', s: scale, x: x + run + 3, y, size: small, align: 'left' },
          { t: 'line', pts: [[x, y - 1.3], [x + run + 3 + runOf(scale, small), y - 1.3]], w: 0.25 },
        ] as const)
      : []),
  ];
}

export function moved(items: readonly DrawItem[], dx: number, dy: number): DrawItem[] {
  const to = (p: PagePoint) => shifted(p, dx, dy);
  return items.map((item): DrawItem => {
    if (item.t === 'line') return { ...item, pts: item.pts.map(to) };
    if (item.t === 'fill') return { ...item, polys: item.polys.map((ring) => ring.map(to)) };
    if (item.t === 'text') return { ...item, x: item.x + dx, y: item.y + dy };
    const { corners: [a, b, c], clip } = item;
    return { ...item, corners: [to(a), to(b), to(c)], ...(clip && { clip: [clip[0] + dx, clip[1] + dy, clip[2] + dx, clip[3] + dy] as const }) };
  });
}
