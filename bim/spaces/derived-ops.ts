/// What a person does with the floors, ceilings, roofs and rooms that follow the walls, each as one undo step.

import { labelPoint, loopAt } from '../../base/loops';
import { refuse } from '../../base/refusal';
import { pinGuard } from '../model/pins';
import { regenAttached } from '../walls/regen';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addCeiling, ceilingLoop, readCeilings, type NewCeiling } from '../floors/ceilings/ceilings';
import { storeyId } from '../write/elements';
import { addFloor, type NewLoopFloor } from '../floors/loop-floors';
import { deleteDerived, pickLoop, syncDerived, updateDerived, type DerivedChanges } from './derive';
import { storeyLoops } from '../walls/loops/storey-loops';
import { assignType, thicknessOf } from '../assemblies/element-types';

type On<T> = Omit<T, 'storey'> & { storey: string }; // GlobalId

export const placeFloor = ({ storey, ...spec }: On<NewLoopFloor>) =>
  op((w) => {
    const on = storeyId(w, storey);
    pickLoop(w, on, spec.seed, spec.mode);
    const { id } = addFloor(w, { ...spec, thickness: thicknessOf(w, 'floor', spec.typeKey, spec.thickness), storey: on });
    if (spec.typeKey) assignType(w, id, 'floor', spec.typeKey);
    syncDerived(w, on);
    return { id, ids: [id] };
  });

export const placeCeiling = ({ storey, ...spec }: On<NewCeiling>) =>
  op((w) => {
    const on = storeyId(w, storey);
    if (!spec.points && spec.seed) pickLoop(w, on, spec.seed);
    const id = typedCeiling(w, { ...spec, storey: on });
    syncDerived(w, on);
    return { id, ids: [id] };
  });

function typedCeiling(w: ModelWriter, spec: NewCeiling): number {
  const { id } = addCeiling(w, { ...spec, thickness: thicknessOf(w, 'ceiling', spec.typeKey, spec.thickness) });
  if (spec.typeKey) assignType(w, id, 'ceiling', spec.typeKey);
  return id;
}

/// A ceiling in every room of a level that has none.
export const placeCeilings = ({ storey, ...spec }: Pick<On<NewCeiling>, 'storey' | 'height' | 'thickness' | 'typeKey'>) =>
  op((w) => {
    const on = storeyId(w, storey);
    const loops = storeyLoops(w, on);
    if (!loops.rooms.length) refuse('model.err.noroom');
    const present = readCeilings(w, on).flatMap((ceiling) => ceilingLoop(ceiling, loops) ?? []);
    const ids: number[] = [];
    for (const room of loops.rooms) {
      const seed = labelPoint(room.poly, room.holes);
      if (!loopAt(present, seed)) ids.push(typedCeiling(w, { ...spec, storey: on, mode: 'room', seed }));
    }
    if (!ids.length) refuse('model.err.ce.allhave');
    syncDerived(w, on);
    return { id: ids[0], ids, count: ids.length, skipped: loops.rooms.length - ids.length };
  });

/// Changes one or several derived elements and what follows them.
export const changeDerived = (guids: string | readonly string[], changes: DerivedChanges) =>
  op((w) => {
    const storeys = new Set<number>();
    const ids = [guids].flat().map((guid) => {
      const { number: _, name: __, ...shape } = changes;
      const known = w.byGuid(guid);
      if (known !== null && Object.keys(shape).length) pinGuard(w, known);
      const { id, storey } = updateDerived(w, guid, changes);
      if (storey !== null) storeys.add(storey);
      return id;
    });
    for (const storey of storeys) syncDerived(w, storey);
    regenAttached(w);
    return { id: ids[0] ?? null, ids };
  });

export const removeDerived = (guids: readonly string[]) =>
  op((w) => {
    for (const storey of deleteDerived(w, guids)) syncDerived(w, storey);
    regenAttached(w);
    return { id: null, ids: [] };
  });
