/// Drawings that lie under a plan as line work. They are kept as a picture's bytes: a JSON text with the lines in the
/// picture's own pixels, so that a drawing is placed, turned and scaled as a picture is.

import { distance, type Point } from '../../base/plane';
import type { PageLines } from './pdf/page-lines';

export const DRAWING_MIME = 'application/vnd.orvane.drawing+json';

export interface DrawingGroup {
  key: string; // its own within the drawing
  layer: string;
  color: string; // "#rrggbb"
  pen: string; // see `penOf`
  segs: number[]; // four numbers a line, pixels, y downwards
}

export interface DrawingText {
  s: string;
  x: number; // where it begins, pixels
  y: number;
  h: number;
  w: number;
  rot: number; // radians, counter-clockwise as seen
}

export interface PackedDrawing {
  w: number;
  h: number;
  layers: DrawingGroup[];
  texts: DrawingText[];
  n: number; // lines
}

/// A pen is its width in pixels; with a d behind it, it is dashed.
export const penOf = (key: string): { width: number; dashed: boolean } => ({ width: parseFloat(key) || 1, dashed: key.endsWith('d') });

const finite = (list: unknown): list is number[] => Array.isArray(list) && list.every((value) => typeof value === 'number' && Number.isFinite(value));

/// One group that can't be read refuses the whole: there are no drawings in part.
export function unpackDrawing(bytes: Uint8Array): PackedDrawing | null {
  let given: { v?: unknown; w?: unknown; h?: unknown; layers?: unknown; t?: unknown } | null;
  try {
    given = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return null;
  }
  const { v, w, h, layers, t } = given ?? {};
  if (v !== 1 || !Array.isArray(layers) || !finite([w, h]) || !(Number(w) > 0) || !(Number(h) > 0)) return null;
  const groups: DrawingGroup[] = [];
  for (const each of layers as (Record<string, unknown> | null)[]) {
    const { k, l, c, p, s } = each ?? {};
    if (!finite(s) || s.length % 4) return null;
    groups.push({ key: String(k), layer: String(l ?? ''), color: String(c), pen: String(p), segs: s });
  }
  const texts = (Array.isArray(t) ? t : []).flatMap((each: unknown): DrawingText[] => {
    const [s, ...places] = Array.isArray(each) ? (each as unknown[]) : [];
    const [x, y, high, wide, rot] = places as number[];
    return typeof s === 'string' && places.length === 5 && finite(places) ? [{ s, x, y, h: high, w: wide, rot }] : [];
  });
  return { w: Number(w), h: Number(h), layers: groups, texts, n: groups.reduce((sum, { segs }) => sum + segs.length / 4, 0) };
}

export function packDrawing({ w, h, layers, texts }: Omit<PackedDrawing, 'n'>): Uint8Array {
  const data = { v: 1, w, h, layers: layers.map(({ key, layer, color, pen, segs }) => ({ k: key, l: layer, c: color, p: pen, s: segs })), t: texts.map(({ s, x, y, h: high, w: wide, rot }) => [s, x, y, high, wide, rot]) };
  return new TextEncoder().encode(JSON.stringify(data));
}

export const MM_PER_POINT = 25.4 / 72;
export const PER_POINT = 100; // pixels, so that whole ones are finer than a plan's pens at any scale

export function drawingOfPage({ w, h, groups, texts }: PageLines): Omit<PackedDrawing, 'n'> {
  const px = (points: number) => Math.round(points * PER_POINT);
  const upright = (segs: readonly number[]) => segs.map((value, i) => px(i % 2 ? h - value : value));
  return {
    w: px(w),
    h: px(h),
    layers: groups.map(({ layer, color, width, dashed, segs }, i) => ({ key: String(i + 1), layer, color, pen: `${Math.max(1, px(width))}${dashed ? 'd' : ''}`, segs: upright(segs) })),
    texts: texts.map((text) => ({ ...text, x: px(text.x), y: px(h - text.y), h: px(text.h), w: px(text.w), rot: Math.round(text.rot * 1e4) / 1e4 })),
  };
}

/// The scale that a page names on itself: 50 for "1 : 50". Several that differ say nothing.
export function scaleOnPage(texts: readonly { s: string }[]): number | null {
  const named = new Set(texts.flatMap(({ s }) => s.match(/^\D*\b1\s*:\s*(\d{1,5})\s*$/)?.[1] ?? []));
  return named.size === 1 ? Number([...named][0]) || null : null;
}

/// 50 of "1 : 50", 0 for what is no scale.
export function readRatio(text: string): number {
  const [, over, under] = text.replace(',', '.').match(/^\s*(?:([\d.]+)\s*[:/])?\s*([\d.]+)\s*$/) ?? [];
  return Number(under) / Number(over ?? 1) || 0;
}

// Alignment

/// A place of the drawing, and where it belongs, both mm in plan.
export interface Pair {
  from: Point;
  to: Point;
}

/// A point goes to (zr·x − zi·y + dx, zi·x + zr·y + dy).
export interface Fit {
  ok: true;
  dx: number;
  dy: number;
  turn: number; // degrees, counter-clockwise
  scale: number;
  zr: number;
  zi: number;
  residuals: number[]; // of each pair
  max: number;
  rms: number;
}

const NOTHING = 1e-9;

/// The move, turn and even scale that bring the pairs together with the least squares.
export function fitFromPairs(pairs: readonly Pair[]): Fit | { ok: false; code: string } {
  if (pairs.length < 2) return { ok: false, code: 'pdfd.err.pairs' };
  const middle = (of: (pair: Pair) => Point): Point => [0, 1].map((axis) => pairs.reduce((sum, pair) => sum + of(pair)[axis], 0) / pairs.length) as Point;
  const [F, T] = [middle(({ from }) => from), middle(({ to }) => to)];
  let [a, b, d] = [0, 0, 0];
  for (const { from, to } of pairs) {
    const [ux, uy, vx, vy] = [from[0] - F[0], from[1] - F[1], to[0] - T[0], to[1] - T[1]];
    a += ux * vx + uy * vy;
    b += ux * vy - uy * vx;
    d += ux * ux + uy * uy;
  }
  const [zr, zi] = [a / d, b / d];
  const scale = Math.hypot(zr, zi);
  if (!(d > 1e-12) || !(scale > NOTHING)) return { ok: false, code: 'pdfd.err.same' };
  const fit = { zr, zi, dx: T[0] - (zr * F[0] - zi * F[1]), dy: T[1] - (zi * F[0] + zr * F[1]) };
  const residuals = pairs.map(({ from, to }) => distance(fitted(fit, from), to));
  return { ok: true, ...fit, turn: (Math.atan2(zi, zr) * 180) / Math.PI, scale, residuals, max: Math.max(...residuals), rms: Math.sqrt(residuals.reduce((sum, each) => sum + each * each, 0) / pairs.length) };
}

export const fitted = ({ zr, zi, dx, dy }: Pick<Fit, 'zr' | 'zi' | 'dx' | 'dy'>, [x, y]: Point): Point => [zr * x - zi * y + dx, zi * x + zr * y + dy];
