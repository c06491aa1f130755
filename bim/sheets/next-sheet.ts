/// What a new sheet begins with.

import { isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import type { Sheet } from '../views/records/sheets';
import { naturally } from '../write/rows';

/// A new sheet goes on from the last one: its paper, its title block and what that always says.
export function nextSheet(sheets: readonly Sheet[], office: string): Omit<Sheet, 'id'> {
  const last = [...sheets].sort((a, b) => naturally(a.number, b.number)).at(-1);
  const usual = office || (isMetric(displayUnit()) ? 'a3' : 'tabloid');
  const { revision: _, date: __, ...fields } = last?.fields ?? {};
  return { number: last ? after(last.number) : 'A-101', title: '', paper: last?.paper ?? usual, titleBlock: last?.titleBlock ?? 'strip', fields, views: [] };
}

/// "A-102" after "A-101".
const after = (number: string): string => number.replace(/\d+$/, (digits) => String(Number(digits) + 1).padStart(digits.length, '0'));
