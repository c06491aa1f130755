/// Faces form by themselves: wherever the edges in a plane close a region, it can be a face. `refill` works the regions
/// of a plane out anew and asks which of them are faces; drawing, erasing and pushing differ only in their answers.

import { inPolygon, polygonArea, type Point } from '../../base/plane';
import {
  type Def, drawEdge, edgeFaces, type Face, faceNormal, facePlane, faceTris, fAdd, frame, key, nid, onPlane, type Plane, planeFrom, pointOf, rayTri, samePlane, samplePoint, to2, vertEdges,
} from './def';
import { countSides, isEven, type Runs } from './borders';
import { add, cross, dot, EPS, length, scale, sub, unit, type Vec3 } from './vec';

export interface Region {
  loops: number[][]; // counter-clockwise about the plane's normal, the holes clockwise
  area: number;
  sample: Point; // well inside, in the plane's axes
}

interface Cycle {
  verts: number[];
  poly: Point[];
  area: number;
}

/// Drops edges with a loose end, again and again.
export function pruneDangling(def: Def, live: Set<number>): void {
  const at = new Map<number, Set<number>>();
  for (const id of live) {
    const { a, b } = def.edges.get(id)!;
    for (const v of [a, b]) at.set(v, (at.get(v) ?? new Set()).add(id));
  }
  const open = [...at].filter(([, ids]) => ids.size === 1).map(([v]) => v);
  for (let v = open.pop(); v !== undefined; v = open.pop()) {
    for (const id of at.get(v)!) {
      live.delete(id);
      const { a, b } = def.edges.get(id)!;
      at.get(v)!.delete(id);
      const other = at.get(a === v ? b : a)!;
      other.delete(id);
      if (other.size === 1) open.push(a === v ? b : a);
    }
  }
}

/// Drops edges that only join two cycles: they border one region on both sides (Tarjan's bridges, without recursion).
function dropBridges(def: Def, live: Set<number>): void {
  const at = new Map<number, [edge: number, to: number][]>();
  for (const id of live) {
    const { a, b } = def.edges.get(id)!;
    at.set(a, [...(at.get(a) ?? []), [id, b]]);
    at.set(b, [...(at.get(b) ?? []), [id, a]]);
  }
  const order = new Map<number, number>();
  const low = new Map<number, number>();
  for (const root of at.keys()) {
    if (order.has(root)) continue;
    order.set(root, order.size);
    low.set(root, order.get(root)!);
    const path = [{ v: root, by: -1, next: 0 }];
    while (path.length) {
      const top = path[path.length - 1];
      const step = at.get(top.v)![top.next++];
      if (!step) {
        path.pop();
        const above = path.at(-1);
        if (!above) continue;
        low.set(above.v, Math.min(low.get(above.v)!, low.get(top.v)!));
        if (low.get(top.v)! > order.get(above.v)!) live.delete(top.by);
      } else if (step[0] === top.by) continue;
      else if (order.has(step[1])) low.set(top.v, Math.min(low.get(top.v)!, order.get(step[1])!));
      else {
        order.set(step[1], order.size);
        low.set(step[1], order.get(step[1])!);
        path.push({ v: step[1], by: step[0], next: 0 });
      }
    }
  }
}

/// The borders of a plane graph's regions, each with its region on the left: an inside runs counter-clockwise, an
/// outside clockwise.
export function walkCycles(def: Def, live: Iterable<number>, P2: ReadonlyMap<number, Point>): Cycle[] {
  interface Half {
    from: number;
    to: number;
    angle: number;
    used: boolean;
  }
  const out = new Map<number, Half[]>();
  for (const id of live) {
    const { a, b } = def.edges.get(id)!;
    for (const [from, to] of [[a, b], [b, a]]) {
      const [p, q] = [P2.get(from)!, P2.get(to)!];
      const half = { from, to, angle: Math.atan2(q[1] - p[1], q[0] - p[0]), used: false };
      const list = out.get(from);
      if (list) list.push(half);
      else out.set(from, [half]);
    }
  }
  for (const list of out.values()) list.sort((x, y) => x.angle - y.angle);
  const cycles: Cycle[] = [];
  for (const list of out.values()) {
    for (const start of list) {
      if (start.used) continue;
      const verts: number[] = [];
      for (let half = start, steps = 0; !half.used && steps < 100_000; steps++) {
        half.used = true;
        verts.push(half.from);
        const around = out.get(half.to)!;
        const back = around.findIndex((each) => each.to === half.from);
        half = around[(back + around.length - 1) % around.length];
      }
      const poly = verts.map((v) => P2.get(v)!);
      cycles.push({ verts, poly, area: polygonArea(poly) });
    }
  }
  return cycles;
}

