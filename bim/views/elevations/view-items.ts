/// What an elevation or section shows, as boxes in its own axes: x along the view, y up from its base. They are what can
/// be taken hold of there, and what a dragged height is caught by.

import { distance, dot, sub, type Point } from '../../../base/plane';
import { hostsOf } from '../../floors/hosts';
import { readLevels, type Level } from '../../model/levels';
import { placedRoof, readRoofs } from '../../roofs/roofs';
import { layoutOf, readStairs, stairHeight } from '../../stairs/stairs';
import { readBeams } from '../../structure/beams';
import { readColumns, type Column } from '../../structure/columns';
import { sectionSize } from '../../structure/sections';
import type { Opening, Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { loopReader } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import type { ViewFrame } from '../drawings/view-frame';

export const KINDS = ['opening', 'column', 'beam', 'stair', 'floor', 'roof', 'wall'] as const; // from the front backwards
export type ItemKind = (typeof KINDS)[number];

export interface ViewItem {
  kind: ItemKind;
  id: number;
  guid: string;
  x0: number;
  x1: number;
  y0: number;
  y1: number;
  storey: number | null;
  door?: boolean;
  xa?: number; // of walls and beams: where they start
  xb?: number;
  along?: 1 | -1; // whether a wall runs with the view
  true?: number; // how long 1 mm of the wall is in the view
  inPlane?: boolean; // of beams
  offset?: number; // of floors
}

export interface ViewLevel extends Level {
  /**
   * Height above the view's base, where `elevation` is that of the model.
   */
  y: number;
}

export interface ViewItems {
  items: ViewItem[];
  levels: ViewLevel[];
}

/**
 * The most that a beam may lean out of the picture plane, about 0.174 as a sine. Seen along [0,
 * 1], a beam from [0, 0] to [1000, 100] gives 0.0995 and is in the plane, one to [1000, 200] gives
 * 0.196 and is not. A beam without length gives 0 and passes.
 */
export const SIN10 = Math.sin((10 * Math.PI) / 180);

/// A beam is moved along a view that shows it at its length.
export const inPlane = ({ dir }: Pick<ViewFrame, 'dir'>, a: Point, b: Point): boolean => Math.abs(dot(sub(b, a), dir) / (distance(a, b) || 1)) <= SIN10;

type Records = { walls: readonly Wall[]; openings: readonly Opening[] };

/// How a frame sees places of the plan.
function sight({ right, dir, o, base, line }: ViewFrame, levels: readonly Level[]) {
  return {
    // A level at 3000 over a base of -500 stands at 3500. A storey that is null or not among the
    // levels counts as standing on the base, at 0.
    heightOf: (storey: number | null) => (levels.find(({ id }) => id === storey)?.elevation ?? base) - base,
    /// Behind a section's plane nothing is seen.
    seen: (points: readonly Point[]) => !line || points.some((p) => dot(sub(p, o), dir) >= 0),
    // Needs at least one point: with none, the ends come out as Infinity and -Infinity.
    span(points: readonly Point[]) {
      const xs = points.map((p) => dot(p, right));
      return { x0: Math.min(...xs), x1: Math.max(...xs) };
    },
  };
}

export function wallItems(frame: ViewFrame, levels: readonly Level[], { walls, openings }: Records): ViewItem[] {
  const { right } = frame;
  const { heightOf, seen, span } = sight(frame, levels);
  const items: ViewItem[] = [];
  // Openings are looked up here, so those in a wall that isn't seen get no item either.
  const shown = new Map<string, Wall>();
  for (const wall of walls) {
    const g = wallGeom(wall);
    // The middle counts as well, since that of a bulged wall lies off the straight line between
    // its ends.
    const ends = [wall.a, wall.b, g.at(g.L / 2)];
    if (!seen(ends)) continue;
    shown.set(wall.guid, wall);
    const floor = heightOf(wall.storey) + wall.baseOffset;
    // The share of the wall's direction that runs along the view: at 60° to `right` it is 0.5, so
    // 2000 mm of a straight wall take up 1000 mm. The small tolerance below keeps rounding from
    // turning round a wall that is seen end on.
    const way = dot(g.tan(0), right);
    items.push({
      kind: 'wall', id: wall.id, guid: wall.guid, storey: wall.storey, ...span(ends), y0: floor, y1: floor + wall.height,
      xa: dot(wall.a, right), along: way < -1e-9 ? -1 : 1, true: Math.abs(way),
    });
  }
  for (const opening of openings) {
    const wall = shown.get(opening.wallGuid);
    if (!wall) continue;
    const g = wallGeom(wall);
    const y0 = heightOf(opening.storey) + opening.sill;
    items.push({ kind: 'opening', door: opening.kind === 'door', id: opening.id, guid: opening.guid, storey: opening.storey, ...span([g.at(opening.offset), g.at(opening.offset + opening.width)]), y0, y1: y0 + opening.height });
  }
  return items;
}

/**
 * Null when the column stands behind a section's plane.
 */
export function columnItem(w: ModelWriter, frame: ViewFrame, levels: readonly Level[], column: Column): ViewItem | null {
  const { heightOf, seen } = sight(frame, levels);
  const { id, guid, storey, at, baseOffset, h } = column;
  if (!seen([at])) return null;
  const { width, depth } = sectionSize(w, column);
  const x = dot(at, frame.right);
  // The larger side is used however the column is turned: a section of 300 by 500 reaches 250 to
  // each side.
  const half = Math.max(width, depth) / 2;
  const floor = heightOf(storey);
  // Both ends are measured from the level, so `h` is where the top is and not the column's length:
  // a `baseOffset` of 200 with `h` 3000 gives a box 2800 high.
  return { kind: 'column', id, guid, storey, x0: x - half, x1: x + half, y0: floor + baseOffset, y1: floor + h };
}

export function viewItemsOf(w: ModelWriter, frame: ViewFrame, records: Records): ViewItems {
  const { right, base } = frame;
  const levels = readLevels(w);
  const { heightOf, seen, span } = sight(frame, levels);
  const items = wallItems(frame, levels, records);
  // Each kind is read by itself, so that an error in one costs only the rest of that kind; what it
  // had already pushed stays. Walls and openings are read before this and are not covered by it.
  const read = (reader: () => void) => {
    try {
      reader();
    } catch (error) {
      console.error(error); // the others still count
    }
  };

  read(() => {
    for (const { id, guid, kind, storey, outline, z0, z1 } of hostsOf(w)) {
      // Hosts of other kinds are passed over here; roofs get their items further down, with
      // another lower edge.
      if ((kind !== 'floor' && kind !== 'drawnfloor') || !seen(outline.poly)) continue;
      // `z0` and `z1` are elevations of the model. The offset is that of the top over its own
      // level: a top at 3150 on a level at 3000 gives 150, whatever the base.
      items.push({ kind: 'floor', id, guid, storey, ...span(outline.poly), y0: z0 - base, y1: z1 - base, offset: z1 - base - heightOf(storey) });
    }
  });
  read(() => {
    const loops = loopReader(w, levels);
    const hosts = hostsOf(w, levels, loops);
    for (const roof of readRoofs(w)) {
      const placed = placedRoof(roof, levels, loops);
      if (!placed || !seen(placed.outline.poly)) continue;
      // from the line that its height is measured at, not from the hanging eaves
      const y0 = placed.wallsLv.elevation + placed.plate - base;
      // Without a host for the roof its top falls back to the eave line, and the box is then kept
      // 1 mm high so that it never has zero or negative height.
      const top = hosts.find(({ id }) => id === roof.id)?.z1 ?? y0 + base;
      items.push({ kind: 'roof', id: roof.id, guid: roof.guid, storey: placed.wallsLv.id, ...span(placed.plan.eave), y0, y1: Math.max(y0 + 1, top - base) });
    }
  });
  read(() => {
    for (const beam of readBeams(w, null, levels)) {
      const { id, guid, storey, a, b, top } = beam;
      if (!seen([a, b])) continue;
      // `top` is measured from the storey's level, and the section hangs down from there.
      const y1 = heightOf(storey) + top;
      items.push({ kind: 'beam', id, guid, storey, ...span([a, b]), y0: y1 - sectionSize(w, beam).depth, y1, xa: dot(a, right), xb: dot(b, right), inPlane: !beam.bulge && inPlane(frame, a, b) });
    }
  });
  read(() => {
    for (const column of readColumns(w, null, levels)) items.push(...[columnItem(w, frame, levels, column)].filter((item) => item !== null));
  });
  read(() => {
    for (const stair of readStairs(w)) {
      const outline = layoutOf(stair, levels)?.outline.flat() ?? [];
      // An elevation's `seen` lets an empty outline through, and `span` can't take one, so it is
      // stopped here first.
      if (!outline.length || !seen(outline)) continue;
      const floor = heightOf(stair.storey);
      items.push({ kind: 'stair', id: stair.id, guid: stair.guid, storey: stair.storey, ...span(outline), y0: floor, y1: floor + stairHeight(stair, stair.storey, levels).height });
    }
  });
  return { items, levels: levels.map((level) => ({ ...level, y: level.elevation - base })) };
}

// Catching

export interface Caught {
  y: number;
  what: 'level' | 'edge';
  name?: string; // of a level
  guid?: string;
  of?: ItemKind; // whose edge it is
}

/// The height that a dragged one is caught by: a level before an edge.
export function catchHeight({ items, levels }: ViewItems, y: number, reach: number, skip: string): Caught | null {
  // The one closest to `y` within `reach`, the limit included, or null. At equal distance the
  // earlier one in the list stays.
  const nearest = <T>(all: readonly T[], at: (one: T) => number) => all.reduce<T | null>((best, one) => (Math.abs(at(one) - y) <= reach && (!best || Math.abs(at(one) - y) < Math.abs(at(best) - y)) ? one : best), null);
  const level = nearest(levels, (each) => each.y);
  // A level in reach wins even when an edge is closer: at `y` 2960 with a reach of 50, a level at
  // 3000 is taken before an edge at 2965.
  if (level) return { y: level.y, what: 'level', name: level.name, guid: level.guid };
  // The order of kinds settles ties, so a wall's edge is named before a floor's at the same
  // height. `skip` leaves out one element, so that a dragged one needn't be caught by its own
  // edges.
  const edges = (['wall', 'opening', 'floor', 'roof', 'beam', 'column', 'stair'] as const).flatMap((kind) =>
    items.filter((item) => item.kind === kind && item.guid !== skip).flatMap(({ y0, y1 }) => [{ y: y0, of: kind }, { y: y1, of: kind }]),
  );
  const edge = nearest(edges, (each) => each.y);
  return edge && { y: edge.y, what: 'edge', of: edge.of };
}
