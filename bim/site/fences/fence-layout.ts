/// How a fence stands along its path: posts at corners, gates and in even bays between them, and what fills the bays, on
/// a ground that rises and falls. Millimetres throughout.

import { arcLength, arcOf, pointOfArc } from '../../../base/arcs';
import { along, distance, left, mix, nearestOn, sub, unit, type Point } from '../../../base/plane';

export const FENCE_STYLES = ['panel', 'rails', 'pickets'] as const;
export const FENCE_SLOPES = ['raked', 'stepped'] as const;

export interface Gate {
  s: number; // of its middle, along the path
  width: number;
}

export interface Fence {
  pts: Point[];
  closed: boolean;
  bulges: number[]; // one a piece
  style: (typeof FENCE_STYLES)[number];
  terrain: (typeof FENCE_SLOPES)[number];
  height: number;
  postSpacing: number;
  gates: Gate[];
  type?: string; // its name, when it is one of the library's
  sizes?: Partial<FenceSizes>; // where they differ from the usual ones
}

export interface FenceSizes {
  post: number; // wide
  embed: number; // of a post in the ground
  gap: number; // over the ground
  panel: number; // thick
  rail: number;
  rails: number; // how many; 0 for as many as its height needs
  picket: number; // wide
  picketGap: number;
}
export const FENCE_SIZES: FenceSizes = { post: 100, embed: 600, gap: 50, panel: 30, rail: 50, rails: 0, picket: 90, picketGap: 10 };
export const sizesOf = ({ sizes }: Pick<Fence, 'sizes'>): FenceSizes => ({ ...FENCE_SIZES, ...sizes });

export const FENCE_DEFAULTS = { style: 'panel', terrain: 'raked', height: 1800, postSpacing: 2400 } as const;
const CHORD = 30; // that a bay may lie off a curve
const DOUBLE = 1800; // from here on a gate has two leaves
const LEAST = 100; // of a bay

interface Piece {
  a: Point;
  b: Point;
  bulge: number;
  from: number; // along the path
  length: number;
}

export function piecesOf({ pts, closed, bulges }: Pick<Fence, 'pts' | 'closed' | 'bulges'>): Piece[] {
  let from = 0;
  return pts.slice(closed ? 0 : 1).map((p, i) => {
    const [a, b] = closed ? [p, pts[(i + 1) % pts.length]] : [pts[i], p];
    const bulge = bulges[i] ?? 0;
    const piece = { a, b, bulge, from, length: arcLength(a, b, bulge) };
    from += piece.length;
    return piece;
  });
}

export function pointAt({ a, b, bulge, length }: Piece, s: number): Point {
  const f = length ? Math.min(1, Math.max(0, s / length)) : 0;
  const arc = arcOf(a, b, bulge);
  return arc && f > 0 && f < 1 ? pointOfArc(arc, arc.a0 + arc.theta * f) : mix(a, b, f);
}

/// The place on the fence that is nearest to a point.
export function nearestOnFence(fence: Pick<Fence, 'pts' | 'closed' | 'bulges'>, p: Point): { s: number; away: number } {
  let best = { s: 0, away: Infinity };
  for (const piece of piecesOf(fence)) {
    const steps = piece.bulge ? 32 : 1;
    for (let i = 0; i < steps; i++) {
      const [a, b] = [pointAt(piece, (piece.length * i) / steps), pointAt(piece, (piece.length * (i + 1)) / steps)];
      const t = nearestOn(p, a, b);
      const away = distance(p, mix(a, b, t));
      if (away < best.away) best = { s: piece.from + (piece.length * (i + t)) / steps, away };
    }
  }
  return best;
}

/// The gates of a fence after its corners or curves changed: each stays at its place in its own piece.
export function gatesKept(before: Fence, after: Pick<Fence, 'pts' | 'closed' | 'bulges'>): Gate[] {
  const [old, now] = [piecesOf(before), piecesOf(after)];
  if (old.length !== now.length) return before.gates;
  return before.gates.map((gate) => {
    const i = Math.max(0, old.findLastIndex(({ from }) => from <= gate.s));
    const part = old[i].length ? (gate.s - old[i].from) / old[i].length : 0;
    return { ...gate, s: now[i].from + Math.min(1, part) * now[i].length };
  });
}

