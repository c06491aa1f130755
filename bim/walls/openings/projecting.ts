/// Windows that stand out from their wall: a box, a bay with slanted sides, or a bow of several panes. Their footprint
/// is drawn in the window's own plan: x along the wall from its start edge, y outwards from the wall's outer face, mm.

import { cross, distance, dot, meetLines, mix, sub, unit, type Point } from '../../../base/plane';
import type { Opening } from '../wall';
import type { Solid } from './solids';

export const PROJECT_KINDS = ['box', 'bay', 'bow'] as const;
export type ProjectKind = (typeof PROJECT_KINDS)[number];

export interface Projection {
  kind: ProjectKind;
  out: number; // how far the front stands out
  angle: number; // bays: of each side to the wall, degrees
  panes: number; // bows
  seat: number; // thickness of the seat board
  seatIn: number; // how far it reaches into the room
  head: number; // thickness of the head board
  over: number; // how far both boards stand past the footprint
  frame: number; // width of the posts
  glass: number; // thickness of a pane
}

export const LIMITS = {
  out: [150, 2000], frame: [30, 150], angle: [30, 90], panes: [3, 9], seat: [10, 200], seatIn: [0, 600], head: [10, 400], over: [0, 300], pane: [4, 60],
  glass: 100, // the least clear width between two posts
  front: 300, // the least front of a bay
} as const;
const EPS = 1e-6;
const INCH = 25.4;

export function PROJECT_DEFAULTS(imperial = false): Omit<Projection, 'kind' | 'out'> & { outs: Record<ProjectKind, number> } {
  const of = (mm: number, inches: number) => (imperial ? inches * INCH : mm);
  return {
    outs: { box: of(450, 18), bay: of(600, 24), bow: of(500, 20) },
    angle: 45, panes: 5, seat: of(40, 1.5), seatIn: 0, head: of(100, 4), over: of(50, 2), frame: of(60, 2.5), glass: of(24, 1),
  };
}

type Raw = Record<string, unknown> | null | undefined;
type Size = Pick<Opening, 'width' | 'height'>;
const isWithin = (value: number, [min, max]: readonly [number, number]): boolean => value >= min - EPS && value <= max + EPS;

/// A projection with every field, or null for an unknown kind.
export function filled(raw: Raw, imperial = false): Projection | null {
  const kind = PROJECT_KINDS.find((each) => each === raw?.kind);
  if (!raw || !kind) return null;
  const { outs, ...start } = PROJECT_DEFAULTS(imperial);
  const finite = (value: unknown, usual: number) => (typeof value === 'number' && Number.isFinite(value) ? value : usual);
  const held = (value: unknown, range: readonly [number, number], usual: number) => (typeof value === 'number' && isWithin(value, range) ? value : usual);
  return {
    kind,
    out: finite(raw.out, outs[kind]),
    angle: finite(raw.angle, start.angle),
    panes: finite(raw.panes, start.panes),
    frame: finite(raw.frame, start.frame),
    seat: held(raw.seat, LIMITS.seat, start.seat),
    seatIn: held(raw.seatIn, LIMITS.seatIn, start.seatIn),
    head: held(raw.head, LIMITS.head, start.head),
    over: held(raw.over, LIMITS.over, start.over),
    glass: held(raw.glass, LIMITS.pane, start.glass),
  };
}

/// The footprint, from one jamb round to the other.
export function ring({ kind, out, angle, panes }: Pick<Projection, 'kind' | 'out' | 'angle' | 'panes'>, W: number): Point[] {
  if (kind !== 'bow') {
    const d = kind === 'box' || Math.abs(angle - 90) < EPS ? 0 : out / Math.tan((angle * Math.PI) / 180);
    return [[0, 0], [d, out], [W - d, out], [W, 0]];
  }
  const half = W / 2;
  const R = (half * half + out * out) / (2 * out);
  const turn = Math.atan2(half, R - out);
  return Array.from({ length: panes + 1 }, (_, i): Point => {
    if (i === 0 || i === panes) return [i ? W : 0, 0];
    const a = -turn + (2 * turn * i) / panes;
    return [half + R * Math.sin(a), out - R + R * Math.cos(a)];
  });
}

