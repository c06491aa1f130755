/// A definition: the drawn geometry of the model's root, of a group or of a component. People draw edges; faces form
/// where edges close a flat region (regions.ts). Points are in the definition's own axes, in metres.

import { ShapeUtils, Vector2 } from 'three';
import type { Point } from '../../base/plane';
import type { Spline } from './splines';
import type { Stands } from './stands-on';
import { add, cross, distance, dot, EPS, length, scale, sub, unit, type Vec3 } from './vec';

export interface Edge {
  a: number; // vertex ids
  b: number;
  soft?: true; // not drawn; its faces shade as one
  hidden?: true;
  curve?: string; // "circle:12": the curve that it is a piece of
}

export interface Face {
  loops: number[][]; // the outer one first; seen from its front it runs counter-clockwise
  color?: string; // "#rrggbb", or a picture (paint.ts)
  hidden?: true;
}

export interface Placement {
  def: string;
  m: number[];
  name?: string;
  color?: string;
  tag?: string;
  folder?: string; // of the outline
  secStyle?: number; // how a cut through it looks
  hidden?: true;
  ifcClass?: string;
  ifcStatus?: string;
}

export type DefKind = 'root' | 'group' | 'component' | 'mesh';

export class Def {
  readonly verts = new Map<number, Vec3>();
  readonly edges = new Map<number, Edge>();
  readonly faces = new Map<number, Face>();
  readonly insts = new Map<number, Placement>();
  readonly splines = new Map<string, Spline>(); // by curve
  next = 1; // ids of everything in it come from this one counter
  rev = 0; // goes up with every change in place
  stands?: Stands; // on what kind of face, when it is placed
  fits?: string; // the component that this is a copy of, made to fit a face
  private index: Map<number | string, number> | null = null;

  constructor(
    readonly id: string,
    public kind: DefKind = 'root',
    public name = '',
  ) {}

  /// After edges were exchanged without `eAdd` and `eRemove`.
  protected reindex(): void {
    this.index = null;
  }

  /// Edges by the pair of their ends.
  get ek(): Map<number | string, number> {
    return (this.index ??= new Map([...this.edges].map(([id, { a, b }]) => [key(a, b), id])));
  }
}

const HALF = 2 ** 26;

/// One key for both orders of a pair of vertices.
export function key(a: number, b: number): number | string {
  const [low, high] = a < b ? [a, b] : [b, a];
  return high < HALF ? low * HALF + high : `${low},${high}`;
}

export const nid = (def: Def): number => def.next++;

export function vAdd(def: Def, p: Vec3): number {
  const id = nid(def);
  def.verts.set(id, [p[0], p[1], p[2]]);
  return id;
}

export function findVert(def: Def, p: Vec3, tol = EPS): number | null {
  for (const [id, q] of def.verts) {
    if (Math.abs(q[0] - p[0]) <= tol && Math.abs(q[1] - p[1]) <= tol && Math.abs(q[2] - p[2]) <= tol && distance(p, q) <= tol) return id;
  }
  return null;
}

export const pointOf = (def: Def, v: number): Vec3 => def.verts.get(v) ?? [0, 0, 0];
export const edgeBetween = (def: Def, a: number, b: number): number | null => def.ek.get(key(a, b)) ?? null;

export function eAdd(def: Def, a: number, b: number, soft = false, curve?: string, hidden = false): number | null {
  if (a === b) return null;
  const there = def.ek.get(key(a, b));
  if (there !== undefined) return there;
  const id = nid(def);
  def.edges.set(id, { a, b, ...(soft && { soft: true }), ...(curve && { curve }), ...(hidden && { hidden: true }) });
  def.ek.set(key(a, b), id);
  return id;
}

export function eRemove(def: Def, id: number): void {
  const edge = def.edges.get(id);
  if (!edge) return;
  def.ek.delete(key(edge.a, edge.b));
  def.edges.delete(id);
}

export function fAdd(def: Def, loops: number[][], color?: string, hidden?: boolean, id = nid(def)): number {
  def.faces.set(id, { loops, ...(color && { color }), ...(hidden && { hidden: true }) });
  return id;
}