/// A border that touches itself, as loops that don't.
function simpleLoops({ verts }: Cycle, P2: ReadonlyMap<number, Point>): Cycle[] {
  const found: Cycle[] = [];
  const path: number[] = [];
  const take = (loop: number[]) => {
    if (loop.length < 3) return;
    const poly = loop.map((v) => P2.get(v)!);
    found.push({ verts: loop, poly, area: polygonArea(poly) });
  };
  for (const v of verts) {
    const before = path.indexOf(v);
    if (before >= 0) take(path.splice(before));
    path.push(v);
  }
  take(path);
  return found;
}

const SLIVER = 1e-12; // m²
const DRAWN = 1e-9; // m² that a new face has at least: nobody draws smaller ones, but lines that all but meet leave them

export function regionsOn(def: Def, plane: Plane, without?: ReadonlySet<number | string>): Region[] {
  const axes = frame(plane.n);
  const P2 = new Map<number, Point>();
  for (const [v, p] of def.verts) if (onPlane(plane, p)) P2.set(v, to2(axes, p));
  const live = new Set<number>();
  for (const [id, { a, b }] of def.edges) if (P2.has(a) && P2.has(b) && !without?.has(key(a, b))) live.add(id);
  pruneDangling(def, live);
  dropBridges(def, live);
  const insides: { outer: Cycle; holes: Cycle[] }[] = [];
  const outsides: Cycle[] = [];
  for (const cycle of walkCycles(def, live, P2)) {
    const loops = simpleLoops(cycle, P2).filter(({ area }) => Math.abs(area) > SLIVER);
    const outer = loops.reduce<Cycle | null>((most, loop) => (loop.area > (most?.area ?? 0) ? loop : most), null);
    if (outer) insides.push({ outer, holes: loops.filter((loop) => loop !== outer && loop.area < 0) });
    else outsides.push(...loops);
  }
  insides.sort((a, b) => a.outer.area - b.outer.area);
  for (const island of outsides) {
    // what holds an island doesn't touch it, so any of its corners tells
    const own = new Set(island.verts);
    const around = insides.find(({ outer }) => outer.area > -island.area && !outer.verts.some((v) => own.has(v)) && inPolygon(outer.poly, island.poly[0]));
    around?.holes.push(island);
  }
  return insides.flatMap(({ outer, holes }) => {
    const sample = samplePoint([outer.poly, ...holes.map((hole) => hole.poly)]);
    const area = outer.area + holes.reduce((sum, hole) => sum + hole.area, 0);
    return sample && area > SLIVER ? [{ loops: [outer.verts, ...holes.map((hole) => hole.verts)], area, sample }] : [];
  });
}

export interface OldFace {
  id: number;
  face: Face;
  side: 1 | -1; // 1 when it faces along the plane's normal
}

export interface Verdict {
  side: 1 | -1;
  like?: Face; // whose paint it takes
  id?: number | 'new'; // else the largest region over an old face keeps its id
}

/// Makes the faces in a plane anew. Gives the ids of those that were not there. With `split`, the faces there only
/// fall into parts: one whose parts would not make it up again stays as it is.
export function refill(def: Def, plane: Plane, decide: (region: Region, owner: OldFace | null) => Verdict | 'later' | null, split = false): number[] {
  const axes = frame(plane.n);
  const olds: (OldFace & { polys: Point[][] })[] = [];
  for (const [id, face] of def.faces) {
    if (!face.loops.every((loop) => loop.every((v) => onPlane(plane, pointOf(def, v))))) continue;
    const side = dot(faceNormal(def, face), plane.n) < 0 ? -1 : 1;
    olds.push({ id, face, side, polys: face.loops.map((loop) => loop.map((v) => to2(axes, pointOf(def, v)))) });
  }
  const covers = ({ polys }: { polys: Point[][] }, p: Point) => polys.filter((poly) => inPolygon(poly, p)).length % 2 === 1;
  const regions = regionsOn(def, plane).sort((a, b) => b.area - a.area);
  const late: Region[] = []; // what depends on the others
  const ask = (region: Region) => {
    const owner = olds.find((old) => covers(old, region.sample)) ?? null;
    const verdict = decide(region, owner);
    if (verdict === 'later') late.push(region);
    return verdict && verdict !== 'later' ? [{ region, owner, verdict }] : [];
  };
  let wanted = regions.flatMap(ask);
  wanted.push(...late.splice(0).flatMap(ask));
  const kept = new Set(split ? olds.filter((old) => !isMadeUp(old, wanted.flatMap(({ region, owner }) => (owner === old ? region.loops : [])))) : []);
  wanted = wanted.filter(({ owner }) => !owner || !kept.has(owner as (typeof olds)[number]));
  for (const old of olds) if (!kept.has(old)) def.faces.delete(old.id);
  const taken = new Set(wanted.flatMap(({ verdict }) => (typeof verdict.id === 'number' ? [verdict.id] : [])));
  const made: number[] = [];
  for (const { region, owner, verdict } of wanted) {
    const named = verdict.id === 'new' ? undefined : (verdict.id ?? owner?.id);
    const free = named !== undefined && !def.faces.has(named) && (typeof verdict.id === 'number' || !taken.has(named));
    const id = free ? named : nid(def);
    const like = verdict.like ?? owner?.face;
    const loops = verdict.side > 0 ? region.loops : region.loops.map((loop) => [...loop].reverse());
    fAdd(def, loops, like?.color, like?.hidden, id);
    if (!owner) made.push(id);
  }
  return made;
}

