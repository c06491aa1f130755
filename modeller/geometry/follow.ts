/// A solid from a face that is taken along a line of edges: a gutter, a handrail, a skirting, a vase.

import { Refusal } from '../../base/refusal';
import { type Def, eAdd, fAdd, faceNormal, findVert, loopPoints, pointOf, vAdd, vertEdges } from './def';
import { faceWithEdges, type Item } from './selection';
import { softenEdges } from './surface';
import { add, cross, distance, dot, EPS, length, sub, unit, type Vec3 } from './vec';

export interface Path {
  points: Vec3[];
  closed: boolean;
}

const SOFT = 31; // degrees up to which neighbouring sides look like one round side

/// The edges as one line, in order. Null when they branch or hang together nowhere.
export function pathOf(def: Def, ids: Iterable<number>): Path | null {
  const left = new Set([...ids].filter((id) => def.edges.has(id)));
  if (!left.size) return null;
  const at = new Map<number, number[]>();
  for (const id of left) for (const v of [def.edges.get(id)!.a, def.edges.get(id)!.b]) at.set(v, [...(at.get(v) ?? []), id]);
  if ([...at.values()].some((edges) => edges.length > 2)) return null;
  const ends = [...at].filter(([, edges]) => edges.length === 1).map(([v]) => v);
  const closed = !ends.length;
  let v = ends[0] ?? [...at.keys()][0];
  const row = [v];
  for (let next = at.get(v)!.find((id) => left.has(id)); next !== undefined; next = at.get(v)!.find((id) => left.has(id))) {
    left.delete(next);
    const { a, b } = def.edges.get(next)!;
    v = a === v ? b : a;
    row.push(v);
  }
  if (left.size) return null;
  if (closed) row.pop();
  return { points: row.map((each) => pointOf(def, each)), closed };
}

/// The edges on which an edge goes on, up to where lines meet. What belongs to the face is left out.
export function chainOf(def: Def, id: number, face: number): number[] {
  const own = new Set(faceWithEdges(def, face).flatMap((item) => (item.t === 'e' ? [item.id] : [])));
  const around = vertEdges(def);
  const chain = new Set([id]);
  const { a, b } = def.edges.get(id)!;
  for (let v of [a, b]) {
    for (;;) {
      const next = (around.get(v) ?? []).filter((each) => !own.has(each));
      const on = next.length === 2 ? next.find((each) => !chain.has(each)) : undefined;
      if (on === undefined) break;
      chain.add(on);
      const edge = def.edges.get(on)!;
      v = edge.a === v ? edge.b : edge.a;
    }
  }
  return [...chain];
}

