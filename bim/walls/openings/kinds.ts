/// What some types of doors and windows have beyond their size: glazing bars, louvre blades, a pivot, the wings
/// of a revolving door, the panels and track of a garage door.

import type { End, OpeningDetail } from '../wall';
import type { OpeningType } from './opening-types';
import { GLASS, WFRAME, type Box6, type Solid, type StyleKey } from './solids';

export const BAR_WIDTH = 25; // mm
export const PIVOT_OFFSET = 150;
export const BLADE_PITCH = 75;
export const PANELS = 4;
export const TRACK_BEYOND = 400;
export const BAR_MAX = 8;
export const BLADE_MAX = 60;
export const PANEL_MAX = 8;
export const WINGS = 4;
export const GARAGE_WIDTHS: readonly number[] = [2250, 2500, 2750, 3000, 4500, 5000]; // mm

export const hasGlass = ({ kind, glazed, sidelites, louvred }: OpeningType): boolean => (kind === 'window' && !louvred) || !!glazed || !!sidelites;

/// A number from outside held to its range, or the fallback.
const held = (value: unknown, min: number, max: number, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : fallback;
const int = (value: unknown, min: number, max: number, fallback: number): number => Math.round(held(value, min, max, fallback));

/// The settings that a type takes, from whatever was given. A garage door from before there were such settings
/// keeps none until somebody makes some.
export function cleanDetail(type: OpeningType | null | undefined, given: OpeningDetail | Record<string, unknown> | null | undefined, fresh = false): OpeningDetail | null {
  if (!type) return null;
  const raw = (given ?? {}) as Partial<Record<keyof OpeningDetail, unknown>>;
  const detail: OpeningDetail = {};
  if (hasGlass(type)) {
    const [barsAcross, barsUp] = [int(raw.barsAcross, 0, BAR_MAX, 0), int(raw.barsUp, 0, BAR_MAX, 0)];
    if (barsAcross || barsUp) Object.assign(detail, { barsAcross, barsUp, barWidth: held(raw.barWidth, 5, 120, BAR_WIDTH) });
  }
  if (type.pivot) detail.pivot = held(raw.pivot, 20, 2000, PIVOT_OFFSET);
  if (type.revolving) detail.wings = raw.wings === 3 ? 3 : WINGS;
  if (type.louvred) {
    detail.blades = int(raw.blades, 0, BLADE_MAX, 0);
    detail.pitch = held(raw.pitch, 30, 600, BLADE_PITCH);
    detail.fill = type.kind === 'window' && raw.fill !== 'solid' ? 'glass' : 'solid';
  }
  if (type.garage && (fresh || raw.panels !== undefined || raw.track !== undefined)) {
    detail.panels = int(raw.panels, 1, PANEL_MAX, PANELS);
    detail.track = typeof raw.track === 'number' && raw.track >= 0 ? Math.min(raw.track, 5000) : TRACK_BEYOND;
  }
  return Object.keys(detail).length ? detail : null;
}

export interface KindField {
  k: keyof OpeningDetail;
  label: string; // text key
  kind: 'count' | 'len' | 'choice';
  start: number | string;
  min?: number;
  max?: number;
  options?: [value: string, label: string][];
}

/// The settings of a type as the properties panel shows them.
export function fieldsOf(type: OpeningType): KindField[] {
  const fields: KindField[] = [];
  if (type.pivot) fields.push({ k: 'pivot', label: 'okind.pivot', kind: 'len', start: PIVOT_OFFSET, min: 20 });
  if (type.revolving) fields.push({ k: 'wings', label: 'okind.wings', kind: 'choice', start: WINGS, options: [['3', '3'], ['4', '4']] });
  if (type.louvred) {
    fields.push({ k: 'blades', label: 'okind.blades', kind: 'count', start: 0, max: BLADE_MAX }, { k: 'pitch', label: 'okind.pitch', kind: 'len', start: BLADE_PITCH, min: 30 });
    if (type.kind === 'window') {
      fields.push({ k: 'fill', label: 'okind.fill', kind: 'choice', start: 'glass', options: [['glass', 'okind.fill.glass'], ['solid', 'okind.fill.solid']] });
    }
  }
  if (type.garage) {
    fields.push({ k: 'panels', label: 'okind.panels', kind: 'count', start: PANELS, min: 1, max: PANEL_MAX }, { k: 'track', label: 'okind.track', kind: 'len', start: TRACK_BEYOND, min: 0 });
  }
  if (hasGlass(type)) {
    fields.push(
      { k: 'barsAcross', label: 'okind.bars.across', kind: 'count', start: 0, max: BAR_MAX },
      { k: 'barsUp', label: 'okind.bars.up', kind: 'count', start: 0, max: BAR_MAX },
      { k: 'barWidth', label: 'okind.bars.width', kind: 'len', start: BAR_WIDTH, min: 5 },
    );
  }
  return fields;
}

/// Tilted blades from z0 to z1, their low edge towards the outside, which lies on the side `s` of the middle.
export function louvre(
  out: Solid[],
  x0: number,
  x1: number,
  z0: number,
  z1: number,
  mid: number,
  depth: number,
  s: 1 | -1,
  detail: OpeningDetail | null | undefined,
): void {
  const height = z1 - z0;
  const n = detail?.blades || Math.max(1, Math.min(BLADE_MAX, Math.floor(height / (detail?.pitch ?? BLADE_PITCH))));
  const pitch = height / n;
  const glass = detail?.fill === 'glass';
  const th = glass ? GLASS : 10;
  const rise = Math.min(0.6 * pitch, 0.8 * depth);
  const [inside, outside] = [mid - (s * depth) / 2, mid + (s * depth) / 2];
  for (let i = 0; i < n; i++) {
    const zc = z0 + pitch * (i + 0.5);
    out.push({
      section: [[inside, zc + rise / 2 - th / 2], [outside, zc - rise / 2 - th / 2], [outside, zc - rise / 2 + th / 2], [inside, zc + rise / 2 + th / 2]],
      x0,
      x1,
      style: glass ? 'glass' : 'frame',
    });
  }
}

/// Glazing bars before the panes of a body. Hung and sliding windows have them in each sash.
export function barSolids(solids: readonly Solid[], type: OpeningType, detail: OpeningDetail | null | undefined): Solid[] {
  const { barsAcross = 0, barsUp = 0, barWidth = BAR_WIDTH } = detail ?? {};
  if (!hasGlass(type) || (!barsAcross && !barsUp)) return [];
  const half = (from: number, to: number, split: boolean | undefined): [number, number][] =>
    split ? [[from, (from + to) / 2], [(from + to) / 2, to]] : [[from, to]];
  const bar = (...box: Box6): Solid => ({ box, style: 'frame' satisfies StyleKey });
  return solids.flatMap((solid) => {
    if (!('box' in solid) || solid.style !== 'glass') return [];
    const [x0, y0, z0, x1, y1, z1] = solid.box;
    return half(x0, x1, type.stile).flatMap(([a, b]) =>
      half(z0, z1, type.rail).flatMap(([c, d]) => [
        ...Array.from({ length: barsAcross }, (_, k) => {
          const z = c + ((d - c) * (k + 1)) / (barsAcross + 1);
          return bar(a, y0 - 4, z - barWidth / 2, b, y1 + 4, z + barWidth / 2);
        }),
        // upright bars stand out a little further, so that the two never share a face
        ...Array.from({ length: barsUp }, (_, k) => {
          const x = a + ((b - a) * (k + 1)) / (barsUp + 1);
          return bar(x - barWidth / 2, y0 - 5, c, x + barWidth / 2, y1 + 5, d);
        }),
      ]),
    );
  });
}

/// The marks of a tilt-and-turn window in elevation, each x0, z0, x1, z1: the turn points to the hinges, the
/// tilt to the bottom.
export function tiltTurnMarks({ width: W, height: H, hand }: { width: number; height: number; hand: End }): [number, number, number, number][] {
  const f = Math.min(WFRAME, W / 6, H / 6);
  const [hinge, far] = hand === 'a' ? [f, W - f] : [W - f, f];
  return [[far, f, hinge, H / 2], [far, H - f, hinge, H / 2], [f, H - f, W / 2, f], [W - f, H - f, W / 2, f]];
}
