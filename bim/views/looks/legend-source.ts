/// What a keynote legend of the model can number: its classification codes and its layers, each with how often it is used.

import type { LegendOffer } from '../records/legend';
import { classificationIndex } from '../../model/classification';
import type { ModelWriter } from '../../write/writer';

export function legendSource(w: ModelWriter): LegendOffer[] {
  const offers = new Map<string, LegendOffer & { count: number }>();
  const add = (offer: LegendOffer, count: number) => {
    const name = `${offer.kind} ${offer.key}`;
    const known = offers.get(name);
    if (known) known.count += count;
    else offers.set(name, { ...offer, count });
  };
  // a source that doesn't read leaves the other one
  const quietly = (read: () => void) => {
    try {
      read();
    } catch (error) {
      console.warn('[views]', error);
    }
  };
  quietly(() => {
    for (const entries of classificationIndex(w.api, w.mid).values()) {
      for (const { system, code, name } of entries) if (code) add({ kind: 'classification', key: system ? `${system} ${code}` : code, code, text: name }, 1);
    }
  });
  quietly(() => {
    for (const type of ['IFCPRESENTATIONLAYERASSIGNMENT', 'IFCPRESENTATIONLAYERWITHSTYLE']) {
      for (const id of w.index.ofType(type)) {
        const name = w.read.str(w.read.a(id, 'Name'));
        if (name) add({ kind: 'layer', key: name, text: '' }, w.read.refs(w.read.a(id, 'AssignedItems')).length);
      }
    }
  });
  return [...offers.values()];
}
