/// Runs of walls drawn at once: rectangles, polygons, arcs, and any path drawn along a face of the walls to be,
/// which is turned into their centre lines. Paths of rectangles and polygons run anticlockwise.

import { arcOf, bulgeThrough, endTangents, type Segment } from '../../base/arcs';
import { along, angleOf, cross, direction, distance, dot, left, meetLines, polygonArea, sub, TAU, unit, wholeTurn, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { MIN, offsetSmooth, pathOf, segsIn, type Path } from './curve-fit';
import { meetFaces, type Face } from './faces';
import type { Side } from './wall';

export { MIN, pathOf, segsIn, type Path } from './curve-fit';

/// The largest turn of one arc. A longer one is cut into equal pieces.
export const MAX_TURN = 1.5 * Math.PI;
const WHOLE = 1e-9; // radians

const straight = (points: Point[]): Path => ({ points, bulges: points.map(() => 0), closed: true });

/// A rectangle on the side from p to q, as deep as r lies off it.
export function rotatedRectangle(p: Point, q: Point, r: Point): Path {
  if (distance(p, q) < MIN) refuse('walls.err.small');
  const n = left(unit(sub(q, p)) ?? [1, 0]);
  const w = dot(sub(r, p), n);
  if (Math.abs(w) < MIN) refuse('walls.err.small');
  const points = [p, q, along(q, n, w), along(p, n, w)];
  return straight(w < 0 ? points.reverse() : points);
}

/// A regular polygon with a corner at p (inscribed) or the middle of a side there (circumscribed). A level one
/// has its lowest side horizontal, whatever the direction of p.
export function polygon(c: Point, p: Point, n: number, { fit = 'inscribed', level = false }: { fit?: 'inscribed' | 'circumscribed'; level?: boolean } = {}): Path {
  if (!Number.isInteger(n) || n < 3 || n > 64) refuse('walls.err.sides');
  const r = distance(c, p);
  if (r < MIN) refuse('walls.err.small');
  const outside = fit === 'circumscribed';
  const start = level ? -Math.PI / 2 - Math.PI / n : angleOf(sub(p, c)) - (outside ? Math.PI / n : 0);
  const radius = outside ? r / Math.cos(Math.PI / n) : r;
  return straight(Array.from({ length: n }, (_, i) => along(c, direction(start + (i * TAU) / n), radius)));
}

/// An arc as pieces that each turn by at most `MAX_TURN`.
export function arcPieces(c: Point, R: number, f0: number, sweep: number): Segment[] {
  const k = Math.max(1, Math.ceil(Math.abs(sweep) / MAX_TURN - WHOLE));
  const at = (i: number) => along(c, direction(f0 + (i * sweep) / k), R);
  return Array.from({ length: k }, (_, i) => ({ a: at(i), b: at(i + 1), bulge: Math.tan(sweep / (4 * k)) }));
}

/// The arc from s about c to the direction of e: anticlockwise, clockwise, or the shorter way.
export function arcByCentre(c: Point, s: Point, e: Point, ccw: boolean | null = null): Path {
  const R = distance(c, s);
  if (R < MIN || distance(c, e) <= 1e-9) refuse('walls.err.small');
  const f0 = angleOf(sub(s, c));
  let sweep = wholeTurn(angleOf(sub(e, c)) - f0);
  // rounding can put the direction of the start just short of a full turn
  if (sweep < WHOLE || TAU - sweep < WHOLE) sweep = ccw === false ? -TAU : TAU;
  else if (ccw === false || (ccw === null && sweep > Math.PI)) sweep -= TAU;
  if (Math.abs(sweep) * R < MIN) refuse('walls.err.small');
  return pathOf(arcPieces(c, R, f0, sweep), TAU - Math.abs(sweep) < WHOLE);
}

/// The arc from a to b that passes a place.
export function arcThrough(a: Point, b: Point, place: Point): Path {
  const bulge = bulgeThrough(a, place, b);
  const arc = arcOf(a, b, bulge);
  return pathOf(arc && Math.abs(arc.theta) > MAX_TURN + WHOLE ? arcPieces(arc.C, arc.R, arc.a0, arc.theta) : [{ a, b, bulge }], false);
}

/// The arc that leaves p in a direction and ends at e.
export function tangentArc(p: Point, dir: Point, e: Point): Path {
  const d = unit(dir) ?? [1, 0];
  const chord = sub(e, p);
  const L = distance(e, p);
  if (L < MIN) refuse('walls.err.small');
  const phi = Math.atan2(cross(d, chord), dot(d, chord));
  if (Math.abs(phi) < 1e-6 || Math.PI - Math.abs(phi) < 1e-6) refuse('walls.err.tangent');
  if (Math.abs(2 * phi) <= MAX_TURN + WHOLE) return pathOf([{ a: p, b: e, bulge: Math.tan(phi / 2) }], false);
  const R = L / (2 * Math.abs(Math.sin(phi)));
  const c = along(p, left(d), Math.sign(phi) * R);
  return pathOf(arcPieces(c, R, angleOf(sub(p, c)), 2 * phi), false);
}

/// The direction in which a segment arrives at its end.
export const endTangent = (segment: Segment): Point => endTangents(segment)[1];

/// A path with the chords of its segments moved to the left and mitred. Bulges stay as they are.
export function offsetPath(path: Path, d: number): Path {
  if (!d) return path;
  const moved = segsIn(path).map(({ a, b }) => {
    const u = unit(sub(b, a)) ?? [1, 0];
    return { a: along(a, left(u), d), b: along(b, left(u), d), u };
  });
  const points = path.points.map((_, i) => {
    const [before, after] = [moved[i - 1] ?? (path.closed ? moved[moved.length - 1] : undefined), moved[i]];
    if (!before || !after) return (after?.a ?? before?.b) as Point;
    return Math.abs(cross(before.u, after.u)) < 1e-9 ? before.b : (meetLines(before.a, before.u, after.a, after.u) ?? before.b);
  });
  return { ...path, points };
}

/// The centre lines of walls whose face, so far to the right of them, was drawn as a path. Neighbours end where
/// their offset lines and circles meet, so that the walls do too.
export function centreSegs(path: Path, offset: number): Segment[] {
  const segs = segsIn(path);
  if (!offset) return segs;
  const mitred = offsetPath({ ...path, bulges: path.bulges.map(() => 0) }, offset);
  const moved = segsIn(mitred);
  const lines = segs.map((seg) => {
    const arc = arcOf(seg.a, seg.b, seg.bulge);
    if (arc && arc.R - arc.sg * offset <= 0) refuse('walls.err.curvetight', { r: arc.R });
    const [start, end] = endTangents(seg);
    const face: Face = arc ? { c: arc.C, r: arc.R - arc.sg * offset } : { p: along(seg.a, left(start), offset), d: start };
    return { arc, start, end, face, a: along(seg.a, left(start), offset), b: along(seg.b, left(end), offset) };
  });
  const ends = lines.map(({ a, b }) => ({ a, b }));
  lines.forEach((line, i) => {
    const j = i + 1 < lines.length ? i + 1 : path.closed ? 0 : -1;
    if (j < 0) return;
    const next = lines[j];
    if (!line.arc && !next.arc) {
      ends[i].b = moved[i].b;
      ends[j].a = moved[j].a;
      return;
    }
    if (Math.abs(cross(line.end, next.start)) < 1e-9) return; // tangent: both moved along the same normal
    const meeting = meetFaces(line.face, next.face, segs[i].b);
    if (meeting) ends[i].b = ends[j].a = meeting;
  });
  return lines.map(({ arc }, i) => {
    const { a, b } = ends[i];
    if (!arc) return { a, b, bulge: 0 };
    const turn = (p: Point, q: Point) => wholeTurn(arc.sg * (angleOf(sub(q, arc.C)) - angleOf(sub(p, arc.C))));
    // an end that moved changes the arc's angle a little; it cannot turn all the way round
    const theta = turn(a, b) || TAU;
    return { a, b, bulge: arc.sg * Math.tan(theta / 4) };
  });
}

/// The centre lines of the walls drawn along a path, and their exterior side.
export function centreOf(
  path: Path,
  { reference = 'center', side, t }: { reference?: 'center' | 'outside' | 'inside'; side?: Side; t: number },
): { segs: Segment[]; ext: Side } {
  const ext: Side = path.closed ? (pathArea(path) > 0 ? 'right' : 'left') : (side ?? 'left');
  const outLeft = ext === 'left' ? 1 : -1;
  const offset = reference === 'center' ? 0 : ((reference === 'outside' ? -1 : 1) * outLeft * t) / 2;
  if (!path.smooth) return { segs: centreSegs(path, offset), ext };
  const segs = segsIn(offsetSmooth(path, offset));
  for (const { a, b, bulge } of segs) {
    const arc = arcOf(a, b, bulge);
    if (arc && arc.R < t / 2) refuse('walls.err.curvetight', { r: arc.R });
  }
  return { segs, ext };
}

/// The signed area of a closed path with its arcs.
export function pathArea(path: Path): number {
  return segsIn(path).reduce((sum, { a, b, bulge }) => {
    const arc = arcOf(a, b, bulge);
    return arc ? sum + (arc.R * arc.R * (arc.theta - Math.sin(arc.theta))) / 2 : sum;
  }, polygonArea(path.points));
}

