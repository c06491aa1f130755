/// The set of drawings of a building: which sheets it has, and what stands on each. All views of one kind have one
/// scale, so that they can be held against each other.

import { distance, sub, unit, type Box, type Point } from '../../base/plane';
import { AXONOMETRY, type PlacedView, type Sheet } from '../views/records/sheets';
import type { SectionLineSpec } from '../views/sections/section-lines';
import type { Opening, Wall } from '../walls/wall';
import { arrange, round, type Arranged } from './arrange';
import { listSize } from './blocks';
import { scaleFor, type DrawingCell } from './compose';
import type { Room } from './title-block';

export const SERIES = ['cover', 'plans', 'ceilings', 'elevations', 'sections', 'interiors', 'details', 'schedules'] as const;
export type Series = (typeof SERIES)[number];

/// The first number of each kind. Numbers that are taken are passed over.
const FIRST: Readonly<Record<Series, number>> = { cover: 0, plans: 101, ceilings: 121, elevations: 201, sections: 301, interiors: 401, details: 501, schedules: 601 };

const EDGE = 12; // mm from the frame of a cover
const CORNER = 26; // mm that a north arrow takes

export interface SetView {
  kind: string;
  ref: string;
  cell: DrawingCell;
  ratio?: number; // its own scale, for details
}

export interface SetSheet extends Pick<Sheet, 'number' | 'views' | 'marks'> {
  series: Series;
  titles: string[]; // of its views
}

/// The views of a kind on as few sheets as hold them at the largest scale at which each of them fits a sheet alone.
/// Details have scales of their own.
export function layOut(series: Series, views: readonly SetView[], room: Room, units: string, least: number): Omit<SetSheet, 'number'>[] {
  if (!views.length) return [];
  const placed = (some: readonly SetView[], ratio: number) => arrange(some.map(({ cell, ratio: own }, i) => ({ i, cell, ...(own && { ratio: own }) })), room, units, ratio);
  const details = series === 'details';
  const ratio = details ? least : Math.max(least, ...views.filter(({ cell }) => !cell.paper).map((view) => placed([view], least).ratio));
  const sheets: { views: SetView[]; as: Arranged }[] = [];
  for (const each of views) {
    const view = details ? { ...each, ratio: ownScale(each, room, units) } : each;
    const last = sheets.at(-1);
    const both = last && placed([...last.views, view], ratio);
    if (both?.fits && (details || both.ratio === ratio)) Object.assign(last!, { views: [...last!.views, view], as: both });
    else sheets.push({ views: [view], as: placed([view], ratio) });
  }
  const isPlan = series === 'plans' || series === 'ceilings';
  return sheets.map(({ views: some, as }) => ({
    series,
    titles: some.map(({ cell }) => cell.title),
    views: as.places.map(({ i, x, y, ratio: scale }): PlacedView => ({ kind: some[i].kind, ref: some[i].ref, x, y, ratio: scale })),
    ...(series !== 'schedules' && !details && { marks: [{ id: 'm1', type: 'scalebar', view: 0 }, ...(isPlan ? [{ id: 'm2', type: 'north', view: 0, x: room[2] - CORNER, y: room[3] - 4 } as const] : [])] }),
  }));
}

/// The scale that a detail was given, or one that leaves others room beside it. One that is larger than the sheet is drawn
/// smaller.
function ownScale({ cell: { bounds }, ratio = 0 }: SetView, [x0, y0, x1, y1]: Room, units: string): number {
  const [w, h] = [bounds.x1 - bounds.x0, bounds.y1 - bounds.y0];
  const [wide, high] = [x1 - x0 - 2 * EDGE, y1 - y0 - 3 * EDGE];
  return ratio && w / ratio <= wide && h / ratio <= high ? ratio : scaleFor(w, h, ratio ? [wide, high] : [wide / 2, high / 2], units);
}

