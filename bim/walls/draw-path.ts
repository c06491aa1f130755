/// Walls along a path that the person is still drawing: each new point moves the corner before it, so the walls
/// that stand already are brought to their new ends in the same step.

import { distance, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { storeyId } from '../write/elements';
import { reachWalls } from './reach';
import { settleFor } from './settle';
import type { Side } from './wall';
import { updateWall } from './wall-edit';
import { addWall, readWalls, type WallSpec } from './wall-model';
import { placementReference, wallType } from './wall-types';
import { op } from '../write/operation';
import { wallPath, type PathReference } from './plan/wall-path';

export interface DrawnPath extends Pick<WallSpec, 'baseOffset' | 'topLevel' | 'topOffset' | 'height'> {
  storey: string; // GlobalId
  points: readonly Point[]; // of the line drawn
  guids: readonly (string | undefined)[]; // walls that the path has already, by place
  typeKey: string;
  reference: PathReference;
  extSide: Side;
}

export const drawWallPath = ({ storey, points, guids, reference, ...spec }: DrawnPath) =>
  op((w) => {
    const on = storeyId(w, storey);
    const { thickness, justification, axisOffset } = placementReference(reference, wallType(spec.typeKey, w), spec.extSide);
    const standing = new Map(guids.some((guid) => guid) ? readWalls(w, on).map((wall) => [wall.guid, wall]) : []);
    const changed: string[] = [];
    let last: { id: number; guid: string } | null = null;
    wallPath(points, thickness, reference, spec.extSide, axisOffset).forEach(({ a, b, bulge }, i) => {
      const wall = standing.get(guids[i] ?? '');
      if (!wall) last = addWall(w, { ...spec, a, b, bulge, storey: on, justification });
      else if (distance(wall.a, a) > 1e-3 || distance(wall.b, b) > 1e-3 || wall.extSide !== spec.extSide) {
        changed.push(...updateWall(w, wall.guid, { a, b, extSide: spec.extSide }, { carryJoined: false }).guids);
      }
    });
    const made = last as { id: number; guid: string } | null;
    if (!made) refuse('walls.err.small');
    reachWalls(w, on, [made.guid]);
    settleFor(w, [on], changed);
    return { id: made.id };
  });
