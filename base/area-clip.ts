/// An area clip: the picture of a part of a sheet or drawing together with its scale, as one application hands it
/// to another. What comes in is checked field by field; nothing here throws.

import { angleOf, direction, lengthOf, sub, wholeTurn, type Point } from './plane';

export const AREA_FORMAT = 'orvane-areaclip';
export const AREA_MAX_BYTES = 24e6;
export const AREA_MAX_PX = 8192;
export const UNITS = ['mm', 'cm', 'm', 'in', 'ft'] as const;
export const SHAPES = ['rect', 'poly'] as const;

export interface AreaClip {
  format: typeof AREA_FORMAT;
  v: 1;
  app: string;
  source: string; // document or view
  sheet: string;
  at: string; // when it was taken
  label: string;
  src: string; // the picture as a data address
  px: [width: number, height: number];
  ptPerPx: number; // points of paper (1/72 inch) in a pixel
  real: { mmPerPx: number; unit: (typeof UNITS)[number] } | null;
  overlay: OverlayLine[];
  shape: (typeof SHAPES)[number];
}

/// Lines drawn over the picture, in its pixels.
export type OverlayLine = Point[];

const PNG = 'data:image/png;base64,';
const PNG_HEAD = 24; // bytes up to the end of the size
const OVERLAY = { lines: 200, points: 2000 };

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
const within = (value: unknown, most: number): value is number => typeof value === 'number' && value > 0 && value <= most;

export function cleanAreaClip(given: unknown): AreaClip | null {
  let raw = given;
  if (typeof raw === 'string') {
    if (raw.length > AREA_MAX_BYTES * 1.4 + 4096) return null;
    try {
      raw = JSON.parse(raw);
    } catch {
      return null;
    }
  }
  if (!isRecord(raw) || raw.format !== AREA_FORMAT || raw.v !== 1) return null;
  const { src, ptPerPx, real } = raw;
  const px = pngSize(src);
  if (!px || !within(ptPerPx, 1000)) return null;
  const text = (name: string, longest: number) => (typeof raw[name] === 'string' ? raw[name].slice(0, longest) : '');
  return {
    format: AREA_FORMAT,
    v: 1,
    app: text('app', 40),
    source: text('source', 80),
    sheet: text('sheet', 120),
    at: text('at', 40),
    label: text('label', 120),
    src: src as string,
    px,
    ptPerPx,
    real: isRecord(real) && within(real.mmPerPx, 1e7) ? { mmPerPx: real.mmPerPx, unit: UNITS.find((unit) => unit === real.unit) ?? 'mm' } : null,
    overlay: cleanOverlay(raw.overlay),
    shape: SHAPES.find((shape) => shape === raw.shape) ?? 'rect',
  };
}

export function cleanOverlay(raw: unknown): OverlayLine[] {
  const isPoint = (point: unknown): point is Point => Array.isArray(point) && point.length === 2 && point.every(Number.isFinite);
  const lines = Array.isArray(raw) ? raw.slice(0, OVERLAY.lines) : [];
  return lines.map((line) => (Array.isArray(line) ? line.slice(0, OVERLAY.points).filter(isPoint).map(([x, y]): Point => [x, y]) : [])).filter(({ length }) => length > 1);
}

/// Width and height of a PNG picture, from its own header.
export function pngSize(src: unknown): [width: number, height: number] | null {
  if (typeof src !== 'string' || !src.startsWith(PNG) || (src.length - PNG.length) * 0.75 > AREA_MAX_BYTES) return null;
  const content = src.slice(PNG.length);
  // the whole address, since it ends up in markup; a search for what is wrong never has to step back
  if (/[^A-Za-z0-9+/]/.test(content.replace(/={1,2}$/, ''))) return null;
  let head: string;
  try {
    head = atob(content.slice(0, (PNG_HEAD / 3) * 4));
  } catch {
    return null;
  }
  if (head.length < PNG_HEAD || !head.startsWith('\x89PNG')) return null;
  const number = (at: number) => [0, 1, 2, 3].reduce((sum, i) => sum * 256 + head.charCodeAt(at + i), 0);
  const [width, height] = [number(16), number(20)];
  return within(width, AREA_MAX_PX) && within(height, AREA_MAX_PX) ? [width, height] : null;
}

/// The picture's size for an area of paper in points. The resolution goes down where a side would grow too long.
export function pixelsFor(width: number, height: number, dpi: number, longest = AREA_MAX_PX): [width: number, height: number, dpi: number] {
  const asked = Math.max(1, dpi);
  const side = (Math.max(width, height) * asked) / 72;
  const used = side > longest ? (asked * longest) / side : asked;
  const pixels = (points: number) => Math.max(1, Math.round((points * used) / 72));
  return [pixels(width), pixels(height), used];
}

/// Lays a picture onto a drawing: two of its points land on two points there.
export function fitTwoPoints(a1: Point, a2: Point, b1: Point, b2: Point): { scale: number; angle: number; map(point: Point): Point } | null {
  const [a, b] = [sub(a2, a1), sub(b2, b1)];
  const [from, to] = [lengthOf(a), lengthOf(b)];
  if (!(from > 1e-9) || !(to > 1e-9)) return null;
  const scale = to / from;
  const turn = wholeTurn(angleOf(b) - angleOf(a));
  const angle = turn > Math.PI ? turn - 2 * Math.PI : turn;
  const [cos, sin] = direction(angle);
  return {
    scale,
    angle,
    map([x, y]) {
      const [dx, dy] = [x - a1[0], y - a1[1]];
      return [b1[0] + scale * (dx * cos - dy * sin), b1[1] + scale * (dx * sin + dy * cos)];
    },
  };
}

/// The size of a rectangle's bounds after it was turned.
export function turnedSize(width: number, height: number, angle: number): [width: number, height: number] {
  const [cos, sin] = direction(angle).map(Math.abs);
  return [width * cos + height * sin, width * sin + height * cos];
}
