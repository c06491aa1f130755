/// How a fence stands along its path: posts at corners, gates and in even bays between them, and what fills the bays, on
/// a ground that rises and falls. Millimetres throughout.

import { arcLength, arcOf, arcPoints, pointOfArc } from '../../../base/arcs';
import { along, distance, dot, left, mix, nearestOn, sub, unit, type Point } from '../../../base/plane';

export const FENCE_STYLES = ['panel', 'rails', 'pickets'] as const;
export const FENCE_SLOPES = ['raked', 'stepped'] as const;

export interface Gate {
  s: number; // of its middle, along the path
  width: number;
  name?: string;
}

export interface Fence {
  pts: Point[];
  closed: boolean;
  bulges: number[]; // one a piece
  smooth?: boolean; // one curve through all corners, in place of the bulges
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
  maxGap: number; // that is no fault
  panel: number; // thick
  rail: number;
  rails: number; // how many; 0 for as many as its height needs
  picket: number; // wide
  picketGap: number;
}
export const FENCE_SIZES: FenceSizes = { post: 100, embed: 600, gap: 50, maxGap: 150, panel: 30, rail: 50, rails: 0, picket: 90, picketGap: 10 };
export const sizesOf = ({ sizes }: Pick<Fence, 'sizes'>): FenceSizes => ({ ...FENCE_SIZES, ...sizes });

export const FENCE_DEFAULTS = { style: 'panel', terrain: 'raked', height: 1800, postSpacing: 2400 } as const;
const CHORD = 30; // that a bay may lie off a curve
const DOUBLE = 1800; // from here on a gate has two leaves
const LEAST = 100; // of a bay
const CORNER = Math.cos(Math.PI / 9); // where a fence turns by more, a corner post stands

interface Piece {
  a: Point;
  b: Point;
  bulge: number;
  from: number; // along the path
  length: number;
  curve?: { p: Point; s: number }[]; // of a smooth path, each point with its way from a
}

export type Path = Pick<Fence, 'pts' | 'closed' | 'bulges' | 'smooth'>;

export function piecesOf({ pts, closed, bulges, smooth }: Path): Piece[] {
  let from = 0;
  const corner = (i: number) => (closed ? pts[(i + pts.length) % pts.length] : pts[Math.min(pts.length - 1, Math.max(0, i))]);
  return pts.slice(closed ? 0 : 1).map((_, i) => {
    const [a, b] = [corner(i), corner(i + 1)];
    const curve = smooth && pts.length > 2 ? curveThrough(corner(i - 1), a, b, corner(i + 2)) : undefined;
    const bulge = smooth ? 0 : (bulges[i] ?? 0);
    const piece: Piece = { a, b, bulge, from, length: curve ? curve[STEPS].s : arcLength(a, b, bulge), ...(curve && { curve }) };
    from += piece.length;
    return piece;
  });
}

const STEPS = 48; // of a curve between two corners

/// A uniform Catmull-Rom curve from b to c, whose neighbours give its directions there.
function curveThrough(a: Point, b: Point, c: Point, d: Point): NonNullable<Piece['curve']> {
  const at = (t: number, i: 0 | 1) => 0.5 * (2 * b[i] + (c[i] - a[i]) * t + (2 * a[i] - 5 * b[i] + 4 * c[i] - d[i]) * t ** 2 + (3 * b[i] - a[i] - 3 * c[i] + d[i]) * t ** 3);
  let [s, before] = [0, b];
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const p: Point = [at(step / STEPS, 0), at(step / STEPS, 1)];
    s += distance(before, p);
    before = p;
    return { p, s };
  });
}

/// A piece as a line to draw.
export const lineOf = ({ a, b, bulge, curve }: Piece): Point[] => (curve ? curve.map(({ p }) => p) : [a, ...arcPoints(a, b, bulge), b]);

export function pointAt({ a, b, bulge, length, curve }: Piece, s: number): Point {
  const f = length ? Math.min(1, Math.max(0, s / length)) : 0;
  if (curve) {
    const next = Math.max(1, curve.findIndex((each) => each.s >= f * length));
    const [from, to] = [curve[next - 1], curve[next]];
    return mix(from.p, to.p, to.s > from.s ? (f * length - from.s) / (to.s - from.s) : 0);
  }
  const arc = arcOf(a, b, bulge);
  return arc && f > 0 && f < 1 ? pointOfArc(arc, arc.a0 + arc.theta * f) : mix(a, b, f);
}

