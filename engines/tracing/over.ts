/// Lays the plan of one level over that of another: most corners of a house stand one above the other.

import type { Point } from './plane';

const CELL = 100; // mm
const LEAST = 4; // corners that agree
const SHARE = 0.2; // of all corners
const MOST = 1500; // corners of a plan that are asked

/// Where `corners` are to be moved so that most of them lie on one of `onto`; null when too few agree.
export function layOver(corners: readonly Point[], onto: readonly Point[]): Point | null {
  const [own, other] = [apart(corners), apart(onto)];
  const votes = new Map<string, Point[]>();
  for (const [x, y] of own) {
    for (const [toX, toY] of other) {
      const by: Point = [toX - x, toY - y];
      const key = by.map((value) => Math.round(value / CELL)).join();
      const cell = votes.get(key);
      if (cell) cell.push(by);
      else votes.set(key, [by]);
    }
  }
  let best: Point[] = [];
  for (const [key, cell] of votes) {
    if (cell.length * 9 < best.length) continue;
    const [column, row] = key.split(',').map(Number);
    const around = [-1, 0, 1].flatMap((dx) => [-1, 0, 1].flatMap((dy) => votes.get([column + dx, row + dy].join()) ?? []));
    if (around.length > best.length) best = around;
  }
  if (best.length < Math.max(LEAST, SHARE * Math.min(own.length, other.length))) return null;
  const middle = (axis: 0 | 1) => best.map((by) => by[axis]).sort((a, b) => a - b)[best.length >> 1];
  return [middle(0), middle(1)];
}

/// Several walls meet in one corner, which counts once.
const apart = (points: readonly Point[]): Point[] => [...new Map(points.map((p) => [p.map((value) => Math.round(value / CELL)).join(), p])).values()].slice(0, MOST);
