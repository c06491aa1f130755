/// Placements on the crossing of two grid axes, which may be curved and may be moved sideways first.

import type { GeoCtx } from '../context';
import { cross, frame, isZero, norm, sub, type Vec, type Vec3 } from '../math';
import { offsetPolyline } from './curves';

/// Where two axes cross, with the direction of the first one there; in the grid's own coordinates.
function crossing(g: GeoCtx, id: number | undefined): { p: Vec3; t: Vec3 } | undefined {
  const axes = g.refs(g.a(id, 'IntersectingAxes'));
  const offsets = g.a(id, 'OffsetDistances');
  const offset = (i: number): number => g.num(Array.isArray(offsets) ? offsets[i] : null, 0);
  const [a, b] = axes.map((axis, i) => {
    const pts = g.curve(g.r(axis, 'AxisCurve'));
    return offsetPolyline(g.bool(g.a(axis, 'SameSense'), true) ? pts : pts.reverse(), offset(i));
  });
  if (!a || !b) return undefined;
  let best: { p: Vec3; t: Vec3 } | undefined;
  let nearest = Infinity;
  for (let i = 0; i + 1 < a.length; i++) {
    for (let j = 0; j + 1 < b.length; j++) {
      const met = meet(a[i], a[i + 1], b[j], b[j + 1]);
      if (!met || met.beyond >= nearest) continue;
      nearest = met.beyond;
      best = { p: [met.x, met.y, offset(2)], t: norm([a[i + 1][0] - a[i][0], a[i + 1][1] - a[i][1], 0]) };
    }
  }
  return best;
}

/// Where two lines through pairs of points cross, and how far (as a share of their length) that lies
/// beyond the points: axes may be drawn too short to reach one another.
function meet(a: Vec, b: Vec, c: Vec, d: Vec): { x: number; y: number; beyond: number } | undefined {
  const [ux, uy, vx, vy] = [b[0] - a[0], b[1] - a[1], d[0] - c[0], d[1] - c[1]];
  const det = ux * vy - uy * vx;
  if (Math.abs(det) <= 1e-12 * Math.hypot(ux, uy) * Math.hypot(vx, vy)) return undefined;
  const s = ((c[0] - a[0]) * vy - (c[1] - a[1]) * vx) / det;
  const t = ((c[0] - a[0]) * uy - (c[1] - a[1]) * ux) / det;
  const beyond = Math.max(0, -s, s - 1) + Math.max(0, -t, t - 1);
  return { x: a[0] + ux * s, y: a[1] + uy * s, beyond };
}

/// The frame of an IfcGridPlacement in its grid's coordinates: x runs along the first axis, or toward what
/// the placement refers to.
export function gridFrame(g: GeoCtx, id: number): number[] | undefined {
  const at = crossing(g, g.r(id, 'PlacementLocation'));
  if (!at) return undefined;
  const ref = g.r(id, 'PlacementRefDirection');
  const toward = g.t(ref) === 'IFCVIRTUALGRIDINTERSECTION' ? crossing(g, ref) : undefined;
  const stated = toward ? sub(toward.p, at.p) : g.t(ref) === 'IFCDIRECTION' ? g.dir(ref, at.t) : at.t;
  const flat = norm([stated[0], stated[1], 0]);
  const x = isZero(flat) ? at.t : flat;
  const z: Vec3 = [0, 0, 1];
  return frame(at.p, x, cross(z, x), z);
}

/// The placement of the grid whose crossing a grid placement uses, for files that do not state it.
export function gridOf(g: GeoCtx, id: number): number | undefined {
  const axis = g.refs(g.a(g.r(id, 'PlacementLocation'), 'IntersectingAxes'))[0];
  for (const name of ['UAxes', 'VAxes', 'WAxes']) {
    const grid = axis === undefined ? undefined : g.f.inverse('IFCGRID', name).get(axis)?.[0];
    if (grid !== undefined) return g.r(grid, 'ObjectPlacement');
  }
  return undefined;
}
