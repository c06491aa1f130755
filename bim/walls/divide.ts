/// Where a wall or a line element is divided: in equal pieces, in pieces of a length, or in courses one over the
/// other. Cuts keep clear of doors, windows and niches.

import { refuse } from '../../base/refusal';

export interface DivideOptions {
  mode: 'count' | 'length' | 'courses';
  n?: number;
  panel?: number; // mm, length of a piece
  remainder?: 'end' | 'start' | 'both' | 'spread'; // where a shorter rest goes
  gap?: number;
  course?: number; // mm
  stack?: 'top' | 'bottom'; // where the shorter course goes
  free?: boolean; // leaves the new ends unjoined
}

export interface Hosted {
  guid: string;
  kind: string;
  name: string;
  offset: number;
  width: number;
  height: number;
  sill: number;
  z0: number; // its bottom above the wall's base
}

export interface DividePlan {
  cuts: number[];
  pieces: { s0: number; s1: number }[];
  moved: number[]; // the cuts that had to keep clear of something
  merged: number; // short pieces that went to a neighbour
}

export const MIN_PIECE = 100; // mm
export const MAX_PIECES = 200;
export const EPS = 0.5; // mm
/// How far a cut stays from what stands in the wall.
const CLEAR = 50;

export function rawCuts(L: number, { mode, n = 0, panel = 0, remainder = 'end', gap = 0 }: DivideOptions): number[] {
  let parts = 0;
  if (mode === 'count') {
    if (!Number.isInteger(n) || n < 2) refuse('walls.err.div.count');
    parts = n;
  } else {
    if (!(panel > MIN_PIECE)) refuse('walls.err.div.length');
    if (L / panel > MAX_PIECES) refuse('walls.err.div.many');
    if (remainder === 'spread') parts = Math.ceil(L / panel - 1e-9);
  }
  if (parts) {
    if (parts > MAX_PIECES) refuse('walls.err.div.many');
    const piece = (L - (parts - 1) * gap) / parts;
    if (parts > 1 && piece <= MIN_PIECE) refuse('walls.err.div.short');
    return Array.from({ length: parts - 1 }, (_, i) => (i + 1) * (piece + gap) - gap / 2);
  }
  const rest = Math.max(0, L - Math.floor(L / panel + 1e-9) * panel);
  const cuts: number[] = [];
  for (let at = rest <= EPS || remainder === 'end' ? panel : remainder === 'start' ? rest : rest / 2; at < L - EPS; at += panel) cuts.push(at);
  return cuts;
}

export function dividePlan(L: number, options: DivideOptions, hosted: readonly Pick<Hosted, 'offset' | 'width'>[] = []): DividePlan {
  const gap = Math.max(0, Number(options.gap) || 0);
  const clear = CLEAR + gap / 2;
  // what stands close together is kept clear of as one
  const taken: [number, number][] = [];
  for (const [from, to] of hosted.map(({ offset, width }): [number, number] => [offset - clear, offset + width + clear]).sort((a, b) => a[0] - b[0])) {
    const last = taken[taken.length - 1];
    if (last && from <= last[1]) last[1] = Math.max(last[1], to);
    else taken.push([from, to]);
  }
  const moved: number[] = [];
  let merged = 0;
  const cuts: number[] = [];
  for (const raw of rawCuts(L, { ...options, gap })) {
    const over = taken.find(([from, to]) => raw > from && raw < to);
    let cut = raw;
    if (over) {
      const free = over.filter((s) => s - gap / 2 >= MIN_PIECE && s + gap / 2 <= L - MIN_PIECE);
      if (!free.length) {
        merged++;
        continue;
      }
      cut = free.reduce((best, s) => (Math.abs(s - raw) < Math.abs(best - raw) ? s : best));
      moved.push(cut);
    }
    const before = cuts.length ? cuts[cuts.length - 1] + gap / 2 : 0;
    const short = cut - gap / 2 - before < MIN_PIECE - EPS || L - cut - gap / 2 < MIN_PIECE - EPS;
    if (short) {
      merged++;
      if (over) moved.pop();
    } else cuts.push(cut);
  }
  const edges = [0, ...cuts.flatMap((cut) => [cut - gap / 2, cut + gap / 2]), L];
  const pieces = Array.from({ length: cuts.length + 1 }, (_, i) => ({ s0: edges[2 * i], s1: edges[2 * i + 1] }));
  return { cuts, pieces, moved, merged };
}

export interface CoursePlan {
  courses: { z0: number; z1: number }[]; // above the wall's base, the lowest first
  merged: number;
}

export function coursePlan(H: number, course: number, stack: 'top' | 'bottom' = 'top'): CoursePlan {
  if (!(course > MIN_PIECE)) refuse('walls.err.div.course');
  if (H / course > MAX_PIECES) refuse('walls.err.div.many');
  const rest = Math.max(0, H - Math.floor(H / course + 1e-9) * course);
  const lines: number[] = [];
  for (let z = stack === 'bottom' && rest > EPS ? rest : course; z < H - EPS; z += course) lines.push(z);
  const planned = lines.length;
  if (lines.length && H - lines[lines.length - 1] < MIN_PIECE) lines.pop();
  if (lines.length && lines[0] < MIN_PIECE) lines.shift();
  const edges = [0, ...lines, H];
  return { courses: edges.slice(1).map((z1, i) => ({ z0: edges[i], z1 })), merged: planned - lines.length };
}

/// What a line between two courses would pass through.
export const crossedBy = (courses: CoursePlan['courses'], hosted: readonly Hosted[]): Hosted[] =>
  hosted.filter(({ z0, height }) => courses.slice(1).some((course) => course.z0 > z0 + EPS && course.z0 < z0 + height - EPS));

/// The marks of a division's pieces, in order along the wall.
export function pieceMarks(base: string, count: number, taken: Iterable<string>): string[] {
  if (base) return Array.from({ length: count }, (_, i) => `${base}-${i + 1}`);
  const highest = Math.max(0, ...[...taken].map((mark) => (/^P\d+$/.test(mark) ? Number(mark.slice(1)) : 0)));
  return Array.from({ length: count }, (_, i) => `P${highest + i + 1}`);
}

/// The mark that pieces had before they were divided; undefined when they were not numbered together.
export function rejoinedMark(marks: readonly string[]): string | undefined {
  if (marks.every((mark) => /^P\d+$/.test(mark))) return '';
  const stem = marks[0]?.match(/^(.+)-\d+$/)?.[1];
  return stem !== undefined && marks.every((mark) => mark.startsWith(`${stem}-`)) ? stem : undefined;
}

/// The plan point so far along the points of a line element, measured in space.
export function pointAlong(points: readonly (readonly number[])[], s: number): [number, number] {
  let rest = Math.max(0, s);
  for (let i = 0; i + 1 < points.length; i++) {
    const [p, q] = [points[i], points[i + 1]];
    const long = Math.hypot(q[0] - p[0], q[1] - p[1], (q[2] ?? 0) - (p[2] ?? 0));
    if (rest > long && i + 2 < points.length) {
      rest -= long;
      continue;
    }
    const k = long ? Math.min(1, rest / long) : 0;
    return [p[0] + (q[0] - p[0]) * k, p[1] + (q[1] - p[1]) * k];
  }
  return [points[0]?.[0] ?? 0, points[0]?.[1] ?? 0];
}
