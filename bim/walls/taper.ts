/// Tapered walls: straight walls that are thicker at one end than at the other. The fixed face stays straight
/// along the wall's line, half the mean thickness off it; the free face slants.

import { along, distance, left, sub, unit, type Point } from '../../base/plane';
import type { End, Side, WallLayer, WallPlan } from './wall';

export interface Taper {
  ts: number; // thickness at the start, mm
  te: number; // and at the end
  fix: Side; // the fixed face
}

/// Where the two faces lie, as offsets from the wall's line.
export interface Faces {
  yl: number;
  yr: number;
}

export const TAPER_MIN = 20; // mm
export const TAPER_MAX = 5000;
/// The least thickness of the layer that takes up the difference.
export const MIN_CORE = 10;
const EPS = 1e-6;

/// A typed taper made clean: null for an even wall, or the key of what is wrong with it.
export function cleanTaper(
  raw: { ts?: unknown; te?: unknown; fix?: unknown } | null | undefined,
  layers?: readonly WallLayer[] | null,
): Taper | { error: string } | null {
  const given = (value: unknown) => value !== undefined && value !== null;
  if (!raw || (!given(raw.ts) && !given(raw.te))) return null;
  if (typeof raw.ts !== 'number' || typeof raw.te !== 'number' || !Number.isFinite(raw.ts + raw.te)) return { error: 'wall.taper.err.number' };
  const [ts, te] = [raw.ts, raw.te].map((value) => Math.round(value * 10) / 10);
  if (Math.max(ts, te) > TAPER_MAX) return { error: 'wall.taper.err.max' };
  if (Math.min(ts, te) < TAPER_MIN) return { error: 'wall.taper.err.min' };
  if (layers?.length && Math.min(ts, te) < minThickness(layers) - EPS) return { error: 'wall.taper.err.layers' };
  if (Math.abs(ts - te) < 0.05) return null;
  return { ts, te, fix: raw.fix === 'right' ? 'right' : 'left' };
}

export function taperOf(wall: WallPlan): Taper | null {
  const { ts, te, fix } = wall;
  return ts !== undefined && te !== undefined && !wall.bulge ? { ts, te, fix: fix ?? 'left' } : null;
}

/// The faces at the start and at the end.
export function taperFaces(wall: WallPlan): [start: Faces, end: Faces] {
  const { ts, te, fix } = taperOf(wall) ?? { ts: wall.t, te: wall.t, fix: 'left' };
  const half = wall.t / 2;
  const at = (t: number): Faces => (fix === 'left' ? { yl: half, yr: half - t } : { yl: t - half, yr: -half });
  return [at(ts), at(te)];
}

/// The faces at a station; beyond the wall's ends those of the end.
export function facesAt(wall: WallPlan & { len?: number }, s: number, length = wall.len || distance(wall.a, wall.b) || 1): Faces {
  if (!taperOf(wall)) return { yl: wall.t / 2, yr: -wall.t / 2 };
  const [start, end] = taperFaces(wall);
  const k = Math.min(1, Math.max(0, s / length));
  return { yl: start.yl + (end.yl - start.yl) * k, yr: start.yr + (end.yr - start.yr) * k };
}

/// The free face's ends in plan.
export function freeFacePoints(wall: WallPlan): { a: Point; b: Point; fix: Side } {
  const fix = wall.fix ?? 'left';
  const n = left(unit(sub(wall.b, wall.a)) ?? [1, 0]);
  const [start, end] = taperFaces({ ...wall, fix });
  const free = fix === 'left' ? 'yr' : 'yl';
  return { a: along(wall.a, n, start[free]), b: along(wall.b, n, end[free]), fix };
}

/// From where and in which direction the thickness is measured at an end: from the fixed face into the wall.
export function normalAtEnd(wall: WallPlan, end: End): { o: Point; d: Point; fix: Side } {
  const fix = wall.fix ?? 'left';
  const n = left(unit(sub(wall.b, wall.a)) ?? [1, 0]);
  const outward = fix === 'left' ? 1 : -1;
  return { o: along(wall[end], n, (outward * wall.t) / 2), d: [-n[0] * outward, -n[1] * outward], fix };
}

/// The layer that takes up a taper: the thickest of the core, else the thickest that is no cavity.
export function variableLayer(layers: readonly WallLayer[]): number | null {
  const thickest = (test: (layer: WallLayer) => boolean) =>
    layers.reduce<number | null>((best, layer, i) => (layer.t > 0 && test(layer) && (best === null || layer.t > layers[best].t) ? i : best), null);
  return thickest((layer) => !!layer.core && layer.kind !== 'cavity') ?? thickest((layer) => layer.kind !== 'cavity');
}

export function fixedLayersThickness(layers: readonly WallLayer[]): number {
  const variable = variableLayer(layers);
  return layers.reduce((sum, layer, i) => (i === variable ? sum : sum + layer.t), 0);
}

/// The least total thickness that the layers allow.
export const minThickness = (layers: readonly WallLayer[]): number => fixedLayersThickness(layers) + (variableLayer(layers) === null ? 0 : MIN_CORE);

/// The layers at both ends, or null when the variable one would become too thin.
export function layersAtEnds(layers: readonly WallLayer[], ts: number, te: number): { a: WallLayer[]; b: WallLayer[] } | null {
  const variable = variableLayer(layers);
  const copy = (t?: number) => layers.map((layer, i) => (t !== undefined && i === variable ? { ...layer, t } : { ...layer }));
  if (!(ts > 0 && te > 0) || variable === null) return { a: copy(), b: copy() };
  const rest = fixedLayersThickness(layers);
  if (Math.min(ts, te) - rest < MIN_CORE - EPS) return null;
  return { a: copy(ts - rest), b: copy(te - rest) };
}

/// The same text for walls of the same thickness.
export function thicknessKey(wall: WallPlan): string {
  const taper = taperOf(wall);
  return taper ? `${taper.ts}/${taper.te}/${taper.fix}` : String(Math.round(wall.t * 10) / 10);
}

export function thicknessText(wall: WallPlan, format: (mm: number) => string): string {
  const taper = taperOf(wall);
  return taper ? `${format(taper.ts)} – ${format(taper.te)}` : format(wall.t);
}

/// The two thicknesses of the part of a tapered wall between two stations, and how far the part's own line lies
/// to the left of the wall's.
export function taperPart(wall: WallPlan & { len?: number }, from: number, to: number): { ts: number; te: number; t: number; shift: number } {
  const [start, end] = [facesAt(wall, from), facesAt(wall, to)];
  const [ts, te] = [start.yl - start.yr, end.yl - end.yr];
  const t = (ts + te) / 2;
  // the fixed face stays where it is, half the part's own mean thickness off its line
  const shift = (wall.fix ?? 'left') === 'left' ? (wall.t - t) / 2 : (t - wall.t) / 2;
  return { ts, te, t, shift };
}
