/// What a person does to the shape of walls, each as one undo step.

import { refuse } from '../../../base/refusal';
import { pinGuard } from '../../model/pins';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { regenWalls } from '../regen';
import { checkProfile, cleanShape } from '../shape';
import type { Wall, WallShape } from '../wall';
import { readWalls, writeSettings } from '../wall-model';

/// Callers ask about pins where a person changes the wall itself.
export function applyShape(w: ModelWriter, wall: Wall, changes: Partial<WallShape>): void {
  const shape = cleanShape({ ...wall.shape, ...changes });
  checkProfile(shape.profile?.top, wall.len);
  checkProfile(shape.profile?.bottom, wall.len);
  writeSettings(w, wall, { shape });
}

export const setWallShape = (guid: string, changes: Partial<WallShape>) => setWallsShape([guid], changes);

export function setWallsShape(guids: readonly string[], changes: Partial<WallShape>) {
  const asked = structuredClone(changes); // the caller may go on with its own
  return op((w) => {
    const walls = readWalls(w).filter(({ guid }) => guids.includes(guid));
    if (!walls.length) refuse('model.err.nowall');
    for (const wall of walls) {
      pinGuard(w, wall.id);
      applyShape(w, wall, asked);
    }
    for (const storey of new Set(walls.map((wall) => wall.storey))) regenWalls(w, storey);
    return { id: walls[0].id, ids: walls.map(({ id }) => id) };
  });
}