/// The place on the fence that is nearest to a point.
export function nearestOnFence(fence: Path, p: Point): { s: number; away: number } {
  let best = { s: 0, away: Infinity };
  for (const piece of piecesOf(fence)) {
    const steps = piece.bulge || piece.curve ? 32 : 1;
    for (let i = 0; i < steps; i++) {
      const [a, b] = [pointAt(piece, (piece.length * i) / steps), pointAt(piece, (piece.length * (i + 1)) / steps)];
      const t = nearestOn(p, a, b);
      const away = distance(p, mix(a, b, t));
      if (away < best.away) best = { s: piece.from + (piece.length * (i + t)) / steps, away };
    }
  }
  return best;
}

/// The gates of a fence after its corners or curves changed: each stays at its place in its own piece, or near where it
/// stood when there are other pieces now.
export function gatesKept(before: Fence, after: Path): Gate[] {
  const [old, now] = [piecesOf(before), piecesOf(after)];
  return before.gates.map((gate) => {
    const i = Math.max(0, old.findLastIndex(({ from }) => from <= gate.s));
    if (old.length !== now.length) return { ...gate, s: nearestOnFence(after, pointAt(old[i], gate.s - old[i].from)).s };
    const part = old[i].length ? (gate.s - old[i].from) / old[i].length : 0;
    return { ...gate, s: now[i].from + Math.min(1, part) * now[i].length };
  });
}

/// The path without one of its corners: the pieces that met there become one straight piece. Null when too few are left.
export function withoutCorner({ pts, closed, bulges }: Path, at: number): Pick<Fence, 'pts' | 'bulges'> | null {
  if (pts.length <= (closed ? 3 : 2)) return null;
  const left = pts.toSpliced(at, 1);
  if (!closed && (at === 0 || at === pts.length - 1)) return { pts: left, bulges: bulges.toSpliced(Math.min(at, bulges.length - 1), 1) };
  // the first corner of a ring stands between its last piece and its first
  return { pts: left, bulges: at === 0 ? [...bulges.slice(1, -1), 0] : bulges.toSpliced(at - 1, 2, 0) };
}

export interface Bay {
  a: Point;
  b: Point;
  za: number; // undersides
  zb: number;
  gate: boolean;
}

export const POST_KINDS = ['end', 'corner', 'line', 'gate'] as const;

export interface Post {
  p: Point;
  base: number;
  top: number;
  u: Point; // along the fence
  kind: (typeof POST_KINDS)[number];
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
    const { from, length, bulge, curve } = piece;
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
      let n = Math.max(1, Math.ceil((s1 - s0) / Math.min(postSpacing, straight) - 1e-6));
      const off = (k: number) => {
        const [a, middle, b] = [k, k + 0.5, k + 1].map((at) => pointAt(piece, s0 + ((s1 - s0) * at) / n));
        return distance(middle, mix(a, b, nearestOn(middle, a, b)));
      };
      while (curve && (s1 - s0) / n > 2 * LEAST && Array.from({ length: n }, (_, k) => off(k)).some((away) => away > CHORD)) n++;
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
  const post = (p: Point, top: number, u: Point, gate: boolean) => {
    const known = posts.find((each) => distance(each.p, p) < LEAST);
    if (!known) return void posts.push({ p, base: ground(p) - embed, top, u, kind: gate ? 'gate' : 'end' });
    known.top = Math.max(known.top, top);
    if (gate) known.kind = 'gate';
    else if (known.kind === 'end') known.kind = dot(known.u, u) < CORNER ? 'corner' : 'line';
  };
  for (const { a, b, za, zb, gate } of bays) {
    const u = unit(sub(b, a)) ?? ([1, 0] as Point);
    post(a, za + height, u, gate);
    post(b, zb + height, u, gate);
  }
  return { bays, posts, wide, length: pieces.reduce((sum, { length }) => sum + length, 0) };
}

/// What is wrong with how a fence stands, each with its worst place.
export interface FenceProblem {
  code: 'gapwide' | 'gapground' | 'groundoff';
  is: number; // mm of gap, mm that the ground stands above the underside, or posts beside the ground
  at: Point;
}

const LOOK = 250; // mm between two places where the gap is measured
const GRAZE = 5; // mm of ground in the underside that nobody sees

export function fenceProblems(fence: Fence, { bays, posts }: FenceLayout, ground: (p: Point) => number | null): FenceProblem[] {
  const { maxGap } = sizesOf(fence);
  const worst = new Map<FenceProblem['code'], FenceProblem>();
  const tell = (code: FenceProblem['code'], is: number, at: Point) => {
    if (is > (worst.get(code)?.is ?? 0)) worst.set(code, { code, is, at });
  };
  for (const { a, b, za, zb } of bays) {
    const steps = Math.max(1, Math.ceil(distance(a, b) / LOOK));
    for (let i = 0; i <= steps; i++) {
      const p = mix(a, b, i / steps);
      const z = ground(p);
      if (z === null) continue;
      const gap = za + ((zb - za) * i) / steps - z;
      if (gap > maxGap + 1) tell('gapwide', gap, p);
      if (gap < -GRAZE) tell('gapground', -gap, p);
    }
  }
  const off = posts.filter(({ p }) => ground(p) === null);
  if (off.length) tell('groundoff', off.length, off[0].p);
  return [...worst.values()];
}

