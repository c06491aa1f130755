/// What is drawn in a drafting view stands on a storey of the model, although nobody sees it there.

import { ownSet } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';

/// Whether an element is drawn in a drafting view. It asks the sets alone: removing a level loads no drawing code.
function isDetail(w: ModelWriter, id: number): boolean {
  if (w.file.type(id) !== 'IFCANNOTATION') return false;
  const view = ownSet(w, id, 'Orvane_Drafting')?.text('View') ?? /"view":"([^"]*)"/.exec(ownSet(w, id, 'Orvane_PlanAnnotation')?.text('Spec') ?? '')?.[1];
  return !!view?.startsWith('drafting:');
}

/// Gives what drafting views hold on one storey to another, before the first one is removed. Both are line ids.
export function rehangDetails(w: ModelWriter, from: number, to: number): void {
  const { read } = w;
  const placement = read.r(to, 'ObjectPlacement') ?? null;
  for (const relation of w.relationsOf(from, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure')) {
    const members = read.refs(read.a(relation, 'RelatedElements'));
    const details = new Set(members.filter((id) => isDetail(w, id)));
    if (!details.size) continue;
    w.write({ ...w.touch(relation), RelatedElements: members.filter((id) => !details.has(id)).map((id) => w.H(id)) });
    for (const id of details) {
      const old = read.r(id, 'ObjectPlacement');
      w.contain(id, to);
      w.write({ ...w.touch(id), ObjectPlacement: w.H(w.placeAt(placement, 0, 0, 0)) });
      if (old !== undefined) w.dropTree(old);
    }
  }
}
