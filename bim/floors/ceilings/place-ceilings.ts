/// Ceilings in one room or in all of a level, each as one undo step.

import { labelPoint, loopAt } from '../../../base/loops';
import { refuse } from '../../../base/refusal';
import { followStoreys } from '../../model/following';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { storeyId } from '../../write/elements';
import { assignType, thicknessOf } from '../../assemblies/element-types';
import { pickLoop, storeyLoops } from '../../walls/loops/storey-loops';
import { addCeiling, ceilingLoop, readCeilings, type NewCeiling } from './ceilings';

type On<T> = Omit<T, 'storey'> & { storey: string }; // GlobalId

export const placeCeiling = ({ storey, ...spec }: On<NewCeiling>) =>
  op((w) => {
    const on = storeyId(w, storey);
    // A room is looked up only for a seed without points. For a ceiling with an outline of its own
    // the loop stays null, so nothing is compared below.
    const loop = !spec.points && spec.seed ? pickLoop(w, on, spec.seed) : null;
    // Read before the new ceiling is added, which would otherwise be found as its own twin.
    const there = loop ? readCeilings(w, on).filter(({ mode, seed }) => mode === 'room' && loopAt([loop], seed)) : [];
    const id = typedCeiling(w, { ...spec, storey: on });
    const made = readCeilings(w, on).find((ceiling) => ceiling.id === id);
    // The height is taken from the ceiling as read back, so a spec that names none is compared
    // too. With one at 2400 mm, a second at 2400.5 is refused and one at 2401 passes.
    if (there.some(({ height }) => made && Math.abs(height - made.height) < 1)) refuse('model.err.twice');
    // This has to come after the ceiling is added, since addCeiling leaves it without a body.
    followStoreys(w, [on]);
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
    // A ceiling whose room is gone has no loop and drops out here, so it does not keep a room from
    // getting a new one.
    const present = readCeilings(w, on).flatMap((ceiling) => ceilingLoop(ceiling, loops) ?? []);
    const ids: number[] = [];
    for (const room of loops.rooms) {
      const seed = labelPoint(room.poly, room.holes);
      // A room counts as taken when its label point lies in a present loop. An outline ceiling
      // over that point is enough, whatever share of the room it covers.
      if (!loopAt(present, seed)) ids.push(typedCeiling(w, { ...spec, storey: on, mode: 'room', seed }));
    }
    if (!ids.length) refuse('model.err.ce.allhave');
    followStoreys(w, [on]);
    // With five rooms of which two are taken, count is 3 and skipped is 2.
    return { id: ids[0], ids, count: ids.length, skipped: loops.rooms.length - ids.length };
  });
