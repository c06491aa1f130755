/// A row of the properties panel with one length.

import type { PropertyRow } from '../../core/state';
import { fmtLen, parseLen, unitMark } from '../../core/units';
import type { DrawKit } from '../draw/kit';

/// `edit` hears of what is typed when it is long enough.
export const lengthRow = ({ t, units, status }: Pick<DrawKit, 't' | 'units' | 'status'>) => (label: string, value: number, edit: (mm: number) => unknown, least = 0): PropertyRow => ({
  label: t(label),
  value: fmtLen(value, units),
  unit: units === 'ftin' ? '' : unitMark(units),
  edit(text) {
    const mm = parseLen(text, units);
    if (Number.isFinite(mm) && mm >= least) edit(mm);
    else status(t('model.err.length'), true);
  },
});
