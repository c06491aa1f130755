/// The tiling of a view area into two, three or four panes, as plain geometry: pixel rectangles, the lines
/// that can be dragged, and the panes as corners in the unit square with y up, which is how drawings keep
/// their tiled viewports.

export const LAYOUTS = ['single', '2v', '2h', '3r', '3l', '4'] as const;
export type PaneLayout = (typeof LAYOUTS)[number];

export interface PaneRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface PaneCorners {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface Divider {
  key: 'fx' | 'fy'; // the split it moves
  dir: 'v' | 'h';
  x: number;
  y: number;
  len: number;
}

export interface PaneView {
  cx: number; // centre of the drawing that the pane shows
  cy: number;
  h: number; // height of drawing that it shows
  tw?: number; // radians
  sheet?: string;
}

export interface PaneSet {
  layout: Exclude<PaneLayout, 'single'>;
  fx: number; // the upright line, as a share of the width from the left
  fy: number; // the level line, as a share of the height from the top
  active: number;
  list: (PaneView | null)[];
}

export const GAP = 4; // px between panes
const LEAST = 0.1; // of the area, on either side of a split

export function clampSplit(f: unknown): number {
  return typeof f === 'number' && Number.isFinite(f) ? Math.min(1 - LEAST, Math.max(LEAST, f)) : 0.5;
}

/// Each pane as the sides it touches: from the left or from the upright split, and so on.
type Sides = [left: 0 | 'X', top: 0 | 'Y', right: 'X' | 1, bottom: 'Y' | 1];
const PANES: Record<PaneLayout, Sides[]> = {
  single: [[0, 0, 1, 1]],
  '2v': [[0, 0, 'X', 1], ['X', 0, 1, 1]],
  '2h': [[0, 0, 1, 'Y'], [0, 'Y', 1, 1]],
  '3r': [[0, 0, 'X', 'Y'], [0, 'Y', 'X', 1], ['X', 0, 1, 1]],
  '3l': [[0, 0, 'X', 1], ['X', 0, 1, 'Y'], ['X', 'Y', 1, 1]],
  '4': [[0, 0, 'X', 'Y'], ['X', 0, 1, 'Y'], [0, 'Y', 'X', 1], ['X', 'Y', 1, 1]],
};

const panesOf = (layout: string): Sides[] => (Object.hasOwn(PANES, layout) ? PANES[layout as PaneLayout] : PANES.single);

export function paneRects(layout: string, fx: number, fy: number, W: number, H: number): PaneRect[] {
  const X = Math.round(W * clampSplit(fx));
  const Y = Math.round(H * clampSplit(fy));
  const half = GAP / 2;
  return panesOf(layout).map(([left, top, right, bottom]) => {
    const x = left ? X + half : 0;
    const y = top ? Y + half : 0;
    return { x, y, w: Math.max(1, (right === 1 ? W : X - half) - x), h: Math.max(1, (bottom === 1 ? H : Y - half) - y) };
  });
}

export function dividers(layout: string, fx: number, fy: number, W: number, H: number): Divider[] {
  const X = Math.round(W * clampSplit(fx));
  const Y = Math.round(H * clampSplit(fy));
  const upright: Divider = { key: 'fx', dir: 'v', x: X, y: 0, len: H };
  const level = (x: number, len: number): Divider => ({ key: 'fy', dir: 'h', x, y: Y, len });
  switch (layout) {
    case '2v':
      return [upright];
    case '2h':
      return [level(0, W)];
    case '3r':
      return [upright, level(0, X)];
    case '3l':
      return [upright, level(X, W - X)];
    case '4':
      return [upright, level(0, W)];
    default:
      return [];
  }
}

export function cornersOf(layout: string, X: number, Y: number): PaneCorners[] {
  return panesOf(layout).map(([left, top, right, bottom]) => ({
    x0: left ? X : 0,
    y0: bottom === 1 ? 0 : 1 - Y,
    x1: right === 1 ? 1 : X,
    y1: top ? 1 - Y : 1,
  }));
}

export function layoutFromCorners(list: readonly PaneCorners[]): { layout: PaneLayout; fx: number; fy: number; order: number[] } | null {
  const given = list.flatMap((corners, index) => {
    const { x0, y0, x1, y1 } = corners;
    return [x0, y0, x1, y1].every(Number.isFinite) && x1 > x0 && y1 > y0 ? [{ corners, index }] : [];
  });
  if (given.length < 2 || given.length > 4) return null;
  const split = (values: number[]) => values.map((value) => Math.round(value * 1e4) / 1e4).find((value) => value > 0.001 && value < 0.999);
  const X = split(given.flatMap(({ corners }) => [corners.x0, corners.x1])) ?? 0.5;
  const Y = 1 - (split(given.flatMap(({ corners }) => [corners.y0, corners.y1])) ?? 0.5);
  for (const layout of LAYOUTS) {
    const expected = cornersOf(layout, X, Y);
    if (expected.length !== given.length) continue;
    const order = expected.map((pane) => {
      const match = given.find(({ corners }) => (['x0', 'y0', 'x1', 'y1'] as const).every((side) => Math.abs(corners[side] - pane[side]) <= 0.01));
      return match?.index ?? -1;
    });
    if (order.includes(-1) || new Set(order).size < order.length) continue;
    return { layout, fx: clampSplit(X), fy: clampSplit(Y), order };
  }
  return null;
}

/// A stored pane set made safe, or null when there is none to show.
export function cleanPanes(value: unknown): PaneSet | null {
  if (typeof value !== 'object' || !value) return null;
  const { layout, fx, fy, active, list } = value as Record<string, unknown>;
  if (layout === 'single' || !LAYOUTS.some((known) => known === layout)) return null;
  const known = layout as PaneSet['layout'];
  const count = PANES[known].length;
  const given: unknown[] = Array.isArray(list) ? list : [];
  return {
    layout: known,
    fx: clampSplit(fx),
    fy: clampSplit(fy),
    active: Number.isInteger(active) && (active as number) >= 0 && (active as number) < count ? (active as number) : 0,
    list: Array.from({ length: count }, (_, at) => cleanView(given[at])),
  };
}

function cleanView(value: unknown): PaneView | null {
  if (typeof value !== 'object' || !value) return null;
  const { cx, cy, h, tw, sheet } = value as Record<string, unknown>;
  const small = (number: unknown): number is number => typeof number === 'number' && Math.abs(number) < 1e15;
  if (!small(cx) || !small(cy) || !small(h) || h <= 0) return null;
  const view: PaneView = { cx, cy, h };
  if (typeof tw === 'number' && tw !== 0 && Math.abs(tw) <= 100) view.tw = tw;
  if (typeof sheet === 'string' && sheet) view.sheet = sheet.slice(0, 255);
  return view;
}
