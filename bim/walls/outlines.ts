/// The plan outlines of walls, joined: mitred at corners, cut at the face of the wall that an end stops on,
/// interrupted where another wall runs through. Neighbouring outlines meet without gap or overlap, whatever
/// their angles and thicknesses, and do not depend on the order of the walls.
///
/// Each end gets a cap, the line that closes the wall there, worked out from the faces of the walls that meet.
/// Where caps would run into each other (short walls, sharp angles) the corner is made roughly instead: walls
/// end square, one of them fills the outer corner, and what overlaps goes to the wall that runs through.

import type { PathPoint } from '../../base/arcs';
import { BoxGrid } from '../../base/box-grid';
import { overlay, subtractPolygons, type Region } from '../../base/overlay';
import {
  along, angleOf, anticlockwise, boxOf, cross, direction, distance, lengthOf, dot, inPolygon, meetLines, mix, mul, perimeterOf, polygonArea, segmentDistance, sub, TAU, unit,
  wholeTurn, type Point,
} from '../../base/plane';
import { clean, faceOf, meetFaces, prepare, type Face, type Prepared } from './faces';
import {
  bodyGrid, endPoint, findMeetings, firstOf, onBody, outward, TOUCHING, wallOfEnd, type EndId, type Meetings, type MeetingWall,
} from './meetings';
import { NearbyAnswers } from './nearby';
import { facesAt } from './taper';
import type { Wall, WallJoin, WallPlan } from './wall';

export interface OutlineWall extends WallPlan {
  key: string;
  off?: { a?: boolean; b?: boolean } | null; // the wall's `joinOff`
  lining?: string; // the room that it lines
  fixed?: boolean; // its outline stays a plain one, and the others give way
  stands?: Point[][]; // to what it really takes up, where that is less
  low?: number; // from here up to `high` it stands in the way of a fixed one, and the other way round
  high?: number;
  /// The person's choices at corners and crossings; `other` and `through` are keys.
  joins?: readonly Pick<WallJoin, 'other' | 'pos' | 'otherPos' | 'kind' | 'style' | 'through'>[];
}

/// A closed polygon that runs anticlockwise.
export interface Outline extends Array<Point> {
  bulged?: PathPoint[]; // curved walls: the same outline with its curved faces as arcs
  pieces?: Point[][]; // walls that another one interrupts; the outline itself links them by lines without width
}

type Working = OutlineWall & Prepared & MeetingWall;

/// A mitre's tip may lie this many half thicknesses from the corner's middle: at ordinary angles, where it
/// would otherwise run along one of the walls, and at sharp ones, where it is cut off.
const BLUNT = 1.7;
const SHARP = 5.3;
/// Below this angle walls of different thickness are not mitred.
const STEEP = 0.7; // radians, 40 degrees
/// Walls that bend less than this go on straight.
const BEND = 0.0087; // radians, half a degree
/// Overlaps that are narrower do not count.
const HAIR = 0.05; // mm
/// What a fixed wall leaves of its strip is worth filling from here on.
const ROOM = 1000; // mm²
/// Corners this close together are one where an outline is cut.
const FINE = 0.01; // mm

/// Lists that differ from an earlier one in a few walls cost what differs.
export const wallOutlines = (list: readonly OutlineWall[]): Map<string, Outline> => remembered.of(list);

/// Outlines worked out anew from all walls.
export function freshOutlines(list: readonly OutlineWall[]): Map<string, Outline> {
  const twins = stackTwins(list);
  const walls = prepare(list.filter(({ key }) => !twins.has(key)));
  const outlines = new Outlines(walls).make();
  const found = new Map(walls.map(({ key }, i) => [key, outlines[i]]));
  return new Map(list.flatMap(({ key }): [string, Outline][] => {
    const outline = found.get(twins.get(key) ?? key);
    return outline ? [[key, outline]] : [];
  }));
}

const remembered = new NearbyAnswers<OutlineWall, Outline>(
  freshOutlines,
  (one, other) => one.length === other.length && one.every(([x, y], i) => Math.abs(x - other[i][0]) < 1e-6 && Math.abs(y - other[i][1]) < 1e-6),
);

