/// Copies of walls elsewhere on their storey, each with the doors and windows that stand in it.

import { along, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { readOpenings } from '../../walls/openings/opening-records';
import { addOpening } from '../../walls/openings/opening-writer';
import { settleFor } from '../../walls/settle';
import { addWall, readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';

export const copyWalls = (guids: readonly string[], by: Point) =>
  op((w) => {
    // The walls keep the order in which they are read, not that of the guids, so the id returned
    // last follows the model.
    const walls = readWalls(w).filter(({ guid }) => guids.includes(guid));
    if (!walls.length) refuse('model.err.nowall');
    const openings = readOpenings(w, null, walls);
    const ids = walls.map((wall) => {
      // fixedHeight is taken out of the spread and handed on as height; where it is zero or unset,
      // the wall's present height is used.
      const { fixedHeight, ...like } = wall;
      const copy = addWall(w, { ...like, guid: undefined, height: fixedHeight || wall.height, a: along(wall.a, by, 1), b: along(wall.b, by, 1) });
      // Openings are matched by the wall's id but attached by the copy's GlobalId, and their own
      // guid is dropped.
      for (const { guid: _, style, library, ...opening } of openings.filter((each) => each.wall === wall.id)) {
        addOpening(w, { ...opening, wall: copy.guid, style, library });
      }
      return copy.id;
    });
    // Settling waits until all copies stand, and the set names each storey once.
    settleFor(w, new Set(walls.map(({ storey }) => storey)));
    return { id: ids[ids.length - 1], ids };
  });
