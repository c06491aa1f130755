/// The project's sheets: what stands on each and where. Places are millimetres from the paper's lower left corner,
/// y upwards.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { MOST_SCALE } from './plan-settings';
import { finite, freeName, line, listOf, parsed, readRows, recordOf, rowTexts, within, writeRows, type Stored } from '../../write/rows';
import {
  cleanCalcPlaced, cleanClouds, cleanCloudShow, cleanLegendFit, cleanMarks, cleanPlaced, cleanSymbolPlace,
  type CalcBlock, type Cloud, type NoteBlock, type SheetMark,
} from './sheet-parts';

export interface PlacedView {
  kind: string; // "plan", "rcp", "callout", "drafting", "elevation", "section", "schedule" and others
  ref: string; // which view of that kind
  x: number; // its centre
  y: number;
  ratio: number; // 1 : ratio; 0 to fit
  locked?: true;
}

export interface SheetExtras {
  ownNotes?: NoteBlock[];
  calcBlocks?: CalcBlock[];
  symbolLegend?: { x: number; y: number };
  legendFit?: { max: number };
  clouds?: Cloud[];
  cloudShow?: string; // absent for "current"
  marks?: SheetMark[];
}

export interface Sheet extends SheetExtras {
  id: string;
  number: string;
  title: string;
  paper: string;
  titleBlock: string;
  fields: Record<string, string>; // of the title block
  views: PlacedView[]; // a placed view is named by its place in this list
  legend?: unknown[];
  legendTitle?: string;
}

export interface SheetPosition {
  id: string;
  name: string;
  slots: { x: number; y: number; ratio: number }[];
}

export const SHEETS_PSET = 'Orvane_Sheets';
/**
 * Shares the property set with the sheets; IS_SHEET_ID keeps this row from being read or deleted
 * as a sheet.
 */
const POSITIONS_ROW = 'positions';
export const MAX_POSITIONS = 100;
export const IS_SHEET_ID = /^sheet-\d+$/;

/**
 * Sorts by the number after the hyphen, so sheet-10 follows sheet-9.
 */
const number = (id: string) => Number(id.slice(id.indexOf('-') + 1));

export function readSheets(w: ModelWriter): Sheet[] {
  return [...readRows(w, SHEETS_PSET)]
    .filter(([id]) => IS_SHEET_ID.test(id))
    .map(([id, row]) => ({ id, ...cleanSheet(row) }))
    .sort((a, b) => number(a.id) - number(b.id));
}

/**
 * Brings a record into the shape of a sheet, both on reading and before saving. Missing paper and
 * title block become "a3" and "strip", and fields of the title block that are not text are
 * dropped.
 */
function cleanSheet(row: Stored): Omit<Sheet, 'id'> {
  const fields = Object.entries(recordOf(row.fields)).filter((field): field is [string, string] => typeof field[1] === 'string');
  const { legend, legendTitle } = row;
  return {
    number: line(row.number, 40),
    title: line(row.title, 200),
    paper: line(row.paper) || 'a3',
    titleBlock: line(row.titleBlock) || 'strip',
    fields: Object.fromEntries(fields.slice(0, 100)),
    views: cleanViews(row.views),
    ...(Array.isArray(legend) && { legend }),
    ...(typeof legendTitle === 'string' && { legendTitle }),
    ...sheetExtras(row),
  };
}

const cleanViews = (raw: unknown): PlacedView[] =>
  listOf(raw).slice(0, 500).flatMap((each) => {
    const { kind, ref, x, y, ratio, locked } = recordOf(each);
    // An empty ref is let through; placedViewTarget answers "none" for it. Entries dropped here
    // move the later ones up, so places in the list count after cleaning.
    if (typeof kind !== 'string' || typeof ref !== 'string' || !kind) return [];
    return [{ kind, ref, x: finite(x, 0), y: finite(y, 0), ratio: within(finite(ratio, 0), 0, MOST_SCALE), ...(locked === true && { locked }) }];
  });

