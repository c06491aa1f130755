/// The shapes that copper is measured as: rods with round ends (a disc when both ends are one) and polygons.

import { toArea, type Area } from '../geometry/areas';
import { along, boxOf, distance, edgesOf, grownBox, inPolygon, onSegment, segmentDistance, segmentsDistance, sub, toBoundary, type Box, type Point, type Polygon } from '../geometry/plane';

export type Primitive = { k: 'cap'; a: Point; b: Point; r: number } | { k: 'poly'; pts: Point[]; r: 0 };

export const disc = (at: Point, r: number): Primitive => ({ k: 'cap', a: at, b: at, r });

/// The distance from edge to edge; 0 when the shapes touch or overlap.
export function gap(p: Primitive, q: Primitive): number {
  if (p.k === 'cap' && q.k === 'cap') return Math.max(0, segmentsDistance(p.a, p.b, q.a, q.b) - p.r - q.r);
  if (p.k === 'poly') return q.k === 'poly' ? polygonsDistance(p.pts, q.pts) : Math.max(0, segmentToPolygon(q.a, q.b, p.pts) - q.r);
  return gap(q, p);
}

/// The distance from a point to the edge of a shape; 0 inside.
export function toPrimitive(at: Point, p: Primitive): number {
  if (p.k === 'cap') return Math.max(0, segmentDistance(at, p.a, p.b) - p.r);
  return inPolygon(p.pts, at) ? 0 : toBoundary(at, p.pts);
}

export function primitiveBox(p: Primitive): Box {
  return p.k === 'cap' ? grownBox(boxOf([p.a, p.b]), p.r) : boxOf(p.pts);
}

/// Whether a shape touches an area.
export function touchesArea(p: Primitive, area: Area): boolean {
  const ends = p.k === 'cap' ? [p.a, p.b] : p.pts;
  if (ends.some((at) => toArea(area, at) <= p.r)) return true;
  const sides: [Point, Point][] = p.k === 'cap' ? [[p.a, p.b]] : edgesOf(p.pts);
  return [area.outer, ...area.holes].some((loop) => edgesOf(loop).some(([c, d]) => sides.some(([a, b]) => segmentsDistance(a, b, c, d) <= p.r)));
}

function segmentToPolygon(a: Point, b: Point, polygon: Polygon): number {
  return inPolygon(polygon, a) ? 0 : Math.min(...edgesOf(polygon).map(([c, d]) => segmentsDistance(a, b, c, d)));
}

function polygonsDistance(p: Polygon, q: Polygon): number {
  if (inPolygon(p, q[0]) || inPolygon(q, p[0])) return 0;
  return Math.min(...edgesOf(p).map(([a, b]) => segmentToPolygon(a, b, q)));
}

/// The middle of the shortest way from one shape to another that does not touch it.
export function between(p: Primitive, q: Primitive): Point {
  let [best, from, to]: [number, Point, Point] = [Infinity, [0, 0], [0, 0]];
  const take = (at: Point, on: Point) => {
    const length = distance(at, on);
    if (length < best) [best, from, to] = [length, at, on];
  };
  const sides = ({ k, ...shape }: Primitive): [Point, Point][] => ('pts' in shape ? edgesOf(shape.pts) : [[shape.a, shape.b]]);
  for (const [a, b] of sides(p)) {
    for (const [c, d] of sides(q)) {
      take(a, onSegment(a, c, d));
      take(b, onSegment(b, c, d));
      take(onSegment(c, a, b), c);
      take(onSegment(d, a, b), d);
    }
  }
  return along(from, sub(to, from), best ? (p.r + (best - p.r - q.r) / 2) / best : 0);
}
