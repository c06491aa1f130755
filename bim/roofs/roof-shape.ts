/// Roofs that are not simply pitched: barrels and mansards. Their settings stand in the roof's own set, and give
/// the slope of its edges as bands from the eaves up.

import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';
import { fieldRows, label, length, readFields, real, type OwnSet } from '../write/own-sets';
import type { SlopeBand } from './roof-plan';

export interface RoofShape {
  kind: 'barrel' | 'mansard';
  rise: number; // mm, of a barrel
  springs: 'long' | 'short'; // the sides it springs from
  lower: number; // degrees, of a mansard
  upper: number;
  brk: number; // mm, height of the mansard's break
  barsAlong: number; // mm between glazing bars; 0 for none
  barsAcross: number;
  barW: number;
  barD: number;
}

export const SHAPE_FIELDS = {
  kind: label('Shape'), // a single blank for a pitched roof
  rise: length('ShapeRise', null),
  springs: label('ShapeSprings'),
  lower: { ...real('ShapeLower', null), write: (value: number | null) => Number(value) },
  upper: { ...real('ShapeUpper', null), write: (value: number | null) => Number(value) },
  brk: length('ShapeBreak', null),
  barsAlong: length('BarsAlong', null),
  barsAcross: length('BarsAcross', null),
  barW: length('BarWidth', null),
  barD: length('BarDepth', null),
};

const DEFAULTS = { rise: 1500, lower: 70, upper: 20, brk: 2400, barsAlong: 0, barsAcross: 0, barW: 50, barD: 80 };

/// A usable shape, or null for a pitched roof.
export function readShape(raw: unknown): RoofShape | null {
  const given = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
  const kind = String(given.kind ?? '').trim();
  if (kind !== 'barrel' && kind !== 'mansard') return null;
  const numbers = Object.entries(DEFAULTS).map(([name, missing]) => {
    const value = given[name];
    return [name, value === null || value === undefined || value === '' || !Number.isFinite(Number(value)) ? missing : Number(value)];
  });
  return { kind, springs: given.springs === 'short' ? 'short' : 'long', ...(Object.fromEntries(numbers) as typeof DEFAULTS) };
}

export const shapeOfPset = (set: OwnSet): RoofShape | null => readShape(readFields(set, SHAPE_FIELDS));

/// What the roof's set says of a shape; a pitched roof says one blank.
export const shapeRows = (w: ModelWriter, shape: RoofShape | null): Row[] => fieldRows(w, SHAPE_FIELDS, shape ?? { kind: ' ' });

const ARC_STEPS = 16;

/// The slopes of a barrel's side: the chords of an arc of the given rise over the span.
export function barrelBands(rise: number, span: number): SlopeBand[] {
  const radius = (rise * rise + (span / 2) ** 2) / (2 * rise);
  const half = rise > span / 2 ? Math.PI - Math.asin(span / 2 / radius) : Math.asin(Math.min(1, span / 2 / radius));
  const at = (i: number) => half * (1 - i / ARC_STEPS);
  const height = (i: number) => radius * (Math.cos(at(i)) - Math.cos(half));
  return Array.from({ length: ARC_STEPS }, (_, i): SlopeBand => {
    const run = radius * (Math.sin(at(i)) - Math.sin(at(i + 1)));
    return { to: i === ARC_STEPS - 1 ? Infinity : height(i + 1), slope: (height(i + 1) - height(i)) / Math.max(run, 1e-3) };
  });
}
