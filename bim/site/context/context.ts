/// What stands round a project before anything is designed: neighbouring buildings with their heights, parcels, roads with
/// their widths, and single facts, each with the sources that it came from. Lengths are metres in the plan, about an
/// origin that is the model's zero. It comes from files and services: whoever reads it cleans it, and never throws.

import { left, polygonArea, sub, unit, along, add, dot, type Point } from '../../../base/plane';
import { finite, line as text, listOf, parsed, recordOf } from '../../write/rows';

/**
 * Marks a file as one of ours. Kept records don't carry it, so cleanSite fills it in before the
 * shared cleaning.
 */
export const FORMAT = 'orvane-site-context';
export const CONTEXT_VERSION = 2; // 1 is the form without roads
/**
 * For records kept in the model. cleanSite also passes their number through cleanContext, so one
 * above CONTEXT_VERSION is refused as well: raise both together.
 */
export const SITE_VERSION = 2;
/**
 * Too many characters refuse the whole text, and a greater height becomes null. The other limits
 * cut off what comes after them and keep the rest.
 */
const MOST = { characters: 64e6, items: 5000, corners: 2000, height: 1000, sources: 40, facts: 40 };

export const WIDTH_FROM = ['tag', 'lanes', 'kind'] as const; // stated, or worked out from the others

export interface Area {
  id: string;
  kind: 'building' | 'parcel';
  name: string;
  label: string;
  /**
   * Open: the first corner isn't repeated at the end. After cleaning it has at least 3 corners and
   * 1 m² of area, and may run either way round.
   */
  ring: Point[];
  height: number | null; // of a building; null where nobody knows it
  heightFrom: string; // "levels" when it was worked out from their number
}

/**
 * Width, its origin and `estimated` belong together: without a usable width the origin is null and
 * `estimated` is false.
 */
export interface RoadFields {
  name: string;
  label: string;
  width: number | null;
  widthFrom: (typeof WIDTH_FROM)[number] | null;
  estimated: boolean; // the width
  lanes: number | null;
  surface: string;
  oneway: boolean;
}

export interface Road extends RoadFields {
  id: string;
  kind: 'road';
  line: Point[];
}

export type ContextItem = Area | Road;

export interface Source {
  id: string;
  name: string;
  licence: string;
  where: string;
  via: 'file' | 'fetch';
  fetched: string; // a day, or empty
  kinds: string[];
}

/**
 * A single statement about the place. `src` is cleaned in the same way as the id of a source, so
 * that the two can match.
 */
export interface Fact {
  id: string;
  key: string;
  value: number | string | Record<string, string>;
  src: string;
}

export interface SiteContext {
  v: number;
  origin: { lat: number; lon: number };
  radius: number;
  attribution: string[];
  items: ContextItem[];
}

/**
 * What the model keeps. Apart from the label, a file carries the same, with `fetched` written as
 * `made`.
 */
export interface SiteRecord extends SiteContext {
  address: string;
  label: string;
  fetched: string;
  sources: Source[];
  info: Fact[];
}

// ---- cleaning

const slug = (value: unknown, longest: number) => (typeof value === 'string' ? value.replace(/[^\w.:-]/g, '').slice(0, longest) : '');
/**
 * Takes the day from longer times too: "2025-04-03T10:00:00Z" gives "2025-04-03", and "2025-13-01"
 * gives an empty text.
 */
const dayOf = (value: unknown): string => (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}/.test(value) && !Number.isNaN(Date.parse(value.slice(0, 10))) ? value.slice(0, 10) : '');
const tidy = (value: number) => Math.round(value * 100) / 100;

