/// Equipment goes through motions of the plan by its point and its turn, and its runs with it.

import { SPEC_MOVERS } from '../../edit/transform/kinds';
import { changePieces, EQUIPMENT_PSET, readEquipment } from './equipment';

SPEC_MOVERS.push({
  kind: 'equipment',
  pset: EQUIPMENT_PSET,
  move(w, ids, { on }) {
    const moved = readEquipment(w).filter(({ id }) => ids.has(id));
    changePieces(w, moved.map((eq) => {
      const { pt, ang } = on(eq.storey ?? 0);
      const [x, y] = pt([eq.x, eq.y]);
      return { eq, to: { x, y, rot: ang(eq.rot) } };
    }));
  },
});
