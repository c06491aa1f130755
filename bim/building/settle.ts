/// Bringing storeys up to date after an edit: first the walls, then the rooms and everything laid by them.

import type { ModelWriter } from '../write/writer';
import { readLevels } from './levels';
import { syncDerived } from './rooms/derive';
import { syncBeamCuts, syncBeams } from './structure/beams';
import { syncColumns } from './structure/columns';

/// Settles storeys whose walls, or what stands in them, changed.
export function settle(w: ModelWriter, storeys: Iterable<number>): void {
  const levels = readLevels(w);
  for (const storey of new Set(storeys)) if (levels.some(({ id }) => id === storey)) syncDerived(w, storey, levels);
}

/// Settles the whole model, after levels changed: what reaches up to a level follows it.
export function regenAll(w: ModelWriter): void {
  settle(w, readLevels(w).map(({ id }) => id));
  syncColumns(w);
  syncBeams(w);
  syncBeamCuts(w);
}
