/// Which elements are joined through their ports.

import type { IfcAPI } from '../ifc/api';
import { ModelWriter } from '../write/writer';
import { ownerOf } from './run-ends';

/// Element to those joined to it, both ways.
export function connectedPairs({ api, mid }: { api: IfcAPI; mid: number }): Map<number, Set<number>> {
  const w = new ModelWriter(null, api, mid);
  const joined = new Map<number, Set<number>>();
  // The set keeps a neighbour once, even if several port pairs join the same two elements.
  const join = (one: number, other: number) => joined.set(one, (joined.get(one) ?? new Set()).add(other));
  for (const relation of w.index.ofType('IFCRELCONNECTSPORTS')) {
    const [one, other] = ['RelatingPort', 'RelatedPort'].map((side) => {
      const port = w.read.r(relation, side);
      return port === undefined ? null : ownerOf(w, port);
    });
    // Skips relations that lack an owner on either side and those within one element. An element
    // without neighbours therefore has no entry at all, rather than an empty set.
    if (one === null || other === null || one === other) continue;
    join(one, other);
    join(other, one);
  }
  return joined;
}
