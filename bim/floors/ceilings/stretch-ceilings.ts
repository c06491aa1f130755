/// Stretch ceilings: a film between bars round the room. The film comes in strips, so its take-off needs their
/// seams, the corners that the bars turn, and the platforms for what hangs from it.

import { anticlockwise, boxOf, cross, dot, inPolygon, sub, turned, unit, type Point, type Polygon } from '../../../base/plane';
import type { StoreyLoops } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import { clipSeg, type Segment } from './ceiling-grid';
import { ceilingLoop, type Ceiling } from './ceilings';

export interface StretchSpec {
  filmWidth: number; // mm
  shrink: number; // the share by which the film is cut smaller than the room, in percent
  barLength: number;
  drop: number; // of the film below what it hangs from
  dir?: 'u' | 'v'; // of the strips; the lay-out chooses when unset
  angle: number; // degrees
}

export const STRETCH_DEFAULTS = { filmWidth: 3200, shrink: 7, barLength: 2500, drop: 30 };
const EPS = 0.01; // mm

type Direction = 'u' | 'v';
type Ring = Point[];

export interface Strip {
  frame: Ring; // the part of the outline that it covers, in the frame of the strips
  width: number;
  length: number;
}

export interface StripLayout {
  dir: Direction;
  strips: Strip[];
  seams: Segment[];
  seamLength: number;
}

export interface StretchLayout extends StripLayout {
  inside: number; // corners
  outside: number;
  bars: number;
  perimeter: number;
  film: number; // mm², as ordered
}

export const okRing = (ring: unknown): ring is Ring =>
  Array.isArray(ring) && ring.length >= 3 && ring.every((p) => Array.isArray(p) && Number.isFinite(p[0]) && Number.isFinite(p[1]));

/// The part of a ring on one side of a limit on an axis.
export function clipHalf(ring: Polygon, axis: 0 | 1, limit: number, keepHigh: boolean): Ring {
  const inside = (p: Point) => (keepHigh ? p[axis] >= limit : p[axis] <= limit);
  return ring.flatMap((a, i): Ring => {
    const b = ring[(i + 1) % ring.length];
    const kept: Ring = inside(a) ? [a] : [];
    if (inside(a) !== inside(b)) {
      const t = (limit - a[axis]) / (b[axis] - a[axis]);
      kept.push([a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t]);
    }
    return kept;
  });
}

/// The corners at which the film turns inwards, as in a plain room, and outwards, as round a column.
export function corners(outer: Polygon, holes: readonly Polygon[] = []): { inside: number; outside: number } {
  const count = { inside: 0, outside: 0 };
  for (const ring of [anticlockwise(outer), ...holes.map((hole) => anticlockwise(hole).reverse())]) {
    ring.forEach((b, i) => {
      const [from, to] = [sub(b, ring.at(i - 1)!), sub(ring[(i + 1) % ring.length], b)];
      const [u, v] = [unit(from), unit(to)];
      if (!u || !v || Math.hypot(...from) < EPS || Math.hypot(...to) < EPS) return;
      const sine = cross(u, v);
      if (Math.abs(sine) < 1e-6 && dot(u, v) > 0) return;
      if (sine > 0) count.inside++;
      else count.outside++;
    });
  }
  return count;
}

/// The strips over an outline, stacked across their direction; the last one is the narrower rest.
export function lay(rings: readonly Polygon[], extents: readonly [[number, number], [number, number]], dir: Direction, filmWidth: number): StripLayout {
  const [along, across] = dir === 'u' ? ([0, 1] as const) : ([1, 0] as const);
  const [lo, hi] = extents[across];
  const count = Math.max(1, Math.ceil((hi - lo) / filmWidth - 1e-9));
  const layout: StripLayout = { dir, strips: [], seams: [], seamLength: 0 };
  for (let i = 0; i < count; i++) {
    const [near, far] = [lo + i * filmWidth, Math.min(lo + (i + 1) * filmWidth, hi)];
    let frame: Ring = [...rings[0]];
    if (i) frame = clipHalf(frame, across, near, true);
    if (i < count - 1) frame = clipHalf(frame, across, far, false);
    const reach = frame.map((p) => p[along]);
    layout.strips.push({ frame, width: far - near, length: reach.length ? Math.max(...reach) - Math.min(...reach) : 0 });
    if (!i) continue;
    const [from, to] = extents[along];
    const end = (at: number): Point => (dir === 'u' ? [at, near] : [near, at]);
    for (const seam of clipSeg(end(from - 1), end(to + 1), rings)) {
      const long = Math.hypot(seam[2] - seam[0], seam[3] - seam[1]);
      if (long <= EPS) continue;
      layout.seams.push(seam);
      layout.seamLength += long;
    }
  }
  return layout;
}