/// The farthest that a window of a width may stand out: a bay keeps a front, a bow is at most half a circle.
export function maxOut({ kind, angle }: Pick<Projection, 'kind' | 'angle'>, W: number): number {
  if (kind === 'bow') return W / 2;
  if (kind === 'box' || angle >= 90 - EPS) return LIMITS.out[1];
  return Math.max(0, ((W - LIMITS.front) / 2) * Math.tan((angle * Math.PI) / 180));
}

export interface ProjectRefusal {
  why: 'kind' | 'frame' | 'angle' | 'panes' | 'front' | 'bow' | 'out' | 'side';
  min?: number;
  max?: number;
  need?: number;
}

/// Why a projection can't be built on a window, or null when it can.
export function refusal(raw: Raw, { width: W, height: H }: Size): ProjectRefusal | null {
  const given = filled(raw);
  if (!given) return { why: 'kind' };
  const { kind, frame, angle, panes, out } = given;
  const range = (why: 'frame' | 'angle' | 'panes'): ProjectRefusal => ({ why, min: LIMITS[why][0], max: LIMITS[why][1] });
  if (!isWithin(frame, LIMITS.frame)) return range('frame');
  if (kind === 'bay' && !isWithin(angle, LIMITS.angle)) return range('angle');
  if (kind === 'bow' && !(Number.isInteger(panes) && isWithin(panes, LIMITS.panes))) return range('panes');
  const most = maxOut(given, W);
  const shaped = kind === 'bow' ? 'bow' : 'front';
  if (kind !== 'box' && most < LIMITS.out[0]) return { why: shaped, max: 0 };
  if (!isWithin(out, LIMITS.out)) return { why: 'out', min: LIMITS.out[0], max: Math.min(LIMITS.out[1], most) };
  if (out > most + EPS) return { why: shaped, max: most };
  const need = 2 * frame + LIMITS.glass;
  const points = ring(given, W);
  const shortest = Math.min(...points.slice(1).map((p, i) => distance(points[i], p)));
  return shortest < need - EPS || H < need ? { why: 'side', need } : null;
}

/// A projection made to fit a window, as far as it can be.
export function fitProject(raw: Raw, size: Size): { project: Projection | null; cut: boolean } {
  const given = filled(raw);
  if (!given) return { project: null, cut: false };
  if (!refusal({ ...given }, size)) return { project: given, cut: false };
  const project = { ...given, out: Math.min(given.out, Math.floor(maxOut(given, size.width))) };
  while (project.kind === 'bow' && project.panes > LIMITS.panes[0] && refusal({ ...project }, size)?.why === 'side') project.panes--;
  return { project: refusal({ ...project }, size) ? null : project, cut: true };
}

/// The part of a polygon where a linear function is at least 0.
export function clip(polygon: readonly Point[], f: (p: Point) => number): Point[] {
  return tidy(polygon.flatMap((a, i): Point[] => {
    const b = polygon[(i + 1) % polygon.length];
    const [fa, fb] = [f(a), f(b)];
    const crosses = (fa > EPS && fb < -EPS) || (fa < -EPS && fb > EPS);
    return [...(fa >= -EPS ? [a] : []), ...(crosses ? [mix(a, b, fa / (fa - fb))] : [])];
  }));
}

/// A polygon without repeated points and points that it runs straight through.
export function tidy(polygon: readonly Point[]): Point[] {
  const kept = polygon.filter((p, i) => distance(p, polygon[(i + 1) % polygon.length]) > 0.01);
  for (let i = 0; i < kept.length && kept.length > 3; ) {
    const [a, b, c] = [kept[(i + kept.length - 1) % kept.length], kept[i], kept[(i + 1) % kept.length]];
    if (Math.abs(cross(sub(b, a), sub(c, b))) < 0.01 * Math.max(1, distance(a, c))) {
      kept.splice(i, 1);
      i = 0;
    } else i++;
  }
  return kept;
}

