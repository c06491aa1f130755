/// The catalogue of coordinate reference systems and the arithmetic between them. The projection library does the
/// projecting; this file decides which definition it gets. Load it when it is first needed (`await import`): the
/// library and the catalogue are no part of the start.

import proj4 from 'proj4';
import { t } from '../../../shell/texts/i18n';
import { METRES_PER, type CrsUnit, type SystemRecord } from './system';

export { METRES_PER } from './system';
export type { SystemRecord } from './system';

export interface Area {
  west: number; // degrees; greater than `east` when the area runs over the 180th meridian
  south: number;
  east: number;
  north: number;
}

export interface CatalogEntry {
  code: number; // EPSG
  name: string; // "ETRS89 / UTM zone 32N"
  proj4: string;
  area: Area;
  where: string; // the countries and regions that it is for
  geographic: boolean;
  unit: CrsUnit;
  shiftAccuracy?: number; // m, of its datum shift to WGS 84
  rank: number; // how far down people want to see it: official grids are 1, twins and degrees come last
}

/// What converting needs of a system.
export type Definition = Pick<SystemRecord, 'proj4'>;
export type Place = readonly [lon: number, lat: number];
type Pair = [number, number];

export const WGS84: Definition & { name: string } = { name: 'WGS 84', proj4: '+proj=longlat +datum=WGS84' };

// ---- coordinates

/// Converts x, y of one system into another one's, by default into longitude and latitude in degrees (WGS 84). A
/// point outside of what a projection can show gives numbers that are not finite.
export function transformer(from: Definition, to: Definition | null = null): (x: number, y: number) => Pair {
  const converter = proj4(from.proj4, (to ?? WGS84).proj4);
  return (x, y) => {
    const [a, b] = converter.forward([x, y]);
    return [a, b];
  };
}

/// Easting and northing of a longitude and latitude. Throws where the system has none.
export const gridOf = (system: Definition, [lon, lat]: Place): Pair => finite(transformer(WGS84, system)(lon, lat));

/// The way back. Throws likewise.
export function lonLatOf(system: Definition, [x, y]: readonly [number, number]): Pair {
  const place = finite(transformer(system)(x, y));
  if (Math.abs(place[1]) > 90) throw new RangeError('There is no such place.');
  return place;
}

function finite(pair: Pair): Pair {
  if (!pair.every(Number.isFinite)) throw new RangeError('The point lies outside of the projection.');
  return pair;
}

export interface Frame {
  crs: SystemRecord;
  toGrid(x: number, y: number): Pair; // through the local placement, if there is one
  fromGrid(x: number, y: number): Pair;
  /// Converters from the frame's coordinates to another system's, and back. Null is WGS 84 longitude and latitude.
  to(other: Definition | null): (x: number, y: number) => Pair;
  from(other: Definition | null): (x: number, y: number) => Pair;
}

export function frame(crs: SystemRecord): Frame {
  const { local } = crs;
  const turn = ((local?.rotation ?? 0) * Math.PI) / 180;
  const [c, s] = [Math.cos(turn), Math.sin(turn)];
  const toGrid = (x: number, y: number): Pair => {
    if (!local) return [x, y];
    const [dx, dy] = [(x - local.from[0]) * local.scale, (y - local.from[1]) * local.scale];
    return [local.to[0] + c * dx - s * dy, local.to[1] + s * dx + c * dy];
  };
  const fromGrid = (x: number, y: number): Pair => {
    if (!local) return [x, y];
    const [dx, dy] = [(x - local.to[0]) / local.scale, (y - local.to[1]) / local.scale];
    return [local.from[0] + c * dx + s * dy, local.from[1] - s * dx + c * dy];
  };
  return {
    crs,
    toGrid,
    fromGrid,
    to(other) {
      const convert = transformer(crs, other);
      return (x, y) => convert(...toGrid(x, y));
    },
    from(other) {
      const convert = transformer(other ?? WGS84, crs);
      return (x, y) => fromGrid(...convert(x, y));
    },
  };
}

// ---- the catalogue

let catalog: ReadonlyMap<number, CatalogEntry> | null = null;
let loading: Promise<void> | null = null;

export const catalogLoaded = (): boolean => catalog !== null;

/// Once for the page; after a failure the next call tries again.
export function loadCatalog(): Promise<void> {
  loading ??= import('./data/systems.tsv?raw').then(
    ({ default: text }) => {
      catalog = readCatalog(text);
    },
    (error) => {
      loading = null;
      throw error;
    },
  );
  return loading;
}

/// The areas stand first, one a line, then an empty line and the systems.
function readCatalog(text: string): Map<number, CatalogEntry> {
  const split = text.indexOf('\n\n');
  const areas = text.slice(0, split).split('\n');
  const entries = new Map<number, CatalogEntry>();
  for (const line of text.slice(split + 2).split('\n')) {
    const [code, name, west, south, east, north, unit, accuracy, rank, where, definition] = line.split('\t');
    if (!definition) continue;
    entries.set(Number(code), {
      code: Number(code),
      name,
      proj4: definition,
      area: { west: Number(west), south: Number(south), east: Number(east), north: Number(north) },
      where: areas[Number(where)],
      geographic: unit === 'deg',
      unit: unit as CrsUnit,
      rank: Number(rank),
      ...(accuracy && { shiftAccuracy: Number(accuracy) }),
    });
  }
  return entries;
}

/// Every system, by its code.
export function catalogEntries(): CatalogEntry[] {
  if (!catalog) throw new Error(t('crs.notloaded'));
  return [...catalog.values()];
}

export const byCode = (code: number | string | null | undefined): CatalogEntry | undefined => catalog?.get(Number(code));

export const crsFromEntry = ({ code, name, proj4: definition, unit }: CatalogEntry): SystemRecord => ({ code, name, proj4: definition, unit, local: null });

