/// Site context files: what stands round a project before anything is designed, in metres about an origin that is the
/// model's zero. Buildings and parcels can come into the model.

import { polygonArea, type Point } from '../../../base/plane';
import { finite, line, listOf, parsed, recordOf } from '../../write/rows';

const FORMAT = 'orvane-site-context';
const VERSION = 2;
const MOST = { characters: 64e6, items: 5000, corners: 2000, height: 1000 };

export interface Neighbour {
  id: string;
  kind: 'building' | 'parcel';
  name: string;
  ring: Point[]; // m
  height: number | null; // m; null where nobody knows it
  guessed: boolean; // the height, from the number of its levels
}

export type ReadContext = { ok: true; items: Neighbour[]; credits: string[] } | { ok: false; why: 'size' | 'newer' | 'format' | 'empty' };

export function readContext(text: string): ReadContext {
  if (text.length > MOST.characters) return { ok: false, why: 'size' };
  const { format, v, items: given, attribution, sources } = recordOf(parsed(text));
  if (format !== FORMAT || !Number.isInteger(v) || Number(v) < 1 || !Array.isArray(given)) return { ok: false, why: 'format' };
  if (Number(v) > VERSION) return { ok: false, why: 'newer' };
  const items = given.slice(0, MOST.items).flatMap((each, i): Neighbour[] => {
    const { id, kind, name, label, ring: corners, height, heightFrom } = recordOf(each);
    if (kind !== 'building' && kind !== 'parcel') return [];
    const ring = listOf(corners).slice(0, MOST.corners).flatMap((p): Point[] => {
      const [x, y] = listOf(p);
      return Number.isFinite(x) && Number.isFinite(y) ? [[Number(x), Number(y)]] : [];
    });
    const [first, last] = [ring[0], ring.at(-1)];
    if (ring.length > 3 && first[0] === last![0] && first[1] === last![1]) ring.pop();
    if (ring.length < 3 || Math.abs(polygonArea(ring)) < 1) return [];
    const high = finite(height, 0);
    return [{ id: line(id) || `${kind}-${i + 1}`, kind, name: line(name) || line(label), ring, height: high > 0 && high <= MOST.height ? high : null, guessed: heightFrom === 'levels' }];
  });
  if (!items.length) return { ok: false, why: 'empty' };
  const credits = [...listOf(attribution), ...listOf(sources).map((source) => recordOf(source).licence)].map((each) => line(each, 160)).filter(Boolean);
  return { ok: true, items, credits: [...new Set(credits)].slice(0, 20) };
}
