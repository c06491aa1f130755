/// Segments against a region: an outline followed by its holes.

import { cross, distance, inPolygon, mix, sub, type Point, type Polygon } from '../../../base/plane';

type Piece = [Point, Point];

const PARALLEL = 1e-12;
const SHORT = 1e-9; // parts of the segment
const TOUCHING = 1e-6;

/// The parts of a segment that lie in the region, from 0 at its start to 1 at its end.
function spans(rings: readonly Polygon[], a: Point, b: Point): [number, number][] {
  const d = sub(b, a);
  const cuts = [0, 1];
  for (const ring of rings) {
    ring.forEach((p, i) => {
      const e = sub(ring[(i + 1) % ring.length], p);
      const across = cross(d, e);
      if (Math.abs(across) < PARALLEL) return;
      const t = cross(sub(p, a), e) / across;
      const s = cross(sub(p, a), d) / across;
      if (t > 0 && t < 1 && s >= 0 && s <= 1) cuts.push(t);
    });
  }
  cuts.sort((x, y) => x - y);
  const kept: [number, number][] = [];
  for (let i = 0; i + 1 < cuts.length; i++) {
    const [from, to] = [cuts[i], cuts[i + 1]];
    if (to - from < SHORT || !inRegion(rings, mix(a, b, (from + to) / 2))) continue;
    const last = kept.at(-1);
    if (last && from - last[1] < TOUCHING) last[1] = to;
    else kept.push([from, to]);
  }
  return kept;
}

export const inRegion = ([outline, ...holes]: readonly Polygon[], p: Point): boolean => !!outline && inPolygon(outline, p) && !holes.some((hole) => inPolygon(hole, p));

const piece = (a: Point, b: Point, from: number, to: number): Piece => [from ? mix(a, b, from) : a, to === 1 ? b : mix(a, b, to)];

/// The pieces of a segment inside the region.
export const clipSegment = (rings: readonly Polygon[], a: Point, b: Point): Piece[] => (distance(a, b) > 0 ? spans(rings, a, b).map(([from, to]) => piece(a, b, from, to)) : []);

/// The pieces outside it.
export function outsideSegment(rings: readonly Polygon[], a: Point, b: Point): Piece[] {
  if (!(distance(a, b) > 0)) return [];
  const inside = spans(rings, a, b);
  const edges = [0, ...inside.flat(), 1];
  return Array.from({ length: edges.length / 2 }, (_, i) => [edges[2 * i], edges[2 * i + 1]]).flatMap(([from, to]) => (to - from > SHORT ? [piece(a, b, from, to)] : []));
}
