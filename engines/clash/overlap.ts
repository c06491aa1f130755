/// Whether two bodies share room. Touching isn't sharing, and neither is lying wholly in the other: the surface of
/// each must reach into the body of the other, deeper than the tolerance allows. A body thinner than that, such as
/// the sheet of a duct, is gone through once a surface stands in its middle.

import { Surface, type Vec3 } from './surface';
import { line, meet, NOISE } from './triangles';

export const LEAST = 5e-4; // m; what is shallower touches
const MIDDLE = 0.3; // of the thickness
const MOST_MEETINGS = 6000;
const MOST_TRIANGLES = 24; // asked for how deep they reach
const MOST_CORNERS = 72;

export interface Overlap {
  depth: number; // m, how deep the surface of one reaches into the other
  point: Vec3;
}

type Box = ArrayLike<number>;

/// `boxes` are those round the two.
export function overlap(a: Surface, b: Surface, boxes: readonly [Box, Box], tolerance: number): Overlap | null {
  const shared = common(...boxes);
  const width = Math.min(...[0, 1, 2].map((axis) => shared[axis + 3] - shared[axis]));
  const need = (body: Surface) => Math.max(LEAST, Math.min(tolerance, body.thickness * MIDDLE));
  const [solidA, solidB] = [a.thickness > 0, b.thickness > 0];
  // nothing reaches deeper than the boxes overlap
  if ((solidB && width < need(b)) || (solidA && width < need(a)) || width < 0) return null;

  const [onA, onB] = [new Map<number, number[]>(), new Map<number, number[]>()];
  let meetings = 0;
  Surface.pairs(a, b, () => NOISE, (i, j) => {
    if (!meet(a.t, i * 9, b.t, j * 9)) return;
    note(onA, i);
    note(onB, j);
    return ++meetings >= MOST_MEETINGS;
  });
  if (!solidA && !solidB) return meetings ? { depth: width, point: meanOf([...onA.values()][0]) } : null;
  if (meetings) {
    const into = solidB ? reach(a, onA, b, shared) : null;
    if (into && into.depth < need(b)) return same(a, b, boxes) ? twice(a, width) : null;
    const back = solidA ? reach(b, onB, a, shared) : null;
    if (back && back.depth < need(a)) return null;
    const deeper = !into || (back && back.depth > into.depth) ? back! : into;
    // two thin sheets reach nowhere deep, however far their bodies stand in each other
    return { depth: deeper.depth < tolerance ? Math.max(width, deeper.depth) : deeper.depth, point: (into ?? back!).point };
  }
  return null;
}

function note(on: Map<number, number[]>, triangle: number): void {
  const points = on.get(triangle);
  if (points) points.push(...line);
  else on.set(triangle, [...line]);
}

const common = (a: Box, b: Box): number[] => [0, 1, 2, 3, 4, 5].map((k) => (k < 3 ? Math.max(a[k], b[k]) : Math.min(a[k], b[k])));

function meanOf(points: readonly number[]): Vec3 {
  const mean: Vec3 = [0, 0, 0];
  points.forEach((value, k) => (mean[k % 3] += (value * 3) / points.length));
  return mean;
}

/// The deepest place of a surface in the other body: looked for on the triangles that cross its surface, between
/// where they enter and leave, and at the corners near it.
function reach(surface: Surface, on: ReadonlyMap<number, number[]>, body: Surface, near: Box): Overlap {
  const best: Overlap = { depth: 0, point: meanOf(on.values().next().value ?? [0, 0, 0]) };
  const ask = (x: number, y: number, z: number) => {
    const depth = body.distance(x, y, z, best.depth);
    if (depth <= best.depth || !body.inside(x, y, z)) return;
    best.depth = depth;
    best.point = [x, y, z];
  };
  const { t } = surface;
  const step = Math.max(1, Math.ceil(on.size / MOST_TRIANGLES));
  let at = 0;
  for (const [triangle, ends] of on) {
    if (at++ % step) continue;
    const middles: Vec3[] = [];
    for (let k = 0; k < ends.length; k += 6) middles.push([(ends[k] + ends[k + 3]) / 2, (ends[k + 1] + ends[k + 4]) / 2, (ends[k + 2] + ends[k + 5]) / 2]);
    const mean = meanOf(ends);
    ask(...mean);
    const skip = Math.max(1, Math.ceil(middles.length / 8));
    for (let k = 0; k < middles.length; k += skip) {
      const here = middles[k];
      for (const there of [nearestOther(middles, k), middles[(k + (middles.length >> 1)) % middles.length]]) {
        if (there && there !== here) ask((here[0] + there[0]) / 2, (here[1] + there[1]) / 2, (here[2] + there[2]) / 2);
      }
    }
    for (let k = triangle * 9; k < triangle * 9 + 9; k += 3) {
      ask(t[k], t[k + 1], t[k + 2]);
      ask((t[k] + mean[0]) / 2, (t[k + 1] + mean[1]) / 2, (t[k + 2] + mean[2]) / 2);
    }
  }
  for (const triangle of surface.within(near, MOST_CORNERS)) ask(t[triangle * 9], t[triangle * 9 + 1], t[triangle * 9 + 2]);
  return best;
}

/// Across a thin sheet the next crossing is the one on its other side.
function nearestOther(points: readonly Vec3[], from: number): Vec3 | null {
  const [x, y, z] = points[from];
  let [best, least] = [null as Vec3 | null, Infinity];
  for (const point of points) {
    const squared = (point[0] - x) ** 2 + (point[1] - y) ** 2 + (point[2] - z) ** 2;
    if (squared > NOISE * NOISE && squared < least) [best, least] = [point, squared];
  }
  return best;
}

// Two of the same in one place: all their faces coincide, so neither surface reaches into the other.

function same(a: Surface, b: Surface, [one, two]: readonly [Box, Box]): boolean {
  if (a.count > 4 * b.count + 64 || b.count > 4 * a.count + 64) return false;
  if ([0, 1, 2, 3, 4, 5].some((k) => Math.abs(one[k] - two[k]) > 2 * LEAST)) return false;
  const covers = (part: Surface, whole: Surface) => part.within(one, MOST_CORNERS).every((k) => whole.distance(part.t[k * 9], part.t[k * 9 + 1], part.t[k * 9 + 2]) <= 2 * LEAST);
  return Math.abs(a.thickness - b.thickness) <= 0.05 * a.thickness && covers(a, b) && covers(b, a);
}

function twice({ t }: Surface, depth: number): Overlap {
  return { depth, point: meanOf([...t.slice(0, 9 * Math.min(64, t.length / 9))]) };
}
