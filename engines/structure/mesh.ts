/// Meshes of four-cornered plates for slabs and walls. Outlines whose sides are square to each other get a grid, with
/// lines through their corners, holes and the points that must be nodes; others are filled as well as they go.

export type Point = readonly [number, number];

/**
 * Quads hold positions in `nodes`, counter-clockwise, so moving a node moves all quads that use
 * it.
 */
export interface Mesh {
  kind: 'grid' | 'transfinite' | 'irregular';
  nodes: Point[];
  quads: [number, number, number, number][];
}

export interface MeshFailure {
  code: 'mesh-outline' | 'mesh-size' | 'mesh-holes' | 'mesh-too-many';
  /**
   * The number of quads or grid cells asked for; set with 'mesh-too-many' only.
   */
  n?: number;
}

const MOST = 40_000; // quads
/**
 * Typed as never, so that `cleanLoop(…) ?? fail(…)` leaves a plain loop behind. The code sits on
 * the error itself, where callers read it.
 */
const fail = (code: MeshFailure['code'], n?: number): never => {
  throw Object.assign(new Error(code), { code, ...(n === undefined ? {} : { n }) });
};
/**
 * Twice the signed area of the triangle: positive when c lies to the left of the way from a to b.
 */
const cross = (a: Point, b: Point, c: Point): number => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
const far = (a: Point, b: Point): number => Math.hypot(a[0] - b[0], a[1] - b[1]);
const twiceArea = (loop: readonly Point[]): number => loop.reduce((sum, [x, y], k) => sum + x * loop[(k + 1) % loop.length][1] - loop[(k + 1) % loop.length][0] * y, 0);

/// Counter-clockwise, without repeated corners or corners on a straight run; null when nothing is left.
export function cleanLoop(outline: unknown): Point[] | null {
  if (!Array.isArray(outline)) return null;
  const kept: Point[] = [];
  for (const each of outline as unknown[]) {
    // Corners may be pairs or objects with x and y. What gives no finite number is skipped, not
    // refused.
    const { x, y } = Array.isArray(each) ? { x: Number(each[0]), y: Number(each[1]) } : { x: Number((each as { x: unknown })?.x), y: Number((each as { y: unknown })?.y) };
    if (Number.isFinite(x) && Number.isFinite(y) && !(kept.length && far(kept[kept.length - 1], [x, y]) <= 1e-6)) kept.push([x, y]);
  }
  // A loop that is closed by repeating its first corner loses the repeat, since the other
  // functions join the last corner to the first themselves.
  if (kept.length > 2 && far(kept[0], kept[kept.length - 1]) <= 1e-6) kept.pop();
  const loop = kept.filter((p, k) => {
    const [a, b] = [kept[(k + kept.length - 1) % kept.length], kept[(k + 1) % kept.length]];
    // Relative to the chord between the neighbours: over a chord of 1000 mm a corner must stand
    // off by more than 1e-6 mm. A spike that runs back to the same place has chord and cross
    // product 0 and goes too.
    return Math.abs(cross(a, p, b)) > 1e-9 * far(a, b) ** 2;
  });
  const area = twiceArea(loop);
  if (loop.length < 3 || Math.abs(area) <= 1e-6) return null;
  // Reversing in place is harmless to the caller, because the filter above made a new array.
  return area > 0 ? loop : loop.reverse();
}

/// How far all sides are turned together from the axes, or null when they aren't square to each other.
export function squareTurn(loops: readonly (readonly Point[])[]): number | null {
  const sides = loops.flatMap((loop) => loop.map((a, k) => [a, loop[(k + 1) % loop.length]] as const));
  // The longest side gives the direction, as rounding in its ends turns it least. There must be at
  // least one side, or reduce throws.
  const [a, b] = sides.reduce((best, side) => (far(...side) > far(...best) ? side : best));
  const turn = Math.atan2(b[1] - a[1], b[0] - a[0]);
  const back = turned(-turn);
  return sides.every(([p, q]) => {
    const [dx, dy] = back([q[0] - p[0], q[1] - p[1]]);
    // After turning back, a side must lie along one of the axes: its smaller part may be a
    // millionth of its length, so 0.001 mm on a side of 1000 mm.
    return Math.min(Math.abs(dx), Math.abs(dy)) <= 1e-6 * Math.max(1, Math.hypot(dx, dy));
  })
    ? turn
    : null;
}