/// Gives vertices other ids, which must be free.
export function renameVerts(def: Def, names: ReadonlyMap<number, number>): void {
  if (!names.size) return;
  const of = (v: number) => names.get(v) ?? v;
  for (const [from, to] of names) {
    def.verts.set(to, def.verts.get(from)!);
    def.verts.delete(from);
  }
  for (const [id, edge] of def.edges) {
    if (!names.has(edge.a) && !names.has(edge.b)) continue;
    def.ek.delete(key(edge.a, edge.b));
    [edge.a, edge.b] = [of(edge.a), of(edge.b)];
    def.ek.set(key(edge.a, edge.b), id);
  }
  for (const { loops } of def.faces.values()) for (const loop of loops) loop.forEach((v, i) => (loop[i] = of(v)));
}

/// Puts a vertex between the ends of an edge, in the faces along it too.
export function splitEdge(def: Def, id: number, v: number): void {
  const edge = def.edges.get(id);
  if (!edge || edge.a === v || edge.b === v) return;
  const { a, b, soft, curve, hidden } = edge;
  eRemove(def, id);
  eAdd(def, a, v, soft, curve, hidden);
  eAdd(def, v, b, soft, curve, hidden);
  for (const face of def.faces.values()) {
    for (const loop of face.loops) {
      const at = loop.findIndex((each, i) => {
        const next = loop[(i + 1) % loop.length];
        return (each === a && next === b) || (each === b && next === a);
      });
      if (at >= 0) loop.splice(at + 1, 0, v);
    }
  }
}

/// The vertex at a point: one that is there, one on an edge, which it splits, or a new one.
export function vertexAt(def: Def, p: Vec3): number {
  const there = findVert(def, p);
  if (there !== null) return there;
  const v = vAdd(def, p);
  for (const [id, { a, b }] of [...def.edges]) {
    const [A, B] = [pointOf(def, a), pointOf(def, b)];
    const u = sub(B, A);
    const s = dot(sub(p, A), u) / dot(u, u);
    if (!(s > 0 && s < 1) || distance(add(A, u, s), p) > EPS) continue;
    splitEdge(def, id, v);
    break;
  }
  return v;
}

/// Where two segments A + s·u and C + t·w cross, away from the ends of both.
export function segSeg(A: Vec3, u: Vec3, C: Vec3, w: Vec3): { s: number; t: number; p: Vec3 } | null {
  const n = cross(u, w);
  const nn = dot(n, n);
  if (nn < 1e-18 * dot(u, u) * dot(w, w)) return null;
  const across = sub(C, A);
  const s = dot(cross(across, w), n) / nn;
  const t = dot(cross(across, u), n) / nn;
  const [tolS, tolT] = [EPS / length(u), EPS / length(w)];
  if (s <= tolS || s >= 1 - tolS || t <= tolT || t >= 1 - tolT) return null;
  const p = add(A, u, s);
  return distance(p, add(C, w, t)) > EPS ? null : { s, t, p };
}

/// Draws a straight line into the graph: it is split where it meets what is there, and splits that. No face forms.
/// Edges that run where none did go into `fresh`.
export function drawEdge(def: Def, p: Vec3, q: Vec3, fresh?: Set<number>): number[] {
  const a = vertexAt(def, p);
  const b = vertexAt(def, q);
  if (a === b) return [];
  const [A, B] = [pointOf(def, a), pointOf(def, b)];
  const u = sub(B, A);
  const [low, high] = [0, 1, 2].map((i) => [Math.min(A[i], B[i]) - EPS, Math.max(A[i], B[i]) + EPS]).reduce<[number[], number[]]>(([l, h], [x, y]) => [[...l, x], [...h, y]], [[], []]);
  for (const edge of [...def.edges.values()]) {
    const [C, D] = [pointOf(def, edge.a), pointOf(def, edge.b)];
    if ([0, 1, 2].some((i) => (C[i] < low[i] && D[i] < low[i]) || (C[i] > high[i] && D[i] > high[i]))) continue;
    const crossing = segSeg(A, u, C, sub(D, C));
    if (crossing) vertexAt(def, crossing.p);
  }
  const on: [number, number][] = [];
  const uu = dot(u, u);
  for (const [v, P] of def.verts) {
    if (P[0] < low[0] || P[0] > high[0] || P[1] < low[1] || P[1] > high[1] || P[2] < low[2] || P[2] > high[2]) continue;
    const s = dot(sub(P, A), u) / uu;
    if (v !== a && v !== b && s > 0 && s < 1 && distance(add(A, u, s), P) <= EPS) on.push([s, v]);
  }
  const row = [a, ...on.sort((x, y) => x[0] - y[0]).map(([, v]) => v), b];
  return row.slice(1).flatMap((v, i) => {
    const there = def.ek.has(key(row[i], v));
    const id = eAdd(def, row[i], v);
    if (id !== null && !there) fresh?.add(id);
    return id ?? [];
  });
}

