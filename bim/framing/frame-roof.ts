/// The timber of a roof: rafters up its slopes with boards along ridges, hips and valleys, or trusses across it; and the
/// joists of the ceiling under it.

import { along, distance, dot, left, sub, unit, type Point, type Polygon } from '../../base/plane';
import { clipLine } from '../floors/line-clip';
import { faceHeight, ridgeLines, type RoofFace } from '../roofs/roof-geometry';
import type { BuiltRoof } from '../roofs/roof-plan';
import type { Point3 } from '../write/writer';
import { frameFloor, type JoistSize } from './frame-floor';
import { cross3, plus3, rectangle, type FramePiece, type Role } from './pieces';

export interface FramedRoof {
  plan: BuiltRoof;
  outline: Polygon; // of the walls under it, anticlockwise
  plate: number; // of the eave line above the level, mm
  bearing: number; // the top of the walls, where joists and trusses lie
  spacing: number;
  mode: 'truss' | 'stick';
  rafter: (span: number) => JoistSize;
  ceiling: (span: number) => JoistSize;
}

const COVER = 30; // mm of the roof over its rafters
const LEAST = 150; // mm
const LEVEL = 1; // mm

export function frameRoof(roof: FramedRoof): FramePiece[] {
  return roof.mode === 'truss' ? trusses(roof) : [...rafters(roof), ...frameCeiling(roof)];
}

const heightOn = ({ plan, plate }: FramedRoof, face: RoofFace, p: Point): number => plate + faceHeight(plan, face, p) - COVER * Math.hypot(1, face.slope);

/// Across the slope, at the spacing from the middle of each face so that both its sides look alike.
function rafters(roof: FramedRoof): FramePiece[] {
  const { plan, spacing } = roof;
  const runs = plan.faces.flatMap((face) => {
    const u = left(face.n);
    const across = face.poly.map((p) => dot(sub(p, face.o), u));
    const [low, high] = [Math.min(...across), Math.max(...across)];
    const count = Math.floor((high - low - 2 * 25) / spacing);
    const first = (low + high - count * spacing) / 2;
    return Array.from({ length: count + 1 }, (_, i) => along(face.o, u, first + i * spacing)).flatMap((from) =>
      clipLine(from, face.n[0], face.n[1], [face.poly]).map(([a, b]) => ({ face, a: along(from, face.n, a), b: along(from, face.n, b) })));
  });
  const size = roof.rafter(Math.max(0, ...runs.map(({ a, b }) => distance(a, b))));
  const boards = ridgeLines(plan.faces).flatMap(([ax, ay, bx, by]): FramePiece[] => {
    const [a, b]: [Point, Point] = [[ax, ay], [bx, by]];
    const face = plan.faces.find(({ poly }) => [a, b].every((p) => poly.some((corner) => distance(corner, p) < 2)));
    if (!face) return [];
    const [p, q] = [a, b].map((end): Point3 => [...end, heightOn(roof, face, end)]);
    return beam(Math.abs(p[2] - q[2]) < LEVEL ? 'ridge' : 'hip', p, q, size);
  });
  return [...boards, ...runs.flatMap(({ face, a, b }) => sloped(roof, 'rafter', face, a, along(b, face.n, -size.t / 2), size))];
}

/// A rafter seen from its side, with upright ends.
function sloped(roof: FramedRoof, role: Role, face: RoofFace, a: Point, b: Point, { name, t, d, over }: JoistSize): FramePiece[] {
  const long = distance(a, b);
  const x = unit(sub(b, a));
  if (!x || long < LEAST) return [];
  const [za, zb] = [heightOn(roof, face, a), heightOn(roof, face, b)];
  const deep = d * Math.hypot(1, (zb - za) / long);
  const side = left(x);
  const [px, py] = along(a, side, t / 2);
  const section: Point[] = [[0, -deep], [long, zb - za - deep], [long, zb - za], [0, 0]];
  return [{ role, size: name, plies: 1, length: Math.hypot(long, zb - za), section, at: [px, py, za], z: [-side[0], -side[1], 0], x: [x[0], x[1], 0], long: t, ...(over && { over: true }) }];
}

