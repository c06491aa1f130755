/// Which way elements go to line up or to stand evenly, by the boxes round them in plan.

import type { Box, Point } from '../../../base/plane';

export interface Boxed {
  guid: string;
  box: Box;
}

/// GlobalId to the way it goes. Only those that must move are in it.
export type Moves = Map<string, Point>;

export const SIDES = {
  left: { axis: 0, of: ({ x0 }: Box) => x0 },
  center: { axis: 0, of: ({ x0, x1 }: Box) => (x0 + x1) / 2 },
  right: { axis: 0, of: ({ x1 }: Box) => x1 },
  top: { axis: 1, of: ({ y1 }: Box) => y1 },
  middle: { axis: 1, of: ({ y0, y1 }: Box) => (y0 + y1) / 2 },
  bottom: { axis: 1, of: ({ y0 }: Box) => y0 },
} as const;
export type AlignSide = keyof typeof SIDES;
export type AlignTo = 'selection' | 'first' | 'last' | 'point';

const STILL = 1e-9;

export const unionOf = (boxes: readonly Box[]): Box => ({
  x0: Math.min(...boxes.map(({ x0 }) => x0)),
  y0: Math.min(...boxes.map(({ y0 }) => y0)),
  x1: Math.max(...boxes.map(({ x1 }) => x1)),
  y1: Math.max(...boxes.map(({ y1 }) => y1)),
});

function collect(list: readonly Boxed[], axis: 0 | 1, by: (each: Boxed) => number): Moves {
  const moves: Moves = new Map();
  for (const each of list) {
    const d = by(each);
    if (Math.abs(d) > STILL) moves.set(each.guid, axis ? [0, d] : [d, 0]);
  }
  return moves;
}

/// Brings a side of all elements onto one line. `list` is in the order in which they were picked.
export function alignMoves(list: readonly Boxed[], { side = 'left', to = 'selection', point }: { side?: AlignSide; to?: AlignTo; point?: Point | null } = {}): Moves {
  const { axis, of } = SIDES[side] ?? {};
  if (!list.length || !of || (to === 'point' && !point)) return new Map();
  const onto = { first: () => list[0].box, last: () => list[list.length - 1].box, selection: () => unionOf(list.map(({ box }) => box)) };
  const target = to === 'point' ? point![axis] : of(onto[to]());
  return collect(list, axis, ({ box }) => target - of(box));
}

/// Spaces elements evenly along an axis: their middles, or the gaps between them. The outer two stay.
export function distributeMoves(list: readonly Boxed[], { axis = 'h', mode = 'gaps' }: { axis?: 'h' | 'v'; mode?: 'gaps' | 'centers' } = {}): Moves {
  if (list.length < 3) return new Map();
  const along = axis === 'h' ? 0 : 1;
  const edges = ({ box }: Boxed): Point => (along ? [box.y0, box.y1] : [box.x0, box.x1]);
  const middle = (each: Boxed) => (edges(each)[0] + edges(each)[1]) / 2;
  const row = [...list].sort((a, b) => middle(a) - middle(b));
  const last = row[row.length - 1];
  const goals = new Map<Boxed, number>(); // by how much each moves
  if (mode === 'centers') {
    const [from, to] = [middle(row[0]), middle(last)];
    row.forEach((each, i) => goals.set(each, from + ((to - from) * i) / (row.length - 1) - middle(each)));
  } else {
    const sizes = row.reduce((sum, each) => sum + edges(each)[1] - edges(each)[0], 0);
    const gap = (edges(last)[1] - edges(row[0])[0] - sizes) / (row.length - 1);
    let at = edges(row[0])[0];
    for (const each of row) {
      const [low, high] = edges(each);
      goals.set(each, at - low);
      at += high - low + gap;
    }
    for (const outer of [row[0], last]) goals.set(outer, 0); // rounding aside
  }
  return collect(list, along, (each) => goals.get(each)!);
}
