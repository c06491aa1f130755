/// Trimming and extending walls and elements drawn along lines, so that they end on another one or meet in a
/// corner. Plans of new ends, or the key of why it can't be done; curved elements are not trimmed.

import { add, cross, distance, dot, mix, nearestOn, sub, unit, type Point } from '../../base/plane';
import type { Opening } from './wall';

export interface TrimElement {
  guid: string;
  kind: string; // "wall", or another kind of line element
  a: Point;
  b: Point;
  pts?: readonly (readonly number[])[]; // more than two: a path
  t?: number; // thickness or width, mm
  bulge?: number;
}

export type EndPlan = { a: Point; b: Point; pts?: number[][] };
export type TrimPlan = EndPlan | { error: string };

/// The shortest element that a trim leaves.
export const MIN = 10; // mm
const fail = (key: string): { error: string } => ({ error: `model.err.trim.${key}` });
const isError = (plan: TrimPlan): plan is { error: string } => 'error' in plan;

export interface Meeting {
  t: number; // fractions along the two lines
  u: number;
  p: Point;
}

/// Where the lines through a→b and c→d meet. Lines drawn by hand to be parallel count as such.
export function axisMeet(a: Point, b: Point, c: Point, d: Point): Meeting | null {
  const [r, s] = [sub(b, a), sub(d, c)];
  const turn = cross(r, s);
  if (Math.abs(turn) < 1e-3 * Math.hypot(...r) * Math.hypot(...s)) return null;
  const t = cross(sub(c, a), s) / turn;
  return { t, u: cross(sub(c, a), r) / turn, p: mix(a, b, t) };
}

interface PathSegment {
  a: Point;
  b: Point;
  i: number; // place of a in the path
  s0: number; // along the path
  L: number;
}

const isPath = (el: TrimElement): boolean => (el.pts?.length ?? 0) > 2;
const flat = (p: readonly number[]): Point => [p[0], p[1]];

function segmentsOf(el: TrimElement): PathSegment[] {
  if (!isPath(el)) return [{ a: el.a, b: el.b, i: 0, s0: 0, L: distance(el.a, el.b) }];
  let s0 = 0;
  return el.pts!.slice(1).flatMap((q, i) => {
    const [a, b] = [flat(el.pts![i]), flat(q)];
    const seg = { a, b, i, s0, L: distance(a, b) };
    s0 += seg.L;
    return seg.L > 1e-6 ? [seg] : [];
  });
}

function nearestSegment(el: TrimElement, click: Point): PathSegment | undefined {
  const off = ({ a, b }: PathSegment) => distance(click, mix(a, b, nearestOn(click, a, b)));
  return segmentsOf(el).reduce<PathSegment | undefined>((best, seg) => (!best || off(seg) < off(best) ? seg : best), undefined);
}

/// New ends of a straight element for a meeting: the clicked side of it stays, and a meeting beyond an end extends it.
function toPoint({ a, b }: Pick<TrimElement, 'a' | 'b'>, { t, p }: Meeting, click: Point): TrimPlan {
  const eps = 0.5 / distance(a, b);
  const clicked = dot(sub(click, a), sub(b, a)) / dot(sub(b, a), sub(b, a));
  const keepStart = t > eps && t < 1 - eps ? clicked < t : t >= 1 - eps;
  const plan = keepStart ? { a, b: p } : { a: p, b };
  return distance(plan.a, plan.b) < MIN ? fail('short') : plan;
}

/// The meetings of a line with an edge, whose ends reach half its width further.
function meetEdge(a: Point, b: Point, edge: TrimElement): { meetings: Meeting[]; parallel: boolean } {
  const meetings: Meeting[] = [];
  let parallel = true;
  for (const seg of segmentsOf(edge)) {
    const meeting = axisMeet(a, b, seg.a, seg.b);
    if (!meeting) continue;
    parallel = false;
    const slack = (edge.t ?? 0) / 2 / seg.L + 1e-9;
    if (meeting.u >= -slack && meeting.u <= 1 + slack) meetings.push(meeting);
  }
  return { meetings, parallel };
}

const nearest = <T>(list: readonly T[], size: (each: T) => number): T => list.reduce((best, each) => (size(each) < size(best) ? each : best));

/// Brings an element to an edge.
export function trimPlan(el: TrimElement, edge: TrimElement, click: Point): TrimPlan {
  if (el.guid === edge.guid) return fail('same');
  if (el.bulge || edge.bulge) return { error: 'comforts.err.curvedtrim' };
  if (isPath(el)) return trimPath(el, edge, click);
  const { meetings, parallel } = meetEdge(el.a, el.b, edge);
  if (!meetings.length) return fail(parallel ? 'parallel' : 'miss');
  return toPoint(el, nearest(meetings, ({ p }) => distance(p, click)), click);
}

/// The path up to a meeting or from it on, whichever side was clicked.
function cutPath(el: TrimElement, seg: PathSegment, { t, p }: Meeting, click: Point): TrimPlan {
  const at = seg.s0 + t * seg.L;
  const clicked = nearestSegment(el, click)!;
  const keepStart = clicked.s0 + nearestOn(click, clicked.a, clicked.b) * clicked.L < at;
  const pts = el.pts!.map((point) => [...point]);
  const [from, to] = [pts[seg.i], pts[seg.i + 1]];
  // a path may rise: the new point lies on it
  const cut = [...p, ...from.slice(2).map((z, k) => z + ((to[k + 2] ?? z) - z) * t)];
  const apart = (q: number[]) => distance(flat(q), p) > 1e-6;
  const next = keepStart ? [...pts.slice(0, seg.i + 1).filter((q, i) => i < seg.i || apart(q)), cut] : [cut, ...pts.slice(seg.i + 1).filter((q, i) => i > 0 || apart(q))];
  return pathPlan(next);
}

