/// Bringing storeys up to date after an edit: first the walls, then the rooms and everything laid by them.

import { regenWalls } from '../walls/regen';
import type { ModelWriter } from '../write/writer';
import { readLevels } from './levels';
import { syncDerived } from './rooms/derive';
import { syncBeamCuts, syncBeams } from './structure/beams';
import { syncColumns } from './structure/columns';

/// Settles storeys whose walls, or what stands in them, changed. Walls named are made again in any case.
export function settle(w: ModelWriter, storeys: Iterable<number>, walls: Iterable<string> = []): void {
  const levels = readLevels(w);
  const guids = [...walls];
  for (const storey of new Set(storeys)) {
    if (!levels.some(({ id }) => id === storey)) continue;
    regenWalls(w, storey, guids);
    syncDerived(w, storey, levels);
  }
}

/// Settles the whole model, after levels changed: what reaches up to a level follows it.
export function regenAll(w: ModelWriter): void {
  settle(w, readLevels(w).map(({ id }) => id));
  syncColumns(w);
  syncBeams(w);
  syncBeamCuts(w);
}
