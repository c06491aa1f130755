/// The rooms of a plan after a few of its walls changed: only those that the walls touched, before or now, are found
/// again. The others stay the same objects. What changed is told from the outlines themselves, so an undone edit and
/// one that was taken back are followed like any other, and the answer is the one that the whole plan would give.
///
/// A room that is new or different lies within the rooms that a changed outline touched and that outline itself, as
/// long as none of this reaches the open land round the buildings. All that can bound it there touches one of them.

import { BoxGrid } from '../../../base/box-grid';
import { labelPoint, planLoops, type PlanLoop } from '../../../base/loops';
import { boxOf, inPolygon, type Box, type Point, type Polygon } from '../../../base/plane';

export type Line = readonly [Point, Point];

export interface FoundLoops {
  rooms: readonly PlanLoop[];
  shells: readonly PlanLoop[]; // the outlines towards the open land
}

export interface Drawing extends FoundLoops {
  polygons: readonly Polygon[];
  lines: string;
}

/// Smaller plans are found anew as quickly.
const FEW = 60;
/// Outlines farther apart than this don't bound each other's rooms.
const REACH = 1; // mm

export function findLoops(polygons: readonly Polygon[], lines: readonly Line[], before?: Drawing): Drawing {
  const drawing = { polygons, lines: JSON.stringify(lines) };
  const followed = before?.lines === drawing.lines && polygons.length >= FEW ? follow(polygons, lines, before) : null;
  if (followed) return { ...drawing, ...followed };
  const { rooms, outlines } = planLoops(polygons, { lines });
  const outside = loopFinder(rooms.map(({ poly }) => ({ poly, holes: [] })));
  return { ...drawing, rooms, shells: outlines.filter(({ poly }) => !outside(poly[0])) };
}

/// The loops of a plan that differs from an earlier one in a few outlines, or null when all must be found again.
function follow(polygons: readonly Polygon[], lines: readonly Line[], before: Drawing): FoundLoops | null {
  const [old, now] = [new Set(before.polygons), new Set(polygons)];
  const gone = before.polygons.filter((polygon) => !now.has(polygon));
  const come = polygons.filter((polygon) => !old.has(polygon));
  if (!gone.length && !come.length) return before;
  if (gone.length + come.length > polygons.length / 8) return null;
  const changed = [...gone, ...come].map(boxAround);
  const shells = before.shells.map(({ poly }) => poly);
  if (changed.some((box) => crosses(shells, box) || !shells.some((shell) => inPolygon(shell, [box.x0, box.y0])))) return null;

  const touched = new Set(before.rooms.filter((room) => changed.some((box) => touches(room, box))));
  const rings = [...touched].map(({ poly, holes }) => ({ box: boxAround(poly), rings: [poly, ...holes] }));
  const near = polygons.filter((polygon) => {
    const box = boxAround(polygon);
    return changed.some((other) => meets(box, other)) || rings.some((room) => meets(box, room.box) && crosses(room.rings, box));
  });
  if (near.length > polygons.length / 2) return null;
  const inside = loopFinder([...touched, ...gone.map((poly) => ({ poly, holes: [] }))]);
  const found = planLoops(near, { lines }).rooms.filter(({ poly, holes }) => inside(labelPoint(poly, holes)));
  const rooms = [...before.rooms.filter((room) => !touched.has(room)), ...found];
  return { rooms: rooms.sort((a, b) => inOrder(a.poly[0], b.poly[0]) || b.area - a.area), shells: before.shells };
}

/// From left to right, then upwards, as a whole plan's rooms come.
const inOrder = (p: Point, q: Point): number => (Math.abs(p[0] - q[0]) > 1e-3 ? p[0] - q[0] : Math.abs(p[1] - q[1]) > 1e-3 ? p[1] - q[1] : 0);

const boxes = new WeakMap<Polygon, Box>();

/// A polygon's box, a little wider.
export function boxAround(polygon: Polygon): Box {
  let box = boxes.get(polygon);
  if (!box) {
    const { x0, y0, x1, y1 } = boxOf(polygon);
    boxes.set(polygon, (box = { x0: x0 - REACH, y0: y0 - REACH, x1: x1 + REACH, y1: y1 + REACH }));
  }
  return box;
}

export const meets = (a: Box, b: Box): boolean => a.x0 <= b.x1 && b.x0 <= a.x1 && a.y0 <= b.y1 && b.y0 <= a.y1;

/// Whether an edge of some rings comes near a box.
const crosses = (rings: readonly Polygon[], box: Box): boolean =>
  rings.some((ring) => {
    let [px, py] = ring[ring.length - 1];
    for (const [x, y] of ring) {
      if (Math.min(x, px) <= box.x1 && Math.max(x, px) >= box.x0 && Math.min(y, py) <= box.y1 && Math.max(y, py) >= box.y0) return true;
      [px, py] = [x, y];
    }
    return false;
  });

function touches({ poly, holes }: PlanLoop, box: Box): boolean {
  if (!meets(boxAround(poly), box)) return false;
  const corner: Point = [box.x0, box.y0];
  return crosses([poly, ...holes], box) || (inPolygon(poly, corner) && !holes.some((hole) => inPolygon(hole, corner)));
}

/// `loopAt` for many questions to the same loops.
export function loopFinder<T extends { poly: Polygon; holes: readonly Polygon[] }>(loops: readonly T[]): (point: Point) => T | undefined {
  const grid = new BoxGrid(Float64Array.from(loops.flatMap(({ poly }) => {
    const { x0, y0, x1, y1 } = boxAround(poly);
    return [x0, y0, x1, y1];
  })));
  return (point) => {
    let found = loops.length;
    grid.near(point[0], point[1], point[0], point[1], (i) => {
      const { poly, holes } = loops[i];
      if (i < found && inPolygon(poly, point) && !holes.some((hole) => inPolygon(hole, point))) found = i;
    });
    return loops[found];
  };
}

const finders = new WeakMap<readonly PlanLoop[], (point: Point) => PlanLoop | undefined>();

/// `loopAt` where the same list is asked for every floor and ceiling of a storey.
export function loopIn(loops: readonly PlanLoop[], point: Point): PlanLoop | undefined {
  let find = finders.get(loops);
  if (!find) finders.set(loops, (find = loopFinder(loops)));
  return find(point);
}
