/// The addresses that map servers are asked by: WMS, WMTS, ArcGIS and tile templates. Every address comes from a person
/// or from a file, so each one is checked before anything is asked: http or https only, and no password inside.

import { refuse } from '../../../base/refusal';

export type Box4 = readonly [minX: number, minY: number, maxX: number, maxY: number]; // in one system

/// A coordinate system as map servers name it.
export interface CrsName {
  code: number; // EPSG
  lonFirst: boolean; // this form promises the x or longitude axis first, whatever the system's own order
  crs84: boolean;
}

const LONGEST = 2000; // characters
const WEB_MERCATOR = 3857;
/// Other numbers under which the spherical Web Mercator goes.
const MERC_CODES = new Set([3587, 3785, 41001, 102100, 102113, 900913]);

const CRS84 = /^(crs:?84|urn:ogc:def:crs:ogc:[\d.]*:crs84|http:\/\/www\.opengis\.net\/def\/crs\/ogc\/[\d.]+\/crs84)$/i;
const EPSG = [/^epsg:(\d{3,6})$/i, /^urn:ogc:def:crs:epsg:[\d.]*:(\d{3,6})$/i, /^https?:\/\/www\.opengis\.net\/def\/crs\/epsg\/[\d.]+\/(\d{3,6})$/i, /^(\d{4,6})$/];

export function codeOfCrs(text: string): CrsName | null {
  const name = text.trim();
  if (CRS84.test(name)) return { code: 4326, lonFirst: true, crs84: true };
  const digits = EPSG.map((form) => form.exec(name)?.[1]).find((found) => found);
  if (!digits) return null;
  const code = Number(digits);
  return { code: MERC_CODES.has(code) ? WEB_MERCATOR : code, lonFirst: /^(epsg:|\d)/i.test(name), crs84: false };
}

/// Systems whose first axis is latitude or northing, by which WMS 1.3.0 and WMTS write their corners. EPSG keeps the
/// numbers from 4001 to 4999 for geographic systems; the projected ones are single decisions of their countries.
const LAT_FIRST: readonly (readonly [from: number, to: number])[] = [
  [4001, 4999], [5451, 5451], [6318, 6318], [6668, 6668], [6706, 6706], [7844, 7844], // geographic
  [2036, 2036], [2044, 2045], [2065, 2065], [2081, 2083], [2105, 2132], [2169, 2170], [2176, 2180], [2193, 2193], [2326, 2442], [2443, 2462], [2523, 2549],
  [2867, 2867], [3006, 3018], [3034, 3035], [3038, 3051], [3058, 3059], [3068, 3068], [3114, 3118], [3126, 3138], [3300, 3301], [3328, 3335], [3346, 3346],
  [3350, 3352], [3366, 3367], [3389, 3390], [3416, 3416], [3764, 3764], [3833, 3847], [5167, 5188], [6669, 6687], [25884, 25884], [27205, 27232], [27391, 27398],
  [28402, 28432], [28462, 28492], [30161, 30179], [31251, 31259], [31275, 31290], [31466, 31469], [31700, 31700],
];

export const isLatFirst = (code: number): boolean => LAT_FIRST.some(([from, to]) => code >= from && code <= to);

// Checks

export function checkUrl(text: string): URL {
  const address = text.trim();
  if (address.length > LONGEST) refuse('basemap.url.long');
  const url = URL.canParse(address) ? new URL(address) : refuse('basemap.url.not');
  if (url.protocol !== 'http:' && url.protocol !== 'https:') refuse('basemap.url.scheme');
  if (url.username || url.password) refuse('basemap.url.creds');
  return url;
}

const PLACEHOLDER = /\{[^{}]*\}/g;

