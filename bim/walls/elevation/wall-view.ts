/// A wall in its own elevation: the view's x runs along it from its start, y up from the floor of its storey. Lengths are
/// millimetres.

import type { Point } from '../../../base/plane';
import type { Level } from '../../model/levels';
import type { AttachTarget } from '../shapes/surfaces';
import type { Opening, ProfilePoint, Wall } from '../wall';
import { wallGeom } from '../wall-geometry';

const STEP = 10; // to which drags are rounded
const LEAST = 50; // the smallest opening
const BEYOND = 500; // of the wall's ends that still shows what it can go up to
const KEY = 'wall:';

export const rounded = (mm: number): number => Math.round(mm / STEP) * STEP || 0;
const within = (value: number, lo: number, hi: number): number => Math.min(Math.max(value, lo), Math.max(lo, hi));

interface Seen {
  levels: readonly Level[];
  walls: readonly Wall[];
  openings: readonly Opening[];
}

export interface WallFrame {
  kind: 'wall';
  key: string;
  dir: Point; // the way it looks: at the wall's right face
  right: Point;
  o: Point;
  base: number; // elevation of y = 0
  storey: number;
  wall: string; // GlobalId
}

/// The frame of a key like "wall:GUID", or null when there is no such wall.
export function wallFrame(key: string, { levels, walls }: Seen): WallFrame | null {
  const wall = key.startsWith(KEY) ? walls.find(({ guid }) => guid === key.slice(KEY.length)) : undefined;
  if (!wall) return null;
  const { tan, normal } = wallGeom(wall);
  const base = levels.find(({ id }) => id === wall.storey)?.elevation ?? 0;
  return { kind: 'wall', key, dir: normal(0), right: tan(0), o: wall.a, base, storey: wall.storey, wall: wall.guid };
}

export interface ViewBox {
  guid: string;
  x0: number;
  x1: number;
  y0: number;
  y1: number;
}

/// What a wall's elevation shows: the wall, its doors and windows, and the levels.
export function wallViewItems({ wall: guid, base }: WallFrame, { levels, walls, openings }: Seen) {
  const wall = walls.find((each) => each.guid === guid);
  return {
    walls: wall ? [{ guid, x0: 0, x1: wall.len, y0: wall.baseOffset, y1: wall.baseOffset + wall.height }] : [],
    openings: openings.flatMap(({ guid: own, wallGuid, kind, offset, width, sill, height }) =>
      wallGuid === guid ? [{ guid: own, kind, x0: offset, x1: offset + width, y0: sill, y1: sill + height }] : []),
    levels: levels.map(({ guid: own, name, elevation }) => ({ guid: own, name, y: elevation - base })),
  };
}

/// How a wall's own stations and heights lie in its view.
export interface WallFace {
  xOf(s: number): number;
  yOf(z: number): number;
  sOf(x: number): number;
  zOf(y: number): number;
}

export const faceOf = ({ baseOffset }: Pick<Wall, 'baseOffset'>): WallFace => ({ xOf: (s) => s, yOf: (z) => z + baseOffset, sOf: (x) => x, zOf: (y) => y - baseOffset });

export const linePts = ({ xOf, yOf }: WallFace, line: readonly ProfilePoint[]): Point[] => line.map(([s, z]) => [xOf(s), yOf(z)]);

// Openings

export interface OpeningBox {
  offset: number;
  width: number;
  sill: number; // above the storey
  height: number;
}
type Host = Pick<Wall, 'guid' | 'len' | 'baseOffset'>;

/// The opening that a rectangle between two view points makes.
export function openingFromRect({ sOf, zOf }: WallFace, wall: Host, p: Point, q: Point): OpeningBox & { wall: string } {
  const [s0, s1] = [p, q].map(([x]) => rounded(sOf(x))).sort((a, b) => a - b);
  const [z0, z1] = [p, q].map(([, y]) => Math.max(0, rounded(zOf(y)))).sort((a, b) => a - b);
  const offset = Math.max(0, s0);
  return { wall: wall.guid, offset, width: Math.max(LEAST, Math.min(s1, wall.len) - offset), sill: wall.baseOffset + z0, height: Math.max(LEAST, z1 - z0) };
}

/// An opening dragged by a side or a corner ("n", "se"), or as a whole ("move"), which keeps its size.
export function dragOpening({ sOf, zOf, xOf }: WallFace, wall: Host, { offset, width, sill, height }: OpeningBox, handle: string, p: Point, start: Point = p): OpeningBox {
  if (handle === 'move') {
    const s = rounded(sOf(xOf(offset) + p[0] - start[0]));
    return { width, height, offset: within(s, 0, wall.len - width), sill: wall.baseOffset + Math.max(0, rounded(zOf(sill + p[1] - start[1]))) };
  }
  // sides that nobody drags stay where they are, whole centimetres or not
  let [s0, s1, z0, z1] = [offset, offset + width, sill, sill + height];
  const [s, z] = [rounded(sOf(p[0])), wall.baseOffset + rounded(zOf(p[1]))];
  if (handle.includes('e')) s1 = Math.max(Math.min(s, wall.len), s0 + LEAST);
  if (handle.includes('w')) s0 = Math.min(Math.max(s, 0), s1 - LEAST);
  if (handle.includes('n')) z1 = Math.max(z, z0 + LEAST);
  if (handle.includes('s')) z0 = Math.min(Math.max(z, wall.baseOffset), z1 - LEAST);
  return { offset: s0, width: s1 - s0, sill: z0, height: z1 - z0 };
}

// What the wall can go up to or stand on

export interface TargetInView extends ViewBox, Pick<AttachTarget, 'kind' | 'label' | 'top' | 'base'> {}

export function targetsInView({ wall: guid, base }: WallFrame, { levels, walls }: Seen, targets: readonly AttachTarget[]): TargetInView[] {
  const wall = walls.find((each) => each.guid === guid);
  if (!wall) return [];
  const { param } = wallGeom(wall);
  return targets.flatMap(({ guid: own, kind, label, top, base: under, storey, polys, z0, z1 }) => {
    const stations = polys.flat().map((p) => param(p).s);
    const [x0, x1] = [Math.max(-BEYOND, Math.min(...stations)), Math.min(wall.len + BEYOND, Math.max(...stations))];
    const rise = (levels.find(({ id }) => id === storey)?.elevation ?? 0) - base;
    return x1 > x0 ? [{ guid: own, kind, label, top, base: under, x0, x1, y0: z0 + rise, y1: z1 + rise }] : [];
  });
}

/// The smallest target round a point that takes the wanted end of a wall.
export function pickTarget(targets: readonly TargetInView[], [x, y]: Point, which: 'top' | 'base', pad = 0): TargetInView | null {
  const size = ({ x0, x1, y0, y1 }: TargetInView) => (x1 - x0) * (y1 - y0 + 2 * pad);
  const here = targets.filter((each) => each[which] && x >= each.x0 - pad && x <= each.x1 + pad && y >= each.y0 - pad && y <= each.y1 + pad);
  return here.length ? here.reduce((best, each) => (size(each) < size(best) ? each : best)) : null;
}
