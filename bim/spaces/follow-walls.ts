/// How the outline of a room goes with the walls that bound it, edge by edge: an edge on the face of a wall moves with
/// that face, an open edge in line with it goes along, and the corners are where the edges meet again. So a room may be
/// open towards its neighbours and still follow the walls that it has.

import { centroidOf, cross, distance, dot, inPolygon, meetLines, perimeterOf, polygonArea, sub, unit, type Point, type Polygon } from '../../base/plane';
import { overlay, subtractPolygons, type Region } from '../../base/overlay';
import { clean, faceOf, prepare, type LineFace } from '../walls/faces';
import type { Outline } from '../walls/outlines';
import type { Wall } from '../walls/wall';
import { boxAround, meets } from '../walls/loops/nearby-loops';
import { faceFromOutline, overlapArea, polyProblem } from '../plan/geometry/space-geometry';

export interface RoomRings {
  poly: Polygon;
  holes: readonly Polygon[];
}

/// A stretch of a line in the plan on which rooms end, and the line that it lies on now.
interface Stretch {
  a: Point;
  b: Point;
  to: LineFace | null; // null where it stays
}

export interface StoreyWalls {
  walls: readonly Wall[];
  outlines: ReadonlyMap<string, Outline>;
}

const ON = 1.5; // mm between an outline and the face that it stands on
const LEAST = 1; // mm of an edge on a face
const SNAP = 0.5; // mm
const CUT_IN = 1000; // mm² of a wall in a room that count as standing in it
export const SMALLEST = 50_000; // mm²; less is no room

/// The rooms whose outline changes with the walls. The first region of each is the room, the others were cut off it.
export function followWallMoves<R extends RoomRings>(rooms: readonly R[], before: StoreyWalls, now: StoreyWalls): Map<R, Region[]> {
  const after = new Map(now.walls.map((wall) => [wall.guid, wall]));
  const old = new Map(before.walls.map((wall) => [wall.guid, wall]));
  const changed = before.walls.filter((wall) => after.get(wall.guid) !== wall);
  const others = now.walls.filter((wall) => old.get(wall.guid) !== wall);
  const found = new Map<R, Region[]>();
  if (!changed.length && !others.length) return found;

  const moved = changed.flatMap((wall) => stretchesOf(wall, before.outlines.get(wall.guid), after.get(wall.guid))).filter(({ to }) => to);
  const still = before.walls.filter((wall) => !changed.includes(wall));
  const stillBy = new Map<R, Stretch[]>();
  const staying = (room: R) => {
    let known = stillBy.get(room);
    if (!known) {
      const box = boxAround(room.poly);
      const near = still.filter(({ guid }) => meets(box, boxAround(before.outlines.get(guid) ?? [[Infinity, Infinity]])));
      const kept = changed.flatMap((wall) => stretchesOf(wall, before.outlines.get(wall.guid), after.get(wall.guid)).filter(({ to }) => !to));
      stillBy.set(room, (known = [...near.flatMap((wall) => stretchesOf(wall, before.outlines.get(wall.guid), wall)), ...kept]));
    }
    return known;
  };

  // open edges that went along take those of the neighbours with them
  const shapes = new Map<R, RoomRings>();
  for (let open: Stretch[] = moved, all = moved, round = 0; open.length && round < 4; round++) {
    const next: Stretch[] = [];
    for (const room of rooms) {
      const rings = [room.poly, ...room.holes];
      if (!open.some((stretch) => rings.some((ring) => liesOn(ring, stretch)))) continue;
      const went = rings.map((ring) => ringAfter(ring, all, staying(room), next));
      shapes.set(room, { poly: went[0], holes: went.slice(1) });
    }
    open = next.filter((stretch) => !all.some((each) => same(each, stretch)));
    all = [...all, ...open];
  }

  for (const room of rooms) {
    const { poly, holes } = shapes.get(room) ?? room;
    if (polyProblem(poly) || polygonArea(poly) * polygonArea(room.poly) <= 0) continue;
    const standing = others.flatMap((wall) => {
      const outline = now.outlines.get(wall.guid);
      if (!outline || !meets(boxAround(outline), boxAround(poly))) return [];
      const was = before.outlines.get(wall.guid);
      return overlapArea(poly, outline) - (was ? overlapArea(room.poly, was) : 0) > CUT_IN ? (outline.pieces ?? [outline]) : [];
    });
    const freed = changed.flatMap((wall) => {
      const outline = before.outlines.get(wall.guid);
      return outline && !after.has(wall.guid) && standsWithin(room, wall, outline) ? [outline] : [];
    });
    if (!shapes.has(room) && !standing.length && !freed.length) continue;
    const whole = freed.length ? overlay({ layers: [[poly, ...freed], []], snap: SNAP }, (first) => (first ? 1 : 0)).filter(({ kind }) => kind === 1) : [{ poly }];
    const cut = [...holes.filter((hole) => !freed.some((outline) => inPolygon(outline, centroidOf(hole)))), ...standing];
    const regions = whole.flatMap((each) => subtractPolygons(each.poly, cut, SNAP));
    const areaOf = (region: Region) => Math.abs(polygonArea(region.poly));
    const kept = regions.filter((region) => areaOf(region) > SMALLEST).sort((p, q) => areaOf(q) - areaOf(p));
    if (kept.length && !(kept.length === 1 && sameArea(kept[0], room))) found.set(room, kept);
  }
  return found;
}

