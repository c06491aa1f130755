/// Bringing the whole model up to date after levels changed: what reaches up to a level follows it.

import { regenAttached } from '../walls/regen';
import { settleFor } from '../walls/settle';
import type { ModelWriter } from '../write/writer';
import { readLevels } from '../model/levels';
import { syncRamps } from '../stairs/ramps/ramps';
import { syncStairs } from '../stairs/stairs';
import { syncBeamCuts, syncBeams } from '../structure/beams';
import { syncColumns } from '../structure/columns';

export function regenAll(w: ModelWriter): void {
  settleFor(w, readLevels(w).map(({ id }) => id));
  regenAttached(w);
  syncColumns(w);
  syncBeams(w);
  syncBeamCuts(w);
  syncRamps(w);
  syncStairs(w);
}
