/// Triangles of a polygon with holes. Holes are first joined to the outline by bridges, which makes one loop; then
/// corners are cut off it one by one. Only corners near a triangle are tested against it, so large boards stay quick.

import { Grid } from './grid';
import { anticlockwise, boxOf, clockwise, cross, distance, sub, type Point, type Polygon } from './plane';

export interface Triangulation {
  points: Point[]; // the outline's corners, then those of each hole
  triangles: [number, number, number][]; // counter-clockwise
}

/// The outline and holes must not cross or touch.
export function triangulate(outer: Polygon, holes: readonly Polygon[] = []): Triangulation {
  const loops = [anticlockwise(outer), ...holes.map(clockwise)];
  const points = loops.flat();
  let start = 0;
  const rings = loops.map((loop) => {
    const ring = loop.map((_, i) => start + i);
    start += loop.length;
    return ring;
  });
  const [outline, ...inner] = rings;
  return { points, triangles: cutCorners(points, bridged(points, outline, inner)) };
}

const turnAt = (a: Point, b: Point, c: Point): number => cross(sub(b, a), sub(c, b));

/// One loop through all holes. From its rightmost corner a hole looks to the right; the corner that it sees there is
/// where its bridge ends.
function bridged(points: readonly Point[], outline: readonly number[], holes: readonly (readonly number[])[]): number[] {
  const loop = new Loop(points, outline);
  const rightmost = (ring: readonly number[]) => ring.reduce((best, v, i) => (points[v][0] > points[ring[best]][0] ? i : best), 0);
  const order = holes.map((ring) => ({ ring, at: rightmost(ring) })).sort((a, b) => points[b.ring[b.at]][0] - points[a.ring[a.at]][0]);
  for (const { ring, at } of order) loop.insert(loop.seenFrom(points[ring[at]]), [...ring.slice(at), ...ring.slice(0, at + 1)]);
  return loop.corners();
}

/// The loop as corners that know their neighbours, listed by height: what a hole sees to its right lies at its own
/// height, so only a strip of the loop is looked at.
class Loop {
  private readonly vertex: number[] = []; // of each corner
  private readonly next: number[] = [];
  private readonly before: number[] = [];
  private readonly strips: number[][]; // corners whose edge passes through
  private readonly low: number;
  private readonly step: number;

  constructor(
    private readonly points: readonly Point[],
    outline: readonly number[],
  ) {
    const [, y0, , y1] = boxOf(points);
    const count = Math.min(4096, Math.ceil(points.length / 8));
    this.low = y0;
    this.step = (y1 - y0) / count || 1;
    this.strips = Array.from({ length: count }, () => []);
    outline.forEach((v, i) => {
      this.vertex.push(v);
      this.next.push((i + 1) % outline.length);
      this.before.push((i + outline.length - 1) % outline.length);
    });
    for (const i of outline.keys()) this.list(i);
  }

  private at = (i: number): Point => this.points[this.vertex[i]];
  private strip = (y: number): number => Math.min(this.strips.length - 1, Math.max(0, Math.floor((y - this.low) / this.step)));

  private list(i: number): void {
    const [a, b] = [this.strip(this.at(i)[1]), this.strip(this.at(this.next[i])[1])];
    for (let s = Math.min(a, b); s <= Math.max(a, b); s++) this.strips[s].push(i);
  }

  /// Goes from a corner through a hole and back.
  insert(corner: number, ring: readonly number[]): void {
    const after = this.next[corner];
    let last = corner;
    const first = this.vertex.length;
    for (const v of [...ring, this.vertex[corner]]) {
      const made = this.vertex.push(v) - 1;
      this.next[last] = made;
      this.before[made] = last;
      last = made;
    }
    this.next[last] = after;
    this.before[after] = last;
    this.list(corner);
    for (let i = first; i <= last; i++) this.list(i);
  }

