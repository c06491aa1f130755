/// What a person types, read as a coordinate system: a code, a UTM zone, a definition, WKT, or words to look for.
/// Also the person's own systems, which the browser keeps, and the systems that settings and models name.

import { sha256 } from '../../../base/sha256';
import { t } from '../../../shell/texts/i18n';
import type { MapReference } from '../georef/ifc-geo';
import { byCode, catalogLoaded, crsFromEntry, search, type CatalogEntry, type Definition, type Place } from './crs';
import { crsFromPrj, parseDefinition, probePoints, sameAt, unitOfLength } from './crs-prj';
import { isCrsUnit, type CrsUnit, type LinearUnit, type StoredSystem, type SystemRecord } from './system';

export interface Reading {
  kind: 'none' | 'wkt' | 'proj' | 'code' | 'utm' | 'words';
  crs?: SystemRecord;
  entry?: CatalogEntry;
  matched?: CatalogEntry | null; // the system of the catalogue with the same coordinates
  hits?: CatalogEntry[];
  notes: string[];
  error?: string;
}

const NAMED_PROJ = /^([^+=]{1,120})=\s*(?=\+)/;
const WKT = /^(PROJCS|GEOGCS|PROJCRS|GEOGCRS|GEODCRS|BOUNDCRS)\[/i;

/// Never throws: what can't be read comes back with its `error` in words.
export function parse(typed: string, { near = null, limit = 30 }: { near?: Place | null; limit?: number } = {}): Reading {
  if (!catalogLoaded()) return { kind: 'none', notes: [], error: t('crs.notloaded') };
  const text = typed.trim();
  if (!text) return { kind: 'none', notes: [] };
  if (text.startsWith('+') || NAMED_PROJ.test(text)) return fromProj4(text);
  if (WKT.test(text)) {
    try {
      return { kind: 'wkt', ...crsFromPrj(text) };
    } catch (error) {
      return { kind: 'wkt', notes: [], error: error instanceof Error ? error.message : String(error) };
    }
  }
  const found = (kind: 'code' | 'utm', entry: CatalogEntry): Reading => ({ kind, crs: crsFromEntry(entry), entry, matched: entry, notes: [] });
  const code = /^(?:EPSG\s*[:/\s]\s*)?(\d{4,6})$/i.exec(text)?.[1];
  if (code) {
    const entry = byCode(code);
    return entry ? found('code', entry) : { kind: 'code', notes: [], error: t('crs.pick.nocode', { code }) };
  }
  const zone = byCode(utmCode(text));
  if (zone) return found('utm', zone);
  const hits = search(text, { near, limit });
  return { kind: 'words', hits, notes: [], ...(!hits.length && { error: t('crs.pick.none', { text: text.slice(0, 60) }) }) };
}

// datum: first code of its zones and the zones it has, north and south
const UTM_DATUMS: { is: RegExp; north?: [base: number, from: number, to: number]; south?: [number, number, number] }[] = [
  { is: /^(wgs84)?$/, north: [32600, 1, 60], south: [32700, 1, 60] },
  { is: /^nad83$/, north: [26900, 1, 23] },
  { is: /^etrs89$/, north: [25800, 28, 38] },
  { is: /^gda94$/, south: [28300, 48, 58] },
  { is: /^gda2020$/, south: [7800, 46, 59] },
];

/// The code of a zone typed as "UTM 32", "ETRS89 / UTM zone 32N" and the like.
export function utmCode(typed: string): number | null {
  const match = /^(?:([a-z]+[\s-]*\d+)\s*\/?\s*)?utm\s*(?:zone\s*)?(\d{1,2})\s*(n|s|north|south)?$/i.exec(typed.trim());
  if (!match) return null;
  const datum = (match[1] ?? '').replace(/[\s-]/g, '').toLowerCase();
  const zones = UTM_DATUMS.find(({ is }) => is.test(datum))?.[/^s/i.test(match[3] ?? '') ? 'south' : 'north'];
  const zone = Number(match[2]);
  return zones && zone >= zones[1] && zone <= zones[2] ? zones[0] + zone : null;
}

const UNIT_OF: Readonly<Record<string, LinearUnit>> = { m: 'm', ft: 'ft', 'us-ft': 'ftUS' };

/// The unit of PROJ parameters, or null for one that no model is in.
export function unitOfProj4(text: string): CrsUnit | null {
  if (/\+proj=(longlat|latlong)\b/i.test(text)) return 'deg';
  const units = /\+units=(\S+)/i.exec(text)?.[1];
  return units ? (UNIT_OF[units.toLowerCase()] ?? null) : unitOfLength(Number(/\+to_meter=(\S+)/i.exec(text)?.[1] ?? 1));
}

/// PROJ parameters, with a name and "=" before them if the person gives it one.
export function fromProj4(text: string): Reading {
  const name = NAMED_PROJ.exec(text)?.[1].trim() || t('crs.pick.name');
  const definition = text.replace(NAMED_PROJ, '').trim();
  try {
    parseDefinition(definition);
    const unit = unitOfProj4(definition);
    if (!unit) return { kind: 'proj', notes: [], error: t('crs.p.unit') };
    return { kind: 'proj', crs: { code: null, name, proj4: definition, unit, local: null }, matched: null, notes: [] };
  } catch {
    return { kind: 'proj', notes: [], error: t('crs.proj.bad') };
  }
}

type Comparable = Definition & Pick<SystemRecord, 'unit'>;

/// Whether two systems give the same grid coordinates.
export function sameCoordinates(a: Comparable | null | undefined, b: Comparable | null | undefined): boolean {
  if (!a || !b || a.unit !== b.unit) return false;
  try {
    const [one, other] = [parseDefinition(a.proj4), parseDefinition(b.proj4)];
    return sameAt(probePoints(one), one, other);
  } catch {
    return false;
  }
}

// ---- the person's own systems

export interface OwnSystem {
  id: string; // the same definition always has the same
  name: string;
  proj4: string;
  unit: CrsUnit;
}

export type KeyValues = Pick<Storage, 'getItem' | 'setItem'>;

const MINE = 'halvyn.crs.mine';
const MOST = 200;
const pageStore = (): KeyValues => localStorage;

export function readMine(storage: KeyValues = pageStore()): OwnSystem[] {
  try {
    const list: unknown = JSON.parse(storage.getItem(MINE) ?? '[]');
    return Array.isArray(list) ? list.filter(isOwn) : [];
  } catch {
    return [];
  }
}

function isOwn(value: unknown): value is OwnSystem {
  const own = value as OwnSystem | null;
  return typeof own?.id === 'string' && typeof own.proj4 === 'string' && typeof own.name === 'string' && isCrsUnit(own.unit);
}

export function addMine(storage: KeyValues | undefined, crs: SystemRecord, name?: string): OwnSystem {
  const list = readMine(storage);
  const id = sha256(new TextEncoder().encode(crs.proj4.trim().replace(/\s+/g, ' '))).slice(0, 16);
  const own: OwnSystem = { id, name: (name || crs.name || t('crs.pick.name')).trim().slice(0, 120), proj4: crs.proj4, unit: crs.unit };
  const at = list.findIndex((each) => each.id === id);
  if (at < 0) list.push(own);
  else list[at] = own;
  keep(storage, list.slice(-MOST));
  return own;
}

export const removeMine = (storage: KeyValues | undefined, id: string): void => keep(storage, readMine(storage).filter((own) => own.id !== id));

function keep(storage: KeyValues = pageStore(), list: OwnSystem[]): void {
  try {
    storage.setItem(MINE, JSON.stringify(list));
  } catch {
    // a private window keeps them for this page only
  }
}

export const mineCrs = ({ name, proj4, unit }: OwnSystem): SystemRecord => ({ code: null, name, proj4, unit, local: null });

// ---- systems by what settings and models say

/// The system that a setting names: "my:" and an own system's id, or an EPSG code. Codes need the catalogue.
export function systemFor(value: string | null | undefined, storage?: KeyValues): CatalogEntry | SystemRecord | null {
  const text = String(value ?? '');
  if (text.startsWith('my:')) {
    const own = readMine(storage).find(({ id }) => id === text.slice(3));
    return own ? mineCrs(own) : null;
  }
  return /^\d+$/.test(text) ? (byCode(text) ?? null) : null;
}

const MAX_DEF = 8000; // characters

/// The system that a model keeps, or null when its record is not usable.
export function fromRecord(record: StoredSystem | null | undefined): SystemRecord | null {
  if (typeof record?.Proj4 !== 'string' || record.Proj4.length > MAX_DEF || !isCrsUnit(record.Unit)) return null;
  try {
    parseDefinition(record.Proj4);
  } catch {
    return null;
  }
  const code = Number(record.Code);
  return { code: Number.isInteger(code) && code > 0 ? code : null, name: record.Name || t('crs.pick.name'), proj4: record.Proj4, unit: record.Unit, local: null };
}

/// The catalogue's system for the one that a map conversion names: by its code, else by a name that only one has.
export function modelSystem({ name, code }: Pick<MapReference['crs'], 'name' | 'code'>): { crs: SystemRecord } | null {
  const entry = byCode(code) ?? byCode(utmCode(name)) ?? (name.trim() ? search(name).find((each) => each.name.toLowerCase() === name.trim().toLowerCase()) : undefined);
  return entry ? { crs: crsFromEntry(entry) } : null;
}

/// The system that a model's map coordinates are in, or null. The catalogue must be loaded.
export const georefSystem = ({ crs }: MapReference): SystemRecord | null => fromRecord(crs.record) ?? modelSystem(crs)?.crs ?? null;
