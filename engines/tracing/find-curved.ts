/// Finds curved walls: two faces on circles round one centre. What breaks both of them is told by what stands in the
/// gap, as with straight walls. Where they end or run past, straight walls are led to their middle line.

import type { Arc } from './arcs';
import type { FoundWall } from './find-walls';
import { distance, dot, left, sub, type Point } from './plane';
import type { FoundOpening } from './runs';

/// A straight wall by its middle line; `lead` brings one of its ends elsewhere on that line.
export interface Straight {
  u: Point;
  ends: readonly [Point, Point];
  t: number;
  lead(end: 0 | 1, to: Point): void;
}

export interface CurvedOptions {
  segs: readonly number[];
  swings: readonly Arc[];
  hung: Set<Arc>; // swings that have their door
  tol: number;
  least: number;
  most: number;
}

export interface CurvedWall {
  c: Point;
  r: number; // of its middle line
  t: number;
  from: number; // radians, counter-clockwise
  sweep: number;
  openings: FoundOpening[];
  unclear: number;
}

type Span = [from: number, to: number]; // radians; the second is the larger one

interface Circle {
  c: Point;
  r: number;
  spans: Span[];
}

const TAU = 2 * Math.PI;
const LEAST_RADIUS = 900; // mm of its inner face; what is rounder is a thing
const LEAST_SWEEP = 0.08;
const MOST_SWEEP = 4.4; // of one wall
const SLIT = 50; // mm that no opening is as narrow as
const HINGE = 120;
const WIDEST = 6000;

const turn = (angle: number) => ((angle % TAU) + TAU) % TAU;
const angleAt = (c: Point, p: Point) => turn(Math.atan2(p[1] - c[1], p[0] - c[0]));
const at = (c: Point, r: number, angle: number): Point => [c[0] + r * Math.cos(angle), c[1] + r * Math.sin(angle)];
const length = ([from, to]: Span) => to - from;

export function findCurved(arcs: readonly Arc[], options: CurvedOptions): CurvedWall[] {
  const { hung, tol, least, most } = options;
  const circles = circlesOf(arcs.filter((arc) => !hung.has(arc) && arc.r >= LEAST_RADIUS), tol);
  const used = new Set<Circle>();
  const found: CurvedWall[] = [];
  for (const inner of circles) {
    if (used.has(inner)) continue;
    const faces = circles.filter((outer) => !used.has(outer) && outer.r - inner.r >= least && outer.r - inner.r <= most && oneCentre(inner, outer, tol));
    // lines between its faces are layers: the outermost that runs along all of it is the other face
    const drawn = (spans: readonly Span[]) => spans.reduce((sum, span) => sum + length(span), 0);
    const other = faces.findLast((outer) => drawn(common(inner.spans, outer.spans)) >= 0.6 * Math.max(drawn(inner.spans), drawn(outer.spans)));
    if (!other) continue;
    for (const circle of circles) if (circle.r >= inner.r && circle.r <= other.r && oneCentre(inner, circle, tol)) used.add(circle);
    const r = (inner.r + other.r) / 2;
    found.push(...wallsOn({ c: [0, 1].map((axis) => (inner.c[axis] + other.c[axis]) / 2) as Point, r, t: other.r - inner.r }, [inner, other], options));
  }
  return found.filter(({ r, sweep, t }) => sweep >= LEAST_SWEEP && sweep * r > t);
}

const oneCentre = (a: Circle, b: Circle, tol: number) => distance(a.c, b.c) <= 5 * tol + 0.005 * a.r;

/// Arcs on one circle are pieces of one face.
function circlesOf(arcs: readonly Arc[], tol: number): Circle[] {
  const circles: Circle[] = [];
  for (const { c, r, ends, sweep } of [...arcs].sort((a, b) => b.sweep - a.sweep)) {
    // a short arc says little of its centre, but it lies on the circle of a longer one
    const middle = arcMiddle(c, r, ends, sweep);
    const own = circles.find((circle) => [...ends, middle].every((p) => Math.abs(distance(p, circle.c) - circle.r) <= tol + 0.001 * circle.r)) ?? { c, r, spans: [] };
    if (!own.spans.length) circles.push(own);
    const [a, b] = ends.map((end) => angleAt(own.c, end));
    const forward = Math.abs(turn(b - a) - (sweep % TAU)) < 0.1 || sweep > TAU - 0.1;
    const from = forward ? a : b;
    own.spans.push([from, from + sweep]);
  }
  for (const circle of circles) circle.spans = merged(circle.spans, (2 * tol) / circle.r);
  return circles.sort((a, b) => a.r - b.r);
}

function arcMiddle(c: Point, r: number, [a, b]: Arc['ends'], sweep: number): Point {
  const [from, to] = [angleAt(c, a), angleAt(c, b)];
  return at(c, r, Math.abs(turn(to - from) - sweep) < 0.1 ? from + sweep / 2 : to + sweep / 2);
}

