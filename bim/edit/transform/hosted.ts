/// What stands in walls, and putting it into another wall or elsewhere in its own.

import { along, direction, dot, left, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import type { Matrix } from '../../ifc/geometry/math';
import { checkOpening, readExtras, readWallOpenings, writeHole } from '../../walls/openings/holes';
import { readNiches, writeNiche } from '../../walls/openings/niches';
import { readOpenings } from '../../walls/openings/opening-records';
import { moveContainment, rehost, updateOpening, writeOpening } from '../../walls/openings/opening-writer';
import { hasShape } from '../../walls/shape';
import type { Niche, Opening, Wall, WallOpening } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import type { ModelWriter } from '../../write/writer';
import { otherEnd, otherSide } from './moved-walls';
import { seatIn, seatOf } from '../../walls/openings/seats';

export type Hosted = { kind: 'fill'; record: Opening; seat?: Matrix } | { kind: 'hole'; record: WallOpening } | { kind: 'niche'; record: Niche };

/// Where something stands in its wall, as the plan sees it.
export interface Stand {
  at: Point; // its middle, on the wall's axis
  u: Point; // the way that the wall runs there
}

export interface InWall {
  wall: Wall;
  offset: number;
  turned: boolean; // it runs the other way along the wall than before
  across: boolean; // what was on its left is on the right of the wall now
}

/// All that stands in some walls, by opening element.
export function hostedIn(w: ModelWriter, walls: readonly Wall[]): Map<number, Hosted> {
  const found = new Map<number, Hosted>();
  const byId = new Map(walls.map((wall) => [wall.id, wall]));
  for (const record of readOpenings(w, null, walls)) {
    const seat = record.foreign && seatOf(w, record.openingId, byId.get(record.wall)!, record);
    found.set(record.openingId, { kind: 'fill', record, ...(seat && { seat }) });
  }
  for (const record of readWallOpenings(w, walls)) found.set(record.id, { kind: 'hole', record });
  for (const record of readNiches(w, null, walls)) found.set(record.id, { kind: 'niche', record });
  return found;
}

export function standOf(wall: Wall, { offset, width }: { offset: number; width: number }): Stand {
  const g = wallGeom(wall);
  const s = offset + width / 2;
  return { at: g.at(s), u: g.tan(s) };
}

/// Its place in a wall that a plan point lies in, as near to the point as the ends allow. `mirrored` is for what a
/// mirror has turned over.
export function placeIn(wall: Wall, { at, u }: Stand, width: number, mirrored = false): InWall {
  const there = wallGeom(wall).param(at);
  if (!(wall.len >= width)) refuse('model.err.nofit');
  const middle = Math.min(Math.max(there.s, width / 2), wall.len - width / 2);
  const v = wallGeom(wall).tan(there.s);
  const n = mirrored ? along([0, 0], left(u), -1) : left(u);
  return { wall, offset: middle - width / 2, turned: dot(u, v) < -1e-6, across: dot(n, left(v)) < -1e-6 };
}

/// The wall whose body a plan point lies in.
export const wallAt = (walls: readonly Wall[], p: Point, reach = 1): Wall | undefined =>
  walls.find((wall) => {
    const { s, off } = wallGeom(wall).param(p);
    return s >= -reach && s <= wall.len + reach && Math.abs(off) <= wall.t / 2 + reach;
  });

export const turnedBy = ([x, y]: Point, ang: (degrees: number) => number): Point => direction((ang((Math.atan2(y, x) * 180) / Math.PI) * Math.PI) / 180);

/// Puts what stands in a wall to its new place. The record is what it was before; `copy` names the lines of a copy
/// that takes its place.
export function setInWall(w: ModelWriter, hosted: Hosted, { wall, offset, turned, across }: InWall, copy?: { opening: number; fill?: number }): void {
  const { kind, record } = hosted;
  const opening = copy?.opening ?? (kind === 'fill' ? record.openingId : record.id);
  if (copy || wall.id !== record.wall) rehost(w, opening, wall);
  if (kind === 'hole') {
    const next = { ...record, offset, lintel: copy ? readExtras(w, opening).lintel : record.lintel };
    checkOpening(wall, next);
    writeHole(w, opening, wall, next);
  } else if (kind === 'niche') {
    writeNiche(w, opening, { ...record, offset, face: across ? otherSide(record.face) : record.face }, wall);
  } else {
    const id = copy?.fill ?? record.id;
    if (w.storeyOf(id) !== wall.storey) moveContainment(w, id, wall.storey);
    if (hosted.seat) {
      if (!hasShape(wall.shape) && record.sill - wall.baseOffset + record.height > wall.height + 0.5) refuse('model.err.tootall');
      seatIn(w, opening, hosted.seat, wall, { ...record, offset }, { turned, across });
      return;
    }
    writeOpening(w, { id, opening }, { ...record, offset, wall: wall.id, wallGuid: wall.guid }, wall, 'place');
    // the change also looks whether it fits
    updateOpening(w, w.guidOf(id) ?? '', { ...(turned && { hand: otherEnd(record.hand) }), ...(across && { face: otherSide(record.face) }) });
  }
}