/// The settings of a stretch ceiling with their defaults; nothing for other ceilings.
export function stretchSpecOf(ceiling: Partial<Ceiling>): StretchSpec | null {
  if (ceiling.ceilingKind !== 'stretch') return null;
  const number = (value: unknown, missing: number, zero = false) =>
    typeof value === 'number' && Number.isFinite(value) && (zero ? value >= 0 : value > 0) ? value : missing;
  const { direction, gridAngle } = ceiling;
  return {
    filmWidth: number(ceiling.filmWidth, STRETCH_DEFAULTS.filmWidth),
    shrink: number(ceiling.shrink, STRETCH_DEFAULTS.shrink, true),
    barLength: number(ceiling.barLength, STRETCH_DEFAULTS.barLength),
    drop: number(ceiling.drop, STRETCH_DEFAULTS.drop, true),
    ...(direction === 'u' || direction === 'v' ? { dir: direction } : {}),
    angle: typeof gridAngle === 'number' ? gridAngle : 0,
  };
}

/// The film and bars of a ceiling. Without a direction of its own it takes the one with the shorter seams.
export function stretchLayout(outer: Polygon, holes: readonly Polygon[], spec: StretchSpec): StretchLayout {
  const turn = (-spec.angle * Math.PI) / 180;
  const rings = [outer, ...holes].map((ring) => ring.map((p) => turned(p, turn)));
  const { x0, y0, x1, y1 } = boxOf(rings[0]);
  const directions = spec.dir ? [spec.dir] : (['u', 'v'] as const);
  const [best] = directions.map((dir) => lay(rings, [[x0, x1], [y0, y1]], dir, spec.filmWidth)).sort((a, b) => a.seamLength - b.seamLength);
  const edges = rings.flatMap((ring) => ring.map((p, i) => Math.hypot(...sub(ring[(i + 1) % ring.length], p))));
  const perimeter = edges.reduce((sum, long) => sum + long, 0);
  return {
    ...best,
    ...corners(outer, holes),
    perimeter,
    bars: Math.ceil(perimeter / spec.barLength),
    film: best.strips.reduce((sum, { width, length }) => sum + width * length, 0) * (1 - spec.shrink / 100) ** 2,
  };
}

// Take-off

export interface Device {
  kind: string;
  storey: number | null;
  at?: Point;
  x?: number;
  y?: number;
}

/// Who knows the devices of a model puts in here how those are found that hang from ceilings.
export const hangingDevices: ((w: ModelWriter) => readonly Device[])[] = [];

/// Devices that hang from the ceiling need a platform behind the film.
export const isPlatformDevice = (kind: string, table: Readonly<Record<string, { mount?: string } | undefined>>): boolean => table[kind]?.mount === 'ceiling';

export function platformsFor<T extends Pick<Device, 'at' | 'x' | 'y'>>(outer: unknown, holes: readonly unknown[], fixtures: readonly T[]): T[] {
  if (!okRing(outer)) return [];
  return fixtures.filter(({ at, x, y }) => {
    const p: Point = at ?? [x ?? NaN, y ?? NaN];
    return p.every(Number.isFinite) && inPolygon(outer, p) && !holes.some((hole) => okRing(hole) && inPolygon(hole, p));
  });
}

export interface StretchRow {
  c: Ceiling;
  loop: { poly: Polygon; holes: readonly Polygon[] } | null;
  lay: StretchLayout | null;
  platforms: number;
  finished: number; // mm above the storey
}

/// A row for every stretch ceiling, also for one whose room is gone. `devices` are those that need a platform.
export function stretchTakeoff(ceilings: readonly Ceiling[], loopsOf: (storey: number) => StoreyLoops, devices: readonly Device[]): StretchRow[] {
  return ceilings.flatMap((c): StretchRow[] => {
    const spec = stretchSpecOf(c);
    if (!spec) return [];
    const loop = (c.storey !== null && ceilingLoop(c, loopsOf(c.storey))) || null;
    const platforms = loop ? platformsFor(loop.poly, loop.holes, devices.filter(({ storey }) => storey === c.storey)).length : 0;
    return [{ c, loop, lay: loop && stretchLayout(loop.poly, loop.holes, spec), platforms, finished: c.height }];
  });
}
