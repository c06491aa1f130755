/// Reading a roof's plan: its height at a point, and the lines where its faces meet. The plan itself is built in
/// `roof-plan.ts`.

import { cross, distance, dot, inPolygon, mix, segmentDistance, sub, type Point, type Polygon } from '../../base/plane';

export interface RoofFace {
  poly: Point[]; // convex, in plan
  o: Point; // on its eave line
  n: Point; // from the eave up the slope
  slope: number; // rise per run
  edge: number; // of the outline, that it rises from
  rect?: boolean; // its height counts from `eaveAt` instead of the roof's eaves
  eaveAt?: number; // mm
}

export interface RoofPlan {
  faces: RoofFace[];
  ov: number; // overhang, mm
  s: number; // rise per run
}

/// The part of a convex polygon where nx·x + ny·y ≤ c.
export function clipHalf(poly: Polygon, nx: number, ny: number, c: number): Point[] {
  const off = poly.map(([x, y]) => nx * x + ny * y - c);
  return poly.flatMap((a, i): Point[] => {
    const j = (i + 1) % poly.length;
    const [fa, fb, b] = [off[i], off[j], poly[j]];
    const kept: Point[] = fa <= 1e-9 ? [a] : [];
    if ((fa < -1e-9 && fb > 1e-9) || (fa > 1e-9 && fb < -1e-9)) {
      const t = fa / (fa - fb);
      kept.push([a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t]);
    }
    return kept;
  });
}

export const faceHeight = ({ ov, s }: Pick<RoofPlan, 'ov' | 's'>, face: RoofFace, p: Point): number => {
  const up = dot(sub(p, face.o), face.n);
  return face.rect ? (face.eaveAt ?? 0) + face.slope * up : -ov * s + face.slope * (up + ov);
};

/// The roof's height above its eave line, or nothing where no face covers the point.
export function heightAt(plan: RoofPlan, p: Point): number | undefined {
  const heights = plan.faces.filter(({ poly }) => inPolygon(poly, p)).map((face) => faceHeight(plan, face, p));
  return heights.length ? Math.max(...heights) : undefined;
}

const SAME = 1; // mm

/// The lines that two faces share: ridges, hips and valleys. Where pitches differ, several faces may lie along one side of
/// another; that is still one line.
export function ridgeLines(faces: readonly Pick<RoofFace, 'poly' | 'edge' | 'slope'>[]): [ax: number, ay: number, bx: number, by: number][] {
  const sides = faces.flatMap((face) => face.poly.map((a, i) => ({ face, a, b: face.poly[(i + 1) % face.poly.length] }))).filter(({ a, b }) => distance(a, b) > SAME);
  const lines = sides.flatMap(({ face, a, b }): [Point, Point][] => {
    const long = distance(a, b);
    const covered = sides.flatMap((other): [number, number][] => {
      const level = other.face.edge === face.edge && other.face.slope === face.slope; // parts of one face
      if (level || [other.a, other.b].some((p) => Math.abs(cross(sub(b, a), sub(p, a))) / long > SAME)) return [];
      const [from, to] = [other.a, other.b].map((p) => Math.min(long, Math.max(0, dot(sub(p, a), sub(b, a)) / long))).sort((p, q) => p - q);
      return to - from > SAME ? [[from, to]] : [];
    }).sort((p, q) => p[0] - q[0]);
    const runs: [number, number][] = [];
    for (const [from, to] of covered) {
      const last = runs.at(-1);
      if (last && from <= last[1] + SAME) last[1] = Math.max(last[1], to);
      else runs.push([from, to]);
    }
    return runs.map(([from, to]) => [mix(a, b, from / long), mix(a, b, to / long)]);
  });
  // each is found from both of its sides
  const found: [Point, Point][] = [];
  for (const line of lines.reverse().sort((p, q) => distance(...q) - distance(...p))) {
    if (!found.some((other) => line.every((p) => segmentDistance(p, ...other) <= 2 * SAME))) found.push(line);
  }
  return found.map(([a, b]) => [...a, ...b]);
}

/// Whether all turns of a polygon go the same way.
export function isConvex(poly: Polygon): boolean {
  const turns = poly.map((p, i) => {
    const [q, r] = [poly[(i + 1) % poly.length], poly[(i + 2) % poly.length]];
    return (q[0] - p[0]) * (r[1] - q[1]) - (q[1] - p[1]) * (r[0] - q[0]);
  });
  const real = turns.filter((turn) => Math.abs(turn) >= 1e-6);
  return real.every((turn) => turn > 0) || real.every((turn) => turn < 0);
}
