/// Where things that move would first touch others. Corners run against faces, and edges against edges; faces bring a
/// point of their middle, so that equal shapes meet as well.

import { type Def, pointOf, rayTri } from '../geometry/def';
import { solidInfo } from '../geometry/surface';
import { add, apply, cross, distance, dot, length, scale, sub, unit, type Vec3 } from '../geometry/vec';
import { boxesOf, BoxTree } from './box-tree';
import { type PickScene, type Placed, shapeOf, worldNormal } from './scene';

export type Takes = (placed: Placed, kind: 'e' | 'f', id: number) => boolean;

/// The corners of a face or an edge.
export function cornersOf(def: Def, kind: 'e' | 'f', id: number): number[] {
  // A face gives the corners of all its loops, those of holes too; an id that is found nowhere
  // gives an empty list.
  const edge = kind === 'e' ? def.edges.get(id) : undefined;
  return edge ? [edge.a, edge.b] : (def.faces.get(id)?.loops.flat() ?? []);
}

const TOL = 1e-5; // m that count as touching

/**
 * One object is shared by all triangles of a face. The rim holds the sides of its holes as well,
 * in world coordinates.
 */
interface Side {
  n: Vec3;
  closed: boolean; // of a solid: only its front can be run into
  rim: [Vec3, Vec3][];
}
/**
 * All in world coordinates. The trees answer with indexes into `tris` and `edges`, so those arrays
 * must keep their order.
 */
interface Body {
  points: Vec3[];
  edges: [Vec3, Vec3][];
  tris: { points: [Vec3, Vec3, Vec3]; side: Side }[];
  tree: BoxTree; // of the triangles
  edgeTree: BoxTree;
  min: Vec3;
  max: Vec3;
}

export interface Clamped {
  delta: Vec3;
  hit: boolean;
  by?: Placed; // what was touched first
}

/**
 * Takes the moving things as they stand when it is made, and each other body when a way first
 * comes near it, then keeps them. After a change to the scene a new collider is needed. `others`,
 * `boxes` and `placed` share one index.
 */
export class Collider {
  private readonly moving: Body;
  private readonly others: (() => Body)[];
  private readonly boxes: { min: Vec3; max: Vec3 }[];
  private readonly placed: readonly Placed[];

  /// `ignore` leaves out what stretches along with the moving things.
  constructor(scene: PickScene, moves: Takes, ignore: Takes = () => false) {
    this.moving = bodyOf(scene.placed, moves);
    this.placed = scene.placed;
    // Goes by face and edge, so a shape of which only a part moves can be run into by that part.
    const stands: Takes = (placed, kind, id) => !moves(placed, kind, id) && !ignore(placed, kind, id);
    this.boxes = scene.placed.map(({ def, m }) => boxAround([...def.verts.values()].map((p) => apply(m, p))));
    // most of a large model is never reached
    this.others = scene.placed.map((placed) => {
      let body: Body | null = null;
      return () => (body ??= bodyOf([placed], stands));
    });
  }

  /// As much of a way as can be gone.
  clamp(delta: Vec3): Clamped {
    const size = length(delta);
    const { moving } = this;
    if (size < TOL || !moving.points.length) return { delta, hit: false };
    const way = unit(delta);
    const swept = boxAround([moving.min, moving.max, add(moving.min, delta), add(moving.max, delta)]);
    // Only ever shrinks. Each check gets it as its limit and so looks for nearer touches only.
    let free = size;
    let by: Placed | undefined;
    this.others.forEach((ready, i) => {
      if (!meet(this.boxes[i], swept)) return;
      const other = ready();
      const before = free;
      for (const p of moving.points) free = Math.min(free, reach(p, way, other, free));
      // The same test the other way round: a standing corner may hit the middle of a moving face,
      // where no moving corner comes by.
      const back = scale(way, -1);
      for (const p of other.points) if (meet({ min: p, max: p }, swept)) free = Math.min(free, reach(p, back, moving, free));
      for (const edge of moving.edges) {
        const [a, b] = edge;
        // The box an edge sweeps ends at `free`, so it gets smaller with each touch found.
        const { min, max } = boxAround([a, b, add(a, way, free), add(b, way, free)]);
        other.edgeTree.touching(min, max, (at) => void (free = Math.min(free, between(edge, other.edges[at], way, free))));
      }
      if (free < before) by = this.placed[i];
    });
    // The way is shortened, never turned: [2, 0, 0] with 0.5 free becomes [0.5, 0, 0].
    return free < size ? { delta: scale(way, Math.max(0, free)), hit: true, by } : { delta, hit: false };
  }
}

/// How far a point goes until it runs into a body.
function reach(p: Vec3, way: Vec3, { tris, tree }: Body, most: number): number {
  let free = most;
  // Starts a little behind the point, so that a face it already lies on is still reached.
  tree.ray(sub(p, scale(way, TOL)), way, (i) => {
    const { points, side } = tris[i];
    const facing = dot(way, side.n);
    // A solid's face stops only what goes against its normal, so leaving it or sliding along it is
    // free. An open face stops from both sides, unless the way runs along it.
    if (side.closed ? facing > -1e-9 : Math.abs(facing) < 1e-9) return;
    // For a point right on the face the ray gives 2 * TOL, which becomes 0 below; one a hair past
    // it is still caught.
    const from = rayTri(sub(p, scale(way, 2 * TOL)), way, ...points);
    if (from === null) return;
    const t = Math.max(0, from - 2 * TOL);
    // An open face has no front that could tell leaving from entering, so one that is touched
    // already doesn't hold the point.
    if (t >= free || (!side.closed && t <= TOL)) return;
    // to pass along a face's border is no touch
    const at = add(p, way, t);
    if (side.rim.every((line) => away(at, line) > 2 * TOL)) free = t;
  });
  return free;
}

