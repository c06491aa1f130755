/// Dimensions of a building's outside, drawn at once: every straight length of its outline, and the whole where a side
/// has several. A turned building gets them along its walls. They are tied to the outer faces of the walls at both ends, so they follow them.

import { along, boxOf, cross, distance, dot, sub, unit, type Box, type Point } from '../../base/plane';
import { referencePoint, squareDimension, type DimensionRecord, type WallReference } from './dimensions';
import type { Wall } from './wall';
import { wallGeom } from './wall-geometry';

type Side = 'south' | 'east' | 'north' | 'west';
export interface AutoRun {
  walls: readonly Wall[]; // of the level
  outlines: readonly { poly: readonly Point[] }[]; // of its buildings, anticlockwise
  view: string;
  level: string; // GlobalId
  existing: readonly Pick<DimensionRecord, 'refs' | 'axis'>[];
  near: number; // mm from the building to the first dimension line
  apart: number; // and from it to the next
  marks?: readonly Point[]; // ends of grid lines, beyond which their names stand
}

const REF = 'exterior';
const LEAST = 20; // mm worth dimensioning
const SQUARE = 0.02; // how far an edge may lean
const ON_FACE = 2; // mm
const GLASS = 50; // mm by which a glazed side may stand before the end of a wall

export function planAutoDimensions({ walls, outlines, view, level, existing, near, apart, marks = [] }: AutoRun): { specs: DimensionRecord[]; known: number } {
  const specs: DimensionRecord[] = [];
  let known = 0;
  const add = (side: Side, from: Corner, to: Corner, target: Point) => {
    const axis = side === 'south' || side === 'north' ? 'x' : 'y';
    const refs: [WallReference, WallReference] = [from.ref, to.ref];
    const a = referencePoint(from.ref, walls);
    const b = referencePoint(to.ref, walls);
    if (!a || !b) return;
    const end: Point = axis === 'x' ? [b[0], a[1]] : [a[0], b[1]];
    if (distance(a, end) < LEAST) return;
    if ([...existing, ...specs].some((each) => each.axis === axis && samePair(each.refs, refs))) return void known++;
    const offset = Math.round(cross(unit(sub(end, a))!, sub(target, a)) * 10) / 10;
    specs.push({ guid: '', kind: 'auto', side, refs, axis, offset, view, level });
  };
  const addAlong = ({ a, b, from, to }: Edge) => {
    const u = unit(sub(b, a))!;
    const { refs } = squareDimension([from!.ref, to!.ref], 'aligned', walls);
    const start = referencePoint(refs[0], walls);
    if (!start || distance(a, b) < LEAST) return;
    if ([...existing, ...specs].some((each) => each.axis === 'aligned' && samePair(each.refs, refs))) return void known++;
    const side = Math.abs(u[0]) > Math.abs(u[1]) ? (u[0] > 0 ? 'south' : 'north') : u[1] > 0 ? 'east' : 'west';
    const offset = Math.round((cross(u, sub(a, start)) - near) * 10) / 10; // outside is on the right
    specs.push({ guid: '', kind: 'auto', side, refs, axis: 'aligned', offset, view, level });
  };
  for (const { poly } of outlines) {
    const edges = edgesOf(poly, walls);
    for (const edge of edges) if (!edge.side && edge.square && edge.from && edge.to) addAlong(edge);
    const xs = poly.map(([x]) => x);
    const ys = poly.map(([, y]) => y);
    const box = boxOf(poly);
    for (const side of ['south', 'east', 'north', 'west'] as const) {
      const first = clearOf(marks.map((mark) => beyond(box, side, mark)), near, apart);
      const line = (row: number): Point => {
        const away = first + row * apart;
        return [side === 'west' ? Math.min(...xs) - away : Math.max(...xs) + away, side === 'south' ? Math.min(...ys) - away : Math.max(...ys) + away];
      };
      const own = edges.filter((edge) => edge.side === side && edge.from && edge.to);
      for (const { from, to } of own) add(side, from!, to!, line(0));
      if (own.length < 2) continue;
      const along = (corner: Corner) => corner.at[side === 'south' || side === 'north' ? 0 : 1];
      const corners = own.flatMap(({ from, to }) => [from!, to!]).sort((p, q) => along(p) - along(q));
      add(side, corners[0], corners[corners.length - 1], line(1));
    }
  }
  return { specs, known };
}