export function roadFields(raw: unknown): RoadFields {
  const { name, label, width, widthFrom, lanes, surface, oneway } = recordOf(raw);
  // A missing width becomes 0, which is below the range and so ends as null.
  const wide = finite(width, 0);
  const fits = wide >= 0.3 && wide <= 100;
  // An unknown origin counts as stated, so such a width isn't marked as estimated.
  const from = fits ? (WIDTH_FROM.find((each) => each === widthFrom) ?? 'tag') : null;
  // The range is checked before rounding: 2.6 lanes become 3, but 0.6 gives null and not 1.
  const count = finite(lanes, 0);
  return {
    name: text(name), label: text(label, 40), width: fits ? tidy(wide) : null, widthFrom: from, estimated: from === 'lanes' || from === 'kind',
    lanes: count >= 1 && count <= 24 ? Math.round(count) : null, surface: text(surface, 40), oneway: oneway === true,
  };
}

/**
 * A point that isn't two finite numbers is left out, and its neighbours then follow each other
 * directly. Numbers given as text are refused, since Number.isFinite doesn't convert.
 */
const pointsOf = (value: unknown): Point[] =>
  listOf(value).slice(0, MOST.corners).flatMap((p): Point[] => {
    const [x, y] = listOf(p);
    return Number.isFinite(x) && Number.isFinite(y) ? [[Number(x), Number(y)]] : [];
  });

/**
 * Null means that the item is dropped; the rest of the context stays usable.
 */
function cleanItem(raw: unknown): Omit<Area, 'id'> | Omit<Road, 'id'> | null {
  const { kind, name, label, ring: corners, line, height, heightFrom } = recordOf(raw);
  if (kind === 'road') {
    const points = pointsOf(line);
    return points.length > 1 ? { kind, line: points, ...roadFields(raw) } : null;
  }
  if (kind !== 'building' && kind !== 'parcel') return null;
  const ring = pointsOf(corners);
  const [first, last] = [ring[0], ring.at(-1)];
  // Only rings of more than three points are opened, as a closed triangle has four. The length is
  // tested first because an empty ring has no first point.
  if (ring.length > 3 && first[0] === last![0] && first[1] === last![1]) ring.pop();
  // The area is signed by direction, hence the absolute value. Rings that fold back on themselves
  // fall out here too.
  if (ring.length < 3 || Math.abs(polygonArea(ring)) < 1) return null;
  const high = finite(height, 0);
  return { kind, name: text(name), label: text(label), ring, height: kind === 'building' && high > 0 && high <= MOST.height ? high : null, heightFrom: text(heightFrom, 20) };
}

const creditsOf = (value: unknown): string[] => [...new Set(listOf(value).map((each) => text(each, 160)).filter(Boolean))].slice(0, 20);

/// Null when it is no context, or one of a version that isn't known here.
function cleanContext(raw: unknown): SiteContext | null {
  const { format, v, origin, radius, attribution, items } = recordOf(raw);
  // An empty list of items passes, so that readContext can tell "empty" from "format".
  if (format !== FORMAT || !Number.isInteger(v) || Number(v) < 1 || Number(v) > CONTEXT_VERSION || !Array.isArray(items)) return null;
  const { lat, lon } = recordOf(origin);
  const used = new Set<string>();
  return {
    v: Number(v), origin: { lat: finite(lat, 0), lon: finite(lon, 0) }, radius: Math.max(0, finite(radius, 0)), attribution: creditsOf(attribution),
    items: items.slice(0, MOST.items).flatMap((each): ContextItem[] => {
      const item = cleanItem(each);
      if (!item) return [];
      const stated = slug(recordOf(each).id, 60);
      // The first item with a stated id keeps it. A later one with the same id, or one without
      // any, gets an id from its place.
      const id = stated && !used.has(stated) ? stated : itemId(item, used);
      // itemId has added its own already; this is needed for the stated ones.
      used.add(id);
      return [{ ...item, id } as ContextItem];
    }),
  };
}

const FACT_FIELDS = ['symbol', 'name', 'mukey'];

/**
 * Numbers stay numbers, texts are cut, and of an object only the listed fields remain, as texts: {
 * mukey: 7, more: 1 } becomes { mukey: '7' }. Null drops the fact.
 */
