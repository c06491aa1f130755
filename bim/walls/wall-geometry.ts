/// Places along walls, straight or curved: stations are distances along the axis from the wall's start, offsets
/// are measured square to it, positive to the left. Also how openings stand in their wall.

import { arcOf, type Arc, type PathPoint } from '../../base/arcs';
import { add, along, angleOf, cross, distance, dot, left, sub, TAU, turned, unit, wholeTurn, type Point } from '../../base/plane';
import { facesAt, taperOf } from './taper';
import type { WallPlan } from './wall';

type Axis = Pick<WallPlan, 'a' | 'b' | 'bulge'>;

/// The frame in which a wall's placement is written: from its start along the chord to its end.
export interface WallAxes {
  ang: number; // radians
  toLocal: (p: Point) => Point;
  toWorld: (p: Point) => Point;
}

export function wallAxes({ a, b }: Axis): WallAxes {
  const ang = angleOf(sub(b, a));
  return { ang, toLocal: (p) => turned(sub(p, a), -ang), toWorld: (p) => add(a, turned(p, ang)) };
}

export interface WallGeom {
  L: number; // length of the axis
  arc: Arc | null;
  at: (s: number, off?: number) => Point;
  tan: (s: number) => Point; // from a towards b
  normal: (s: number) => Point; // to the left
  param: (p: Point) => { s: number; off: number };
}

export function wallGeom({ a, b, bulge }: Axis): WallGeom {
  const arc = arcOf(a, b, bulge);
  if (!arc) {
    const u = unit(sub(b, a)) ?? [1, 0];
    const n = left(u);
    return {
      L: distance(a, b),
      arc,
      at: (s, off = 0) => along(along(a, u, s), n, off),
      tan: () => u,
      normal: () => n,
      param: (p) => ({ s: dot(sub(p, a), u), off: cross(u, sub(p, a)) }),
    };
  }
  const { C, R, sg, a0, theta, len } = arc;
  const tan = (s: number): Point => {
    const f = a0 + (sg * s) / R;
    return [-sg * Math.sin(f), sg * Math.cos(f)];
  };
  return {
    L: len,
    arc,
    at: (s, off = 0) => {
      const f = a0 + (sg * s) / R;
      return along(C, [Math.cos(f), Math.sin(f)], R - off * sg);
    },
    tan,
    normal: (s) => left(tan(s)),
    param: (p) => {
      const turn = wholeTurn(sg * (angleOf(sub(p, C)) - a0));
      // beyond the end, a point belongs to the end that is nearer round the circle
      const beyond = turn > Math.abs(theta) && TAU - turn < turn - Math.abs(theta);
      return { s: R * (beyond ? turn - TAU : turn), off: (R - distance(p, C)) * sg };
    },
  };
}

export function wallMap(wall: Axis): { toL: (p: Point) => Point; toW: (p: Point) => Point } {
  const g = wallGeom(wall);
  return {
    toL: (p) => {
      const { s, off } = g.param(p);
      return [s, off];
    },
    toW: ([s, off]) => g.at(s, off),
  };
}

/// Where an opening's own frame stands in the wall's axes: x along the wall from the opening's start edge, on a
/// curved wall along the tangent at the opening's middle.
export interface HostFrame {
  x: number;
  y: number;
  ang: number; // degrees
}

export function hostFrame(wall: WallPlan, offset: number, width: number): HostFrame {
  const g = wallGeom(wall);
  if (!g.arc) {
    if (!taperOf(wall)) return { x: offset, y: 0, ang: 0 };
    const { yl, yr } = facesAt(wall, offset + width / 2, g.L);
    return { x: offset, y: (yl + yr) / 2, ang: 0 };
  }
  const axes = wallAxes(wall);
  const { O, T } = tangentFrame(g, offset, width);
  const [x, y] = axes.toLocal(O);
  const turn = wholeTurn(angleOf(T) - axes.ang + Math.PI) - Math.PI;
  return { x, y, ang: (turn * 180) / Math.PI };
}

function tangentFrame(g: WallGeom, offset: number, width: number): { O: Point; T: Point } {
  const middle = offset + width / 2;
  const T = g.tan(middle);
  return { O: along(g.at(middle), T, -width / 2), T };
}

/// The start station of an opening whose frame stands at a place in the wall's axes: `hostFrame` undone.
export function hostOffset(wall: WallPlan, { x, y, ang }: HostFrame, width: number): number {
  const g = wallGeom(wall);
  if (!g.arc) return x;
  const axes = wallAxes(wall);
  const turn = (ang * Math.PI) / 180;
  const middle = axes.toWorld(along([x, y], [Math.cos(turn), Math.sin(turn)], width / 2));
  return g.param(middle).s - width / 2;
}

/// The plan outline of the void that an opening cuts through a curved wall, in the opening's frame; null for a
/// straight wall. The outer corners are pushed out, so that the straight edge between them clears the face.
export function openingCut(wall: WallPlan, { offset, width }: { offset: number; width: number }, proud = 10): Point[] | null {
  const g = wallGeom(wall);
  if (!g.arc) return null;
  const { C, R, sg, a0 } = g.arc;
  const half = width / R / 2;
  const y = (wall.t || 0) / 2 + proud;
  const { O, T } = tangentFrame(g, offset, width);
  const corner = (s: number, off: number): Point => {
    const r = R - off * sg;
    const f = a0 + (sg * s) / R;
    const d = sub(along(C, [Math.cos(f), Math.sin(f)], r > R ? r / Math.cos(half) : r), O);
    return [dot(d, T), cross(T, d)];
  };
  return [corner(offset, -y), corner(offset + width, -y), corner(offset + width, y), corner(offset, y)];
}

/// Plan points in a wall's own axes. A bulge that a point carries stays as it is.
export function toLocal({ a, b }: Axis, points: readonly PathPoint[]): PathPoint[] {
  const axes = wallAxes({ a, b });
  return points.map(([x, y, ...bulge]) => [...axes.toLocal([x, y]), ...bulge]);
}
