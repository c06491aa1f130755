/// Putting a model on the map: the values of its map conversion, worked out and checked. Nothing here throws; what
/// is wrong comes back as a problem with its values.

import type { Severity } from '../../../shell/context';
import { t } from '../../../shell/texts/i18n';
import { byCode, gridOf, inArea, lonLatOf, transformer, WGS84, type Definition, type Place } from '../systems/crs';
import { isLinear, METRES_PER, type CrsUnit, type SystemRecord } from '../systems/system';
import type { ConversionRecord } from './georef-model';

export type GeorefCode = 'area' | 'grid' | 'noshift' | 'approx.unknown' | 'approx' | 'outside' | 'projected' | 'latlon' | 'numbers' | 'scale';

export interface GeorefProblem {
  code: GeorefCode;
  severity: Exclude<Severity, 'info'> | 'note';
  values: Record<string, string | number>;
  text: string;
}

type Which = 'file' | 'model' | '';
type Known = Definition & { name: string; code?: number | null };

function problem(code: GeorefCode, severity: GeorefProblem['severity'], values: GeorefProblem['values'] = {}): GeorefProblem {
  return { code, severity, values, text: t(`georef.p.${code}`, values) };
}

const to6 = (value: number) => Number(value.toFixed(6)) || 0; // no negative zero
const to12 = (value: number) => Number(value.toFixed(12)) || 0;

// ---- checks

/// Whether a place lies where a system is meant to be used.
export function areaProblems({ name, code }: Known, lon: number, lat: number, which: Which = ''): GeorefProblem[] {
  const area = byCode(code)?.area;
  if (!area || inArea(area, [lon, lat])) return [];
  const { west: w, south: s, east: e, north: n } = area;
  return [problem('area', 'warning', { name, code: code!, lon: to6(lon), lat: to6(lat), w, s, e, n, which })];
}

/// What tells whether two definitions have the same datum. NAD83 is one of its own: nobody shifts it, yet it lies a
/// few metres off WGS 84.
export function datumKey(definition: string): string {
  const value = (name: string, flags = '') => new RegExp(`\\+${name}=(\\S+)`, flags).exec(definition)?.[1];
  const grid = value('nadgrids');
  if (grid) return `grid:${grid}`;
  const shift = value('towgs84')?.split(',').map(Number);
  if (shift) return shift.every((each) => Math.abs(each) < 1e-9) ? 'wgs' : `tw:${shift.join(',')}`;
  const datum = value('datum', 'i')?.toLowerCase();
  if (datum) return datum === 'nad83' ? 'nad83' : datum === 'wgs84' ? 'wgs' : `datum:${datum}`;
  const ellipsoid = value('ellps', 'i')?.toLowerCase() ?? '';
  return /^(grs80|wgs84)$/.test(ellipsoid) ? 'wgs' : `none:${ellipsoid}`;
}

/// What is to be said of the datum shift from one system to another.
export function shiftProblems(from: Known, to: Known): GeorefProblem[] {
  const sides = [from, to].map((system) => ({ system, key: datumKey(system.proj4) }));
  if (sides[0].key === sides[1].key) return [];
  // no grid can be loaded yet; the catalogue has none that needs one
  const grids = sides.filter(({ key }) => key.startsWith('grid:') && key !== 'grid:@null');
  if (grids.length) return grids.map(({ system, key }) => problem('grid', 'error', { name: system.name, grid: key.slice(5) }));
  const without = sides.find(({ key }) => key.startsWith('none:'));
  if (without) return [problem('noshift', 'warning', { name: without.system.name })];
  const accuracies = sides.map(({ system, key }) => (key === 'wgs' ? 0 : (byCode(system.code)?.shiftAccuracy ?? (key === 'nad83' ? 4 : null))));
  const names = { from: from.name, to: to.name };
  if (accuracies.includes(null)) return [problem('approx.unknown', 'warning', names)];
  const acc = Math.max(...accuracies.map(Number));
  return [problem('approx', acc > 0.1 ? 'warning' : 'note', { ...names, acc })];
}

// ---- values

export type Failed = { error: GeorefProblem; problems: [] };
export const isFailed = (result: object): result is Failed => 'error' in result;
const failed = (...of: Parameters<typeof problem>): Failed => ({ error: problem(...of), problems: [] });