/// Whether the borders of some parts come to that of a face.
function isMadeUp({ face, side }: OldFace, parts: readonly number[][]): boolean {
  const runs: Runs = new Map();
  countSides(runs, parts, side);
  countSides(runs, face.loops, -1);
  return isEven(runs);
}

export interface RefaceOptions {
  newEdges?: Iterable<number>; // just drawn: only regions along them become new faces
  hint?: Vec3; // towards the viewer; a new face that has no neighbour to agree with faces it
  mend?: boolean; // an old line was only drawn over: that closes what is open, and puts no lid on a pocket
}

/// Makes the faces of a plane agree with its edges.
export function reface(def: Def, plane: Plane, { newEdges, hint, mend }: RefaceOptions = {}): number[] {
  const drawn = new Set<number | string>();
  for (const id of newEdges ?? []) {
    const edge = def.edges.get(id);
    if (edge) drawn.add(key(edge.a, edge.b));
  }
  let sides: ReturnType<typeof edgeFaces> | null = null;
  let openings: Point[][][] | null = null;
  const closing = new Map<number | string, number>(); // new faces along a side
  const waited = new Set<Region>();
  const isComplete = ([a, b]: readonly [number, number]) => (sides!.get(key(a, b))?.length ?? 0) + (closing.get(key(a, b)) ?? 0) > 1;
  /// A line across the mouth of a pocket, or across a hole, closes neither: who wants a lid draws its border.
  const inOpening = ({ sample }: Region, pairs: readonly (readonly [number, number])[]): boolean => {
    const old = pairs.filter(([a, b]) => !drawn.has(key(a, b)));
    if (!old.length || !old.every(isComplete)) return false;
    const axes = frame(plane.n);
    openings ??= regionsOn(def, plane, drawn).map(({ loops }) => loops.map((loop) => loop.map((v) => to2(axes, pointOf(def, v)))));
    return openings.some((polys) => polys.filter((poly) => inPolygon(poly, sample)).length % 2 === 1);
  };
  return refill(def, plane, (region, owner) => {
    if (owner) return { side: owner.side };
    const pairs = region.loops.flatMap((loop) => loop.map((v, i) => [v, loop[(i + 1) % loop.length]] as const));
    if (region.area < DRAWN || !pairs.some(([a, b]) => drawn.has(key(a, b)))) return null;
    sides ??= edgeFaces(def);
    // partly along what is closed: whether it is a face shows once the others are there
    if (!waited.has(region) && pairs.some(isComplete) && !pairs.every((pair) => drawn.has(key(...pair)) || isComplete(pair))) {
      waited.add(region);
      return 'later';
    }
    // beside one other face, the common edge runs the other way
    let votes = 0;
    for (const [a, b] of pairs) {
      const beside = sides.get(key(a, b)) ?? [];
      if (beside.length !== 1) continue;
      const runs = def.faces.get(beside[0])?.loops.some((loop) => loop.some((v, i) => v === a && loop[(i + 1) % loop.length] === b));
      votes += runs ? -1 : 1;
    }
    if (inOpening(region, pairs) || isCovered(def, plane, region.sample)) return null;
    if ((mend && pairs.every(isComplete)) || (pairs.every((pair) => drawn.has(key(...pair)) || isComplete(pair)) && withinSolid(def, plane, region.sample))) return null;
    for (const [a, b] of pairs) closing.set(key(a, b), (closing.get(key(a, b)) ?? 0) + 1);
    const facing = votes || (hint ? dot(plane.n, hint) : plane.n[2]);
    return { side: facing < 0 ? -1 : 1 };
  }, true);
}

/// Whether a face lies at a place of a plane, also one that leaves the plane further on: it is split in its own.
function isCovered(def: Def, { n, d }: Plane, sample: Point): boolean {
  const { u, v } = frame(n);
  const p = add(add(scale(u, sample[0]), v, sample[1]), n, d);
  return [...def.faces.values()].some((face) => {
    const plane = facePlane(def, face);
    if (Math.abs(dot(plane.n, p) - plane.d) > 2 * EPS) return false;
    const axes = frame(plane.n);
    return face.loops.filter((loop) => inPolygon(loop.map((each) => to2(axes, pointOf(def, each))), to2(axes, p))).length % 2 === 1;
  });
}

