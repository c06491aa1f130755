/// The lines of cut elements that catch the pointer: outlines as the plan shows them. Where the cut merely crosses from
/// one triangle of a mesh into the next there is nothing to see, and nothing to catch.

import { ringOf, type Point } from '../../../base/plane';
import type { SceneLines } from '../scene/scene';

const STRAIGHT = 0.05; // mm by which a corner must stand out of the line past it

const known = new WeakMap<SceneLines, number[]>();

/// Segments of four numbers. A record that stays gives the same list again.
export function drawnLines(element: SceneLines): number[] {
  let lines = known.get(element);
  if (!lines) known.set(element, (lines = element.loops?.length ? element.loops.flatMap(cornersOnly) : element.segs));
  return lines;
}

/// The edges between the true corners of a closed outline, whose last point repeats the first.
function cornersOnly(loop: readonly number[]): number[] {
  const points = Array.from({ length: (loop.length >> 1) - 1 }, (_, i): Point => [loop[i * 2], loop[i * 2 + 1]]);
  const corners = points.filter((p, i) => {
    const [a, b] = [points[(i + points.length - 1) % points.length], points[(i + 1) % points.length]];
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
    return long < STRAIGHT || Math.abs((b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0])) / long > STRAIGHT;
  });
  return ringOf(corners);
}
