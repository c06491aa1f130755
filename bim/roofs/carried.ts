/// What stands on a roof goes along when all walls under that roof move together.

import type { Point } from '../../base/plane';
import { ownSet } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import { DORMER_PSET } from './dormers';
import { ROOFWIN_PSET } from './roof-windows';

const CARRIED = 'carried';

export function carryOnRoof(w: ModelWriter, roof: number, pt: (p: Point) => Point): void {
  const guid = w.guidOf(roof);
  for (const [className, pset] of [['IFCROOF', DORMER_PSET], ['IFCWINDOW', ROOFWIN_PSET]]) {
    for (const id of w.index.ofType(className)) {
      const set = ownSet(w, id, pset);
      if (!set || set.text('Roof') !== guid) continue;
      const [x, y] = pt([set.length('X', 0), set.length('Y', 0)]);
      w.upsertPset(id, pset, [['X', 'IFCLENGTHMEASURE', w.round(w.u(x))], ['Y', 'IFCLENGTHMEASURE', w.round(w.u(y))], ['ShapeKey', 'IFCIDENTIFIER', CARRIED]]);
    }
  }
}

/// Whether an element has gone along in this change already.
export const isCarried = ({ key }: { key: string }): boolean => key === CARRIED;
