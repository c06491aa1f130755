/// Plane geometry of the board engine: millimetres, y upwards, polygons without the first point repeated.

export type Point = [x: number, y: number];
export type Polygon = readonly Point[];
export type Box = [x0: number, y0: number, x1: number, y1: number];

export const add = (p: Point, q: Point): Point => [p[0] + q[0], p[1] + q[1]];
export const sub = (p: Point, q: Point): Point => [p[0] - q[0], p[1] - q[1]];
export const along = (p: Point, d: Point, k: number): Point => [p[0] + d[0] * k, p[1] + d[1] * k];
export const cross = (p: Point, q: Point): number => p[0] * q[1] - p[1] * q[0];
export const distance = (p: Point, q: Point): number => Math.sqrt((p[0] - q[0]) ** 2 + (p[1] - q[1]) ** 2);
export const same = (p: Point, q: Point, within = 1e-6): boolean => distance(p, q) <= within;

/// Cosine and sine of an angle in degrees, exact at right angles.
export function turn(degrees: number): Point {
  const quarter = degrees / 90;
  if (Number.isInteger(quarter)) return [[1, 0], [0, 1], [-1, 0], [0, -1]][((quarter % 4) + 4) % 4] as Point;
  const angle = (degrees * Math.PI) / 180;
  return [Math.cos(angle), Math.sin(angle)];
}

export const turned = ([x, y]: Point, [c, s]: Point): Point => [x * c - y * s, x * s + y * c];

/// How far along a→b the point of the segment nearest to `p` lies, from 0 to 1.
export function nearestOn(p: Point, a: Point, b: Point): number {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const square = dx * dx + dy * dy;
  if (!square) return 1;
  return Math.min(1, Math.max(0, ((p[0] - a[0]) * dx + (p[1] - a[1]) * dy) / square));
}

export const onSegment = (p: Point, a: Point, b: Point): Point => along(a, sub(b, a), nearestOn(p, a, b));
export const segmentDistance = (p: Point, a: Point, b: Point): number => distance(p, onSegment(p, a, b));

/// Whether two segments cross with their ends strictly on opposite sides of each other.
export function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  const side = (p: Point, q: Point, r: Point) => (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  return side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
}

export function segmentsDistance(a: Point, b: Point, c: Point, d: Point): number {
  if (segmentsCross(a, b, c, d)) return 0;
  return Math.min(segmentDistance(a, c, d), segmentDistance(b, c, d), segmentDistance(c, a, b), segmentDistance(d, a, b));
}

/// The edges of a closed polygon, each as its two ends.
export function edgesOf(polygon: Polygon): [Point, Point][] {
  return polygon.map((p, i) => [p, polygon[(i + 1) % polygon.length]]);
}

/// Positive when the polygon runs counter-clockwise.
export function areaOf(polygon: Polygon): number {
  let twice = 0;
  for (let i = 1; i + 1 < polygon.length; i++) twice += cross(sub(polygon[i], polygon[0]), sub(polygon[i + 1], polygon[0]));
  return twice / 2;
}

export const anticlockwise = (polygon: Polygon): Point[] => (areaOf(polygon) < 0 ? polygon.toReversed() : [...polygon]);
export const clockwise = (polygon: Polygon): Point[] => (areaOf(polygon) > 0 ? polygon.toReversed() : [...polygon]);

export function inPolygon(polygon: Polygon, [x, y]: Point): boolean {
  let inside = false;
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) {
    const [p, q] = [polygon[i], polygon[j]];
    if (p[1] > y !== q[1] > y && x < ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]) + p[0]) inside = !inside;
  }
  return inside;
}

export function toBoundary(p: Point, polygon: Polygon): number {
  let least = Infinity;
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) least = Math.min(least, segmentDistance(p, polygon[j], polygon[i]));
  return least;
}

/// Inside and not on an edge.
export const strictlyIn = (polygon: Polygon, p: Point): boolean => inPolygon(polygon, p) && toBoundary(p, polygon) > 1e-9;

/// Whether two polygons share more than points of their edges.
export function overlap(a: Polygon, b: Polygon): boolean {
  const mean = (polygon: Polygon): Point => [0, 1].map((i) => polygon.reduce((sum, p) => sum + p[i], 0) / polygon.length) as Point;
  const middles = (polygon: Polygon) => edgesOf(polygon).map(([p, q]) => along(p, sub(q, p), 0.5));
  const within = (points: Polygon, other: Polygon) => points.some((p) => strictlyIn(other, p));
  return (
    within(a, b) || within(b, a) || within(middles(a), b) || within(middles(b), a) || within([mean(a)], b) ||
    edgesOf(a).some(([p, q]) => edgesOf(b).some(([r, s]) => segmentsCross(p, q, r, s)))
  );
}

export function boxOf(points: Iterable<Point>): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of points) {
    if (x < box[0]) box[0] = x;
    if (y < box[1]) box[1] = y;
    if (x > box[2]) box[2] = x;
    if (y > box[3]) box[3] = y;
  }
  return box;
}

export const grownBox = ([x0, y0, x1, y1]: Box, by: number): Box => [x0 - by, y0 - by, x1 + by, y1 + by];
export const boxCorners = ([x0, y0, x1, y1]: Box): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
export const boxesMeet = (a: Box, b: Box): boolean => a[0] <= b[2] && b[0] <= a[2] && a[1] <= b[3] && b[1] <= a[3];

/// The box around several, or null when there are none.
export function unionOf(boxes: readonly (Box | null)[]): Box | null {
  const known = boxes.filter((box) => box !== null);
  return known.length ? boxOf(known.flatMap(([x0, y0, x1, y1]): Point[] => [[x0, y0], [x1, y1]])) : null;
}

/// A disc or a rod with round ends as a polygon, counter-clockwise. Its corners lie on the circle of radius `r`,
/// or its edges do when it must hold the whole shape.
export function rodPolygon(a: Point, b: Point, r: number, steps = 8, around = false): Point[] {
  const radius = around ? r / Math.cos(Math.PI / (2 * steps)) : r;
  const start = same(a, b, 1e-9) ? 0 : Math.atan2(b[1] - a[1], b[0] - a[0]) - Math.PI / 2;
  const arc = (centre: Point, from: number, count: number) =>
    Array.from({ length: count }, (_, i): Point => {
      const angle = from + (i * Math.PI) / steps;
      return [centre[0] + radius * Math.cos(angle), centre[1] + radius * Math.sin(angle)];
    });
  if (same(a, b, 1e-9)) return arc(a, start, 2 * steps);
  return [...arc(b, start, steps + 1), ...arc(a, start + Math.PI, steps + 1)];
}
