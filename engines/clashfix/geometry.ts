/// Bodies as blocks: each leg of a run is one, any other element is one as a whole. Two blocks meet as deep as the least
/// way that parts them; the axes tried are those of the separating axis theorem.

import type { Block, Box, FixElement, Vec3 } from './model';

export const add = (a: Vec3, b: Vec3): Vec3 => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const sub = (a: Vec3, b: Vec3): Vec3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const mul = (a: Vec3, k: number): Vec3 => [a[0] * k, a[1] * k, a[2] * k];
export const dot = (a: Vec3, b: Vec3): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const cross = (a: Vec3, b: Vec3): Vec3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
export const length = (a: Vec3): number => Math.hypot(...a);

const UPRIGHT = 0.9;
const WORLD: Block['axes'] = [[1, 0, 0], [0, 1, 0], [0, 0, 1]];

/// Elements are never changed in place, so what was worked out for one holds.
function kept<T>(work: (element: FixElement) => T): (element: FixElement) => T {
  const known = new WeakMap<FixElement, { value: T }>();
  return (element) => {
    let found = known.get(element);
    if (!found) known.set(element, (found = { value: work(element) }));
    return found.value;
  };
}

/// The blocks of an element, leg by leg for a run.
export const blocksOf = kept(({ path, section, turn, box }): readonly Block[] => {
  if (!path) return turn ? [turn] : box ? [blockOf(box)] : [];
  const { w, h } = section ?? { w: 0, h: 0 };
  // a riser keeps the side of the leg before it
  const level = path.slice(1).map((b, i) => sub(b, path[i])).find((d) => Math.abs(d[2]) < UPRIGHT * length(d));
  let side: Vec3 = level ? across(level) : [1, 0, 0];
  return path.slice(1).flatMap((b, i): Block[] => {
    const way = sub(b, path[i]);
    const long = length(way);
    if (long < 1) return [];
    const d = mul(way, 1 / long);
    if (Math.abs(d[2]) < UPRIGHT) side = across(d);
    return [{ at: mul(add(path[i], b), 0.5), axes: [d, side, cross(d, side)], half: [long / 2, w / 2, h / 2] }];
  });
});

const across = ([x, y]: Vec3): Vec3 => [-y / Math.hypot(x, y), x / Math.hypot(x, y), 0];
const blockOf = ([x0, y0, z0, x1, y1, z1]: Box): Block => ({ at: [(x0 + x1) / 2, (y0 + y1) / 2, (z0 + z1) / 2], axes: WORLD, half: [(x1 - x0) / 2, (y1 - y0) / 2, (z1 - z0) / 2] });

export function boxOfBlock({ at, axes, half }: Block): Box {
  const reach = [0, 1, 2].map((axis) => axes.reduce((sum, each, i) => sum + Math.abs(each[axis]) * half[i], 0));
  return [at[0] - reach[0], at[1] - reach[1], at[2] - reach[2], at[0] + reach[0], at[1] + reach[1], at[2] + reach[2]];
}

export function unionOf(boxes: readonly Box[]): Box | null {
  if (!boxes.length) return null;
  return [0, 1, 2, 3, 4, 5].map((i) => (i < 3 ? Math.min : Math.max)(...boxes.map((box) => box[i]))) as unknown as Box;
}

export const boxOf = kept((element): Box | null => unionOf(blocksOf(element).map(boxOfBlock)));

/// How far two boxes overlap; negative when they lie apart.
export const boxOverlap = (a: Box, b: Box): number =>
  Math.min(Math.min(a[3], b[3]) - Math.max(a[0], b[0]), Math.min(a[4], b[4]) - Math.max(a[1], b[1]), Math.min(a[5], b[5]) - Math.max(a[2], b[2]));

/// How far two boxes lie apart.
export const boxGap = (a: Box, b: Box): number => Math.hypot(...[0, 1, 2].map((i) => Math.max(0, a[i] - b[i + 3], b[i] - a[i + 3])));

/// How deep two blocks stand in each other, 0 or less when they don't.
export function depthOf(a: Block, b: Block): number {
  const way = sub(b.at, a.at);
  const reach = ({ axes, half }: Block, n: Vec3) => axes.reduce((sum, each, i) => sum + Math.abs(dot(each, n)) * half[i], 0);
  let least = Infinity;
  const crossed = a.axes.flatMap((one) => b.axes.map((other) => cross(one, other)));
  for (const axis of [...a.axes, ...b.axes, ...crossed]) {
    const size = length(axis);
    if (size < 1e-3) continue;
    const n = mul(axis, 1 / size);
    least = Math.min(least, reach(a, n) + reach(b, n) - Math.abs(dot(way, n)));
    if (least <= 0) return least;
  }
  return least;
}

export interface Contact {
  depth: number; // mm
  point: Vec3;
}

export function contact(a: FixElement, b: FixElement): Contact | null {
  let best: Contact | null = null;
  const others = blocksOf(b).map((block) => ({ block, box: boxOfBlock(block) }));
  for (const one of blocksOf(a)) {
    const box = boxOfBlock(one);
    for (const other of others) {
      if (boxOverlap(box, other.box) <= 0) continue;
      const depth = depthOf(one, other.block);
      if (depth <= 0 || (best && depth <= best.depth)) continue;
      const middle = (i: number) => (Math.max(box[i], other.box[i]) + Math.min(box[i + 3], other.box[i + 3])) / 2;
      best = { depth, point: [middle(0), middle(1), middle(2)] };
    }
  }
  return best;
}

/// The box round those blocks of `b` that `a` runs into.
export function struck(a: FixElement, b: FixElement): Box | null {
  const own = blocksOf(a);
  return unionOf(blocksOf(b).filter((block) => own.some((each) => depthOf(each, block) > 0)).map(boxOfBlock));
}

const PAST = 20; // mm that a hole goes beyond its host

/// What has to be cut out of a host so that another element goes through, with a gap all round.
export function holesFor(host: FixElement, through: FixElement, gap: number): Block[] {
  const hosts = blocksOf(host);
  return blocksOf(through).flatMap((block) =>
    hosts.flatMap((wall): Block[] => {
      if (depthOf(block, wall) <= 0) return [];
      const { at, axes, half } = block;
      const reach = wall.axes.reduce((sum, each, i) => sum + Math.abs(dot(each, axes[0])) * wall.half[i], PAST);
      const middle = dot(sub(wall.at, at), axes[0]);
      const end = half[0] + Math.max(half[1], half[2]) + gap; // a bend in the wall needs room too
      const [from, to] = [Math.max(-end, middle - reach), Math.min(end, middle + reach)];
      return from < to ? [{ at: add(at, mul(axes[0], (from + to) / 2)), axes, half: [(to - from) / 2, half[1] + gap, half[2] + gap] }] : [];
    }),
  );
}
