/// The walls, floors and roofs of a model as the panels that frame them. A floor of several rectangles becomes a
/// panel for each, a long one is parted, and so is a long wall, beside its doors and windows.

import { boxOf, distance, dot, left, mul, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { readWallOpenings } from '../../walls/openings/holes';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { shortSideDirection, type FloorFrame } from '../../floors/framing';
import { clipLine } from '../../floors/line-clip';
import { floorLoop, readLoopFloors } from '../../floors/loop-floors';
import { readLevels } from '../../model/levels';
import { clipHalf } from '../../roofs/roof-geometry';
import { placedRoof, readRoofs, roofsOver } from '../../roofs/roofs';
import { storeyLoops, type StoreyLoops } from '../../walls/loops/storey-loops';
import { buildPanel, type FloorPanelSpec, type PanelOpening, type RoofPanelSpec, type WallPanelSpec } from './builders';
import type { Panel } from './panel';
import type { StoredPanel } from './stored-panels';

/**
 * Only what the model decides about a panel. Material, size and spacing come from the stored
 * settings in `builtPanels`.
 */
type Shape = Pick<WallPanelSpec, 'kind' | 'width' | 'height' | 'openings'> | Pick<FloorPanelSpec, 'kind' | 'width' | 'span'> | Pick<RoofPanelSpec, 'kind' | 'outline'>;

export interface PanelHost {
  id: number;
  guid: string;
  storey: number;
  kind: Shape['kind'];
  name: string;
  shapes: Shape[];
  uneven: boolean; // the panels are simpler than it is
}

const LONGEST = 6000; // mm, that a panel is carried at
const CLEAR = 150; // mm, that a joint keeps off an opening

/**
 * Without a storey every list is taken whole. A caller that has traced the loops already can pass
 * `loopsOf`.
 */
export function panelHosts(w: ModelWriter, storey: number | null = null, loopsOf: (id: number) => StoreyLoops = (id) => storeyLoops(w, id)): PanelHost[] {
  const here = <T extends { storey: number | null }>(list: readonly T[]) => (storey === null ? list : list.filter((one) => one.storey === storey));
  const nameOf = (id: number) => w.read.str(w.read.a(id, 'Name')) ?? '';
  const known = new Map<number, StoreyLoops>();
  // Floors and roofs on one storey ask for the same loops, so each storey's are looked up once per
  // call.
  const loops = (id: number) => known.get(id) ?? known.set(id, loopsOf(id)).get(id)!;

  // Walls with a bulge get no panels. The opening readers below are given this shorter list too.
  const walls = readWalls(w, storey).filter(({ bulge }) => !bulge);
  const holes = [...readOpenings(w, null, walls), ...readWallOpenings(w, walls)];
  const levels = readLevels(w);
  const floor = (id: number, guid: string, on: number, poly: Polygon, voids: readonly Polygon[], frame: FloorFrame | null): PanelHost => {
    const parts = rectangles(poly, voids, frame?.direction ?? shortSideDirection(poly));
    // Only the width is parted, at half of LONGEST, so the joists keep their full span: 7000
    // across becomes three panels of about 2333.
    return { id, guid, storey: on, kind: 'floor', name: nameOf(id), uneven: !parts.exact, shapes: parts.sizes.flatMap(([width, span]) => even(width, LONGEST / 2).map((part) => ({ kind: 'floor' as const, width: part, span }))) };
  };
  return [
    ...walls.map(({ id, guid, storey: on, name, mark, a, b, height, baseOffset, shape }): PanelHost => {
      // A panel counts a sill from its own foot, so the wall's base offset comes off: 900 on a
      // wall raised by 100 becomes 800.
      const own = holes.filter(({ wall }) => wall === id).map(({ offset, width, height: high, sill }): PanelOpening => ({ x: offset, width, height: high, sill: sill - baseOffset }));
      return { id, guid, storey: on, kind: 'wall', name: mark || name, uneven: !!shape?.profile, shapes: partedWall(distance(a, b), height, own) };
    }),
    ...here(readDrawnFloors(w)).map(({ id, guid, storey: on, points, openings, frame }) => floor(id, guid, on ?? 0, points, openings.map(({ points: ring }) => ring), frame)),
    ...here(readLoopFloors(w)).flatMap((one) => {
      // A floor without a storey, or whose loop isn't found, gives no host.
      const loop = one.storey === null ? undefined : floorLoop(one, loops(one.storey));
      return loop ? [floor(one.id, one.guid, one.storey!, loop.poly, loop.holes, one.frame ?? null)] : [];
    }),
    ...(storey === null ? readRoofs(w) : roofsOver(w, storey, levels)).flatMap((roof): PanelHost[] => {
      const placed = placedRoof(roof, levels, loops);
      if (!placed) return [];
      const shapes = placed.plan.faces.flatMap(({ poly, o, n, slope }) => {
        const along = mul(left(n), -1);
        // The plan shows a slope foreshortened. Distances up it grow by this factor: at a slope of
        // 0.75 it is 1.25, so 4000 in plan is 5000 along the rafters.
        const stretch = Math.hypot(1, slope);
        const outline = poly.map((p): Point => [dot(sub(p, o), along), dot(sub(p, o), n) * stretch]);
        const { x0, x1 } = boxOf(outline);
        // Two half-plane cuts leave the strip from `part * i` to `part * (i + 1)`. The strips keep
        // the face's own coordinates, which works because `roofPanel` measures from each outline's
        // box.
        return even(x1 - x0, LONGEST).map((part, i) => ({ kind: 'roof' as const, outline: clipHalf(clipHalf(outline, 1, 0, x0 + part * (i + 1)), -1, 0, -(x0 + part * i)) }));
      });
      return [{ id: roof.id, guid: roof.guid, storey: placed.wallsLv.id, kind: 'roof', name: nameOf(roof.id), uneven: false, shapes }];
    }),
  ];
}

/// Equal parts of a length, none longer than `most`.
function even(length: number, most: number): number[] {
  // The small allowance keeps a length that is a rounding error over 6000 in one piece. A length
  // of zero still gives one part.
  const n = Math.max(1, Math.ceil(length / most - 1e-6));
  return Array.from({ length: n }, () => length / n);
}

function partedWall(length: number, height: number, openings: readonly PanelOpening[]): Shape[] {
  // Each cut starts at an equal division. One that falls in an opening or its clearance moves to
  // the nearer end of that zone: in a wall of 10 000, a cut at 5000 meets an opening from 4600 to
  // 5500, whose zone is 4450 to 5650, and goes to 4450.
  const cuts = even(length, LONGEST).slice(1).map((part, i) => {
    let at = part * (i + 1);
    for (const { x, width } of openings) {
      const [from, to] = [x - CLEAR, x + width + CLEAR];
      if (at > from && at < to) at = at - from < to - at ? from : to;
    }
    return at;
  });
  const ends = [0, ...cuts, length];
  return ends.slice(1).map((to, i) => {
    const from = ends[i];
    // An opening belongs to the panel that holds its middle, and is then measured from that
    // panel's left side: the one at 4600 lands in the panel that begins at 4450, at x = 150.
    return { kind: 'wall', width: to - from, height, openings: openings.filter(({ x, width }) => x + width / 2 > from && x + width / 2 < to).map((one) => ({ ...one, x: one.x - from })) };
  });
}

/// A floor as rectangles, each with its width across the joists and its span along them. One with slanted edges is
/// the rectangle around it.
function rectangles(poly: Polygon, holes: readonly Polygon[], direction: number): { sizes: [width: number, span: number][]; exact: boolean } {
  // Turns the floor so that its joists run along y. Widths can then be read along x and spans
  // along y.
  const angle = Math.PI / 2 - (direction * Math.PI) / 180;
  const rings = [poly, ...holes].map((ring) => ring.map((p) => turned(p, angle)));
  // An edge counts as square when its ends differ by less than 1 mm in x or in y. One slanted
  // edge, even of a hole, makes the whole floor a plain box without its holes, which `uneven`
  // reports.
  const square = rings.every((ring) => ring.every(([ax, ay], i) => {
    const [bx, by] = ring[(i + 1) % ring.length];
    return Math.min(Math.abs(ax - bx), Math.abs(ay - by)) < 1;
  }));
  const { x0, y0, x1, y1 } = boxOf(rings[0]);
  if (!square) return { sizes: [[x1 - x0, y1 - y0]], exact: false };
  // Every corner's x, of holes too, bounds a strip. Rounding to whole millimetres keeps nearly
  // equal corners from making slivers.
  const sides = [...new Set(rings.flat().map(([x]) => Math.round(x)))].sort((a, b) => a - b);
  const found: { x: number; to: number; low: number; high: number }[] = [];
  for (const [i, to] of sides.slice(1).entries()) {
    const x = sides[i];
    // The line runs through the strip's middle, away from the edges at its sides. A floor of 6000
    // by 4000 with a hole from 2000 to 3000 across and 1000 to 2000 along gives four rectangles:
    // one on each side of the hole, one below it and one above.
    for (const [low, high] of clipLine([(x + to) / 2, 0], 0, 1, rings)) {
      // A stretch that carries on its left neighbour with the same ends widens it, so a corner
      // elsewhere in the floor doesn't split a plain rectangle.
      const before = found.find((one) => one.to === x && Math.abs(one.low - low) < 1 && Math.abs(one.high - high) < 1);
      if (before) before.to = to;
      else found.push({ x, to, low, high });
    }
  }
  return { sizes: found.map(({ x, to, low, high }) => [to - x, high - low]), exact: true };
}

export interface BuiltPanel {
  name: string;
  host: PanelHost;
  panel: Panel;
}

/// The panels of a host with the settings stored for it.
export function builtPanels(host: PanelHost, settings: Omit<StoredPanel, 'id' | 'host'>): BuiltPanel[] {
  return host.shapes.map((shape, i) => {
    // The shape is spread last, so its kind and measures win over the settings.
    const panel = buildPanel({ ...settings, ...shape } as Parameters<typeof buildPanel>[0]);
    // A panel without pieces is passed over: one of an unknown size already carries an issue of
    // its own.
    if (host.uneven && panel.pieces.length) panel.issues.push({ code: 'shape' });
    return { name: host.shapes.length > 1 ? `${host.name} ${i + 1}/${host.shapes.length}` : host.name, host, panel };
  });
}
