/// Whether a view shows its trims. The views that hide them are listed on the project.

import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { ownSet } from '../../write/own-sets';

const PSET = 'Orvane_TrimViews';

const hiddenIn = (w: ModelWriter): string[] => (ownSet(w, w.index.ofType('IFCPROJECT')[0] ?? 0, PSET)?.text('Hidden') ?? '').split('|').filter(Boolean);

export const trimsHidden = (w: ModelWriter, view: string): boolean => hiddenIn(w).includes(view);

export const showTrims = (view: string, on: boolean) =>
  op((w) => {
    const others = hiddenIn(w).filter((each) => each !== view);
    w.upsertPset(w.index.ofType('IFCPROJECT')[0], PSET, [['Hidden', 'IFCTEXT', (on ? others : [...others, view]).join('|')]]);
    return { id: null, ids: [] };
  });