/// The joined outlines of wall records by GlobalId, with the styles of their corners.
export const outlinesOf = (walls: readonly Wall[]): Map<string, Outline> => wallOutlines(walls.map(plainly));

/// The same as the bodies have them. Walls of other programs keep theirs, so the own ones give way.
export function bodyOutlines(walls: readonly Wall[], standing: (wall: Wall) => Point[][] | undefined = () => undefined): Map<string, Outline> {
  if (!walls.some(({ foreign }) => foreign)) return outlinesOf(walls);
  return wallOutlines(walls.map((wall) => {
    const stands = wall.foreign ? standing(wall) : undefined;
    let known = solid.get(wall);
    if (!known || known.stands !== stands) {
      const { baseOffset, height, foreign } = wall;
      solid.set(wall, (known = { ...plainly(wall), low: baseOffset, high: baseOffset + height, ...(foreign && { fixed: true, stands }) }));
    }
    return known;
  }));
}
const solid = new WeakMap<Wall, OutlineWall>();

/// Walls in which nothing changed are the same objects, which makes them quick to compare.
function plainly(wall: Wall): OutlineWall {
  let known = plain.get(wall);
  if (!known) {
    const { guid, a, b, bulge, t, ts, te, fix, joinOff, joins, lining } = wall;
    plain.set(wall, (known = { key: guid, a, b, bulge, t, ts, te, fix, off: joinOff, joins, lining }));
  }
  return known;
}
const plain = new WeakMap<Wall, OutlineWall>();

/// Walls stacked on an earlier one of the same plan line, by key, with that one's key.
export function stackTwins<W extends WallPlan & { key?: string }>(
  walls: readonly W[],
  tolerance = 1,
  keyOf: (wall: W) => string = (wall) => wall.key ?? '',
): Map<string, string> {
  const first = new Map<string, string>();
  const twins = new Map<string, string>();
  for (const wall of walls) {
    const lengths = [...wall.a, ...wall.b, wall.t, wall.ts ?? 0, wall.te ?? 0].map((value) => Math.round(value / tolerance) || 0);
    const line = [...lengths, Math.round((wall.bulge ?? 0) * 1e6) || 0, wall.fix ?? ''].join();
    const twin = first.get(line);
    if (twin === undefined) first.set(line, keyOf(wall));
    else twins.set(keyOf(wall), twin);
  }
  return twins;
}

/// What a corner gives one of its walls: the points from the corner's middle out to the wall's face.
type Arm = Point[];

class Outlines {
  private readonly meetings: Meetings;
  private readonly cornerOf = new Map<EndId, EndId[]>();
  private readonly caps: Point[][] = []; // by end, from the right face to the left one, seen outwards
  private readonly rough = new Set<EndId[] | EndId>(); // corners and single ends that are made roughly

  constructor(private readonly walls: readonly Working[]) {
    this.meetings = findMeetings(walls, bodyGrid(walls));
    for (const corner of this.meetings.corners) for (const end of corner) this.cornerOf.set(end, corner);
  }

  make(): Outline[] {
    const { walls } = this;
    for (let end = 0; end < walls.length * 2; end++) if (!this.cornerOf.has(end)) this.caps[end] = this.capOf(end);
    for (const corner of this.meetings.corners) this.capCorner(corner);

    // roughening one corner may spoil the walls at its other ends in turn
    const polygons: Outline[] = [];
    let open = new Set(walls.keys());
    while (open.size) {
      const touched = new Set<number>();
      for (const i of open) {
        const polygon = this.polygonOf(i);
        if (polygon) polygons[i] = polygon;
        else if (!this.roughen(i, touched)) polygons[i] = this.plain(i);
      }
      open = touched;
    }
    return this.apart(polygons);
  }

  /// Makes both ends of a wall roughly and notes the walls whose caps changed. False when they were already.
  private roughen(i: number, touched: Set<number>): boolean {
    let changed = false;
    for (const end of [2 * i, 2 * i + 1]) {
      const corner = this.cornerOf.get(end) ?? end;
      if (this.rough.has(corner)) continue;
      this.rough.add(corner);
      changed = true;
      if (typeof corner === 'number') this.caps[end] = this.square(end);
      else this.capCorner(corner);
      for (const other of typeof corner === 'number' ? [end] : corner) touched.add(wallOfEnd(other));
    }
    return changed;
  }

