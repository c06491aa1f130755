/// Moving an element to another IFC type.

import { refsOf } from './lines';
import type { ModelWriter } from './writer';

/// Types an element by one type only. Other elements of its old type keep theirs.
export function retype(w: ModelWriter, id: number, type: number): void {
  for (const relation of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) {
    if (w.read.r(relation, 'RelatingType') === type) return;
    const line = w.touch(relation);
    const left = refsOf(line.RelatedObjects).filter((each) => each !== id);
    if (left.length) w.write({ ...line, RelatedObjects: left.map((each) => w.H(each)) });
    else w.remove(relation);
  }
  w.relateType(id, type);
}
