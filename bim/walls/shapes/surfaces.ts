/// What the tops and bases of walls can be attached to: the undersides of roofs, floors and ceilings, and the
/// upper sides of floors and ceilings. Heights are read in the frame of the wall that asks.

import { anticlockwise, centroidOf, cross, lengthOf, mix, sub, type Point, type Polygon } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { readCeilings } from '../../floors/ceilings/ceilings';
import { hostsOf, type Host } from '../../floors/hosts';
import { readLoopFloors } from '../../floors/loop-floors';
import { readLevels, type Level } from '../../model/levels';
import { faceHeight } from '../../roofs/roof-geometry';
import { placedRoof, readRoofs } from '../../roofs/roofs';
import { loopReader, type StoreyLoops } from '../loops/storey-loops';
import { triangulate } from '../../ifc/geometry/faces/triangulate';
import { apply, invert, mul } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import type { Wall } from '../wall';
import type { Height } from './cell-mesh';

const ON_EDGE = 0.01; // mm

export type Seen = (p: Point) => number | null;

/// A convex piece of a surface, with its heights as planes that go on beyond it.
export interface SurfaceFace {
  poly: Polygon;
  under: Height;
  over: Height;
}

export interface Surface {
  kind: 'roof' | 'floor' | 'ceiling';
  frame: number; // the storey whose plan and floor it is given in
  under: Seen;
  over: Seen;
  polys: Polygon[];
  faces: SurfaceFace[];
}

/// Keeps what one operation reads, so that each surface is found once.
export interface SurfaceCache {
  surfaces?: Map<string, Surface | null>;
  levels?: Level[];
  loopsOf?: (storey: number) => StoreyLoops;
  hosts?: Host[];
}

export function surfaceOf(w: ModelWriter, guid: string, cache: SurfaceCache = {}): Surface | null {
  const known = (cache.surfaces ??= new Map());
  let surface = known.get(guid);
  if (surface === undefined) known.set(guid, (surface = guid ? findSurface(w, guid, cache) : null));
  return surface;
}

function findSurface(w: ModelWriter, guid: string, cache: SurfaceCache): Surface | null {
  const levels = (cache.levels ??= readLevels(w));
  const loopsOf = (cache.loopsOf ??= loopReader(w, levels));
  const roof = readRoofs(w).find((each) => each.guid === guid);
  if (roof) {
    const placed = placedRoof(roof, levels, loopsOf);
    if (!placed) return null;
    const { plan, plate, wallsLv } = placed;
    const depth = roof.thickness * Math.hypot(1, plan.s);
    const faces = plan.pieces.map((face): SurfaceFace => {
      const over: Height = (p) => plate + faceHeight(plan, face, p);
      return { poly: face.poly, over, under: (p) => over(p) - depth };
    });
    return { kind: 'roof', frame: wallsLv.id, ...seenOn(faces), polys: plan.faces.map(({ poly }) => poly), faces };
  }
  const host = (cache.hosts ??= hostsOf(w, levels, loopsOf)).find((each) => each.guid === guid);
  if (!host) return null;
  const { poly, holes } = host.outline;
  const [low, high] = host.zRel;
  const corners = [poly, ...holes].flat();
  const triangles = triangulate(...([[...poly], holes.map((hole) => [...hole])] as const));
  const faces = Array.from({ length: triangles.length / 3 }, (_, i): SurfaceFace => ({
    poly: triangles.slice(3 * i, 3 * i + 3).map((corner) => corners[corner]),
    under: () => low,
    over: () => high,
  }));
  return {
    kind: host.kind === 'ceiling' ? 'ceiling' : 'floor',
    frame: host.storey,
    ...seenOn(faces),
    polys: [poly, ...holes],
    faces,
  };
}

/// Points on an edge belong to the faces on both sides of it.
function seenOn(faces: readonly SurfaceFace[]): { under: Seen; over: Seen } {
  const rings = faces.map(({ poly }) => anticlockwise(poly));
  const covers = (ring: Polygon, p: Point) =>
    ring.every((a, i) => {
      const edge = sub(ring[(i + 1) % ring.length], a);
      return cross(edge, sub(p, a)) >= -ON_EDGE * lengthOf(edge);
    });
  const seen = (side: 'under' | 'over'): Seen => (p) => {
    const heights = faces.filter((_, i) => covers(rings[i], p)).map((face) => face[side](p));
    return heights.length ? Math.max(...heights) : null;
  };
  return { under: seen('under'), over: seen('over') };
}

export interface WallSurface {
  z: Seen; // in the wall's own heights
  polys: Point[][]; // in the plan of the wall's storey
  faces: { poly: Point[]; z: Height }[];
}

