/// Deletes elements that no tool owns, by their line numbers.

import { refuse } from '../../../base/refusal';
import { IfcElements } from '../../model/elements';
import type { Operation } from '../../write/operation';
import { ModelWriter } from '../../write/writer';

export function removeOthers(ids: readonly number[]): Operation {
  let guids: (string | null)[] | undefined; // an element that was made again has another number
  return ({ W, api, mid }) => {
    const w = new ModelWriter(W, api, mid!);
    guids ??= ids.map((id) => w.guidOf(id));
    const now = ids.map((id, i) => (w.file.has(id) ? id : (w.productByGuid(guids![i]) ?? id)));
    const { removed, refused, journal } = new IfcElements(w).remove(now);
    if (!removed.length) refuse(`edit.refused.${refused[0]?.why || 'not-element'}`);
    return { id: null, ids: removed, journal };
  };
}
