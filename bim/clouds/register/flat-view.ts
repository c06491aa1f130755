/// The flat view of the scans: from above, from the front or from the side, with a camera that pans and zooms, and
/// the point that a click means.

export type ViewName = 'top' | 'front' | 'side';

interface Axes {
  across: 0 | 1 | 2;
  up: 0 | 1 | 2;
  depth: 0 | 1 | 2;
  toViewer: 1 | -1; // along the depth coordinate
}

export const VIEWS: Readonly<Record<ViewName, Axes>> = {
  top: { across: 0, up: 1, depth: 2, toViewer: 1 },
  front: { across: 0, up: 2, depth: 1, toViewer: -1 },
  side: { across: 1, up: 2, depth: 0, toViewer: 1 },
};

export interface Camera {
  cx: number; // the world point in the middle
  cy: number;
  s: number; // pixels per unit
}

export interface Size {
  width: number; // px
  height: number;
}

const REACH = 10; // px round the pointer
const SAME = 1.5; // px; of points that are as near, the one nearer to the viewer is meant

export const toScreen = (x: number, y: number, { cx, cy, s }: Camera, { width, height }: Size): [number, number] => [
  width / 2 + (x - cx) * s,
  height / 2 - (y - cy) * s,
];

/// A camera that shows all points.
export function fit(clouds: readonly Float64Array[], view: ViewName, { width, height }: Size): Camera {
  const { across, up } = VIEWS[view];
  let [left, right, low, high] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const points of clouds) {
    for (let at = 0; at < points.length; at += 3) {
      const x = points[at + across];
      const y = points[at + up];
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < low) low = y;
      if (y > high) high = y;
    }
  }
  if (left > right) return { cx: 0, cy: 0, s: 1 };
  const s = 0.92 * Math.min(Math.max(1, width) / Math.max(1e-9, right - left), Math.max(1, height) / Math.max(1e-9, high - low));
  return { cx: (left + right) / 2, cy: (low + high) / 2, s };
}

/// Zooms by a factor; what is under the pointer stays there.
export function zoom({ cx, cy, s }: Camera, factor: number, x: number, y: number, { width, height }: Size): Camera {
  const next = Math.min(1e9, Math.max(1e-6, s * factor));
  const right = x - width / 2;
  const up = height / 2 - y;
  return { cx: cx + right / s - right / next, cy: cy + up / s - up / next, s: next };
}

export interface PickedPoint {
  scan: number;
  point: number; // its index among the scan's shown points
}

/// The point that a click means, out of the shown points of the given scans: the nearest to the pointer, or one that
/// is about as near and lies before it.
export function pickAt(clouds: ReadonlyMap<number, Float64Array>, view: ViewName, camera: Camera, size: Size, x: number, y: number): PickedPoint | null {
  const { across, up, depth, toViewer } = VIEWS[view];
  const near: (PickedPoint & { away: number; depth: number })[] = [];
  let least = Infinity;
  for (const [scan, points] of clouds) {
    for (let at = 0; at < points.length; at += 3) {
      const dx = size.width / 2 + (points[at + across] - camera.cx) * camera.s - x;
      if (dx > REACH || dx < -REACH) continue;
      const away = Math.hypot(dx, size.height / 2 - (points[at + up] - camera.cy) * camera.s - y);
      if (away > REACH) continue;
      least = Math.min(least, away);
      near.push({ scan, point: at / 3, away, depth: points[at + depth] * toViewer });
    }
  }
  let best: (typeof near)[number] | null = null;
  for (const each of near) if (each.away <= least + SAME && (!best || each.depth > best.depth)) best = each;
  return best && { scan: best.scan, point: best.point };
}