export function inArea({ west, south, east, north }: Area, [lon, lat]: Place): boolean {
  return lat >= south && lat <= north && (west <= east ? lon >= west && lon <= east : lon >= west || lon <= east);
}

/// Grows with the share of the globe that an area covers.
export function areaSize({ west, south, east, north }: Area): number {
  const radians = Math.PI / 180;
  return ((east - west + 360) % 360 || 360) * (Math.sin(north * radians) - Math.sin(south * radians));
}

const collator = new Intl.Collator();

const folded = (text: string) => text.normalize('NFD').replace(/\p{Mn}/gu, '').toLowerCase();

/// Systems by the first digits of their code, or by the words of their names. Words that no name has are looked for
/// among the countries and regions that the systems are for.
export function search(text: string, { near = null, limit = 50 }: { near?: Place | null; limit?: number } = {}): CatalogEntry[] {
  const all = catalogEntries();
  const asked = text.trim().toLowerCase().replace(/^epsg:\s*/, '');
  let hits: CatalogEntry[];
  if (/^\d+$/.test(asked)) {
    const exact = Number(asked);
    hits = all.filter(({ code }) => String(code).startsWith(asked)).sort((a, b) => Number(b.code === exact) - Number(a.code === exact) || a.code - b.code);
  } else {
    const words = asked.split(/[\s/,()]+/).filter(Boolean);
    if (!words.length) return [];
    const having = (of: (entry: CatalogEntry) => string) => all.filter((entry) => words.every((word) => of(entry).toLowerCase().includes(word)));
    hits = having(({ name }) => name).sort((a, b) => a.rank - b.rank || collator.compare(a.name, b.name));
    if (!hits.length) hits = having(({ name, where }) => `${name} ${where}`).sort(likeliest);
  }
  if (near) {
    const here = new Set(hits.filter(({ area }) => inArea(area, near)));
    hits = [...here, ...hits.filter((entry) => !here.has(entry))];
  }
  return hits.slice(0, limit);
}

const likeliest = (a: CatalogEntry, b: CatalogEntry) => a.rank - b.rank || areaSize(a.area) - areaSize(b.area);

const inUnit = (entry: CatalogEntry, unit: 'm' | 'ft' | null) => !unit || (unit === 'm') === (entry.unit === 'm');

/// The projected systems for a place, the likeliest first.
export function suggest(place: Place, { unit = null, limit = 12 }: { unit?: 'm' | 'ft' | null; limit?: number } = {}): CatalogEntry[] {
  return catalogEntries()
    .filter((entry) => !entry.geographic && inArea(entry.area, place) && inUnit(entry, unit))
    .sort(likeliest)
    .slice(0, limit);
}

export interface PlaceName {
  name: string;
  place: Place | null; // a country or region has none
  systems: CatalogEntry[];
}

interface Town {
  name: string;
  country: string; // two letters
  place: Place;
}

let towns: ReadonlyMap<string, Town> | null = null;

/// The largest town of each name.
async function townNamed(text: string): Promise<Town | undefined> {
  if (!towns) {
    const { default: lines } = await import('./data/towns.tsv?raw');
    const found = new Map<string, Town>();
    for (const line of lines.split('\n')) {
      const [name, country, lon, lat] = line.split('\t');
      const key = folded(name);
      if (lat && !found.has(key)) found.set(key, { name, country, place: [Number(lon), Number(lat)] });
    }
    towns = found;
  }
  return towns.get(folded(text));
}

/// The systems of a town, country or region that a person types, or null when there is none of that name.
export async function systemsIn(typed: string, { unit = null, limit = 12 }: { unit?: 'm' | 'ft' | null; limit?: number } = {}): Promise<PlaceName | null> {
  const text = typed.trim();
  if (text.length < 3) return null;
  const town = await townNamed(text);
  if (town) {
    // grids reach over borders; those of the town's own country come first
    const land = new Intl.DisplayNames(['en'], { type: 'region' }).of(town.country) ?? town.country;
    const [own, others] = [true, false].map((mine) => suggest(town.place, { unit, limit: Infinity }).filter(({ where }) => where.includes(land) === mine));
    return { name: `${town.name}, ${town.country}`, place: town.place, systems: [...own, ...others].slice(0, limit) };
  }
  let name = '';
  const asked = text.toLowerCase();
  const systems = catalogEntries().filter((entry) => {
    const { where, geographic } = entry;
    if (geographic || !inUnit(entry, unit) || !where.toLowerCase().includes(asked)) return false;
    const part = where.replace(/count(y|ies) .*/, '').split(/[;:,.] | - /).find((each) => each.trim().toLowerCase() === asked);
    name ||= part?.trim() ?? '';
    return part !== undefined;
  });
  return systems.length ? { name, place: null, systems: systems.sort(likeliest).slice(0, limit) } : null;
}

// ---- a system for a model

/// Why a system can't serve a model's coordinates, in words, or null.
export function crsProblem(crs: SystemRecord | null | undefined, family: 'm' | 'ft' = 'ft'): string | null {
  if (!crs) return null;
  if (!crs.proj4) return t('crs.p.nodef');
  if (crs.unit === 'deg') return t('crs.p.deg');
  if (!(crs.unit in METRES_PER)) return t('crs.p.unit');
  if ((crs.unit === 'm') !== (family === 'm')) return t(family === 'm' ? 'crs.p.units.m' : 'crs.p.units.ft');
  const { local } = crs;
  if (local && !(local.scale > 0 && [local.scale, local.rotation, ...local.from, ...local.to].every(Number.isFinite))) return t('crs.p.local');
  try {
    transformer(WGS84, crs);
    return null;
  } catch {
    return t('crs.p.use');
  }
}
