/// What the tops and bases of walls can be attached to: the undersides of roofs, floors and ceilings, and the
/// upper sides of floors and ceilings. Heights are read in the frame of the wall that asks.

import { anticlockwise, centroidOf, cross, lengthOf, mix, sub, type Point, type Polygon } from '../../../base/plane';
import { readLevels, type Level } from '../../model/levels';
import { loopReader, type StoreyLoops } from '../loops/storey-loops';
import { apply, invert, mul, pointThrough } from '../../ifc/geometry/math';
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
}

export interface AttachChoice {
  guid: string;
  kind: Surface['kind'];
  label: string;
  top: boolean;
  base: boolean;
}

/// Roofs, floors and ceilings say here where theirs are, and which a person can choose.
export interface SurfaceSource {
  find(w: ModelWriter, guid: string, cache: SurfaceCache): Surface | null;
  choices(w: ModelWriter, levels: readonly Level[]): AttachChoice[];
}

export const surfaceSources: SurfaceSource[] = [];

export const levelsFor = (w: ModelWriter, cache: SurfaceCache): Level[] => (cache.levels ??= readLevels(w));
export const loopsFor = (w: ModelWriter, cache: SurfaceCache): ((storey: number) => StoreyLoops) => (cache.loopsOf ??= loopReader(w, levelsFor(w, cache)));

export function surfaceOf(w: ModelWriter, guid: string, cache: SurfaceCache = {}): Surface | null {
  const known = (cache.surfaces ??= new Map());
  let surface = known.get(guid);
  if (surface === undefined) known.set(guid, (surface = guid ? findSurface(w, guid, cache) : null));
  return surface;
}

const findSurface = (w: ModelWriter, guid: string, cache: SurfaceCache): Surface | null => {
  for (const { find } of surfaceSources) {
    const found = find(w, guid, cache);
    if (found) return found;
  }
  return null;
};

/// Points on an edge belong to the faces on both sides of it.
export function seenOn(faces: readonly SurfaceFace[]): { under: Seen; over: Seen } {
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
  const carry = (poly: Polygon) => poly.map(pointThrough(from));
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
  const known = attachChoices(w).find((choice) => choice.guid === guid);
  return { kind: known?.kind === 'roof' ? 'lost' : known || surface ? 'other' : 'gone' };
}

export function attachChoices(w: ModelWriter): AttachChoice[] {
  const levels = readLevels(w);
  return surfaceSources.flatMap(({ choices }) => choices(w, levels));
}

/// "Roof (Ground floor)"
export const onLevel = (text: string, level: Level | undefined): string => `${text} (${level?.name ?? ''})`;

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