function valueOf(raw: unknown): Fact['value'] | null {
  if (typeof raw === 'number') return finite(raw, null);
  if (typeof raw === 'string') return text(raw, 160) || null;
  // Null and undefined go before String() would turn them into words.
  const fields = Object.entries(recordOf(raw)).filter(([name, value]) => FACT_FIELDS.includes(name) && value !== null && value !== undefined);
  return fields.length ? Object.fromEntries(fields.map(([name, value]) => [name, text(String(value), 80)])) : null;
}

const sourceOf = (raw: unknown): Source => {
  const { id, name, licence, where, via, fetched, kinds } = recordOf(raw);
  return { id: slug(id, 40), name: text(name, 120), licence: text(licence, 160), where: text(where, 200), via: via === 'file' ? via : 'fetch', fetched: dayOf(fetched), kinds: listOf(kinds).slice(0, 8).map((each) => slug(each, 20)) };
};

/**
 * Keeps the first entry of each id and drops those whose id is empty.
 */
const once = <T extends { id: string }>(list: readonly T[]): T[] => list.filter(({ id }, i) => id && list.findIndex((other) => other.id === id) === i);

export function cleanProvenance(raw: unknown): Pick<SiteRecord, 'sources' | 'info'> {
  const { sources, info } = recordOf(raw);
  const facts = listOf(info).slice(0, MOST.facts).flatMap((each): Fact[] => {
    const { id, key, value, src } = recordOf(each);
    const clean = valueOf(value);
    // Compared with null, because 0 is a value worth keeping.
    return clean === null ? [] : [{ id: slug(id, 60), key: slug(key, 40), value: clean, src: slug(src, 40) }];
  });
  return { sources: once(listOf(sources).slice(0, MOST.sources).map(sourceOf)), info: once(facts) };
}

// ---- files and records

export type ReadContext = { ok: true; site: SiteRecord } | { ok: false; why: 'size' | 'json' | 'newer' | 'format' | 'empty' };

export function readContext(given: string): ReadContext {
  // Measured before parsing, so that an enormous text is never parsed. Anything but a text gets
  // the same answer.
  if (typeof given !== 'string' || given.length > MOST.characters) return { ok: false, why: 'size' };
  const raw = parsed(given);
  if (raw === undefined || raw === null) return { ok: false, why: 'json' };
  const ctx = cleanContext(raw);
  const { format, v, address, made } = recordOf(raw);
  if (!ctx) return { ok: false, why: format === FORMAT && Number.isInteger(v) && Number(v) > CONTEXT_VERSION ? 'newer' : 'format' };
  // Also the case when there were items but cleaning left none.
  if (!ctx.items.length) return { ok: false, why: 'empty' };
  return { ok: true, site: { ...ctx, address: text(address, 200), label: '', fetched: dayOf(made), ...cleanProvenance(raw) } };
}

/// A record that the model keeps, or null when it can't be used.
export function cleanSite(raw: unknown): SiteRecord | null {
  const site = recordOf(raw);
  if (!Number.isInteger(site.v) || Number(site.v) < 1 || Number(site.v) > SITE_VERSION) return null;
  // A record without items is accepted here, while readContext refuses such a file.
  const ctx = cleanContext({ ...site, format: FORMAT });
  return ctx && { ...ctx, address: text(site.address, 200), label: text(site.label, 120), fetched: dayOf(site.fetched), ...cleanProvenance(site) };
}

/// The text of a context file.
export function siteContext({ origin, radius, attribution, fetched, items, address, sources, info }: SiteRecord): string {
  // Without roads the file is written as version 1, which is enough to hold it. Spreading an empty
  // text or a 0 adds nothing, so address, sources and facts appear only when there are some.
  return JSON.stringify({
    format: FORMAT, v: items.some(({ kind }) => kind === 'road') ? CONTEXT_VERSION : 1, origin, radius, attribution, made: fetched, items,
    ...(address && { address }), ...(sources.length && { sources }), ...(info.length && { info }),
  });
}

