/// Pasting taken elements, onto the storey that they came from or another one, as one undo step.

import { angleOf, direction, sub, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { storeyId } from '../../building/elements';
import { readLevels } from '../../building/levels';
import { planMap } from '../../building/storey-frames';
import { readOpenings } from '../../walls/openings/opening-records';
import { rehost, writeOpening } from '../../walls/openings/opening-writer';
import { settleFor } from '../../walls/settle';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { readWalls } from '../../walls/wall-model';
import type { LibraryItem } from '../../write/library-item';
import { op } from '../../write/operation';
import type { Placement } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { sameStepUp, shiftLevels } from '../levels/shifted-levels';
import { numbersFree, putCopy, type Taken } from '../transform/copies';
import { shift, type Motion } from '../transform/motions';
import { transformIn } from '../transform/transform-ops';
import type { PlacementClip } from './clips';

export interface PasteSpec {
  storey: string; // GlobalId
  motion?: Motion; // from where they stood, in the plan of the storey; without one they go where they were
  keepNumbers?: boolean; // as far as nobody has them
}

/// From a place in one storey's plan to the same place in another one's.
function inPlace(w: ModelWriter, from: number, to: number): Motion {
  const map = planMap(w, from, to);
  const turn = (angleOf(sub(map([1e6, 0]), map([0, 0]))) * 180) / Math.PI;
  return { ...shift(0, 0), pt: map, ang: (angle) => angle + turn };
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

    const way = motion ?? inPlace(w, main, to);
    const inWalls = new Set<number>();
    for (const opening of taken.hosts.keys()) {
      const copy = made.get(opening);
      if (copy === undefined) continue;
      for (const id of [copy, ...(w.hostIndex().fills.get(copy) ?? [])]) inWalls.add(id);
      putInWall(w, copy, to, way);
    }
    const ids = taken.ids.flatMap((id) => made.get(id) ?? []);
    const free = ids.filter((id) => !inWalls.has(id));
    if (free.length) transformIn(w, [{ ids: free, motion: way }], { plan: to, fresh: true });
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

export interface PasteAt {
  storey: number;
  x: number; // model mm, in the model's own axes
  y: number;
  rot: number; // degrees
}

/// One more of a placed library item, like the one that was copied.
export const pasteLike = (source: Placement, at: PasteAt, { quantity, notes }: Pick<PlacementClip, 'quantity' | 'notes'>) =>
  op((w) => {
    const itemNumber = w.nextItemNumber();
    const { id } = w.placeLike(source.id, { ...at, z: source.z, itemNumber, quantity, notes });
    return { id, ids: [id], itemNumber };
  });

const STAND_IN = 900; // mm, the height of an item that says nothing of it

/// A placed library item whose source is gone, from the item itself.
export const pasteItem = (item: LibraryItem, at: PasteAt, { quantity, notes, meta, box }: Pick<PlacementClip, 'quantity' | 'notes' | 'meta' | 'box'>) =>
  op((w) => {
    const itemNumber = w.nextItemNumber();
    const height = item.body ? 0 : Math.round(box ? box.z1 - box.z0 : STAND_IN);
    const { id } = w.place(item, {
      ...at, itemNumber, quantity, notes,
      library: meta?.library, sha256: meta?.sha256 ?? '', sourceFile: meta?.sourceFile ?? '', variant: meta?.variant ?? null,
      standInHeight: item.body ? 0 : Math.max(1, height),
    });
    return { id, ids: [id], itemNumber };
  });