/// The trimmed template of a tile service.
export function checkTemplate(text: string): string {
  const template = text.trim();
  if (!/^https?:\/\//i.test(template)) refuse('basemap.tile.https');
  if (template.length > LONGEST) refuse('basemap.url.long');
  if (!template.includes('{z}') || !template.includes('{x}') || !(template.includes('{y}') || template.includes('{-y}'))) refuse('basemap.tile.xyz');
  for (const [name] of template.matchAll(PLACEHOLDER)) if (!['{z}', '{x}', '{y}', '{-y}', '{s}'].includes(name)) refuse('basemap.tile.placeholder', { name });
  checkUrl(template.replace(PLACEHOLDER, '0'));
  return template;
}

// Requests

/// A number as addresses take it: without an exponent, to a millionth of a millimetre.
const fmtNum = (value: number): string => value.toFixed(9).replace(/\.?0+$/, '').replace(/^-0$/, '0');
const boxText = (box: Box4): string => box.map(fmtNum).join(',');

export interface GetMap {
  url: string;
  version?: string;
  layer: string;
  style?: string;
  format?: string;
  code: number;
  bbox: Box4;
  width: number;
  height: number;
  transparent?: boolean;
}

export function wmsGetMapUrl({ url: endpoint, version = '1.3.0', layer, style = '', format = 'image/png', code, bbox, width, height, transparent = true }: GetMap): string {
  const url = checkUrl(endpoint);
  const old = version === '1.1.1';
  const [minX, minY, maxX, maxY] = bbox;
  const rows: [string, string][] = [
    ['SERVICE', 'WMS'],
    ['VERSION', old ? '1.1.1' : '1.3.0'],
    ['REQUEST', 'GetMap'],
    ['LAYERS', layer],
    ['STYLES', style],
    ['FORMAT', format],
    ['TRANSPARENT', transparent ? 'TRUE' : 'FALSE'],
    [old ? 'SRS' : 'CRS', `EPSG:${code}`],
    ['BBOX', boxText(!old && isLatFirst(code) ? [minY, minX, maxY, maxX] : bbox)],
    ['WIDTH', String(Math.round(width))],
    ['HEIGHT', String(Math.round(height))],
  ];
  const own = new Set(rows.map(([key]) => key));
  for (const key of [...url.searchParams.keys()]) if (own.has(key.toUpperCase())) url.searchParams.delete(key);
  for (const [key, value] of rows) url.searchParams.append(key, value);
  return url.href;
}

export interface GetTile {
  template?: string; // of the servers that have an address for each tile
  kvp?: string; // the endpoint of the others
  layer: string;
  style?: string;
  format?: string;
  set: string;
  matrix: string;
  row: number;
  col: number;
}

export function wmtsTileUrl({ template, kvp = '', layer, style = 'default', format = 'image/png', set, matrix, row, col }: GetTile): string {
  if (template) {
    const values: Record<string, string | number> = { tilematrixset: set, tilematrix: matrix, tilerow: row, tilecol: col, style, layer };
    const filled = template.replace(/\{(\w+)\}/g, (whole, name: string) => {
      const value = values[name.toLowerCase()];
      return value === undefined ? whole : encodeURIComponent(value);
    });
    return checkUrl(filled).href;
  }
  const url = checkUrl(kvp);
  const rows = { SERVICE: 'WMTS', REQUEST: 'GetTile', VERSION: '1.0.0', LAYER: layer, STYLE: style, FORMAT: format, TILEMATRIXSET: set, TILEMATRIX: matrix, TILEROW: String(row), TILECOL: String(col) };
  for (const [key, value] of Object.entries(rows)) url.searchParams.set(key, value);
  return url.href;
}

/// The address of a tile. `letters` are the names of the servers that share the work.
export function xyzUrl(template: string, zoom: number, col: number, row: number, letters: string): string {
  const values: Record<string, string | number> = { '{z}': zoom, '{x}': col, '{y}': row, '{-y}': 2 ** zoom - 1 - row, '{s}': letters[(col + row) % letters.length] ?? '' };
  return template.replace(PLACEHOLDER, (name) => String(values[name] ?? name));
}

export interface ArcgisService {
  base: string;
  kind: 'MapServer' | 'ImageServer';
}

export function arcgisBase(text: string): ArcgisService {
  const url = checkUrl(text);
  const found = /^(.*?\/(MapServer|ImageServer))(?=\/|$)/i.exec(url.pathname) ?? refuse('basemap.arc.url');
  url.pathname = found[1];
  url.search = '';
  url.hash = '';
  return { base: url.href.replace(/\/$/, ''), kind: /^image/i.test(found[2]) ? 'ImageServer' : 'MapServer' };
}

export interface ArcgisExport {
  base: string;
  kind?: ArcgisService['kind'];
  bbox: Box4;
  code: number;
  width: number;
  height: number;
}

export function arcgisExportUrl({ base, kind = 'MapServer', bbox, code, width, height }: ArcgisExport): string {
  const picture = kind === 'ImageServer';
  const url = checkUrl(`${base.replace(/\/$/, '')}/${picture ? 'exportImage' : 'export'}`);
  const size = `${Math.round(width)},${Math.round(height)}`;
  const rows = { bbox: boxText(bbox), bboxSR: String(code), imageSR: String(code), size, format: picture ? 'png' : 'png32', transparent: 'true', f: 'image' };
  for (const [key, value] of Object.entries(rows)) url.searchParams.set(key, value);
  return url.href;
}

export const arcgisTileUrl = (base: string, level: string, row: number, col: number): string => `${base.replace(/\/$/, '')}/tile/${encodeURIComponent(level)}/${row}/${col}`;

/// Where a server says what it offers.
export function capabilitiesUrl(text: string, service: 'WMS' | 'WMTS'): string {
  const url = checkUrl(text);
  if (service === 'WMTS' && /\/1\.0\.0\/WMTSCapabilities\.xml$/i.test(url.pathname)) return url.href;
  for (const name of ['SERVICE', 'REQUEST', 'VERSION']) {
    const key = [...url.searchParams.keys()].find((each) => each.toUpperCase() === name);
    if (key !== undefined) url.searchParams.delete(key);
  }
  url.searchParams.append('SERVICE', service);
  url.searchParams.append('REQUEST', 'GetCapabilities');
  if (service === 'WMS') url.searchParams.append('VERSION', '1.3.0');
  return url.href;
}
