/// The search for one way. Space is cut into lines along each axis, closer together than any obstacle is thick with the
/// room that is kept round it, so that none can be jumped over; the places of connections lie on lines of their own. Of
/// all ways the cheapest is found: its length, a price for each turn, and for going through what may be crossed.

export type Point3 = [x: number, y: number, z: number];

export const FREE = 0;
export const PLAIN = 1; // as good as any other place, but not the height that it is to run at
export const OPEN = 2; // in the middle of a room, where pipes are in the way
export const SOFT = 3; // may be crossed at a price
export const BLOCKED = 4;

const TURN = 1500; // mm of detour that a turn is worth
const PRICE = [1, 1.1, 3, 4]; // times the way, for each kind of place

export class Space {
  readonly lines: readonly [Float64Array, Float64Array, Float64Array];
  readonly kind: Uint8Array;
  private readonly size: readonly [number, number, number];

  constructor(low: Point3, high: Point3, step: number, exact: readonly Point3[]) {
    this.lines = [0, 1, 2].map((axis) => axisLines(low[axis], high[axis], step, exact.map((p) => p[axis]))) as unknown as [Float64Array, Float64Array, Float64Array];
    this.size = this.lines.map(({ length }) => length) as unknown as [number, number, number];
    this.kind = new Uint8Array(this.size[0] * this.size[1] * this.size[2]);
  }

  get count(): number {
    return this.kind.length;
  }

  /// Marks all places within a box; what is blocked stays so.
  fill(min: Point3, max: Point3, kind: number): void {
    const range = (axis: 0 | 1 | 2) => [first(this.lines[axis], min[axis]), first(this.lines[axis], max[axis] + 1e-9)];
    const [[x0, x1], [y0, y1], [z0, z1]] = [range(0), range(1), range(2)];
    const [nx, ny] = this.size;
    for (let z = z0; z < z1; z++) {
      for (let y = y0; y < y1; y++) {
        const row = (z * ny + y) * nx;
        for (let x = x0; x < x1; x++) if (this.kind[row + x] < kind) this.kind[row + x] = kind;
      }
    }
  }

  /// Marks all places but those within some boxes.
  only(boxes: readonly { min: Point3; max: Point3 }[], kind: number): void {
    const kept = new Uint8Array(this.kind.length);
    const all = this.kind.slice();
    this.kind.fill(0);
    for (const { min, max } of boxes) this.fill(min, max, BLOCKED);
    kept.set(this.kind);
    for (let i = 0; i < all.length; i++) this.kind[i] = kept[i] ? all[i] : Math.max(all[i], kind);
  }

  nodeAt([x, y, z]: Point3): number {
    const at = (axis: 0 | 1 | 2, value: number) => {
      const line = this.lines[axis];
      const i = Math.min(line.length - 1, first(line, value));
      return i > 0 && value - line[i - 1] < line[i] - value ? i - 1 : i;
    };
    return (at(2, z) * this.size[1] + at(1, y)) * this.size[0] + at(0, x);
  }

  pointAt(node: number): Point3 {
    const [nx, ny] = this.size;
    return [this.lines[0][node % nx], this.lines[1][Math.floor(node / nx) % ny], this.lines[2][Math.floor(node / nx / ny)]];
  }

  /// The next place in a direction (axis, then 0 for down and 1 for up), or -1 at the end.
  next(node: number, direction: number): number {
    const [nx, ny, nz] = this.size;
    const axis = direction >> 1;
    const up = direction & 1;
    const at = axis === 0 ? node % nx : axis === 1 ? Math.floor(node / nx) % ny : Math.floor(node / nx / ny);
    const most = (axis === 0 ? nx : axis === 1 ? ny : nz) - 1;
    if (up ? at === most : at === 0) return -1;
    return node + (up ? 1 : -1) * (axis === 0 ? 1 : axis === 1 ? nx : nx * ny);
  }
}

/// Evenly spaced lines that make way for the exact ones.
function axisLines(low: number, high: number, step: number, exact: readonly number[]): Float64Array {
  const own = [...new Set(exact.map((value) => Math.round(value * 1000) / 1000))].sort((a, b) => a - b);
  const lines = [...own];
  const marks = [low, ...own.filter((value) => value > low && value < high), high];
  for (let i = 1; i < marks.length; i++) {
    const [a, b] = [marks[i - 1], marks[i]];
    const parts = Math.max(1, Math.ceil((b - a) / step));
    for (let k = i === 1 ? 0 : 1; k < parts + (i === marks.length - 1 ? 1 : 0); k++) lines.push(a + ((b - a) * k) / parts);
  }
  return Float64Array.from([...new Set(lines)].sort((a, b) => a - b));
}

/// The first line at or beyond a value.
function first(line: Float64Array, value: number): number {
  let [from, to] = [0, line.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (line[middle] < value) from = middle + 1;
    else to = middle;
  }
  return from;
}

export const directionOf = (v: readonly number[]): number => {
  const axis = [0, 1, 2].reduce((best, k) => (Math.abs(v[k]) > Math.abs(v[best]) ? k : best), 0);
  return axis * 2 + (v[axis] > 0 ? 1 : 0);
};
const UPWARD = 5;
export const opposite = (direction: number): number => direction ^ 1;

