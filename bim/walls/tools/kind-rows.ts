/// The settings that a kind of door or window has beyond its size, as rows of the properties panel.

import type { PropertyRow } from '../../core/state';
import { fieldsOf, type KindField } from '../openings/kinds';
import type { OpeningType } from '../openings/opening-types';
import type { OpeningDetail } from '../wall';

export interface KindEditor {
  t(key: string, fill?: Record<string, unknown>): string;
  length(label: string, value: number, edit: (mm: number) => unknown, least?: number): PropertyRow;
  refused(why: string): void;
  set(key: keyof OpeningDetail, value: unknown): unknown;
}

export function kindRows(type: OpeningType, detail: OpeningDetail | null, { t, length, refused, set }: KindEditor): PropertyRow[] {
  // bars that are not there have no width
  const fields = fieldsOf(type).filter(({ k }) => k !== 'barWidth' || detail?.barsAcross || detail?.barsUp);
  return fields.map(({ k, label, kind, start, min = 0, max = Infinity, options = [] }: KindField): PropertyRow => {
    // a garage door from before there were such settings is one whole panel
    const value = detail?.[k] ?? (k === 'panels' && !detail ? 1 : start);
    if (kind === 'len') return length(label, Number(value), (mm) => set(k, mm), min);
    if (kind === 'choice') {
      const choices = options.map(([each, text]) => ({ value: each, label: t(text) }));
      return { label: t(label), value: String(value), choices, edit: (text) => set(k, typeof start === 'number' ? Number(text) : text) };
    }
    return {
      label: t(label),
      value: String(value),
      edit(text) {
        const count = text.trim() ? Number(text) : Number.NaN;
        if (Number.isInteger(count) && count >= min && count <= max) set(k, count);
        else refused(t('opening.err.count', { min, max }));
      },
    };
  });
}
