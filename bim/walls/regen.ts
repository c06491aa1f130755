/// Bringing the walls of a storey up to date: the records of their joins, then the bodies whose corners changed.

import { readLevels } from '../model/levels';
import type { ModelWriter } from '../write/writer';
import { regenCurtainRoofs } from './curtain/curtain-model';
import { footprints } from './footprint';
import { syncJoins } from './joins';
import { bodyOutlines } from './outlines';
import { hasShape } from './shape';
import { writeShapedBody } from './shapes/shaped-body';
import type { SurfaceCache } from './shapes/surfaces';
import { restateWall } from './stated';
import { bodyFits, writeBody } from './wall-body';
import { readWalls } from './wall-model';

export function regenWalls(w: ModelWriter, storey: number, cache: SurfaceCache = {}): { walls: number } {
  syncJoins(w, readWalls(w, storey));
  const walls = readWalls(w, storey);
  const outlines = bodyOutlines(walls, footprints(w, walls));
  let count = 0;
  for (const wall of walls) {
    const outline = outlines.get(wall.guid);
    if (!outline || wall.foreign) continue;
    if (hasShape(wall.shape)) {
      if (!writeShapedBody(w, wall, outline, cache)) continue;
    } else if (bodyFits(w, wall, outline)) continue;
    else writeBody(w, wall, outline);
    restateWall(w, wall, outline, cache);
    count++;
  }
  return { walls: count };
}

/// What else hangs on roofs, floors and ceilings; each gives how many it made again.
export const hanging: ((w: ModelWriter) => number)[] = [regenCurtainRoofs];

/// Makes the walls, and all that hangs, again that follow a roof, floor or ceiling, after one of these changed.
export function regenAttached(w: ModelWriter): number {
  // storey by storey, since most storeys are as they were
  const attached = readLevels(w).flatMap(({ id }) => readWalls(w, id).filter(({ shape }) => shape?.attachTop || shape?.attachBase));
  const cache: SurfaceCache = {};
  return [...new Set(attached.map(({ storey }) => storey))].reduce((sum, storey) => sum + regenWalls(w, storey, cache).walls, hanging.reduce((sum, follow) => sum + follow(w), 0));
}

/// The storeys whose stored bodies do not fit their walls any more, from the lowest up.
export const staleWallStoreys = (w: ModelWriter): number[] => readLevels(w).flatMap(({ id }) => (isStale(w, id) ? [id] : []));

export function isStale(w: ModelWriter, storey: number): boolean {
  const walls = readWalls(w, storey);
  const outlines = bodyOutlines(walls, footprints(w, walls));
  return walls.some((wall) => {
    const outline = outlines.get(wall.guid);
    return outline && !wall.foreign && !hasShape(wall.shape) && w.bodyItemsOf(wall.id).length > 0 && !bodyFits(w, wall, outline);
  });
}
