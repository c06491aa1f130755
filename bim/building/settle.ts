/// Bringing the rooms of storeys up to date, with everything laid by them. Whoever changed walls settles through
/// `walls/settle.ts`, which makes the walls again first.

import type { ModelWriter } from '../write/writer';
import { readLevels } from '../model/levels';
import { syncDerived } from '../spaces/derive';

export function settle(w: ModelWriter, storeys: Iterable<number>): void {
  const levels = readLevels(w);
  for (const storey of new Set(storeys)) if (levels.some(({ id }) => id === storey)) syncDerived(w, storey, levels);
}