const turned = (angle: number) => {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return ([x, y]: Point): Point => [c * x - s * y, s * x + c * y];
};

export interface MeshOptions {
  holes?: readonly unknown[];
  size: number;
  points?: readonly Point[]; // that must be nodes
}

/// Throws a `MeshFailure`.
export function meshOutline(outline: unknown, { holes: given = [], size, points = [] }: MeshOptions): Mesh & { warnings: { code: string }[]; quality: Quality } {
  const loop = cleanLoop(outline) ?? fail('mesh-outline');
  // Written this way round so that NaN and a missing size fail as well.
  if (!(size > 0)) fail('mesh-size');
  const holes = given.map((hole) => cleanLoop(hole) ?? fail('mesh-holes'));
  // Holes count too: a single skewed hole in a rectangle rules out the grid, and then the holes
  // themselves are refused below.
  const turn = squareTurn([loop, ...holes]);
  let mesh: Mesh;
  if (turn !== null) {
    // The grid only knows lines along the axes, so the outline, holes and points are turned back
    // first and the finished nodes turned forth again.
    const [back, forth] = [turned(-turn), turned(turn)];
    const flat = grid(loop.map(back), holes.map((hole) => hole.map(back)), points.map(back), size);
    mesh = { ...flat, nodes: flat.nodes.map(forth) };
  } else {
    if (holes.length) fail('mesh-holes');
    const convex = loop.length === 4 && loop.every((p, k) => cross(p, loop[(k + 1) % 4], loop[(k + 2) % 4]) > 0);
    // The transfinite mesh has no way to take in wanted points, so even a convex four-cornered
    // outline goes to the irregular one when there are some.
    mesh = convex && !points.length ? transfinite(loop, size) : irregular(loop, points, size);
  }
  // The grid stops early only above four times this many cells, as holes and notches may still
  // remove some; the real count is judged here.
  if (mesh.quads.length > MOST) fail('mesh-too-many', mesh.quads.length);
  return { ...mesh, warnings: mesh.kind === 'irregular' ? [{ code: 'mesh-irregular' }] : [], quality: quality(mesh) };
}

/// Lines across one axis: through the wanted places, and between them no further apart than the size. An edge that lies
/// just beside a point that must be a node is moved there, so that no slivers come between.
function lines(edges: readonly number[], points: readonly number[], size: number): number[] {
  const [low, high] = [Math.min(...edges), Math.max(...edges)];
  const near = size / 4;
  const fixed: number[] = [];
  const take = (value: number, within: number) => {
    // First come, first kept: a value within the given distance of one already taken is dropped.
    // That is why the points go in before the edges.
    if (!fixed.some((each) => Math.abs(each - value) <= within)) fixed.push(value);
  };
  // A point may lie up to a quarter of the size outside the outline and still draw the border to
  // itself.
  for (const value of points) if (value > low - near && value < high + near) take(value, 1);
  for (const value of edges) take(value, near);
  fixed.sort((a, b) => a - b);
  return fixed.flatMap((value, k) => {
    if (!k) return [value];
    const gap = value - fixed[k - 1];
    // A gap of 1250 at size 500 gives 3 steps of 416.7. The small allowance keeps rounding from
    // adding a step when the gap is a whole multiple.
    const n = Math.max(1, Math.ceil(gap / size - 1e-9));
    // Each gap gives its end but not its start, which the gap before it or the first line has
    // already given.
    return Array.from({ length: n }, (_, at) => fixed[k - 1] + (gap * (at + 1)) / n);
  });
}

