/// What the move, rotate and scale tools do with a selection: copy it in place, and transform it.

import { type Def, eAdd, edgeBetween, eRemove, type Face, fAdd, faceTris, faceNormal, nid, onPlane, planeFrom, pointOf, removeLooseVerts, type Placement } from './def';
import { countSides, isEven, type Runs } from './borders';
import { curveEdges, newCurve } from './curves';
import { movedPaint } from './paint';
import { eraseEdges } from './surface';
import { apply, cross, det3, distance, dot, EPS, invert, length, mmul, type Matrix, sub, type Vec3 } from './vec';

export interface Item {
  t: 'e' | 'f' | 'i' | 'g' | 'd' | 's' | 'l'; // edge, face, placement; guide, dimension, section plane and lamp of the model
  id: number;
}

export const signature = (items: readonly Item[]): string => items.map(({ t, id }) => `${t}${id}`).sort().join();

export function selVerts(def: Def, sel: readonly Item[]): Set<number> {
  const found = new Set<number>();
  for (const { t, id } of sel) {
    const edge = t === 'e' && def.edges.get(id);
    if (edge) found.add(edge.a).add(edge.b);
    if (t === 'f') for (const v of def.faces.get(id)?.loops.flat() ?? []) found.add(v);
  }
  return found;
}

/// A face with the edges along it.
export function faceWithEdges(def: Def, id: number): Item[] {
  const edges = (def.faces.get(id)?.loops ?? []).flatMap((loop) => loop.flatMap((v, i) => edgeBetween(def, v, loop[(i + 1) % loop.length]) ?? []));
  return [{ t: 'f', id }, ...edges.map((each): Item => ({ t: 'e', id: each }))];
}

export function copySel(def: Def, sel: readonly Item[]): Item[] {
  const verts = new Map<number, number>();
  const copied = (v: number) => {
    if (!verts.has(v)) {
      const id = nid(def);
      def.verts.set(id, [...pointOf(def, v)]);
      verts.set(v, id);
    }
    return verts.get(v)!;
  };
  const curves = new Map<string, string>();
  const curveOf = (old: string | undefined) => {
    if (old && !curves.has(old)) {
      const own = newCurve(def, old.split(':')[0]);
      curves.set(old, own);
      const spline = def.splines.get(old);
      if (spline) def.splines.set(own, { ...spline, pts: [...spline.pts] });
    }
    return old && curves.get(old);
  };
  const made: Item[] = [];
  for (const { t, id } of sel) {
    const face = t === 'f' && def.faces.get(id);
    if (face) made.push({ t, id: fAdd(def, face.loops.map((loop) => loop.map(copied)), face.color, face.hidden) });
  }
  for (const { t, id } of sel) {
    const edge = t === 'e' && def.edges.get(id);
    const copy = edge && eAdd(def, copied(edge.a), copied(edge.b), edge.soft, curveOf(edge.curve), edge.hidden);
    if (copy) made.push({ t: 'e', id: copy });
  }
  for (const { t, id } of sel) {
    const inst = t === 'i' && def.insts.get(id);
    if (!inst) continue;
    const copy: Placement = { ...inst, m: [...inst.m] };
    const to = nid(def);
    def.insts.set(to, copy);
    made.push({ t, id: to });
  }
  return made;
}

type Corners = [number, number, number];
const FLAT = 1e-10; // m²
const STEEP = 0.05; // cosine of the angle that a fold may make
const MOST_TRIES = 200;

/// The triangles into which a face folds. A corner that lay in a straight side would leave a fin there, square to the
/// face or without an area: it goes into the triangle beside it.
function foldedTris(def: Def, given: Face): Corners[] {
  const face = { ...given, loops: joined(given.loops) };
  const parts: Corners[] = faceTris(def, face).filter((part) => new Set(part).size === 3);
  const runs: Runs = new Map();
  countSides(runs, parts);
  countSides(runs, given.loops, -1);
  // a face whose sides cross now has no triangles of its own; a fan leaves the surface closed all the same
  if (!isEven(runs)) {
    const [first] = face.loops[0];
    const ring = [...face.loops[0], ...face.loops.slice(1).flatMap((hole) => [first, ...hole, hole[0]])];
    return ring.slice(2).map((v, i): Corners => [first, ring[i + 1], v]).filter((part) => new Set(part).size === 3);
  }
  const n = faceNormal(def, face);
  let tries = 0;
  for (let i = 0; i < parts.length; i++) {
    const points = parts[i].map((v) => pointOf(def, v));
    const own = cross(sub(points[1], points[0]), sub(points[2], points[0]));
    if (dot(own, n) > FLAT + STEEP * length(own)) continue;
    // from one end of the line over its middle to the other
    const sizes = points.map((p, k) => distance(p, points[(k + 1) % 3]));
    const last = sizes.indexOf(Math.max(...sizes));
    const [q, p, m] = [0, 1, 2].map((k) => parts[i][(last + k) % 3]);
    const beside = parts.findIndex((part) => part.some((v, k) => v === p && part[(k + 1) % 3] === q));
    const d = parts[beside]?.find((v) => v !== p && v !== q);
    if (d === undefined) continue;
    [parts[i], parts[beside]] = [[p, m, d], [m, q, d]];
    i = -1; // what was made may lie in a line, too
    if (++tries > MOST_TRIES) break;
  }
  return parts;
}

