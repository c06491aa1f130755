/// What stands in walls stays where it is in plan when its wall moves along its own line, and is written again
/// when its wall gets thicker.

import { cross, dot, sub, unit } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import type { ModelWriter } from '../../write/writer';
import { hasShape } from '../shape';
import type { Opening, Wall } from '../wall';
import { readWalls } from '../wall-model';
import { checkOpening, readWallOpenings, writeHole } from './holes';
import { clampDepth, readNiches, writeNiche } from './niches';
import { readOpenings } from './opening-records';
import { keepPlaceOnMove, writeOpening } from './opening-writer';

/// Lengths that differ by less come from rounding.
const STILL = 1e-3; // mm

/// How the place of what stands in a wall changes with it.
interface Shift {
  wall: Wall;
  shift: number; // along the wall, mm
  remake: boolean; // whether the cuts no longer fit the wall
}

/// `before` are the walls as they were. The openings may be read before the change too; else they are read now,
/// since their own placements hang on their wall's.
export function afterWallMove(
  w: ModelWriter,
  before: readonly Wall[],
  openings: readonly Opening[] | null,
  changed: Iterable<string>,
  rethick = false,
): void {
  const guids = new Set(changed);
  const old = before.filter(({ guid }) => guids.has(guid));
  const { voids } = w.hostIndex();
  if (!old.some(({ id }) => voids.has(id))) return;
  const storeys = [...new Set(old.map(({ storey }) => storey))];
  const now = new Map(storeys.flatMap((storey) => readWalls(w, storey)).map((wall) => [wall.guid, wall]));
  const shifts = new Map<number, Shift>();
  for (const wall of old) {
    const next = now.get(wall.guid);
    const shift = next && voids.has(wall.id) ? shiftOf(wall, next, rethick) : null;
    if (shift) shifts.set(wall.id, shift);
  }
  if (!shifts.size) return;
  const hosts = old.filter(({ id }) => shifts.has(id));

  for (const opening of openings ?? readOpenings(w, null, hosts)) {
    const found = shifts.get(opening.wall);
    if (!found) continue;
    const moved = { ...opening, offset: opening.offset - found.shift };
    fits(moved, found.wall);
    writeOpening(w, { id: opening.id, opening: opening.openingId }, moved, found.wall, found.remake && !opening.foreign ? 'whole' : 'place');
  }
  for (const hole of readWallOpenings(w, hosts)) {
    const { wall, shift, remake } = shifts.get(hole.wall)!;
    const moved = { ...hole, offset: hole.offset - shift };
    checkOpening(wall, moved);
    if (remake || Math.abs(shift) > STILL) writeHole(w, hole.id, wall, moved);
  }
  for (const niche of readNiches(w, null, hosts)) {
    const { wall, shift, remake } = shifts.get(niche.wall)!;
    const moved = { ...niche, offset: niche.offset - shift };
    fits(moved, wall);
    if (niche.foreign || (!remake && Math.abs(shift) <= STILL)) continue;
    try {
      writeNiche(w, niche.id, { ...moved, depth: clampDepth(wall.t, niche.depth).depth }, wall);
    } catch {
      writeNiche(w, niche.id, moved, wall); // too thin for it now: it keeps its depth
    }
  }
}

function shiftOf(before: Wall, wall: Wall, rethick: boolean): Shift | null {
  const [u, v] = [unit(sub(before.b, before.a)), unit(sub(wall.b, wall.a))];
  const sameLine = u !== null && v !== null && Math.abs(cross(u, v)) < 1e-6 && dot(u, v) > 0;
  const shift = sameLine ? keepPlaceOnMove(before, wall.a) : 0;
  const thicker = Math.abs(wall.t - before.t) > STILL || wall.ts !== before.ts || wall.te !== before.te;
  const bent = wall.bulge !== before.bulge || (!!wall.bulge && Math.abs(wall.len - before.len) > STILL);
  const remake = rethick || thicker || bent;
  return remake || Math.abs(shift) > STILL || Math.abs(wall.len - before.len) > STILL ? { wall, shift, remake } : null;
}

function fits({ offset, width, height, sill }: Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>, wall: Wall): void {
  if (offset < -0.5 || offset + width > wall.len + 0.5) refuse('model.err.nofit');
  if (!hasShape(wall.shape) && sill - wall.baseOffset + height > wall.height + 1) refuse('model.err.tootall');
}
