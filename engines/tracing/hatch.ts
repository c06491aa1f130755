/// The hatch of walls. Where most walls of a plan have one, what has none is a cupboard, a bed or a pane.

import { Cells, cross, dot, left, sub, type Point } from './plane';

export interface Strip {
  at: { u: Point };
  d: number; // of its middle line
  t: number;
  s0: number;
  s1: number;
}

const LONGEST = 1500; // mm
const STEP = 1000;
const LONG = 1000;
const WHOLE = 0.8; // of its thickness that a hatch fills
const OFF = 20; // mm that a hatch may reach beyond the faces that were found
const USUAL = 0.5; // of such strips by length, from which a hatch tells something
const THICK = 250; // mm
const SURE = 2.5; // lines that a strip should have, from which their lack tells something
const STRAY = 0.25; // of them may come from somewhere else

interface Mark {
  a: Point;
  b: Point;
}

export class Hatch {
  private readonly cells = new Cells<Mark>(STEP);
  private readonly known = new WeakMap<Strip, { of: string; at: number[] }>();

  /// `used` tells which lines belong to arcs.
  constructor(segs: readonly number[], used: Uint8Array, private readonly tol: number) {
    for (let i = 0; i < used.length; i++) {
      const [a, b]: Point[] = [[segs[i * 4], segs[i * 4 + 1]], [segs[i * 4 + 2], segs[i * 4 + 3]]];
      const length = Math.hypot(...sub(b, a));
      if (used[i] || length > LONGEST || length < 2 * tol) continue;
      const middle = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
      this.cells.add({ a, b }, [...middle, ...middle]);
    }
  }

  /// Where slanting lines lie between the faces, along the strip.
  marks(strip: Strip): readonly number[] {
    const { at: { u }, d, t, s0, s1 } = strip;
    const of = [d, t, s0, s1].join();
    const known = this.known.get(strip);
    if (known?.of === of) return known.at;
    const n = left(u);
    const found = new Set<Mark>();
    for (let s = s0; ; s = Math.min(s1, s + STEP)) {
      for (const mark of this.cells.near([u[0] * s + n[0] * d, u[1] * s + n[1] * d], STEP / 2 + t / 2)) found.add(mark);
      if (s >= s1) break;
    }
    let at: number[] = [];
    let [lo, hi] = [Infinity, -Infinity];
    for (const { a, b } of found) {
      const along = sub(b, a);
      const sine = Math.abs(cross(u, along)) / Math.hypot(...along);
      if (sine < 0.2 || sine > 0.98 || [a, b].some((p) => Math.abs(dot(p, n) - d) > t / 2 + this.tol + OFF)) continue;
      const middle = (dot(a, u) + dot(b, u)) / 2;
      if (middle < s0 || middle > s1) continue;
      at.push(middle);
      lo = Math.min(lo, dot(a, n), dot(b, n));
      hi = Math.max(hi, dot(a, n), dot(b, n));
    }
    if (hi - lo < WHOLE * t) at = []; // that of a thinner wall inside
    at.sort((a, b) => a - b);
    this.known.set(strip, { of, at });
    return at;
  }

  /// Tells strips that should have a hatch and have none; null when the walls of the plan have none either. Thin walls
  /// are mostly built otherwise than thick ones, and looked at by themselves.
  bare(strips: readonly Strip[]): ((strip: Strip) => boolean) | null {
    const long = strips.filter(({ s0, s1, t }) => s1 - s0 > Math.max(LONG, 2 * t)); // no letters
    const hatched = new Set(long.filter((strip) => this.marks(strip).length > 2));
    if (!hatched.size) return null;
    const dense = [...hatched].map((strip) => this.marks(strip).length / (strip.s1 - strip.s0 + strip.t)).sort((a, b) => a - b)[hatched.size >> 1];
    const length = (some: readonly Strip[]) => some.reduce((sum, { s0, s1 }) => sum + s1 - s0, 0);
    const usual = [false, true].map((thick) => {
      // of those that are as thick as hatched ones
      const own = [...hatched].filter(({ t }) => t >= THICK === thick);
      const alike = long.filter(({ t }) => own.some((other) => Math.abs(other.t - t) <= this.tol + OFF));
      return own.length > 0 && length(own) >= USUAL * length(alike);
    });
    return (strip) => {
      const expected = (strip.s1 - strip.s0 + strip.t) * dense;
      return usual[strip.t >= THICK ? 1 : 0] && expected > SURE && this.marks(strip).length < STRAY * expected;
    };
  }
}
