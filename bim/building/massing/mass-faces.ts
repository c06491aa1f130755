/// Shaping a building mass by its faces. A mass is one or more upright prisms; their tops, undersides and sides are
/// pushed and pulled, bays and blocks are pulled out of sides. Everything here takes records and gives new ones.

import { along, anticlockwise, meetLines, perimeterOf, polygonArea, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { crossesItself } from '../../plan/geometry/space-geometry';

export interface Prism {
  pts: Point[]; // mm, anticlockwise
  z0: number;
  h: number;
}

/// The first body is the main one.
export type MassSolid = Prism | { bodies: Prism[] };
/// A side is named by the edge of the outline under it.
export type MassFace = 'top' | 'bottom' | number;

export interface MassMeasures {
  footprint_m2: number;
  gross_m2: number;
  volume_m3: number;
  floors: number;
  envelope_m2: number; // of the sides
}

const E = 0.5; // mm
export const FLOOR_HEIGHT = 3200; // mm

export const bodiesOf = (solid: MassSolid): Prism[] => ('bodies' in solid ? solid.bodies : [solid]);
export const faceCount = ({ pts }: Prism): number => pts.length + 2;

const edge = ({ pts }: Prism, side: number): [Point, Point] => [pts[side], pts[(side + 1) % pts.length]];
/// Outside of an anticlockwise outline lies to the right.
const outwards = ([a, b]: [Point, Point]): Point => {
  const [x, y] = unit(sub(b, a)) ?? [1, 0];
  return [y, -x];
};

function checkSide(prism: Prism, face: MassFace): number {
  if (typeof face !== 'number' || !Number.isInteger(face) || face < 0 || face >= prism.pts.length) refuse('model.err.massface.face');
  return face;
}

export function faceNormal(prism: Prism, face: MassFace): [x: number, y: number, z: number] {
  if (face === 'top' || face === 'bottom') return [0, 0, face === 'top' ? 1 : -1];
  return [...outwards(edge(prism, checkSide(prism, face))), 0];
}

/// Moves a face outwards, or inwards by a negative distance.
export function moveFace(prism: Prism, face: MassFace, d: number): Prism {
  if (!Number.isFinite(d)) refuse('model.err.massface.dist');
  if (face === 'top' || face === 'bottom') {
    if (prism.h + d < 1) refuse('model.err.massface.flat');
    return { ...prism, z0: face === 'bottom' ? prism.z0 - d : prism.z0, h: prism.h + d };
  }
  const side = checkSide(prism, face);
  const { pts } = prism;
  const n = pts.length;
  const [a, b] = edge(prism, side);
  const out = outwards([a, b]);
  const [from, way] = [along(a, out, d), sub(b, a)];
  const [before, after] = [pts[(side + n - 1) % n], pts[(side + 2) % n]];
  const start = meetLines(from, way, before, sub(a, before));
  const end = meetLines(from, way, b, sub(after, b));
  if (!start || !end) refuse('model.err.massface.parallel');
  const next = [...pts];
  next[side] = start;
  next[(side + 1) % n] = end;
  if (crossesItself(next) || polygonArea(next) <= 0) refuse('model.err.massface.shape');
  return { ...prism, pts: next };
}

function stretchOf(prism: Prism, side: number, u0: number, u1: number): { a: Point; b: Point; out: Point; long: number } {
  const [p, q] = edge(prism, checkSide(prism, side));
  const long = Math.hypot(q[0] - p[0], q[1] - p[1]);
  if (!(u0 >= 0 && u1 <= long + E && u1 - u0 > 1)) refuse('model.err.massface.region');
  const u = unit(sub(q, p)) ?? [1, 0];
  return { a: along(p, u, u0), b: along(p, u, u1), out: outwards([p, q]), long };
}

/// Pushes a stretch of a side out into a bay, or in by a negative distance.
export function notch(prism: Prism, side: number, u0: number, u1: number, d: number): Prism {
  const { a, b, out, long } = stretchOf(prism, side, u0, u1);
  const added = [...(u0 > E ? [a] : []), along(a, out, d), along(b, out, d), ...(u1 < long - E ? [b] : [])];
  const pts = [...prism.pts.slice(0, side + 1), ...added, ...prism.pts.slice(side + 1)];
  if (crossesItself(pts)) refuse('model.err.massface.shape');
  return { ...prism, pts };
}

export interface FaceRegion {
  u0: number; // mm along the side
  u1: number;
  v0?: number; // mm above the prism's base
  v1?: number;
}

/// Pulls a part of a side out. Over the full height it becomes a bay, else a block of its own.
export function pullBlock(prism: Prism, side: number, { u0, u1, v0 = 0, v1 = prism.h }: FaceRegion, d: number): { bodies: Prism[] } {
  if (!(d > 0)) refuse('model.err.massface.dist');
  if (!(v1 > v0 && v0 >= 0 && v1 <= prism.h + E)) refuse('model.err.massface.region');
  if (v0 <= E && v1 >= prism.h - E) return { bodies: [notch(prism, side, u0, u1, d)] };
  const { a, b, out } = stretchOf(prism, side, u0, u1);
  return { bodies: [prism, { pts: anticlockwise([a, b, along(b, out, d), along(a, out, d)]), z0: prism.z0 + v0, h: v1 - v0 }] };
}

/// Pushes a part of a side in over the full height.
export const pushRegion = (prism: Prism, side: number, { u0, u1 }: FaceRegion, d: number): Prism => notch(prism, side, u0, u1, -Math.abs(d));

export function measure(solid: MassSolid, floorHeight = FLOOR_HEIGHT): MassMeasures {
  const bodies = bodiesOf(solid).map((body) => ({ ...body, area: Math.abs(polygonArea(body.pts)), top: body.z0 + body.h }));
  const base = Math.min(...bodies.map(({ z0 }) => z0));
  const floors = Math.max(1, Math.round((Math.max(...bodies.map(({ top }) => top)) - base) / floorHeight));
  let gross = 0;
  for (let k = 0; k < floors; k++) {
    const z = base + (k + 0.5) * floorHeight;
    for (const { z0, top, area } of bodies) if (z0 <= z && z <= top) gross += area;
  }
  return {
    footprint_m2: bodies[0].area / 1e6,
    gross_m2: gross / 1e6,
    volume_m3: bodies.reduce((sum, { area, h }) => sum + area * h, 0) / 1e9,
    floors,
    envelope_m2: bodies.reduce((sum, { pts, h }) => sum + perimeterOf(pts) * h, 0) / 1e6,
  };
}

/// The faces as loops in space: the top, the underside, then the sides.
export function bodyFaces({ pts, z0, h }: Prism): [x: number, y: number, z: number][][] {
  const at = (z: number) => ([x, y]: Point): [number, number, number] => [x, y, z];
  return [
    pts.map(at(z0 + h)),
    [...pts].reverse().map(at(z0)),
    ...pts.map((a, i) => {
      const b = pts[(i + 1) % pts.length];
      return [at(z0)(a), at(z0)(b), at(z0 + h)(b), at(z0 + h)(a)];
    }),
  ];
}
