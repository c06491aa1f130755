/// What lies under the pointer, and what a box holds. Small things win over large ones, lines over areas and
/// what is cut over what lies below.

import { cross, nearestOn, sub, type Box, type Point } from '../../../base/plane';
import { holds } from '../cut/storey-cut';
import type { PlanScene } from '../scene/scene';
import { boxOfLists, boxOfNumbers } from './paths';

type Key = number | string;

/**
 * A target has areas, lines or both, and its box encloses them all. `loops` hold two numbers per
 * point, `segs` four per separate line.
 */
interface Target {
  key: Key;
  rank: number; // what is picked first comes first
  box: Box;
  loops: ArrayLike<number>[]; // flat, closed
  segs: ArrayLike<number>[];
}

const SIDE = 2000; // mm, of the cells in which targets are looked up
const MOST_CELLS = 400; // larger targets are asked each time

/**
 * Repeats the first point at the end, so that the closing side is there to be measured: three
 * points give eight numbers. An empty polygon gives an empty list.
 */
const flat = (polygon: readonly Point[]) => [...polygon.flat(), ...(polygon[0] ?? [])];

/**
 * Finds keys by place or by box. A new scene is only noted, and the first question after it builds
 * the targets and their cells through `make`.
 */
export class HitTest {
  private targets: Target[] = [];
  private cells = new Map<string, Target[]>();
  private large: Target[] = [];
  /**
   * Targets by the identity of their scene record, so records that a new scene takes over aren't
   * measured again. A record changed in place would keep its old shape and rank here.
   */
  private known = new WeakMap<object, Target>();
  /**
   * Set only while a scene waits to be built; each public question must check it before it reads
   * targets or cells.
   */
  private scene: PlanScene | null = null;

  setScene(scene: PlanScene): void {
    this.scene = scene;
    this.targets = [];
  }

  private make(): void {
    const scene = this.scene!;
    this.scene = null;
    const target = (record: object & { key: Key }, rank: number, loops: () => ArrayLike<number>[], segs: () => ArrayLike<number>[]) => {
      let found = this.known.get(record);
      if (!found) {
        found = { key: record.key, rank, loops: loops(), segs: segs(), box: { x0: 0, y0: 0, x1: 0, y1: 0 } };
        found.box = boxOfLists([...found.loops, ...found.segs]);
        this.known.set(record, found);
      }
      // An inverted box, with x0 above x1, has no place in the cells, so its target is left out.
      if (found.box.x0 <= found.box.x1) this.targets.push(found);
    };
    // walls mostly stand on grid lines, and those go on beyond them
    for (const each of scene.grids) target(each, 2.5, () => [], () => [[...each.a, ...each.b]]);
    for (const each of scene.annos) target(each, 0, () => [], () => [each.pick]);
    for (const each of scene.drafting) {
      target(each, 0, () => [], () => each.lines);
      // The area is a target of its own with its own key: the lines go before everything of a
      // higher rank, while the area gives way to walls and furniture but still goes before rooms.
      if (each.area) target(each.area, 4, () => each.area!.rings.map(flat), () => []);
    }
    for (const each of scene.symbols) target(each, 1, () => (each.poly ? [flat(each.poly)] : []), () => [...(each.lines ?? []), ...(each.thin ?? []), ...(each.pickLines ?? [])]);
    for (const each of scene.cut) target(each, each.fine ? 1 : 2, () => each.loops ?? [], () => [each.segs]);
    for (const each of [...scene.walls, ...scene.through]) target(each, 2, () => each.pieces.map(flat), () => []);
    for (const each of scene.below) target(each, 3, () => hullOf(each.segs), () => [each.segs]);
    for (const each of scene.above) target(each, 3, () => [], () => [each.segs]);
    // Holes are further loops. A point in a hole lies in two loops, which `distanceTo` counts as
    // outside.
    for (const each of scene.rooms) target(each, 5, () => [flat(each.poly), ...(each.holes ?? []).map(flat)], () => []);

    this.cells = new Map();
    this.large = [];
    for (const each of this.targets) {
      const { x0, y0, x1, y1 } = each.box;
      // Both ends count: a wall from 0 to 8000 by 0 to 300 lies in cells 0 to 4 across and 0 up,
      // five in all.
      const [i0, j0, i1, j1] = [x0, y0, x1, y1].map((value) => Math.floor(value / SIDE));
      if ((i1 - i0 + 1) * (j1 - j0 + 1) > MOST_CELLS) this.large.push(each);
      else {
        for (let i = i0; i <= i1; i++) {
          for (let j = j0; j <= j1; j++) {
            const there = this.cells.get(`${i},${j}`);
            if (there) there.push(each);
            else this.cells.set(`${i},${j}`, [each]);
          }
        }
      }
    }
  }

  at(p: Point, tolerance: number): Key | null {
    return this.all(p, tolerance)[0] ?? null;
  }

