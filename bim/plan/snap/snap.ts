/// Where the pointer means. Ends come before middles, those before crossings and lines; while a line is drawn
/// from a point, it is kept at plain angles and whole lengths, and ends where it meets what is there already.

import { BoxGrid } from '../../../base/box-grid';
import { arcMid } from '../../../base/arcs';
import { along, angleOf, cross, distance, dot, mix, nearestOn, sub, turned, unit, type Point } from '../../../base/plane';
import { onRay, segCross, segsOf, type SnapLine, type SnapSegment } from './segments';
import type { CaughtKind } from './snap-settings';

export type SnapKind = 'end' | 'mid' | 'on' | 'grid' | 'align' | 'track' | 'angle' | 'free';

export interface SnapResult {
  p: Point;
  kind: SnapKind;
  guides: number[][]; // segments of four numbers that show why
  wall?: SnapLine; // the line it lies on
  d: number; // from the pointer
  crossing?: boolean; // the end is where two lines cross
}

export interface SnapContext {
  index: SnapIndex; // what stands there for a while
  lines: SnapLine[]; // added for this once
  points: Point[];
  anchors: Point[]; // points already placed, with which others are aligned
}

export interface SnapOptions {
  tol: number; // mm
  from?: Point | null; // a line is drawn from here
  ortho?: boolean; // level or upright on the page
  round?: number; // mm, 0 for none
  align?: boolean;
  turn?: number; // of the view on the page, degrees
  kinds?: Partial<Record<CaughtKind, boolean>>; // what is caught; all of it when absent
  step?: number; // degrees at which a drawn line is kept, 0 for none
}

/// Lines that many questions are asked about: finding those near a point costs the same among ten and ten thousand.
export class SnapIndex {
  private readonly segments: SnapSegment[];
  private readonly made = new Map<number, SnapSegment>(); // of the drawn ones, those that were asked for
  private grid: BoxGrid | null = null;
  private places: Float64Array = new Float64Array(); // ends of the drawn segments

  /// `drawn` are flat segment lists, such as the cut of an element.
  constructor(lines: readonly SnapLine[] = [], private readonly drawn: readonly (readonly number[])[] = []) {
    this.segments = segsOf(lines);
  }

  /// Builds what questions need, so that the first one is as quick as all others.
  prepare(): void {
    if (this.grid) return;
    const own = this.segments.length;
    const count = this.drawn.reduce((sum, segs) => sum + (segs.length >> 2), 0);
    const boxes = new Float64Array((own + count) * 4);
    this.places = new Float64Array(count * 4);
    const put = (at: number, x0: number, y0: number, x1: number, y1: number) => {
      boxes[at] = x0 < x1 ? x0 : x1;
      boxes[at + 1] = y0 < y1 ? y0 : y1;
      boxes[at + 2] = x0 < x1 ? x1 : x0;
      boxes[at + 3] = y0 < y1 ? y1 : y0;
    };
    this.segments.forEach(({ a, b }, i) => put(i * 4, a[0], a[1], b[0], b[1]));
    let at = 0;
    for (const segs of this.drawn) {
      for (let i = 0; i + 3 < segs.length; i += 4, at += 4) {
        for (let k = 0; k < 4; k++) this.places[at + k] = segs[i + k];
        put(own * 4 + at, segs[i], segs[i + 1], segs[i + 2], segs[i + 3]);
      }
    }
    this.grid = new BoxGrid(boxes);
  }

  near([x, y]: Point, tol: number): SnapSegment[] {
    this.prepare();
    const found: SnapSegment[] = [];
    this.grid!.near(x - tol, y - tol, x + tol, y + tol, (i) => found.push(this.segment(i)));
    return found.filter(({ a, b }) => distance([x, y], mix(a, b, nearestOn([x, y], a, b))) <= tol);
  }

  private segment(i: number): SnapSegment {
    const drawn = i - this.segments.length;
    if (drawn < 0) return this.segments[i];
    let made = this.made.get(drawn);
    if (!made) {
      const [x0, y0, x1, y1] = this.places.subarray(drawn * 4, drawn * 4 + 4);
      const line: SnapLine = { a: [x0, y0], b: [x1, y1] };
      this.made.set(drawn, (made = { a: line.a, b: line.b, w: line }));
    }
    return made;
  }
}

export function snapWalls(walls: readonly SnapLine[], points: readonly Point[] = []): SnapContext {
  return { index: new SnapIndex(walls), lines: [], points: [...points], anchors: [] };
}


