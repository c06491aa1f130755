/// What a person does with walls, each as one undo step. Operations hold GlobalIds and read everything else from
/// the model each time they run.

import { distance, type Point } from '../../../base/plane';
import { storeyId } from '../../building/elements';
import { settle } from '../../building/settle';
import type { Side } from '../../walls/wall';
import { placementReference, wallType } from '../../walls/wall-types';
import { addWall, readWalls, setGeom, type WallSpec } from '../../walls/wall-model';
import { regenWalls } from '../../walls/regen';
import { op, refuse } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { wallPath, type PathReference } from '../snap/wall-path';

/// Brings walls, rooms and what follows them on some storeys up to date.
export function settleWalls(w: ModelWriter, storeys: Iterable<number>, guids?: Iterable<string>): void {
  const all = new Set(storeys);
  for (const storey of all) regenWalls(w, storey, guids);
  settle(w, all);
}

export interface DrawnPath extends Pick<WallSpec, 'baseOffset' | 'topLevel' | 'topOffset' | 'height'> {
  storey: string; // GlobalId
  points: readonly Point[]; // of the line drawn
  guids: readonly (string | undefined)[]; // walls that the path has already, by place
  typeKey: string;
  reference: PathReference;
  extSide: Side;
}

/// Writes the walls along a drawn path. Those that stand already get their new ends, the others are made.
export const drawWallPath = ({ storey, points, guids, reference, ...spec }: DrawnPath) =>
  op((w) => {
    const on = storeyId(w, storey);
    const { thickness, justification, axisOffset } = placementReference(reference, wallType(spec.typeKey, w), spec.extSide);
    const standing = new Map(guids.some((guid) => guid) ? readWalls(w, on).map((wall) => [wall.guid, wall]) : []);
    const ids = wallPath(points, thickness, reference, spec.extSide, axisOffset).map((segment, i) => {
      const wall = standing.get(guids[i] ?? '');
      if (!wall) return addWall(w, { ...spec, ...segment, storey: on, justification }).id;
      if (distance(wall.a, segment.a) > 1e-3 || distance(wall.b, segment.b) > 1e-3) setGeom(w, wall, segment.a, segment.b);
      return wall.id;
    });
    if (!ids.length) refuse('walls.err.small');
    settleWalls(w, [on]);
    return { id: ids[ids.length - 1] };
  });