/// A piece between two points of its upper edge.
function beam(role: Role, a: Point3, b: Point3, { name, t, d }: JoistSize): FramePiece[] {
  const long = Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
  const flat = unit([b[0] - a[0], b[1] - a[1]]);
  if (!flat || long < LEAST) return [];
  const z: Point3 = [(b[0] - a[0]) / long, (b[1] - a[1]) / long, (b[2] - a[2]) / long];
  const x: Point3 = [-flat[1], flat[0], 0];
  const y = cross3(z, x);
  return [{ role, size: name, plies: 1, length: long, section: rectangle(t, d), at: plus3(plus3(a, x, -t / 2), y, -d), z, x, long }];
}

/// Joists that bear on the walls, the short way.
const frameCeiling = ({ outline, bearing, spacing, ceiling }: FramedRoof): FramePiece[] => {
  const pieces = frameFloor({ poly: outline, holes: [], direction: shortWay(outline), spacing, top: 0, sizeFor: ceiling });
  return pieces.flatMap((piece): FramePiece[] => (piece.role === 'rim' ? [] : [{ ...piece, role: 'ceilingjoist', at: [piece.at[0], piece.at[1], bearing] }]));
};

/// The direction across the longest edge, in degrees.
function shortWay(outline: Polygon): number {
  const edges = outline.map((p, i) => sub(outline[(i + 1) % outline.length], p));
  const longest = edges.reduce((best, edge) => (dot(edge, edge) > dot(best, best) + 1 ? edge : best));
  return ((Math.atan2(longest[1], longest[0]) * 180) / Math.PI + 90) % 180;
}

// ---- trusses

/// Frames across the building. Each follows the roof over it with its upper chords and is braced down to the lower one.
function trusses(roof: FramedRoof): FramePiece[] {
  const { plan, outline, spacing, bearing } = roof;
  const angle = (shortWay(outline) * Math.PI) / 180;
  const d: Point = [Math.cos(angle), Math.sin(angle)];
  const u = left(d);
  const across = outline.map((p) => dot(p, u));
  const [low, high] = [Math.min(...across), Math.max(...across)];
  const count = Math.max(1, Math.ceil((high - low - 50) / spacing));
  const places = Array.from({ length: count + 1 }, (_, i) => low + 25 + ((high - low - 50) * i) / count);
  const size = roof.ceiling(spacing * 4);
  return places.flatMap((s) => {
    const from: Point = [u[0] * s, u[1] * s];
    return clipLine(from, ...d, [outline]).flatMap(([a, b]): FramePiece[] => {
      const chords = plan.faces.flatMap((face) => clipLine(from, ...d, [face.poly]).map(([p, q]) => ({ face, p, q }))).filter(({ p, q }) => q > a - 3000 && p < b + 3000).sort((one, two) => one.p - two.p);
      const upper = chords.flatMap(({ face, p, q }) => sloped(roof, 'chord', face, along(from, d, p), along(from, d, q), size));
      const at = (t: number): Point3 => [...along(from, d, t), bearing + size.d];
      const lower = beam('chord', at(a), at(b), size);
      return [...upper, ...lower, ...webs(roof, chords, { from, d, a, b }, size)];
    });
  });
}

/// Braces from the thirds of the lower chord to the peak and to the middles of the slopes.
function webs(roof: FramedRoof, chords: readonly { face: RoofFace; p: number; q: number }[], { from, d, a, b }: { from: Point; d: Point; a: number; b: number }, size: JoistSize): FramePiece[] {
  const under = (s: number): number | null => {
    const chord = chords.find(({ p, q }) => s >= p - 1 && s <= q + 1);
    return chord ? heightOn(roof, chord.face, along(from, d, s)) - size.d * Math.hypot(1, chord.face.slope) : null;
  };
  const stations = Array.from({ length: 41 }, (_, i) => a + ((b - a) * i) / 40);
  const peak = stations.reduce((best, s) => ((under(s) ?? -Infinity) > (under(best) ?? -Infinity) ? s : best));
  const floor = roof.bearing + size.d;
  const feet = [a + (b - a) / 3, b - (b - a) / 3];
  const heads = [[(a + peak) / 2, feet[0]], [peak, feet[0]], [peak, feet[1]], [(peak + b) / 2, feet[1]]];
  return heads.flatMap(([head, foot]) => {
    const z = under(head);
    if (z === null || z - floor < LEAST || Math.abs(head - foot) < 1) return [];
    return beam('web', [...along(from, d, foot), floor], [...along(from, d, head), z], size);
  });
}

