/// The model's side of a link: how the linked objects stand here, by which a change of them is known, and what of it can be
/// asked for.

import { distance, type Point } from '../../../base/plane';
import { readPlot } from '../limits/plot';
import { readRegions, REGION_KINDS, type RegionKind } from '../terrain/regions';
import { readTerrain } from '../terrain/terrain';
import type { ModelWriter } from '../../write/writer';
import { touched, type BookRow, type Here, type Standing } from './book';
import { ALLOWED, type ChangeSet } from './change';
import { tidy, type LinkFrame } from './frame';
import { fnv64, type LinkKind } from './package';
import { readRoads } from './roads';

/**
 * How far corners and depths may differ and still count as equal in agrees.
 */
const SAME = 2; // mm

/**
 * The part before the first colon: "region:a1" gives "region". The id must have a colon, as
 * isObjectId demands; without one, only its last character would be cut off.
 */
export const kindOf = (id: string): LinkKind => id.slice(0, id.indexOf(':')) as LinkKind;
export const regionKind = (use: string): RegionKind => REGION_KINDS.find((kind) => kind === use) ?? 'other';

/**
 * Depends on the order and on the first corner: the same outline begun at another corner gets
 * another mark.
 */
const outlineMark = (points: readonly Point[]): string => fnv64(points.map((p) => p.map(Math.round).join()).join(' '));
/**
 * Compares corner by corner from the start, without trying other starting corners or the opposite
 * direction.
 */
const alike = (a: readonly Point[], b: readonly Point[]): boolean => a.length === b.length && a.every((p, i) => distance(p, b[i]) <= SAME);

/// Reads the model once, for as long as it doesn't change.
export function hereIn(w: ModelWriter, frame: LinkFrame | null): Here {
  // All is read here, and the functions below answer from it. After a change to the model, a new
  // call is needed.
  const terrain = readTerrain(w);
  const plot = readPlot(w);
  const regions = new Map(readRegions(w).filter(({ linkId }) => linkId).map((region) => [region.linkId, region]));
  const roads = new Map(readRoads(w).map((road) => [road.link, road]));
  return {
    element(id) {
      // A model has one ground and one plot, so their ids are not compared; regions and roads are
      // looked up by the whole id.
      const found = { ground: terrain, plot, region: regions.get(id), road: roads.get(id) }[kindOf(id)];
      return found?.id ?? null;
    },
    standing(id): Standing {
      switch (kindOf(id)) {
        case 'ground':
          // The points are flat, three numbers each: 300 numbers from the source "link" give "link
          // 100", and "link 100 shaped" once there is a brush.
          return terrain ? { shape: `${terrain.source} ${terrain.pts.length / 3}${terrain.brush ? ' shaped' : ''}` } : {};
        case 'plot':
          return plot ? { boundary: outlineMark(plot.points) } : {};
        case 'region': {
          const region = regions.get(id);
          return region ? { boundary: outlineMark(region.points), use: region.kind, depth: String(Math.round(region.depth)) } : {};
        }
        case 'road':
          return roads.has(id) ? { there: 'yes' } : {};
      }
    },
    agrees(object) {
      // Without a frame, package coordinates can't be brought into the model, so nothing is said
      // to agree.
      if (!frame) return false;
      if (object.kind === 'plot') return !!plot && alike(frame.flat(object.data.boundary), plot.points);
      const region = object.kind === 'region' && regions.get(object.id);
      // Grounds and roads end here too: their surfaces are not compared.
      if (!region) return false;
      const { boundary, use, depth } = object.data as { boundary: Point[]; use: string; depth: number };
      // A depth of 0.5 in metres becomes 500 mm and agrees with 498 to 502 here. A use that is not
      // in REGION_KINDS counts as "other" on this side as well.
      return regionKind(use) === region.kind && Math.abs(depth * frame.unitMm - region.depth) <= SAME && alike(frame.flat(boundary), region.points);
    },
  };
}

/// What a request for the change made here would say. Null where nothing was changed, or something that can't be asked for.
export function wantedOf(w: ModelWriter, row: BookRow, here: Here, frame: LinkFrame): ChangeSet | null {
  const fields = touched(row, here);
  const kind = kindOf(row.id);
  if (!fields.length || !canAsk(row, here)) return null;
  const region = kind === 'region' ? readRegions(w).find(({ linkId }) => linkId === row.id) : undefined;
  const outline = region?.points ?? readPlot(w)?.points ?? [];
  // Put back into the package's coordinates and unit. The whole set is built first, and the next
  // line keeps only the touched fields.
  const all: ChangeSet = { boundary: outline.map(frame.back), ...(region && { use: region.kind, depth: tidy(region.depth / frame.unitMm) }) };
  return Object.fromEntries(fields.map((field) => [field, all[field]]));
}

export function canAsk(row: BookRow, here: Here): boolean {
  const fields = touched(row, here);
  // An empty standing means that the object is gone from the model, which can't be asked for. One
  // field that isn't allowed rules out the whole request.
  return fields.length > 0 && Object.keys(here.standing(row.id)).length > 0 && fields.every((field) => ALLOWED[kindOf(row.id)]?.includes(field));
}
