/// Element numbers: short numbers by which people name single elements, each used once in a model.

import type { Journal } from '../write/journal';
import type { ModelWriter } from '../write/writer';

export const NUMBER_PSET = 'Orvane_ElementNumber';

/// Gives the elements that a change has made numbers of their own, inside a run.
export function numberCreated(w: ModelWriter, { created }: Pick<Journal, 'created'>): void {
  const elements = created.filter((id) => w.read.is(id, 'IFCELEMENT') && !w.read.is(id, 'IFCFEATUREELEMENT'));
  if (!elements.length) return;
  let next = highest(w) + 1;
  for (const id of elements) {
    if (w.readPset(id, NUMBER_PSET)) continue; // it keeps the number it came with
    w.upsertPset(id, NUMBER_PSET, [['Number', 'IFCINTEGER', next++]]);
  }
}

function highest(w: ModelWriter): number {
  const { maxId } = w.file.ix;
  const sets = w.index.withText('IFCPROPERTYSET', 'Name', NUMBER_PSET);
  const high = (some: number[]) => some.reduce((top, set) => Math.max(top, Number(w.propsOf(set).Number?.value) || 0), 0);
  // those that came with the file are read once
  const first = w.index.derive('elementNumbers', [], () => high(sets.filter((id) => id <= maxId)));
  return Math.max(first, high(sets.filter((id) => id > maxId)));
}