/// A sheet's further parts, each only when there is something in it.
export function sheetExtras(row: Stored): SheetExtras {
  // Everything is cleaned first and then judged, so a list whose entries all prove unusable leaves
  // no key behind. The choice of clouds to show is kept only beside clouds and when it differs
  // from "current".
  const [ownNotes, calcBlocks, clouds, marks] = [cleanPlaced(row.ownNotes), cleanCalcPlaced(row.calcBlocks), cleanClouds(row.clouds), cleanMarks(row.marks)];
  const [symbolLegend, legendFit, cloudShow] = [cleanSymbolPlace(row.symbolLegend), cleanLegendFit(row.legendFit), cleanCloudShow(row.cloudShow)];
  return {
    ...(ownNotes.length && { ownNotes }),
    ...(calcBlocks.length && { calcBlocks }),
    ...(symbolLegend && { symbolLegend }),
    ...(legendFit && { legendFit }),
    ...(clouds.length && { clouds }),
    ...(clouds.length && cloudShow !== 'current' && { cloudShow }),
    ...(marks.length && { marks }),
  };
}

/**
 * The names that a save replaces. A new field of a sheet belongs here as well: otherwise its old
 * value would be carried over as foreign, and clearing it would have no effect.
 */
const FIELDS = new Set([
  'id', 'number', 'title', 'paper', 'titleBlock', 'fields', 'views', 'legend', 'legendTitle', 'legendFit', 'symbolLegend', 'ownNotes', 'calcBlocks', 'clouds', 'cloudShow', 'marks',
]);

/// Writes a whole sheet; without an id it is a new one. What other features keep in the record stays. The number of a removed sheet is not given out again:
/// issues and sheet sets may still name it.
export function saveSheet(sheet: Partial<Sheet>) {
  // Copies the sheet at the time of the call, so later changes by the caller don't reach the
  // operation.
  const { id: given, ...row } = structuredClone(sheet);
  return op((w) => {
    const before = given === undefined ? {} : (readRows(w, SHEETS_PSET).get(given) ?? refuse('model.err.sh.gone'));
    const others = Object.fromEntries(Object.entries(before).filter(([name]) => !FIELDS.has(name)));
    const id = given ?? freeName('sheet', rowTexts(w, SHEETS_PSET).keys());
    return { ...writeRows(w, SHEETS_PSET, [[id, { ...others, ...cleanSheet(row) }]]), sheet: id };
  });
}

export const deleteSheet = (id: string) =>
  op((w) => {
    if (!IS_SHEET_ID.test(id) || !readRows(w, SHEETS_PSET).has(id)) refuse('model.err.sh.gone');
    return writeRows(w, SHEETS_PSET, [[id, null]]);
  });

// Placed views

export type PlacedTarget = { key: string; kind: string } | { reason: 'copy' | 'none' };

/// The kind of views from above a corner. They stand on sheets only.
export const AXONOMETRY = 'axonometry';

/// The view that a placed view shows, or why it can't be opened: a frozen copy of a drawing stands for none.
export function placedViewTarget({ kind, ref }: Pick<PlacedView, 'kind' | 'ref'>): PlacedTarget {
  // The ref of a schedule is already the whole key, while others are put together: kind "plan"
  // with ref "abc" gives "plan:abc".
  if (kind === 'copy') return { reason: 'copy' };
  if (!ref || kind === AXONOMETRY) return { reason: 'none' };
  return kind === 'schedule' ? { key: ref, kind } : { key: `${kind}:${ref}`, kind };
}

export interface OnSheet {
  sheetId: string;
  number: string;
  name: string;
  placedId: number;
}

/**
 * Finds each place where a view stands. A view placed twice on one sheet gives two entries, told
 * apart by placedId, its index in the sheet's views.
 */
export function sheetsOfView(sheets: readonly Sheet[] | { sheets: readonly Sheet[] }, key: string | null): OnSheet[] {
  const all = 'sheets' in sheets ? sheets.sheets : sheets;
  if (!key) return [];
  return all.flatMap(({ id, number: no, title, views }) =>
    views.flatMap((view, placedId) => {
      const target = placedViewTarget(view);
      return 'key' in target && target.key === key ? [{ sheetId: id, number: no ?? '', name: title ?? '', placedId }] : [];
    }),
  );
}