function grid(loop: readonly Point[], holes: readonly (readonly Point[])[], points: readonly Point[], size: number): Mesh {
  const all = [...loop, ...holes.flat()];
  const [xs, ys] = ([0, 1] as const).map((axis) => lines(all.map((p) => p[axis]), points.map((p) => p[axis]), size));
  if ((xs.length - 1) * (ys.length - 1) > 4 * MOST) fail('mesh-too-many', (xs.length - 1) * (ys.length - 1));
  const nodes: Point[] = [];
  const known = new Map<number, number>();
  const node = (i: number, j: number) => {
    // One number for each crossing, since j stays below ys.length. Nodes are made when a quad
    // first asks for them, so crossings deep in a hole get none.
    const key = i * ys.length + j;
    let at = known.get(key);
    if (at === undefined) {
      known.set(key, (at = nodes.length));
      nodes.push([xs[i], ys[j]]);
    }
    return at;
  };
  const quads: Mesh['quads'] = [];
  for (let i = 0; i + 1 < xs.length; i++) {
    for (let j = 0; j + 1 < ys.length; j++) {
      // A cell is in or out as a whole, judged by its middle; this also holds up where an edge was
      // moved to a nearby line.
      const middle: Point = [(xs[i] + xs[i + 1]) / 2, (ys[j] + ys[j + 1]) / 2];
      if (inside(middle, loop) && !holes.some((hole) => inside(middle, hole))) quads.push([node(i, j), node(i + 1, j), node(i + 1, j + 1), node(i, j + 1)]);
    }
  }
  if (!quads.length) fail('mesh-outline');
  return { kind: 'grid', nodes, quads };
}

export function inside([x, y]: Point, loop: readonly Point[]): boolean {
  let odd = false;
  loop.forEach(([ax, ay], k) => {
    const [bx, by] = loop[(k + 1) % loop.length];
    // Counts the sides crossed on the way to the right. The comparison takes in one end of a side
    // only, so a corner at this height isn't counted twice and level sides never reach the
    // division.
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) odd = !odd;
  });
  return odd;
}

/// Between four corners, with as many steps on opposite sides.
export function transfinite(o: readonly Point[], size: number): Mesh {
  // The longer of two opposite sides sets the steps for both: the 6000 and 4000 sides of a
  // trapezium at size 500 both get 12.
  const steps = (a: number, b: number) => Math.max(1, Math.ceil(Math.max(a, b) / size - 1e-9));
  const n = steps(far(o[0], o[1]), far(o[3], o[2]));
  const m = steps(far(o[1], o[2]), far(o[0], o[3]));
  if (n * m > MOST) fail('mesh-too-many', n * m);
  const nodes: Point[] = [];
  const quads: Mesh['quads'] = [];
  for (let i = 0; i <= n; i++) {
    for (let j = 0; j <= m; j++) {
      const [s, t] = [i / n, j / m];
      // Shares of the four corners, in the order of the outline; they add up to 1 and leave a
      // corner where it is.
      const weights = [(1 - s) * (1 - t), s * (1 - t), s * t, (1 - s) * t];
      nodes.push([0, 1].map((k) => weights.reduce((sum, w, at) => sum + w * o[at][k], 0)) as unknown as Point);
      // Nodes are stored column by column with m + 1 in each, so the quad can name nodes of the
      // next column before they are pushed.
      if (i < n && j < m) quads.push([i * (m + 1) + j, (i + 1) * (m + 1) + j, (i + 1) * (m + 1) + j + 1, i * (m + 1) + j + 1]);
    }
  }
  return { kind: 'transfinite', nodes, quads };
}

/// Triangles of a polygon that runs counter-clockwise.
export function earClip(polygon: readonly Point[]): [number, number, number][] {
  const left = polygon.map((_, at) => at);
  const triangles: [number, number, number][] = [];
  for (let round = 0; left.length > 3; round++) {
    const ear = round > 10_000 ? -1 : left.findIndex((at, k) => {
      const [a, b, c] = [left[(k + left.length - 1) % left.length], at, left[(k + 1) % left.length]];
      const [p, q, r] = [polygon[a], polygon[b], polygon[c]];
      if (!(cross(p, q, r) > 1e-12)) return false;
      // No other remaining corner may lie in the ear or on its border. The arrowhead (0,0),
      // (4000,2000), (0,4000), (1000,2000) gives up [3, 0, 1] first and leaves [1, 2, 3].
      return !left.some((other) => other !== a && other !== b && other !== c && cross(p, q, polygon[other]) >= 0 && cross(q, r, polygon[other]) >= 0 && cross(r, p, polygon[other]) >= 0);
    });
    if (ear < 0) fail('mesh-outline');
    triangles.push([left[(ear + left.length - 1) % left.length], left[ear], left[(ear + 1) % left.length]]);
    left.splice(ear, 1);
  }
  return [...triangles, left as [number, number, number]];
}