  // Ends

  /// The face on the right (-1) or left (1) of a wall seen outwards from one of its ends.
  private face(end: EndId, side: 1 | -1): Face {
    return faceOf(this.walls[wallOfEnd(end)], end & 1 ? (-side as 1 | -1) : side);
  }

  private square(end: EndId): Point[] {
    const wall = this.walls[wallOfEnd(end)];
    const s = end & 1 ? wall.L : 0;
    const { yl, yr } = facesAt(wall, s, wall.L);
    return end & 1 ? [wall.g.at(s, yl), wall.g.at(s, yr)] : [wall.g.at(s, yr), wall.g.at(s, yl)];
  }

  /// An end without a corner: it stops on another wall, or stands free.
  private capOf(end: EndId): Point[] {
    const host = this.meetings.tees.get(end);
    const cap = host === undefined || this.passes(wallOfEnd(end), host) ? null : this.capOn(end, host);
    return cap && !this.leavesRoom(end, this.walls[host!].stands, cap) ? cap : this.square(end);
  }

  /// Whether a fixed wall leaves an end room within its strip, as at a corner that was mitred. What both would cover is
  /// cut out later.
  private leavesRoom(end: EndId, stands: Point[][] | undefined, [right, left]: Point[]): boolean {
    if (!stands || this.walls[wallOfEnd(end)].fixed) return false;
    const [far, near] = this.square(end);
    return subtractPolygons(anticlockwise([right, left, near, far]), stands, FINE).some(({ poly }) => polygonArea(poly) > ROOM);
  }

  /// The cap on the near face of a wall, or of two walls in line: the host up to its end `to` and the wall there.
  private capOn(end: EndId, host: number, to?: { end: EndId; length: number }): Point[] | null {
    const { walls } = this;
    const wall = walls[host];
    const p = endPoint(walls, end);
    const side = cross(wall.g.tan(wall.g.param(p).s), outward(walls, end)) > 0 ? 1 : -1;
    // a curved face is cut out later; until then the wall reaches to the other one's axis
    const near: Face = wall.g.arc ? { c: wall.g.arc.C, r: wall.g.arc.R } : faceOf(wall, side);
    const cap = ([-1, 1] as const).map((each) => meetFaces(this.face(end, each), near, p));
    // the face must be there where the cap lies: beside the wall's end there is nothing to stop on
    const own = walls[wallOfEnd(end)].h + 1;
    const [from, until] = [to && !(to.end & 1) ? -to.length : 0, wall.L + (to && to.end & 1 ? to.length : 0)];
    const rests = (point: Point | null) => {
      const s = point && wall.g.param(point).s;
      return s !== null && s > from - own && s < until + own;
    };
    return cap.every(rests) ? (cap as Point[]) : null;
  }

  // Corners

  private capCorner(ends: EndId[]): void {
    const { walls } = this;
    const host = ends.map((end) => this.meetings.tees.get(end)).find((each) => each !== undefined);
    if (host !== undefined) {
      for (const end of ends) this.caps[end] = this.capOf(end);
      return;
    }
    const order = ends.map((end) => ({ end, at: wholeTurn(angleOf(outward(walls, end))) })).sort((p, q) => p.at - q.at);
    const sorted = order.map(({ end }) => end);
    const hub = this.middleOf(ends);
    const gapAfter = (i: number) => wholeTurn(order[(i + 1) % order.length].at - order[i].at) || TAU;
    const star = this.rough.has(ends) ? null : this.star(sorted, hub, gapAfter);
    const caps = star ?? (this.rough.add(ends), this.roughCorner(sorted, gapAfter));
    sorted.forEach((end, i) => (this.caps[end] = caps[i]));
  }

  /// The middle of a corner: where the axes of two walls meet, which need not be where they were drawn to.
  private middleOf(ends: EndId[]): Point {
    const [p, q] = ends.map((end) => endPoint(this.walls, end));
    if (ends.length === 2 && distance(p, q) > TOUCHING) {
      const [d, e] = ends.map((end) => outward(this.walls, end));
      const meeting = Math.abs(cross(d, e)) > 0.1 ? meetLines(p, d, q, e) : null;
      if (meeting) return meeting;
    }
    return mul(ends.reduce<Point>((sum, end) => along(sum, endPoint(this.walls, end), 1), [0, 0]), 1 / ends.length);
  }

