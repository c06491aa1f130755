/// Cutting a curtain system to the underside of a roof: a line over the system, of points with u rising, below
/// which panes and mullions stay.

import { distance, perimeterOf, polygonArea, type Point, type Polygon } from '../../../base/plane';
import { shapeKey } from '../../write/own-sets';
import type { CurtainLayout, Piece } from './layout';

export type TopLine = readonly Point[];

const EPS = 0.01; // mm
const STEP = 100; // mm between the places where the roof is asked
const SAMPLES = 2000;

/// The roof's line between two ends, with its kinks where its slopes meet. Nothing where the roof is nowhere.
export function topLine(heightAt: (u: number) => number | null, uMin: number, uMax: number, full: number): Point[] | null {
  const count = Math.min(SAMPLES, Math.max(8, Math.ceil((uMax - uMin) / STEP)));
  // a little inside the ends, since a roof may stop right there
  const us = Array.from({ length: count + 1 }, (_, i) => uMin + ((uMax - uMin) * i) / count);
  const inside = (u: number) => Math.min(uMax - EPS, Math.max(uMin + EPS, u));
  const heights = us.map((u) => heightAt(inside(u)));
  if (heights.every((height) => height === null)) return null;
  const points = us.map((u, i): Point => [u, heights[i] ?? full]);
  const slope = (i: number) => (points[i + 1][1] - points[i][1]) / (points[i + 1][0] - points[i][0]);
  const line = points.flatMap((p, i): Point[] => {
    if (i === 0 || i + 2 >= points.length) return [p];
    // between this place and the next the slope changes: the lines on both sides meet at the kink
    const [before, within, after] = [slope(i - 1), slope(i), slope(i + 1)];
    if (Math.abs(within - before) < 1e-6 || Math.abs(within - after) < 1e-6 || Math.abs(before - after) < 1e-6) return [p];
    const q = points[i + 1];
    const u = (q[1] - p[1] + before * p[0] - after * q[0]) / (before - after);
    return u > p[0] + EPS && u < q[0] - EPS ? [p, [u, p[1] + before * (u - p[0])]] : [p];
  });
  return straightened(line);
}

/// Without the points that lie on the line between their neighbours.
function straightened(line: readonly Point[]): Point[] {
  const kept: Point[] = [];
  line.forEach((p, i) => {
    const [before, next] = [kept.at(-1), line[i + 1]];
    if (before && next && Math.abs(before[1] + ((next[1] - before[1]) * (p[0] - before[0])) / (next[0] - before[0]) - p[1]) < EPS) return;
    kept.push(p);
  });
  return kept;
}

export const keyOf = (top: TopLine | null): string => (top ? shapeKey(top) : '');

export function zAt(top: TopLine, u: number): number {
  const i = Math.min(top.length - 1, Math.max(1, top.findIndex(([at]) => at >= u)));
  const [[u0, z0], [u1, z1]] = [top[i - 1], top[i]];
  return u1 - u0 < 1e-9 ? z1 : z0 + ((z1 - z0) * (Math.min(u1, Math.max(u0, u)) - u0)) / (u1 - u0);
}

/// Where between two ends the line turns or crosses one of the heights.
export function stops(top: TopLine, u0: number, u1: number, heights: readonly number[]): number[] {
  const inside = (u: number) => u > u0 + EPS && u < u1 - EPS;
  const found = [u0, u1, ...top.map(([u]) => u).filter(inside)];
  for (let i = 1; i < top.length; i++) {
    const [[ua, za], [ub, zb]] = [top[i - 1], top[i]];
    for (const v of heights) if ((za - v) * (zb - v) < 0) found.push(...[ua + ((ub - ua) * (v - za)) / (zb - za)].filter(inside));
  }
  return [...new Set(found.map((u) => Number(u.toFixed(6))))].sort((a, b) => a - b);
}

