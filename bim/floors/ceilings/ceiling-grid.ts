/// The tiles of a ceiling: a pattern with its origin and turn, drawn on the reflected ceiling plan as lines cut to
/// the ceiling.

import { loopAt } from '../../../base/loops';
import { add, boxOf, cross, distance, inPolygon, mix, sub, turned, type Point, type Polygon } from '../../../base/plane';
import type { StoreyLoops } from '../../walls/loops/storey-loops';
import { ceilingLoop, type Ceiling } from './ceilings';

export type Segment = [x0: number, y0: number, x1: number, y1: number];

/// Tile width and length by preset, mm.
export const GRID_PRESETS: Readonly<Record<string, readonly [number, number]>> = {
  '600x600': [600, 600],
  '600x1200': [600, 1200],
  '300x1200': [300, 1200],
  '625x625': [625, 625],
  '2x2': [609.6, 609.6],
  '2x4': [609.6, 1219.2],
};
export const LEAST_TILE = 50; // mm

const EPS = 0.01; // mm

export const inRings = (p: Point, rings: readonly Polygon[]): boolean => rings.filter((ring) => inPolygon(ring, p)).length % 2 === 1;

/// The pieces of a segment inside rings, from a to b.
export function clipSeg(a: Point, b: Point, rings: readonly Polygon[]): Segment[] {
  const d = sub(b, a);
  const cuts = [0, 1];
  for (const ring of rings) {
    ring.forEach((p, i) => {
      const e = sub(ring[(i + 1) % ring.length], p);
      const turn = cross(d, e);
      if (Math.abs(turn) < 1e-12) return;
      const between = sub(p, a);
      const [t, s] = [cross(between, e) / turn, cross(between, d) / turn];
      if (t > 0 && t < 1 && s >= 0 && s < 1) cuts.push(t);
    });
  }
  cuts.sort((p, q) => p - q);
  const pieces: [Point, Point][] = [];
  for (let i = 1; i < cuts.length; i++) {
    const [from, to] = [cuts[i - 1], cuts[i]];
    if (to - from < 1e-9 || !inRings(mix(a, b, (from + to) / 2), rings)) continue;
    const last = pieces.at(-1);
    const start = mix(a, b, from);
    if (last && distance(last[1], start) < 1e-6) last[1] = mix(a, b, to);
    else pieces.push([start, mix(a, b, to)]);
  }
  return pieces.map(([p, q]) => [...p, ...q]);
}

/// Whether a segment passes through the inside of a box.
export function segHitsBox(p: Point, q: Point, x0: number, y0: number, x1: number, y1: number): boolean {
  const [low, high] = [[x0 + EPS, y0 + EPS], [x1 - EPS, y1 - EPS]];
  if (high[0] <= low[0] || high[1] <= low[1]) return false;
  let [from, to] = [0, 1];
  for (const axis of [0, 1]) {
    const d = q[axis] - p[axis];
    if (Math.abs(d) < 1e-12) {
      if (p[axis] < low[axis] || p[axis] > high[axis]) return false;
      continue;
    }
    const [s, t] = [(low[axis] - p[axis]) / d, (high[axis] - p[axis]) / d];
    from = Math.max(from, Math.min(s, t));
    to = Math.min(to, Math.max(s, t));
  }
  return to - from > 1e-9;
}

/// The ceiling over a plan point; of several the one drawn last.
export const ceilingAt = (ceilings: readonly Ceiling[], loops: Pick<StoreyLoops, 'rooms'>, p: Point): Ceiling | undefined =>
  ceilings.findLast((ceiling) => {
    const loop = ceilingLoop(ceiling, loops);
    return loop !== undefined && loopAt([loop], p) !== undefined;
  });

/// The lines between the tiles of a ceiling, or none without a pattern.
export function tileLines(
  { pattern, gridX, gridY, gridU, gridV, gridAngle }: Pick<Ceiling, 'pattern' | 'gridX' | 'gridY' | 'gridU' | 'gridV' | 'gridAngle'>,
  rings: readonly Polygon[],
): Segment[] {
  const [u, v] = pattern === 'custom' ? [gridU ?? 0, gridV ?? 0] : (GRID_PRESETS[pattern] ?? [0, 0]);
  if (!(u >= LEAST_TILE && v >= LEAST_TILE) || !rings.length) return [];
  const origin: Point = [gridX ?? 0, gridY ?? 0];
  const angle = ((gridAngle || 0) * Math.PI) / 180;
  const { x0, y0, x1, y1 } = boxOf(rings[0].map((p) => turned(sub(p, origin), -angle)));
  const place = (x: number, y: number) => add(turned([x, y], angle), origin);
  const lines: Segment[] = [];
  for (let i = Math.ceil(x0 / u); i * u <= x1; i++) lines.push(...clipSeg(place(i * u, y0 - 1), place(i * u, y1 + 1), rings));
  for (let i = Math.ceil(y0 / v); i * v <= y1; i++) lines.push(...clipSeg(place(x0 - 1, i * v), place(x1 + 1, i * v), rings));
  return lines;
}
