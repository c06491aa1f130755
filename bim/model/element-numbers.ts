/// Element numbers: short numbers by which people name single elements, each used once in a model.

import { highestNumber } from '../write/highest';
import type { Journal } from '../write/journal';
import type { ModelWriter } from '../write/writer';

export const NUMBER_PSET = 'Orvane_ElementNumber';

/// Gives the elements that a change has made numbers of their own, inside a run.
export function numberCreated(w: ModelWriter, { created }: Pick<Journal, 'created'>): void {
  const elements = created.filter((id) => w.read.is(id, 'IFCELEMENT') && !w.read.is(id, 'IFCFEATUREELEMENT'));
  if (!elements.length) return;
  let next = highestNumber(w, NUMBER_PSET, 'Number') + 1;
  for (const id of elements) {
    if (w.readPset(id, NUMBER_PSET)) continue; // it keeps the number it came with
    w.upsertPset(id, NUMBER_PSET, [['Number', 'IFCINTEGER', next++]]);
  }
}
