/// Pasting taken elements, onto the storey that they came from or another one, as one undo step.

import { direction, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { storeyId } from '../../building/elements';
import { readLevels } from '../../building/levels';
import { readOpenings } from '../../walls/openings/opening-records';
import { rehost, writeOpening } from '../../walls/openings/opening-writer';
import { settleFor } from '../../walls/settle';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { sameStepUp, shiftLevels } from '../levels/shifted-levels';
import { numbersFree, putCopy, type Taken } from '../transform/copies';
import type { Motion } from '../transform/motions';
import { transformIn } from '../transform/transform-ops';

export interface PasteSpec {
  storey: string; // GlobalId
  motion: Motion; // from where they stood, in the plan of the storey
  keepNumbers?: boolean; // as far as nobody has them
}

export const pasteTaken = (taken: Taken, { storey, motion, keepNumbers = false }: PasteSpec) =>
  op((w) => {
    const to = storeyId(w, storey);
    const levels = readLevels(w);
    const main = taken.groups[0]?.storey ?? refuse('clip.err.gone');
    // elements of several storeys keep their distance
    const storeyOf = (from: number) => sameStepUp(levels, from, main, to)?.id ?? to;
    const made = putCopy(w, taken, { storeyOf, keepNumbers: keepNumbers && numbersFree(w, taken) });
    for (const { storey: from, snapshot } of taken.groups) shiftLevels(w, snapshot.ids.flatMap((id) => made.get(id) ?? []), from, storeyOf(from));

    const inWalls = new Set<number>();
    for (const opening of taken.hosts.keys()) {
      const copy = made.get(opening);
      if (copy === undefined) continue;
      for (const id of [copy, ...(w.hostIndex().fills.get(copy) ?? [])]) inWalls.add(id);
      putInWall(w, copy, to, motion);
    }
    const ids = taken.ids.flatMap((id) => made.get(id) ?? []);
    const free = ids.filter((id) => !inWalls.has(id));
    if (free.length) transformIn(w, [{ ids: free, motion }], { plan: to, fresh: true });
    if (inWalls.size) settleFor(w, [to]);
    return { id: ids[0] ?? null, ids };
  });

/// Puts an opening, with the door or window in it, into the wall that stands where it is pasted.
function putInWall(w: ModelWriter, opening: number, storey: number, { pt }: Motion): void {
  const [own, ground] = [w.read.r(opening, 'ObjectPlacement'), w.read.r(storey, 'ObjectPlacement')];
  if (own === undefined || ground === undefined) return;
  const m = w.relMatrix(ground, own);
  const [fill] = w.hostIndex().fills.get(opening) ?? [];
  const half = (w.read.n(fill, 'OverallWidth', 0) * w.unitMm) / 2;
  const [ux, uy] = direction(Math.atan2(m[1], m[0]));
  const at = pt([m[12] + ux * half, m[13] + uy * half]);
  const wall = wallAt(readWalls(w, storey), at) ?? refuse('clip.err.nowall');
  rehost(w, opening, wall);
  const record = readOpenings(w, null, [wall]).find(({ openingId }) => openingId === opening);
  if (!record) return;
  const { s } = wallGeom(wall).param(at);
  const offset = Math.min(Math.max(s - record.width / 2, 0), wall.len - record.width);
  if (offset < 0) refuse('model.err.nofit');
  // it keeps its height above the floor
  writeOpening(w, { id: record.id, opening }, { ...record, wall: wall.id, wallGuid: wall.guid, offset }, wall, record.foreign ? 'place' : 'whole');
}

/// The wall whose body a plan point lies in.
export const wallAt = (walls: readonly Wall[], p: Point, reach = 1): Wall | undefined =>
  walls.find((wall) => {
    const { s, off } = wallGeom(wall).param(p);
    return s >= -reach && s <= wall.len + reach && Math.abs(off) <= wall.t / 2 + reach;
  });
