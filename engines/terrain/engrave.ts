/// Closed lines drawn onto a surface: where they run, its triangles are divided, and its shape stays what it was.

import { relaid } from './build';
import { inside, segHit, type Corner, type Point } from './plan';
import { Surface } from './surface';

/**
 * Made to be handed to `relaid`: numbers below the ground's point count name its own corners, and
 * those from there on index `added`.
 */
export interface Engraved {
  area: Set<number>; // the triangles that the lines touch or hold
  added: Corner[];
  edges: [number, number][];
  /**
   * Works on the same `added` array after `engraved` has returned, so further points must go in
   * before `relaid` reads it. A place already known gives back its number and keeps its first
   * height.
   */
  add(x: number, y: number, z: number): number;
}

/// What to lay anew for some closed lines. Without `within`, nothing of the ground is kept inside them.
export function engraved(ground: Surface, rings: readonly (readonly Point[])[], within: boolean): Engraved {
  // Odd and even: a ring within a ring is a hole, and a point inside two rings counts as outside.
  const holds = (x: number, y: number) => rings.reduce((odd, ring) => odd !== inside(ring, x, y), false);
  const first = ground.X.length;
  const added: Corner[] = [];
  const edges: [number, number][] = [];
  const places = new Map<string, number>();
  const add = (x: number, y: number, z: number) => {
    const key = `${Math.round(x * 100)},${Math.round(y * 100)}`;
    let v = places.get(key);
    if (v === undefined) {
      places.set(key, (v = first + added.length));
      added.push([x, y, z]);
    }
    return v;
  };
  // The last corner joins back to the first. `cuts` stays empty here, is filled while the ground's
  // edges are walked, and is read only after that.
  const sides = rings.flatMap((ring) => ring.map((a, i) => ({ a, b: ring[(i + 1) % ring.length], cuts: [] as { t: number; v: number }[] })));
  const area = touched(ground, rings, sides, holds);

  const own = new Map<number, [number, number]>();
  for (const t of area) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [ground.tris[3 * t + i], ground.tris[3 * t + ((i + 1) % 3)]];
      // An edge shared by two triangles has one key, so it is divided once.
      own.set(ground.edgeKey(a, b), [a, b]);
      // Must run before the first `add`, so that a line point on a ground corner takes that
      // corner's number instead of a second point in the same place.
      if (within) for (const v of [a, b]) places.set(`${Math.round(ground.corner(v)[0] * 100)},${Math.round(ground.corner(v)[1] * 100)}`, v);
    }
  }
  for (const [a, b] of own.values()) {
    const [p, q] = [ground.corner(a), ground.corner(b)];
    const cuts = [{ t: 0, v: a }, { t: 1, v: b }];
    for (const side of sides) {
      if (apart(p, q, side.a, side.b)) continue;
      // a corner of the line on the edge itself is where the two neighbouring sides cross it
      const on = placeOn(p, q, side.a);
      // The height comes from the edge, so the shape holds: between 10 and 20, a point at 0.25
      // gets 12.5. It needs no entry in `side.cuts`, being an end of the side already.
      if (on !== null) cuts.push({ t: on, v: add(side.a[0], side.a[1], p[2] + (q[2] - p[2]) * on) });
      const hit = segHit(p[0], p[1], q[0], q[1], side.a[0], side.a[1], side.b[0], side.b[1]);
      if (!hit) continue;
      const v = add(p[0] + (q[0] - p[0]) * hit.t, p[1] + (q[1] - p[1]) * hit.t, p[2] + (q[2] - p[2]) * hit.t);
      cuts.push({ t: hit.t, v });
      // Edge and side share one point, each with its own fraction along itself.
      side.cuts.push({ t: hit.u, v });
    }
    cuts.sort((one, other) => one.t - other.t);
    for (let i = 1; i < cuts.length; i++) {
      const [from, to] = [cuts[i - 1], cuts[i]];
      const t = (from.t + to.t) / 2;
      // No line crosses between neighbouring cuts, so the middle speaks for the whole piece: cuts
      // at 0, 0.3 and 1 are tried at 0.15 and 0.65. Cuts that fell on one point would give an edge
      // without length.
      if (from.v !== to.v && (within || !holds(p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t))) edges.push([from.v, to.v]);
    }
  }
  for (const { a, b, cuts } of sides) {
    // Corners found on an edge above keep that height; the ground is asked for the rest, and a new
    // one off the ground gets 0.
    const ends = [a, b].map(([x, y]) => add(x, y, ground.elevationAt(x, y) ?? 0));
    const row = [ends[0], ...cuts.sort((one, other) => one.t - other.t).map(({ v }) => v), ends[1]];
    for (let i = 1; i < row.length; i++) if (row[i] !== row[i - 1]) edges.push([row[i - 1], row[i]]);
  }
  return { area, added, edges, add };
}

