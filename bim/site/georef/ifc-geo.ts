/// Where a model says that it stands on the earth: on a map grid, or at least near a longitude and latitude.

import type { IfcAPI } from '../../ifc/api';
import { apply, invert, mul, rotation, scaling, translation, type Matrix, type Vec, type Vec3 } from '../../ifc/geometry/math';
import { viewerToModel } from '../../plan/scene/storey-plans';
import { siteOf } from '../../model/site';
import { ModelWriter } from '../../write/writer';
import { isLinear, METRES_PER, type StoredSystem, type SystemRecord } from '../systems/system';
import { mapUnitOf, readConversion, readModelCrs, type ConversionRecord } from './georef-model';

export interface MapReference {
  kind: 'map';
  crs: { name: string; code: number | null; record: StoredSystem | null };
  matrix: Matrix; // from file units to map units
  mapUnitM: number; // m
  fileUnitM: number;
}

export interface SiteReference {
  kind: 'site';
  lat: number; // degrees, WGS 84
  lon: number;
  elev: number; // m
  origin: Vec3; // what the latitude and longitude describe, in file units
  north: [x: number, y: number]; // true north in the model's plan
  fileUnitM: number;
}

export type GeorefRecord = MapReference | SiteReference;

/// The model's place on the map, else its site's place on the earth, else null.
export function readGeoref(api: IfcAPI, mid: number): GeorefRecord | null {
  const w = new ModelWriter(null, api, mid);
  const fileUnitM = w.unitMm / 1000;
  const found = readConversion(api, mid);
  if (found) {
    const { fields, conv } = found;
    const record = readModelCrs(w);
    const name = String(fields.Name ?? record?.Name ?? '');
    const code = /^\s*EPSG\s*:+\s*(\d+)\s*$/i.exec(name)?.[1];
    const mapUnitM = mapUnitOf(w, found);
    return { kind: 'map', crs: { name, code: code ? Number(code) : null, record }, matrix: conversionMatrix(conv, fileUnitM / mapUnitM), mapUnitM, fileUnitM };
  }
  const site = siteOf(api, mid);
  if (!site) return null;
  const [line] = w.index.ofType('IFCSITE');
  const place = w.read.placement(w.read.r(line, 'ObjectPlacement'));
  return { kind: 'site', lat: site.lat, lon: site.lon, elev: site.elevation, origin: [place[12], place[13], place[14]], north: site.north, fileUnitM };
}

/// `unitScale` is the length of a file unit in map units. The standard's `Scale` turns file units into map units, so
/// it holds that length already. Files that state the bare map scale, none, or the length upside down are read as
/// they are meant: a building stands on its map within a few percent of its true size.
export function conversionMatrix(conv: ConversionRecord, unitScale: number): Matrix {
  const off = (k: number) => Math.abs(Math.log(k / unitScale));
  const k = [conv.Scale, conv.Scale * unitScale, 1 / conv.Scale].reduce((best, each) => (off(each) < off(best) - 0.01 ? each : best));
  const turn = rotation([0, 0, 1], Math.atan2(conv.XAxisOrdinate, conv.XAxisAbscissa));
  const [fx, fy, fz] = conv.factors ?? [1, 1, 1];
  return mul(translation(conv.Eastings, conv.Northings, conv.OrthogonalHeight), mul(turn, scaling(k * fx, k * fy, k * fz)));
}

/// A point in file units as easting, northing and height in metres.
export function fileToMap({ matrix, mapUnitM }: MapReference, [x, y, z = 0]: Vec): Vec3 {
  const [e, n, h] = apply(matrix, x, y, z);
  return [e * mapUnitM, n * mapUnitM, h * mapUnitM];
}

/// What one of the file's map units measures in a coordinate system: a map in feet may be stated in metres. The two
/// kinds of feet count as one here, since files say "foot" of either and mean the system's own.
export function gridUnits({ mapUnitM }: MapReference, { unit }: Pick<SystemRecord, 'unit'>): number {
  const k = mapUnitM / (isLinear(unit) ? METRES_PER[unit] : 1);
  return Math.abs(k - 1) < 1e-5 ? 1 : k;
}

/// A point in file units as the coordinate system has it.
export function gridPoint(place: MapReference, system: Pick<SystemRecord, 'unit'>, [x, y, z = 0]: Vec): Vec3 {
  const k = gridUnits(place, system);
  const [e, n, h] = apply(place.matrix, x, y, z);
  return [e * k, n * k, h * k];
}

// The WGS 84 ellipsoid.
const A = 6378137; // m
const E2 = 0.0066943799901413165;

/// A point in file units as longitude, latitude (degrees) and height (m), near the site's place.
export function siteLonLat({ lat, lon, elev, origin, north, fileUnitM }: SiteReference, [x, y, z = 0]: Vec): Vec3 {
  const [dx, dy, dz] = [x - origin[0], y - origin[1], z - origin[2]].map((each) => each * fileUnitM);
  const east = dx * north[1] - dy * north[0];
  const up = dx * north[0] + dy * north[1];
  const phi = (lat * Math.PI) / 180;
  // radii of curvature across and along the meridian
  const w = Math.sqrt(1 - E2 * Math.sin(phi) ** 2);
  const [across, along] = [A / w, (A * (1 - E2)) / w ** 3];
  const degrees = 180 / Math.PI;
  return [lon + (east / ((across + elev) * Math.cos(phi))) * degrees, lat + (up / (along + elev)) * degrees, elev + dz];
}

/// An angle as people write it: 47° 22′ 07.10″ N.
export function dms(degrees: number, axis: 'lat' | 'lon'): string {
  const letter = axis === 'lat' ? (degrees < 0 ? 'S' : 'N') : degrees < 0 ? 'W' : 'E';
  const size = Math.abs(degrees);
  let d = Math.floor(size);
  let m = Math.floor((size - d) * 60);
  let s = (size - d - m / 60) * 3600;
  if (s >= 59.995) [s, m] = [0, m + 1];
  if (m >= 60) [m, d] = [0, d + 1];
  return `${d}° ${String(m).padStart(2, '0')}′ ${Math.max(0, s).toFixed(2).padStart(5, '0')}″ ${letter}`;
}

/// One open model between the 3D view's coordinates (m, Y up) and its own (file units, Z up). `placed` is the matrix
/// that it was given in the view, if it was moved there.
export interface ViewPlace {
  api: IfcAPI;
  mid: number;
  placed?: Matrix | null;
}

export function viewerToFile({ api, mid, placed }: ViewPlace): Matrix {
  const w = new ModelWriter(null, api, mid);
  const toFile = mul(scaling(1 / w.unitMm), viewerToModel(w));
  const back = placed && invert(placed);
  return back ? mul(toFile, back) : toFile;
}

export const fileToViewer = (place: ViewPlace): Matrix => invert(viewerToFile(place)) ?? scaling(1);