/// Spans that touch are one. They begin within a whole turn from 0, and may end beyond it.
function merged(spans: readonly Span[], gap: number): Span[] {
  const sorted = spans.map(([from, to]): Span => [turn(from), turn(from) + to - from]).sort((a, b) => a[0] - b[0]);
  const found: Span[] = [];
  for (const [from, to] of sorted) {
    const last = found.at(-1);
    if (last && from <= last[1] + gap) last[1] = Math.max(last[1], to);
    else found.push([from, to]);
  }
  // the last one may run into the first
  while (found.length > 1 && found.at(-1)![1] - TAU >= found[0][0] - gap) {
    const [first] = found.splice(0, 1);
    found.at(-1)![1] = Math.max(found.at(-1)![1], first[1] + TAU);
  }
  if (found.length === 1 && length(found[0]) >= TAU - gap) return [[found[0][0], found[0][0] + TAU]];
  return found;
}

const common = (a: readonly Span[], b: readonly Span[]): Span[] =>
  a.flatMap(([from, to]) => b.flatMap(([f, t]) => [-TAU, 0, TAU].flatMap((by): Span[] => {
    const [lo, hi] = [Math.max(from, f + by), Math.min(to, t + by)];
    return hi > lo ? [[lo, hi]] : [];
  })));

function wallsOn(ring: { c: Point; r: number; t: number }, faces: readonly [Circle, Circle], options: CurvedOptions): CurvedWall[] {
  const { c, r, t } = ring;
  const { tol } = options;
  const solid = merged(common(faces[0].spans, faces[1].spans), tol / r);
  const walls: CurvedWall[] = [];
  const closed = (last: Span, next: Span): FoundOpening | 'wall' | null => {
    const gap: Span = [last[1], next[0]];
    const width = length(gap) * r;
    if (width <= SLIT + 2 * tol) return 'wall';
    if (width > WIDEST) return null;
    const door = doorIn(ring, gap, options);
    if (door) return door;
    const pane = covered(ring, gap, options);
    if (pane) return { kind: 'window', offset: 0, width, leaves: 1, hinge: 'a', side: 'left' };
    // a wall that joins breaks one face only
    return faces.some(({ spans }) => common(spans, [gap]).reduce((sum, span) => sum + length(span), 0) > 0.9 * length(gap)) ? 'wall' : null;
  };
  const begin = ([from, to]: Span) => walls.push({ c, r, t, from, sweep: to - from, openings: [], unclear: 0 });
  const join = (wall: CurvedWall, found: FoundOpening | 'wall', span: Span) => {
    if (found !== 'wall') wall.openings.push({ ...found, offset: wall.sweep * r });
    wall.sweep = span[1] - wall.from;
  };
  solid.forEach((span, i) => {
    const wall = walls.at(-1);
    const found = wall && closed(solid[i - 1], span);
    if (wall && found) join(wall, found, span);
    else {
      if (wall && length([solid[i - 1][1], span[0]]) * r < 2500) wall.unclear++;
      begin(span);
    }
  });
  // round the whole turn
  const [first, last] = [walls[0], walls.at(-1)];
  if (!first || !last || solid.length < 2) return walls;
  const found = closed(solid.at(-1)!, [solid[0][0] + TAU, solid[0][1] + TAU]);
  if (!found) return walls;
  const start: Span = [first.from + TAU, first.from + TAU + (first === last ? 0 : first.sweep)];
  const before = last.sweep * r;
  const gap = (first.from + TAU - last.from - last.sweep) * r;
  if (found !== 'wall') last.openings.push({ ...found, offset: before });
  if (first !== last) {
    last.openings.push(...first.openings.map((opening) => ({ ...opening, offset: opening.offset + before + gap })));
    last.unclear += first.unclear;
    walls.shift();
  }
  last.sweep = start[1] - last.from;
  return walls;
}

/// The swing that hangs at one side of the gap and closes at the other.
function doorIn({ c, r, t }: { c: Point; r: number; t: number }, [from, to]: Span, { swings, hung, tol }: CurvedOptions): FoundOpening | null {
  const width = 2 * r * Math.sin((to - from) / 2);
  const reach = t / 2 + HINGE + tol;
  const found = swings.flatMap((arc) => {
    if (hung.has(arc)) return [];
    const hinge = [from, to].findIndex((angle) => distance(at(c, r, angle), arc.c) <= reach);
    const part = arc.r / width;
    if (hinge < 0 || part < 0.2 || part > 1.15) return [];
    const off = arc.ends.map((end) => distance(end, c) - r).sort((a, b) => Math.abs(a) - Math.abs(b))[1];
    return [{ arc, part, hinge: hinge ? ('b' as const) : ('a' as const), side: off < 0 ? ('left' as const) : ('right' as const) }];
  });
  const single = found.find(({ part }) => part > 0.62);
  const pair = ['a', 'b'].map((end) => found.find(({ hinge, part }) => hinge === end && part <= 0.62));
  const doors = single ? [single] : pair[0] && pair[1] ? [pair[0], pair[1]] : [];
  if (!doors.length) return null;
  for (const { arc } of doors) hung.add(arc);
  return { kind: 'door', offset: 0, width: (to - from) * r, leaves: doors.length, hinge: doors[0].hinge, side: doors[0].side };
}

