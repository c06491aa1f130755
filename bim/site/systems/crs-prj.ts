/// The text of a projection file (".prj") matched to a system of the catalogue. Several systems may give the same
/// numbers for one text: realizations of a datum, twins with their axes named the other way round. What tells them
/// apart are the names in the text.

import proj4 from 'proj4';
import { t } from '../../../shell/texts/i18n';
import { byCode, catalogEntries, crsFromEntry, type CatalogEntry, type Definition, type Place } from './crs';
import type { LinearUnit, SystemRecord } from './system';

/// A definition as the projection library reads it. Angles are radians.
export interface ParsedDefinition {
  projName?: string;
  name?: string;
  title?: string;
  units?: string;
  to_meter?: number;
  zone?: number;
  utmSouth?: boolean;
  long0?: number;
  lat0?: number;
  lat1?: number;
  lat2?: number;
  forward(point: { x: number; y: number }): { x: number; y: number };
}

/// Throws for a text that the library can't read.
export function parseDefinition(text: string): ParsedDefinition {
  const read: ParsedDefinition = new proj4.Proj(text);
  if (typeof read.forward !== 'function') throw new Error(t('crs.p.use'));
  return read;
}

export const UNIT_OF_PROJ4: Readonly<Record<string, LinearUnit>> = { m: 'm', meter: 'm', metre: 'm', ft: 'ft', foot: 'ft', 'us-ft': 'ftUS', 'us survey foot': 'ftUS', foot_us: 'ftUS' };

/// The unit that a length in metres is, or null.
export function unitOfLength(metres: number): LinearUnit | null {
  if (Math.abs(metres - 1) < 1e-12) return 'm';
  if (Math.abs(metres - 0.3048) < 1e-10) return 'ft';
  return Math.abs(metres - 1200 / 3937) < 1e-10 ? 'ftUS' : null;
}

const UNIT_NODE = String.raw`UNIT\s*\[\s*"[^"]*"\s*,\s*([-+.\deE]+)\s*`;

/// The unit of a projected definition. In WKT the system's own unit is the one that stands after its parameters;
/// the unit of its angles comes before.
export function unitFromDef(parsed: ParsedDefinition, text: string): LinearUnit | null {
  const known = UNIT_OF_PROJ4[String(parsed.units ?? '').toLowerCase()];
  if (known) return known;
  const own = new RegExp(`${UNIT_NODE}\\]\\s*(?:,\\s*(?:AXIS|AUTHORITY)\\b|\\]\\s*$)`, 'i').exec(text);
  const last = [...text.matchAll(new RegExp(UNIT_NODE, 'gi'))].at(-1);
  return unitOfLength(Number(own?.[1] ?? last?.[1] ?? parsed.to_meter ?? 1));
}

/// Three places inside of a system's zone, at which two systems are compared.
export function probePoints(parsed: ParsedDefinition, geographic = false): Place[] {
  const degrees = (radians = 0) => (radians * 180) / Math.PI;
  const utm = parsed.projName === 'utm' || parsed.zone !== undefined;
  const lon = utm && parsed.zone ? 6 * parsed.zone - 183 : degrees(parsed.long0);
  let lat = degrees(parsed.lat1 !== undefined && parsed.lat2 !== undefined ? (parsed.lat1 + parsed.lat2) / 2 : parsed.lat0);
  if (utm) lat = parsed.utmSouth ? -45 : 45;
  lat = geographic ? 0 : Math.max(-80, Math.min(80, lat));
  return [[lon, lat], [lon + 0.5, lat + 0.5], [lon - 0.5, lat + 0.25]];
}

/// Whether two definitions give the same grid coordinates for the same longitudes and latitudes.
export function sameAt(places: readonly Place[], a: ParsedDefinition, b: ParsedDefinition): boolean {
  const radians = Math.PI / 180;
  return places.every(([lon, lat]) => {
    const [p, q] = [a, b].map((each) => each.forward({ x: lon * radians, y: lat * radians }));
    return Math.abs(p.x - q.x) < 1e-3 && Math.abs(p.y - q.y) < 1e-3;
  });
}

