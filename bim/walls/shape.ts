/// The shapes of walls, without a model: their text form, heights along profile lines, the stations where a
/// wall's top or base may change slope under a roof, cutting polygons between stations, and the outline of a
/// slanted wall at the plan's cut. Lengths are millimetres, angles degrees.

import { cross, dot, left, mix, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { ProfilePoint, WallPlan, WallShape } from './wall';
import { wallGeom } from './wall-geometry';

export type Point3 = readonly [x: number, y: number, z: number];
type Sized = WallPlan & { height?: number };

/// Reads the text of a shape. What does not fit reads as empty.
export function parseShape(text: string | null | undefined): WallShape {
  let raw: unknown = null;
  try {
    raw = JSON.parse(text || '{}');
  } catch {
    // a damaged text is no shape
  }
  return cleanShape(raw);
}

export function cleanShape(value: unknown): WallShape {
  const raw = isRecord(value) ? value : {};
  const profile = isRecord(raw.profile) ? raw.profile : {};
  const [top, bottom, lean] = [profileLine(profile.top), profileLine(profile.bottom), profileLine(profile.lean)];
  const slant = Array.isArray(raw.slant) ? raw.slant : [];
  const leans = slant.length > 0 && slant.length <= 2 && slant.every((angle) => typeof angle === 'number' && Math.abs(angle) < 60);
  const name = (guid: unknown) => (typeof guid === 'string' ? guid : '');
  return {
    profile: top || bottom ? { top, bottom, ...(lean && { lean }) } : null,
    slant: leans && slant.some((angle) => Math.abs(angle) > 1e-9) ? slant : null,
    attachTop: name(raw.attachTop),
    attachBase: name(raw.attachBase),
  };
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

function profileLine(value: unknown): ProfilePoint[] | null {
  if (!Array.isArray(value) || value.length < 2) return null;
  const whole = value.every((point) => Array.isArray(point) && point.length === 2 && point.every((each) => Number.isFinite(each)));
  return whole ? value.map(([s, z]): ProfilePoint => [s, z]) : null;
}

/// Whether a wall has a shape at all. Records of walls without one leave it out or hold an empty one.
export function hasShape(shape: WallShape | null | undefined): shape is WallShape {
  return !!shape && !!(shape.profile || shape.slant || shape.attachTop || shape.attachBase);
}

export function formatShape(shape: WallShape): string {
  if (!hasShape(shape)) return '';
  const { profile, slant, attachTop, attachBase } = shape;
  return JSON.stringify({
    profile: profile ? { top: profile.top ?? undefined, bottom: profile.bottom ?? undefined, lean: profile.lean ?? undefined } : undefined,
    slant: slant ?? undefined,
    attachTop: attachTop || undefined,
    attachBase: attachBase || undefined,
  });
}

/// The height of a profile line at a station. At a vertical step it is the height reached before it.
export function profileAt(line: readonly ProfilePoint[] | null | undefined, s: number): number | null {
  if (!line?.length) return null;
  if (s <= line[0][0]) return line[0][1];
  for (let i = 1; i < line.length; i++) {
    const [[s0, z0], [s1, z1]] = [line[i - 1], line[i]];
    if (s1 < s) continue;
    return s1 - s0 < 1e-9 ? z1 : z0 + ((z1 - z0) * (s - s0)) / (s1 - s0);
  }
  return line[line.length - 1][1];
}

export type Profile = NonNullable<WallShape['profile']>;
const SAME = 1e-6; // mm

/// A line without its points at `ends` that lie on a straight stretch: they only told where the wall ended before.
function smoothed(line: readonly ProfilePoint[], ends: readonly number[]): ProfilePoint[] {
  return line.filter(([s, z], i) => {
    const [before, after] = [line[i - 1], line[i + 1]];
    if (!before || !after || !ends.some((end) => Math.abs(end - s) <= 1)) return true;
    return Math.abs(before[1] + ((after[1] - before[1]) * (s - before[0])) / (after[0] - before[0]) - z) > 0.01;
  });
}

/// The profile of the part of a wall between two stations. Beyond the ends of its lines it goes on level.
export function partOfProfile(profile: Profile, from: number, to: number): Profile {
  const part = (line: readonly ProfilePoint[] | null): ProfilePoint[] | null => {
    if (!line) return null;
    const between = line.filter(([s]) => s > from + 1 && s < to - 1);
    const whole = smoothed([[from, profileAt(line, from)!], ...between, [to, profileAt(line, to)!]], [line[0][0], line[line.length - 1][0]]);
    return whole.map(([s, z]): ProfilePoint => [s - from, z]);
  };
  return { top: part(profile.top), bottom: part(profile.bottom), ...(profile.lean && { lean: part(profile.lean) }) };
}

/// One profile from those of walls in line, each with where it begins along the whole; null when none has any.
export function joinedProfile(parts: readonly { profile: Profile | null | undefined; s0: number; len: number; height: number }[]): Profile | null {
  const join = (edge: 'top' | 'bottom'): ProfilePoint[] | null => {
    if (!parts.some(({ profile }) => profile?.[edge])) return null;
    const line: ProfilePoint[] = [];
    for (const { profile, s0, len, height } of parts) {
      const z = edge === 'top' ? height : 0;
      for (const [s, own] of profile?.[edge] ?? ([[0, z], [len, z]] satisfies ProfilePoint[])) {
        const last = line[line.length - 1];
        if (!last || s0 + s > last[0] + SAME) line.push([s0 + s, own]);
        else if (Math.abs(own - last[1]) > 0.01) line.push([last[0] + 1, own]); // a step
      }
    }
    return smoothed(line, parts.slice(1).map(({ s0 }) => s0));
  };
  const [top, bottom] = [join('top'), join('bottom')];
  return top || bottom ? { top, bottom } : null;
}

export function checkProfile(line: readonly ProfilePoint[] | null | undefined, length: number): void {
  if (!line) return;
  const good = line.every(([s, z], i) => Number.isFinite(s) && Number.isFinite(z) && s >= -1 && s <= length + 1 && (i === 0 || s > line[i - 1][0]));
  if (line.length < 2 || !good) refuse('wshape.err.profile');
}

/// The frame of a curved wall along its centre arc; null for a straight one.
export function arcFrame(wall: WallPlan): { C: Point; R: number; sg: 1 | -1; L: number; toL: (p: Point) => Point; toW: (p: Point) => Point } | null {
  const { arc, L, at, param } = wallGeom(wall);
  if (!arc) return null;
  const toL = (p: Point): Point => {
    const { s, off } = param(p);
    return [s, off];
  };
  return { C: arc.C, R: arc.R, sg: arc.sg, L, toL, toW: ([s, off]) => at(s, off) };
}

/// The stations where a wall's faces and axis cross the edges of polygons.
export function lineBreaks(wall: WallPlan, polygons: readonly (readonly Point[])[]): number[] {
  const frame = arcFrame(wall);
  if (frame) return arcBreaks(wall, frame, polygons);
  const u = unit(sub(wall.b, wall.a)) ?? [1, 0];
  const n = left(u);
  const breaks: number[] = [];
  for (const off of [wall.t / 2, 0, -wall.t / 2]) {
    const from: Point = [wall.a[0] + n[0] * off, wall.a[1] + n[1] * off];
    eachEdge(polygons, (q, r) => {
      const turn = cross(u, r);
      if (Math.abs(turn) < 1e-9) return;
      const d = sub(q, from);
      const k = cross(d, u) / turn;
      if (k >= -1e-9 && k <= 1 + 1e-9) breaks.push(cross(d, r) / turn);
    });
  }
  return breaks;
}

export function arcBreaks(wall: WallPlan, frame: NonNullable<ReturnType<typeof arcFrame>>, polygons: readonly (readonly Point[])[]): number[] {
  const breaks: number[] = [];
  for (const off of [wall.t / 2, 0, -wall.t / 2]) {
    const r = frame.R - off * frame.sg;
    if (r <= 0) continue;
    eachEdge(polygons, (q, d) => {
      const m = sub(q, frame.C);
      const [A, B, C] = [dot(d, d), 2 * dot(m, d), dot(m, m) - r * r];
      const root = B * B - 4 * A * C;
      if (A < 1e-12 || root < 0) return;
      for (const sign of [-1, 1]) {
        const k = (-B + sign * Math.sqrt(root)) / (2 * A);
        if (k < -1e-9 || k > 1 + 1e-9) continue;
        const [s] = frame.toL([q[0] + d[0] * k, q[1] + d[1] * k]);
        if (s > -1 && s < frame.L + 1) breaks.push(s);
      }
    });
  }
  return breaks;
}

function eachEdge(polygons: readonly (readonly Point[])[], visit: (from: Point, along: Point) => void): void {
  for (const polygon of polygons) polygon.forEach((q, i) => visit(q, sub(polygon[(i + 1) % polygon.length], q)));
}

/// The part of a polygon between two stations along a line.
export function clipS(polygon: readonly Point[], a: Point, u: Point, lo: number, hi: number): Point[] {
  return clipBetween(polygon, (p) => dot(sub(p, a), u), lo, hi, (p, q, t) => mix(p, q, t));
}

/// The same for a polygon of stations and offsets. Its crossings lie exactly on the limits.
export function clipLocal(polygon: readonly Point[], lo: number, hi: number): Point[] {
  return clipBetween(polygon, ([s]) => s, lo, hi, (p, q, t, k) => [k, p[1] + (q[1] - p[1]) * t]);
}

function clipBetween(
  polygon: readonly Point[],
  station: (p: Point) => number,
  lo: number,
  hi: number,
  crossing: (p: Point, q: Point, t: number, k: number) => Point,
): Point[] {
  const pass = (points: readonly Point[], k: number, keep: 1 | -1): Point[] =>
    points.flatMap((p, i) => {
      const q = points[(i + 1) % points.length];
      const [sp, sq] = [station(p), station(q)];
      const [inP, inQ] = [keep * (sp - k) >= -1e-7, keep * (sq - k) >= -1e-7];
      return [...(inP ? [p] : []), ...(inP !== inQ ? [crossing(p, q, (k - sp) / (sq - sp), k)] : [])];
    });
  return pass(pass(polygon, lo, 1), hi, -1);
}

/// Whether the fourth point lies in the plane of the first three.
export function planar([p0, p1, p2, p3]: readonly Point3[]): boolean {
  const from = (p: Point3): Point3 => [p[0] - p0[0], p[1] - p0[1], p[2] - p0[2]];
  const [u, v, w] = [from(p1), from(p2), from(p3)];
  const n = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
  const size = Math.hypot(...n);
  return size >= 1e-9 && Math.abs(n[0] * w[0] + n[1] * w[1] + n[2] * w[2]) / size < 0.01;
}

export interface CutOptions {
  slant: readonly number[] | null;
  cut?: number; // height of the cut plane
  topAt?: (p: Point, s: number) => number | null;
  baseAt?: (p: Point, s: number) => number | null;
}

/// A slanted wall's outline where the cut plane meets it: each corner moves by its face's lean and the height
/// from its base to the cut, and never beyond its own top.
export function cutOutline(wall: Sized, outline: readonly Point[], { slant, cut = 0, topAt, baseAt }: CutOptions): Point[] {
  if (!slant?.some((angle) => Math.abs(angle) > 1e-9)) return [...outline];
  const lean = (angle: number) => Math.tan((angle * Math.PI) / 180);
  const [tanL, tanR] = [lean(slant[0]), lean(slant[1] ?? slant[0])];
  const { arc, param, at, normal } = wallGeom(wall);
  return outline.map((p) => {
    const { s, off } = param(p);
    const base = baseAt?.(p, s) ?? 0;
    const top = topAt?.(p, s) ?? (wall.height || Infinity);
    const h = Math.max(0, Math.min(cut, top) - base);
    const f = wall.t > 0 ? Math.min(1, Math.max(-1, off / (wall.t / 2))) : 0;
    const d = ((tanL * (1 + f) + tanR * (1 - f)) / 2) * h;
    if (!d) return p;
    const n = normal(s);
    return arc ? at(s, off + d) : [p[0] + n[0] * d, p[1] + n[1] * d];
  });
}
