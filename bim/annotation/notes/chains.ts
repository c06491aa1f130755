/// Dimensions made from walls: a chain along one with its openings, and the angle between two.

import { cross, distance, dot, sub, unit, type Point } from '../../../base/plane';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import type { AnnoRef, AnnoSpec } from './plan-annos';
import type { PlanContext } from './plan-context';
import { angleBasis, refPoint, withPoint } from './references';

const SHORTEST = 1; // mm

/// The straight wall under a point, from `reach` mm.
export function wallAt(p: Point, reach: number, { wallsHere }: Pick<PlanContext, 'wallsHere'>): Wall | null {
  let best: { wall: Wall; away: number } | null = null;
  for (const wall of wallsHere) {
    if (wall.bulge || wall.len < SHORTEST) continue;
    const { s, off } = wallGeom(wall).param(p);
    const away = Math.hypot(off, Math.max(0, -s, s - wall.len));
    if (away <= Math.max(reach, wall.t / 2) && (!best || away < best.away)) best = { wall, away };
  }
  return best?.wall ?? null;
}

export interface ChainOptions {
  openings: boolean;
  overall: boolean;
}

/// The chain along a wall, on the face that was clicked. Its line still stands on the face.
export function wallChain(wall: Wall, clicked: Point, context: PlanContext, common: Pick<AnnoSpec, 'view' | 'level'>, { openings, overall }: ChainOptions): AnnoSpec {
  const side = wallGeom(wall).param(clicked).off >= 0 ? 'left' : 'right';
  const reference = !wall.t ? 'center' : side === wall.extSide ? 'exterior' : 'interior';
  const end = (station: 0 | 1): AnnoRef => ({ k: 'w', wall: wall.guid, reference, station });
  const inIt = openings ? [...context.openings.values()].filter(({ wallGuid }) => wallGuid === wall.guid).sort((a, b) => a.offset - b.offset) : [];
  const refs = [end(0), ...inIt.flatMap(({ guid }) => ['s', 'e'].map((edge): AnnoRef => ({ k: 'o', open: guid, edge, reference }))), end(1)];
  return { kind: 'chain', ...common, refs: refs.map((ref) => withPoint(ref, context)), axis: 'aligned', offset: 0, overall };
}

const onLine = ({ k, station }: AnnoRef): boolean => k === 'w' && Number(station) > 0 && Number(station) < 1;

/// Two references to measure between. From a wall's line the shortest way is meant, whichever of the two it is.
export function squareRefs(from: AnnoRef, to: AnnoRef, context: PlanContext): [AnnoRef, AnnoRef] {
  if (onLine(to)) return [from, acrossTo(to, from, context)];
  return onLine(from) ? [acrossTo(from, to, context), to] : [from, to];
}

/// The place on a wall's line that lies square to it from another reference.
function acrossTo(on: AnnoRef, other: AnnoRef, context: PlanContext): AnnoRef {
  const wall = context.walls.get(String(on.wall));
  const p = refPoint(other, context)?.p;
  if (!wall || wall.bulge || !p) return on;
  const station = wallGeom(wall).param(p).s / wall.len;
  return station > 0 && station < 1 ? withPoint({ ...on, station }, context) : on;
}

/// The angle between two walls on the side of a point, or at the first of three references.
export function angleThrough(at: Point, held: { walls: readonly Wall[]; refs: readonly AnnoRef[] }, context: PlanContext, common: Pick<AnnoSpec, 'view' | 'level'>, least: number): AnnoSpec | null {
  const [v, w] = held.walls;
  if (v && w) {
    const bare = { kind: 'angle' as const, ...common, mode: 'walls', walls: [v.guid, w.guid], signs: [1, 1] };
    const basis = angleBasis(bare, context);
    if (!basis) return null;
    const signs = [v, w].map((wall) => (dot(sub(at, basis.at), unit(sub(wall.b, wall.a))!) >= 0 ? 1 : -1));
    return { ...bare, signs, r: Math.max(least, distance(basis.at, at)) };
  }
  const corner = held.refs.length === 3 ? refPoint(held.refs[0], context) : null;
  return corner && { kind: 'angle', ...common, mode: 'pts', refs: [...held.refs], r: Math.max(least, distance(corner.p, at)) };
}

export const parallel = (v: Wall, w: Wall): boolean => {
  const [d, e] = [v, w].map((wall) => unit(sub(wall.b, wall.a)));
  return !d || !e || Math.abs(cross(d, e)) < 1e-6;
};
