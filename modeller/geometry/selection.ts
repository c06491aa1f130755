/// What the move, rotate and scale tools do with a selection: copy it in place, and transform it.

import { type Def, eAdd, edgeBetween, eRemove, fAdd, faceTris, faceNormal, nid, onPlane, planeFrom, pointOf, removeLooseVerts, type Placement } from './def';
import { newCurve } from './curves';
import { movedPaint } from './paint';
import { eraseEdges } from './surface';
import { apply, det3, invert, mmul, type Matrix } from './vec';

/// "e" an edge, "f" a face, "i" a placement, "g" a guide, "d" a dimension.
export interface Item {
  t: 'e' | 'f' | 'i' | 'g' | 'd';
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
    if (old && !curves.has(old)) curves.set(old, newCurve(def, old.split(':')[0]));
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

/// Moves every corner of the selection once, so what hangs on it stretches. A face that would bend folds.
export function transformSel(def: Def, sel: readonly Item[], m: Matrix): void {
  const moved = selVerts(def, sel);
  for (const v of moved) def.verts.set(v, apply(m, pointOf(def, v)));
  for (const { t, id } of sel) {
    const inst = t === 'i' && def.insts.get(id);
    if (inst) inst.m = mmul(m, inst.m);
  }
  if (!moved.size) return;
  const mirrored = det3(m) < 0;
  const inverse = invert(m);
  for (const [id, face] of [...def.faces]) {
    if (!face.loops.some((loop) => loop.some((v) => moved.has(v)))) continue;
    if (face.loops.every((loop) => loop.every((v) => moved.has(v)))) {
      if (mirrored) for (const loop of face.loops) loop.reverse();
      if (face.color) face.color = movedPaint(face.color, inverse);
    }
    const plane = planeFrom(faceNormal(def, face), pointOf(def, face.loops[0][0]));
    if (face.loops.every((loop) => loop.every((v) => onPlane(plane, pointOf(def, v))))) continue;
    const parts = faceTris(def, face);
    def.faces.delete(id);
    parts.forEach(([a, b, c], i) => {
      for (const [p, q] of [[a, b], [b, c], [c, a]]) eAdd(def, p, q);
      fAdd(def, [[a, b, c]], face.color, face.hidden, i ? nid(def) : id);
    });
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

export { eRemove };
