/// The units in which a drawing counts, and numbers as the window shows them.

import type { DrawingModel } from '../../formats/dwg/model';
import { formatLocale } from '../../shell/texts/i18n';

const MARKS: Readonly<Record<number, string>> = { 1: 'in', 2: 'ft', 3: 'mi', 4: 'mm', 5: 'cm', 6: 'm', 7: 'km', 10: 'yd', 14: 'dm' };

/// The mark of the drawing's unit, or an empty text when it names none.
export const unitMark = ({ header }: DrawingModel): string => MARKS[Number(header.INSUNITS) || 0] ?? '';

export function amount(value: number): string {
  const digits = Math.abs(value) >= 1000 ? 1 : Math.abs(value) >= 10 ? 2 : 4;
  return value.toLocaleString(formatLocale(), { maximumFractionDigits: digits });
}
