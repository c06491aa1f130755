/// Layers at a tee: those of the wall that ends there run on through weaker layers of the other, until one of them is
/// as strong. A stud wall so stands against the blocks behind the plaster.

import { add, cross, dot, left, mul, sub, unit, type Point } from '../../../base/plane';
import { joinsNow, layerBands, type LayerBand } from '../joins';
import type { Wall } from '../wall';
import { wallType } from '../wall-types';

export interface LayerRun {
  layer: number; // of the wall that runs on
  poly: Point[];
  merges: boolean; // it meets its own material, and no line stands between
}

export interface WallRuns {
  own: LayerRun[]; // what this wall's layers take of others
  taken: LayerRun[]; // what others take of it
}

const layersOf = (wall: Wall) => (wall.assembly ?? wallType(wall.typeKey))?.layers ?? [];
const isPlain = (wall: Wall) => !wall.bulge && !wall.foreign && wall.ts === undefined && !wall.shape?.slant;

/// How the layers of all walls run through each other, by the walls' GlobalIds.
export function runsOf(walls: readonly Wall[]): Map<string, WallRuns> {
  const found = new Map<string, WallRuns>();
  const of = (guid: string) => found.get(guid) ?? found.set(guid, { own: [], taken: [] }).get(guid)!;
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  for (const { kind, a, b } of joinsNow(walls).values()) {
    const [wall, host] = [byGuid.get(a.guid), byGuid.get(b.guid)];
    if (kind !== 'T' || a.pos === 'mid' || !wall || !host) continue;
    const runs = runsThrough(wall, a.pos, host);
    if (!runs.length) continue;
    of(wall.guid).own.push(...runs);
    of(host.guid).taken.push(...runs);
  }
  return found;
}

/// How the layers of a wall that ends at another's side run into it.
export function runsThrough(wall: Wall, end: 'start' | 'end', host: Wall): LayerRun[] {
  if (!isPlain(wall) || !isPlain(host)) return [];
  const [u, v] = [unit(sub(wall.b, wall.a)), unit(sub(host.b, host.a))];
  if (!u || !v || Math.abs(cross(u, v)) < 0.2) return [];
  const side = dot(sub(end === 'start' ? wall.b : wall.a, host.a), left(v)) > 0 ? 1 : -1;
  // from the face where the wall meets it inwards
  const met = layerBands(layersOf(host), host.extSide).toSorted((p, q) => side * (q.lo - p.lo));
  const near = ({ lo, hi }: LayerBand) => (side > 0 ? hi : lo);
  const at = (across: number, depth: number): Point => {
    const from = add(wall.a, mul(left(u), across));
    const to = add(host.a, mul(left(v), depth));
    return add(from, mul(u, cross(sub(to, from), v) / cross(u, v)));
  };
  return layerBands(layersOf(wall), wall.extSide).flatMap(({ index, lo, hi, prio, mat }): LayerRun[] => {
    const stop = met.find((band) => band.prio <= prio);
    if (!stop || stop === met[0]) return [];
    const [face, depth] = [near(met[0]), near(stop)];
    return [{ layer: index, poly: [at(lo, face), at(hi, face), at(hi, depth), at(lo, depth)], merges: stop.mat === mat }];
  });
}
