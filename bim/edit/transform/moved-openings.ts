/// Doors, windows, openings and niches that move while their wall stands: they slide along it, or go over to another
/// wall when they come to lie in its body.

import { along, direction, dot, left, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { readWallOpenings, checkOpening, writeHole } from '../../walls/openings/holes';
import { readNiches, writeNiche } from '../../walls/openings/niches';
import { readOpenings } from '../../walls/openings/opening-records';
import { rehost, updateOpening } from '../../walls/openings/opening-writer';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { otherEnd, otherSide, type MotionOn } from './moved-walls';
import type { Motion } from './motions';

interface Place {
  wall: Wall;
  offset: number;
  turned: boolean; // it runs the other way along the wall now
  across: boolean; // what was on its left is on the right of the wall now
}

/// Moves those of the given elements that stand in walls, and gives them with their opening elements.
export function moveOpenings(w: ModelWriter, ids: ReadonlySet<number>, on: MotionOn): number[] {
  const { filledBy, voidHost } = w.hostIndex();
  const hosts = new Set([...ids].flatMap((id) => voidHost.get(filledBy.get(id) ?? id) ?? []));
  if (!hosts.size) return [];
  const walls = readWalls(w);
  const own = walls.filter(({ id }) => hosts.has(id));
  const taken: number[] = [];
  const to = (each: { wall: number; offset: number; width: number }): Place => {
    const wall = own.find(({ id }) => id === each.wall)!;
    return placeIn(walls.filter(({ storey }) => storey === wall.storey), wall, each.offset + each.width / 2, each.width, on(wall.storey));
  };
  for (const opening of readOpenings(w, null, own)) {
    if (!ids.has(opening.id) && !ids.has(opening.openingId)) continue;
    const { wall, offset, turned, across } = to(opening);
    updateOpening(w, opening.guid, {
      offset,
      ...(wall.guid !== opening.wallGuid && { wall: wall.guid }),
      ...(turned && { hand: otherEnd(opening.hand) }),
      ...(across && { face: otherSide(opening.face) }),
    });
    taken.push(opening.id, opening.openingId);
  }
  for (const hole of readWallOpenings(w, own)) {
    if (!ids.has(hole.id)) continue;
    const { wall, offset } = to(hole);
    const next = { ...hole, offset };
    checkOpening(wall, next);
    if (wall.id !== hole.wall) rehost(w, hole.id, wall);
    writeHole(w, hole.id, wall, next);
    taken.push(hole.id);
  }
  for (const niche of readNiches(w, null, own)) {
    if (!ids.has(niche.id)) continue;
    const { wall, offset, across } = to(niche);
    if (wall.id !== niche.wall) rehost(w, niche.id, wall);
    writeNiche(w, niche.id, { ...niche, offset, face: across ? otherSide(niche.face) : niche.face }, wall);
    taken.push(niche.id);
  }
  return taken;
}

function placeIn(walls: readonly Wall[], wall: Wall, s: number, width: number, { pt, ang, flip }: Motion): Place {
  const g = wallGeom(wall);
  const at = pt(g.at(s));
  const host = walls.find((other) => lies(other, at)) ?? wall;
  const there = wallGeom(host).param(at);
  const middle = Math.min(Math.max(there.s, width / 2), host.len - width / 2);
  if (!(host.len >= width)) refuse('model.err.nofit');
  const u = turnOf(g.tan(s), ang);
  const n = flip ? along([0, 0], left(u), -1) : left(u);
  const v = wallGeom(host).tan(there.s);
  return { wall: host, offset: middle - width / 2, turned: dot(u, v) < -1e-6, across: dot(n, left(v)) < -1e-6 };
}

function lies(wall: Wall, p: Point): boolean {
  const { s, off } = wallGeom(wall).param(p);
  return s >= 0 && s <= wall.len && Math.abs(off) <= wall.t / 2 + 1;
}

const turnOf = ([x, y]: Point, ang: (degrees: number) => number): Point => direction((ang((Math.atan2(y, x) * 180) / Math.PI) * Math.PI) / 180);