export function removeLooseVerts(def: Def): void {
  const used = new Set<number>();
  for (const { a, b } of def.edges.values()) used.add(a).add(b);
  for (const { loops } of def.faces.values()) for (const loop of loops) for (const v of loop) used.add(v);
  for (const v of [...def.verts.keys()]) if (!used.has(v)) def.verts.delete(v);
}

/// The faces on each side of every face's loops.
export function edgeFaces(def: Def): Map<number | string, number[]> {
  const found = new Map<number | string, number[]>();
  for (const [id, { loops }] of def.faces) {
    for (const loop of loops) {
      for (let i = 0; i < loop.length; i++) {
        const pair = key(loop[i], loop[(i + 1) % loop.length]);
        const list = found.get(pair);
        if (list) list.push(id);
        else found.set(pair, [id]);
      }
    }
  }
  return found;
}

export function vertEdges(def: Def): Map<number, number[]> {
  const found = new Map<number, number[]>();
  for (const [id, { a, b }] of def.edges) {
    for (const v of [a, b]) {
      const list = found.get(v);
      if (list) list.push(id);
      else found.set(v, [id]);
    }
  }
  return found;
}

/// Joins the two edges that meet in a straight line at a vertex that nothing else uses.
export function healCollinear(def: Def, vertices: Iterable<number>): void {
  const at = vertEdges(def);
  for (const v of new Set(vertices)) {
    const ids = (at.get(v) ?? []).filter((id) => def.edges.has(id));
    if (ids.length !== 2 || !def.verts.has(v)) continue;
    const [e, f] = ids.map((id) => def.edges.get(id)!);
    const [a, b] = [e.a === v ? e.b : e.a, f.a === v ? f.b : f.a];
    const [P, A, B] = [v, a, b].map((each) => pointOf(def, each));
    const [u, w] = [sub(P, A), sub(B, P)];
    if (length(cross(u, w)) > 1e-7 * length(u) * length(w) || dot(u, w) <= 0) continue;
    if (!!e.soft !== !!f.soft || !!e.hidden !== !!f.hidden || e.curve !== f.curve || def.ek.has(key(a, b))) continue;
    // a triangle can't spare a corner, however thin it is
    const beside = [...def.faces.values()].flatMap(({ loops }) => loops.filter((loop) => loop.includes(v)));
    if (beside.some((loop) => loop.length < 4)) continue;
    for (const id of ids) eRemove(def, id);
    const joined = eAdd(def, a, b, e.soft, e.curve, e.hidden)!;
    at.set(a, [...(at.get(a) ?? []), joined]);
    at.set(b, [...(at.get(b) ?? []), joined]);
    for (const loop of beside) loop.splice(loop.indexOf(v), 1);
    def.verts.delete(v);
  }
}

// ---- planes and areas

export interface Plane {
  n: Vec3;
  d: number; // n · p of its points
}

export function newell(points: readonly Vec3[]): Vec3 {
  const o = points[0] ?? [0, 0, 0];
  let n: Vec3 = [0, 0, 0];
  for (let i = 1; i + 1 < points.length; i++) n = add(n, cross(sub(points[i], o), sub(points[i + 1], o)));
  return n;
}

