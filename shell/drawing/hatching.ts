/// Hatches: the rings of their boundaries, and the lines of their patterns cut to them.

import type { Hatch, HatchEdge } from '../../formats/dwg/entities';
import { arcPoints, bulgePolyline, ellipsePoints, splinePoints } from './curves';

/// One closed ring for each boundary, in the hatch's own coordinates. A ring needs three points.
export function hatchRings({ loops }: Pick<Hatch, 'loops'>): number[][] {
  return loops.map(({ polyline, edges }) => (polyline ? bulgePolyline(polyline.vertices, true) : (edges ?? []).flatMap(edgePoints))).filter((ring) => ring.length >= 6);
}

function edgePoints(edge: HatchEdge): number[] {
  switch (edge.type) {
    case 'line':
      return [edge.start.x, edge.start.y, edge.end.x, edge.end.y];
    case 'arc': {
      const { center, radius, startAngle, endAngle, ccw } = edge;
      // a clockwise edge keeps its angles mirrored
      return ccw ? arcPoints(center.x, center.y, radius, startAngle, endAngle) : arcPoints(center.x, center.y, radius, -startAngle, -endAngle, false);
    }
    case 'ellipse': {
      const { center, majorAxis, ratio = 1, startAngle, endAngle, ccw } = edge;
      return ccw ? ellipsePoints(center, majorAxis, ratio, startAngle, endAngle) : ellipsePoints(center, majorAxis, ratio, -endAngle, -startAngle);
    }
    case 'spline':
      return splinePoints(edge);
  }
}

const MOST = 30_000; // strokes of one hatch; finer ones are shown as a tone
const EXACT = 1e12; // steps from a pattern's base; beyond them one more step may change nothing

/// The strokes of the pattern inside the rings (even-odd), or null when there are too many.
export function patternLines({ lines = [] }: Pick<Hatch, 'lines'>, rings: readonly number[][]): number[][] | null {
  const made: number[][] = [];
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const ring of rings) {
    for (let i = 0; i < ring.length; i += 2) {
      minX = Math.min(minX, ring[i]);
      maxX = Math.max(maxX, ring[i]);
      minY = Math.min(minY, ring[i + 1]);
      maxY = Math.max(maxY, ring[i + 1]);
    }
  }
  for (const { angle, base, offset, dashes } of lines) {
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    const step = offset.y * c - offset.x * s; // from line to line, across them
    if (!(Math.abs(step) > 1e-9)) continue;
    const across = (x: number, y: number) => ((y - base.y) * c - (x - base.x) * s) / step;
    const corners = [across(minX, minY), across(minX, maxY), across(maxX, minY), across(maxX, maxY)];
    const [from, to] = [Math.ceil(Math.min(...corners)), Math.floor(Math.max(...corners))];
    if (!(to - from < MOST && Math.abs(from) < EXACT)) return null;
    // along and across each line, as its own x and y
    const local = rings.map((ring) => {
      const turned = new Float64Array(ring.length);
      for (let i = 0; i < ring.length; i += 2) {
        const [x, y] = [ring[i] - base.x, ring[i + 1] - base.y];
        turned[i] = x * c + y * s;
        turned[i + 1] = y * c - x * s;
      }
      return turned;
    });
    const drift = offset.x * c + offset.y * s;
    const cuts = cutsOf(local, step, from, to);
    for (let k = from; k <= to; k++) {
      const found = cuts[k - from].sort((a, b) => a - b);
      for (let i = 0; i + 1 < found.length; i += 2) {
        const y = k * step;
        for (const [a, b] of strokes(found[i], found[i + 1], drift * k, dashes, MOST - made.length)) {
          made.push([base.x + a * c - y * s, base.y + a * s + y * c, base.x + b * c - y * s, base.y + b * s + y * c]);
        }
        if (made.length >= MOST) return null;
      }
    }
  }
  return made;
}

/// Where each line from the first to the last crosses the rings.
function cutsOf(rings: readonly Float64Array[], step: number, first: number, last: number): number[][] {
  const cuts: number[][] = Array.from({ length: Math.max(0, last - first + 1) }, () => []);
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      const [x0, y0, x1, y1] = [ring[j], ring[j + 1] / step, ring[i], ring[i + 1] / step];
      if (y0 === y1) continue;
      const [low, high] = y0 < y1 ? [y0, y1] : [y1, y0];
      // half open, so that a corner on a line counts once
      for (let k = Math.max(first, Math.ceil(low)); k <= last && k < high; k++) cuts[k - first].push(x0 + ((k - y0) / (y1 - y0)) * (x1 - x0));
    }
  }
  return cuts;
}

/// The strokes between two places on a line whose dashes begin at `origin`.
function strokes(from: number, to: number, origin: number, dashes: readonly number[], most: number): [number, number][] {
  const period = dashes.reduce((sum, dash) => sum + Math.abs(dash), 0);
  if (!(period > 0)) return [[from, to]];
  if ((to - from) / period > most || !(Math.abs(from - origin) / period < EXACT)) return Array<[number, number]>(most).fill([from, to]);
  const made: [number, number][] = [];
  for (let at = origin + Math.floor((from - origin) / period) * period; at < to; ) {
    for (const dash of dashes) {
      const end = at + Math.abs(dash);
      if (dash >= 0 && end >= from && at <= to) made.push([Math.max(at, from), Math.min(end, to)]);
      at = end;
    }
  }
  return made;
}
