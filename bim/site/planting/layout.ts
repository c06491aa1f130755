/// Where the plants of a planting stand, and how large each one is. The same record always gives the same planting.

import { distanceTo, inside } from '../../../engines/terrain';
import { distance, polygonArea, boxOf, type Point, type Polygon } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import type { CrownShape, TreeSpec } from './tree-mesh';

export interface MixEntry {
  key: string;
  kind?: 'tree' | 'shrub';
  minWidth?: number; // m
  maxWidth?: number;
  height?: number;
  shape?: CrownShape;
  leaf?: boolean;
  name?: string;
}

export interface PlantingRecord {
  mode: 'area' | 'line';
  points: Point[]; // mm in the world
  mix: MixEntry[];
  spacing: number; // mm
  count: number; // 0: as the spacing gives
  regularity: number; // 0 to 1
  sizeVar: number; // 0 to 1
  seed: number;
  margin: number; // mm kept free at the edge
  offset: number; // mm by which a row stands to the left of its line
}

export const PLANTING_DEFAULTS: PlantingRecord = { mode: 'area', points: [], mix: [{ key: 'tree' }], spacing: 5000, count: 0, regularity: 0.4, sizeVar: 0.4, seed: 1, margin: 500, offset: 0 };

/**
 * Keeps a finite number within its range and replaces anything else: a spacing of 100 becomes 300,
 * a text becomes the default.
 */
const number = (value: unknown, low: number, high: number, missing: number) => (typeof value === 'number' && Number.isFinite(value) ? Math.min(high, Math.max(low, value)) : missing);

/**
 * Makes a usable record of whatever was stored. Points that aren't finite pairs are dropped, as is
 * a third coordinate. A record without a margin gets 0 here, not the 500 of the defaults.
 */
export function cleanRec(given: Partial<PlantingRecord>): PlantingRecord {
  const { points, mix, mode } = given;
  const d = PLANTING_DEFAULTS;
  return {
    mode: mode === 'line' ? 'line' : 'area',
    points: (Array.isArray(points) ? points : []).filter((p) => Array.isArray(p) && p.length >= 2 && p.every(Number.isFinite)).map(([x, y]): Point => [x, y]),
    mix: (Array.isArray(mix) && mix.length ? mix : d.mix).filter((each) => typeof each?.key === 'string').slice(0, 20),
    spacing: number(given.spacing, 300, 1e6, d.spacing),
    count: Math.round(number(given.count, 0, 5000, 0)),
    regularity: number(given.regularity, 0, 1, d.regularity),
    sizeVar: number(given.sizeVar, 0, 1, d.sizeVar),
    seed: Math.round(number(given.seed, 0, 1e9, 1)),
    margin: number(given.margin, 0, 1e6, 0),
    offset: number(given.offset, -1e6, 1e6, 0),
  };
}

export interface Plant {
  key: string;
  kind: 'tree' | 'shrub';
  width: number; // m
  height: number;
  shape?: CrownShape;
  /**
   * Only set for a plant without leaves; where it is absent, specOfPlant takes the plant as leafy.
   */
  leaf?: false;
  name?: string;
}

/**
 * Turns an entry of the mix into one plant, with v as the variation in size. It draws one random
 * number when v is 0 and two otherwise, and every later plant depends on that number of draws.
 */
export function make(entry: MixEntry, random: () => number, v: number): Plant {
  // One given width serves as both ends, and 3 m stands in for none. A maximum below the minimum
  // is raised to it.
  const low = entry.minWidth ?? entry.maxWidth ?? 3;
  const high = Math.max(low, entry.maxWidth ?? low);
  const k = 1 - v + v * random();
  const width = Math.max(0.2, low + (high - low) * (v === 0 ? 0.5 : random()));
  const kind = entry.kind ?? 'tree';
  const base = entry.height ?? (kind === 'tree' ? 1.6 : 0.8) * width;
  // With v at 1 the factor runs from 0.85 to 1.15; with v at 0 the height is exactly the base.
  const height = Math.max(0.2, base * (1 - 0.15 * v + 0.3 * v * (k - (1 - v))));
  return { key: entry.key, kind, width, height, ...(entry.shape && { shape: entry.shape }), ...(entry.leaf === false && { leaf: false as const }), ...(entry.name && { name: entry.name }) };
}

/// Sizes in steps, so that many plants share a shape.
export function specOfPlant({ kind, width, height, shape, leaf }: Plant): Partial<TreeSpec> {
  const step = kind === 'shrub' ? 0.1 : 0.25;
  // At least one step. Rounding to three decimals makes equal sizes equal numbers: 3 * 0.1 would
  // otherwise be 0.30000000000000004.
  const stepped = (count: number) => Math.round(Math.max(1, count) * step * 1000) / 1000;
  // The crown is rounded down, so a tree 3.3 m wide gets 3.25. The 1e-9 is for quotients such as
  // 0.3 / 0.1, which falls just short of 3 and would lose a step.
  const spec = { crown: stepped(Math.floor(width / step + 1e-9)), height: stepped(Math.round(height / step)), shape: shape ?? 'round', leaf: leaf !== false };
  return kind === 'shrub' ? { ...spec, trunkClear: Math.min(0.2, spec.height / 10), trunkDia: 0.03 } : spec;
}

export interface Standing {
  x: number;
  y: number;
  r: number; // mm, of its crown
}

/**
 * A crown 5 m wide keeps 2 m.
 */
const CLEAR = 0.4; // of a crown's width, between a trunk and a house or a path

