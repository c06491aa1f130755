/// Cuts with half-spaces: everything on one side of a plane, or the part of that within a polygon's prism.
/// Roofs cut walls this way. A plain cut needs no boolean kernel; so does a bounded one whose polygon covers
/// all that the plane takes away, as it mostly does.

import { subtractAll } from '../booleans';
import type { GeoCtx } from '../context';
import { curvePoints } from '../curves/curves';
import { apply, area2, dot, I4, invert, scale, type Matrix, type Vec, type Vec3 } from '../math';
import { Mesh } from '../mesh';
import { extrudeShapes } from '../sweeps/sweeps';
import { isInside } from './outline';
import { cutByPlane, scaleOf } from './plane-cut';

export interface HalfSpacePlane {
  p: Vec3; // a point of the plane
  n: Vec3; // unit, away from the half-space's material
  pos: Matrix; // the plane's placement
}

/// The plane of an IfcHalfSpaceSolid; undefined when its base surface is not flat.
export function halfSpacePlane(g: GeoCtx, hs: number): HalfSpacePlane | undefined {
  const surface = g.r(hs, 'BaseSurface');
  if (g.t(surface) !== 'IFCPLANE') return undefined;
  const pos = g.axis2(g.r(surface, 'Position'));
  const z: Vec3 = [pos[8], pos[9], pos[10]];
  const n = g.bool(g.a(hs, 'AgreementFlag'), true) ? z : scale(z, -1);
  return { p: [pos[12], pos[13], pos[14]], n, pos };
}

/// The mesh without a half-space solid, closed where it was cut.
export function halfSpaceCut(g: GeoCtx, a: Mesh, hs: number): Mesh {
  const plane = halfSpacePlane(g, hs);
  if (!plane) {
    g.note('Half-spaces behind curved surfaces are not cut');
    return a;
  }
  const { p, n } = plane;
  const d = dot(p, n);
  const kept = cutByPlane(a, n, d);
  if (kept === a || g.t(hs) !== 'IFCPOLYGONALBOUNDEDHALFSPACE') return kept;

  const outline = curvePoints(g, g.r(hs, 'PolygonalBoundary'));
  if (outline.length > 3 && outline[0].every((v, k) => Math.abs(v - outline[outline.length - 1][k]) <= 1e-9)) outline.pop();
  if (outline.length < 3) return kept;
  const place = g.axis2(g.r(hs, 'Position'));
  const taken = cutByPlane(a, scale(n, -1), -d);
  const box = taken.copy().transform(invert(place) ?? I4).bounds;
  if (!box) return a;
  const reach = reachOf(outline, box.min, box.max, scaleOf(a) * 1e-5);
  if (reach === 'all') return kept;
  if (reach === 'none') return a;

  const height = box.max[2] - box.min[2];
  const ring = area2(outline) < 0 ? outline.reverse() : outline;
  const prism = extrudeShapes([{ outer: ring.map(([x, y]) => [x, y]), holes: [] }], [0, 0, 1], height * 1.2);
  const [x, y, z] = apply(place, 0, 0, box.min[2] - height * 0.1);
  prism.transform([...place.slice(0, 12), x, y, z, 1]);
  return subtractAll(a, [cutByPlane(prism, scale(n, -1), -d)], g);
}

/// How much of a box the polygon covers, both seen along z.
function reachOf(outline: readonly Vec[], min: Vec3, max: Vec3, tol: number): 'all' | 'some' | 'none' {
  const x = outline.map((p) => p[0]);
  const y = outline.map((p) => p[1]);
  const ring = outline.map((_, i) => i);
  const left = min[0] + tol;
  const right = max[0] - tol;
  const low = min[1] + tol;
  const high = max[1] - tol;
  if (Math.max(...x) <= left || Math.min(...x) >= right || Math.max(...y) <= low || Math.min(...y) >= high) return 'none';
  // an edge that passes through the box leaves a part of it out
  const crossed = ring.some((i) => {
    const j = (i + 1) % ring.length;
    return passes(x[i], y[i], x[j], y[j], left, low, right, high);
  });
  if (crossed) return 'some';
  return isInside(ring, (left + right) / 2, (low + high) / 2, { x, y }) ? 'all' : 'none';
}

/// Whether a segment has a part inside a box (clipped to it side by side).
function passes(x0: number, y0: number, x1: number, y1: number, left: number, low: number, right: number, high: number): boolean {
  let from = 0;
  let to = 1;
  const within = (start: number, delta: number, least: number, most: number): boolean => {
    if (delta === 0) return start > least && start < most;
    const a = (least - start) / delta;
    const b = (most - start) / delta;
    from = Math.max(from, Math.min(a, b));
    to = Math.min(to, Math.max(a, b));
    return from < to;
  };
  return within(x0, x1 - x0, left, right) && within(y0, y1 - y0, low, high);
}
