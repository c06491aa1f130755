/// The closed regions of a plan: what walls and lines leave open between them (rooms), and the outline round
/// each group of walls that hang together. Walls are given as polygons; they may overlap, touch or stand free.

import { overlay, type Region } from './overlay';
import { centroidOf, inPolygon, perimeterOf, polygonArea, type Point, type Polygon } from './plane';

export interface PlanLoop {
  poly: Point[]; // anticlockwise
  holes: Point[][]; // clockwise
  area: number; // without the holes
  perimeter: number; // with the edges of the holes
  centroid: Point;
}

export interface PlanLoops {
  rooms: PlanLoop[];
  outlines: PlanLoop[]; // the largest first
}

export interface LoopOptions {
  lines?: readonly (readonly [Point, Point])[]; // separators, which divide regions without being walls
  snap?: number; // corners closer than this are one
}

/// Two walls whose faces lie this close together leave no gap between them.
const SNAP = 0.05; // mm

/// Finds the loops. They come out the same whatever order the polygons are in.
export function planLoops(polygons: readonly Polygon[], { lines = [], snap = SNAP }: LoopOptions = {}): PlanLoops {
  const regions = overlay({ layers: [polygons], lines, snap }, (covered) => (covered ? 1 : 0));
  // a gap that is hardly wider than the tolerance is no room
  const open = regions.filter(({ kind, poly }) => kind === 0 && polygonArea(poly) > snap * perimeterOf(poly));
  const groups = regions.filter(({ kind }) => kind === 1).map(({ poly }) => loopOf({ kind: 1, poly, holes: [] }));
  return { rooms: open.map(loopOf), outlines: groups.sort((a, b) => b.area - a.area) };
}

function loopOf({ poly, holes }: Region): PlanLoop {
  const [whole, ...cut] = [poly, ...holes].map((ring) => ({ area: polygonArea(ring), centre: centroidOf(ring) }));
  const area = cut.reduce((sum, hole) => sum + hole.area, whole.area);
  const middle = (axis: 0 | 1) => cut.reduce((sum, hole) => sum + hole.centre[axis] * hole.area, whole.centre[axis] * whole.area) / area;
  return {
    poly,
    holes,
    area,
    perimeter: holes.reduce((sum, hole) => sum + perimeterOf(hole), perimeterOf(poly)),
    centroid: [middle(0), middle(1)],
  };
}

/// The first loop of the list that holds a point.
export function loopAt<T extends Pick<PlanLoop, 'poly' | 'holes'>>(loops: readonly T[], point: Point): T | undefined {
  return loops.find(({ poly, holes }) => inPolygon(poly, point) && !holes.some((hole) => inPolygon(hole, point)));
}

/// A point inside an outline: its centre, else the middle of the widest stretch at the centre's height. Holes
/// are left out too where they are given.
export function labelPoint(outline: Polygon, holes: readonly Polygon[] = []): Point {
  const centre = centroidOf(outline);
  if (loopAt([{ poly: [...outline], holes: holes.map((hole) => [...hole]) }], centre)) return centre;
  const y = centre[1];
  const crossings = [outline, ...holes].flatMap((ring) =>
    ring.flatMap((p, i) => {
      const q = ring[(i + 1) % ring.length];
      return p[1] > y !== q[1] > y ? [p[0] + ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1])] : [];
    }),
  );
  crossings.sort((a, b) => a - b);
  let [best, width] = [centre, 0];
  for (let i = 0; i + 1 < crossings.length; i += 2) {
    if (crossings[i + 1] - crossings[i] <= width) continue;
    width = crossings[i + 1] - crossings[i];
    best = [(crossings[i] + crossings[i + 1]) / 2, y];
  }
  return best;
}