const MARK = 900; // mm that the name of a grid line takes, as it prints at 1 : 100
const GAP = 300;

/// How far outside a side of the building a point lies; nothing when it isn't before that side.
function beyond({ x0, y0, x1, y1 }: Box, side: Side, [x, y]: Point): number {
  const upright = side === 'south' || side === 'north';
  if (upright ? x < x0 - MARK || x > x1 + MARK : y < y0 - MARK || y > y1 + MARK) return 0;
  return { south: y0 - y, north: y - y1, west: x0 - x, east: x - x1 }[side];
}

/// Where the first of two rows stands clear of marks at some distances: before them, else behind the last.
function clearOf(marks: readonly number[], near: number, apart: number): number {
  const inWay = marks.filter((away) => away > 0 && away + MARK > near - GAP && away < near + apart + GAP);
  return inWay.length ? Math.max(...inWay) + MARK + GAP : near;
}

interface Corner {
  at: Point;
  ref: WallReference; // of the wall that runs away from the edge
}
interface Edge {
  a: Point;
  b: Point;
  side: Side | null; // null for one that leans
  square?: boolean; // to the edges beside it
  from?: Corner | null;
  to?: Corner | null;
}

function edgesOf(poly: readonly Point[], walls: readonly Wall[]): Edge[] {
  const edges = poly.flatMap((a, i): Edge[] => {
    const b = poly[(i + 1) % poly.length];
    const u = unit(sub(b, a));
    // the outline runs anticlockwise, so the side that faces south runs east
    const side = !u ? null : Math.abs(u[1]) < SQUARE ? (u[0] > 0 ? 'south' : 'north') : Math.abs(u[0]) < SQUARE ? (u[1] > 0 ? 'east' : 'west') : null;
    return distance(a, b) < 1e-6 ? [] : [{ a, b, side }];
  });
  edges.forEach((edge, i) => {
    const [before, after] = [edges[(i + edges.length - 1) % edges.length], edges[(i + 1) % edges.length]];
    edge.square = [before, after].every((other) => Math.abs(dot(unit(sub(edge.b, edge.a))!, unit(sub(other.b, other.a))!)) < SQUARE);
    edge.from = cornerOn(before, edge.a, walls) ?? endAt(edge.a, edge.b, walls);
    edge.to = cornerOn(after, edge.b, walls) ?? endAt(edge.b, edge.a, walls);
  });
  return edges;
}

/// The end of the edge's own wall, where glass or nothing goes on round the corner.
function endAt(at: Point, other: Point, walls: readonly Wall[]): Corner | null {
  const corner = cornerOn({ a: at, b: along(at, unit(sub(other, at))!, 2 * ON_FACE) }, at, walls);
  const end = corner && referencePoint(corner.ref, walls);
  return end && distance(end, at) < GLASS ? corner : null;
}

/// The wall whose outer face an edge lies on, with the station nearest to one of its corners.
export function cornerOn(edge: Pick<Edge, 'a' | 'b'>, at: Point, walls: readonly Wall[]): Corner | null {
  const middle = along(edge.a, unit(sub(edge.b, edge.a))!, distance(edge.a, edge.b) / 2);
  const u = unit(sub(edge.b, edge.a))!;
  for (const wall of walls) {
    const d = unit(sub(wall.b, wall.a));
    if (wall.bulge || !d || Math.abs(cross(u, d)) > SQUARE) continue;
    const g = wallGeom(wall);
    const s = dot(sub(middle, wall.a), d);
    if (s < -wall.t || s > g.L + wall.t) continue;
    const station = Math.min(1, Math.max(0, dot(sub(at, wall.a), d) / g.L));
    for (const reference of [REF, 'interior'] as const) {
      const ref = { wall: wall.guid, reference, station: Math.round(station * 1e4) / 1e4 };
      const point = referencePoint(ref, walls);
      if (point && Math.abs(cross(u, sub(point, edge.a))) < ON_FACE) return { at, ref };
    }
  }
  return null;
}

const sameRef = (a: WallReference, b: WallReference) => a.wall === b.wall && a.reference === b.reference && Math.abs(a.station - b.station) < 1e-4;
const samePair = ([a, b]: readonly WallReference[], [p, q]: readonly WallReference[]) => (sameRef(a, p) && sameRef(b, q)) || (sameRef(a, q) && sameRef(b, p));
