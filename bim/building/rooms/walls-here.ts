/*
 * Gives room derivation its walls through a replaceable source, picks walls of other storeys that
 * a cut plane passes through, and turns walls into the outlines of buildings.
 */
import type { Point } from '../../../base/plane';
import { planLoops, type PlanLoop } from '../../../base/loops';
import type { Wall } from '../../walls/wall';
import { outlinesOf } from '../../walls/outlines';
import type { ModelWriter } from '../../write/writer';
import type { Level } from '../levels';

/// Stands in until the walls' own readers are there.
export const wallSource: { read: (w: ModelWriter, storey?: number) => Wall[] } = { read: () => [] };
export const readWalls = (w: ModelWriter, storey?: number) => wallSource.read(w, storey);

export function wallsThrough(walls: readonly Wall[], levels: readonly Level[], storey: number, cut: number): Wall[] {
  const level = levels.find(({ id }) => id === storey);
  if (!level) return [];
  const z = level.elevation + cut;
  return walls.filter((wall) => {
    const own = levels.find(({ id }) => id === wall.storey);
    if (!own || wall.storey === storey) return false;
    const base = own.elevation + wall.baseOffset;
    // The plane must pass more than 1 mm inside the wall. A wall from 0 to 3000 is met at 1200,
    // but not at 2999 or 3000, where it merely ends.
    return base + 1 < z && z < base + wall.height - 1;
  });
}

export function buildingOutlines(walls: readonly Wall[]): PlanLoop[] {
  return planLoops([...outlinesOf(walls).values()] as Point[][]).outlines.filter(({ area }) => area > 1);
}