/// Whether a place of a plane lies inside a solid: a face there would only cut it in two.
function withinSolid(def: Def, { n, d }: Plane, sample: Point): boolean {
  const { u, v } = frame(n);
  const p = add(add(scale(u, sample[0]), v, sample[1]), n, d);
  const away = unit(add(add(n, u, 0.137), v, 0.311)); // along no edge of anything square
  const crossings = [1, -1].map((side) => {
    const ray = scale(away, side);
    let count = 0;
    for (const face of def.faces.values()) {
      for (const [a, b, c] of faceTris(def, face)) if (rayTri(p, ray, pointOf(def, a), pointOf(def, b), pointOf(def, c)) !== null) count++;
    }
    return count;
  });
  return crossings.every((count) => count % 2 === 1);
}

/// The planes on which new edges may close a face.
export function candidatePlanes(def: Def, eids: readonly number[]): Plane[] {
  const planes: Plane[] = [];
  const take = (plane: Plane) => {
    if (!planes.some((each) => samePlane(each, plane))) planes.push(plane);
  };
  const at = vertEdges(def);
  const faces = [...def.faces.values()].map((face) => planeFrom(faceNormal(def, face), pointOf(def, face.loops[0][0]))).filter(({ n }) => length(n) > 0);
  for (const id of eids) {
    const edge = def.edges.get(id);
    if (!edge) continue;
    const [A, B] = [pointOf(def, edge.a), pointOf(def, edge.b)];
    const u = sub(B, A);
    for (const plane of faces) if (onPlane(plane, A) && onPlane(plane, B)) take(planeFrom(plane.n, A));
    // where the line goes on straight, what meets it further on counts as well
    const ends = [edge.a, edge.b];
    const seen = new Set(ends);
    for (const end of ends) {
      for (const other of at.get(end) ?? []) {
        if (other === id) continue;
        const next = def.edges.get(other)!;
        const to = next.a === end ? next.b : next.a;
        const w = sub(pointOf(def, to), A);
        const n = cross(u, w);
        const size = length(n);
        if (size > 1e-9 * length(u) * length(w)) take(planeFrom([n[0] / size, n[1] / size, n[2] / size], A));
        else if (!seen.has(to)) {
          seen.add(to);
          ends.push(to);
        }
      }
    }
  }
  return planes;
}

/// Draws a line, and lets faces form where it closes them. Gives the edges that cover it now.
export function addEdge(def: Def, p: Vec3, q: Vec3, { faces = true, hint }: { faces?: boolean; hint?: Vec3 } = {}): number[] {
  const fresh = new Set<number>();
  const ids = drawEdge(def, p, q, fresh);
  if (faces) dropLids(def, candidatePlanes(def, ids).flatMap((plane) => reface(def, plane, { newEdges: fresh.size ? fresh : ids, hint, mend: !fresh.size })));
  return ids;
}

/// One line can close several faces, each in its plane. A face that then lies within the solid they close is none.
function dropLids(def: Def, made: readonly number[]): void {
  for (const id of made) {
    const sides = edgeFaces(def);
    const count = (v: number, w: number) => sides.get(key(v, w))!.length;
    if (def.faces.get(id)?.loops.every((loop) => loop.every((v, i) => count(v, loop[(i + 1) % loop.length]) > 2 && count(v, loop[(i + 1) % loop.length]) % 2))) def.faces.delete(id);
  }
}

/// Draws a closed polygon, which becomes a face. Lines that were there close nothing else, unless all of them were:
/// who draws over an opening closes it.
export function addPolygon(def: Def, pts: readonly Vec3[], hint?: Vec3, curve?: string): number[] {
  const fresh = new Set<number>();
  const ids = pts.flatMap((p, i) => drawEdge(def, p, pts[(i + 1) % pts.length], fresh));
  if (curve) for (const id of ids) if (def.edges.has(id)) def.edges.get(id)!.curve = curve;
  const o = pts[0];
  let n: Vec3 = [0, 0, 0];
  for (let i = 1; i + 1 < pts.length; i++) {
    const c = cross(sub(pts[i], o), sub(pts[i + 1], o));
    n = [n[0] + c[0], n[1] + c[1], n[2] + c[2]];
  }
  const size = length(n);
  const own = size > 0 ? planeFrom([n[0] / size, n[1] / size, n[2] / size], o) : null;
  const planes = candidatePlanes(def, ids);
  if (own && !planes.some((plane) => samePlane(plane, own))) planes.unshift(own);
  for (const plane of planes) reface(def, plane, { newEdges: fresh.size ? fresh : ids, hint });
  return ids;
}
