/// The joists of a floor, with boards round its edges and doubled timber round its openings. Ceilings are framed alike.

import { along, boxOf, cross, distance, dot, left, sub, turned, unit, type Point, type Polygon } from '../../base/plane';
import { clipLine } from '../floors/line-clip';
import type { Point3 } from '../write/writer';
import { rectangle, type FramePiece, type Role } from './pieces';

/// What joists are cut from: sawn timber or an I-joist, with whether it reaches far enough.
export interface JoistSize {
  name: string;
  t: number;
  d: number;
  over: boolean;
  section?: Polygon; // of an I-joist, from its lower corner
  solid?: JoistSize; // what goes round its edges and openings
}

export interface FramedFloor {
  poly: Polygon; // anticlockwise
  holes: readonly Polygon[];
  direction: number; // of the joists, degrees
  spacing: number;
  top: number; // of the joists above the storey, mm
  sizeFor: (span: number) => JoistSize;
}

const SIDE = 0.3; // sine of the angle from which an edge lies across the joists
const LEAST = 50; // mm

export function frameFloor({ poly, holes, direction, spacing, top, sizeFor }: FramedFloor): FramePiece[] {
  const angle = (direction * Math.PI) / 180;
  const u: Point = [Math.cos(angle), Math.sin(angle)];
  const rings = [poly, ...holes];
  const lines = joistsAt(rings, angle, spacing);
  const size = sizeFor(Math.max(0, ...lines.map(([a, b]) => distance(a, b))));
  const { t } = size;
  const board = (role: Role, a: Point, b: Point, plies = 1, off = 0): FramePiece[] => lying(role, a, b, top, (role === 'joist' ? null : size.solid) ?? size, plies, off);

  // edges first: a board inside the floor along each, on both sides of an opening
  const edges = rings.flatMap((ring, k) => ring.map((a, i) => ({ a, b: ring[(i + 1) % ring.length], hole: k > 0, area: signOf(ring) })));
  const across = ({ a, b }: { a: Point; b: Point }) => Math.abs(cross(unit(sub(b, a)) ?? u, u)) > SIDE;
  const boards = edges.flatMap(({ a, b, hole, area }) => {
    const d = unit(sub(b, a));
    if (!d || distance(a, b) < LEAST) return [];
    const plies = hole ? 2 : 1;
    // the floor lies to the left of its own edges and outside those of its openings
    const inward = (hole ? -1 : 1) * area;
    const lies = across({ a, b });
    const role: Role = hole ? 'trimmer' : lies ? 'rim' : 'joist';
    // boards along the joists stand between those that lie across them
    const cut = lies ? 0 : hole ? -plies * t : t;
    return board(role, along(a, d, cut), along(b, d, -cut), plies, inward * ((plies * t) / 2));
  });
  const sides = edges.filter((edge) => !across(edge));
  const joists = lines.flatMap(([a, b]) => {
    const stands = sides.some((edge) => near([a, b], edge, edge.hole ? 2.5 * t : 1.5 * t));
    const d = unit(sub(b, a));
    if (!d || stands) return [];
    // an end at an opening meets doubled timber
    const meets = (p: Point) => t * (edges.some((edge) => edge.hole && onEdge(p, edge)) ? 2 : 1);
    return board('joist', along(a, d, meets(a)), along(b, d, -meets(b)));
  });
  return [...boards, ...joists];
}

/// Lines at a spacing over a floor, as long as it is there.
function joistsAt(rings: readonly Polygon[], angle: number, spacing: number): [Point, Point][] {
  const flat = rings.map((ring) => ring.map((p) => turned(p, -angle)));
  const { y0, y1 } = boxOf(flat[0]);
  const found: [Point, Point][] = [];
  for (let y = y0 + spacing; y < y1 - 1; y += spacing) {
    for (const [from, to] of clipLine([0, y], 1, 0, flat)) found.push([turned([from, y], angle), turned([to, y], angle)]);
  }
  return found;
}

/// A board on edge along a line, its middle so far to the left of it.
export function lying(role: Role, a: Point, b: Point, top: number, { name, t, d, over, section }: JoistSize, plies = 1, off = 0): FramePiece[] {
  const way = unit(sub(b, a));
  const long = distance(a, b);
  if (!way || long < LEAST) return [];
  const n = left(way);
  const [x, y] = along(a, n, off - (plies * t) / 2);
  const z: Point3 = [way[0], way[1], 0];
  return [{ role, size: name, plies, length: long, section: section ?? rectangle(plies * t, d), at: [x, y, top - d], z, x: [n[0], n[1], 0], long, ...(over && { over: true }) }];
}

const signOf = (ring: Polygon): 1 | -1 => (ring.reduce((sum, p, i) => sum + cross(p, ring[(i + 1) % ring.length]), 0) > 0 ? 1 : -1);

const onEdge = (p: Point, { a, b }: { a: Point; b: Point }): boolean => {
  const d = unit(sub(b, a))!;
  const s = dot(sub(p, a), d);
  return s > -1 && s < distance(a, b) + 1 && Math.abs(cross(d, sub(p, a))) < 1;
};

/// Whether a line runs beside an edge, in each other's place.
function near([p, q]: readonly [Point, Point], { a, b }: { a: Point; b: Point }, within: number): boolean {
  const d = unit(sub(b, a));
  if (!d || Math.abs(cross(d, sub(p, a))) > within) return false;
  const [s0, s1] = [dot(sub(p, a), d), dot(sub(q, a), d)].sort((x, y) => x - y);
  const shared = Math.min(s1, distance(a, b)) - Math.max(s0, 0);
  return shared > 0.9 * (s1 - s0);
}
