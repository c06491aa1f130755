/// What the pointer can reach: every shown placement with its triangles and edges, in trees of boxes. The shape of a
/// definition is worked out once for all its placements, and again when the definition changes.

import { rayTri, type Def, faceNormal, faceTris, pointOf } from '../geometry/def';
import { FL_SHARP } from '../geometry/mesh';
import { MeshDef } from '../geometry/mesh-def';
import { add, apply, applyDir, dot, IDENT, invert, length, type Matrix, sub, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';
import { boxFrame } from '../model/visibility';
import { boxesOf, BoxTree } from './box-tree';

export interface Ray {
  o: Vec3;
  d: Vec3; // of length 1
}

/// A definition's own triangles and edges.
export interface Shape {
  tris: { face: number; points: [Vec3, Vec3, Vec3]; corners: [number, number, number] }[];
  edges: { id: number; a: Vec3; b: Vec3; va: number; vb: number; unseen: boolean }[];
  faceTree: BoxTree;
  edgeTree: BoxTree;
  corners: Vec3[]; // of the box around it all; none for an empty definition
}

const shapes = new WeakMap<Def, { rev: number; shape: Shape }>();

export function shapeOf(def: Def): Shape {
  const kept = shapes.get(def);
  if (kept?.rev === def.rev) return kept.shape;
  if (def instanceof MeshDef) {
    const shape = meshShape(def);
    shapes.set(def, { rev: def.rev, shape });
    return shape;
  }
  const tris: Shape['tris'] = [];
  for (const [id, face] of def.faces) {
    if (face.hidden) continue;
    for (const corners of faceTris(def, face)) tris.push({ face: id, corners, points: corners.map((v) => pointOf(def, v)) as [Vec3, Vec3, Vec3] });
  }
  const edges = [...def.edges].map(([id, { a, b, soft, hidden }]) => ({ id, a: pointOf(def, a), b: pointOf(def, b), va: a, vb: b, unseen: !!(soft || hidden) }));
  const points = [...def.verts.values()];
  const ends = [0, 1, 2].map((i) => points.reduce(([low, high], p) => [Math.min(low, p[i]), Math.max(high, p[i])], [Infinity, -Infinity]));
  const shape = {
    corners: points.length ? Array.from({ length: 8 }, (_, i) => [ends[0][i & 1], ends[1][(i >> 1) & 1], ends[2][i >> 2]] as const) : [],
    tris,
    edges,
    faceTree: new BoxTree(boxesOf(tris.length, (i) => tris[i].points, 1e-9)),
    edgeTree: new BoxTree(boxesOf(edges.length, (i) => [edges[i].a, edges[i].b])),
  };
  shapes.set(def, { rev: def.rev, shape });
  return shape;
}

/// The same of a mesh. Its trees are made when something points at it, as a brush changes it many times a second.
function meshShape({ shown: mesh }: MeshDef): Shape {
  const { n, tri } = mesh.triangulate();
  const { hV, hF } = mesh;
  const places = Array.from({ length: mesh.nv }, (_, v) => mesh.pos(v));
  const tris = Array.from({ length: n }, (_, i): Shape['tris'][number] => {
    const [a, b, c] = [hV[tri[i * 3]], hV[tri[i * 3 + 1]], hV[tri[i * 3 + 2]]];
    return { face: hF[tri[i * 3]] + 1, corners: [a + 1, b + 1, c + 1], points: [places[a], places[b], places[c]] };
  });
  const edges: Shape['edges'] = [];
  for (let h = 0; h < mesh.nh; h++) {
    if (!mesh.isEdge(h)) continue;
    const [a, b] = [hV[h], mesh.head(h)];
    edges.push({ id: h + 1, a: places[a], b: places[b], va: a + 1, vb: b + 1, unseen: mesh.hTw[h] >= 0 && !(mesh.hFl[h] & FL_SHARP) });
  }
  const box = mesh.bounds();
  let [faceTree, edgeTree]: (BoxTree | null)[] = [null, null];
  return {
    corners: box ? Array.from({ length: 8 }, (_, i) => [(i & 1 ? box.max : box.min)[0], (i & 2 ? box.max : box.min)[1], (i & 4 ? box.max : box.min)[2]] as const) : [],
    tris,
    edges,
    get faceTree() {
      return (faceTree ??= new BoxTree(boxesOf(tris.length, (i) => tris[i].points, 1e-9)));
    },
    get edgeTree() {
      return (edgeTree ??= new BoxTree(boxesOf(edges.length, (i) => [edges[i].a, edges[i].b])));
    },
  };
}

export interface Placed {
  def: Def;
  path: readonly number[];
  m: Matrix;
  inv: Matrix;
}

export interface FaceHit {
  t: number; // along the ray
  p: Vec3;
  n: Vec3; // the face's front
  id: number;
  placed: Placed;
}

export interface NearEdge {
  id: number;
  a: Vec3;
  b: Vec3;
  va: number;
  vb: number;
  unseen: boolean; // soft or hidden
  placed: Placed;
}

export const isWithin = (path: readonly number[], outer: readonly number[]): boolean => outer.every((id, i) => path[i] === id);
export const isSamePath = (a: readonly number[], b: readonly number[]): boolean => a.length === b.length && isWithin(a, b);

export class PickScene {
  readonly placed: Placed[] = [];
  readonly section: Model['section'];
  readonly box: Model['sectionBox'];
  private readonly inBox: Matrix;
  private whole: BoxTree | null = null;

  constructor(readonly model: Model) {
    this.section = model.section;
    this.box = model.cutBox;
    this.inBox = this.box ? invert(boxFrame(this.box)) : IDENT;
    model.walkShown((def, m, path) => void this.placed.push({ def, m, path, inv: invert(m) }));
  }

  /// The placements by their boxes, made when something is first pointed at.
  private get tree(): BoxTree {
    return (this.whole ??= new BoxTree(boxesOf(this.placed.length, (i) => shapeOf(this.placed[i].def).corners.map((p) => apply(this.placed[i].m, p)), 1e-6)));
  }

  /// Whether a point is still there behind the section plane and within the section box.
  keeps(p: Vec3): boolean {
    const { section, box } = this;
    return (!section || dot(sub(p, section.p), section.n) <= 1e-9) && (!box || apply(this.inBox, p).every((value, i) => value >= box.min[i] - 1e-9 && value <= box.max[i] + 1e-9));
  }

  hit({ o, d }: Ray, take: (placed: Placed, face: number) => boolean = () => true): FaceHit | null {
    let best: { t: number; placed: Placed; face: number } | null = null;
    this.tree.ray(o, d, (at) => {
      const placed = this.placed[at];
      const { tris, faceTree } = shapeOf(placed.def);
      const [from, way] = [apply(placed.inv, o), applyDir(placed.inv, d)];
      faceTree.ray(from, way, (i) => {
        const { face, points } = tris[i];
        const t = rayTri(from, way, ...points);
        if (t === null || t <= 0 || (best && t >= best.t) || !take(placed, face) || !this.keeps(add(o, d, t))) return;
        best = { t, placed, face };
      });
    });
    if (!best) return null;
    const { t, placed, face } = best as { t: number; placed: Placed; face: number };
    return { t, p: add(o, d, t), id: face, placed, n: worldNormal(placed, face) };
  }

  /// Visits the edges near a ray; `slack` is how far beside it they may lie at a distance.
  edgesNear({ o, d }: Ray, slack: (distance: number) => number, visit: (edge: NearEdge) => void, unseen = false): void {
    this.tree.near(o, d, slack, (at) => {
      const placed = this.placed[at];
      const { edges, edgeTree } = shapeOf(placed.def);
      const way = applyDir(placed.inv, d);
      const k = length(way);
      edgeTree.near(apply(placed.inv, o), unit(way), (t) => slack(t / k) * k, (i) => {
        const edge = edges[i];
        if (edge.unseen && !unseen) return;
        visit({ ...edge, a: apply(placed.m, edge.a), b: apply(placed.m, edge.b), placed });
      });
    });
  }
}

/// A face's front in the world, also in a placement that stretches or mirrors.
export function worldNormal({ def, inv }: Placed, id: number): Vec3 {
  const face = def.faces.get(id);
  const n = face ? faceNormal(def, face) : ([0, 0, 1] as const);
  return unit([dot([inv[0], inv[1], inv[2]], n), dot([inv[4], inv[5], inv[6]], n), dot([inv[8], inv[9], inv[10]], n)]);
}

/// The closest points of a ray and a line: how far along each.
export function closest({ o, d }: Ray, p: Vec3, u: Vec3): { t: number; s: number } | null {
  const [uu, ud] = [dot(u, u), dot(u, d)];
  const det = uu - ud * ud;
  if (det < 1e-12 * uu) return null;
  const w = sub(p, o);
  const [wd, wu] = [dot(w, d), dot(w, u)];
  return { t: (wd * uu - wu * ud) / det, s: (wd * ud - wu) / det };
}

export const onRay = ({ o, d }: Ray, t: number): Vec3 => add(o, d, t);
export function rayPlane({ o, d }: Ray, p: Vec3, n: Vec3): { t: number; p: Vec3 } | null {
  const facing = dot(d, n);
  if (Math.abs(facing) < 1e-9) return null;
  const t = dot(sub(p, o), n) / facing;
  return t > 0 ? { t, p: add(o, d, t) } : null;
}

/// The twelve lines of a box under a matrix.
export function boxLines(box: { min: Vec3; max: Vec3 } | null, m: Matrix): [Vec3, Vec3][] {
  if (!box) return [];
  const corner = (i: number) => apply(m, [i & 1 ? box.max[0] : box.min[0], i & 2 ? box.max[1] : box.min[1], i & 4 ? box.max[2] : box.min[2]]);
  return [[0, 1], [2, 3], [4, 5], [6, 7], [0, 2], [1, 3], [4, 6], [5, 7], [0, 4], [1, 5], [2, 6], [3, 7]].map(([a, b]) => [corner(a), corner(b)]);
}