export interface Gathered {
  address?: string;
  origin: { lat: number; lon: number };
  radius?: number;
  items?: readonly object[]; // without ids
  sources?: readonly object[];
  info?: readonly object[];
  attribution?: readonly string[];
  now?: Date;
}

/// A record of what was just gathered.
export function buildSite({ address = '', origin, radius = 150, items = [], sources = [], info = [], attribution = [], now = new Date() }: Gathered): SiteRecord {
  const today = now.toISOString().slice(0, 10);
  // A source without a usable day was fetched today, by UTC.
  const dated = sources.map((each) => ({ ...each, fetched: dayOf(recordOf(each).fetched) || today }));
  // A fact without an id is named by its key and source, such as "soil-osm". Two with the same
  // pair share that id, and only the first stays.
  const named = info.map((each) => ({ ...each, id: recordOf(each).id || `${String(recordOf(each).key ?? '')}-${String(recordOf(each).src ?? '')}` }));
  const provenance = cleanProvenance({ sources: dated, info: named });
  // Blank ids force each id to come from the place. The result can't be null, since format,
  // version and list are set right here.
  const ctx = cleanContext({ format: FORMAT, v: CONTEXT_VERSION, origin, radius, attribution, items: items.map((each) => ({ ...each, id: '' })) })!;
  // `fetched` is the latest day of the sources: year-first days sort correctly as text. Without
  // sources it is today.
  return {
    ...ctx, v: ctx.items.some(({ kind }) => kind === 'road') ? SITE_VERSION : 1,
    address: text(address, 200), label: '', fetched: provenance.sources.map(({ fetched }) => fetched).sort().at(-1) ?? today, ...provenance,
  };
}

/// The same place has the same id, whenever it is gathered. It is added to those in use.
export function itemId(item: { kind: string; ring?: readonly Point[]; line?: readonly Point[] }, used: Set<string>): string {
  // The exact coordinates and their order count: the same outline begun at another corner gets
  // another id.
  const place = item.kind + JSON.stringify(item.kind === 'road' ? item.line : item.ring);
  let hash = 2166136261; // FNV-1a
  // Math.imul keeps the product in 32 bits, and the shift makes it unsigned, so the id has no
  // minus sign.
  for (let i = 0; i < place.length; i++) hash = Math.imul(hash ^ place.charCodeAt(i), 16777619) >>> 0;
  const plain = `${item.kind[0]}-${hash.toString(36)}`;
  let id = plain;
  for (let n = 2; used.has(id); n++) id = `${plain}-${n}`;
  used.add(id);
  return id;
}

/// The ring of a strip of some half-width about a line, its first point repeated at the end. At sharp bends it is at most
/// twice as wide.
export function roadStrip(points: readonly Point[], h: number): Point[] | null {
  // Written this way round, the test also refuses NaN.
  if (points.length < 2 || !(h > 0)) return null;
  const sides: [Point, Point][] = [];
  points.forEach((p, i) => {
    const [into, out] = [i ? unit(sub(p, points[i - 1])) : null, i + 1 < points.length ? unit(sub(points[i + 1], p)) : null];
    const one = out ?? into;
    // At a bend, the mean of the two directions. Where the line turns straight back they cancel
    // out, and the point is skipped.
    const way = unit(into && out ? add(into, out) : (one ?? [0, 0]));
    if (!one || !way) return;
    const n = left(way);
    // Moving out along the mean direction takes more than h to keep the width. At a right angle
    // the dot is 0.707, so h = 1 reaches 1.41, from (10, 0) to (9, 1) and (11, -1). The floor of
    // 0.5 limits it to 2h.
    const reach = h / Math.max(0.5, dot(n, left(one)));
    sides.push([along(p, n, reach), along(p, n, -reach)]);
  });
  if (sides.length < 2) return null;
  // One side forwards and the other backwards, so that the ring doesn't cross itself between the
  // two.
  const ring = [...sides.map(([a]) => a), ...sides.map(([, b]) => b).reverse()];
  return [...ring, [...ring[0]]];
}
