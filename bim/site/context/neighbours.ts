/// Neighbouring buildings in the model: plain walls round their outlines, as high as they are. They are marked, so that
/// what is checked of the project leaves them out.

import { anticlockwise, distance, segmentDistance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { noRooms } from '../../spaces/foreign-rooms';
import { settleFor } from '../../walls/settle';
import { addWall, readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { markedWith } from '../terrain/marked';
import type { Area } from './context';

const PSET = 'Orvane_SiteContext';
const WALL = 'ext-2x6';
const SLIVER = 100; // mm
export const USUAL_HEIGHT = 6; // m, of a building that nobody measured

export interface ContextWall {
  a: Point;
  b: Point;
  height: number; // mm
  of: string;
}

export const contextWalls = (accepted: readonly Pick<Area, 'id' | 'kind' | 'ring' | 'height'>[]): ContextWall[] =>
  accepted.filter(({ kind }) => kind === 'building').flatMap(({ id, ring, height }) => {
    const corners = anticlockwise(ring.map(([x, y]): Point => [Math.round(x * 1000), Math.round(y * 1000)]));
    const walls = corners.map((a, i) => ({ a, b: corners[(i + 1) % corners.length], height: Math.round((height ?? USUAL_HEIGHT) * 1000), of: id }));
    return walls.filter(({ a, b }) => distance(a, b) >= SLIVER);
  });

export const addNeighbours = (accepted: readonly Area[], storey: string) => {
  const walls = contextWalls(accepted);
  return op((w) => {
    const level = w.byGuid(storey) ?? refuse('model.err.nolevel');
    const ids = walls.map(({ a, b, height, of }) => {
      const { id } = addWall(w, { storey: level, a, b, height, typeKey: WALL, extSide: 'right' });
      w.upsertPset(id, PSET, [['Building', 'IFCLABEL', of]]);
      return id;
    });
    settleFor(w, [level]);
    return { id: ids.at(-1) ?? null, ids };
  });
};

/// The buildings that walls were made of already, by their ids.
export const standingNeighbours = (w: ModelWriter): Set<string> => new Set(markedWith(w, PSET, 'IFCWALL').map((id) => String(w.readPset(id, PSET)?.Building)));

/// The walls that are a neighbour's.
export const neighbourWalls = (w: ModelWriter): Set<number> => new Set(markedWith(w, PSET, 'IFCWALL'));

/// Nobody plans rooms in the neighbours' houses.
noRooms.push((w, storey) => {
  const marked = neighbourWalls(w);
  const walls = marked.size ? readWalls(w, storey).filter(({ id }) => marked.has(id)) : [];
  return ({ poly }) => walls.length > 0 && poly.every((p) => walls.some(({ a, b, t }) => segmentDistance(p, a, b) <= t + 1));
});