export function snapPoint(p: Point, ctx: SnapContext, options: SnapOptions): SnapResult {
  const { tol, from = null, ortho = false, round = 0, align = false, turn = 0, kinds = {}, step = 45 } = options;
  const near = segmentsNear(p, ctx, tol);
  const at = (q: Point, kind: SnapKind, more: Partial<SnapResult> = {}): SnapResult => ({ p: q, kind, guides: [], d: distance(p, q), ...more });
  const usable = (q: Point) => !from || distance(q, from) > 1;

  if (!ortho || !from) {
    const spot = nearest(p, tol, spots(near, ctx.points).filter(([q, kind]) => usable(q) && kinds[kind as CaughtKind] !== false));
    if (spot) return at(spot[0], spot[1], { wall: spot[2] });
    const corner = kinds.cross === false ? null : nearest(p, tol, crossings(near).filter(([q]) => usable(q)));
    if (corner) return at(corner[0], 'end', { crossing: true });
  }
  const direction = from && directionFrom(from, p, segmentsNear(from, ctx, 1), { tol, turn, step: ortho ? 90 : step, ortho });
  if (from && direction) {
    const foot = along(from, direction, dot(sub(p, from), direction));
    const ray = (q: Point) => [[...from, ...q]];
    const met = kinds.line === false ? null : nearest(foot, tol, near.flatMap(({ a, b, w }) => {
      const q = segCross(along(foot, direction, -tol * 2), along(foot, direction, tol * 2), a, b);
      return q && usable(q) ? [[q, 'on', w] as Spot] : [];
    }));
    if (met) return at(met[0], met[2]?.grid ? 'grid' : 'on', { wall: met[2], guides: ray(met[0]) });
    const level = align ? alignment(p, foot, ctx.anchors, { tol, turn, from, direction }) : null;
    if (level) return { ...level, guides: [...ray(level.p), ...level.guides], d: distance(p, level.p) };
    const length = dot(sub(foot, from), direction);
    const q = along(from, direction, rounded(length, round));
    return at(q, 'angle', { guides: ray(q) });
  }

  const line = kinds.line === false ? null : nearest(p, tol, near.flatMap(({ a, b, w }): Spot[] => {
    const foot = mix(a, b, nearestOn(p, a, b));
    return usable(foot) ? [[foot, w.grid ? 'grid' : 'on', w]] : [];
  }));
  if (line) return at(line[0], line[1], { wall: line[2] });
  const level = align ? alignment(p, p, ctx.anchors, { tol, turn }) : null;
  if (level) return level;
  if (!from || !round) return at(p, 'free');
  const length = distance(from, p);
  return at(length > 0 ? mix(from, p, rounded(length, round) / length) : p, 'free');
}

type Spot = [p: Point, kind: SnapKind, wall?: SnapLine];

function segmentsNear(p: Point, ctx: SnapContext, tol: number): SnapSegment[] {
  const extra = segsOf(ctx.lines).filter(({ a, b }) => distance(p, mix(a, b, nearestOn(p, a, b))) <= tol);
  return [...ctx.index.near(p, tol), ...extra];
}

/// The nearest spot within reach; of two kinds the better one wins unless it is clearly farther.
function nearest(p: Point, tol: number, list: readonly Spot[]): Spot | null {
  let best: Spot | null = null;
  let least = tol;
  for (const spot of list) {
    const d = distance(p, spot[0]) + (spot[1] === 'mid' ? tol * 0.4 : 0);
    if (d > least) continue;
    least = d;
    best = spot;
  }
  return best;
}

function spots(near: readonly SnapSegment[], points: readonly Point[]): Spot[] {
  return [
    ...points.map((q): Spot => [q, 'end']),
    ...near.flatMap(({ a, b, w, inner }): Spot[] => {
      if (w.grid) return [];
      if (inner) return [[w.a, 'end', w], [w.b, 'end', w], [arcMid(w.a, w.b, w.bulge), 'mid', w]];
      return [[a, 'end', w], [b, 'end', w], [mix(a, b, 0.5), 'mid', w]];
    }),
  ];
}

function crossings(near: readonly SnapSegment[]): Spot[] {
  return near.flatMap((one, i) =>
    near.slice(i + 1).flatMap((other): Spot[] => {
      const q = one.w === other.w ? null : segCross(one.a, one.b, other.a, other.b);
      return q ? [[q, 'end', one.w]] : [];
    }),
  );
}

/// The direction that a line from `from` is kept in: plain angles on the page, and along and square to the
/// lines that it starts on.
function directionFrom(from: Point, p: Point, under: readonly SnapSegment[], { tol, ortho, turn, step: degrees }: { tol: number; ortho: boolean; turn: number; step: number }): Point | null {
  const d = sub(p, from);
  if (Math.hypot(...d) < 1e-6 || !degrees) return null;
  const page = (turn * Math.PI) / 180;
  const step = (degrees * Math.PI) / 180;
  const angles = [Math.round((angleOf(d) + page) / step) * step - page];
  if (!ortho) for (const { a, b } of under) angles.push(...quarterTurns(angleOf(sub(b, a))));
  let [best, least]: [Point | null, number] = [null, ortho ? Infinity : tol];
  for (const angle of angles) {
    const foot = onRay(from, angle, p);
    if (!foot || foot.off > least) continue;
    least = foot.off;
    best = [Math.cos(angle), Math.sin(angle)];
  }
  return best;
}

const quarterTurns = (angle: number) => [0, 1, 2, 3].map((k) => angle + (k * Math.PI) / 2);

/// A point level with or upright above one already placed, as the page shows it.
function alignment(pointer: Point, found: Point, anchors: readonly Point[], { tol, turn, from, direction }: { tol: number; turn: number; from?: Point; direction?: Point }): SnapResult | null {
  const angle = (turn * Math.PI) / 180;
  const page = (q: Point) => turned(q, angle);
  let best: SnapResult | null = null;
  for (const anchor of anchors) {
    for (const axis of [0, 1] as const) {
      let q: Point;
      if (from && direction) {
        const component = page(direction)[axis];
        if (Math.abs(component) < 1e-9) continue;
        const l = (page(anchor)[axis] - page(from)[axis]) / component;
        if (l <= 1) continue;
        q = along(from, direction, l);
      } else {
        const level = page(found);
        level[axis] = page(anchor)[axis];
        q = turned(level, -angle);
      }
      const d = distance(q, pointer);
      if (distance(q, anchor) <= tol || d > tol || (best && best.d <= d)) continue;
      best = { p: q, kind: 'align', guides: [[...anchor, ...q]], d };
    }
  }
  return best;
}

function rounded(length: number, step: number): number {
  return step > 0 ? Math.max(step, Math.round(length / step) * step) : length;
}

/// Whether two directions run along one line.
export const parallel = (p: Point, q: Point): boolean => {
  const [u, v] = [unit(p), unit(q)];
  return !!u && !!v && Math.abs(cross(u, v)) < 1e-6;
};
