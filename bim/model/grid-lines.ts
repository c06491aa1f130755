/// Grid lines as plain geometry: their tags, rectangular layouts, crossings and spacings. The numbered family
/// "u" runs up the plan, the lettered family "v" across it.

import { add, along, cross, distance, dot, left, mul, sub, turned, unit, type Point } from '../../base/plane';

export interface GridAxis {
  tag: string;
  a: Point; // mm
  b: Point;
  fam: 'u' | 'v';
}

export interface GridFamily {
  count: number;
  spacing?: number | readonly number[]; // the last entry serves for all further gaps
  first?: string; // tag
}

export interface GridLayout {
  origin?: Point;
  angle?: number; // degrees
  u?: GridFamily;
  v?: GridFamily;
  extend?: number; // beyond the outer lines
}

const SPACING = 6000; // mm
const EXTEND = 1500;
/// Letters that are easily taken for numbers.
export const SKIP: ReadonlySet<string> = new Set(['I', 'O']);
/// The cosine of 30 degrees: lines closer than that run alike.
const ALIKE = 0.866;

/// The tag after another one: 9 and 10, Z and AA.
export function nextTag(tag: string): string {
  const digits = /\d+$/.exec(tag)?.[0];
  if (digits) return tag.slice(0, -digits.length) + String(Number(digits) + 1);
  const letters = /[A-Z]+$/.exec(tag)?.[0];
  if (!letters) return tag ? `${tag}1` : '1';
  const run = [...letters];
  let at = run.length - 1;
  for (; at >= 0; at--) {
    const next = letterAfter(run[at]);
    run[at] = next ?? 'A';
    if (next) break;
  }
  return tag.slice(0, -letters.length) + (at < 0 ? 'A' : '') + run.join('');
}

function letterAfter(letter: string): string | null {
  let code = letter.charCodeAt(0) + 1;
  while (SKIP.has(String.fromCharCode(code))) code++;
  return code <= 90 ? String.fromCharCode(code) : null;
}

/// The first tag of a family's sequence that no axis has.
export function freeTag(axes: readonly GridAxis[], fam: 'u' | 'v'): string {
  const used = new Set(axes.map(({ tag }) => tag));
  let tag = fam === 'u' ? '1' : 'A';
  while (used.has(tag)) tag = nextTag(tag);
  return tag;
}

export function gridLayout({ origin = [0, 0], angle = 0, u = { count: 0 }, v = { count: 0 }, extend = EXTEND }: GridLayout): GridAxis[] {
  const turn = (angle * Math.PI) / 180;
  const place = (x: number, y: number): Point => add(turned([x, y], turn), origin);
  const [xs, ys] = [positions(u), positions(v)];
  const [xMax, yMax] = [xs.at(-1) ?? 0, ys.at(-1) ?? 0];
  const family = (at: readonly number[], first: string, fam: 'u' | 'v', ends: (at: number) => [Point, Point]): GridAxis[] => {
    let tag = '';
    return at.map((each) => {
      tag = tag ? nextTag(tag) : first;
      const [a, b] = ends(each);
      return { tag, a, b, fam };
    });
  };
  return [
    ...family(xs, u.first ?? '1', 'u', (x) => [place(x, -extend), place(x, yMax + extend)]),
    ...family(ys, v.first ?? 'A', 'v', (y) => [place(-extend, y), place(xMax + extend, y)]),
  ];
}

function positions({ count, spacing = SPACING }: GridFamily): number[] {
  const gaps = typeof spacing === 'number' ? [spacing] : spacing;
  const found: number[] = [];
  for (let i = 0, at = 0; i < Math.floor(count); at += gaps[Math.min(i, gaps.length - 1)] ?? SPACING, i++) found.push(at);
  return found;
}

export interface SnapLine {
  a: Point;
  b: Point;
}

/// The lines and their crossings, to snap to and to stand columns on.
export function gridSnap(axes: readonly SnapLine[]): { lines: SnapLine[]; points: Point[] } {
  const points: Point[] = [];
  for (let i = 0; i < axes.length; i++) {
    for (let j = i + 1; j < axes.length; j++) {
      const [r, s] = [sub(axes[i].b, axes[i].a), sub(axes[j].b, axes[j].a)];
      const size = cross(r, s);
      if (Math.abs(size) < 1e-6 * Math.hypot(...r) * Math.hypot(...s) || size === 0) continue;
      const between = sub(axes[j].a, axes[i].a);
      const [t, u] = [cross(between, s) / size, cross(between, r) / size];
      if (Math.min(t, u) >= -1e-6 && Math.max(t, u) <= 1 + 1e-6) points.push(along(axes[i].a, r, t));
    }
  }
  return { lines: axes.map(({ a, b }) => ({ a, b })), points };
}

/// The crossings where no column stands yet, each once.
export function freeCrossings(axes: readonly SnapLine[], columns: readonly { at: Point }[]): Point[] {
  const free: Point[] = [];
  for (const p of gridSnap(axes).points) {
    if (![...columns.map(({ at }) => at), ...free].some((q) => distance(p, q) <= 1)) free.push(p);
  }
  return free;
}

