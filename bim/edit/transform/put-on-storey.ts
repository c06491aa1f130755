/// Putting taken elements onto a storey inside a run: doors and windows go into the walls that stand there, what is
/// laid by rooms finds its room again, and tops bound to a level are bound to the one above.

import { angleOf, sub } from '../../../base/plane';
import { refuse, Refusal } from '../../../base/refusal';
import { planMap } from '../../model/storey-frames';
import { settleFor } from '../../walls/settle';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { shiftLevels } from '../levels/shifted-levels';
import { putRooms } from './copied-rooms';
import { putCopy, type Taken, type TakenFrom } from './copies';
import { placeIn, setInWall, turnedBy, wallAt } from './hosted';
import { shift, type Motion } from '../../model/moving/motions';
import { transformIn } from './transform-ops';

export interface PutOnStorey {
  to: number;
  storeyOf?: (storey: number) => number; // for elements of several storeys; all go to one without it
  motion?: Motion; // from where they stood, in the plan of the storey; without one they go where they were
  keepNumbers?: boolean;
  /// Called for an opening that finds no place, which is then left out; without it, nothing is put.
  leaveOut?: (from: TakenFrom, why: Refusal) => void;
}

export function putOnStorey(w: ModelWriter, taken: Taken, { to, storeyOf = () => to, motion, keepNumbers = false, leaveOut }: PutOnStorey): Map<number, number> {
  const main = taken.groups[0]?.storey ?? refuse('clip.err.gone');
  const made = putCopy(w, taken, { storeyOf, keepNumbers });
  for (const { storey: from, snapshot } of taken.groups) shiftLevels(w, snapshot.ids.flatMap((id) => made.get(id) ?? []), from, storeyOf(from));
  const way = motion ?? inPlace(w, main, to);

  const hosted = new Map([...taken.hosts].flatMap(([opening, from]) => (from.stand && made.has(opening) ? [[made.get(opening)!, from] as const] : [])));
  const fillOf = (opening: number): number | undefined => w.hostIndex().fills.get(opening)?.[0];
  const inWalls = new Set([...hosted.keys()].flatMap((opening) => [opening, fillOf(opening) ?? opening]));
  const free = taken.ids.flatMap((id) => made.get(id) ?? []).filter((id) => !inWalls.has(id));
  if (free.length) transformIn(w, [{ ids: free, motion: way }], { plan: to, fresh: true });

  for (const [opening, from] of hosted) {
    const fill = fillOf(opening);
    try {
      putInWall(w, from, { opening, fill }, to, way);
    } catch (error) {
      if (!(error instanceof Refusal) || !leaveOut) throw error;
      w.dropProduct(fill === undefined ? [opening] : [fill, opening]);
      for (const [id, copy] of made) if (copy === opening || copy === fill) made.delete(id);
      leaveOut(from, error);
    }
  }
  if (hosted.size) settleFor(w, [to]);
  for (const [id, copy] of putRooms(w, taken.rooms, ({ storey, seed }) => ({ storey: storeyOf(storey), at: way.pt(seed) }))) made.set(id, copy);
  return made;
}

/// From a place in one storey's plan to the same place in another one's.
export function inPlace(w: ModelWriter, from: number, to: number): Motion {
  const map = planMap(w, from, to);
  const turn = (angleOf(sub(map([1e6, 0]), map([0, 0]))) * 180) / Math.PI;
  return { ...shift(0, 0), pt: map, ang: (angle) => angle + turn };
}

/// It keeps its height above the floor.
function putInWall(w: ModelWriter, { hosted, stand }: TakenFrom, copy: { opening: number; fill?: number }, storey: number, { pt, ang, flip }: Motion): void {
  const there = { at: pt(stand!.at), u: turnedBy(stand!.u, ang) };
  const wall = wallAt(readWalls(w, storey), there.at) ?? refuse('clip.err.nowall');
  setInWall(w, hosted!, placeIn(wall, there, hosted!.record.width, flip), copy);
}
