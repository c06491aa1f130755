/// Choosing the project's measuring method. What the model states by it is measured again.

import { polygonArea } from '../../base/plane';
import { ceilingLoop } from '../floors/ceilings/ceilings';
import { deductionsOf } from '../floors/shafts';
import { readLevels } from '../model/levels';
import { readDerived } from '../spaces/derive';
import { loopReader } from '../walls/loops/storey-loops';
import { op } from '../write/operation';
import { outlineArea, type Method } from '../model/measuring/methods';
import { ruleOf, writeMethodSetting } from '../model/measuring/setting';

export const setMethod = (method: Method) =>
  op((w) => {
    // Comes first, so that the rule read next is that of the new method.
    writeMethodSetting(w, method.id, method);
    const rule = ruleOf(w, 'finish.ceiling');
    const loops = loopReader(w, readLevels(w));
    for (const ceiling of readDerived(w).ceilings) {
      const here = ceiling.storey === null ? null : loops(ceiling.storey);
      const loop = here ? ceilingLoop(ceiling, here) : undefined;
      // A ceiling without a storey or a loop can't be measured, and keeps the area it states.
      if (!loop) continue;
      // The sign of a polygon's area depends on its direction, hence the absolute values. Holes of
      // the loop and other deductions go through the rule as one list.
      const holes = [...loop.holes.map((hole) => Math.abs(polygonArea(hole))), ...deductionsOf(w, ceiling.id)];
      w.upsertQto(ceiling.id, 'Qto_CoveringBaseQuantities', [['NetArea', 'area', outlineArea(Math.abs(polygonArea(loop.poly)), holes, rule).net]]);
    }
    return { id: w.index.ofType('IFCPROJECT')[0], ids: [] };
  });
