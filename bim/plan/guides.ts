/// Construction guides: endless lines and circles that are laid out before something is drawn, and that drawing tools
/// catch. They are one list of the project, so every change of them is one step. Lengths are millimetres.

import { add, along, angleOf, cross, direction, distance, dot, left, meetLines, mix, sub, unit, type Point } from '../../base/plane';
import { fromPlane, toPlane, type Frame, type Vector } from '../../base/plane-frame';
import { freeName, listOf, readRows, recordOf, textsOf, writeRows } from '../write/rows';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';

interface Shown {
  id: string;
  scope: 'level' | 'model' | 'view' | 'plane';
  level: string; // GlobalId, of guides of one level
  view?: string; // key, of guides of one view
  plane?: Frame; // of guides on a work plane, whose points are the plane's own
}
export interface GuideLine extends Shown {
  p: Point;
  d: Point; // unit direction
}
export interface GuideCircle extends Shown {
  c: Point;
  r: number;
}
export type Guide = GuideLine | GuideCircle;
export const isCircle = (guide: Guide): guide is GuideCircle => 'r' in guide;

export interface GuideStyle {
  color: string; // "#" and six digits
  dash: string;
}

export const DASH: Record<string, readonly number[]> = { solid: [], dashed: [8, 5], dotted: [2, 4], dashdot: [14, 4, 2, 4] }; // px
export const DEFAULT_STYLE: GuideStyle = { color: '#b5478f', dash: 'dashdot' };
export const SPAN = 500_000; // mm that a line reaches each way

// Reading

const FARTHEST = 1e9; // mm
const LONGEST_ID = 24;
const MOST = 2000;

const pointOf = (value: unknown): Point | null => {
  const [x, y] = listOf(value).map(Number);
  return Math.abs(x) <= FARTHEST && Math.abs(y) <= FARTHEST ? [x, y] : null;
};
export const newId = (taken: Iterable<string>): string => freeName('g', taken);

function idOf(value: unknown, seen: Set<string>): string {
  const clean = String(value ?? '').replace(/[^\w-]/g, '').slice(0, LONGEST_ID);
  const id = clean && !seen.has(clean) ? clean : newId(seen);
  seen.add(id);
  return id;
}

/// Where a guide shows, or null for one that shows nowhere.
function placeOf(raw: Record<string, unknown>): Omit<Shown, 'id'> | null {
  const { scope } = raw;
  if (scope === 'model') return { scope, level: '' };
  if (scope === 'view') return typeof raw.view === 'string' && raw.view ? { scope, level: '', view: raw.view.slice(0, 80) } : null;
  if (scope === 'plane') {
    const plane = cleanFrame(raw.plane);
    return plane && { scope, level: '', plane };
  }
  const level = typeof raw.level === 'string' ? raw.level.slice(0, 80) : '';
  return level ? { scope: 'level', level } : null;
}

export function cleanCircle(value: unknown, seen: Set<string>): GuideCircle | null {
  const raw = recordOf(value);
  const [c, r] = [pointOf(raw.c), Number(raw.r)];
  const place = placeOf({ ...raw, scope: raw.scope === 'model' ? 'model' : 'level' });
  return c && r > 0 && r <= FARTHEST && place ? { id: idOf(raw.id, seen), ...place, c, r } : null;
}

export function cleanLine(value: unknown, seen: Set<string>): GuideLine | null {
  const raw = recordOf(value);
  const [p, along2, place] = [pointOf(raw.p), pointOf(raw.d), placeOf(raw)];
  const d = along2 && unit(along2);
  return p && d && place ? { id: idOf(raw.id, seen), ...place, p, d } : null;
}

export function cleanFrame(value: unknown): Frame | null {
  const raw = recordOf(value);
  const [o, x, y, n] = ['o', 'x', 'y', 'n'].map((name) => listOf(raw[name]).slice(0, 3).map(Number));
  const axes = [x, y, n].map((axis) => {
    const length = Math.hypot(...axis);
    return axis.length === 3 && length > 1e-9 && Number.isFinite(length) ? axis.map((each) => each / length) : null;
  });
  if (o.length !== 3 || !o.every(Number.isFinite) || axes.includes(null)) return null;
  return { o, x: axes[0], y: axes[1], n: axes[2] } as unknown as Frame; // three numbers each
}

export function cleanStyle(value: unknown): GuideStyle {
  let raw = value;
  if (typeof value === 'string') {
    try {
      raw = JSON.parse(value);
    } catch {
      raw = null;
    }
  }
  const { color, dash } = recordOf(raw);
  return {
    color: typeof color === 'string' && /^#[\da-f]{6}$/i.test(color) ? color.toLowerCase() : DEFAULT_STYLE.color,
    dash: typeof dash === 'string' && Object.hasOwn(DASH, dash) ? dash : DEFAULT_STYLE.dash,
  };
}