/// Each triangle in equal parts, and each part in three quads about its middle. Points that must be nodes draw the
/// nearest node to them.
function irregular(loop: readonly Point[], points: readonly Point[], size: number): Mesh {
  const triangles = earClip(loop);
  const longest = Math.max(...triangles.flatMap(([a, b, c]) => [far(loop[a], loop[b]), far(loop[b], loop[c]), far(loop[c], loop[a])]));
  // Each part is later cut at the middles of its sides, hence twice the size: a longest side of
  // 6708 at size 500 gives n = 7. All triangles share one n, so their nodes meet along common
  // sides.
  const n = Math.max(1, Math.ceil(longest / (2 * size) - 1e-9));
  if (triangles.length * n * n * 3 > MOST) fail('mesh-too-many', triangles.length * n * n * 3);
  const nodes: Point[] = [];
  const known = new Map<string, number>();
  const node = (p: Point) => {
    // Neighbouring triangles work out the same place from different corners; rounding to a
    // hundredth of a millimetre lets them find one node.
    const key = `${Math.round(p[0] * 100)} ${Math.round(p[1] * 100)}`;
    let at = known.get(key);
    if (at === undefined) {
      known.set(key, (at = nodes.length));
      nodes.push(p);
    }
    return at;
  };
  const quads: Mesh['quads'] = [];
  for (const corners of triangles) {
    const [a, b, c] = corners.map((at) => loop[at]);
    const at = (i: number, j: number): Point => [0, 1].map((k) => a[k] + ((b[k] - a[k]) * i + (c[k] - a[k]) * j) / n) as unknown as Point;
    const split = (p: Point, q: Point, r: Point) => {
      const mid = (...list: Point[]): Point => [0, 1].map((k) => list.reduce((sum, each) => sum + each[k], 0) / list.length) as unknown as Point;
      const middle = node(mid(p, q, r));
      const [pq, qr, rp] = [node(mid(p, q)), node(mid(q, r)), node(mid(r, p))];
      quads.push([node(p), pq, middle, rp], [node(q), qr, middle, pq], [node(r), rp, middle, qr]);
    };
    for (let i = 0; i < n; i++) {
      for (let j = 0; i + j < n; j++) {
        split(at(i, j), at(i + 1, j), at(i, j + 1));
        // The part standing on its head beside the upright one; the last in each row has none.
        // Together they make n² parts.
        if (i + j < n - 1) split(at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
      }
    }
  }
  const taken = new Set<number>();
  for (const p of points) {
    let best = -1;
    nodes.forEach((each, k) => {
      // A node that already went to one point is passed over, or a second point could pull it away
      // again.
      if (!taken.has(k) && (best < 0 || far(each, p) < far(nodes[best], p))) best = k;
    });
    // A point with no free node within 0.4 of the size is left out, 200 mm at size 500; a longer
    // pull would bend the quads too far.
    if (best < 0 || far(nodes[best], p) > 0.4 * size) continue;
    taken.add(best);
    nodes[best] = p;
  }
  return { kind: 'irregular', nodes, quads };
}

export interface Quality {
  maxAspect: number;
  minAngle: number; // degrees
}

export function quality({ nodes, quads }: Pick<Mesh, 'nodes' | 'quads'>): Quality {
  // The best possible aspect and an upper bound for the angle, which is also what a mesh without
  // quads reports.
  let [maxAspect, minAngle] = [1, 180];
  for (const quad of quads) {
    const p = quad.map((at) => nodes[at]);
    const sides = p.map((each, k) => far(each, p[(k + 1) % 4]));
    maxAspect = Math.max(maxAspect, Math.max(...sides) / Math.min(...sides));
    p.forEach((each, k) => {
      const [a, b] = [p[(k + 3) % 4], p[(k + 1) % 4]];
      const dot = (a[0] - each[0]) * (b[0] - each[0]) + (a[1] - each[1]) * (b[1] - each[1]);
      // The angle comes out between 0 and 180, so a corner that bends inwards by 200 degrees reads
      // as 160.
      minAngle = Math.min(minAngle, (Math.atan2(Math.abs(cross(each, b, a)), dot) * 180) / Math.PI);
    });
  }
  return { maxAspect, minAngle };
}
