/// What stands in walls stays where it is in plan when its wall moves along its own line, and is written again
/// when its wall gets thicker.

import { cross, dot, sub, unit } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import { seatIn, seatOf } from './seats';
import type { Opening, Wall } from '../wall';
import { readWalls } from '../wall-model';
import { cutThrough } from './cuts';
import { checkFit } from './fit';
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

  // what stands on a wall's placement moved with it, so that its place is still told by the wall as it was
  const riding = hosts.map((wall) => ({ ...wall, lp: now.get(wall.guid)!.lp, foreign: now.get(wall.guid)!.foreign }));
  for (const opening of openings ?? readOpenings(w, null, riding)) {
    const found = shifts.get(opening.wall);
    if (!found) continue;
    if (opening.foreign) {
      keepSeat(w, opening, hosts.find(({ id }) => id === opening.wall)!, found);
      continue;
    }
    const moved = { ...opening, offset: opening.offset - found.shift };
    checkFit(moved, found.wall);
    writeOpening(w, { id: opening.id, opening: opening.openingId }, moved, found.wall, found.remake ? 'whole' : 'place');
  }
  for (const hole of readWallOpenings(w, riding)) {
    const { wall, shift, remake } = shifts.get(hole.wall)!;
    const moved = { ...hole, offset: hole.offset - shift };
    checkOpening(wall, moved);
    if (remake || Math.abs(shift) > STILL) writeHole(w, hole.id, wall, moved);
  }
  for (const niche of readNiches(w, null, riding)) {
    const { wall, shift, remake } = shifts.get(niche.wall)!;
    const moved = { ...niche, offset: niche.offset - shift };
    checkFit(moved, wall);
    if (!remake && Math.abs(shift) <= STILL) continue;
    try {
      writeNiche(w, niche.id, { ...moved, depth: clampDepth(wall.t, niche.depth).depth }, wall);
    } catch {
      writeNiche(w, niche.id, moved, wall); // too thin for it now: it keeps its depth
    }
  }
}

/// A door or window of another program keeps its body, whose origin may lie anywhere: it sits in its wall as before.
function keepSeat(w: ModelWriter, opening: Opening, before: Wall, { wall, shift, remake }: Shift): void {
  const rides = standsOn(w, opening.openingId, wall.lp);
  // one that is placed against the storey stayed behind, and is told by where the wall was
  const record = rides ? opening : (readOpenings(w, null, [{ ...before, foreign: true }]).find(({ id }) => id === opening.id) ?? opening);
  const lifted = rides ? wall.baseOffset - before.baseOffset : 0;
  const moved = { ...record, offset: record.offset - shift };
  checkFit(moved, wall);
  const seat = seatOf(w, record.openingId, rides ? wall : before, { ...record, sill: record.sill + lifted });
  seatIn(w, record.openingId, seat, wall, moved, { turned: false, across: false });
  if (remake) cutThrough(w, record.openingId, wall, moved);
}

function standsOn(w: ModelWriter, element: number, placement: number): boolean {
  let lp = w.read.r(element, 'ObjectPlacement');
  for (let depth = 0; lp !== undefined && depth < 50; depth++) {
    if (lp === placement) return true;
    lp = w.read.r(lp, 'PlacementRelTo');
  }
  return false;
}

function shiftOf(before: Wall, wall: Wall, rethick: boolean): Shift | null {
  const [u, v] = [unit(sub(before.b, before.a)), unit(sub(wall.b, wall.a))];
  const sameLine = u !== null && v !== null && Math.abs(cross(u, v)) < 1e-6 && dot(u, v) > 0;
  const shift = sameLine ? keepPlaceOnMove(before, wall.a) : 0;
  const thicker = Math.abs(wall.t - before.t) > STILL || wall.ts !== before.ts || wall.te !== before.te;
  const bent = wall.bulge !== before.bulge || (!!wall.bulge && Math.abs(wall.len - before.len) > STILL);
  const remake = rethick || thicker || bent;
  const lower = wall.height < before.height - STILL || wall.baseOffset > before.baseOffset + STILL || wall.shape?.profile !== before.shape?.profile;
  return remake || lower || Math.abs(shift) > STILL || Math.abs(wall.len - before.len) > STILL ? { wall, shift, remake } : null;
}