/// Holes that touch the border in a corner become bays of it.
function joined([border, ...holes]: number[][]): number[][] {
  const apart: number[][] = [];
  let whole = border;
  for (const hole of holes) {
    const at = whole.findIndex((v) => hole.includes(v));
    const from = hole.indexOf(whole[at]) + 1;
    if (at < 0) apart.push(hole);
    else whole = [...whole.slice(0, at + 1), ...hole.slice(from), ...hole.slice(0, from), ...whole.slice(at + 1)];
  }
  return [whole, ...apart];
}

/// Moves every corner of the selection once, so what hangs on it stretches. A face that would bend folds.
export function transformSel(def: Def, sel: readonly Item[], m: Matrix): void {
  const moved = selVerts(def, sel);
  // the points that a smooth curve was clicked through go along
  for (const [curve, spline] of def.splines) {
    const near = (p: Vec3) => [...moved].some((v) => distance(pointOf(def, v), p) <= EPS);
    if (curveEdges(def, curve).some((id) => moved.has(def.edges.get(id)!.a))) spline.pts = spline.pts.map((p) => (near(p) ? apply(m, p) : p));
  }
  for (const v of moved) def.verts.set(v, apply(m, pointOf(def, v)));
  for (const { t, id } of sel) {
    const inst = t === 'i' && def.insts.get(id);
    if (inst) inst.m = mmul(m, inst.m);
  }
  if (!moved.size) return;
  const mirrored = det3(m) < 0;
  const inverse = invert(m);
  const changed = new Set<number>();
  for (const [id, face] of [...def.faces]) {
    if (!face.loops.some((loop) => loop.some((v) => moved.has(v)))) continue;
    changed.add(id);
    if (face.loops.every((loop) => loop.every((v) => moved.has(v)))) {
      if (mirrored) for (const loop of face.loops) loop.reverse();
      if (face.color) face.color = movedPaint(face.color, inverse);
    }
    const plane = planeFrom(faceNormal(def, face), pointOf(def, face.loops[0][0]));
    if (face.loops.every((loop) => loop.every((v) => onPlane(plane, pointOf(def, v))))) continue;
    const parts = foldedTris(def, face);
    def.faces.delete(id);
    parts.forEach(([a, b, c], i) => {
      for (const [p, q] of [[a, b], [b, c], [c, a]]) eAdd(def, p, q);
      changed.add(fAdd(def, [[a, b, c]], face.color, face.hidden, i ? nid(def) : id));
    });
  }
  absorbSlivers(def, changed);
}

/// Triangles whose corners came to lie in one line go: the face beside their longest side takes the corner between.
function absorbSlivers(def: Def, faces: Iterable<number>): void {
  for (const id of faces) {
    const { loops } = def.faces.get(id)!;
    if (loops.length > 1 || loops[0].length !== 3) continue;
    const points = loops[0].map((v) => pointOf(def, v));
    const sizes = points.map((p, i) => distance(p, points[(i + 1) % 3]));
    const longest = Math.max(...sizes);
    if (length(cross(sub(points[1], points[0]), sub(points[2], points[0]))) > (EPS / 2) * longest) continue;
    const [p, q, between] = [0, 1, 2].map((k) => loops[0][(sizes.indexOf(longest) + k) % 3]);
    const sides = [...def.faces].flatMap(([other, face]) => face.loops.flatMap((loop) => loop.flatMap((v, i) => (other !== id && ((v === q && loop[(i + 1) % loop.length] === p) || (v === p && loop[(i + 1) % loop.length] === q)) ? [{ loop, i }] : []))));
    if (sides.length !== 1 || sides[0].loop[sides[0].i] !== q || sides[0].loop.includes(between)) continue;
    sides[0].loop.splice(sides[0].i + 1, 0, between);
    def.faces.delete(id);
    eRemove(def, edgeBetween(def, p, q)!);
  }
}

export function deleteSel(def: Def, sel: readonly Item[]): void {
  for (const { t, id } of sel) {
    if (t === 'f') def.faces.delete(id);
    if (t === 'i') def.insts.delete(id);
  }
  eraseEdges(def, sel.flatMap(({ t, id }) => (t === 'e' ? [id] : [])));
  removeLooseVerts(def);
}

/// Every edge and face that hangs together with the selection.
export function connected(def: Def, sel: readonly Item[]): Item[] {
  const seen = selVerts(def, sel);
  const edges = new Set<number>();
  const neighbours = new Map<number, number[]>();
  for (const [id, { a, b }] of def.edges) for (const v of [a, b]) neighbours.set(v, [...(neighbours.get(v) ?? []), id]);
  for (const v of seen) {
    for (const id of neighbours.get(v) ?? []) {
      edges.add(id);
      const { a, b } = def.edges.get(id)!;
      seen.add(a).add(b);
    }
  }
  const faces = [...def.faces].filter(([, { loops }]) => loops.some((loop) => loop.some((v) => seen.has(v))));
  return [...faces.map(([id]): Item => ({ t: 'f', id })), ...[...edges].map((id): Item => ({ t: 'e', id }))];
}

/// Hides everything else, and gives how many things that were.
export function isolateSel(def: Def, sel: readonly Item[]): number {
  const kept = new Set(sel.flatMap((item) => (item.t === 'f' ? faceWithEdges(def, item.id) : [item])).map((item) => signature([item])));
  let count = 0;
  for (const [kind, list] of [['e', def.edges], ['f', def.faces], ['i', def.insts]] as const) {
    for (const [id, each] of list) {
      if (each.hidden || kept.has(`${kind}${id}`)) continue;
      each.hidden = true;
      count++;
    }
  }
  return count;
}

export { eRemove };
