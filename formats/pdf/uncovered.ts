/// The lines of a page as they show: without the parts that later areas lie over. Writers of drawings need them, since
/// there an area hides nothing.

import { BoxGrid } from '../../base/box-grid';
import type { DrawItem, FillItem, LineItem, PagePoint } from './draw-list';

const ON = 0.02; // mm: a line along the edge of an area is not hidden by it

/**
 * An area that can hide lines. Its rings count by the even-odd rule, so a ring inside another is a
 * hole.
 */
interface Mask {
  at: number; // its place among the items
  polys: readonly (readonly PagePoint[])[];
  box: readonly [x0: number, y0: number, x1: number, y1: number];
}

/// Areas stay as they are. Hatches hide nothing: what they stand on does.
export function uncovered(items: readonly DrawItem[]): DrawItem[] {
  const masks = items.flatMap((item, at): Mask[] => (item.t === 'fill' && !item.hatch ? [{ at, polys: item.polys, box: boxOf(item) }] : []));
  if (!masks.length) return [...items];
  // Four numbers for each mask, in the order of `masks`, so that the index the grid reports is
  // also the index there.
  const grid = new BoxGrid(Float64Array.from(masks.flatMap(({ box }) => box)));
  const later = (at: number, a: PagePoint, b: PagePoint): Mask[] => {
    const found: Mask[] = [];
    // The grid narrows the choice by boxes; `seenParts` then tests the real outlines. An area at a
    // smaller place lies under the line and can't hide it.
    grid.near(Math.min(a[0], b[0]), Math.min(a[1], b[1]), Math.max(a[0], b[0]), Math.max(a[1], b[1]), (i) => masks[i].at > at && found.push(masks[i]));
    return found;
  };
  return items.flatMap((item, at): DrawItem[] => (item.t === 'line' ? shown(item, (a, b) => later(at, a, b)) : [item]));
}

function boxOf({ polys }: FillItem): Mask['box'] {
  const box: [number, number, number, number] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const ring of polys) {
    for (const [x, y] of ring) {
      box[0] = Math.min(box[0], x);
      box[1] = Math.min(box[1], y);
      box[2] = Math.max(box[2], x);
      box[3] = Math.max(box[3], y);
    }
  }
  return box;
}

/**
 * Walks the segments and joins visible parts that meet at a corner into one run. If b to c is
 * hidden from 0.4 to 0.6, the line a, b, c becomes a, b, 0.4 and 0.6, c. A line hidden altogether
 * gives no runs and disappears; an untouched one is returned as the same object.
 */
function shown(item: LineItem, masksOver: (a: PagePoint, b: PagePoint) => Mask[]): LineItem[] {
  const runs: PagePoint[][] = [];
  let whole = true;
  // True while the last run ends exactly where the next segment starts.
  let open = false;
  for (let i = 0; i + 1 < item.pts.length; i++) {
    const [a, b] = [item.pts[i], item.pts[i + 1]];
    const over = masksOver(a, b);
    const parts = over.length ? seenParts(a, b, over) : [[0, 1] as const];
    const point = (t: number): PagePoint => (t === 0 ? a : t === 1 ? b : [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t]);
    whole &&= parts.length === 1 && parts[0][0] === 0 && parts[0][1] === 1;
    if (!parts.length) open = false;
    for (const [from, to] of parts) {
      if (!open || from > 0) runs.push([point(from)]);
      runs[runs.length - 1].push(point(to));
      open = to === 1;
    }
  }
  return whole ? [item] : runs.map((pts) => ({ ...item, pts }));
}

/// The parts of a segment that lie in none of the areas, from 0 to 1.
function seenParts(a: PagePoint, b: PagePoint, masks: readonly Mask[]): (readonly [number, number])[] {
  // Every crossing with an edge becomes a cut, then each piece is judged by its middle. A segment
  // from x = 0 to 10 over a square from 4 to 6 is cut at 0.4 and 0.6; the middle at 5 is hidden,
  // those at 2 and 8 are seen.
  const cuts = [0, 1];
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  for (const { polys } of masks) {
    for (const ring of polys) {
      ring.forEach((p, i) => {
        const q = ring[(i + 1) % ring.length];
        const [ex, ey] = [q[0] - p[0], q[1] - p[1]];
        const turn = dx * ey - dy * ex;
        // Parallel edges and edges without length have no single crossing, and dividing by `turn`
        // would fail.
        if (Math.abs(turn) < 1e-12) return;
        const t = ((p[0] - a[0]) * ey - (p[1] - a[1]) * ex) / turn;
        const s = ((p[0] - a[0]) * dy - (p[1] - a[1]) * dx) / turn;
        // The ends of the edge count, so that a crossing through a corner isn't lost. The cut may
        // then come twice; the empty piece between is skipped below.
        if (t > 0 && t < 1 && s >= 0 && s <= 1) cuts.push(t);
      });
    }
  }
  cuts.sort((p, q) => p - q);
  const long = Math.hypot(dx, dy);
  const parts: [number, number][] = [];
  for (let i = 0; i + 1 < cuts.length; i++) {
    const [from, to] = [cuts[i], cuts[i + 1]];
    // With just the cuts 0 and 1 even a segment without length is judged, so that a dot isn't lost
    // here.
    if ((to - from) * long < 1e-6 && cuts.length > 2) continue;
    const middle: PagePoint = [a[0] + (dx * (from + to)) / 2, a[1] + (dy * (from + to)) / 2];
    if (masks.some((mask) => hides(mask, middle))) continue;
    const last = parts.at(-1);
    // Joins pieces that touch, so that a line merely grazing a corner comes back as 0 to 1, which
    // `shown` needs to see it as whole.
    if (last && (from - last[1]) * long < 1e-6) last[1] = to;
    else parts.push([from, to]);
  }
  return parts;
}

function hides({ polys, box }: Mask, [x, y]: PagePoint): boolean {
  if (x < box[0] || x > box[2] || y < box[1] || y > box[3]) return false;
  let inside = false;
  for (const ring of polys) {
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
      const [p, q] = [ring[i], ring[j]];
      // The first comparison is true just for edges that pass the height of the point, so the
      // division can't be by zero, and a corner shared by two edges isn't counted twice.
      if (p[1] > y !== q[1] > y && x < ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]) + p[0]) inside = !inside;
      const [dx, dy] = [q[0] - p[0], q[1] - p[1]];
      const t = Math.min(1, Math.max(0, ((x - p[0]) * dx + (y - p[1]) * dy) / (dx * dx + dy * dy || 1)));
      // Being near any edge outweighs being inside, so a strip narrower than 0.04 mm hides
      // nothing.
      if (Math.hypot(p[0] + dx * t - x, p[1] + dy * t - y) < ON) return false;
    }
  }
  return inside;
}