export interface Guides {
  list: readonly Guide[];
  style: GuideStyle;
  hidden: readonly string[]; // keys of views that show none
}

const GUIDES_PSET = 'Orvane_Guides';

export function readGuides(w: ModelWriter): Guides {
  const rows = readRows(w, GUIDES_PSET);
  const seen = new Set<string>();
  const list = listOf(rows.get('guides')?.list).slice(0, MOST).flatMap((each) => ('r' in recordOf(each) ? cleanCircle(each, seen) : cleanLine(each, seen)) ?? []);
  return { list, style: cleanStyle(rows.get('style')), hidden: textsOf(rows.get('hidden')?.views) };
}

/// Keeps what is given of the guides; the rest stays.
export const saveGuides = ({ list, style, hidden }: Partial<Guides>) =>
  op((w) =>
    writeRows(w, GUIDES_PSET, [
      ...(list ? [['guides', list.length ? { list } : null] as const] : []),
      ...(style ? [['style', cleanStyle(style)] as const] : []),
      ...(hidden ? [['hidden', hidden.length ? { views: hidden } : null] as const] : []),
    ]),
  );

// Lines

type Line = Pick<GuideLine, 'p' | 'd'>;
const TOUCHING = 1e-9;

export const twoPoints = (a: Point, b: Point): Line | null => {
  const d = unit(sub(b, a));
  return d && distance(a, b) > TOUCHING ? { p: a, d } : null;
};
export const atAngle = (p: Point, degrees: number): Line => ({ p, d: direction((degrees * Math.PI) / 180) });

/// The line that halves the angle between two, or runs midway between parallel ones. Of the two that halve it, the one
/// of the angle in which `near` lies.
export function bisector(first: Line, second: Line, near?: Point): Line | null {
  const den = cross(first.d, second.d);
  if (Math.abs(den) < TOUCHING) {
    const foot = along(second.p, second.d, dot(sub(first.p, second.p), second.d));
    return distance(foot, first.p) < 1e-6 ? null : { p: mix(first.p, foot, 0.5), d: first.d };
  }
  const p = meetLines(first.p, first.d, second.p, second.d);
  if (!p) return null;
  const v = near && unit(sub(near, p));
  // the point lies between the two directions, or opposite, when it is a sum of them with equal signs
  const inside = !v || cross(v, second.d) * cross(first.d, v) >= 0;
  const d = unit(inside ? add(first.d, second.d) : sub(first.d, second.d));
  return d && { p, d };
}

/// Turns a line about its point. It catches every multiple of the step, in degrees.
export function turnedTo<G extends Line>(guide: G, to: Point, step: number): G {
  const d = sub(to, guide.p);
  if (Math.hypot(...d) < TOUCHING) return guide;
  const angle = (angleOf(d) * 180) / Math.PI;
  const near = step > 0 ? Math.round(angle / step) * step : NaN;
  return { ...guide, d: direction(((Math.abs(near - angle) <= 2 ? near : angle) * Math.PI) / 180) };
}

export const moved = <G extends Guide>(guide: G, by: Point): G => (isCircle(guide) ? { ...guide, c: add(guide.c, by) } : { ...guide, p: add((guide as GuideLine).p, by) });

// In plans

/// Whether a guide shows in a level's plan, or in the view of a key.
export const isShown = ({ scope, level, view }: Guide, at: string, key = ''): boolean => scope === 'model' || (scope === 'level' && level === at) || (scope === 'view' && view === key);

const CHORDS = 72;
export const circlePolyline = ({ c, r }: Pick<GuideCircle, 'c' | 'r'>): Point[] => Array.from({ length: CHORDS + 1 }, (_, i) => along(c, direction((2 * Math.PI * i) / CHORDS), r));

/// The guides as segments that the plan editor catches.
export function snapLines(guides: readonly Guide[], span = SPAN): { a: Point; b: Point; guide: string }[] {
  const circles = guides.filter(isCircle).flatMap((guide) => circlePolyline(guide).slice(1).map((b, i, all) => ({ a: i ? all[i - 1] : circlePolyline(guide)[0], b, guide: guide.id })));
  const lines = guides.flatMap((guide) => (isCircle(guide) ? [] : [{ a: along(guide.p, guide.d, -span), b: along(guide.p, guide.d, span), guide: guide.id }]));
  return [...circles, ...lines];
}

export const awayFrom = (guide: Guide, q: Point): number => (isCircle(guide) ? Math.abs(distance(q, guide.c) - guide.r) : Math.abs(cross(guide.d, sub(q, guide.p))));

/// The nearest within a tolerance; of equal ones the first.
export function nearest<G extends Guide>(q: Point, guides: readonly G[], tolerance: number): { guide: G; d: number } | null {
  let best: { guide: G; d: number } | null = null;
  for (const guide of guides) {
    const d = awayFrom(guide, q);
    if (d <= tolerance && (!best || d < best.d)) best = { guide, d };
  }
  return best;
}