  /// The walls round a corner share the lines from its middle to where their faces meet.
  private star(ends: EndId[], hub: Point, gapAfter: (i: number) => number): Point[][] | null {
    const through = ends.length > 2 ? this.throughPair(ends) : null;
    if (through) {
      const to = { end: through[0], length: this.walls[wallOfEnd(through[1])].L };
      const caps = ends.map((end) => (through.includes(end) ? this.square(end) : this.capOn(end, wallOfEnd(through[0]), to)));
      return caps.every((cap) => cap !== null) ? caps : null;
    }
    const meets = ends.map((end, i) => this.meet(end, ends[(i + 1) % ends.length], hub, gapAfter(i)));
    if (meets.some((each) => each === null)) return null;
    const sides = meets as { left: Arm; right: Arm; stepped: boolean }[];
    if (ends.length === 2) this.butt(ends, sides, gapAfter(0) < Math.PI ? 0 : 1);
    // the middle of two walls in line adds nothing to the line across them
    const [p, q] = sides.map(({ left }) => sub(left[0], hub));
    const viaHub = ends.length > 2 || (sides.some(({ stepped }) => stepped) && Math.abs(cross(p, q)) > 1e-6 * lengthOf(p) * lengthOf(q));
    return ends.map((_, i) => [...sides[(i + ends.length - 1) % ends.length].right.toReversed(), ...(viaHub ? [hub] : []), ...sides[i].left]);
  }

  /// Where the left face of one wall meets the right face of the next, with the angle between them.
  private meet(end: EndId, next: EndId, hub: Point, gap: number): { left: Arm; right: Arm; stepped: boolean } | null {
    const { walls } = this;
    const [f, g] = [this.face(end, 1), this.face(next, -1)];
    const h = Math.max(walls[wallOfEnd(end)].h, walls[wallOfEnd(next)].h);
    const middle = direction(angleOf(outward(walls, end)) + gap / 2);
    const corner = Math.abs(gap - Math.PI) < BEND ? null : meetFaces(f, g, along(hub, middle, Math.min(h / Math.abs(Math.sin(gap / 2)), SHARP * h)));
    const reach = corner ? distance(corner, hub) : Infinity;
    if (gap < Math.PI / 2) {
      // at a sharp corner a mitre would take a piece off the thicker wall that the thinner one does not cover
      const thin = Math.min(walls[wallOfEnd(end)].h, walls[wallOfEnd(next)].h);
      const whole = gap > STEEP || h * Math.cos(gap) <= thin;
      return corner && whole ? { left: [corner], right: [corner], stepped: false } : null;
    }
    if (gap <= 1.5 * Math.PI) {
      if (corner && reach <= BLUNT * h) return { left: [corner], right: [corner], stepped: false };
      // nearly in line: both end on the line between them, which leaves a step when one is thicker
      const ray: Face = { p: hub, d: middle };
      const [p, q] = [meetFaces(f, ray, along(hub, middle, h)), meetFaces(g, ray, along(hub, middle, h))];
      return p && q && { left: [p], right: [q], stepped: true };
    }
    if (corner && reach <= SHARP * h) return { left: [corner], right: [corner], stepped: false };
    // a needle is cut off square to its direction
    const tip = corner ? (unit(sub(corner, hub)) ?? middle) : middle;
    const m = along(hub, tip, BLUNT * h);
    const line: Face = { p: m, d: [-tip[1], tip[0]] };
    const [p, q] = [meetFaces(f, line, m), meetFaces(g, line, m)];
    return p && q && { left: [m, p], right: [m, q], stepped: false };
  }