function pathPlan(pts: number[][]): TrimPlan {
  const length = pts.slice(1).reduce((sum, q, i) => sum + distance(flat(pts[i]), flat(q)), 0);
  return pts.length < 2 || length < MIN ? fail('short') : { a: flat(pts[0]), b: flat(pts[pts.length - 1]), pts };
}

function withEnd(el: TrimElement, end: 'first' | 'last', p: Point): TrimPlan {
  const pts = el.pts!.map((point) => [...point]);
  const at = end === 'first' ? 0 : pts.length - 1;
  pts[at] = [...p, ...pts[at].slice(2)];
  return pathPlan(pts);
}

function trimPath(el: TrimElement, edge: TrimElement, click: Point): TrimPlan {
  const segs = segmentsOf(el);
  const last = segs[segs.length - 1];
  if (!last) return fail('short');
  const length = last.s0 + last.L;
  const crossings: { seg: PathSegment; m: Meeting }[] = [];
  const extensions: { end: 'first' | 'last'; from: Point; m: Meeting }[] = [];
  let parallel = true;
  for (const seg of segs) {
    const found = meetEdge(seg.a, seg.b, edge);
    parallel &&= found.parallel;
    const eps = 0.5 / seg.L;
    for (const m of found.meetings) {
      const at = seg.s0 + m.t * seg.L;
      if (m.t > -eps && m.t < 1 + eps && at > 0.5 && at < length - 0.5) crossings.push({ seg, m });
      else if (seg === segs[0] && m.t <= eps) extensions.push({ end: 'first', from: seg.a, m });
      else if (seg === last && m.t >= 1 - eps) extensions.push({ end: 'last', from: seg.b, m });
    }
  }
  if (crossings.length) {
    const { seg, m } = nearest(crossings, (each) => distance(each.m.p, click));
    return cutPath(el, seg, m, click);
  }
  if (!extensions.length) return fail(parallel ? 'parallel' : 'miss');
  const { end, m } = nearest(extensions, (each) => distance(each.from, click) + 1e-6 * distance(each.m.p, click));
  return withEnd(el, end, m.p);
}

/// Brings two elements together in a corner. The clicked sides stay.
export function cornerPlan(w1: TrimElement, click1: Point, w2: TrimElement, click2: Point): [EndPlan, EndPlan] | { error: string } {
  if (w1.guid === w2.guid) return fail('same');
  if (w1.bulge || w2.bulge) return { error: 'comforts.err.curvedtrim' };
  const [s1, s2] = [nearestSegment(w1, click1), nearestSegment(w2, click2)];
  if (!s1 || !s2) return fail('short');
  const m = axisMeet(s1.a, s1.b, s2.a, s2.b);
  if (!m) return fail('parallel');
  const one = cornerSide(w1, s1, m, click1);
  if (isError(one)) return one;
  const two = cornerSide(w2, s2, { ...m, t: m.u, u: m.t }, click2);
  return isError(two) ? two : [one, two];
}

function cornerSide(el: TrimElement, seg: PathSegment, m: Meeting, click: Point): TrimPlan {
  if (!isPath(el)) return toPoint(el, m, click);
  const segs = segmentsOf(el);
  const eps = 0.5 / seg.L;
  if (seg.i === segs[0].i && m.t <= eps) return withEnd(el, 'first', m.p);
  if (seg.i === segs[segs.length - 1].i && m.t >= 1 - eps) return withEnd(el, 'last', m.p);
  return m.t >= -eps && m.t <= 1 + eps ? cutPath(el, seg, m, click) : fail('miss');
}

/// Whether a wall's new ends would pass through one of its doors or windows.
export function cutsOpening(wall: Pick<TrimElement, 'guid' | 'a' | 'b'>, plan: EndPlan, openings: readonly Pick<Opening, 'wallGuid' | 'offset' | 'width'>[]): string | null {
  const u = unit(sub(wall.b, wall.a)) ?? [1, 0];
  const shift = dot(sub(plan.a, wall.a), u);
  const L = distance(plan.a, plan.b);
  const cut = openings.some(({ wallGuid, offset, width }) => {
    const [s0, s1] = [offset - shift, offset - shift + width];
    return wallGuid === wall.guid && s1 > 0.5 && s0 < L - 0.5 && (s0 < -0.5 || s1 > L + 0.5);
  });
  return cut ? 'model.err.trim.cuts' : null;
}

/// The sides and ends of a line element as segments, for drawing it.
export function band(pts: readonly (readonly number[])[], width: number): [number, number, number, number][] {
  return pts.slice(1).flatMap((q, i) => {
    const [a, b] = [flat(pts[i]), flat(q)];
    const u = distance(a, b) < 1 ? null : unit(sub(b, a));
    if (!u) return [];
    if (!width) return [[...a, ...b] as [number, number, number, number]];
    const n: Point = [(-u[1] * width) / 2, (u[0] * width) / 2];
    const corners = [add(a, n), add(b, n), sub(b, n), sub(a, n)];
    return corners.map((p, k): [number, number, number, number] => [...p, ...corners[(k + 1) % 4]]);
  });
}