export const netArea = ({ poly, holes }: RoomRings): number => holes.reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), Math.abs(polygonArea(poly)));
export const netPerimeter = ({ poly, holes }: RoomRings): number => [poly, ...holes].reduce((sum, ring) => sum + perimeterOf(ring), 0);

const sameArea = (region: RoomRings, room: RoomRings): boolean => {
  const common = overlapArea(region, room);
  return Math.max(netArea(region), netArea(room)) - common < 1;
};

/// The lines of a wall on which rooms end: its faces as far as its joins leave them, its axis, and the ends that stand
/// free. Each with the line that it became.
function stretchesOf(wall: Wall, outline: Outline | undefined, after: Wall | undefined): Stretch[] {
  const [old] = wall.bulge || !outline ? [] : prepare([wall]);
  if (!old || !outline) return [];
  const [next] = !after || after.bulge ? [] : prepare([after]);
  const found: Stretch[] = [];
  const add = (a: Point, b: Point, to: LineFace | null) => {
    const goes = to && Math.max(offLine(a, to), offLine(b, to)) > 0.01;
    found.push({ a, b, to: goes ? to : null });
  };
  for (const side of [1, -1] as const) add(...faceFromOutline(wall, outline, side > 0 ? 'left' : 'right'), next ? (faceOf(next, side) as LineFace) : null);
  add(wall.a, wall.b, next ? { p: next.a, d: next.u } : null);
  for (const [s, end, out] of [[0, 'a', -1], [old.L, 'b', 1]] as const) {
    const corners = [old.g.at(s, old.h), old.g.at(s, -old.h)] as const;
    if (!corners.every((corner) => outline.some((p) => distance(p, corner) < SNAP))) continue;
    // an end that went on into the room is cut out of it instead
    const shorter = next && out * dot(sub(next[end], wall[end]), old.u) < 0;
    add(...corners, shorter ? { p: next[end], d: next.n } : null);
  }
  return found;
}

const offLine = (p: Point, { p: q, d }: LineFace): number => Math.abs(cross(d, sub(p, q)));

/// The part of an edge that lies on a stretch, as lengths from its start.
function partOn(p: Point, u: Point, length: number, { a, b }: Stretch): [number, number] | null {
  if (Math.abs(cross(u, sub(a, p))) > ON || Math.abs(cross(u, sub(b, p))) > ON) return null;
  const [s, t] = [dot(sub(a, p), u), dot(sub(b, p), u)];
  const [from, to] = [Math.max(0, Math.min(s, t)), Math.min(length, Math.max(s, t))];
  return to - from > LEAST ? [from, to] : null;
}

const edgesOf = (ring: Polygon) =>
  ring.flatMap((p, i) => {
    const q = ring[(i + 1) % ring.length];
    const u = unit(sub(q, p));
    return u ? [{ p, q, u, length: distance(p, q) }] : [];
  });

const liesOn = (ring: Polygon, stretch: Stretch): boolean => edgesOf(ring).some(({ p, u, length }) => partOn(p, u, length, stretch) !== null);