/// The building above, its name and the list of so many drawings below.
export function coverOf([x0, y0, x1, y1]: Room, cell: DrawingCell | null, sheets: number): Pick<Sheet, 'views' | 'marks'> {
  const high = y1 - y0;
  const lists = [0.45, 0.6, 0.75].map((share) => listSize(sheets, high * share));
  const list = lists.find(({ w }) => w <= x1 - x0 - 2 * EDGE) ?? lists[2];
  const below = Math.max(high * 0.3, list.h + 2 * EDGE);
  const views: PlacedView[] = [];
  if (cell) {
    const { bounds } = cell;
    const ratio = Math.max((bounds.x1 - bounds.x0) / (x1 - x0 - 4 * EDGE), (bounds.y1 - bounds.y0) / (high - below - EDGE));
    views.push({ kind: AXONOMETRY, ref: 'southeast', x: round((x0 + x1) / 2), y: round(y0 + below + (high - below - EDGE) / 2), ratio: Math.ceil(ratio * 10) / 10 });
  }
  return { views, marks: [{ id: 'm1', type: 'project', x: x0 + EDGE, y: y0 + below - EDGE }, { id: 'm2', type: 'sheetlist', x: x1 - EDGE - list.w, y: y0 + below - EDGE }] };
}

export function numbered(sheets: readonly Omit<SetSheet, 'number'>[], taken: Iterable<string>): SetSheet[] {
  const used = new Set(taken);
  return sheets.map((sheet) => {
    let n = FIRST[sheet.series];
    const name = () => `A-${String(n).padStart(3, '0')}`;
    while (used.has(name())) n++;
    used.add(name());
    return { ...sheet, number: name() };
  });
}

// Where sections cut

/// What stands outside a building, in mm on paper: its dimensions, and the marks of sections beyond them.
export const OUTSIDE = { near: 8.5, apart: 6.5, marks: 26 };
const STEP = 100;
const BESIDE = 250; // mm that a cut keeps from the face of a wall that runs along it

interface Cuttable {
  walls: readonly Pick<Wall, 'id' | 'a' | 'b' | 't' | 'bulge'>[];
  openings: readonly Pick<Opening, 'wall' | 'offset' | 'width'>[];
  stairs: readonly Box[];
}

/// Two lines through a building, along it and across: where they pass most doors, windows and stairs, and no wall runs
/// along the cut.
export function sectionCuts(level: string, { walls, openings, stairs }: Cuttable, beyond: number): SectionLineSpec[] {
  const ends = walls.flatMap(({ a, b }) => [a, b]); // of their axes
  if (!ends.length) return [];
  const xs = ends.map(([x]) => x);
  const ys = ends.map(([, y]) => y);
  const low: Point = [Math.min(...xs), Math.min(...ys)];
  const high: Point = [Math.max(...xs), Math.max(...ys)];
  const of = new Map(walls.map((wall) => [wall.id, wall]));
  const best = (along: 0 | 1): number => {
    const across = along ? 0 : 1;
    const size = high[across] - low[across];
    const middle = (low[across] + high[across]) / 2;
    const worth = (at: number): number => {
      let sum = -Math.abs(at - middle) / Math.max(1, size);
      if (Math.abs(at - middle) < beyond / 5) sum -= 0.5; // the figure of the whole length stands there
      for (const { a, b, t, bulge } of walls) {
        const runsAlong = !bulge && Math.abs(b[across] - a[across]) < 0.1 * Math.abs(b[along] - a[along]);
        if (runsAlong && Math.abs((a[across] + b[across]) / 2 - at) < t / 2 + BESIDE) sum -= (4 * distance(a, b)) / Math.max(1, high[along] - low[along]) + 1;
      }
      for (const { wall, offset, width } of openings) {
        const host = of.get(wall);
        const u = host && unit(sub(host.b, host.a));
        if (!u || Math.abs(u[across]) < 0.5) continue;
        const reach = (at - host.a[across]) / u[across];
        if (reach > offset + width * 0.2 && reach < offset + width * 0.8) sum += 1;
      }
      for (const box of stairs) {
        const [from, to] = across ? [box.y0, box.y1] : [box.x0, box.x1];
        const runs = across ? box.x1 - box.x0 > to - from : box.y1 - box.y0 > to - from; // the cut shows its steps
        if (at > from + 0.2 * (to - from) && at < to - 0.2 * (to - from)) sum += runs ? 6 : 1;
      }
      return sum;
    };
    let [found, most] = [middle, -Infinity];
    for (let at = low[across] + size * 0.12; at <= high[across] - size * 0.12; at += STEP) {
      const is = worth(at);
      if (is > most) [found, most] = [at, is];
    }
    return Math.round(found / 10) * 10;
  };
  const [y, x] = [best(0), best(1)];
  return [
    { level, a: [low[0] - beyond, y], b: [high[0] + beyond, y], look: 'left' },
    { level, a: [x, low[1] - beyond], b: [x, high[1] + beyond], look: 'left' },
  ];
}