/// The plants with their places, clear of buildings, of paving and of those that stand already.
export function layout(rec: PlantingRecord, keepOuts: readonly Polygon[], standing: readonly Standing[]): (Plant & { x: number; y: number })[] {
  // One seeded sequence serves the places first, then the mix and the sizes. One more draw
  // anywhere changes all that comes after it.
  const random = randomFrom(rec.seed + 1);
  const places = rec.mode === 'line' ? inRow(rec, random) : inArea(rec, random);
  const near = keepOuts.map((poly) => ({ poly, box: boxOf(poly) }));
  const placed = places.flatMap((p) => {
    const entry = rec.mix[Math.min(rec.mix.length - 1, Math.floor(random() * rec.mix.length))];
    // Made before the place is checked, so a blocked place uses up its draws too. A new house then
    // removes the plants near it without changing the sizes of the others.
    const plant = make(entry, random, rec.sizeVar);
    const clear = plant.width * 1000 * CLEAR;
    const blocked = near.some(({ poly, box }) => p[0] > box.x0 - clear && p[0] < box.x1 + clear && p[1] > box.y0 - clear && p[1] < box.y1 + clear && distanceTo(poly, ...p) < clear);
    return blocked || standing.some(({ x, y, r }) => distance([x, y], p) < Math.max(rec.spacing / 2, r / 2)) ? [] : [{ ...plant, x: p[0], y: p[1] }];
  });
  // Those that already stand count towards the number: with 20 asked for and 5 standing, at most
  // 15 are added.
  return rec.count ? placed.slice(0, Math.max(0, rec.count - standing.length)) : placed;
}

const MOST = 5000;

function inArea({ points, spacing, count, regularity, margin }: PlantingRecord, random: () => number): Point[] {
  if (points.length < 3) return [];
  // rows of triangles hold one plant on 0.866 squares of the spacing; a few more are laid than were asked for
  const apart = count ? Math.sqrt(Math.abs(polygonArea(points)) / (0.866 * count * 1.3)) : spacing;
  const { x0, y0, x1, y1 } = boxOf(points);
  // Widens the grid where the area's box would hold more than about MOST plants. A box of 1 km by
  // 1 km gets steps of some 15.2 m, even with a spacing of 5 m.
  const step = Math.max(apart, Math.sqrt(((x1 - x0) * (y1 - y0)) / MOST / 0.866));
  const found: Point[] = [];
  const loose = (1 - regularity) * 0.45 * step;
  for (let j = 0, y = y0 + step / 2; y < y1; j++, y += step * 0.866) {
    for (let x = x0 + (j % 2 ? step : step / 2); x < x1; x += step) {
      const p: Point = [x + (random() * 2 - 1) * loose, y + (random() * 2 - 1) * loose];
      // Checked after the shift, so the margin holds for the place where the plant really stands.
      if (inside(points, ...p) && edgeDistance(points, p) >= margin) found.push(p);
    }
  }
  // With a count, layout cuts the list from its front. In the order of the rows that would leave
  // the far side bare, hence the shuffle.
  if (!count) return found;
  // any of them, so that the area is covered evenly
  for (let i = found.length - 1; i > 0; i--) {
    const other = Math.floor(random() * (i + 1));
    [found[i], found[other]] = [found[other], found[i]];
  }
  return found;
}

/**
 * Distance to the nearest edge of the closed ring. It has no sign, so the caller also has to test
 * that the point is inside.
 */
function edgeDistance(points: Polygon, p: Point): number {
  return Math.min(...points.map((a, i) => {
    const b = points[(i + 1) % points.length];
    const d: Point = [b[0] - a[0], b[1] - a[1]];
    // Where the foot of the perpendicular lies along the edge, held between its ends. The 1 avoids
    // 0 / 0 when both ends are the same point.
    const t = Math.min(1, Math.max(0, ((p[0] - a[0]) * d[0] + (p[1] - a[1]) * d[1]) / (d[0] ** 2 + d[1] ** 2 || 1)));
    return distance(p, [a[0] + d[0] * t, a[1] + d[1] * t]);
  }));
}

function inRow({ points, spacing, count, regularity, margin, offset }: PlantingRecord, random: () => number): Point[] {
  const long = points.slice(1).reduce((sum, p, i) => sum + distance(points[i], p), 0) - 2 * margin;
  // A line shorter than its two margins holds nothing. The comparison is negated so that NaN is
  // turned away as well.
  if (!(long >= 0) || points.length < 2) return [];
  // Plants stand at both ends, hence the 1: 10 m at a spacing of 5 m gives 3. A given count is
  // spread over the whole length instead, so 5 plants stand 2.5 m apart.
  const n = Math.min(MOST, count || Math.floor(long / spacing + 1e-6) + 1);
  const step = count > 1 ? long / (count - 1) : spacing;
  return Array.from({ length: n }, (_, i) => {
    let s = margin + i * step + (random() * 2 - 1) * (1 - regularity) * 0.2 * step;
    for (let k = 1; k < points.length; k++) {
      const [a, b] = [points[k - 1], points[k]];
      const piece = distance(a, b);
      // Walks along the pieces until s falls within one. The last piece takes whatever remains, so
      // a plant shifted past the end stays in line with it.
      if (s > piece && k < points.length - 1) {
        s -= piece;
        continue;
      }
      const u: Point = [(b[0] - a[0]) / (piece || 1), (b[1] - a[1]) / (piece || 1)];
      // (-u[1], u[0]) points to the left of the direction: on a line running along x, an offset of
      // 1000 adds 1000 to y.
      return [a[0] + u[0] * s - u[1] * offset, a[1] + u[1] * s + u[0] * offset] as Point;
    }
    return points[0];
  });
}
