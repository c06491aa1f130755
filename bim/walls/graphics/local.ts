/// Cutting up a wall's plan in its own axes: stations along it, offsets across it. Points may carry further
/// entries, which every cut carries along. Curved walls become straight strips here and are bent back at the end.

import type { PathPoint } from '../../../base/arcs';
import { inPolygon, segmentDistance, type Point, type Polygon } from '../../../base/plane';
import type { Outline } from '../outlines';
import type { WallPlan } from '../wall';
import { wallGeom, wallMap, type WallGeom } from '../wall-geometry';

/// How far a curved face may lie off the chords that draw it.
export const PLAN_CHORD_ERROR = 0.5; // mm
const CAP_STEP = 2; // mm between the points of a curved wall's end that is not square to it

export interface PlanMap {
  geom: WallGeom;
  toL: (p: Point) => Point;
  toW: (p: Point) => Point;
}

export const planMapOf = (wall: WallPlan): PlanMap => ({ geom: wallGeom(wall), ...wallMap(wall) });

type Coordinates = readonly number[];

function cut<P extends Coordinates>(polygon: readonly P[], off: (p: P) => number, crossing?: (p: number[]) => void): P[] {
  const offs = polygon.map(off);
  return polygon.flatMap((a, i): P[] => {
    const next = (i + 1) % polygon.length;
    const [da, db, b] = [offs[i], offs[next], polygon[next]];
    const kept = da >= -1e-9 ? [a] : [];
    if (da >= -1e-9 === db >= -1e-9) return kept;
    const t = da / (da - db);
    const p = a.map((value, k) => value + (b[k] - value) * t);
    crossing?.(p);
    return [...kept, p as unknown as P];
  });
}

/// The part of a polygon on one side of a line along an axis.
export const clip = <P extends Coordinates>(polygon: readonly P[], axis: 0 | 1, at: number, side: 1 | -1): P[] =>
  cut(polygon, (p) => side * (p[axis] - at), (p) => (p[axis] = at));

/// The part above (side 1) or below (side -1) a line that runs from y0 to y1 over the wall's length.
export const clipSlant = <P extends Coordinates>(polygon: readonly P[], y0: number, y1: number, length: number, side: 1 | -1): P[] =>
  cut(polygon, ([x, y]) => side * (y - (y0 + ((y1 - y0) * x) / length)));

/// The pieces of the line at an offset that lie in a polygon or on its edge.
export function boundarySegments(polygon: Polygon, offset: number): [Point, Point][] {
  const NEAR = 1e-7;
  const crossings = polygon.flatMap((a, i) => {
    const b = polygon[(i + 1) % polygon.length];
    const [da, db] = [a[1] - offset, b[1] - offset];
    if (Math.abs(da) < NEAR) return [a[0]];
    return da * db < 0 && Math.abs(db) >= NEAR ? [a[0] + ((b[0] - a[0]) * da) / (da - db)] : [];
  });
  const xs = crossings.sort((a, b) => a - b);
  return xs.slice(1).flatMap((x, i): [Point, Point][] => {
    const middle: Point = [(xs[i] + x) / 2, offset];
    if (x - xs[i] < NEAR) return [];
    const onEdge = () => polygon.some((a, k) => segmentDistance(middle, a, polygon[(k + 1) % polygon.length]) < NEAR);
    return inPolygon(polygon, middle) || onEdge() ? [[[xs[i], offset], [x, offset]]] : [];
  });
}

/// An outline in the wall's own axes. An end of a curved wall that is not square to it keeps its shape.
export function localEnvelope(outline: Polygon & Pick<Outline, 'bulged'>, { geom, toL }: PlanMap): Point[] {
  const bulged: readonly PathPoint[] | undefined = outline.bulged;
  if (!geom.arc || !bulged) return outline.map(toL);
  return bulged.flatMap(([x, y, bulge], i) => {
    const [bx, by] = bulged[(i + 1) % bulged.length];
    const a = toL([x, y]);
    if (bulge || Math.abs(a[0] - toL([bx, by])[0]) <= 1e-6) return [a];
    const n = Math.ceil(Math.hypot(bx - x, by - y) / CAP_STEP);
    return [a, ...Array.from({ length: Math.max(0, n - 1) }, (_, k) => toL([x + ((bx - x) * (k + 1)) / n, y + ((by - y) * (k + 1)) / n]))];
  });
}

/// Points of the wall's own axes in the plan, with the arcs of curved walls as short chords.
export function mappedPath(points: Polygon, { geom, toW }: PlanMap, closed = false): Point[] {
  const { arc } = geom;
  if (!arc) return points.map(toW);
  return points.flatMap((a, i) => {
    const b = points[i + 1] ?? (closed ? points[0] : null);
    if (!b) return [toW(a)];
    const radius = arc.R + Math.max(Math.abs(a[1]), Math.abs(b[1]));
    const step = 2 * Math.acos(Math.max(-1, 1 - PLAN_CHORD_ERROR / radius));
    const n = Math.max(1, Math.ceil(Math.abs(b[0] - a[0]) / arc.R / step));
    return Array.from({ length: n }, (_, j) => toW([a[0] + ((b[0] - a[0]) * j) / n, a[1] + ((b[1] - a[1]) * j) / n]));
  });
}
