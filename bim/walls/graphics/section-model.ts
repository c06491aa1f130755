/// The walls of a model with all that is cut into them, in the frame of one storey, as its sections read them.

import type { Point } from '../../../base/plane';
import { invert, mul, type Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import { readWallOpenings } from '../openings/holes';
import { readNiches } from '../openings/niches';
import { readOpenings } from '../openings/opening-records';
import type { Niche, Opening, Wall, WallOpening } from '../wall';
import { readWalls } from '../wall-model';

export interface SectionWall extends Wall {
  key: number;
  z: number; // of its base, in the section storey's frame
  frameUnsupported: boolean; // its storey leans, so that it can't be drawn as a plan
}

export interface SectionModel {
  walls: SectionWall[];
  openings: (Opening | WallOpening)[];
  niches: Niche[];
}

export function sectionModel(w: ModelWriter, storey: number, keyBase = 0): SectionModel {
  const into = invert(w.storeyWorld(storey));
  const frames = new Map<number, Matrix>();
  const frameOf = (from: number): Matrix => {
    let frame = frames.get(from);
    if (!frame) frames.set(from, (frame = into ? mul(into, w.storeyWorld(from)) : w.storeyWorld(from)));
    return frame;
  };
  const walls = readWalls(w);
  const raised = <T extends { storey: number; sill: number }>(each: T): T => ({ ...each, sill: each.sill + frameOf(each.storey)[14] });
  return {
    walls: walls.map((wall) => {
      const m = frameOf(wall.storey);
      const place = ([x, y]: Point): Point => [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]];
      const lean = [m[2], m[6], m[8], m[9], m[10] - 1].reduce((sum, value) => sum + Math.abs(value), 0);
      return { ...wall, key: keyBase + wall.id, a: place(wall.a), b: place(wall.b), z: m[14] + wall.baseOffset, frameUnsupported: lean > 1e-8 };
    }),
    openings: [...readOpenings(w, null, walls), ...readWallOpenings(w, walls)].map(raised),
    niches: readNiches(w, null, walls).map(raised),
  };
}
