/// Asks a service what stands round the site: one that answers the Overpass query language with what the free world map
/// knows. Its address is a setting of this browser, and it is asked only where a person allowed it: it learns where the
/// project lies.

import { clipSegment, distance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { line as text, listOf, parsed, recordOf } from '../../write/rows';
import { fetchText } from '../maps/fetch-text';
import type { Gathered } from './context';

const KEY = 'halvyn.context';
export const SERVICE = 'https://overpass-api.de/api/interpreter';
export const RADIUS = { usual: 150, least: 20, most: 1000 }; // m

export interface ContextSetting {
  address: string;
  allowed: string; // the address that may be asked, or empty
}

export function readSetting(): ContextSetting {
  try {
    const { address, allowed } = recordOf(parsed(localStorage.getItem(KEY) ?? ''));
    return { address: text(address, 400) || SERVICE, allowed: text(allowed, 400) };
  } catch {
    return { address: SERVICE, allowed: '' };
  }
}

export function keepSetting(setting: ContextSetting): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(setting));
  } catch {
    // a private window asks again
  }
}

export interface Here {
  lat: number;
  lon: number;
  /// From longitude and latitude into the plan, in metres.
  toPlan(lon: number, lat: number): Point;
}

export async function gather(address: string, { lat, lon, toPlan }: Here, radius: number, signal: AbortSignal): Promise<Gathered> {
  const round = `(around:${Math.round(radius)},${lat.toFixed(7)},${lon.toFixed(7)})`;
  const query = `[out:json][timeout:25];(way["building"]${round};relation["building"]${round};way["highway"]${round};);out geom;`;
  const answer = recordOf(parsed(await fetchText(`${address}${address.includes('?') ? '&' : '?'}data=${encodeURIComponent(query)}`, signal)));
  if (!Array.isArray(answer.elements)) refuse('ctx.err.answer');
  const items = itemsOf(answer.elements, toPlan, toPlan(lon, lat), radius);
  const credit = '© OpenStreetMap contributors, ODbL';
  return {
    origin: { lat, lon }, radius, items, attribution: [credit],
    sources: [{ id: 'osm', name: 'OpenStreetMap', licence: credit, where: new URL(address).host, via: 'fetch', kinds: [...new Set(items.map(({ kind }) => kind))] }],
  };
}

const LEVEL = 3; // m, of a storey
const LANE = 3.25; // m

/// Metres that roads are wide as a rule. Others are no roads that matter here.
const WIDTHS: Record<string, number> = {
  motorway: 11, trunk: 10, primary: 8, secondary: 7, tertiary: 6.5, unclassified: 5, residential: 5.5, living_street: 5, service: 3.5, pedestrian: 4, track: 3, cycleway: 2, footway: 1.5, path: 1.2, steps: 1.5,
};

/// "12", "12.5 m", "40'" and "40 ft" in metres.
export function metresIn(value: unknown): number | null {
  const [, number, unit = ''] = /^\s*(\d+(?:[.,]\d+)?)\s*(m|ft|feet|')?/i.exec(typeof value === 'string' ? value : '') ?? [];
  return number ? Number(number.replace(',', '.')) * (/^(ft|feet|')$/i.test(unit) ? 0.3048 : 1) : null;
}

type Raw = Record<string, unknown>;

function itemsOf(elements: readonly unknown[], toPlan: Here['toPlan'], centre: Point, radius: number): ({ kind: string } & Raw)[] {
  const line = (geometry: unknown): Point[] =>
    listOf(geometry).flatMap((each): Point[] => {
      const { lat, lon } = recordOf(each);
      const p = Number.isFinite(lat) && Number.isFinite(lon) ? toPlan(Number(lon), Number(lat)) : [NaN, NaN];
      return p.every(Number.isFinite) ? [[Math.round(p[0] * 100) / 100, Math.round(p[1] * 100) / 100]] : [];
    });
  const reach = Array.from({ length: 32 }, (_, i): Point => [centre[0] + 1.2 * radius * Math.cos((i * Math.PI) / 16), centre[1] + 1.2 * radius * Math.sin((i * Math.PI) / 16)]);
  return elements.flatMap((each): ({ kind: string } & Raw)[] => {
    const { type, geometry, members } = recordOf(each);
    const tags = recordOf(recordOf(each).tags);
    const street = [tags['addr:street'], tags['addr:housenumber']].filter(Boolean).join(' ');
    if (tags.building && tags.building !== 'no') {
      const levels = metresIn(tags['building:levels']);
      const stated = metresIn(tags.height);
      const height = stated ?? (levels && levels * LEVEL);
      const rings = type === 'relation' ? joined(listOf(members).map(recordOf).filter(({ role }) => role === 'outer').map((member) => line(member.geometry))) : [line(geometry)];
      return rings.map((ring) => ({ kind: 'building', name: text(tags.name) || street, ring, height, heightFrom: stated ? 'tag' : levels ? 'levels' : '' }));
    }
    const usual = typeof tags.highway === 'string' && Object.hasOwn(WIDTHS, tags.highway) ? WIDTHS[tags.highway] : null;
    if (usual === null || tags.area === 'yes') return [];
    const lanes = metresIn(tags.lanes);
    const stated = metresIn(tags.width);
    const road = {
      kind: 'road', name: tags.name, label: tags.ref, lanes, surface: tags.surface, oneway: tags.oneway === 'yes',
      width: stated ?? (lanes ? lanes * LANE : usual), widthFrom: stated ? 'tag' : lanes ? 'lanes' : 'kind',
    };
    return within(line(geometry), reach).map((part) => ({ ...road, line: part }));
  });
}

/// The parts of a line inside an outline: roads lead far beyond the site.
function within(line: readonly Point[], reach: readonly Point[]): Point[][] {
  const parts: Point[][] = [];
  for (let i = 1; i < line.length; i++) {
    for (const [a, b] of clipSegment(reach, line[i - 1], line[i])) {
      const last = parts.at(-1);
      if (last && distance(last.at(-1)!, a) < 1e-6) last.push(b);
      else parts.push([a, b]);
    }
  }
  return parts;
}

/// Rings out of pieces that follow each other at their ends, either way round.
function joined(pieces: readonly Point[][]): Point[][] {
  const same = (p: Point, q: Point) => distance(p, q) < 0.01;
  const rings: Point[][] = [];
  const left = pieces.filter((piece) => piece.length > 1).map((piece) => [...piece]);
  while (left.length) {
    const ring = left.shift()!;
    while (!same(ring[0], ring.at(-1)!)) {
      const at = left.findIndex((piece) => same(piece[0], ring.at(-1)!) || same(piece.at(-1)!, ring.at(-1)!));
      if (at < 0) break;
      const [next] = left.splice(at, 1);
      ring.push(...(same(next[0], ring.at(-1)!) ? next : next.reverse()).slice(1));
    }
    rings.push(ring);
  }
  return rings;
}
