/// The sunshade and the projection of a window in the model: each in a property set of the window.

import { ownSet } from '../../write/own-sets';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import type { Opening, WallPlan } from '../wall';
import { facesAt } from '../taper';
import { projectSolids, type Projection } from './projecting';
import { cleanShade, shadeSolids, type Shade, type ShadeLength } from './shades';
import { solidItems } from './solids';

export const SHADE_PSET = 'Orvane_Sunshade';
export const PROJECT_PSET = 'Orvane_Projection';

/// The properties that hold lengths, by field.
export const SHADE_LEN: Record<ShadeLength, string> = {
  projection: 'Projection', thickness: 'Thickness', above: 'Above', past: 'Past', depth: 'Depth', blade: 'Blade', spacing: 'Spacing', standoff: 'Standoff',
};
/**
 * Reading and writing share this table, so a length left out here is neither stored nor found
 * again.
 */
export const PROJECT_LEN = {
  out: 'Out', seat: 'Seat', seatIn: 'SeatIn', head: 'Head', over: 'Over', frame: 'Frame', glass: 'Glass',
} satisfies Partial<Record<keyof Projection, string>>;

/**
 * Maps a field of the record to the name of its property; the values are names, not amounts.
 */
type Numbers = Record<string, string>;
type Raw = Record<string, unknown>;

export const readShade = (w: ModelWriter, window: number): (Shade & Raw) | null => cleanShade(read(w, window, SHADE_PSET, SHADE_LEN, { count: 'Count', tilt: 'Tilt', latitude: 'Latitude' })) as (Shade & Raw) | null;
export const readProject = (w: ModelWriter, window: number): Raw | null => read(w, window, PROJECT_PSET, PROJECT_LEN, { angle: 'Angle', panes: 'Panes' });

/**
 * A set without a Kind counts as no record at all. Properties that the set lacks leave their
 * fields undefined instead of 0, so a caller can tell a missing value from a stored zero.
 */
function read(w: ModelWriter, window: number, pset: string, lengths: Numbers, numbers: Numbers): Raw | null {
  const set = ownSet(w, window, pset);
  if (!set?.text('Kind')) return null;
  const found: Raw = { kind: set.text('Kind') };
  // Rounding to six decimals takes off the noise of converted lengths: 1200.0000000002 comes back
  // as 1200.
  for (const [field, name] of Object.entries(lengths)) if (set.has(name)) found[field] = Math.round(set.length(name, 0) * 1e6) / 1e6;
  for (const [field, name] of Object.entries(numbers)) if (set.has(name)) found[field] = set.number(name, 0);
  return found;
}

export const writeShade = (w: ModelWriter, window: number, shade: Raw | null): void =>
  write(w, window, SHADE_PSET, cleanShade(shade) as Raw | null, SHADE_LEN, 'IFCPOSITIVELENGTHMEASURE', [['count', 'Count', 'IFCINTEGER'], ['tilt', 'Tilt', 'IFCREAL'], ['latitude', 'Latitude', 'IFCREAL']]);
/**
 * Unlike a shade, the record is written as it is given, without cleaning. IFCLENGTHMEASURE also
 * admits zero and negative lengths, which IFCPOSITIVELENGTHMEASURE does not.
 */
export const writeProject = (w: ModelWriter, window: number, project: Raw | null): void =>
  write(w, window, PROJECT_PSET, project, PROJECT_LEN, 'IFCLENGTHMEASURE', [['angle', 'Angle', 'IFCREAL'], ['panes', 'Panes', 'IFCINTEGER']]);

/**
 * Brings the stored set in line with the record. A record that is null or has no text as its kind
 * yields no rows, which removes the set; fields that are not numbers are skipped.
 */
function write(w: ModelWriter, window: number, pset: string, record: Raw | null, lengths: Numbers, measure: string, numbers: readonly [field: string, name: string, type: string][]): void {
  const rows: Row[] = [];
  if (typeof record?.kind === 'string') {
    rows.push(['Kind', 'IFCLABEL', record.kind]);
    for (const [field, name] of Object.entries(lengths)) if (typeof record[field] === 'number') rows.push([name, measure, w.round(w.u(record[field]))]);
    for (const [field, name, type] of numbers) if (typeof record[field] === 'number') rows.push([name, type, record[field]]);
  }
  // a set with rows of another kind is made anew; the same one is only brought up to date
  const stored = ownSet(w, window, pset);
  const names = new Set(rows.map(([name]) => name));
  // True when the stored set has a property that the new rows lack, such as a Tilt from before
  // when the record now has no tilt. Kind needs no check, since it is in every set of rows that is
  // not empty.
  const stale = [...Object.values(lengths), ...numbers.map(([, name]) => name)].some((name) => stored?.has(name) && !names.has(name));
  const own = stored && (stale || !rows.length) ? w.own(window, pset) : null;
  // The old set has to go before the rows are written, or the new set would be dropped along with
  // it.
  if (own) w.dropProduct([own.def]);
  if (rows.length) w.upsertPset(window, pset, rows);
}

// Their bodies, which are parts of the window's own

export function thicknessAt(wall: WallPlan, { offset, width }: Pick<Opening, 'offset' | 'width'>): number {
  // In a tapering wall the thickness differs along its length, so it is taken at the middle of the
  // opening: offset 1000 and width 1200 ask for the faces at 1600.
  const { yl, yr } = facesAt(wall, offset + width / 2);
  return yl - yr;
}

export const shadeItems = (w: ModelWriter, opening: Opening, wall: WallPlan): number[] => solidItems(w, shadeSolids(opening.shade, opening, thicknessAt(wall, opening)));
export const projectItems = (w: ModelWriter, opening: Opening, wall: WallPlan): number[] => (opening.project ? solidItems(w, projectSolids(opening.project, opening, thicknessAt(wall, opening))) : []);