/// The stretches where the line lies above a height.
export function aboveRuns(top: TopLine, u0: number, u1: number, v: number): [from: number, to: number][] {
  const runs: [number, number][] = [];
  const at = stops(top, u0, u1, [v]);
  at.slice(1).forEach((to, i) => {
    const from = at[i];
    if (zAt(top, (from + to) / 2) <= v + EPS) return;
    const last = runs.at(-1);
    if (last && from - last[1] < 1e-5) last[1] = to;
    else runs.push([from, to]);
  });
  return runs;
}

/// What is left of a pane below the line: none, one or several polygons.
export function cutRect(top: TopLine, u0: number, u1: number, v0: number, v1: number): Point[][] {
  return aboveRuns(top, u0, u1, v0).flatMap(([a, b]) => {
    const upper = stops(top, a, b, [v1]).map((u): Point => [u, Math.min(v1, zAt(top, u))]);
    const ring: Point[] = [[a, v0], [b, v0], ...upper.reverse()];
    const apart = ring.filter((p, i) => distance(p, ring[(i + 1) % ring.length]) >= 1e-7);
    const poly = apart.filter((p, i) => {
      const [q, r] = [apart[(i + apart.length - 1) % apart.length], apart[(i + 1) % apart.length]];
      return Math.abs((p[0] - q[0]) * (r[1] - p[1]) - (p[1] - q[1]) * (r[0] - p[0])) > 1e-6;
    });
    return poly.length >= 3 && Math.abs(polygonArea(poly)) > 1e-6 ? [poly] : [];
  });
}

export interface CurtainCut {
  error?: boolean; // only square systems can be cut
  panes: { poly: Point[]; perimeter: number; area: number }[];
  uprights: Piece[];
  horizontals: Piece[];
  heads: Piece[];
  totals: { area: number };
}

const isRect = (poly: Polygon): boolean => poly.length === 4 && poly.every((p, i) => p.some((value, k) => Math.abs(value - poly[(i + 1) % 4][k]) < 0.01));

export function cutCurtain({ panels, mullions, totals }: CurtainLayout, top: TopLine): CurtainCut {
  const { uMin, uMax, vMin, vMax } = totals;
  const piece = (kind: Piece['kind'], a: Point, b: Point): Piece[] => (distance(a, b) > 1 ? [{ kind, a, b, length: distance(a, b) }] : []);
  const panes = panels.flatMap(({ glass }) => {
    const [us, vs] = [glass.map(([u]) => u), glass.map(([, v]) => v)];
    return cutRect(top, Math.min(...us), Math.max(...us), Math.min(...vs), Math.max(...vs)).map((poly) => ({ poly, perimeter: perimeterOf(poly), area: Math.abs(polygonArea(poly)) }));
  });
  const isUpright = ({ a, b }: Piece) => Math.abs(a[0] - b[0]) < 0.01;
  const uprights = mullions.filter(isUpright).flatMap(({ kind, a, b }) => {
    const [low, high] = a[1] < b[1] ? [a, b] : [b, a];
    const end = Math.min(high[1], zAt(top, low[0]));
    return end > low[1] ? piece(kind, low, [low[0], end]) : [];
  });
  const horizontals = mullions.filter((each) => !isUpright(each)).flatMap(({ kind, a, b }) => {
    const v = a[1];
    return aboveRuns(top, Math.min(a[0], b[0]), Math.max(a[0], b[0]), v).flatMap(([from, to]) => piece(kind, [from, v], [to, v]));
  });
  // along the roof, wherever it cuts something off
  const at = stops(top, uMin, uMax, [vMin, vMax]);
  const heads = at.slice(1).flatMap((to, i) => {
    const from = at[i];
    const middle = zAt(top, (from + to) / 2);
    return middle > vMin + EPS && middle < vMax - EPS ? piece('head', [from, zAt(top, from)], [to, zAt(top, to)]) : [];
  });
  return { error: !panels.every(({ glass }) => isRect(glass)) || undefined, panes, uprights, horizontals, heads, totals: { area: panes.reduce((sum, { area }) => sum + area, 0) } };
}