/// A footprint with every side moved outwards, at most twice as far past the jambs.
export function grown(footprint: readonly Point[], by: number, W: number): Point[] {
  if (!(by > 0)) return [...footprint];
  const sides = footprint.slice(1).map((b, i) => {
    const a = footprint[i];
    const u = unit(sub(b, a)) ?? [1, 0];
    const p: Point = [a[0] - u[1] * by, a[1] + u[0] * by];
    return { p, u, length: distance(a, b) };
  });
  const onFace = ({ p, u }: (typeof sides)[number]) => meetLines(p, u, [0, 0], [1, 0]);
  const last = sides[sides.length - 1];
  const points = [
    onFace(sides[0]) ?? sides[0].p,
    ...sides.slice(1).map((side, i) => meetLines(sides[i].p, sides[i].u, side.p, side.u) ?? side.p),
    onFace(last) ?? ([last.p[0] + last.u[0] * last.length, 0] satisfies Point),
  ];
  return clip(clip(points, ([x]) => x + 2 * by), ([x]) => W + 2 * by - x);
}

/// Its parts in the opening's frame: posts at every corner, panes between them, and the boards above and below.
export function projectSolids(raw: Raw, opening: Pick<Opening, 'width' | 'height' | 'face'>, t: number): Solid[] {
  const { width: W, height: H, face } = opening;
  const { project } = fitProject(raw, opening);
  if (!project) return [];
  const { seat, seatIn, head, over, frame, glass } = project;
  const s = face === 'right' ? -1 : 1;
  const place = ([x, y]: Point): Point => [x, s * (t / 2 + y)];
  const solid = (poly: readonly Point[], z0: number, z1: number, style: Solid['style'] = 'frame'): Solid => {
    const placed = poly.map(place);
    return { poly: s < 0 ? placed : placed.toReversed(), z0, z1, style };
  };
  const points = ring(project, W);
  const [top, bottom] = [H - head, seat];
  const parts: Solid[] = [];
  points.slice(1).forEach((b, i) => {
    const a = points[i];
    const u = unit(sub(b, a)) ?? [1, 0];
    const length = distance(a, b);
    const strip = (from: number, to: number, d0: number, d1: number): Point[] =>
      ([[from, d0], [to, d0], [to, d1], [from, d1]] as const).map(([along, deep]) => [a[0] + u[0] * along + u[1] * deep, a[1] + u[1] * along - u[0] * deep]);
    // posts lie inside the footprint, so those of two sides overlap at its corner
    for (const from of [0, length - frame]) parts.push(solid(clip(strip(from, from + frame, 0, frame), ([, y]) => y), bottom, top));
    parts.push(solid(strip(frame, length - frame, (frame - glass) / 2, (frame + glass) / 2), bottom, top, 'glass'));
  });
  const board = grown(points, over, W);
  parts.push(solid(board, H - head, H));
  // the seat goes on through the wall, a little off its sill and its inner face
  const inner = -(t + seatIn) + (seatIn ? 0 : 1);
  parts.push(solid(board, 1, seat), solid([[0, inner], [0, 0], [W, 0], [W, inner]], 1, seat));
  return parts;
}

export interface ProjectPlan {
  outline: [Point, Point][];
  glass: [Point, Point][];
  seat: [Point, Point][];
}

/// What the plan shows, in the window's own plan frame.
export function projectPlan(raw: Raw, size: Size, t: number): ProjectPlan {
  const { project } = fitProject(raw, size);
  if (!project) return { outline: [], glass: [], seat: [] };
  const { frame, seatIn } = project;
  const W = size.width;
  const points = ring(project, W);
  const outline = points.slice(1).map((b, i): [Point, Point] => [points[i], b]);
  const glass = outline.map(([a, b]): [Point, Point] => {
    const u = unit(sub(b, a)) ?? [1, 0];
    const inset = (along: number): Point => [a[0] + u[0] * along + (u[1] * frame) / 2, a[1] + u[1] * along - (u[0] * frame) / 2];
    return [inset(frame), inset(dot(sub(b, a), u) - frame)];
  });
  const corners: Point[] = seatIn > 0 ? [[0, -t], [0, -(t + seatIn)], [W, -(t + seatIn)], [W, -t]] : [];
  return { outline, glass, seat: corners.slice(1).map((b, i): [Point, Point] => [corners[i], b]) };
}