export interface Way {
  from: number; // place
  heading: number; // direction in which it sets out
  goal(node: number, heading: number): boolean;
  straight(node: number, heading: number): boolean; // it goes on without a turn at the goal
  nearness(p: Point3): number; // mm at least from a place to the goal
  leg: readonly [level: number, upright: number]; // the shortest legs between two turns, mm
  falls?: boolean; // never up
}

/// The places where the way turns, from its start to its goal, or null.
export function findWay(space: Space, { from, heading, goal, straight, nearness, leg, falls = false }: Way): Point3[] | null {
  const states = space.count * 6;
  const cost = new Float32Array(states).fill(Infinity);
  const before = new Int32Array(states).fill(-1);
  const heap = new Heap();
  const start = from * 6 + heading;
  cost[start] = 0;
  heap.push(start, nearness(space.pointAt(from)));
  while (heap.length) {
    const state = heap.pop();
    const node = Math.floor(state / 6);
    const now = state % 6;
    if (heap.popped > cost[state] + nearness(space.pointAt(node)) + 1) continue; // a better one was taken since
    if (goal(node, now)) return corners(space, before, state);
    for (let to = 0; to < 6; to++) {
      if (to === opposite(now) || (falls && to === UPWARD)) continue;
      const turns = to !== now;
      let [at, way, price] = [node, 0, turns ? TURN : 0];
      let here = space.pointAt(node);
      // after a turn there is no other one before the leg is long enough
      do {
        at = space.next(at, to);
        if (at < 0 || space.kind[at] === BLOCKED) {
          at = -1;
          break;
        }
        const there = space.pointAt(at);
        const far = Math.abs(there[to >> 1] - here[to >> 1]);
        way += far;
        price += far * PRICE[space.kind[at]];
        here = there;
      } while (turns && way < leg[to >> 1 === 2 ? 1 : 0] - 1e-6 && !(goal(at, to) && straight(at, to)));
      if (at < 0) continue;
      const next = at * 6 + to;
      const total = cost[state] + price;
      if (total >= cost[next] - 1e-3) continue;
      cost[next] = total;
      before[next] = state;
      heap.push(next, total + nearness(here));
    }
  }
  return null;
}

function corners(space: Space, before: Int32Array, end: number): Point3[] {
  const points: Point3[] = [];
  for (let state = end; state >= 0; state = before[state]) points.push(space.pointAt(Math.floor(state / 6)));
  return tidy(points.reverse());
}

/// A polyline without repeated points and without those on straight stretches.
export function tidy(points: readonly Point3[]): Point3[] {
  const found: Point3[] = [];
  for (const p of points) {
    const last = found.at(-1);
    if (last && Math.hypot(p[0] - last[0], p[1] - last[1], p[2] - last[2]) < 0.5) continue;
    const [a, b] = found.slice(-2);
    if (b) {
      const [u, v] = [[b[0] - a[0], b[1] - a[1], b[2] - a[2]], [p[0] - b[0], p[1] - b[1], p[2] - b[2]]];
      const dot = u[0] * v[0] + u[1] * v[1] + u[2] * v[2];
      const both = Math.hypot(...u) * Math.hypot(...v);
      if (dot > both * (1 - 1e-6)) found.pop();
    }
    found.push(p);
  }
  return found;
}

/// A heap of states by their price.
class Heap {
  private readonly keys: number[] = [];
  private readonly items: number[] = [];
  popped = 0; // the price of the one taken last

  get length(): number {
    return this.items.length;
  }

  push(item: number, key: number): void {
    const { keys, items } = this;
    let at = items.length;
    while (at > 0) {
      const up = (at - 1) >> 1;
      if (keys[up] <= key) break;
      keys[at] = keys[up];
      items[at] = items[up];
      at = up;
    }
    keys[at] = key;
    items[at] = item;
  }

  pop(): number {
    const { keys, items } = this;
    const [top, key, item] = [items[0], keys.pop()!, items.pop()!];
    this.popped = items.length ? keys[0] : key;
    if (!items.length) return top;
    let at = 0;
    for (;;) {
      let down = 2 * at + 1;
      if (down >= items.length) break;
      if (down + 1 < items.length && keys[down + 1] < keys[down]) down++;
      if (keys[down] >= key) break;
      keys[at] = keys[down];
      items[at] = items[down];
      at = down;
    }
    keys[at] = key;
    items[at] = item;
    return top;
  }
}

/// Whether any way at all leads from a place to one of the others, turns aside: the search for the best one takes much
/// longer where there is none.
export function reaches(space: Space, from: number, goal: (node: number) => boolean): boolean {
  const seen = new Uint8Array(space.kind.length);
  const queue = new Int32Array(space.kind.length);
  let length = 1;
  queue[0] = from;
  seen[from] = 1;
  for (let at = 0; at < length; at++) {
    if (goal(queue[at])) return true;
    for (let direction = 0; direction < 6; direction++) {
      const next = space.next(queue[at], direction);
      if (next < 0 || seen[next] || space.kind[next] === BLOCKED) continue;
      seen[next] = 1;
      queue[length++] = next;
    }
  }
  return false;
}