  /// Everything at a place, what is picked first in front.
  all(p: Point, tolerance: number): Key[] {
    if (this.scene) this.make();
    // A set, since a target stands in every cell that its box meets.
    const near = new Set(this.large);
    const [i0, j0, i1, j1] = [p[0] - tolerance, p[1] - tolerance, p[0] + tolerance, p[1] + tolerance].map((value) => Math.floor(value / SIDE));
    // With a wide tolerance, walking the cells would cost more than asking all targets.
    if ((i1 - i0 + 1) * (j1 - j0 + 1) > MOST_CELLS) for (const each of this.targets) near.add(each);
    else for (let i = i0; i <= i1; i++) for (let j = j0; j <= j1; j++) for (const each of this.cells.get(`${i},${j}`) ?? []) near.add(each);

    const found: { key: Key; score: number }[] = [];
    for (const each of near) {
      const { x0, y0, x1, y1 } = each.box;
      if (p[0] < x0 - tolerance || p[0] > x1 + tolerance || p[1] < y0 - tolerance || p[1] > y1 + tolerance) continue;
      const away = distanceTo(each, p);
      if (away > tolerance) continue;
      const size = Math.max(x1 - x0, y1 - y0);
      // Rank decides first: distance adds at most 1e5 and size at most 9e4, far less than the 5e6
      // between the closest ranks. Within a rank, a fifth of the tolerance weighs as much as 20 m
      // of size. A tolerance of 0 would otherwise divide 0 by 0.
      found.push({ key: each.key, score: each.rank * 1e7 + (away / (tolerance || 1)) * 1e5 + Math.min(size, 9e4) });
    }
    // Several targets can carry one key; the set keeps its first place, which is its best score.
    return [...new Set(found.sort((a, b) => a.score - b.score).map(({ key }) => key))];
  }

  /**
   * A key can have several targets. With `touching` one of them is enough; without it the box must
   * hold them all, so a single part outside drops the key.
   */
  inside(box: Box, touching: boolean): Key[] {
    if (this.scene) this.make();
    const whole = new Map<Key, boolean>();
    for (const each of this.targets) {
      if (each.rank === 5) continue; // rooms are picked one by one
      const { x0, y0, x1, y1 } = each.box;
      const held = x0 >= box.x0 && y0 >= box.y0 && x1 <= box.x1 && y1 <= box.y1;
      const taken = touching ? held || touches(each, box) : held;
      whole.set(each.key, touching ? taken || (whole.get(each.key) ?? false) : taken && (whole.get(each.key) ?? true));
    }
    return [...whole].flatMap(([key, taken]) => (taken ? [key] : []));
  }
}

const FURNITURE = 4000; // mm; larger things are picked by their lines

/// What small things cover, so that a click on a table picks it.
function hullOf(segs: readonly number[]): number[][] {
  const { x0, y0, x1, y1 } = boxOfNumbers(segs);
  // The negation also turns away a size of NaN.
  if (!(Math.max(x1 - x0, y1 - y0) < FURNITURE)) return [];
  const points = Array.from({ length: segs.length / 2 }, (_, i): Point => [segs[2 * i], segs[2 * i + 1]]).sort((p, q) => p[0] - q[0] || p[1] - q[1]);
  // Builds one side of the convex hull from sorted points, dropping each point that makes no
  // proper turn, duplicates included. The last point is cut off because the other side starts with
  // it. The eight points of a ruled rectangle come down to its four corners.
  const half = (list: readonly Point[]) => {
    const chain: Point[] = [];
    for (const p of list) {
      while (chain.length > 1 && cross(sub(chain[chain.length - 1], chain[chain.length - 2]), sub(p, chain[chain.length - 2])) <= 0) chain.pop();
      chain.push(p);
    }
    return chain.slice(0, -1);
  };
  return [flat([...half(points), ...half(points.toReversed())])];
}

/**
 * Gives 0 inside an odd number of loops, otherwise the distance to the nearest line or loop side,
 * and Infinity where there is neither.
 */
function distanceTo({ loops, segs }: Target, p: Point): number {
  let inside = false;
  for (const loop of loops) if (holds(loop, ...p)) inside = !inside;
  if (inside) return 0;
  let least = Infinity;
  for (const list of segs) for (let i = 0; i + 3 < list.length; i += 4) least = Math.min(least, toSegment(p, list[i], list[i + 1], list[i + 2], list[i + 3]));
  // Steps by one point, not by a whole segment, since neighbouring sides of a loop share a point.
  for (const list of loops) for (let i = 0; i + 3 < list.length; i += 2) least = Math.min(least, toSegment(p, list[i], list[i + 1], list[i + 2], list[i + 3]));
  return least;
}

function toSegment(p: Point, x0: number, y0: number, x1: number, y1: number): number {
  const t = nearestOn(p, [x0, y0], [x1, y1]);
  return Math.hypot(p[0] - x0 - (x1 - x0) * t, p[1] - y0 - (y1 - y0) * t);
}

function touches({ loops, segs }: Target, box: Box): boolean {
  const middle: Point = [(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2];
  // Catches a box that lies wholly within an area, where no line crosses it.
  if (loops.filter((loop) => holds(loop, ...middle)).length % 2) return true;
  // Narrows the share of the line, 0 to 1, that lies within the box on both axes. A line from (0,
  // 0) to (8000, 0) and a box from x = 900 to 4000 leave 0.1125 to 0.5; an empty range means a
  // miss.
  const crosses = (x0: number, y0: number, x1: number, y1: number) => {
    let [from, to] = [0, 1];
    for (const [start, step, low, high] of [[x0, x1 - x0, box.x0, box.x1], [y0, y1 - y0, box.y0, box.y1]]) {
      // A line along the other axis would divide by almost 0; it lies between the two limits or
      // misses altogether.
      if (Math.abs(step) < 1e-9) {
        if (start < low || start > high) return false;
        continue;
      }
      const [s, t] = [(low - start) / step, (high - start) / step];
      from = Math.max(from, Math.min(s, t));
      to = Math.min(to, Math.max(s, t));
    }
    return from <= to;
  };
  for (const list of segs) for (let i = 0; i + 3 < list.length; i += 4) if (crosses(list[i], list[i + 1], list[i + 2], list[i + 3])) return true;
  for (const list of loops) for (let i = 0; i + 3 < list.length; i += 2) if (crosses(list[i], list[i + 1], list[i + 2], list[i + 3])) return true;
  return false;
}
