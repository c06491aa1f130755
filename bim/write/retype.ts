/// Moving elements to another IFC type.

import type { ModelWriter } from './writer';

/// Types an element by one type only. Other elements of its old type keep theirs.
export const retype = (w: ModelWriter, id: number, type: number): void => retypeAll(w, [id], type);

/// The same for many. The relations that they leave and join may name thousands, so each is written once.
export function retypeAll(w: ModelWriter, ids: readonly number[], type: number): void {
  const leaving = new Map<number, number[]>();
  const [first, ...others] = ids.filter((id) => {
    const relations = w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects');
    if (relations.some((relation) => w.read.r(relation, 'RelatingType') === type)) return false;
    for (const relation of relations) {
      const members = leaving.get(relation);
      if (members) members.push(id);
      else leaving.set(relation, [id]);
    }
    return true;
  });
  for (const [relation, members] of leaving) w.takeFrom(relation, 'RelatedObjects', ...members);
  if (first === undefined) return;
  const relation = w.relateType(first, type);
  if (others.length) w.append(relation, 'RelatedObjects', ...others);
}