/// Whether lines run along the gap between the faces.
function covered({ c, r, t }: { c: Point; r: number; t: number }, [from, to]: Span, { segs, tol }: CurvedOptions): boolean {
  const spans: Span[] = [];
  for (let i = 0; i < segs.length; i += 4) {
    const [a, b]: Point[] = [[segs[i], segs[i + 1]], [segs[i + 2], segs[i + 3]]];
    if (Math.abs(distance(a, c) - r) >= t / 2 - tol || Math.abs(distance(b, c) - r) >= t / 2 - tol) continue;
    const [s, e] = [angleAt(c, a), angleAt(c, b)];
    const span: Span = turn(e - s) < Math.PI ? [s, s + turn(e - s)] : [e, e + turn(s - e)];
    if (length(span) * r > 2 * tol) spans.push(span);
  }
  const panes = common(merged(spans, (2 * tol) / r), [[from, to]]);
  return panes.reduce((sum, span) => sum + length(span), 0) >= 0.6 * (to - from);
}

// Beside straight walls

/// Whether a point lies in the wall, or no further from its faces than that. Its ends reach into what they meet.
export function isWithin({ c, r, t, from, sweep }: CurvedWall, p: Point, slack: number, longer = t): boolean {
  const beyond = (slack + longer) / r;
  return Math.abs(distance(p, c) - r) <= t / 2 + slack && turn(angleAt(c, p) - from + beyond) <= sweep + 2 * beyond;
}

/// Leads straight walls and the curved one to each other, and gives those that meet.
export function meetCurved<T extends Straight>(wall: CurvedWall, straight: readonly T[], tol: number): T[] {
  const { c, r, t } = wall;
  const met: T[] = [];
  const long = (one: Straight) => distance(...one.ends);
  const led = { start: false, stop: false }; // by the longest wall there
  const within = (angle: number, reach: number) => turn(angle - wall.from + reach) <= wall.sweep + 2 * reach;
  for (const other of [...straight].sort((a, b) => long(b) - long(a))) {
    const [o, to] = other.ends; // before they are led
    const slack = t / 2 + other.t / 2 + SLIT + 3 * tol;
    // where its middle line crosses the curved one's
    const foot = dot(sub(c, o), other.u);
    const off = dot(sub(c, o), left(other.u));
    const half = r * r - off * off;
    if (half < 0) continue;
    for (const s of [foot - Math.sqrt(half), foot + Math.sqrt(half)]) {
      const p: Point = [o[0] + other.u[0] * s, o[1] + other.u[1] * s];
      const whole = dot(sub(to, o), other.u);
      if (s < -slack || s > whole + slack || !within(angleAt(c, p), (3 * slack) / r)) continue;
      met.push(other);
      // at a slant, ends lie further from where the middle lines cross
      const lean = Math.max(0.3, Math.abs(dot(sub(p, c), other.u)) / r);
      const end = s < slack ? 0 : s > whole - slack ? 1 : null;
      if (end !== null) other.lead(end, p);
      if (wall.sweep > TAU - 1e-6) continue;
      // and its own end, when it is the one that stops there
      const angle = angleAt(c, p);
      const start = turn(angle - wall.from + Math.PI) - Math.PI;
      const stop = turn(angle - wall.from - wall.sweep + Math.PI) - Math.PI;
      if (Math.abs(start) * r <= slack / lean) {
        if (led.start) continue;
        led.start = true;
        wall.from += start;
        wall.sweep -= start;
        for (const opening of wall.openings) opening.offset -= start * r;
      } else if (Math.abs(stop) * r <= slack / lean && !led.stop) {
        led.stop = true;
        wall.sweep += stop;
      }
    }
  }
  return met;
}

/// What goes most of the way round is several walls, cut where no opening is.
export function curvedWalls({ c, r, t, from, sweep, openings }: CurvedWall): FoundWall[] {
  const count = Math.ceil(sweep / MOST_SWEEP);
  const cuts = [0];
  for (let i = 1; i < count; i++) {
    const wanted = (i * sweep * r) / count;
    const inside = openings.find(({ offset, width }) => offset < wanted + SLIT && offset + width > wanted - SLIT);
    cuts.push(inside ? inside.offset - 2 * SLIT : wanted);
  }
  cuts.push(sweep * r);
  return cuts.slice(1).map((to, i): FoundWall => {
    const start = cuts[i];
    return {
      a: at(c, r, from + start / r),
      b: at(c, r, from + to / r),
      t,
      bulge: Math.tan((to - start) / r / 4),
      openings: openings.filter(({ offset }) => offset >= start && offset < to).map((opening) => ({ ...opening, offset: opening.offset - start })),
    };
  });
}