  /// At a corner of two walls the person may let one run through: it then reaches to the other's outer face.
  private butt(ends: EndId[], sides: { left: Arm; right: Arm; stepped: boolean }[], inner: 0 | 1): void {
    const { walls } = this;
    const [one, other] = ends.map((end) => walls[wallOfEnd(end)]);
    const place = (end: EndId) => (end & 1 ? 'end' : 'start');
    const join = one.joins?.find((each) => each.other === other.key && each.pos === place(ends[0]) && each.otherPos === place(ends[1]));
    if (join?.style !== 'butt' || sides.some(({ stepped, left }) => stepped || left.length !== 1)) return;
    const i = join.through === other.key ? 1 : 0; // the one that runs through
    const [through, stops] = [ends[i], ends[1 - i]];
    // the inner corner lies to the left of the end whose gap it closes
    const side = i === inner ? 1 : -1;
    const [from, to] = [sides[inner].left[0], sides[1 - inner].left[0]];
    const point = meetFaces(this.face(through, side), this.face(stops, side), to);
    const reach = BLUNT * 2 * Math.max(one.h, other.h);
    if (!point || distance(point, from) > reach || distance(point, to) > reach) return;
    // seen from the corner's inner side both reach the point, where the wall that stops has its outer corner
    const arm = i === inner ? 'left' : 'right';
    sides[inner][arm] = [point];
    sides[1 - inner][arm] = [point];
  }

  /// Two walls in line with the same faces, at a corner of three or more: they run through and the others stop
  /// on them. Of several such pairs the thickest, then the one that lies flatter in plan.
  private throughPair(ends: EndId[]): [EndId, EndId] | null {
    const { walls } = this;
    let [best, rank] = [null as [EndId, EndId] | null, -Infinity];
    ends.forEach((end, i) => {
      const wall = walls[wallOfEnd(end)];
      const d = outward(walls, end);
      for (const other of ends.slice(i + 1)) {
        const [p, q] = [this.square(end), this.square(other)];
        if (wall.g.arc || walls[wallOfEnd(other)].g.arc || dot(d, outward(walls, other)) > -0.99999) continue;
        if (distance(p[0], q[1]) > HAIR || distance(p[1], q[0]) > HAIR) continue;
        const score = 100 * Math.round(distance(p[0], p[1]) * 10) + 10 * Math.abs(d[0]) + Math.sign(Math.round(d[0] * d[1] * 1e3));
        if (score > rank) [best, rank] = [[end, other], score];
      }
    });
    return best;
  }

  private roughCorner(ends: EndId[], gapAfter: (i: number) => number): Point[][] {
    const { walls } = this;
    const caps = ends.map((end) => this.square(end));
    ends.forEach((end, i) => {
      const gap = gapAfter(i);
      if (gap <= Math.PI + BEND || gap > TAU - BEND) return;
      // the outer corner belongs to the wall before it
      const next = ends[(i + 1) % ends.length];
      const [p, far, near] = [endPoint(walls, end), caps[(i + 1) % ends.length][0], caps[i][1]];
      const tip = meetFaces(this.face(end, 1), this.face(next, -1), p);
      const h = Math.max(walls[wallOfEnd(end)].h, walls[wallOfEnd(next)].h);
      caps[i] = [caps[i][0], p, far, ...(tip && distance(tip, p) < BLUNT * h ? [tip] : []), near];
    });
    return caps;
  }

  // Outlines

  /// The polygon between a wall's caps, or null when they run into each other.
  private polygonOf(i: number): Outline | null {
    const wall = this.walls[i];
    const [start, end] = [this.caps[2 * i], this.caps[2 * i + 1]];
    const station = (p: Point) => wall.g.param(p).s;
    const right = [station(start[0]), station(end[end.length - 1])];
    const left = [station(start[start.length - 1]), station(end[0])];
    if (right[1] - right[0] < 1e-3 || left[1] - left[0] < 1e-3) return null;
    const { arc } = wall.g;
    const closing = [...end.toReversed()];
    const opening = [...start.toReversed()];
    if (!arc) {
      const polygon = clean([start[0], ...closing, ...opening.slice(0, -1)]);
      return simpleCCW(polygon, HAIR) ? polygon : null;
    }
    // both faces are cut at the same stations, whatever the caps
    const pieces = Math.ceil(Math.abs(arc.theta) / (2 * Math.acos(1 - Math.min(0.5, SAG / (arc.R + wall.h)))));
    const stations = Array.from({ length: pieces - 1 }, (_, k) => ((k + 1) * wall.L) / pieces);
    const between = ([from, to]: number[], off: number) =>
      stations.filter((s) => s > from + 1 && s < to - 1).map((s) => wall.g.at(s, off));
    const polygon: Outline = withoutDoubles([
      start[0], ...between(right, -wall.t / 2), ...closing, ...between(left, wall.t / 2).toReversed(), ...opening.slice(0, -1),
    ]);
    if (!(polygonArea(polygon) > 1e-6)) return null;
    const bulge = ([from, to]: number[]) => Math.tan((arc.sg * (to - from)) / arc.R / 4);
    polygon.bulged = [
      [...start[0], bulge(right)] as PathPoint,
      ...closing.slice(0, -1),
      [...end[0], -bulge(left)] as PathPoint,
      ...opening.slice(0, -1),
    ];
    return polygon;
  }

