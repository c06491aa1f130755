/// What a plan shows of a stair, as plain geometry: its steps against the height at which the plan is cut, their noses
/// and strings, the way up, and the break where the cut goes through. Segments are flat, four numbers each, in mm.

import { add, along, centroidOf, distance, dot, left, mix, mul, segmentDistance, sub, unit, type Point, type Polygon } from '../../base/plane';
import type { StairFlight, StairLanding, StairLayout } from './stair-layout';
import { cleanStairs, type StairSettings } from './stair-settings';

export const ARROW = 180; // mm long
export const NOSING = 30; // mm behind a step's front edge
export const STRINGER = 50; // mm
export const EPS = 0.5; // mm of height
export const STAIR_SCALE_OUTLINE = 200; // 1 : …
export const STAIR_SCALE_SIMPLE = 100;
export const STAIR_SCALE_DRAWING = 50; // of a view without one

export interface TreadEntry {
  poly: Point[];
  z: number;
  i: number; // along the stair; −1 for a landing
  k: number; // within its piece
  pc: StairFlight | StairLanding;
  landing: boolean;
  wedge: boolean; // of a spiral or curved flight
  at: 'below' | 'cut' | 'above';
}

/// How much detail a plan shows: what its view says, else as its scale has room for. "scale-now" leaves the choice to
/// the moment of drawing, since the view is fitted to the page.
export function stairDetailFor({ stairs, scale }: { stairs?: unknown; scale?: number }): StairSettings['detail'] | 'scale-now' {
  const { detail } = cleanStairs(stairs);
  if (detail !== 'scale') return detail;
  const own = Number(scale) > 0;
  const ratio = own ? Number(scale) : STAIR_SCALE_DRAWING;
  if (ratio >= STAIR_SCALE_OUTLINE) return 'outline';
  if (ratio >= STAIR_SCALE_SIMPLE) return 'simple';
  return own ? 'full' : 'scale-now';
}

/// Everything that is stepped on, from the foot up. `cut` counts from the stair's storey, like its steps.
export function treadList({ pieces, riser }: Pick<StairLayout, 'pieces' | 'riser'>, cut: number): TreadEntry[] {
  const place = (z: number) => (z <= cut + EPS ? 'below' : z - riser < cut - EPS ? 'cut' : 'above');
  return pieces.flatMap((pc): TreadEntry[] =>
    pc.kind === 'landing'
      ? [{ poly: pc.poly, z: pc.z, i: -1, k: 0, pc, landing: true, wedge: false, at: place(pc.z) }]
      : pc.treads.map(({ poly, z, i }, k) => ({ poly, z, i, k, pc, landing: false, wedge: !!(pc.spiral || pc.curved), at: place(z) })),
  );
}

/// The walk line with a head at its end.
export function arrowSegs(walk: readonly Point[]): number[][] {
  if (walk.length < 2) return [];
  const [from, tip] = walk.slice(-2);
  const u = unit(sub(tip, from)) ?? [1, 0];
  const head = [1, -1].map((side) => [...tip, ...along(along(tip, u, -ARROW), left(u), (side * ARROW) / 3)]);
  return [...walk.slice(1).map((p, i) => [...walk[i], ...p]), ...head];
}

/// Which way one goes over a step.
function wayOver(tread: TreadEntry, flight: readonly TreadEntry[]): Point | null {
  const next = flight[tread.k + 1];
  const before = flight[tread.k - 1];
  const [a, b] = next ? [tread, next] : before ? [before, tread] : [];
  return a && b ? unit(sub(centroidOf(b.poly), centroidOf(a.poly))) : unit(sub(tread.poly[1], tread.poly[0]));
}

/// The nose of a step, a little inside its front edge.
export function nosing(tread: TreadEntry, flight: readonly TreadEntry[]): number[] | null {
  if (tread.poly.length !== 4 || tread.wedge || tread.landing || flight.length < 2) return null;
  const u = wayOver(tread, flight);
  if (!u) return null;
  const middle = centroidOf(tread.poly);
  const edges = edgesOf(tread.poly).map(([a, b]) => ({ a, b, ahead: dot(sub(mix(a, b, 0.5), middle), u) }));
  const front = edges.reduce((best, edge) => (edge.ahead < best.ahead - 1e-9 ? edge : best));
  return [...along(front.a, u, NOSING), ...along(front.b, u, NOSING)];
}

/// The inner lines of a flight's strings.
export function stringers(flight: readonly TreadEntry[]): number[][] {
  if (flight.length < 2 || flight.some(({ poly, wedge }) => poly.length !== 4 || wedge)) return [];
  const from = centroidOf(flight[0].poly);
  const u = unit(sub(centroidOf(flight[flight.length - 1].poly), from));
  if (!u) return [];
  const n = left(u);
  const corners = flight.flatMap(({ poly }) => poly.map((p) => sub(p, from)));
  const [s0, s1] = extent(corners, u);
  const [t0, t1] = extent(corners, n);
  if (t1 - t0 < 3 * STRINGER) return [];
  const at = (s: number, t: number) => along(along(from, u, s), n, t);
  return [t0 + STRINGER, t1 - STRINGER].map((t) => [...at(s0, t), ...at(s1, t)]);
}

/// A zigzag across the step that the cut goes through.
export function breakLine(tread: TreadEntry, flight: readonly TreadEntry[]): number[][] {
  if (tread.landing || tread.poly.length < 3) return [];
  const u = wayOver(tread, flight);
  if (!u) return [];
  const n = left(u);
  const middle = centroidOf(tread.poly);
  const [low, high] = extent(tread.poly.map((p) => sub(p, middle)), n);
  const wide = high - low;
  const jog = Math.max(30, 0.08 * wide);
  const points = ([[low - 100, 0], [low + 0.4 * wide, 0], [low + 0.45 * wide, jog], [low + 0.55 * wide, -jog], [low + 0.6 * wide, 0], [high + 100, 0]] as const)
    .map(([l, s]) => along(along(middle, n, l), u, s));
  return points.slice(1).map((p, i) => [...points[i], ...p]);
}

/// The edge by which one steps onto a step, with the way in. `before` is the step before it, `foot` where the walk line
/// begins.
export function frontEdge(poly: Polygon, before: Polygon | null, foot: Point): { a: Point; b: Point; n: Point } {
  const middleOf = (ring: Polygon): Point => mul(ring.reduce((sum, p) => add(sum, p), [0, 0] as Point), 1 / ring.length);
  const onEdge = (p: Point) => !!before && edgesOf(before).some(([a, b]) => segmentDistance(p, a, b) <= 1.5);
  const to = before ? middleOf(before) : foot;
  let best = { a: poly[0], b: poly[1], score: -Infinity };
  for (const [a, b] of edgesOf(poly)) {
    const long = distance(a, b);
    if (long < 1) continue;
    const score = onEdge(a) && onEdge(b) ? 1e6 + long : -distance(mix(a, b, 0.5), to);
    if (score > best.score) best = { a, b, score };
  }
  const n = left(unit(sub(best.b, best.a)) ?? [1, 0]);
  const inward = dot(sub(middleOf(poly), best.a), n) >= 0 ? n : mul(n, -1);
  return { a: best.a, b: best.b, n: inward };
}

export const edgesOf = (poly: Polygon): [Point, Point][] => poly.map((p, i) => [p, poly[(i + 1) % poly.length]]);

function extent(points: readonly Point[], axis: Point): [number, number] {
  const all = points.map((p) => dot(p, axis));
  return [Math.min(...all), Math.max(...all)];
}