/// The part of a surface inside an outline, or null when the outline doesn't lie wholly on it.
export function cropped(surface: Surface, outline: readonly Point[]): Surface | null {
  if (outline.length < 3 || outline.some(([x, y]) => surface.elevationAt(x, y) === null)) return null;
  const { area, added, edges } = engraved(surface, [outline], true);
  const whole = relaid(surface, area, added, edges);
  const { X, Y, tris, ox, oy } = whole;
  const kept: number[] = [];
  for (let t = 0; t < tris.length; t += 3) {
    const [a, b, c] = [tris[t], tris[t + 1], tris[t + 2]];
    // The outline is made of edges by now, so a triangle's centre tells its side. X and Y are
    // relative to the origin, the outline is not.
    if (inside(outline, (X[a] + X[b] + X[c]) / 3 + ox, (Y[a] + Y[b] + Y[c]) / 3 + oy)) kept.push(a, b, c);
  }
  // The points are passed on whole, so the numbers in `kept` still fit.
  return kept.length ? new Surface(X, Y, whole.Z, Uint32Array.from(kept), ox, oy) : null;
}

const TOUCHING = 0.005; // mm

/// Where between the ends of an edge a point lies on it, or null.
function placeOn(p: ArrayLike<number>, q: ArrayLike<number>, [x, y]: Point): number | null {
  const [dx, dy] = [q[0] - p[0], q[1] - p[1]];
  const long = dx * dx + dy * dy;
  // The foot of the perpendicular as a fraction of the edge. From (0,0) to (10,0), the point
  // (4,0.003) gives 0.4, while (4,0.01) is too far off and gives null. An edge without length
  // gives 0, which the next line turns down along with both ends.
  const t = long ? ((x - p[0]) * dx + (y - p[1]) * dy) / long : 0;
  return t > 1e-9 && t < 1 - 1e-9 && Math.hypot(p[0] + dx * t - x, p[1] + dy * t - y) < TOUCHING ? t : null;
}

/**
 * Compares bounding boxes only, as a cheap test before the exact one. Boxes that just touch are
 * not apart.
 */
const apart = (p: ArrayLike<number>, q: ArrayLike<number>, a: Point, b: Point) =>
  Math.max(p[0], q[0]) < Math.min(a[0], b[0]) || Math.min(p[0], q[0]) > Math.max(a[0], b[0]) || Math.max(p[1], q[1]) < Math.min(a[1], b[1]) || Math.min(p[1], q[1]) > Math.max(a[1], b[1]);

/// The ground's triangles that the changed area touches.
function touched(ground: Surface, rings: readonly (readonly Point[])[], sides: readonly { a: Point; b: Point }[], inRings: (x: number, y: number) => boolean): Set<number> {
  const found = new Set<number>();
  // A ring lying wholly inside one triangle crosses no edge and holds no corner, so only this
  // finds it.
  for (const { a } of sides) found.add(ground.triangleAt(...a));
  // -1 stands for no triangle and would index before the start of `tris`.
  found.delete(-1);
  const all = rings.flat();
  const range = (axis: 0 | 1) => all.reduce(([low, high], p) => [Math.min(low, p[axis]), Math.max(high, p[axis])], [Infinity, -Infinity]);
  const [[x0, x1], [y0, y1]] = [range(0), range(1)];
  // Neighbouring triangles share corners, and each test runs through all rings.
  const within = new Map<number, boolean>();
  const holds = (v: number) => {
    let known = within.get(v);
    if (known === undefined) {
      const [x, y] = ground.corner(v);
      within.set(v, (known = inRings(x, y)));
    }
    return known;
  };
  for (const t of ground.trianglesIn(x0, y0, x1, y1)) {
    if (found.has(t)) continue;
    const corners = [0, 1, 2].map((i) => ground.tris[3 * t + i]);
    const crossed = () => {
      const [a, b, c] = corners.map((v) => ground.corner(v));
      return sides.some((side) => ([[a, b], [b, c], [c, a]] as const).some(([p, q]) => !apart(p, q, side.a, side.b) && segHit(p[0], p[1], q[0], q[1], side.a[0], side.a[1], side.b[0], side.b[1])));
    };
    // The crossing test goes over every side, so it runs only when no corner is held. It finds
    // triangles that a line merely passes through.
    if (corners.some(holds) || crossed()) found.add(t);
  }
  return found;
}
