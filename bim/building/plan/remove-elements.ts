/// Deleting what the plan draws itself, by GlobalIds.

import { removeDerived } from '../../spaces/derived-ops';
import { removeFromWalls } from '../../walls/openings/opening-ops';
import type { Operation } from '../../write/operation';
import { together } from '../../write/together';

export interface Removed {
  walls?: readonly string[];
  openings?: readonly string[]; // doors, windows and niches
  derived?: readonly string[]; // floors, ceilings and roofs
}

/// A roof takes its windows with it, and a wall all that stands in it. The rooms beside them follow.
export function removeElements({ walls = [], openings = [], derived = [] }: Removed): Operation {
  return together([
    ...(derived.length ? [removeDerived(derived)] : []),
    ...(walls.length || openings.length ? [removeFromWalls({ walls, openings })] : []),
  ]);
}
