/// Stretches of a line inside plan rings: joists and beams between a floor's edges, and section cuts.

import { cross, dot, sub, type Point, type Polygon } from '../../base/plane';

export type Stretch = [from: number, to: number];

const SHORTEST = 1; // mm

/// The stretches, as distances from `o`, where the line through `o` in the direction (c, s) lies inside the
/// rings. With an outline and its holes as rings these are the stretches inside the floor.
export function clipLine(o: Point, c: number, s: number, rings: readonly Polygon[]): Stretch[] {
  const d: Point = [c, s];
  const crossings: number[] = [];
  for (const ring of rings) {
    for (let i = 0; i < ring.length; i++) {
      const [p, q] = [sub(ring[i], o), sub(ring[(i + 1) % ring.length], o)];
      const [above, below] = [cross(d, p), cross(d, q)];
      // a corner on the line counts as below it, so it is counted once
      if (above > 0 === below > 0) continue;
      const [from, to] = [dot(p, d), dot(q, d)];
      crossings.push(from + ((to - from) * above) / (above - below));
    }
  }
  crossings.sort((a, b) => a - b);
  const found: Stretch[] = [];
  for (let i = 0; i + 1 < crossings.length; i += 2) {
    if (crossings[i + 1] - crossings[i] > SHORTEST) found.push([crossings[i], crossings[i + 1]]);
  }
  return found;
}

/// What two lists of stretches have in common.
export function commonStretches(first: readonly Stretch[], second: readonly Stretch[]): Stretch[] {
  const found: Stretch[] = [];
  for (const [a0, a1] of first) {
    for (const [b0, b1] of second) if (Math.min(a1, b1) - Math.max(a0, b0) > 1e-6) found.push([Math.max(a0, b0), Math.min(a1, b1)]);
  }
  return found;
}

/// Stretches that overlap or touch, as one.
export function joinStretches(stretches: readonly Stretch[]): Stretch[] {
  const joined: Stretch[] = [];
  for (const [from, to] of stretches.toSorted((a, b) => a[0] - b[0])) {
    const last = joined.at(-1);
    if (last && from <= last[1] + 1e-6) last[1] = Math.max(last[1], to);
    else joined.push([from, to]);
  }
  return joined;
}
