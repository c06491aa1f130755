/// Shaping the ground by hand: where the brush dabs along a path, which points it holds, and what becomes of their
/// heights. Ground whose points lie too far apart gets further ones first, which change nothing by themselves.

import { relaid } from './build';
import type { Corner, Point } from './plan';
import type { Surface } from './surface';

/// Dabs along a path, one every step, and one at its end.
export function dabsAlong(path: readonly Point[], step: number): Point[] {
  const points = path.filter(([x, y]) => Number.isFinite(x) && Number.isFinite(y));
  if (!points.length) return [];
  const dabs = [points[0]];
  if (!(step > 0) || points.length === 1) return dabs;
  let left = step;
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
    let at = left;
    for (; at <= long && long > 0; at += step) dabs.push([a[0] + ((b[0] - a[0]) * at) / long, a[1] + ((b[1] - a[1]) * at) / long]);
    left = at - long;
  }
  const [last, end] = [dabs[dabs.length - 1], points[points.length - 1]];
  if (Math.hypot(end[0] - last[0], end[1] - last[1]) > step / 20) dabs.push(end);
  return dabs;
}

/// The surface's vertices within a radius, with the triangles that touch them.
export function near(surface: Surface, x: number, y: number, r: number): { points: Set<number>; triangles: number[] } {
  const points = new Set<number>();
  const triangles = surface.trianglesIn(x - r, y - r, x + r, y + r);
  for (const t of triangles) {
    for (let i = 3 * t; i < 3 * t + 3; i++) {
      const v = surface.tris[i];
      const [dx, dy] = [surface.X[v] + surface.ox - x, surface.Y[v] + surface.oy - y];
      if (dx * dx + dy * dy <= r * r) points.add(v);
    }
  }
  return { points, triangles };
}

export type BrushMode = 'raise' | 'lower' | 'smooth' | 'flatten' | 'slope';

export interface Stroke {
  mode: BrushMode;
  dabs: readonly Point[]; // of a slope, its two ends
  r: number;
  amount: number; // by which the middle of a dab rises or sinks
  z: number; // of flattened ground, and of a slope's first end
  z2: number;
}

/// Full in the middle, nothing at the rim, without a kink at either.
const falloff = (share: number) => (share >= 1 ? 0 : (1 - share * share) ** 2);

/// The heights of the points that a stroke changes.
export function brushed(surface: Surface, { mode, dabs, r, amount, z, z2 }: Stroke, locked: (v: number) => boolean): Map<number, number> {
  const heights = new Map<number, number>();
  const heightOf = (v: number) => heights.get(v) ?? surface.Z[v];
  if (mode === 'slope') {
    const [a, b] = dabs;
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const long = dx * dx + dy * dy || 1;
    const reach = Math.sqrt(long) / 2 + r;
    for (const v of near(surface, (a[0] + b[0]) / 2, (a[1] + b[1]) / 2, reach).points) {
      const [x, y] = surface.corner(v);
      const t = Math.min(1, Math.max(0, ((x - a[0]) * dx + (y - a[1]) * dy) / long));
      const off = Math.hypot(x - a[0] - dx * t, y - a[1] - dy * t) / r;
      if (off < 1 && !locked(v)) heights.set(v, surface.Z[v] + (z + (z2 - z) * t - surface.Z[v]) * edged(off));
    }
    return heights;
  }
  // along a path the dabs overlap: together they do what one does
  const most = new Map<number, number>();
  for (const [x, y] of dabs) {
    const { points, triangles } = near(surface, x, y, r);
    const mean = mode === 'smooth' ? means(surface, triangles, heightOf) : null;
    for (const v of points) {
      if (locked(v)) continue;
      const share = Math.hypot(surface.X[v] + surface.ox - x, surface.Y[v] + surface.oy - y) / r;
      if (mode === 'smooth') heights.set(v, heightOf(v) + ((mean!.get(v) ?? heightOf(v)) - heightOf(v)) * 0.5 * falloff(share));
      else most.set(v, Math.max(most.get(v) ?? 0, mode === 'flatten' ? edged(share) : falloff(share)));
    }
  }
  for (const [v, share] of most) {
    const to = mode === 'flatten' ? (z - surface.Z[v]) * share : (mode === 'lower' ? -amount : amount) * share;
    if (to) heights.set(v, surface.Z[v] + to);
  }
  return heights;
}

/// Full over most of the brush, and down to nothing over its outer third.
const edged = (share: number) => (share <= 0.66 ? 1 : falloff((share - 0.66) / 0.34));

