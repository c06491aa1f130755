/// Cuts a drawing on paper to a rectangle.

import type { Box } from '../../../base/plane';
import type { DrawItem, PagePoint } from '../../../formats/pdf/draw-list';

/**
 * Lines and fills are cut to the box, and a line that leaves and returns becomes several items
 * with the same pen. Images only get a clip rectangle. Text is kept or dropped whole by its anchor
 * point, so kept text may still reach over the edge.
 */
export function cropped(items: readonly DrawItem[], box: Box): DrawItem[] {
  return items.flatMap((item): DrawItem[] => {
    if (item.t === 'line') return item.pts.every((p) => inside(p, box)) ? [item] : runsIn(item.pts, box).map((pts) => ({ ...item, pts }));
    if (item.t === 'fill') {
      const polys = item.polys.map((ring) => (ring.every((p) => inside(p, box)) ? ring : ringIn(ring, box))).filter((ring) => ring.length > 2);
      return polys.length ? [{ ...item, polys }] : [];
    }
    if (item.t === 'image') return [{ ...item, clip: [box.x0, box.y0, box.x1, box.y1] }];
    return item.t === 'text' && !inside([item.x, item.y], box) ? [] : [item];
  });
}

const inside = ([x, y]: PagePoint, { x0, y0, x1, y1 }: Box) => x >= x0 && x <= x1 && y >= y0 && y <= y1;

/// The parts of a polyline that lie in the rectangle.
function runsIn(pts: readonly PagePoint[], box: Box): PagePoint[][] {
  const runs: PagePoint[][] = [];
  let open = false;
  for (let i = 0; i + 1 < pts.length; i++) {
    const span = spanIn(pts[i], pts[i + 1], box);
    if (!span) {
      open = false;
      continue;
    }
    const [from, to] = span;
    const at = (t: number): PagePoint => [pts[i][0] + (pts[i + 1][0] - pts[i][0]) * t, pts[i][1] + (pts[i + 1][1] - pts[i][1]) * t];
    // A new run starts where the line enters the box, or after a segment that did not end inside.
    // Otherwise the segment continues the last run, whose end is already this segment's start.
    if (!open || from > 0) runs.push([at(from)]);
    runs[runs.length - 1].push(at(to));
    // The exact comparison holds because `to` starts at 1 and changes only when a side cuts the
    // segment short.
    open = to === 1;
  }
  return runs;
}

/// From where to where a segment lies in the rectangle, 0 to 1, by Liang and Barsky.
function spanIn([x0, y0]: PagePoint, [x1, y1]: PagePoint, box: Box): [number, number] | null {
  let [from, to] = [0, 1];
  // Each pair is the step towards one side and the room left before it. From x = -10 to 30 in a
  // box from 0 to 20, the left side gives from = 10/40 and the right side to = 30/40.
  for (const [d, room] of [[x0 - x1, x0 - box.x0], [x1 - x0, box.x1 - x0], [y0 - y1, y0 - box.y0], [y1 - y0, box.y1 - y0]]) {
    if (d === 0 && room < 0) return null;
    if (d < 0) from = Math.max(from, room / d);
    else if (d > 0) to = Math.min(to, room / d);
  }
  // A segment that merely touches the box in one point counts as outside.
  return from < to ? [from, to] : null;
}

/// A ring cut by one side of the rectangle after the other.
function ringIn(ring: readonly PagePoint[], { x0, y0, x1, y1 }: Box): PagePoint[] {
  let left = [...ring];
  for (const [axis, limit, sign] of [[0, x0, 1], [0, x1, -1], [1, y0, 1], [1, y1, -1]] as const) {
    const over = (p: PagePoint) => (p[axis] - limit) * sign;
    left = left.flatMap((p, i) => {
      const q = left[(i + 1) % left.length];
      const [a, b] = [over(p), over(q)];
      // Used only when the two ends lie on different sides of the limit, so the divisor is not
      // zero then.
      const t = a / (a - b);
      const cut: PagePoint[] = a >= 0 !== b >= 0 ? [[p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t]] : [];
      return a >= 0 ? [p, ...cut] : cut;
    });
  }
  return left;
}