export interface GuideGrips {
  at: Point; // moves it
  turn: Point; // turns a line, or sets a circle's radius
}

export const gripsOf = (guide: Guide, away: number): GuideGrips =>
  isCircle(guide) ? { at: guide.c, turn: add(guide.c, [guide.r, 0]) } : { at: guide.p, turn: along(guide.p, guide.d, away) };

/// What a drag makes of a guide: by its grips, or as a whole. A line only moves across itself.
export function dragged(guide: Guide, kind: 'at' | 'turn' | 'slide', from: Point, to: Point, step: number): Guide {
  const by = sub(to, from);
  if (isCircle(guide)) return kind === 'turn' ? { ...guide, r: distance(guide.c, to) || guide.r } : kind === 'at' ? { ...guide, c: to } : moved(guide, by);
  if (kind === 'turn') return turnedTo(guide, to, step);
  if (kind === 'at') return { ...guide, p: to };
  const n = left(guide.d);
  return { ...guide, p: along(guide.p, n, dot(by, n)) };
}

// In elevations and sections

export interface ViewLine extends Line {
  id: string;
  own: boolean; // laid in the view itself
}

/// The guides that a view from the side shows, in its axes. Its own keep the height that they have in the model; those of
/// all plans stand upright where the view looks along them.
export function viewGuides(guides: readonly Guide[], key: string, { right, base }: { right: Point; base: number }): ViewLine[] {
  return guides.flatMap((guide): ViewLine[] => {
    if (isCircle(guide)) return [];
    const { id, p, d } = guide;
    if (guide.scope === 'view' && guide.view === key) return [{ id, own: true, p: [p[0], p[1] - base], d }];
    return guide.scope === 'model' && Math.abs(dot(d, right)) < END_ON ? [{ id, own: false, p: [dot(p, right), 0], d: [0, 1] }] : [];
  });
}

const END_ON = 0.001;

/// The places that level and upright lines give a drag.
export const targetsOf = (lines: readonly Line[]): { xs: number[]; ys: number[] } => ({
  xs: lines.filter(({ d }) => Math.abs(d[0]) < 1e-6).map(({ p }) => p[0]),
  ys: lines.filter(({ d }) => Math.abs(d[1]) < 1e-6).map(({ p }) => p[1]),
});

// On work planes

const SAME = 1e-6;
const ON = 1; // mm

function samePlane(F: Frame, other: Frame): boolean {
  const facing = Math.abs(F.n[0] * other.n[0] + F.n[1] * other.n[1] + F.n[2] * other.n[2]);
  return Math.abs(facing - 1) < SAME && Math.abs(toPlane(F, other.o)[2]) <= ON;
}

/// The guides of a work plane, in the axes of a frame of it.
export function planeGuides(guides: readonly Guide[], F: Frame): (Line & { id: string })[] {
  return guides.flatMap((guide) => {
    if (guide.scope !== 'plane' || isCircle(guide) || !guide.plane || !samePlane(F, guide.plane)) return [];
    const own = (p: Point): Point => toPlane(F, fromPlane(guide.plane!, ...p) as Vector).slice(0, 2) as Point;
    const p = own(guide.p);
    const d = unit(sub(own(add(guide.p, guide.d)), p));
    return d ? [{ id: guide.id, p, d }] : [];
  });
}

/// Catches a point: where two lines cross, else on the nearest line.
export function snap2d(q: Point, lines: readonly (Line & { id: string })[], tolerance: number): { p: Point; kind: 'int' | 'on'; ids: string[] } | null {
  const near = lines.map((line) => ({ line, away: Math.abs(cross(line.d, sub(q, line.p))) })).filter(({ away }) => away <= 4 * tolerance);
  let best: { p: Point; ids: string[]; away: number } | null = null;
  near.forEach(({ line: a }, i) => {
    for (const { line: b } of near.slice(i + 1)) {
      const p = Math.abs(cross(a.d, b.d)) > TOUCHING ? meetLines(a.p, a.d, b.p, b.d) : null;
      const away = p ? distance(p, q) : Infinity;
      if (p && away <= tolerance && (!best || away < best.away)) best = { p, ids: [a.id, b.id], away };
    }
  });
  const crossing = best as { p: Point; ids: string[] } | null;
  if (crossing) return { p: crossing.p, kind: 'int', ids: crossing.ids };
  const [on] = near.filter(({ away }) => away <= tolerance).sort((a, b) => a.away - b.away);
  return on ? { p: along(on.line.p, on.line.d, dot(sub(q, on.line.p), on.line.d)), kind: 'on', ids: [on.line.id] } : null;
}
