/// How high a wall is at each place: its own height, its profile lines, and what its top and base are attached to.

import type { Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import { cutOutline, hasShape, lineBreaks, profileAt } from '../shape';
import type { Wall, WallShape } from '../wall';
import { surfaceForWall, surfaceOf, type SurfaceCache, type WallSurface } from './surfaces';

export interface WallHeights {
  sh: WallShape;
  topAt: (p: Point, s: number) => number;
  baseAt: (p: Point, s: number) => number;
  breaks: number[]; // stations where the top or the base may change slope
}

const PLAIN: WallShape = { profile: null, slant: null, attachTop: '', attachBase: '' };

/// The surfaces that a wall is attached to and that are there.
export function attachedSurfaces(w: ModelWriter, wall: Wall, cache: SurfaceCache): { top: WallSurface | null; base: WallSurface | null } {
  const find = (guid: string | undefined, which: 'top' | 'base') => {
    const surface = guid ? surfaceOf(w, guid, cache) : null;
    return surface && surfaceForWall(w, wall, surface, which);
  };
  return { top: find(wall.shape?.attachTop, 'top'), base: find(wall.shape?.attachBase, 'base') };
}

export function heightsFor(w: ModelWriter, wall: Wall, cache: SurfaceCache = {}): WallHeights {
  const sh = hasShape(wall.shape) ? wall.shape : PLAIN;
  const { top, bottom } = { top: null, bottom: null, ...sh.profile };
  const attached = attachedSurfaces(w, wall, cache);
  const surfaces = [attached.top, attached.base].filter((surface) => surface !== null);
  return {
    sh,
    breaks: [...(top ?? []), ...(bottom ?? [])].map(([s]) => s).concat(surfaces.flatMap(({ polys }) => lineBreaks(wall, polys))),
    topAt: (p, s) => {
      const [own, seen] = [profileAt(top, s), attached.top?.z(p) ?? null];
      if (seen === null) return own ?? wall.height;
      return own === null ? seen : Math.min(own, seen);
    },
    baseAt: (p, s) => {
      const [own, seen] = [profileAt(bottom, s), attached.base?.z(p) ?? null];
      if (seen === null) return own ?? 0;
      return own === null ? seen : Math.max(own, seen);
    },
  };
}

/// A wall's outline where the plan cuts it, at a height above the storey.
export function planOutline(w: ModelWriter, wall: Wall, outline: readonly Point[], cutHeight: number, cache: SurfaceCache = {}): Point[] {
  const slant = wall.shape?.slant;
  if (!slant) return [...outline];
  const { topAt, baseAt } = heightsFor(w, wall, cache);
  return cutOutline(wall, outline, { slant, cut: cutHeight - wall.baseOffset, topAt, baseAt });
}