function means(surface: Surface, triangles: readonly number[], heightOf: (v: number) => number): Map<number, number> {
  const sums = new Map<number, [sum: number, count: number]>();
  for (const t of triangles) {
    const corners = [0, 1, 2].map((i) => surface.tris[3 * t + i]);
    for (const v of corners) {
      const known = sums.get(v) ?? [0, 0];
      for (const other of corners) if (other !== v) [known[0], known[1]] = [known[0] + heightOf(other), known[1] + 1];
      sums.set(v, known);
    }
  }
  return new Map([...sums].map(([v, [sum, count]]) => [v, sum / count]));
}

const tidy = (value: number) => Math.round(value * 1e4) / 1e4;
const FLAT = 1; // mm by which the ground may bend at an edge that need not stay

/// The surface with points no further apart than a spacing under some dabs, or the same one where it has them.
export function refined(surface: Surface, dabs: readonly Point[], radius: number, spacing: number): Surface {
  const r = radius + 1.5 * spacing; // a row beyond the brush, which stays down and holds the ground behind it
  const area = new Set<number>();
  const held = (x: number, y: number) => dabs.some(([dx, dy]) => (x - dx) ** 2 + (y - dy) ** 2 <= r * r);
  const cell = spacing / 2;
  const taken = new Set<string>();
  const take = (x: number, y: number) => taken.add(`${Math.floor(x / cell)},${Math.floor(y / cell)}`);
  const free = (x: number, y: number) => {
    const [i, j] = [Math.floor(x / cell), Math.floor(y / cell)];
    for (let di = -1; di <= 1; di++) for (let dj = -1; dj <= 1; dj++) if (taken.has(`${i + di},${j + dj}`)) return false;
    return true;
  };
  for (const [x, y] of dabs) for (const t of surface.trianglesIn(x - r, y - r, x + r, y + r)) area.add(t);
  const own = new Set<number>();
  for (const t of area) for (let i = 0; i < 3; i++) own.add(surface.tris[3 * t + i]);
  for (const v of own) take(...(surface.corner(v).slice(0, 2) as Point));

  // where the ground bends, the edge stays and is divided; elsewhere the points lie in rows
  const added: Corner[] = [];
  const first = surface.X.length;
  const edges: [number, number][] = [];
  const inner = new Map<number, { a: number; b: number; t: number; other: number }>();
  for (const t of area) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [surface.tris[3 * t + i], surface.tris[3 * t + ((i + 1) % 3)]];
      const key = surface.edgeKey(a, b);
      const known = inner.get(key);
      if (known) known.other = t;
      else inner.set(key, { a, b, t, other: -1 });
    }
  }
  for (const { a, b, t, other } of inner.values()) {
    if (other < 0 || !bends(surface, a, b, t, other)) continue;
    const [p, q] = [surface.corner(a), surface.corner(b)];
    const count = Math.ceil(Math.hypot(q[0] - p[0], q[1] - p[1]) / spacing);
    const row = [a];
    for (let i = 1; i < count; i++) {
      const [x, y, z] = [0, 1, 2].map((axis) => p[axis] + ((q[axis] - p[axis]) * i) / count);
      if (!held(x, y)) continue;
      row.push(first + added.length);
      added.push([x, y, z]);
      take(x, y);
    }
    row.push(b);
    for (let i = 1; i < row.length; i++) edges.push([row[i - 1], row[i]]);
  }
  const high = (spacing * Math.sqrt(3)) / 2;
  const rows = new Set<string>();
  for (const [dx, dy] of dabs) {
    for (let j = Math.ceil((dy - r) / high); j * high <= dy + r; j++) {
      const shift = j % 2 ? spacing / 2 : 0;
      for (let i = Math.ceil((dx - r - shift) / spacing); i * spacing + shift <= dx + r; i++) {
        const [x, y] = [i * spacing + shift, j * high];
        if (rows.has(`${i},${j}`) || !held(x, y)) continue;
        rows.add(`${i},${j}`);
        const z = free(x, y) ? surface.elevationAt(x, y) : null;
        if (z !== null) added.push([x, y, z]);
      }
    }
  }
  // as they are kept
  return added.length ? relaid(surface, area, added.map((p): Corner => [tidy(p[0]), tidy(p[1]), tidy(p[2])]), edges, own) : surface;
}

/// Whether two triangles lie in different planes.
function bends(surface: Surface, a: number, b: number, t: number, other: number): boolean {
  const far = [0, 1, 2].map((i) => surface.tris[3 * other + i]).find((v) => v !== a && v !== b);
  if (far === undefined) return false;
  const [x, y, z] = surface.corner(far);
  return Math.abs(surface.heightIn(t, x, y) - z) > FLAT;
}
