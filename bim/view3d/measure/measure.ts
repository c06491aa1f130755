/// The points a measurement snaps to, and its numbers. Points are in viewer space (metres, Y up).

import { fmtM2, getDisplayUnits, lenMark } from '../../core/units';

export type Point3 = [number, number, number];
export interface ScreenPoint {
  x: number;
  y: number;
}
export type Project = (point: Point3) => ScreenPoint | null;

/// The corner nearest the cursor, else the point of an edge under it. Of several at one distance, the last.
export function snapTo(
  points: readonly Point3[],
  edges: ArrayLike<number>,
  cursor: ScreenPoint,
  project: Project,
  { vertexPx = 10, edgePx = 8 } = {},
): { kind: 'vertex' | 'edge'; point: Point3 } | null {
  const away = (at: ScreenPoint) => Math.hypot(at.x - cursor.x, at.y - cursor.y);
  let best: Point3 | null = null;
  let nearest = vertexPx;
  for (const point of points) {
    const at = project(point);
    if (!at || away(at) > nearest) continue;
    nearest = away(at);
    best = point;
  }
  if (best) return { kind: 'vertex', point: [...best] };

  nearest = edgePx;
  for (let i = 0; i < edges.length; i += 6) {
    const a: Point3 = [edges[i], edges[i + 1], edges[i + 2]];
    const b: Point3 = [edges[i + 3], edges[i + 4], edges[i + 5]];
    const from = project(a);
    const to = project(b);
    if (!from || !to) continue;
    const f = along(from, to, cursor);
    const foot = { x: from.x + (to.x - from.x) * f, y: from.y + (to.y - from.y) * f };
    if (away(foot) > nearest) continue;
    nearest = away(foot);
    best = edgePoint(a, b, f, from, to, project);
  }
  return best && { kind: 'edge', point: best };
}

/// The point of an edge that shows at a fraction of its picture. Seen in perspective, the nearer half of an
/// edge takes more than half of the picture, so the fraction along the edge is searched for.
function edgePoint(a: Point3, b: Point3, f: number, from: ScreenPoint, to: ScreenPoint, project: Project): Point3 {
  const at = (t: number): Point3 => [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t];
  let low = 0;
  let high = 1;
  let t = f;
  for (let step = 0; step < 40; step++) {
    const shown = project(at(t));
    if (!shown) break;
    const off = along(from, to, shown, false) - f;
    if (Math.abs(off) < 1e-6) break;
    if (off < 0) low = t;
    else high = t;
    t = (low + high) / 2;
  }
  return at(t);
}

function along(from: ScreenPoint, to: ScreenPoint, point: ScreenPoint, held = true): number {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const length = dx * dx + dy * dy;
  if (!length) return 0;
  const f = ((point.x - from.x) * dx + (point.y - from.y) * dy) / length;
  return held ? Math.min(1, Math.max(0, f)) : f;
}

/// Brings the second point onto an axis through the first when it shows close to the cursor there.
export function axisSnap(a: Point3, b: Point3, cursor: ScreenPoint, project: Project, tolerancePx = 12): Point3 {
  let best = b;
  let nearest = tolerancePx;
  for (let axis = 0; axis < 3; axis++) {
    if (Math.abs(b[axis] - a[axis]) <= 1e-6) continue;
    const candidate: Point3 = [...a];
    candidate[axis] = b[axis];
    const at = project(candidate);
    if (!at) continue;
    const away = Math.hypot(at.x - cursor.x, at.y - cursor.y);
    if (away > tolerancePx || (best !== b && away >= nearest)) continue;
    nearest = away;
    best = candidate;
  }
  return best;
}

/// The second point on the axis through the first that it lies nearest to. Looking straight down, only
/// the two level axes count.
export function orthoPoint(a: Point3, b: Point3, topDown = false): Point3 {
  const axes = topDown ? [0, 2] : [0, 1, 2];
  const axis = axes.reduce((most, each) => (Math.abs(b[each] - a[each]) > Math.abs(b[most] - a[most]) ? each : most));
  const point: Point3 = [...a];
  point[axis] = b[axis];
  return point;
}

export function distance(a: Point3, b: Point3): number {
  return Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
}

/// The way from one point to the other along the model's axes (Z up).
export function ifcDelta(a: Point3, b: Point3): Point3 {
  return [b[0] - a[0], a[2] - b[2], b[1] - a[1]];
}

/// Metres as the person reads lengths.
export function fmtLength(metres: number): string {
  return lenMark(metres * 1000, getDisplayUnits());
}

export function fmtArea(m2: number): string {
  return fmtM2(m2, getDisplayUnits());
}
