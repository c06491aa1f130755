/// Rectangles on a view that is turned on the page. They stay level on the page and are kept as the centre and the size
/// of what was drawn, in the plan's own axes. Without a turn all of these are plain rectangles.

import { boxOf, turned, type Box, type Point } from '../../../base/plane';
import type { Crop } from '../records/plan-settings';

const toPage = (p: Point, degrees: number): Point => (degrees ? turned(p, (degrees * Math.PI) / 180) : p);
const toPlan = (p: Point, degrees: number): Point => toPage(p, -degrees);

/// The page rectangle between two plan points.
export const pageRect = (p: Point, q: Point, degrees: number): Box => boxOf([toPage(p, degrees), toPage(q, degrees)]);

const about = ([x, y]: Point, { x0, y0, x1, y1 }: Box): Box => ({ x0: x - (x1 - x0) / 2, y0: y - (y1 - y0) / 2, x1: x + (x1 - x0) / 2, y1: y + (y1 - y0) / 2 });
const middle = ({ x0, y0, x1, y1 }: Box): Point => [(x0 + x1) / 2, (y0 + y1) / 2];

/// The crop kept for a page rectangle, and back.
export function cropOfPage(rect: Box, degrees: number): Crop {
  const { x0, y0, x1, y1 } = about(toPlan(middle(rect), degrees), rect);
  return [x0, y0, x1, y1];
}

export function pageOfCrop([x0, y0, x1, y1]: Crop, degrees: number): Box {
  const box = { x0, y0, x1, y1 };
  return about(toPage(middle(box), degrees), box);
}

/// A page rectangle's plan corners: lower left, lower right, upper right and upper left on the page.
export const planCorners = ({ x0, y0, x1, y1 }: Box, degrees: number): [Point, Point, Point, Point] => [
  toPlan([x0, y0], degrees),
  toPlan([x1, y0], degrees),
  toPlan([x1, y1], degrees),
  toPlan([x0, y1], degrees),
];

/// The least turn that puts a line square to the page, in degrees.
export function turnForLine(a: Point, b: Point): number {
  const angle = (Math.atan2(b[1] - a[1], b[0] - a[0]) * 180) / Math.PI;
  const off = ((angle % 90) + 90) % 90;
  const turn = off > 45 ? 90 - off : -off;
  return Math.abs(turn) < 1e-9 ? 0 : turn;
}