/// A bar or board between two plan points: its underside at either end, how high and how thick it is.
interface Board {
  part: 'post' | 'panel' | 'rail' | 'picket' | 'gate';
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
  const board = (part: Board['part'], bay: Bay, t0: number, t1: number, up: number, high: number, thick: number): Board => {
    const z = (t: number) => bay.za + (bay.zb - bay.za) * t + up;
    return { part, a: mix(bay.a, bay.b, t0), b: mix(bay.a, bay.b, t1), za: z(t0), zb: z(t1), high, thick };
  };
  const infill = (bay: Bay): Board[] => {
    const length = distance(bay.a, bay.b);
    const edge = Math.min(0.4, wide / 2 / length);
    if (bay.gate) {
      const leaves = leavesOf(bay);
      const slit = 10 / length;
      const width = (1 - 2 * edge) / leaves;
      return Array.from({ length: leaves }, (_, i) => board('gate', bay, edge + width * i + slit, edge + width * (i + 1) - slit, 0, height - 50, 40));
    }
    if (style === 'panel') return [board('panel', bay, edge, 1 - edge, 0, height - 50, panel)];
    const count = wanted || (style === 'rails' ? Math.max(2, Math.round(height / 450)) : 2);
    const rails = Array.from({ length: count }, (_, i) => board('rail', bay, edge, 1 - edge, style === 'rails' ? ((height - 150) * (i + 0.5)) / count + 50 : height * (count > 1 ? 0.15 + (0.65 * i) / (count - 1) : 0.5), rail * (style === 'rails' ? 2 : 1), rail));
    if (style === 'rails') return rails;
    const room = length * (1 - 2 * edge);
    const pickets = Math.max(1, Math.floor((room + picketGap) / (picket + picketGap)));
    const step = (1 - 2 * edge) / pickets;
    const share = Math.min(step, picket / length);
    const out = left(unit(sub(bay.b, bay.a)) ?? [1, 0]);
    // nailed on the outer side of the rails
    const boards = Array.from({ length: pickets }, (_, i) => board('picket', bay, edge + step * (i + 0.5) - share / 2, edge + step * (i + 0.5) + share / 2, 0, height - 50, 20));
    return [...rails, ...boards.map((each) => ({ ...each, a: along(each.a, out, 35), b: along(each.b, out, 35) }))];
  };
  return [
    ...posts.map(({ p, base, top, u }): Board => ({ part: 'post', a: along(p, u, -wide / 2), b: along(p, u, wide / 2), za: base, zb: base, high: top - base, thick: wide })),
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

/// What a fence takes of each of its parts.
export interface FencePart {
  part: Board['part'];
  kind: Post['kind'] | 'single' | 'double' | '';
  count: number;
  length: number; // of all of them; of a gate its width
  size: number; // across; of a panel or gate its height
  area: number; // mm²
}

export function fenceParts(fence: Pick<Fence, 'style' | 'height' | 'sizes'>, layout: FenceLayout): FencePart[] {
  const boards = boardsOf(fence, layout);
  const total = (all: readonly number[]) => all.reduce((sum, each) => sum + each, 0);
  const long = ({ a, b, za, zb }: Board) => Math.hypot(distance(a, b), zb - za);
  const row = (part: Board['part'], kind: FencePart['kind'], all: readonly number[], size: number, area = 0): FencePart[] => (all.length ? [{ part, kind, count: all.length, length: total(all), size, area }] : []);
  const of = (part: Board['part']) => boards.filter((each) => each.part === part);
  const [panels, rails, pickets] = [of('panel'), of('rail'), of('picket')];
  const gates = layout.bays.filter(({ gate }) => gate);
  return [
    ...POST_KINDS.flatMap((kind) => row('post', kind, layout.posts.filter((post) => post.kind === kind).map(({ base, top }) => top - base), layout.wide)),
    ...row('panel', '', panels.map(long), panels[0]?.high, total(panels.map(({ a, b, high }) => distance(a, b) * high))),
    ...row('rail', '', rails.map(long), rails[0]?.high),
    ...row('picket', '', pickets.map(({ high }) => high), sizesOf(fence).picket),
    ...gates.flatMap((bay) => row('gate', leavesOf(bay) > 1 ? 'double' : 'single', [distance(bay.a, bay.b)], fence.height - 50)),
  ];
}
