/// Reading a roof's plan: its height at a point, and the lines where its faces meet. The plan itself is built in
/// `roof-plan.ts`.

import { distance, dot, inPolygon, sub, type Point, type Polygon } from '../../base/plane';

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

/// The lines that two faces share: ridges, hips and valleys.
export function ridgeLines(faces: readonly Pick<RoofFace, 'poly'>[]): [ax: number, ay: number, bx: number, by: number][] {
  const met = new Map<string, number>();
  const lines: [number, number, number, number][] = [];
  for (const { poly } of faces) {
    poly.forEach((a, i) => {
      const b = poly[(i + 1) % poly.length];
      const key = [a, b].map(([x, y]) => `${Math.round(x)},${Math.round(y)}`).sort().join(';');
      const times = (met.get(key) ?? 0) + 1;
      met.set(key, times);
      if (times === 2 && distance(a, b) > 0) lines.push([...a, ...b]);
    });
  }
  return lines;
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
