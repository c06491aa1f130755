/// Columns: they stand at a plan point and reach up to a storey above or to a fixed height.

import type { Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { elementsOf, setBody } from '../write/elements';
import { readLevels, type Level } from '../model/levels';
import { fieldRows, inUse, length, ownSet, readFields } from '../write/own-sets';
import { MEMBER_FIELDS, shapes, topOf, writeMemberData, type Topped } from './members';
import { profileOf, writeSection, type Sectioned } from './sections';

export const COLUMN_PSET = 'Orvane_Column';
const FIELDS = {
  ...MEMBER_FIELDS,
  shape: shapes,
  baseOffset: length('BaseOffset', 0),
  usedHeight: length('UsedHeight', 0), // the top above the storey that it was last written with
};

export interface Column extends Sectioned, Topped {
  id: number;
  guid: string;
  at: Point; // in the storey's plan
  angle: number; // degrees
  shape: 'rect' | 'round' | 'steel' | 'profile';
  material: string;
  baseOffset: number;
  h: number; // its top above the storey now
}

export const COLUMN_DEFAULTS = {
  shape: 'rect' as Column['shape'],
  width: 300,
  depth: 300,
  angle: 0,
  height: 3000,
  topLevel: '',
  topOffset: 0,
  baseOffset: 0,
  section: '',
  profileId: '',
  material: 'concrete',
};
export type ColumnFields = typeof COLUMN_DEFAULTS;

export function readColumns(w: ModelWriter, storey: number | null = null, levels?: readonly Level[]): Column[] {
  if (!inUse(w, COLUMN_PSET)) return [];
  const storeys = levels ?? readLevels(w);
  return elementsOf(w, 'IFCCOLUMN', storey).flatMap((id) => {
    const set = ownSet(w, id, COLUMN_PSET);
    if (!set) return [];
    const { usedHeight: _, profileKey: __, ...fields } = readFields(set, FIELDS);
    const on = storey ?? w.storeyOf(id);
    const member = { ...fields, height: fields.height ?? COLUMN_DEFAULTS.height, storey: on };
    return [{ ...member, id, guid: w.guidOf(id) ?? '', ...placeOf(w, id, on), h: topOf(storeys, member) }];
  });
}

/// Where an element's own placement puts it in its storey's plan.
export function placeOf(w: ModelWriter, id: number, storey: number | null): { at: Point; angle: number } {
  const own = w.read.r(id, 'ObjectPlacement');
  const base = storey === null ? undefined : w.read.r(storey, 'ObjectPlacement');
  if (own === undefined || base === undefined) return { at: [0, 0], angle: 0 };
  const m = w.relMatrix(base, own);
  return { at: [w.round(m[12], 4), w.round(m[13], 4)], angle: w.round((Math.atan2(m[1], m[0]) * 180) / Math.PI, 6) };
}

/// Writes a column's body and data from its record.
export function writeColumn(w: ModelWriter, column: Column): void {
  const { id, at, angle, baseOffset, h } = column;
  const placement = w.read.r(id, 'ObjectPlacement');
  const now = placeOf(w, id, column.storey);
  if (placement !== undefined && (now.at[0] !== at[0] || now.at[1] !== at[1] || now.angle !== angle)) w.movePlacement(placement, at[0], at[1], 0, angle);
  const tall = Math.max(1, h - baseOffset); // a level may have sunk to the column's foot
  setBody(w, id, [w.extrude(writeSection(w, column), baseOffset, tall)]);
  writeMemberData(w, id, 'Column', column, tall);
  w.upsertPset(id, COLUMN_PSET, fieldRows(w, FIELDS, { ...column, usedHeight: h, profileKey: profileOf(w, column)?.key ?? '' }));
}

/// Writes a column again with changed settings, inside a run.
export function changeColumnIn(w: ModelWriter, column: Column, change: Partial<ColumnFields & { at: Point }>): void {
  const next = { ...column, ...change };
  writeColumn(w, { ...next, h: topOf(readLevels(w), next) });
}

/// Writes the columns again whose height or drawn profile has changed, and gives how many.
export function syncColumns(w: ModelWriter): number {
  let count = 0;
  for (const column of readColumns(w)) {
    const set = ownSet(w, column.id, COLUMN_PSET);
    if (!set) continue;
    const profile = profileOf(w, column);
    const stale = Math.abs(FIELDS.usedHeight.read(set) - column.h) > 0.5 || (profile && profile.key !== FIELDS.profileKey.read(set));
    if (!stale) continue;
    writeColumn(w, column);
    count++;
  }
  return count;
}
