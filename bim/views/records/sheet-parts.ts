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
  rev: string; // empty since the last issue
  note: string; // what changed
}

/// Those behind the north arrow stand by themselves, on covers mostly: the list of all sheets, the project's name with its
/// address and client, and whose library items the project uses.
export const MARK_TYPES = ['revtable', 'scalebar', 'north', 'sheetlist', 'project', 'credits'] as const;

export interface SheetMark {
  id: string;
  type: (typeof MARK_TYPES)[number];
  view?: number; // the placed view that a scale bar or north arrow belongs to
  x?: number; // beside what it belongs to when absent
  y?: number;
  order?: 'top' | 'bottom'; // where the newest row of a revision table stands
  max?: number; // its most rows
}

export const MAX_CLOUDS = 200;
const MAX_CLOUD_POINTS = 500;
const MAX_MARKS = 100;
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

const hundredths = (value: number) => Math.round(value * 100) / 100;

/// Ids by which the parts of a sheet are told apart, the later of two equal ones made longer.
function idsFor(prefix: string): (given: unknown, i: number) => string {
  const taken = new Set<string>();
  return (given, i) => {
    let id = line(given, 40) || `${prefix}${i + 1}`;
    while (taken.has(id)) id += 'x';
    taken.add(id);
    return id;
  };
}

export function cleanClouds(raw: unknown): Cloud[] {
  const idOf = idsFor('c');
  return listOf(raw).slice(0, MAX_CLOUDS).flatMap((each, i) => {
    const { id: given, points, rev, note } = recordOf(each);
    const id = idOf(given, i);
    const corners = listOf(points).slice(0, MAX_CLOUD_POINTS).flatMap((point): [number, number][] => {
      const [x, y] = listOf(point);
      return Number.isFinite(x) && Number.isFinite(y) ? [[hundredths(x as number), hundredths(y as number)]] : [];
    });
    return corners.length >= 3 ? [{ id, points: corners, rev: line(rev, 12), note: line(note, 300) }] : [];
  });
}

export const cleanCloudShow = (raw: unknown): string => line(raw, 20) || 'current';

export function cleanMarks(raw: unknown): SheetMark[] {
  const idOf = idsFor('m');
  return listOf(raw).slice(0, MAX_MARKS).flatMap((each, i): SheetMark[] => {
    const { id: given, type, view, x, y, order, max } = recordOf(each);
    const id = idOf(given, i);
    const kind = MARK_TYPES.find((name) => name === type);
    if (!kind) return [];
    const at = Number.isFinite(x) && Number.isFinite(y) ? { x: hundredths(x as number), y: hundredths(y as number) } : {};
    if (kind === 'sheetlist' || kind === 'project' || kind === 'credits') return [{ id, type: kind, ...at }];
    if (kind !== 'revtable') return [{ id, type: kind, view: Math.round(within(finite(view, 0), 0, 999)), ...at }];
    return [{ id, type: kind, ...at, order: order === 'bottom' ? 'bottom' : 'top', max: Math.round(within(finite(max, 8), 1, 60)) }];
  });
}

export function cleanSymbolPlace(raw: unknown): { x: number; y: number } | null {
  const { x, y } = recordOf(raw);
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : null;
}

export function cleanLegendFit(raw: unknown): { max: number } | null {
  const { max } = recordOf(raw);
  return Number.isFinite(max) ? { max: within(max as number, 0, 5000) } : null;
}