export function originFromLonLat(crs: SystemRecord | null, lon: number, lat: number): Failed | { eastings: number; northings: number; problems: GeorefProblem[] } {
  if (!crs || crs.unit === 'deg') return failed('projected', 'error');
  if (!(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) return failed('latlon', 'error');
  try {
    const [eastings, northings] = gridOf(crs, [lon, lat]).map(to6);
    return { eastings, northings, problems: [...areaProblems(crs, lon, lat, 'model'), ...shiftProblems(WGS84, crs)] };
  } catch {
    return failed('outside', 'error', { name: crs.name });
  }
}

export interface ConversionInput {
  crs: SystemRecord | null;
  eastings: number;
  northings: number;
  height?: number;
  rotationDeg?: number; // of the model's x axis from grid east, counter-clockwise
  scale?: number | string | null; // map units per file unit; the units' own ratio when empty
  fileUnitM?: number;
}

export function makeConversion(input: ConversionInput): Failed | { conv: ConversionRecord; lonlat: Place; problems: GeorefProblem[] } {
  const { crs, eastings, northings, height = 0, rotationDeg = 0, scale, fileUnitM = 1 } = input;
  if (!crs || crs.unit === 'deg') return failed('projected', 'error');
  const unitScale = fileUnitM / (isLinear(crs.unit) ? METRES_PER[crs.unit] : 1);
  const k = scale === undefined || scale === null || scale === '' ? unitScale : Number(scale);
  const numbers = [eastings, northings, height, rotationDeg].map(Number);
  if (!numbers.every(Number.isFinite)) return failed('numbers', 'error');
  const ratio = k / unitScale;
  if (!(k > 0 && ratio <= 1000.0000001 && ratio >= 0.00099999999)) return failed('scale', 'error', { scale: k });
  if (Math.abs(numbers[0]) > 1e9 || Math.abs(numbers[1]) > 1e9) return failed('numbers', 'error');
  const turn = (numbers[3] * Math.PI) / 180;
  const conv: ConversionRecord = {
    Eastings: to6(numbers[0]),
    Northings: to6(numbers[1]),
    OrthogonalHeight: to6(numbers[2]),
    XAxisAbscissa: to12(Math.cos(turn)),
    XAxisOrdinate: to12(Math.sin(turn)),
    Scale: k,
  };
  try {
    const lonlat = lonLatOf(crs, [conv.Eastings, conv.Northings]);
    return { conv, lonlat, problems: areaProblems(crs, ...lonlat, 'model') };
  } catch {
    return failed('outside', 'error', { name: crs.name });
  }
}

/// True north in the model's own x and y. Away from a grid's central meridian it isn't grid north.
export function trueNorth(conv: ConversionRecord, crs: SystemRecord): [number, number] | null {
  try {
    const [lon, lat] = lonLatOf(crs, [conv.Eastings, conv.Northings]);
    const grid = transformer(WGS84, crs);
    const [a, b] = [grid(lon, lat), grid(lon, lat + 1e-4)];
    const angle = Math.atan2(b[1] - a[1], b[0] - a[0]) - Math.atan2(conv.XAxisOrdinate, conv.XAxisAbscissa);
    const north: [number, number] = [to12(Math.cos(angle)), to12(Math.sin(angle))];
    return north.every(Number.isFinite) ? north : null;
  } catch {
    return null;
  }
}

/// Degrees by which a direction on one grid has to be turned to be the same on another; NaN where a grid doesn't reach.
export function turnBetween(from: SystemRecord, to: SystemRecord, place: Place): number {
  const [before, after] = [from, to].map((crs) => {
    try {
      const [Eastings, Northings] = gridOf(crs, place);
      const [x, y] = trueNorth({ Eastings, Northings, OrthogonalHeight: 0, XAxisAbscissa: 1, XAxisOrdinate: 0, Scale: 1 }, crs) ?? [NaN, NaN];
      return (Math.atan2(y, x) * 180) / Math.PI;
    } catch {
      return NaN;
    }
  });
  return after - before;
}

/// The attributes of IfcProjectedCRS, and the unit of its coordinates.
export interface ProjectedCrs {
  Name: string;
  Description: string | null;
  GeodeticDatum: string | null;
  MapProjection: string | null;
  MapZone: string | null;
  unit: CrsUnit;
}

const PROJ_NAME: Readonly<Record<string, string>> = {
  tmerc: 'Transverse Mercator', merc: 'Mercator', lcc: 'Lambert Conformal Conic', omerc: 'Oblique Mercator', somerc: 'Swiss Oblique Mercator',
  sterea: 'Oblique Stereographic', stere: 'Polar Stereographic', krovak: 'Krovak', cass: 'Cassini-Soldner', aea: 'Albers Equal Area',
  laea: 'Lambert Azimuthal Equal Area', nzmg: 'New Zealand Map Grid', poly: 'Polyconic', cea: 'Cylindrical Equal Area',
};

export function projectedCrsFields({ code, name: own, proj4, unit }: SystemRecord): ProjectedCrs {
  const name = byCode(code)?.name ?? own ?? '';
  const value = (parameter: string) => new RegExp(`\\+${parameter}=(\\S+)`).exec(proj4)?.[1];
  const [, datum, grid] = /^(.*?) \/ (.*)$/.exec(name) ?? [];
  const projection = value('proj');
  const utm = /\bUTM\b/i.test(name) || projection === 'utm';
  const named = /zone\s+(\d+)\s*([NS]\b)?/i.exec(name);
  const zone = named ? named[1] + (named[2] ?? '').toUpperCase() : value('zone') && value('zone') + (/\+south\b/.test(proj4) ? 'S' : 'N');
  return {
    Name: code ? `EPSG:${code}` : own.slice(0, 255),
    Description: name.slice(0, 255) || null,
    GeodeticDatum: (datum !== undefined ? datum.replace(/\s/g, '') : (value('datum') ?? value('ellps') ?? '').toUpperCase()) || null,
    MapProjection: utm ? 'UTM' : projection ? (PROJ_NAME[projection] ?? projection) : null,
    MapZone: (utm && zone) || (grid ?? '').trim().slice(0, 120) || null,
    unit,
  };
}

