/// Sunshades on the outer face of windows: a canopy above, fins beside, or louvres before the glass.

import type { Point } from '../../../base/plane';
import type { Opening } from '../wall';
import type { Solid } from './solids';

export const SHADE_KINDS = ['canopy', 'fins', 'louvres'] as const;
export type ShadeKind = (typeof SHADE_KINDS)[number];
export type ShadeLength = 'projection' | 'thickness' | 'above' | 'past' | 'depth' | 'blade' | 'spacing' | 'standoff';

export interface Shade extends Partial<Record<ShadeLength, number>> {
  kind: ShadeKind;
  count?: number; // fins
  tilt?: number; // louvres, degrees
  latitude?: number; // of the place that it was sized for
}

/// What each kind starts with, mm.
export const SHADE_START: Record<ShadeKind, Partial<Record<ShadeLength, number>>> = {
  canopy: { projection: 600, thickness: 100, above: 100, past: 150 },
  fins: { depth: 400, thickness: 50 },
  louvres: { blade: 150, spacing: 150, standoff: 100, thickness: 20 },
};
/// What can be asked for: lengths in mm, the number of fins, the degrees that louvres are tilted by.
export const SHADE_LIMITS = { length: [1, 5000], count: [2, 50], tilt: [0, 60] } as const;

const numberIn = (value: unknown, min: number, max: number): number | null => (typeof value === 'number' && value >= min && value <= max ? value : null);

/// A sunshade from whatever was given, or null for an unknown kind.
export function cleanShade(raw: Record<string, unknown> | null | undefined): Shade | null {
  const kind = SHADE_KINDS.find((each) => each === raw?.kind);
  if (!raw || !kind) return null;
  const shade: Shade = { kind };
  for (const [name, start] of Object.entries(SHADE_START[kind]) as [ShadeLength, number][]) shade[name] = numberIn(raw[name], 1e-6, SHADE_LIMITS.length[1]) ?? start;
  if (kind === 'fins') shade.count = Math.round(numberIn(raw.count, ...SHADE_LIMITS.count) ?? 2);
  if (kind === 'louvres') shade.tilt = numberIn(raw.tilt, ...SHADE_LIMITS.tilt) ?? 0;
  const latitude = numberIn(raw.latitude, -90, 90);
  if (latitude !== null) shade.latitude = latitude;
  return shade;
}

/// Its solids in the opening's frame, on the side that the window faces.
export function shadeSolids(raw: Record<string, unknown> | null, { width: W, height: H, face }: Pick<Opening, 'width' | 'height' | 'face'>, t: number): Solid[] {
  const shade = cleanShade(raw);
  if (!shade) return [];
  const s = face === 'right' ? -1 : 1;
  const out = (y: number): number => s * (t / 2 + y);
  const { thickness = 0, projection = 0, above = 0, past = 0, depth = 0, blade = 0, spacing = 1, standoff = 0, count = 2, tilt = 0 } = shade;
  const board = (y0: number, y1: number, z0: number, z1: number, x0: number, x1: number): Solid => ({
    section: [[out(y0), z0], [out(y1), z0], [out(y1), z1], [out(y0), z1]], x0, x1, style: 'shade',
  });
  if (shade.kind === 'canopy') return [board(0, projection, H + above, H + above + thickness, -past, W + past)];
  if (shade.kind === 'fins') {
    // the outer two stand beside the window
    return Array.from({ length: count }, (_, i) => {
      const x = -thickness + ((W + thickness) * i) / (count - 1);
      return board(0, depth, 0, H, x, x + thickness);
    });
  }
  const lean = (tilt * Math.PI) / 180;
  const [c, sn] = [Math.cos(lean), Math.sin(lean)];
  return Array.from({ length: Math.max(1, Math.floor(H / spacing)) }, (_, i): Solid => {
    const [y, z] = [standoff + blade / 2, spacing * (i + 0.5)];
    // the outer edge hangs lower
    const corner = (along: number, up: number): Point => [out(y + along * c + up * sn), z - along * sn + up * c];
    const [l, h] = [blade / 2, thickness / 2];
    return { section: [corner(-l, -h), corner(l, -h), corner(l, h), corner(-l, h)], x0: 0, x1: W, style: 'shade' };
  });
}