/// How far an edge goes until it runs into another one, across it.
function between([a, b]: [Vec3, Vec3], [c, d]: [Vec3, Vec3], way: Vec3, most: number): number {
  const [u, w] = [sub(b, a), sub(d, c)];
  const n = cross(u, w);
  const speed = dot(way, n);
  const nn = dot(n, n);
  // Parallel edges, or a way within the plane that both directions span, set no limit here.
  if (nn < 1e-12 * dot(u, u) * dot(w, w) || Math.abs(speed) < 1e-9 * Math.sqrt(nn)) return most;
  // The gap between the two lines along their common normal, over the speed at which the way
  // closes it.
  const t = dot(sub(c, a), n) / speed;
  // Turned round like this, the test also gives up on NaN, which an edge without length leads to.
  if (!(t > TOL && t < most)) return most;
  const across = sub(c, add(a, way, t));
  // Where the lines cross, as a share of each edge from 0 to 1. Both ends are left out by TOL, as
  // corners are for `reach` to test.
  const [s, r] = [dot(cross(across, w), n) / nn, dot(cross(across, u), n) / nn];
  const [endS, endR] = [TOL / length(u), TOL / length(w)];
  return s > endS && s < 1 - endS && r > endR && r < 1 - endR ? t : most;
}

function away(p: Vec3, [a, b]: [Vec3, Vec3]): number {
  const u = sub(b, a);
  // The share is held to 0 … 1, so that beyond an end the distance is that to the end itself.
  const s = Math.max(0, Math.min(1, dot(sub(p, a), u) / dot(u, u)));
  return distance(p, add(a, u, s));
}

function bodyOf(scene: readonly Placed[], takes: Takes): Body {
  const [points, edges, tris]: [Vec3[], Body['edges'], Body['tris']] = [[], [], []];
  for (const placed of scene) {
    const { def, m } = placed;
    const shape = shapeOf(def);
    const at = (v: number) => apply(m, pointOf(def, v));
    const corners = new Set<number>();
    const faces = new Map<number, { side: Side; middle: Vec3; size: number }>();
    let closed: boolean | undefined;
    for (const { face: id, points: own } of shape.tris) {
      if (!takes(placed, 'f', id)) continue;
      const world = own.map((p) => apply(m, p)) as [Vec3, Vec3, Vec3];
      const [a, b, c] = world;
      // Twice the area, which is enough to compare triangles by.
      const size = length(cross(sub(b, a), sub(c, a)));
      let face = faces.get(id);
      if (!face) {
        const { loops } = def.faces.get(id)!;
        // Asked once for a placement, and only if one of its faces is taken.
        closed ??= solidInfo(def).closed;
        const rim = loops.flatMap((loop) => loop.map((v, i): [Vec3, Vec3] => [at(v), at(loop[(i + 1) % loop.length])]));
        faces.set(id, (face = { side: { n: worldNormal(placed, id), closed, rim }, middle: a, size: 0 }));
        for (const v of loops.flat()) corners.add(v);
      }
      // The middle of the largest triangle lies within the face even if that is bent or has a
      // hole, where the mean of all corners might not.
      if (size > face.size) [face.size, face.middle] = [size, scale(add(add(a, b), c), 1 / 3)];
      tris.push({ points: world, side: face.side });
    }
    for (const { id, va, vb, unseen } of shape.edges) {
      if (unseen || !takes(placed, 'e', id)) continue;
      corners.add(va).add(vb);
      edges.push([at(va), at(vb)]);
    }
    for (const { middle } of faces.values()) points.push(middle);
    for (const v of corners) points.push(at(v));
  }
  // A triangle square to an axis has a flat box; the padding gives it some depth for the ray to
  // meet.
  return { points, edges, tris, ...boxAround(points), tree: new BoxTree(boxesOf(tris.length, (i) => tris[i].points, 2 * TOL)), edgeTree: new BoxTree(boxesOf(edges.length, (i) => edges[i], TOL)) };
}

/**
 * Without points the box is inside out, from Infinity to -Infinity, and meets no finite one.
 */
function boxAround(points: readonly Vec3[]): { min: Vec3; max: Vec3 } {
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  for (const p of points) {
    for (let i = 0; i < 3; i++) {
      if (p[i] < min[i]) min[i] = p[i];
      if (p[i] > max[i]) max[i] = p[i];
    }
  }
  return { min: min as unknown as Vec3, max: max as unknown as Vec3 };
}

const meet = (a: { min: Vec3; max: Vec3 }, b: { min: Vec3; max: Vec3 }): boolean => a.min.every((value, i) => value <= b.max[i] + TOL && a.max[i] >= b.min[i] - TOL);
