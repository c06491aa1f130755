/// A floor laid by room or by building, as one undo step.

import { loopAt } from '../../base/loops';
import { refuse } from '../../base/refusal';
import { followStoreys } from '../model/following';
import { op } from '../write/operation';
import { storeyId } from '../write/elements';
import { assignType, thicknessOf } from '../assemblies/element-types';
import { pickLoop } from '../walls/loops/storey-loops';
import { addFloor, readLoopFloors, type NewLoopFloor } from './loop-floors';

export const placeFloor = ({ storey, ...spec }: Omit<NewLoopFloor, 'storey'> & { storey: string }) =>
  op((w) => {
    const on = storeyId(w, storey);
    const loop = pickLoop(w, on, spec.seed, spec.mode);
    // Read before the new floor is added, so that it can't be taken for its own double.
    const there = readLoopFloors(w, on).filter(({ seed }) => loopAt([loop], seed));
    const { id } = addFloor(w, { ...spec, thickness: thicknessOf(w, 'floor', spec.typeKey, spec.thickness), storey: on });
    // Read back because the spec may leave out mode and offset, and the comparison needs the
    // stored values.
    const made = readLoopFloors(w, on).find((floor) => floor.id === id);
    // Offsets of 0 and 0.5 mm count as the same place, 0 and 50 don't.
    if (there.some(({ mode, offset }) => mode === made?.mode && Math.abs(offset - made.offset) < 1)) refuse('model.err.twice');
    if (spec.typeKey) assignType(w, id, 'floor', spec.typeKey);
    // Comes after the type is assigned; until here the new floor has no body.
    followStoreys(w, [on]);
    return { id, ids: [id] };
  });
