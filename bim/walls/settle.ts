/// What follows the walls of a storey: their joins and bodies first, then its rooms and all that is laid by them,
/// and last the walls that go up to a roof or a floor which moved with the others.

import { followStoreys } from '../model/following';
import type { ModelWriter } from '../write/writer';
import { regenAttached, regenWalls } from './regen';

/// Callers may name the walls that they changed. What to make again is told from the model itself.
export const settleFor: (w: ModelWriter, storeys: Iterable<number>, changed?: Iterable<string>) => void = (w, storeys) => {
  const all = new Set(storeys);
  for (const storey of all) regenWalls(w, storey);
  followStoreys(w, all);
  regenAttached(w);
};
