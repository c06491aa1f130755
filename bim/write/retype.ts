/// Moving an element to another IFC type.

import type { ModelWriter } from './writer';

/// Types an element by one type only. Other elements of its old type keep theirs.
export function retype(w: ModelWriter, id: number, type: number): void {
  for (const relation of w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) {
    if (w.read.r(relation, 'RelatingType') === type) return;
    w.takeFrom(relation, 'RelatedObjects', id);
  }
  w.relateType(id, type);
}