const same = (v: Stretch, w: Stretch): boolean =>
  (distance(v.a, w.a) < LEAST && distance(v.b, w.b) < LEAST) || (distance(v.a, w.b) < LEAST && distance(v.b, w.a) < LEAST);

/// A piece of an edge with the line that it lies on afterwards.
interface Piece {
  from: Point;
  to: Point;
  line: LineFace;
  goes: boolean;
}

/// A ring after its walls moved. Open stretches that went along are added to `open`.
function ringAfter(ring: Polygon, moved: readonly Stretch[], still: readonly Stretch[], open: Stretch[]): Point[] {
  const pieces = edgesOf(ring).flatMap(({ p, q, u, length }): Piece[] => {
    const parts = [...moved, ...still]
      .flatMap((stretch) => {
        const part = partOn(p, u, length, stretch);
        return part ? [{ from: part[0], to: part[1], line: stretch.to }] : [];
      })
      .sort((v, w) => v.from - w.from);
    const own: LineFace = { p, d: u };
    const at = (s: number): Point => (s <= 0 ? p : s >= length ? q : [p[0] + u[0] * s, p[1] + u[1] * s]);
    if (!parts.some(({ line }) => line)) return [{ from: p, to: q, line: own, goes: false }];
    // neighbours that go the same way are one piece; what is open between two goes with the one that stays
    const runs: typeof parts = [];
    for (const part of parts) {
      const last = runs.at(-1);
      if (last && sameLine(last.line, part.line)) last.to = Math.max(last.to, part.to);
      else if (last && part.to <= last.to) continue;
      else runs.push({ ...part, from: Math.max(part.from, last?.to ?? 0) });
    }
    const cuts = runs.slice(1).map((run, i) => (runs[i].line ? runs[i].to : run.from));
    return runs.map(({ line }, i) => {
      const [from, to] = [i ? cuts[i - 1] : 0, i < cuts.length ? cuts[i] : length];
      if (line) for (const [a, b] of gaps(from, to, parts)) open.push({ a: at(a), b: at(b), to: line });
      return { from: at(from), to: at(to), line: line ?? own, goes: line !== null };
    });
  });
  const corners = pieces.flatMap((piece, i): Point[] => {
    const before = pieces.at(i - 1)!;
    if (!piece.goes && !before.goes) return [piece.from];
    if (Math.abs(cross(before.line.d, piece.line.d)) > 0.02) {
      const corner = meetLines(before.line.p, before.line.d, piece.line.p, piece.line.d);
      if (corner) return [corner];
    }
    return [footOn(piece.from, before.line), footOn(piece.from, piece.line)];
  });
  return clean(corners);
}

const sameLine = (f: LineFace | null, g: LineFace | null): boolean => f === g || (!!f && !!g && Math.abs(cross(f.d, g.d)) < 1e-6 && offLine(f.p, g) < 0.01);

const footOn = (p: Point, { p: q, d }: LineFace): Point => {
  const s = dot(sub(p, q), d);
  return [q[0] + d[0] * s, q[1] + d[1] * s];
};

/// What of a stretch is not covered by sorted parts.
function gaps(from: number, to: number, parts: readonly { from: number; to: number }[]): [number, number][] {
  const found: [number, number][] = [];
  let at = from;
  for (const part of parts) {
    if (part.from - at > LEAST && at < to) found.push([at, Math.min(part.from, to)]);
    at = Math.max(at, part.to);
  }
  if (to - at > LEAST) found.push([at, to]);
  return found;
}

/// Whether a room lies on both sides of a wall.
function standsWithin({ poly, holes }: RoomRings, wall: Wall, outline: Outline): boolean {
  if (wall.bulge) return false;
  const edges = [poly, ...holes].flatMap(edgesOf);
  return (['left', 'right'] as const).every((face) => {
    const [a, b] = faceFromOutline(wall, outline, face);
    const covered = edges.reduce((sum, { p, u, length }) => {
      const part = partOn(p, u, length, { a, b, to: null });
      return part ? sum + part[1] - part[0] : sum;
    }, 0);
    return covered > 0.9 * distance(a, b);
  });
}