  private plain(i: number): Outline {
    const [start, end] = [this.square(2 * i), this.square(2 * i + 1)];
    this.caps[2 * i] = start;
    this.caps[2 * i + 1] = end;
    return this.polygonOf(i) ?? [start[0], end[1], end[0], start[1]];
  }

  /// Gives what outlines share to one of them. Most outlines have nothing to share.
  private apart(polygons: Outline[]): Outline[] {
    const boxes = new Float64Array(polygons.length * 4);
    polygons.forEach((polygon, i) => {
      const { x0, y0, x1, y1 } = boxOf(polygon);
      boxes.set([x0 + HAIR, y0 + HAIR, x1 - HAIR, y1 - HAIR], i * 4);
    });
    const grid = new BoxGrid(boxes);
    const cutters = new Map<number, Set<number>>(); // the walls that each one loses to
    polygons.forEach((polygon, i) => {
      grid.near(boxes[i * 4], boxes[i * 4 + 1], boxes[i * 4 + 2], boxes[i * 4 + 3], (j) => {
        if (j <= i || this.passes(i, j) || !overlaps(polygon, polygons[j])) return;
        const [cut, by] = this.runsThrough(i, j) ? [j, i] : [i, j];
        const list = cutters.get(cut);
        if (list) list.add(by);
        else cutters.set(cut, new Set([by]));
      });
    });
    const pieces = polygons.map((polygon, i) => {
      const others = cutters.get(i);
      return others ? wide(subtractPolygons(polygon, [...others].flatMap((j) => this.walls[j].stands ?? [polygons[j]]), FINE)) : [polygon];
    });
    this.handBack(polygons, pieces, cutters);
    return polygons.map((polygon, i) => (cutters.has(i) ? this.joined(i, polygon, pieces[i]) : polygon));
  }

  /// Several walls may each lose to the next, so that nobody keeps what all of them share: the first one does.
  private handBack(polygons: Outline[], pieces: Point[][][], cutters: Map<number, Set<number>>): void {
    const winners = [...cutters.keys()].filter((i) => [...cutters.get(i)!].some((j) => cutters.has(j)));
    winners.sort((i, j) => (firstOf(this.walls, i, j) === i ? -1 : 1));
    for (const i of winners) {
      const near = new Set([i, ...cutters.get(i)!]);
      for (const [j, others] of cutters) if (others.has(i) || [...near].some((k) => others.has(k))) near.add(j);
      const rest = wide(subtractPolygons(polygons[i], [...near].flatMap((j) => pieces[j]), FINE));
      if (!rest.length) continue;
      const whole = overlay({ layers: [[...pieces[i], ...rest]], snap: FINE }, (covered) => (covered ? 1 : 0));
      pieces[i] = wide(whole.filter(({ kind }) => kind === 1));
    }
  }

  /// The outline of a wall from what it keeps. A wall that lies wholly in others still has its own.
  private joined(i: number, polygon: Outline, pieces: Point[][]): Outline {
    if (pieces.length < 2) return pieces[0] ?? polygon;
    const { g } = this.walls[i];
    const first = (piece: Point[]) => Math.min(...piece.map((p) => g.param(p).s));
    const order = pieces.toSorted((p, q) => first(p) - first(q));
    const outline: Outline = order.slice(1).reduce(link, order[0]);
    outline.pieces = order;
    return outline;
  }

