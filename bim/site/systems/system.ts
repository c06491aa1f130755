/// What is known of a coordinate reference system: the record that the catalogue and the picker hand out, and the
/// form in which a model keeps the one chosen for it. Types and lengths only, so that everybody may import it;
/// the arithmetic stands in `crs.ts`, which brings the projection library with it.

export type LinearUnit = 'm' | 'ft' | 'ftUS';
export type CrsUnit = LinearUnit | 'deg';

export const METRES_PER: Readonly<Record<LinearUnit, number>> = { m: 1, ft: 0.3048, ftUS: 1200 / 3937 };

export const isLinear = (unit: unknown): unit is LinearUnit => typeof unit === 'string' && Object.hasOwn(METRES_PER, unit);
export const isCrsUnit = (unit: unknown): unit is CrsUnit => unit === 'deg' || isLinear(unit);

/// A drawing or a survey in its own coordinates on a projected grid: a local point p lies at
/// `to` + `scale` × R(`rotation`) × (p − `from`).
export interface LocalPlacement {
  scale: number; // grid units per local unit
  rotation: number; // degrees, counter-clockwise
  from: [x: number, y: number];
  to: [easting: number, northing: number];
}

export interface SystemRecord {
  code: number | null; // EPSG; null for a system known by its definition only
  name: string;
  proj4: string; // PROJ parameters, or WKT for a system without a code that was read from it
  unit: CrsUnit;
  local: LocalPlacement | null;
  axes?: 'ws'; // its axes point west and south; coordinates are eastings and northings all the same
  grid?: string; // the datum shift grid that it needs
}

/// As a model keeps it.
export interface StoredSystem {
  Code?: string | number | null;
  Name?: string | null;
  Proj4: string;
  Unit: string;
}