export interface Bay {
  a: Point;
  b: Point;
  za: number; // undersides
  zb: number;
  gate: boolean;
}

export interface Post {
  p: Point;
  base: number;
  top: number;
  u: Point; // along the fence
}

export interface FenceLayout {
  bays: Bay[];
  posts: Post[];
  wide: number; // of a post
  length: number;
}

export function layFence(fence: Fence, ground: (p: Point) => number): FenceLayout {
  const { post: wide, embed, gap } = sizesOf(fence);
  const { gates, postSpacing, terrain, height } = fence;
  const pieces = piecesOf(fence).filter(({ length }) => length > 1);
  const bays = pieces.flatMap((piece, i): Bay[] => {
    const { from, length, bulge } = piece;
    const last = i === pieces.length - 1;
    // a gate stands in one piece, whole
    const own = gates
      .filter(({ s }) => s >= from && (s < from + length || last))
      .map(({ s, width }) => {
        const half = Math.min(width, length) / 2;
        const middle = Math.min(length - half, Math.max(half, s - from));
        return [middle - half, middle + half] as const;
      })
      .sort((p, q) => p[0] - q[0]);
    const found: Bay[] = [];
    const add = (s0: number, s1: number, gate: boolean) => {
      const [a, b] = [pointAt(piece, s0), pointAt(piece, s1)];
      const heights = [0, 0.25, 0.5, 0.75, 1].map((t) => ground(mix(a, b, t)));
      const [za, zb] = [heights[0], heights[4]];
      if (terrain === 'stepped' || gate) {
        const z = Math.max(...heights) + gap;
        found.push({ a, b, za: z, zb: z, gate });
      } else {
        const hump = Math.max(...heights.map((z, at) => z - za - ((zb - za) * at) / 4));
        found.push({ a, b, za: za + hump + gap, zb: zb + hump + gap, gate });
      }
    };
    const fill = (s0: number, s1: number) => {
      if (s1 - s0 < LEAST) return;
      const arc = arcOf(piece.a, piece.b, bulge);
      const straight = arc ? 2 * arc.R * Math.acos(Math.max(0, 1 - CHORD / arc.R)) : Infinity;
      const n = Math.max(1, Math.ceil((s1 - s0) / Math.min(postSpacing, straight) - 1e-6));
      for (let k = 0; k < n; k++) add(s0 + ((s1 - s0) * k) / n, s0 + ((s1 - s0) * (k + 1)) / n, false);
    };
    let at = 0;
    for (const [s0, s1] of own) {
      if (s0 < at - 1) continue; // one gate in another
      fill(at, s0);
      add(s0, s1, true);
      at = s1;
    }
    fill(at, length);
    return found;
  });
  const posts: Post[] = [];
  const post = (p: Point, top: number, u: Point) => {
    const known = posts.find((each) => distance(each.p, p) < LEAST);
    if (known) known.top = Math.max(known.top, top);
    else posts.push({ p, base: ground(p) - embed, top, u });
  };
  for (const { a, b, za, zb } of bays) {
    const u = unit(sub(b, a)) ?? ([1, 0] as Point);
    post(a, za + height, u);
    post(b, zb + height, u);
  }
  return { bays, posts, wide, length: pieces.reduce((sum, { length }) => sum + length, 0) };
}

/// A bar or board between two plan points: its underside at either end, how high and how thick it is.
interface Board {
  a: Point;
  b: Point;
  za: number;
  zb: number;
  high: number;
  thick: number;
}

const leavesOf = ({ a, b }: Bay): number => (distance(a, b) >= DOUBLE ? 2 : 1);