  /// The corner that a place sees when it looks to the right.
  seenFrom(from: Point): number {
    // the nearest edge that the line of sight meets; the loop's inside is to its left, so it runs upwards there
    let [nearest, best] = [Infinity, 0];
    for (const i of this.strips[this.strip(from[1])]) {
      const [a, b] = [this.at(i), this.at(this.next[i])];
      if (a[1] > from[1] || b[1] < from[1] || a[1] === b[1]) continue;
      const x = a[0] + ((b[0] - a[0]) * (from[1] - a[1])) / (b[1] - a[1]);
      if (x < from[0] || x >= nearest) continue;
      nearest = x;
      best = a[0] > b[0] ? i : this.next[i];
    }
    // corners between the line of sight and that edge's far end may hide it; the one nearest to the line is seen
    const [hit, end]: [Point, Point] = [[nearest, from[1]], this.at(best)];
    const corner = end[1] < from[1] ? [from, end, hit] : [from, hit, end];
    let slope = Infinity;
    const [s0, s1] = [this.strip(from[1]), this.strip(end[1])].sort((a, b) => a - b);
    for (let s = s0; s <= s1; s++) {
      for (const i of this.strips[s]) {
        const p = this.at(i);
        if (p[0] < from[0] || !inTriangle(p, corner[0], corner[1], corner[2])) continue;
        const own = Math.abs(p[1] - from[1]) / (p[0] - from[0] || 1e-300);
        const closer = own < slope || (own === slope && distance(p, from) < distance(this.at(best), from));
        if (closer && this.opensTo(i, from)) [slope, best] = [own, i];
      }
    }
    return best;
  }

  /// Whether a line from a corner sets off into the loop's inside. A corner with a bridge is there more than once.
  private opensTo(i: number, to: Point): boolean {
    const [a, b, c] = [this.before[i], i, this.next[i]].map(this.at);
    const [before, after] = [turnAt(a, b, to) > 0, cross(sub(c, b), sub(to, b)) > 0];
    return turnAt(a, b, c) >= 0 ? before && after : before || after;
  }

  corners(): number[] {
    const all: number[] = [];
    let i = 0;
    do {
      all.push(this.vertex[i]);
      i = this.next[i];
    } while (i);
    return all;
  }
}

const inTriangle = (p: Point, a: Point, b: Point, c: Point): boolean => turnAt(a, b, p) >= 0 && turnAt(b, c, p) >= 0 && turnAt(c, a, p) >= 0;

function cutCorners(points: readonly Point[], loop: readonly number[]): Triangulation['triangles'] {
  const size = loop.length;
  const [before, after] = [loop.map((_, i) => (i + size - 1) % size), loop.map((_, i) => (i + 1) % size)];
  const at = (i: number) => points[loop[i]];
  const gone = new Uint8Array(size);
  const convex = (i: number) => turnAt(at(before[i]), at(i), at(after[i])) > 0;
  // only corners that turn in can lie in the way of a cut
  const [x0, y0, x1, y1] = boxOf(loop.map((v) => points[v]));
  const grid = new Grid(Math.max(x1 - x0, y1 - y0, 1e-6) / Math.ceil(Math.sqrt(size)));
  const inwards = loop.flatMap((_, i) => (convex(i) ? [] : [i]));
  for (const i of inwards) grid.add([...at(i), ...at(i)]);

  const free = (i: number): boolean => {
    const [a, b, c] = [before[i], i, after[i]];
    let clear = true;
    grid.near(boxOf([at(a), at(b), at(c)]), (n) => {
      const other = inwards[n];
      if (!clear || gone[other] || [a, b, c].some((corner) => loop[corner] === loop[other])) return;
      if (!convex(other) && inTriangle(at(other), at(a), at(b), at(c))) clear = false;
    });
    return clear;
  };

  const triangles: Triangulation['triangles'] = [];
  let [i, left, idle] = [0, size, 0];
  while (left > 3 && idle <= 2 * left) {
    const spur = loop[before[i]] === loop[after[i]]; // what remains of a bridge
    // corners on a straight line wait until nothing else is left to cut
    const flat = idle > left && turnAt(at(before[i]), at(i), at(after[i])) === 0;
    if (!spur && !flat && (!convex(i) || !free(i))) {
      i = after[i];
      idle++;
      continue;
    }
    triangles.push([loop[before[i]], loop[i], loop[after[i]]]);
    gone[i] = 1;
    after[before[i]] = after[i];
    before[after[i]] = before[i];
    i = after[after[i]]; // skipping one makes fewer slivers
    left--;
    idle = 0;
  }
  triangles.push([loop[before[i]], loop[i], loop[after[i]]]);
  return triangles.filter(([a, b, c]) => a !== b && b !== c && c !== a);
}
