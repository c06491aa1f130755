/// The rooms of a level and the doors and windows of its walls as plain plan records, for checks, add-ons and assistants.
/// Points are millimetres in the level's plan.

import type { PlanLoop } from '../../base/loops';
import { wallGeom } from '../walls/wall-geometry';
import { loopsOf } from '../walls/loops/kept-loops';
import { readOpenings } from '../walls/openings/opening-records';
import { readWalls } from '../walls/wall-model';
import type { ModelHandle } from '../write/operation';
import { ModelWriter } from '../write/writer';

export interface LevelRoom extends Pick<PlanLoop, 'poly' | 'holes' | 'area' | 'centroid'> {
  index: number; // its place in the storey's list
}

export interface StoreyOpenings {
  doors: { x: number; y: number; w: number; h: number }[]; // at their middle on the wall's reference line
  windows: { x: number; y: number; w: number; sill: number }[]; // every opening that isn't a door
}

const writerOf = ({ W, api, mid }: ModelHandle) => new ModelWriter(W, api, mid!);

function storeyOf(w: ModelWriter, guid: string): number | null {
  const id = w.byGuid(guid);
  return id !== null && w.file.type(id) === 'IFCBUILDINGSTOREY' ? id : null;
}

export function levelRooms(editor: ModelHandle, storey: string): LevelRoom[] {
  const id = storeyOf(writerOf(editor), storey);
  return id === null ? [] : loopsOf(editor, id).rooms.map(({ poly, holes, area, centroid }, index) => ({ index, poly, holes, area, centroid }));
}

export function roomOpenings(editor: ModelHandle, storey: string): StoreyOpenings {
  const w = writerOf(editor);
  const id = storeyOf(w, storey);
  return id === null ? { doors: [], windows: [] } : doorsAndWindows(w, id);
}

export function doorsAndWindows(w: ModelWriter, id: number): StoreyOpenings {
  const found: StoreyOpenings = { doors: [], windows: [] };
  const walls = new Map(readWalls(w, id).map((wall) => [wall.id, wall]));
  for (const opening of readOpenings(w, id, [...walls.values()])) {
    const wall = walls.get(opening.wall);
    if (!wall) continue;
    const [x, y] = wallGeom(wall).at(opening.offset + opening.width / 2);
    if (opening.kind === 'door') found.doors.push({ x, y, w: opening.width, h: opening.height });
    else found.windows.push({ x, y, w: opening.width, sill: opening.sill });
  }
  return found;
}
