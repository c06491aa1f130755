/// Doors, windows, openings and niches that move while their wall stands: they slide along it, or go over to another
/// wall when they come to lie in its body.

import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { hostedIn, placeIn, setInWall, standOf, turnedBy, wallAt } from './hosted';
import type { MotionOn } from './moved-walls';

/// Moves those of the given elements that stand in walls, and gives them with their opening elements.
export function moveOpenings(w: ModelWriter, ids: ReadonlySet<number>, on: MotionOn): number[] {
  const { filledBy, voidHost } = w.hostIndex();
  const hosts = new Set([...ids].flatMap((id) => voidHost.get(filledBy.get(id) ?? id) ?? []));
  if (!hosts.size) return [];
  const walls = readWalls(w);
  const own = walls.filter(({ id }) => hosts.has(id));
  const taken: number[] = [];
  for (const [opening, hosted] of hostedIn(w, own)) {
    const { kind, record } = hosted;
    if (!ids.has(record.id) && !ids.has(opening)) continue;
    const wall = own.find(({ id }) => id === record.wall)!;
    const { pt, ang, flip } = on(wall.storey);
    const stand = standOf(wall, record);
    const next = { at: pt(stand.at), u: turnedBy(stand.u, ang) };
    const host = wallAt(walls.filter(({ storey }) => storey === wall.storey), next.at) ?? wall;
    setInWall(w, hosted, placeIn(host, next, record.width, flip));
    taken.push(opening, ...(kind === 'fill' ? [record.id] : []));
  }
  return taken;
}
