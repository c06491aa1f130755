/// A floor laid by room or by building, as one undo step.

import { followStoreys } from '../model/following';
import { op } from '../write/operation';
import { storeyId } from '../write/elements';
import { assignType, thicknessOf } from '../assemblies/element-types';
import { pickLoop } from '../walls/loops/storey-loops';
import { addFloor, type NewLoopFloor } from './loop-floors';

export const placeFloor = ({ storey, ...spec }: Omit<NewLoopFloor, 'storey'> & { storey: string }) =>
  op((w) => {
    const on = storeyId(w, storey);
    pickLoop(w, on, spec.seed, spec.mode);
    const { id } = addFloor(w, { ...spec, thickness: thicknessOf(w, 'floor', spec.typeKey, spec.thickness), storey: on });
    if (spec.typeKey) assignType(w, id, 'floor', spec.typeKey);
    followStoreys(w, [on]);
    return { id, ids: [id] };
  });