export const loopPoints = (def: Def, loop: readonly number[]): Vec3[] => loop.map((v) => pointOf(def, v));

/// The unit normal of a face, or zero when it has no area.
export function faceNormal(def: Def, face: Face): Vec3 {
  const n = newell(loopPoints(def, face.loops[0]));
  return length(n) > 1e-18 ? unit(n) : [0, 0, 0];
}
export const planeFrom = (n: Vec3, p: Vec3): Plane => ({ n, d: dot(n, p) });
export const facePlane = (def: Def, face: Face): Plane => planeFrom(faceNormal(def, face), pointOf(def, face.loops[0][0]));
export const onPlane = ({ n, d }: Plane, p: Vec3): boolean => Math.abs(dot(n, p) - d) <= EPS;
export function samePlane(P: Plane, Q: Plane): boolean {
  const facing = dot(P.n, Q.n);
  return length(cross(P.n, Q.n)) < 1e-7 && Math.abs(P.d - Math.sign(facing) * Q.d) <= 2 * EPS;
}

export interface PlaneAxes {
  u: Vec3;
  v: Vec3;
}
/// Two unit axes across a normal; seen from its tip, v is left of u.
export function frame(n: Vec3): PlaneAxes {
  const u = unit(cross(Math.abs(n[2]) < 0.9 ? [0, 0, 1] : [0, 1, 0], n));
  return { u, v: cross(n, u) };
}
export const to2 = ({ u, v }: PlaneAxes, p: Vec3): Point => [dot(p, u), dot(p, v)];

export const faceArea = (def: Def, { loops }: Face): number => loops.reduce((sum, loop, i) => sum + (length(newell(loopPoints(def, loop))) / 2) * (i ? -1 : 1), 0);

/// Triangles of some loops in the plane, as places in their points taken one after the other.
export function triangulate(loops: readonly (readonly Point[])[]): number[][] {
  const [outer, ...holes] = loops.map((loop) => loop.map(([x, y]) => new Vector2(x, y)));
  return outer.length < 3 ? [] : ShapeUtils.triangulateShape(outer, holes);
}

export function faceTris(def: Def, face: Face): [number, number, number][] {
  const n = faceNormal(def, face);
  const all = face.loops.flat();
  if (face.loops.length === 1 && all.length === 3) return [[all[0], all[1], all[2]]];
  const axes = frame(n);
  const flat = face.loops.map((loop) => loopPoints(def, loop).map((p) => to2(axes, p)));
  const points = flat.flat();
  return triangulate(flat).map(([i, j, k]) => {
    const [a, b, c] = [points[i], points[j], points[k]];
    const turned = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]) < 0;
    return turned ? [all[i], all[k], all[j]] : [all[i], all[j], all[k]];
  });
}

/// A point well inside some loops: the middle of their largest triangle.
export function samplePoint(loops: readonly (readonly Point[])[]): Point | null {
  const points = loops.flat();
  let best: Point | null = null;
  let most = 0;
  for (const [i, j, k] of triangulate(loops)) {
    const [a, b, c] = [points[i], points[j], points[k]];
    const area = Math.abs((b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]));
    if (area > most) [most, best] = [area, [(a[0] + b[0] + c[0]) / 3, (a[1] + b[1] + c[1]) / 3]];
  }
  return best;
}

/// The distance along a ray to a triangle, or null (Möller and Trumbore).
export function rayTri(o: Vec3, d: Vec3, a: Vec3, b: Vec3, c: Vec3): number | null {
  const [e1, e2] = [sub(b, a), sub(c, a)];
  const p = cross(d, e2);
  const det = dot(e1, p);
  if (Math.abs(det) < 1e-14) return null;
  const s = sub(o, a);
  const u = dot(s, p) / det;
  if (u < -1e-9 || u > 1 + 1e-9) return null;
  const q = cross(s, e1);
  const v = dot(d, q) / det;
  if (v < -1e-9 || u + v > 1 + 1e-9) return null;
  const t = dot(e2, q) / det;
  return t > 0 ? t : null;
}

export { scale };
