/// What stands on a sheet beside its views, made safe whatever a file says. Sizes are millimetres on the paper.

import { finite, line, listOf, recordOf, within } from '../../write/rows';

export interface NoteBlock {
  set: string; // id of a note set
  columns: number;
  x?: number;
  y?: number;
  width?: number;
}
export type CalcBlock = Omit<NoteBlock, 'columns'>;

export interface Cloud {
  id: string;
  points: [number, number][];
  rev: string;
  note: string;
}

export interface SheetMark {
  id: string;
  type: 'revisions' | 'scale' | 'north';
  view?: number; // the placed view that it belongs to
  x: number;
  y: number;
  order?: string;
  max?: number; // rows of a revision table
}

const MOST = 200;
const MAX_COLUMNS = 6;

const place = ({ x, y, width }: Record<string, unknown>) => ({
  ...(Number.isFinite(x) && Number.isFinite(y) && { x: x as number, y: y as number }),
  ...(Number.isFinite(width) && { width: within(width as number, 20, 1200) }),
});

export const cleanPlaced = (raw: unknown): NoteBlock[] =>
  listOf(raw).slice(0, MOST).flatMap((each) => {
    const { set, columns, ...rest } = recordOf(each);
    return typeof set === 'string' && /^notes-\d{1,4}$/.test(set) ? [{ set, columns: Math.round(within(finite(columns, 1), 1, MAX_COLUMNS)), ...place(rest) }] : [];
  });

export const cleanCalcPlaced = (raw: unknown): CalcBlock[] =>
  listOf(raw).slice(0, MOST).flatMap((each) => {
    const { set, ...rest } = recordOf(each);
    return typeof set === 'string' && /^calc-\d{1,4}$/.test(set) ? [{ set, ...place(rest) }] : [];
  });

export const cleanClouds = (raw: unknown): Cloud[] =>
  listOf(raw).slice(0, MOST).flatMap((each, i) => {
    const { id, points, rev, note } = recordOf(each);
    const corners = listOf(points).flatMap((point): [number, number][] => {
      const [x, y] = listOf(point);
      return Number.isFinite(x) && Number.isFinite(y) ? [[x as number, y as number]] : [];
    });
    return corners.length >= 3 ? [{ id: line(id, 30) || `cloud-${i + 1}`, points: corners, rev: line(rev, 20), note: line(note, 400) }] : [];
  });

export const cleanCloudShow = (raw: unknown): string => line(raw, 20) || 'current';

export const cleanMarks = (raw: unknown): SheetMark[] =>
  listOf(raw).slice(0, MOST).flatMap((each, i) => {
    const { id, type, view, x, y, order, max } = recordOf(each);
    const kind = (['revisions', 'scale', 'north'] as const).find((name) => name === type);
    if (!kind) return [];
    const table = kind === 'revisions' && { order: order === 'oldest' ? 'oldest' : 'newest', max: Math.round(within(finite(max, 8), 1, 60)) };
    return [{ id: line(id, 30) || `mark-${i + 1}`, type: kind, ...(Number.isInteger(view) && { view: view as number }), x: finite(x, 0), y: finite(y, 0), ...table }];
  });

export function cleanSymbolPlace(raw: unknown): { x: number; y: number } | null {
  const { x, y } = recordOf(raw);
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : null;
}

export function cleanLegendFit(raw: unknown): { max: number } | null {
  const { max } = recordOf(raw);
  return Number.isFinite(max) ? { max: within(max as number, 0, 5000) } : null;
}
