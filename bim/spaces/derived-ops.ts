/// Changing and deleting whatever follows the walls: floors, ceilings, roofs and rooms, each as one undo step.

import { changeLaid } from '../assemblies/laid';
import { followStoreys } from '../model/following';
import { regenAttached } from '../walls/regen';
import { op } from '../write/operation';
import { deleteDerived, type DerivedChanges } from './derive';

export const changeDerived: (guids: string | readonly string[], changes: DerivedChanges) => ReturnType<typeof changeLaid> = changeLaid;

export const removeDerived = (guids: readonly string[]) =>
  op((w) => {
    followStoreys(w, deleteDerived(w, guids));
    regenAttached(w);
    return { id: null, ids: [] };
  });
