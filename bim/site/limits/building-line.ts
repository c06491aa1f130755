/// What may be built where, in plan: the line that setbacks leave inside a plot, and how far a footprint passes a limit.

import { along, anticlockwise, cross, distance, dot, inPolygon, left, meetLines, mix, polygonArea, segmentDistance, segmentsCross, sub, unit, type Point, type Polygon } from '../../../base/plane';

const NEAR = 1e-6; // mm
export const PASSES = 1; // mm by which a limit may be passed before it counts

const sides = (ring: Polygon): [Point, Point][] => ring.map((a, i) => [a, ring[(i + 1) % ring.length]]);
const toOutline = (ring: Polygon, p: Point) => Math.min(...sides(ring).map(([a, b]) => segmentDistance(p, a, b)));

/// The line inside an outline with each of its sides moved in by its own setback, anticlockwise. Null when the setbacks
/// leave no room. Side i runs from corner i to the next.
export function buildingLine(outline: Polygon, setbacks: readonly number[]): Point[] | null {
  const n = outline.length;
  if (n < 3) return null;
  const ring = anticlockwise(outline);
  const reversed = polygonArea(outline) < 0;
  const edges = sides(ring).map(([a, b], i) => {
    const u = unit(sub(b, a)) ?? ([0, 0] as Point);
    // whichever way round the outline came, a side is known by its ends
    const side = reversed ? outline.findIndex((p, k) => distance(p, b) < NEAR && distance(outline[(k + 1) % n], a) < NEAR) : i;
    const by = setbacks[side] ?? 0;
    return { u, from: along(a, left(u), by), to: along(b, left(u), by) };
  });
  const corners = edges.map((edge, i) => {
    const before = edges[(i + n - 1) % n];
    // sides that go on from one another meet in a step
    if (Math.abs(cross(before.u, edge.u)) < 1e-9) return { end: before.to, start: edge.from };
    const meet = meetLines(before.from, before.u, edge.from, edge.u) ?? edge.from;
    return { end: meet, start: meet };
  });
  // a side that runs backwards has been passed by its neighbours
  if (edges.some(({ u }, i) => dot(sub(corners[(i + 1) % n].end, corners[i].start), u) < -NEAR)) return null;
  const line = corners.flatMap(({ end, start }) => (distance(end, start) < NEAR ? [start] : [end, start]));
  const lines = sides(line);
  const folds = polygonArea(line) <= NEAR || line.some((p) => beyond(ring, p) > NEAR) || lines.some(([a, b], i) => lines.some(([c, d], j) => j > i && segmentsCross(a, b, c, d)));
  return folds ? null : line;
}

/// How far a point lies outside a ring; 0 inside.
const beyond = (ring: Polygon, p: Point): number => (inPolygon(ring, p) ? 0 : toOutline(ring, p));

/// How far a footprint reaches out of a ring, mm.
export function reachOut(footprint: Polygon, ring: Polygon): number {
  const out = Math.max(...sides(footprint).flatMap(([a, b]) => [beyond(ring, a), beyond(ring, mix(a, b, 0.5))]));
  // a corner of the ring that points inwards may cut into a long wall
  const notch = Math.max(...ring.map((p) => (inPolygon(footprint, p) && !isConvexAt(ring, p) ? toOutline(footprint, p) : 0)));
  return Math.max(out, notch);
}

function isConvexAt(ring: Polygon, p: Point): boolean {
  const i = ring.indexOf(p);
  const [a, b] = [ring[(i + ring.length - 1) % ring.length], ring[(i + 1) % ring.length]];
  return cross(sub(p, a), sub(b, p)) * polygonArea(ring) >= 0;
}

/// Whether an open line runs through a footprint. One that touches it does not.
export function runsThrough(footprint: Polygon, line: Polygon): boolean {
  return line.slice(1).some((b, i) => {
    const a = line[i];
    const d = sub(b, a);
    const meets = sides(footprint).flatMap(([p, q]) => {
      const e = sub(q, p);
      const square = cross(d, e);
      const t = cross(sub(p, a), e) / square;
      const s = cross(sub(p, a), d) / square;
      return square && t > 0 && t < 1 && s >= 0 && s <= 1 ? [t] : [];
    });
    const stops = [0, ...meets.sort((x, y) => x - y), 1];
    return stops.slice(1).some((to, at) => {
      const middle = mix(a, b, (stops[at] + to) / 2);
      return inPolygon(footprint, middle) && toOutline(footprint, middle) > PASSES;
    });
  });
}
