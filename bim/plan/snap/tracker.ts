/// Object snap tracking: a point on which the pointer rested is kept, and level and upright lines through it
/// catch the pointer from then on, until the drag or the chain ends.

import { along, distance, meetLines, type Point } from '../../../base/plane';
import { onRay } from './segments';
import type { SnapResult } from './snap';

export interface TrackOptions {
  from?: Point | null; // lines through it count as well
  tol: number;
  shift?: boolean; // the line drawn is kept straight already, so only where lines meet it counts
  turn?: number; // degrees
}

const REST = 350; // ms on a point that keep it
const MOST = 7; // points

const one = (p: Point, q: Point) => Math.abs(p[0] - q[0]) < 1e-6 && Math.abs(p[1] - q[1]) < 1e-6;

export class Tracker {
  on = true;
  readonly points: Point[] = [];
  private rest: { p: Point; since: number } | null = null;

  constructor(private readonly now: () => number = () => performance.now()) {}

  set(on: boolean): void {
    this.on = on;
    if (!on) this.clear();
  }

  clear(): void {
    this.points.length = 0;
    this.rest = null;
  }

  snap(p: Point, result: SnapResult, { from = null, tol, shift = false, turn = 0 }: TrackOptions): SnapResult {
    if (!this.on) return result;
    this.acquire(result);
    if (result.kind === 'end' || result.kind === 'mid') return result;

    const page = (-turn * Math.PI) / 180;
    const rays = [...this.points, ...(from ? [from] : [])].flatMap((q) =>
      [0, 1, 2, 3].flatMap((k) => {
        const angle = page + (k * Math.PI) / 2;
        const foot = distance(p, q) > tol * 2 ? onRay(q, angle, p) : null;
        return foot && foot.off <= tol ? [{ q, angle, foot }] : [];
      }),
    );
    const own = rays.filter(({ q }) => !from || !one(q, from));
    if (!own.length) return result;
    const guide = (q: Point, to: Point) => [...q, ...to];

    // where two lines meet, both are meant
    for (const [i, a] of rays.entries()) {
      for (const b of rays.slice(i + 1)) {
        const meeting = meetLines(a.q, [Math.cos(a.angle), Math.sin(a.angle)], b.q, [Math.cos(b.angle), Math.sin(b.angle)]);
        if (!meeting || distance(meeting, p) > tol * 1.5) continue;
        return { p: meeting, kind: 'track', guides: [guide(a.q, meeting), guide(b.q, meeting)], d: distance(meeting, p) };
      }
    }
    // a line that is kept in its direction ends where it meets a tracking line
    if (from && (result.kind === 'angle' || shift)) {
      const direction: Point = [result.p[0] - from[0], result.p[1] - from[1]];
      for (const { q, angle } of own) {
        const meeting = meetLines(from, direction, q, [Math.cos(angle), Math.sin(angle)]);
        if (meeting && distance(meeting, p) <= tol * 1.5) return { p: meeting, kind: 'track', guides: [guide(from, meeting), guide(q, meeting)], d: distance(meeting, p) };
      }
      return result;
    }
    if (result.kind === 'on' || result.kind === 'grid') {
      const wall = result.wall;
      const meeting = wall && meetLines(result.p, [wall.b[0] - wall.a[0], wall.b[1] - wall.a[1]], own[0].q, along([0, 0], [Math.cos(own[0].angle), Math.sin(own[0].angle)], 1));
      if (meeting && distance(meeting, p) <= tol * 1.5) return { ...result, p: meeting, kind: 'track', guides: [guide(own[0].q, meeting)], d: distance(meeting, p) };
      return result;
    }
    const [best] = own.sort((a, b) => a.foot.off - b.foot.off);
    return { p: best.foot.p, kind: 'track', guides: [guide(best.q, best.foot.p)], d: best.foot.off };
  }

  /// Keeps a point once the pointer has stayed on it for a moment.
  private acquire({ p, kind }: SnapResult): void {
    if (kind !== 'end' && kind !== 'mid') return void (this.rest = null);
    if (!this.rest || !one(this.rest.p, p)) return void (this.rest = { p, since: this.now() });
    if (this.now() - this.rest.since < REST || this.points.some((q) => one(q, p))) return;
    this.points.push(p);
    if (this.points.length > MOST) this.points.shift();
  }
}