/// The lines that a view along a plan direction shows, from left to right.
export function gridsInView(axes: readonly GridAxis[], dir: Point): { tag: string; x: number }[] {
  const d = unit(dir);
  if (!d) return [];
  const right: Point = [d[1], -d[0]];
  return axes
    .filter(({ a, b }) => Math.abs(dot(unit(sub(b, a)) ?? [0, 0], d)) >= ALIKE)
    .map(({ tag, a }) => ({ tag, x: dot(a, right) }))
    .sort((p, q) => p.x - q.x);
}

export function isRectangular(axes: readonly GridAxis[]): boolean {
  const directions = (wanted: boolean) => axes.filter(({ fam }) => (fam === 'v') === wanted).map(({ a, b }) => unit(sub(b, a)) ?? ([0, 0] as Point));
  const [u, v] = [directions(false), directions(true)];
  const parallel = (all: Point[]) => all.every((d) => Math.abs(cross(d, all[0])) < 1e-6);
  return u.length > 0 && v.length > 0 && parallel(u) && parallel(v) && Math.abs(dot(u[0], v[0])) < 1e-6;
}

/// The family that a new line joins: that of the line it runs most alike, else by its direction.
export function familyFor(axes: readonly GridAxis[], a: Point, b: Point): 'u' | 'v' {
  const d = unit(sub(b, a)) ?? [0, 0];
  let [found, most]: ['u' | 'v' | null, number] = [null, ALIKE];
  for (const axis of axes) {
    const cosine = Math.abs(dot(d, unit(sub(axis.b, axis.a)) ?? [0, 0]));
    if (cosine > most) [found, most] = [axis.fam, cosine];
  }
  return found ?? (Math.abs(b[1] - a[1]) >= Math.abs(b[0] - a[0]) ? 'u' : 'v');
}

export interface GridSpacing {
  from: string; // the neighbour's tag
  gap: number; // mm
  n: Point; // from the neighbour towards the line
}

/// The gap of a line to the neighbour that comes before it.
export function gridSpacing(axes: readonly GridAxis[], tag: string): GridSpacing | null {
  const axis = axes.find((each) => each.tag === tag);
  if (!axis || distance(axis.a, axis.b) < 1) return null;
  const d = unit(sub(axis.b, axis.a))!;
  const n = left(d);
  const own = dot(axis.a, n);
  const beside = axes
    .filter((each) => each !== axis && distance(each.a, each.b) >= 1 && Math.abs(cross(d, unit(sub(each.b, each.a))!)) < 0.01)
    .map((each) => ({ tag: each.tag, off: dot(each.a, n) - own }));
  const nearest = (side: 1 | -1) => beside.filter(({ off }) => off * side > 0.5).sort((p, q) => Math.abs(p.off) - Math.abs(q.off))[0];
  const [low, high] = [nearest(-1), nearest(1)];
  if (!low && !high) return null;
  const before = (each: { tag: string }) => each.tag.localeCompare(tag, 'en', { numeric: true }) < 0;
  let reference = low ?? high;
  if (low && high) {
    if (before(low) !== before(high)) reference = before(low) ? low : high;
    else reference = Math.abs(high.off) < Math.abs(low.off) ? high : low;
  }
  return { from: reference.tag, gap: Math.abs(reference.off), n: reference.off < 0 ? n : mul(n, -1) };
}

/// A line moved square to itself so that its gap becomes this one.
export function gridSpacingMove(axes: readonly GridAxis[], tag: string, value: number): SnapLine | null {
  const axis = axes.find((each) => each.tag === tag);
  const spacing = gridSpacing(axes, tag);
  if (!axis || !spacing || !(Number.isFinite(value) && value >= 1)) return null;
  const by = value - spacing.gap;
  return { a: along(axis.a, spacing.n, by), b: along(axis.b, spacing.n, by) };
}

export interface GridDimension {
  a: Point;
  b: Point;
  text: string;
}

/// The dimensions of a grid for the plan: for each family the spacings, and one overall dimension outside them.
export function gridDims(axes: readonly GridAxis[], format: (mm: number) => string): GridDimension[] {
  return (['u', 'v'] as const).flatMap((fam) => {
    const lines = axes.filter((axis) => axis.fam === fam && distance(axis.a, axis.b) >= 1);
    if (lines.length < 2) return [];
    const d = unit(sub(lines[0].b, lines[0].a))!;
    const n = left(d);
    const parallel = lines.filter(({ a, b }) => Math.abs(cross(d, unit(sub(b, a))!)) < 0.01).sort((p, q) => dot(p.a, n) - dot(q.a, n));
    // beyond the starts of the lines, where their bubbles are
    const outer = Math.min(...parallel.flatMap(({ a, b }) => [dot(a, d), dot(b, d)]));
    const point = (axis: GridAxis, out: number): Point => add(mul(n, dot(axis.a, n)), mul(d, outer - out));
    const item = (p: GridAxis, q: GridAxis, out: number): GridDimension => ({
      a: point(p, out),
      b: point(q, out),
      text: format(Math.abs(dot(sub(q.a, p.a), n))),
    });
    const gaps = parallel.slice(1).map((axis, i) => item(parallel[i], axis, 500));
    return parallel.length > 2 ? [...gaps, item(parallel[0], parallel[parallel.length - 1], 1200)] : gaps;
  });
}