/// Everything that a fence is built of.
export function boardsOf(fence: Pick<Fence, 'style' | 'height' | 'sizes'>, { bays, posts }: FenceLayout): Board[] {
  const { style, height } = fence;
  const { post: wide, panel, rail, rails: wanted, picket, picketGap } = sizesOf(fence);
  const part = (bay: Bay, t0: number, t1: number, up: number, high: number, thick: number): Board => {
    const z = (t: number) => bay.za + (bay.zb - bay.za) * t + up;
    return { a: mix(bay.a, bay.b, t0), b: mix(bay.a, bay.b, t1), za: z(t0), zb: z(t1), high, thick };
  };
  const infill = (bay: Bay): Board[] => {
    const length = distance(bay.a, bay.b);
    const edge = Math.min(0.4, wide / 2 / length);
    if (bay.gate) {
      const leaves = leavesOf(bay);
      const slit = 10 / length;
      const width = (1 - 2 * edge) / leaves;
      return Array.from({ length: leaves }, (_, i) => part(bay, edge + width * i + slit, edge + width * (i + 1) - slit, 0, height - 50, 40));
    }
    if (style === 'panel') return [part(bay, edge, 1 - edge, 0, height - 50, panel)];
    const count = wanted || (style === 'rails' ? Math.max(2, Math.round(height / 450)) : 2);
    const rails = Array.from({ length: count }, (_, i) => part(bay, edge, 1 - edge, style === 'rails' ? ((height - 150) * (i + 0.5)) / count + 50 : height * (count > 1 ? 0.15 + (0.65 * i) / (count - 1) : 0.5), rail * (style === 'rails' ? 2 : 1), rail));
    if (style === 'rails') return rails;
    const room = length * (1 - 2 * edge);
    const pickets = Math.max(1, Math.floor((room + picketGap) / (picket + picketGap)));
    const step = (1 - 2 * edge) / pickets;
    const share = Math.min(step, picket / length);
    const out = left(unit(sub(bay.b, bay.a)) ?? [1, 0]);
    // nailed on the outer side of the rails
    const boards = Array.from({ length: pickets }, (_, i) => part(bay, edge + step * (i + 0.5) - share / 2, edge + step * (i + 0.5) + share / 2, 0, height - 50, 20));
    return [...rails, ...boards.map((board) => ({ ...board, a: along(board.a, out, 35), b: along(board.b, out, 35) }))];
  };
  return [
    ...posts.map(({ p, base, top, u }): Board => ({ a: along(p, u, -wide / 2), b: along(p, u, wide / 2), za: base, zb: base, high: top - base, thick: wide })),
    ...bays.flatMap(infill),
  ];
}

/// Lines of the plan: posts and bays, and each gate's leaves standing open with the way they swing.
export function fencePlan({ bays, posts, wide }: FenceLayout): { lines: number[][]; posts: number[][]; swings: { c: Point; r: number; a0: number; a1: number }[]; leaves: number[][] } {
  const swings: { c: Point; r: number; a0: number; a1: number }[] = [];
  const leaves: number[][] = [];
  for (const bay of bays) {
    if (!bay.gate) continue;
    const u = unit(sub(bay.b, bay.a)) ?? ([1, 0] as Point);
    const n = left(u);
    const count = leavesOf(bay);
    const r = distance(bay.a, bay.b) / count;
    const angle = Math.atan2(u[1], u[0]);
    for (const [c, a0] of [[bay.a, angle], [bay.b, angle + Math.PI / 2]].slice(0, count) as [Point, number][]) {
      leaves.push([...c, ...along(c, n, r)]);
      swings.push({ c, r, a0, a1: a0 + Math.PI / 2 });
    }
  }
  return {
    lines: bays.filter(({ gate }) => !gate).map(({ a, b }) => [...a, ...b]),
    posts: posts.map(({ p, u }) => {
      const n = left(u);
      const corner = (i: number, j: number) => along(along(p, u, (i * wide) / 2), n, (j * wide) / 2);
      const ring = [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)];
      return ring.flatMap((q, i) => [...q, ...ring[(i + 1) % 4]]);
    }),
    swings,
    leaves,
  };
}