/// Builds the solid into an empty definition. The face is carried from where it stands to both ends, and turns at each
/// corner in the plane halfway between both directions, so that all sides are flat.
export function followPath(target: Def, source: Def, fid: number, { points, closed }: Path): void {
  const face = source.faces.get(fid);
  if (!face) throw new Refusal('m3d.model.there_is_no_such_face');
  const n = faceNormal(source, face);
  let loops = face.loops.map((loop) => loopPoints(source, loop));
  const count = closed ? points.length : points.length - 1;
  const point = (i: number) => points[(i + points.length) % points.length];
  const ways = Array.from({ length: count }, (_, i) => unit(sub(point(i + 1), point(i))));

  // the part of the path that the face stands across and is nearest to
  const middle = loops[0].reduce<Vec3>((sum, p) => add(sum, p, 1 / loops[0].length), [0, 0, 0]);
  let [home, least] = [-1, Infinity];
  ways.forEach((way, i) => {
    const facing = Math.abs(dot(way, n));
    if (facing < 0.05) return;
    const [a, b] = [dot(sub(point(i), middle), n), dot(sub(point(i + 1), middle), n)];
    const beside = a * b <= 0 ? 0 : Math.min(Math.abs(a), Math.abs(b));
    const along = Math.max(0, Math.min(distance(point(i), point(i + 1)), dot(sub(middle, point(i)), way)));
    const cost = beside * 1000 + distance(middle, add(point(i), way, along)) + (1 - facing) * 1e-3;
    if (cost < least) [home, least] = [i, cost];
  });
  if (home < 0) throw new Refusal('m3d.model.the_face_lies_along_the_path');
  if (dot(ways[home], n) < 0) loops = loops.map((loop) => [...loop].reverse());

  // a plane at each point of the path
  const across = Array.from({ length: points.length }, (_, i): Vec3 => {
    const [before, after] = closed ? [ways[(i + count - 1) % count], ways[i]] : [ways[Math.max(0, i - 1)], ways[Math.min(count - 1, i)]];
    const sum = add(before, after);
    if (length(sum) < 1e-3) throw new Refusal('m3d.model.the_path_turns_back');
    return unit(sum);
  });
  const slide = (rings: Vec3[][], way: Vec3, to: number) => rings.map((ring) => ring.map((p) => add(p, way, dot(sub(point(to), p), across[to]) / dot(way, across[to]))));
  const sections: Vec3[][][] = [];
  const first = slide(loops, ways[home], home);
  sections[home] = first;
  if (closed) for (let i = home, k = 1; k < count; k++, i = (i + 1) % count) sections[(i + 1) % count] = slide(sections[i], ways[i], (i + 1) % count);
  else {
    for (let i = home; i < count; i++) sections[i + 1] = slide(sections[i], ways[i], i + 1);
    for (let i = home; i > 0; i--) sections[i - 1] = slide(sections[i], ways[i - 1], i - 1);
  }

  const named = sections.map((rings) => rings.map((ring) => ring.map((p) => findVert(target, p, 1e-6) ?? vAdd(target, p))));
  const put = (rings: number[][]) => {
    for (const ring of rings) ring.forEach((v, i) => eAdd(target, v, ring[(i + 1) % ring.length]));
    fAdd(target, rings, face.color);
  };
  for (let i = 0; i < count; i++) {
    const to = (i + 1) % points.length;
    sections[i].forEach((ring, at) =>
      ring.forEach((p, k) => {
        if (dot(sub(sections[to][at][k], p), ways[i]) < -EPS) throw new Refusal('m3d.model.the_face_is_too_wide_for_a_bend');
        const next = (k + 1) % ring.length;
        const corners = [named[i][at][k], named[i][at][next], named[to][at][next], named[to][at][k]].filter((v, j, all) => v !== all[(j + 1) % all.length]);
        // nothing is left of a side on the axis that the path turns about
        if (new Set(corners).size < 3) return;
        const [a, b, c] = corners.map((v) => pointOf(target, v));
        if (length(cross(sub(b, a), sub(c, a))) > 1e-14) put([corners]);
      }),
    );
  }
  if (!closed) {
    put(named.at(-1)!);
    put(named[0].map((ring) => [...ring].reverse()));
  }
  softenEdges(target, [...target.edges.keys()], SOFT);
}

/// Whether a face stands alone: nothing else hangs on its edges.
export function standsAlone(def: Def, fid: number): boolean {
  const own = new Set(def.faces.get(fid)?.loops.flat());
  return [...def.faces].every(([id, { loops }]) => id === fid || loops.flat().filter((v) => own.has(v)).length < 2);
}

export const bordersOf = (def: Def, item: Item): number[] => (item.t === 'e' ? [item.id] : item.t === 'f' ? edgesOf(def, def.faces.get(item.id)?.loops[0] ?? []) : []);
const edgesOf = (def: Def, loop: readonly number[]): number[] => {
  const sides = new Set(loop.map((v, i) => [v, loop[(i + 1) % loop.length]].sort((a, b) => a - b).join()));
  return [...def.edges].filter(([, { a, b }]) => sides.has([a, b].sort((c, d) => c - d).join())).map(([id]) => id);
};
