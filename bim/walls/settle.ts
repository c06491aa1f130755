/// What follows the walls of a storey: their joins and bodies first, then its rooms and all that is laid by them.

import { settle } from '../building/settle';
import type { ModelWriter } from '../write/writer';
import { regenWalls } from './regen';

export function settleFor(w: ModelWriter, storeys: Iterable<number>, guids?: Iterable<string>): void {
  const all = new Set(storeys);
  const changed = [...(guids ?? [])];
  for (const storey of all) regenWalls(w, storey, changed);
  settle(w, all);
}
