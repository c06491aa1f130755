/// The outline of a wall while it is drawn, joined to the walls that it will meet.

import { along, boxOf, left, sub, unit, type Box, type Point } from '../../../base/plane';
import { wallOutlines, type OutlineWall } from '../outlines';
import { applyPlan, type MovePlan } from '../square';
import type { Wall, WallPlan } from '../wall';
import type { OverlayRecord } from '../../plan/draw/kit';

export type DrawnWall = Pick<WallPlan, 'a' | 'b' | 't' | 'bulge'>;

const KEY = ' drawn';

/// The outlines of drawn walls by their place in the list, and those that their joins give to walls that stand.
export function previewOutlines(drawn: readonly DrawnWall[], standing: readonly Wall[]): { own: Point[][]; changed: Map<string, Point[]> } {
  const near = reaching(drawn, standing);
  const list: OutlineWall[] = [...near.map((wall) => ({ ...wall, key: wall.guid, off: wall.joinOff })), ...drawn.map((wall, i) => ({ ...wall, key: `${KEY}${i}` }))];
  const outlines = wallOutlines(list);
  const own = drawn.map((wall, i) => outlines.get(`${KEY}${i}`) ?? outlineOf(wall));
  const changed = new Map<string, Point[]>();
  for (const { guid } of near) if (outlines.has(guid)) changed.set(guid, outlines.get(guid)!);
  return { own, changed };
}

export const previewOutline = (wall: DrawnWall, standing: readonly Wall[]): Point[] => previewOutlines([wall], standing).own[0];

/// Shows the walls that a plan of moves changes where they will stand.
export function previewPlan(overlay: Pick<OverlayRecord, 'walls'>, walls: readonly Wall[], plan: MovePlan): void {
  const moved = applyPlan(walls, plan).filter(({ guid }) => plan.has(guid));
  if (moved.length) overlay.walls.push(...previewOutlines(moved, walls.filter(({ guid }) => !plan.has(guid))).own);
}

/// The wall by itself.
export function outlineOf(wall: DrawnWall): Point[] {
  if (wall.bulge) return wallOutlines([{ ...wall, key: KEY }]).get(KEY) ?? [];
  const { a, b, t } = wall;
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  return [along(a, n, -t / 2), along(b, n, -t / 2), along(b, n, t / 2), along(a, n, t / 2)];
}

/// The walls that drawn ones can meet, and those that these meet in turn: only they decide about the corners.
function reaching(drawn: readonly DrawnWall[], standing: readonly Wall[]): Wall[] {
  const grown = ({ x0, y0, x1, y1 }: Box, by: number): Box => ({ x0: x0 - by, y0: y0 - by, x1: x1 + by, y1: y1 + by });
  const box = (wall: DrawnWall) => grown(boxOf([wall.a, wall.b]), wall.t + Math.abs(wall.bulge ?? 0) * Math.hypot(...sub(wall.b, wall.a)));
  const overlap = (p: Box, q: Box) => p.x0 <= q.x1 && q.x0 <= p.x1 && p.y0 <= q.y1 && q.y0 <= p.y1;
  const boxes = standing.map(box);
  const ends = drawn.flatMap(({ a, b, t }) => [grown(boxOf([a]), t + 50), grown(boxOf([b]), t + 50)]);
  const first = new Set([...standing.keys()].filter((i) => ends.some((end) => overlap(end, boxes[i])) || drawn.some((wall) => overlap(box(wall), boxes[i]))));
  const all = new Set(first);
  for (const i of first) for (const end of [standing[i].a, standing[i].b]) standing.forEach((_, j) => overlap(grown(boxOf([end]), 50), boxes[j]) && all.add(j));
  return [...all].map((i) => standing[i]);
}