/// A surface as a wall sees it: its underside for the wall's top, its upper side for the wall's base.
export function surfaceForWall(w: ModelWriter, wall: Pick<Wall, 'storey' | 'baseOffset'>, surface: Surface, which: 'top' | 'base'): WallSurface {
  const [own, theirs] = [w.storeyWorld(wall.storey), w.storeyWorld(surface.frame)];
  const [intoWall, intoSurface] = [invert(own), invert(theirs)];
  const side = which === 'top' ? 'under' : 'over';
  if (!intoWall || !intoSurface) return { z: () => null, polys: [], faces: [] };
  const [from, to] = [mul(intoWall, theirs), mul(intoSurface, own)];
  const seen = <Z extends number | null>(read: (p: Point) => Z) => (p: Point): number | Extract<Z, null> => {
    const [x, y] = apply(to, p[0], p[1], 0);
    const z = read([x, y]);
    return z === null ? (z as Extract<Z, null>) : apply(from, x, y, z)[2] - wall.baseOffset;
  };
  const carry = (poly: Polygon) => poly.map(([x, y]) => apply(from, x, y, 0).slice(0, 2) as Point);
  return {
    z: seen(surface[side]),
    polys: surface.polys.map(carry),
    faces: surface.faces.map((face) => ({ poly: carry(face.poly), z: seen(face[side]) })),
  };
}

export type AttachedTop = { kind: 'none' | 'lost' | 'other' | 'gone' } | { kind: 'roof'; under: Seen };

export const attachedTop = (w: ModelWriter, wall: Pick<Wall, 'storey' | 'baseOffset' | 'shape'>, cache: SurfaceCache = {}): AttachedTop =>
  wall.shape?.attachTop ? topState(w, wall.shape.attachTop, wall, cache) : { kind: 'none' };

/// The same for any element and storey, in heights above the storey's floor.
export const roofUnderOf = (w: ModelWriter, guid: string, storey: number, cache: SurfaceCache = {}): AttachedTop =>
  guid ? topState(w, guid, { storey, baseOffset: 0 }, cache) : { kind: 'none' };

function topState(w: ModelWriter, guid: string, wall: Pick<Wall, 'storey' | 'baseOffset'>, cache: SurfaceCache): AttachedTop {
  const surface = surfaceOf(w, guid, cache);
  if (surface?.kind === 'roof') return { kind: 'roof', under: surfaceForWall(w, wall, surface, 'top').z };
  if (readRoofs(w).some((roof) => roof.guid === guid)) return { kind: 'lost' };
  return { kind: surface || [...readLoopFloors(w), ...readCeilings(w)].some((each) => each.guid === guid) ? 'other' : 'gone' };
}

export interface AttachChoice {
  guid: string;
  kind: Surface['kind'];
  label: string;
  top: boolean;
  base: boolean;
}

export function attachChoices(w: ModelWriter): AttachChoice[] {
  const levels = readLevels(w);
  const named = (text: string, level: Level | undefined) => `${text} (${level?.name ?? ''})`;
  const byId = (storey: number | null) => levels.find(({ id }) => id === storey);
  return [
    ...readRoofs(w).map(({ guid, walls }): AttachChoice => {
      const label = named(t('model.roof'), levels.find((level) => level.guid === walls));
      return { guid, kind: 'roof', label, top: true, base: false };
    }),
    ...readLoopFloors(w).map(({ guid, kind, storey }): AttachChoice => {
      const label = named(t(kind === 'concrete' ? 'model.floor.concrete' : 'model.floor.wood'), byId(storey));
      return { guid, kind: 'floor', label, top: true, base: true };
    }),
    ...readCeilings(w).map(({ guid, storey }): AttachChoice => ({ guid, kind: 'ceiling', label: named(t('model.ceiling'), byId(storey)), top: true, base: true })),
  ];
}

export interface AttachTarget extends AttachChoice {
  id: number | null;
  storey: number;
  polys: Polygon[];
  z0: number; // above the storey's floor
  z1: number;
}

/// The choices that have a surface now, with how high it lies.
export function attachTargets(w: ModelWriter, cache: SurfaceCache = {}): AttachTarget[] {
  return attachChoices(w).flatMap((choice) => {
    const surface = surfaceOf(w, choice.guid, cache);
    if (!surface) return [];
    const heights = surface.polys.flatMap((poly) => {
      const middle = centroidOf(poly);
      // a little inside the corners, since faces meet on their edges and either may answer there
      const points = [middle, ...poly.map((p) => mix(p, middle, 0.001))];
      return points.flatMap((p) => [surface.under(p), surface.over(p)]).filter((z) => z !== null && Number.isFinite(z)) as number[];
    });
    if (!heights.length) return [];
    return [{ ...choice, id: w.byGuid(choice.guid), storey: surface.frame, polys: surface.polys, z0: Math.min(...heights), z1: Math.max(...heights) }];
  });
}