  /// Whether a wall stands wholly above or below a fixed one, as the side of a dormer on a knee wall.
  private passes(i: number, j: number): boolean {
    const [v, w] = [this.walls[i], this.walls[j]];
    if (!v.fixed === !w.fixed || v.low === undefined || w.low === undefined) return false;
    return v.low > w.high! - 1 || w.low > v.high! - 1;
  }

  /// Whether the first of two overlapping walls keeps what they share.
  private runsThrough(i: number, j: number): boolean {
    const { walls } = this;
    if (!walls[i].fixed !== !walls[j].fixed) return !!walls[i].fixed;
    const stops = (on: number, wall: number) =>
      [2 * wall, 2 * wall + 1].some((end) => !this.cornerOf.get(end)?.some((other) => wallOfEnd(other) === on) && onBody(walls[on], endPoint(walls, end)));
    const [mine, theirs] = [stops(i, j), stops(j, i)];
    if (mine !== theirs) return mine;
    const chosen = walls[i].joins?.find((join) => join.other === walls[j].key && join.kind === 'X')?.through;
    return chosen ? chosen === walls[i].key : firstOf(walls, i, j) === i;
  }
}

/// How far a curved face may stand off the polygon that is drawn for it.
const SAG = 0.25; // mm

/// Regions as polygons, without those that are hardly wider than a hair.
function wide(regions: readonly Region[]): Point[][] {
  return regions.map(({ poly, holes }) => holes.reduce(link, poly)).filter((piece) => polygonArea(piece) > HAIR * perimeterOf(piece));
}

function withoutDoubles(polygon: readonly Point[]): Point[] {
  return polygon.filter((p, i) => distance(p, polygon[(i + 1) % polygon.length]) > 1e-6);
}

/// One polygon from two, by a line without width between their nearest corners.
function link(to: Point[], piece: Point[]): Point[] {
  let [i, j, nearest] = [0, 0, Infinity];
  to.forEach((p, k) =>
    piece.forEach((q, l) => {
      const apart = distance(p, q);
      if (apart < nearest) [i, j, nearest] = [k, l, apart];
    }),
  );
  return [...to.slice(0, i + 1), ...piece.slice(j), ...piece.slice(0, j + 1), ...to.slice(i)];
}

/// Whether two polygons share more than a hair along their edges.
function overlaps(one: readonly Point[], other: readonly Point[]): boolean {
  const inside = (p: Point, polygon: readonly Point[]) =>
    inPolygon(polygon, p) && polygon.every((q, i) => segmentDistance(p, q, polygon[(i + 1) % polygon.length]) > HAIR);
  const reaches = (from: readonly Point[], into: readonly Point[]) =>
    from.some((p, i) => inside(p, into) || inside(mix(p, from[(i + 1) % from.length], 0.5), into));
  if (reaches(one, other) || reaches(other, one)) return true;
  return one.some((a, i) => {
    const b = one[(i + 1) % one.length];
    return other.some((c, j) => crossDeeply(a, b, c, other[(j + 1) % other.length]));
  });
}

/// Whether two segments cross with their ends farther than a tolerance from each other's line.
function crossDeeply(a: Point, b: Point, c: Point, d: Point, tolerance = HAIR): boolean {
  const off = (p: Point, q: Point, r: Point) => cross(sub(q, p), sub(r, p)) / (distance(p, q) || 1);
  const apart = (s: number, t: number) => (s > tolerance && t < -tolerance) || (s < -tolerance && t > tolerance);
  return apart(off(a, b, c), off(a, b, d)) && apart(off(c, d, a), off(c, d, b));
}

/// Whether a polygon runs anticlockwise and no two of its edges cross, or cross by more than a tolerance.
export function simpleCCW(polygon: readonly Point[], tolerance = 0): boolean {
  if (polygon.length < 3 || polygonArea(polygon) <= 1e-6) return false;
  for (let i = 0; i < polygon.length; i++) {
    const [a, b] = [polygon[i], polygon[(i + 1) % polygon.length]];
    for (let j = i + 2; j < polygon.length; j++) {
      if (i === 0 && j === polygon.length - 1) continue;
      if (crossDeeply(a, b, polygon[j], polygon[(j + 1) % polygon.length], tolerance)) return false;
    }
  }
  return true;
}