const nad83 = (text: string) => text.toUpperCase().replace(/NORTH_?AMERICAN_?(?:DATUM_?)?1983/g, 'NAD83');
const normal = (text: string) => nad83(text).replace(/19(?=\d\d)/g, '').replace(/[^A-Z0-9]/g, '');

/// How well a system's name fits a text: the lower, the better.
export function prjRank(entry: CatalogEntry, wkt: string): number {
  const text = normal(wkt);
  const datum = normal(entry.name.split(' / ')[0].split('(')[0]);
  const realization = /^[^/]*?\(([^)]*)\)/.exec(entry.name)?.[1];
  const named = realization ? text.includes(normal(realization)) : !/2011|HARN|NSRS|CSRS|CORS|MA11|PA11/.test(text);
  const stated = normal((/DATUM\s*\[\s*"([^"]{0,200})"/i.exec(wkt)?.[1] ?? '').replace(/^D_/i, '').replace(/_?DATUM_?/gi, ''));
  const hit = stated ? stated.includes(datum) || (stated.length >= 3 && datum.includes(stated)) : text.includes(datum);
  return (hit ? 0 : 20) + (named ? 0 : 10) + 5 * (1 - nameLikeness(entry.name, wkt)) + entry.rank / 10;
}

/// The share of words that a system's name has in common with the name a text gives itself.
export function nameLikeness(name: string, wkt: string): number {
  const words = (text: string) => new Set(nad83(text).split(/[^A-Z0-9]+/).filter(Boolean));
  const [a, b] = [words(name), words(wktName(wkt))];
  const both = [...a].filter((word) => b.has(word)).length;
  return both / Math.max(1, a.size + b.size - both);
}

const wktName = (wkt: string) => /^\s*\w+\s*\[\s*"([^"]{1,200})"/.exec(wkt)?.[1] ?? '';

export interface PrjReading {
  crs: SystemRecord;
  matched: CatalogEntry | null;
  notes: string[];
}

/// Throws an error with a readable message for a text that describes no system.
export function crsFromPrj(wkt: string): PrjReading {
  let parsed: ParsedDefinition;
  try {
    parsed = parseDefinition(wkt.trim());
  } catch {
    throw new Error(t('crs.prj.not'));
  }
  const geographic = parsed.projName === 'longlat';
  const unit = geographic ? 'deg' : unitFromDef(parsed, wkt);
  if (!unit) throw new Error(t('crs.prj.unit'));
  const places = probePoints(parsed, geographic);
  const stated = byCode(/AUTHORITY\s*\[\s*"EPSG"\s*,\s*"?(\d+)"?\s*\]\s*\]\s*$/i.exec(wkt)?.[1] ?? /\bID\s*\[\s*"EPSG"\s*,\s*(\d+)\s*\]\s*\]\s*$/i.exec(wkt)?.[1]);
  const likely = stated ? [stated] : catalogEntries();
  const matched = likely
    .filter((entry) => entry.geographic === geographic && entry.unit === unit && (stated || sameMeridian(entry, places[0][0])) && gives(entry, places, parsed))
    .map((entry) => ({ entry, score: prjRank(entry, wkt) }))
    .sort((a, b) => a.score - b.score)[0]?.entry;
  if (matched) return { crs: crsFromEntry(matched), matched, notes: [] };
  return { crs: { code: null, name: wktName(wkt) || t('crs.pick.name'), proj4: wkt.trim(), unit, local: null }, matched: null, notes: [t('crs.prj.own')] };
}

/// A quick look at a definition's text, so that only a few have to be tried.
function sameMeridian({ proj4: text }: Definition, lon: number): boolean {
  const zone = /\+zone=(\d+)/.exec(text)?.[1];
  const own = zone ? 6 * Number(zone) - 183 : Number(/\+lon(?:_0|c)=(\S+)/.exec(text)?.[1] ?? 0);
  return Math.abs(own - lon) < 1e-6;
}

function gives(entry: Definition, places: readonly Place[], parsed: ParsedDefinition): boolean {
  try {
    return sameAt(places, parsed, parseDefinition(entry.proj4));
  } catch {
    return false;
  }
}