/**
 * A shift in millimetres from where the view stands now, not a new place.
 */
export interface SheetMove {
  sheet: string;
  i: number; // the placed view
  dx: number;
  dy: number;
}
export interface SheetLock {
  sheet: string;
  i: number;
  locked: boolean;
}

const hundredths = (value: number) => Math.round(value * 100) / 100;

/**
 * Applies moves and locks to any number of sheets in one operation. Sheets and indices that don't
 * exist are skipped without a refusal.
 */
export function moveSheetViews(moves: readonly SheetMove[], locks: readonly SheetLock[] = []) {
  const given = structuredClone({ moves, locks });
  return op((w) => {
    // The cleaned sheets supply the views to change, the rows everything else, so the rest of a
    // record is written back as it was read.
    const [rows, sheets] = [readRows(w, SHEETS_PSET), new Map(readSheets(w).map((sheet) => [sheet.id, sheet]))];
    let moved = 0;
    // Each sheet is taken once, however many moves and locks name it, and so gives one row with
    // all its changes.
    const changed = [...new Set([...given.moves, ...given.locks].map(({ sheet }) => sheet))].flatMap((id): [string, object][] => {
      const [row, views] = [rows.get(id), sheets.get(id)?.views];
      if (!row || !views) return [];
      for (const { i, dx, dy } of given.moves.filter(({ sheet }) => sheet === id)) {
        if (!views[i]) continue;
        // Starts from the result of the move before, so two moves of one view add up: 10 and then
        // 5 shift it by 15. A shift that is no finite number counts as 0.
        views[i] = { ...views[i], x: hundredths(views[i].x + finite(dx, 0)), y: hundredths(views[i].y + finite(dy, 0)) };
        moved++;
      }
      for (const { i, locked } of given.locks.filter(({ sheet }) => sheet === id)) {
        if (!views[i]) continue;
        // The old lock comes off first, so an unlocked view has no such key at all instead of a
        // false one.
        const { locked: _, ...free } = views[i];
        views[i] = locked === true ? { ...free, locked } : free;
      }
      return [[id, { ...row, views }]];
    });
    return { ...writeRows(w, SHEETS_PSET, changed), moved };
  });
}

// Positions: the places that the views of a sheet can take

export const readSheetPositions = (w: ModelWriter): SheetPosition[] => cleanPositions(recordOf(parsed(rowTexts(w, SHEETS_PSET).get(POSITIONS_ROW) ?? '')).list);

/**
 * Drops positions without a proper id and names those without a name by their id.
 */
export const cleanPositions = (raw: unknown): SheetPosition[] =>
  listOf(raw).slice(0, MAX_POSITIONS).flatMap((each) => {
    const { id, name, slots } = recordOf(each);
    if (typeof id !== 'string' || !/^pos-\d+$/.test(id)) return [];
    // An unusable slot becomes zeros instead of being left out, so the slots after it keep their
    // index.
    const places = listOf(slots).slice(0, 100).map((slot) => {
      const { x, y, ratio } = recordOf(slot);
      return { x: finite(x, 0), y: finite(y, 0), ratio: within(finite(ratio, 0), 0, MOST_SCALE) };
    });
    return [{ id, name: line(name) || id, slots: places }];
  });

/**
 * Replaces the whole list: stored positions that are not given are gone afterwards.
 */
export function saveSheetPositions(list: readonly Partial<SheetPosition>[]) {
  const given = structuredClone(list).slice(0, MAX_POSITIONS);
  return op((w) => {
    // Ids in the stored list count as taken too, so a new position doesn't get the id of one that
    // this save removes.
    const taken = new Set([...readSheetPositions(w), ...given].flatMap(({ id }) => id ?? []));
    const named = given.map((position) => {
      const id = position.id || freeName('pos', taken);
      taken.add(id);
      return { ...position, id };
    });
    // Cleaning has to follow the naming, since it would throw out new positions that have no id
    // yet.
    const positions = cleanPositions(named);
    return { ...writeRows(w, SHEETS_PSET, [[POSITIONS_ROW, positions.length ? { list: positions } : null]]), positions };
  });
}
