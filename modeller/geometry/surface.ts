/// Operations on the faces of one definition: pushing, erasing, merging, offsetting, softening, measuring.

import { inPolygon, type Point } from '../../base/plane';
import { Refusal } from '../../base/refusal';
import {
  type Def, drawEdge, edgeBetween, edgeFaces, eRemove, fAdd, type Face, faceArea, faceNormal, facePlane, faceTris, findVert, frame, healCollinear, key, loopPoints, newell, onPlane, type Plane, planeFrom, pointOf, rayTri,
  removeLooseVerts, renameVerts, samePlane, samplePoint, to2, triangulate,
} from './def';
import { Body, closedFaces, type Corners, crossings, inArea, NONE, trisOf } from './body';
import { countSides, isEven, joinFaces, type Runs } from './borders';
import { refill } from './regions';
import { MeshDef } from './mesh-def';
import { add, cross, dot, EPS, length, scale, sub, unit, type Vec3 } from './vec';

/// How far it is from a face straight back to the next one of the definition.
export const depthBehind = (def: Def, fid: number): number => behind(def, fid).depth;

/// The next face straight behind one.
function behind(def: Def, fid: number): { depth: number; id?: number } {
  const face = def.faces.get(fid);
  if (!face) return { depth: Infinity };
  const n = faceNormal(def, face);
  const axes = frame(n);
  const s = samplePoint(face.loops.map((loop) => loopPoints(def, loop).map((p) => to2(axes, p))));
  if (!s) return { depth: Infinity };
  const o = add(add(scale(axes.u, s[0]), axes.v, s[1]), n, dot(n, pointOf(def, face.loops[0][0])));
  const back = scale(n, -1);
  let nearest: { depth: number; id?: number } = { depth: Infinity };
  for (const [id, other] of def.faces) {
    if (id === fid) continue;
    for (const [a, b, c] of faceTris(def, other)) {
      const t = rayTri(o, back, pointOf(def, a), pointOf(def, b), pointOf(def, c));
      if (t !== null && t > EPS && t < nearest.depth) nearest = { depth: t, id };
    }
  }
  return nearest;
}

/// How deep a push has to go to come out at the far side: a little further than the nearest place of that side, when it
/// is parallel but for a hair.
function farSide(def: Def, face: Face, n: Vec3, { depth, id }: { depth: number; id?: number }): { from: number; to: number } {
  const other = id === undefined ? null : facePlane(def, def.faces.get(id)!);
  const facing = other ? dot(other.n, n) : 0;
  if (!other || Math.abs(facing) < 0.99) return { from: depth, to: depth };
  const depths = face.loops[0].map((v) => (dot(other.n, pointOf(def, v)) - other.d) / facing);
  const [from, to] = [Math.min(...depths), Math.max(...depths)];
  return to - from <= NONE || to - from > STRAY ? { from: depth, to: depth } : { from, to: to + LEAST };
}

export interface Pushed {
  ok: boolean;
  distance: number;
  flat?: true; // nothing is left of the solid but one side
}

interface Piece {
  out: Vec3; // its normal
  points: Vec3[][]; // its loops
  cap?: true;
}

/// Pushes or pulls a face along its normal. What lies between the face and its new place is a prism, and the surface
/// of the solid with or without it is the old surface and the prism's, less where both lie on each other. So a side
/// wall stretches, a push to the far side leaves a hole, and a push back undoes a pull, all by one rule. A prism that
/// runs into other parts of the solid is joined to it, or taken out of it, as a whole. A refusal leaves the definition
/// half done: the document goes back to where it was.
export function pushPull(def: Def, fid: number, asked: number): Pushed {
  const face = def.faces.get(fid);
  if (!face || !(Math.abs(asked) > EPS) || !Number.isFinite(asked)) return { ok: false, distance: 0 };
  const n = faceNormal(def, face);
  if (!length(n)) return { ok: false, distance: 0 };
  const sidesOf = edgeFaces(def);
  const pairs = face.loops.flatMap((loop) => loop.map((v, i) => key(v, loop[(i + 1) % loop.length])));
  // a sheet becomes a solid and keeps its face as the other end; a face of a solid moves
  const sheet = pairs.some((pair) => sidesOf.get(pair)!.length < 2);
  const room = !sheet && asked < 0 ? farSide(def, face, n, behind(def, fid)) : { from: Infinity, to: Infinity };
  const through = -asked >= room.from - EPS;
  const distance = through ? -room.to : asked;
  const up = Math.sign(distance);
  const adding = sheet || up > 0;
  const before = new Set<number>();
  for (const [id, { a, b }] of def.edges) if (!sidesOf.has(key(a, b))) before.add(id);
  const closed = isClosed(def);

  // corners only: a vertex in a straight side needs no upright
  const rings = face.loops.map((loop) => {
    const corners = loop.filter((v, i) => {
      const [p, q, r] = [loop[(i + loop.length - 1) % loop.length], v, loop[(i + 1) % loop.length]].map((each) => pointOf(def, each));
      return length(cross(sub(q, p), sub(r, q))) > 1e-9 * length(sub(q, p)) * length(sub(r, q));
    });
    return corners.map((v) => {
      const at = loop.indexOf(v);
      const curveOf = (w: number) => def.edges.get(edgeBetween(def, v, w) ?? -1)?.curve;
      const [before, after] = [curveOf(loop[(at + loop.length - 1) % loop.length]), curveOf(loop[(at + 1) % loop.length])];
      return { v, p: pointOf(def, v), curve: after, smooth: !!after && before === after };
    });
  });
  const paint: Face = { ...face, loops: [] };
  const far = farCorners(def, fid, rings, n, distance, sidesOf);
  const moved = (p: Vec3) => far.get(p)!;
  const pieces: Piece[] = [{ out: scale(n, up), points: rings.map((ring) => ring.map(({ p }) => moved(p))), cap: true }];
  const base: Piece = { out: scale(n, -up), points: rings.map((ring) => ring.map(({ p }) => p)) };
  for (const ring of rings) {
    ring.forEach(({ p }, i) => {
      const q = ring[(i + 1) % ring.length].p;
      const points = [p, q, moved(q), moved(p)];
      pieces.push({ out: scale(unit(newell(points)), up), points: [points] });
    });
  }
  const met = obstacles(def, fid, [...pieces, base]);
  const shell = met && !adding ? shellOf(def, fid) : [];
  const first = def.next;
  const solid = met && bodies(def, [...pieces, base]);

  const drawn = new Set<number>();
  const curves = new Map<string, string>();
  for (const ring of rings) {
    ring.forEach(({ p, smooth }) => {
      for (const id of drawEdge(def, p, moved(p))) {
        drawn.add(id);
        if (smooth && def.edges.has(id)) def.edges.get(id)!.soft = true;
      }
    });
    ring.forEach(({ p, curve }, i) => {
      const q = ring[(i + 1) % ring.length].p;
      for (const id of drawEdge(def, moved(p), moved(q))) {
        drawn.add(id);
        const edge = def.edges.get(id);
        if (!curve || !edge || edge.curve) continue;
        if (!curves.has(curve)) curves.set(curve, `${curve.split(':')[0]}:${def.next++}`);
        edge.curve = curves.get(curve);
      }
    });
  }
  if (solid) for (const [p, q] of met.lines) for (const id of drawEdge(def, p, q)) drawn.add(id);
  if (!sheet) pieces.push(base);
  // pushed flat, a whole prism leaves its far end, instead of nothing
  const flat = (through && isPrism(def, fid, room.to)) || undefined;

  const planes: Plane[] = [];
  const take = (plane: Plane) => {
    if (!planes.some((each) => samePlane(each, plane))) planes.push(plane);
  };
  for (const { out, points } of [...pieces, base]) take(planeFrom(out, points[0][0]));
  if (solid) met.planes.forEach(take);
  // the face's own plane first, so that its id is free for the moved face
  planes.sort((a, b) => Number(samePlane(b, planeFrom(n, base.points[0][0]))) - Number(samePlane(a, planeFrom(n, base.points[0][0]))));
  for (const plane of planes) {
    const axes = frame(plane.n);
    const here = (piece: Piece) => samePlane(plane, planeFrom(piece.out, piece.points[0][0]));
    const flatten = (piece: Piece) => ({ piece, polys: piece.points.map((ring) => ring.map((p) => to2(axes, p))) });
    const own = pieces.filter(here).map(flatten);
    const floor = sheet && here(base) ? flatten(base) : null;
    const covers = ({ polys }: { polys: Point[][] }, p: Point) => polys.filter((poly) => inPolygon(poly, p)).length % 2 === 1;
    refill(def, plane, (region, owner) => {
      const piece = own.find((each) => covers(each, region.sample))?.piece;
      if (solid && !flat) {
        const p = add(add(scale(axes.u, region.sample[0]), axes.v, region.sample[1]), plane.n, plane.d);
        // what is no part of a body, and what lies elsewhere, stays as it is
        if (!solid.near(p) || (owner && !solid.faces.has(owner.id) && !(owner.id === fid))) return owner ? { side: owner.side } : null;
        const ways = [plane.n, scale(plane.n, -1)];
        const cut = ways.map((way) => solid.prism.holds(p, way));
        // the new surface lies on the old one or on the prism's
        if (!piece && (!owner || !cut.some(Boolean))) return owner ? { side: owner.side } : null;
        const [ahead, behind] = ways.map((way, i) => (adding ? cut[i] || solid.old.holds(p, way) : !cut[i] && solid.old.holds(p, way)));
        if (ahead === behind) return null;
        const side = ahead ? -1 : 1;
        if (owner && owner.id !== fid) return { side };
        return { side, like: owner?.face ?? paint, id: piece?.cap ? fid : 'new' };
      }
      if (owner && floor && covers(floor, region.sample)) return { side: dot(base.out, plane.n) > 0 ? 1 : -1, id: 'new' };
      if (!piece) return owner ? { side: owner.side } : null;
      if (owner) return flat && piece.cap ? { side: owner.side } : null;
      return { side: dot(piece.out, plane.n) > 0 === adding ? 1 : -1, like: paint, id: piece.cap ? fid : 'new' };
    });
  }
  tidy(def, before, drawn, rings.flat().map(({ p }) => p), moved);
  // a corner that only went along keeps its id: dimensions hold on to it
  const kept = new Map<number, number>();
  for (const { v, p } of rings.flat()) {
    const now = def.verts.has(v) ? null : findVert(def, moved(p));
    if (now !== null && now >= first) kept.set(now, v);
  }
  renameVerts(def, kept);
  // a slanted solid may end before the face has gone all the way
  if (shell.length && !shell.some((id) => def.faces.has(id)) && ![...def.faces.keys()].some((id) => id >= first)) throw new Refusal('m3d.model.nothing_would_be_left');
  if (!flat && closed && !isClosed(def)) throw new Refusal('m3d.model.would_tear');
  return { ok: true, distance: through ? -room.from : asked, ...(flat && { flat }) };
}

const STRAY = 1e-2; // m that the sides of a push may lean from one end to the other
const LEAST = 1e-4; // m by which they stay clear of a wall there

/// Where the corners of a pushed face arrive. Its sides run square to it, except beside a wall that is upright but for a
/// hair, as after a small move, where a skin would stay that nobody wants. What only lengthens the wall goes on in its
/// plane; what takes away a part of the solid, or fills one of its pockets, runs just behind the wall.
function farCorners(def: Def, fid: number, rings: readonly (readonly { v: number; p: Vec3 }[])[], n: Vec3, distance: number, sidesOf: ReturnType<typeof edgeFaces>): Map<Vec3, Vec3> {
  const far = new Map(rings.flat().map(({ p }) => [p, add(p, n, distance)] as const));
  for (const [at, ring] of rings.entries()) {
    const loop = def.faces.get(fid)!.loops[at];
    let clear = 0; // how far the sides behind walls have moved out at the far end
    const sides = ring.map(({ v, p }, i) => {
      const out = unit(cross(sub(ring[(i + 1) % ring.length].p, p), n));
      const beside = sidesOf.get(key(v, loop[(loop.indexOf(v) + 1) % loop.length]))!.filter((id) => id !== fid);
      const wall = beside.length === 1 ? faceNormal(def, def.faces.get(beside[0])!) : null;
      const lean = wall ? (-distance * dot(wall, n)) / dot(wall, out) : Infinity;
      if (!wall || !(Math.abs(lean) <= STRAY)) return { out, by: 0 };
      if (distance < 0 !== dot(wall, out) > 0) return { out, by: lean };
      const slope = wallSlope(def, beside[0], sidesOf, p, out, scale(n, Math.sign(distance)));
      if (slope === null || slope * Math.abs(distance) > STRAY) return { out, by: 0 };
      clear = Math.max(clear, slope * Math.abs(distance) + LEAST);
      return { out, by: null };
    });
    if (!clear && sides.every(({ by }) => Math.abs(by!) <= NONE)) continue;
    const moves = sides.map((next, i): Vec3 | null => {
      const last = sides[(i + sides.length - 1) % sides.length];
      const [s, t] = [last.by ?? clear, next.by ?? clear];
      const c = dot(last.out, next.out);
      if (s === t && c > -0.99) return scale(add(last.out, next.out), s / (1 + c));
      const sharp = 1 - c * c;
      return sharp < 4e-4 ? null : add(scale(last.out, (s - c * t) / sharp), next.out, (t - c * s) / sharp);
    });
    if (moves.every((move) => move && length(move) < 10 * STRAY)) ring.forEach(({ p }, i) => far.set(p, add(far.get(p)!, moves[i]!)));
  }
  return far;
}

/// How far a wall leans out at most, for each metre along it; null when it stands quite upright. A wall that was folded
/// by a small move is taken as one.
function wallSlope(def: Def, wall: number, sidesOf: ReturnType<typeof edgeFaces>, o: Vec3, out: Vec3, way: Vec3): number | null {
  const n = faceNormal(def, def.faces.get(wall)!);
  const parts = new Set([wall]);
  let [most, upright] = [0, true];
  for (const id of parts) {
    for (const loop of def.faces.get(id)!.loops) {
      for (const [i, v] of loop.entries()) {
        const p = sub(pointOf(def, v), o);
        const [along, off] = [dot(p, way), dot(p, out)];
        if (Math.abs(off) > NONE) upright = false;
        if (along > EPS) most = Math.max(most, off / along);
        for (const beside of parts.size < 50 ? sidesOf.get(key(v, loop[(i + 1) % loop.length]))! : []) {
          if (!parts.has(beside) && dot(faceNormal(def, def.faces.get(beside)!), n) > 1 - 1e-5) parts.add(beside);
        }
      }
    }
  }
  return upright ? null : most;
}

/// Whether a surface is closed: along each edge as many faces run one way as the other.
function isClosed(def: Def): boolean {
  const runs: Runs = new Map();
  for (const { loops } of def.faces.values()) countSides(runs, loops);
  return isEven(runs) && [...runs.keys()].every((side) => def.ek.has(side));
}

interface Met {
  lines: [Vec3, Vec3][]; // where the prism's surface crosses other faces
  planes: Plane[]; // of those faces
}

/// What the prism of a push runs into, beside the faces that it lies on. Nothing, mostly.
function obstacles(def: Def, fid: number, pieces: readonly Piece[]): Met | null {
  const own = pieces.map(({ out, points }) => ({ plane: planeFrom(out, points[0][0]), loops: points }));
  const reach = boxAround(pieces);
  const [cap, base] = [own[0], own.at(-1)!];
  const axes = frame(base.plane.n);
  const polys = base.loops.map((loop) => loop.map((p) => to2(axes, p)));
  /// Whether a point lies in the prism, and not on its surface.
  const within = (p: Vec3) => dot(base.plane.n, p) < base.plane.d - EPS && dot(cap.plane.n, p) < cap.plane.d - EPS && inArea(polys, to2(axes, p)) === 'inside';
  const met: Met = { lines: [], planes: [] };
  let any = false;
  for (const [id, face] of def.faces) {
    if (id === fid) continue;
    const loops = face.loops.map((loop) => loopPoints(def, loop));
    if (!reach(loops[0])) continue;
    const plane = facePlane(def, face);
    const lines = own.flatMap((piece) => crossings(piece, { plane, loops }));
    // a face on one of the prism's sides is met only where it goes on through the prism
    const beside = own.some((piece) => samePlane(piece.plane, plane));
    const hit = beside
      ? lines.some(([p, q]) => inArea(polys, to2(axes, [(p[0] + q[0]) / 2, (p[1] + q[1]) / 2, (p[2] + q[2]) / 2])) === 'inside')
      : lines.length > 0;
    if (!lines.length && !within(placeOn(def, face))) continue;
    any ||= hit || !lines.length;
    met.lines.push(...lines);
    met.planes.push(plane);
  }
  return any ? met : null;
}

/// Tells whether points may reach into the box around a prism.
function boxAround(pieces: readonly Piece[]): (points: readonly Vec3[]) => boolean {
  const all = pieces.flatMap(({ points }) => points.flat());
  const [min, max] = [[0, 1, 2].map((i) => Math.min(...all.map((p) => p[i])) - EPS), [0, 1, 2].map((i) => Math.max(...all.map((p) => p[i])) + EPS)];
  return (points) => [0, 1, 2].every((i) => points.some((p) => p[i] >= min[i]) && points.some((p) => p[i] <= max[i]));
}

/// A point well within a face.
function placeOn(def: Def, face: Face): Vec3 {
  const { n, d } = facePlane(def, face);
  const axes = frame(n);
  const s = samplePoint(face.loops.map((loop) => loopPoints(def, loop).map((p) => to2(axes, p))));
  return s ? add(add(scale(axes.u, s[0]), axes.v, s[1]), n, d) : pointOf(def, face.loops[0][0]);
}

interface Bodies {
  old: Body;
  prism: Body;
  faces: Set<number>; // of the old body
  near(p: Vec3): boolean; // whether the prism reaches a point
}

function bodies(def: Def, pieces: readonly Piece[]): Bodies {
  const faces = closedFaces(def);
  const tris = pieces.flatMap(({ out, points }) => {
    const axes = frame(out);
    const flat = points.flat();
    return triangulate(points.map((ring) => ring.map((p) => to2(axes, p)))).map((tri) => tri.map((i) => flat[i]) as unknown as Corners);
  });
  const reach = boxAround(pieces);
  return { old: new Body(trisOf(def, faces)), prism: new Body(tris), faces, near: (p) => reach([p]) };
}

/// Whether the solid that a face belongs to is just the prism behind it: nothing would be left of it.
function isPrism(def: Def, fid: number, depth: number): boolean {
  const face = def.faces.get(fid)!;
  const wanted = faceArea(def, face) * depth;
  const volume = shellOf(def, fid).reduce((sum, id) => faceTris(def, def.faces.get(id)!).reduce((part, tri) => part + signedVolume(tri.map((v) => pointOf(def, v))), sum), 0);
  return Math.abs(Math.abs(volume) - wanted) <= 1e-6 * wanted;
}

/// The faces that hang together with one over their edges.
function shellOf(def: Def, fid: number): number[] {
  const sides = edgeFaces(def);
  const seen = new Set([fid]);
  for (const id of seen) for (const loop of def.faces.get(id)!.loops) loop.forEach((v, i) => sides.get(key(v, loop[(i + 1) % loop.length]))!.forEach((each) => seen.add(each)));
  return [...seen];
}

/// Takes away edges that lost their faces, and those that now cut a flat face in two.
function tidy(def: Def, loose: ReadonlySet<number>, drawn: ReadonlySet<number>, corners: readonly Vec3[], moved: (p: Vec3) => Vec3): void {
  const ends = new Set<number>();
  const drop = () => {
    const sides = edgeFaces(def);
    for (const [id, { a, b }] of [...def.edges]) {
      if (sides.has(key(a, b)) || loose.has(id)) continue;
      eRemove(def, id);
      ends.add(a).add(b);
    }
  };
  drop();
  const touched = [...corners, ...corners.map(moved)];
  const near = new Set<number>();
  for (const [v, p] of def.verts) if (touched.some((q) => Math.abs(p[0] - q[0]) <= EPS && Math.abs(p[1] - q[1]) <= EPS && Math.abs(p[2] - q[2]) <= EPS)) near.add(v);
  const between = [...def.edges].filter(([id, { a, b }]) => drawn.has(id) || (near.has(a) && near.has(b))).map(([id]) => id);
  // what hung on a line that is gone now ends within a face
  if (mergeCoplanar(def, between, true)) drop();
  removeLooseVerts(def);
  healCollinear(def, [...ends, ...near]);
}

const facingSame = (P: Plane, Q: Plane): boolean => dot(P.n, Q.n) > 0 && samePlane(P, Q);

/// Merges the two flat faces on both sides of edges into one. `alike` leaves faces of different paint apart. Tells
/// whether there were any.
export function mergeCoplanar(def: Def, eids: readonly number[], alike = false): boolean {
  const sides = edgeFaces(def);
  const groupOf = new Map<number, { faces: Set<number>; edges: number[] }>();
  for (const id of eids) {
    const edge = def.edges.get(id);
    const faces = edge && sides.get(key(edge.a, edge.b));
    if (!edge || faces?.length !== 2 || faces[0] === faces[1]) continue;
    const [f, g] = faces.map((each) => def.faces.get(each)!);
    if ((alike && f.color !== g.color) || !facingSame(facePlane(def, f), facePlane(def, g))) continue;
    const [one, other] = faces.map((each) => groupOf.get(each) ?? { faces: new Set([each]), edges: [] });
    if (one !== other) {
      for (const each of other.faces) one.faces.add(each);
      one.edges.push(...other.edges);
    }
    one.edges.push(id);
    for (const each of one.faces) groupOf.set(each, one);
  }
  const ends = new Set<number>();
  for (const { faces, edges } of new Set(groupOf.values())) {
    if (!joinInto(def, [...faces])) continue;
    for (const id of edges) {
      const { a, b } = def.edges.get(id)!;
      ends.add(a).add(b);
      eRemove(def, id);
    }
  }
  if (!ends.size) return false;
  removeLooseVerts(def);
  healCollinear(def, ends);
  return true;
}

/// Makes one of flat faces that hang together. The largest gives its id and paint.
function joinInto(def: Def, ids: readonly number[]): boolean {
  const faces = ids.map((id) => ({ id, face: def.faces.get(id)!, area: faceArea(def, def.faces.get(id)!) })).sort((a, b) => b.area - a.area);
  const plane = facePlane(def, faces[0].face);
  if (!faces.every(({ face }) => face.loops[0].every((v) => onPlane(plane, pointOf(def, v))))) return false;
  const joined = joinFaces(def, faces.map(({ face }) => face), plane.n);
  if (!joined) return false;
  for (const { id } of faces) def.faces.delete(id);
  const { id: first, face: { color, hidden } } = faces[0];
  joined.forEach((loops, i) => fAdd(def, loops, color, hidden, i ? def.next++ : first));
  return true;
}

/// Erases edges. Flat faces on both sides become one; other faces along them go.
export function eraseEdges(def: Def, eids: readonly number[]): void {
  const ends = new Set<number>();
  for (const id of eids) {
    const edge = def.edges.get(id);
    if (!edge) continue;
    ends.add(edge.a).add(edge.b);
    const faces = edgeFaces(def).get(key(edge.a, edge.b)) ?? [];
    const planes = faces.map((each) => facePlane(def, def.faces.get(each)!));
    if (faces.length === 2 && facingSame(planes[0], planes[1])) {
      if (faces[0] === faces[1] || joinInto(def, faces)) {
        eRemove(def, id);
        continue;
      }
    }
    for (const each of faces) def.faces.delete(each);
    eRemove(def, id);
  }
  removeLooseVerts(def);
  healCollinear(def, ends);
}

/// Softens the edges between faces that turn by no more than an angle, and hardens the others.
export function softenEdges(def: Def, eids: readonly number[], deg: number): number {
  const least = Math.cos((Math.min(180, Math.max(0, deg)) * Math.PI) / 180);
  const sides = edgeFaces(def);
  let changed = 0;
  for (const id of eids) {
    const edge = def.edges.get(id);
    const faces = edge && sides.get(key(edge.a, edge.b));
    if (!edge || faces?.length !== 2) continue;
    const [n, m] = faces.map((each) => faceNormal(def, def.faces.get(each)!));
    const soft = deg > 0 && dot(n, m) >= least - 1e-12;
    if (soft === !!edge.soft) continue;
    if (soft) edge.soft = true;
    else delete edge.soft;
    changed++;
  }
  return changed;
}

/// The normals at corners of faces that shade as one over soft edges, by "face|vertex".
export function smoothNormals(def: Def): Map<string, Vec3> {
  const result = new Map<string, Vec3>();
  const soft = [...def.edges.values()].filter((edge) => edge.soft);
  if (!soft.length) return result;
  const sides = edgeFaces(def);
  const parent = new Map<number, number>();
  const find = (id: number): number => {
    let at = id;
    while (parent.get(at) !== at) {
      parent.set(at, parent.get(parent.get(at)!)!);
      at = parent.get(at)!;
    }
    return at;
  };
  for (const { a, b } of soft) {
    const faces = sides.get(key(a, b)) ?? [];
    if (faces.length < 2) continue;
    for (const id of faces) if (!parent.has(id)) parent.set(id, id);
    for (const id of faces.slice(1)) parent.set(find(id), find(faces[0]));
  }
  const sums = new Map<string, Vec3>();
  for (const id of parent.keys()) {
    const face = def.faces.get(id)!;
    const weight = length(newell(loopPoints(def, face.loops[0]))) / 2 || 1e-12;
    for (const v of face.loops.flat()) {
      const at = `${find(id)}|${v}`;
      sums.set(at, add(sums.get(at) ?? [0, 0, 0], faceNormal(def, face), weight));
    }
  }
  for (const id of parent.keys()) {
    const face = def.faces.get(id)!;
    for (const v of face.loops.flat()) {
      const sum = sums.get(`${find(id)}|${v}`)!;
      result.set(`${id}|${v}`, length(sum) > 1e-12 ? unit(sum) : faceNormal(def, face));
    }
  }
  return result;
}

/// A face's loops, moved outward by a distance within its plane, or inward by a negative one.
export function offsetFacePts(def: Def, fid: number, d: number): Vec3[][] {
  const face = def.faces.get(fid);
  if (!face) throw new Refusal('m3d.model.there_is_no_such_face');
  const n = faceNormal(def, face);
  const axes = frame(n);
  const h = dot(n, pointOf(def, face.loops[0][0]));
  const loops = face.loops.map((loop) => {
    const moved = offset2(loopPoints(def, loop).map((p) => to2(axes, p)), d);
    if (!moved) throw new Refusal('m3d.model.that_is_further_than_this_face');
    return moved;
  });
  if (loopsCross(loops)) throw new Refusal('m3d.model.that_is_further_than_this_face_2');
  return loops.map((loop) => loop.map(([x, y]) => add(add(scale(axes.u, x), axes.v, y), n, h)));
}

/// A closed loop with every side moved to its right by d, or null when a side would turn round.
function offset2(loop: readonly Point[], d: number): Point[] | null {
  const corners = loop.filter((q, i) => {
    const [p, r] = [loop[(i + loop.length - 1) % loop.length], loop[(i + 1) % loop.length]];
    return Math.abs((q[0] - p[0]) * (r[1] - q[1]) - (q[1] - p[1]) * (r[0] - q[0])) > 1e-12;
  });
  const sides = corners.map((p, i) => {
    const q = corners[(i + 1) % corners.length];
    const size = Math.hypot(q[0] - p[0], q[1] - p[1]);
    return { u: [(q[0] - p[0]) / size, (q[1] - p[1]) / size] as Point, size };
  });
  const moved = corners.map((p, i): Point => {
    const [a, b] = [sides[(i + sides.length - 1) % sides.length].u, sides[i].u];
    // both sides' right normals, stretched so that the corner keeps its distance from each
    const k = d / (1 + a[0] * b[0] + a[1] * b[1]);
    return [p[0] + (a[1] + b[1]) * k, p[1] - (a[0] + b[0]) * k];
  });
  const turned = moved.some((p, i) => {
    const q = moved[(i + 1) % moved.length];
    return !((q[0] - p[0]) * sides[i].u[0] + (q[1] - p[1]) * sides[i].u[1] > EPS);
  });
  return corners.length < 3 || turned ? null : moved;
}

export function segsCross2(A: Point, B: Point, C: Point, D: Point): boolean {
  const o = (p: Point, q: Point, r: Point) => (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  const apart = (x: number, y: number) => (x > 1e-12 && y < -1e-12) || (x < -1e-12 && y > 1e-12);
  return apart(o(C, D, A), o(C, D, B)) && apart(o(A, B, C), o(A, B, D));
}

export function loopsCross(loops: readonly (readonly Point[])[]): boolean {
  const sides = loops.flatMap((loop, at) => loop.map((p, i) => ({ at, i, of: loop.length, p, q: loop[(i + 1) % loop.length] })));
  return sides.some((a, i) =>
    sides.slice(i + 1).some((b) => {
      const apart = Math.abs(a.i - b.i);
      return !(a.at === b.at && (apart === 1 || apart === a.of - 1)) && segsCross2(a.p, a.q, b.p, b.q);
    }),
  );
}

export interface SolidInfo {
  closed: boolean;
  volume: number | null; // m³, signed
  area: number; // m²
  faces: number;
  edges: number;
  verts: number;
}

export function solidInfo(def: Def): SolidInfo {
  if (def instanceof MeshDef) {
    const { closed, volume, area, ...count } = def.shown.info();
    return { closed, volume, area, faces: count.faces, edges: count.edges, verts: count.verts };
  }
  const sides = edgeFaces(def);
  const closed = def.faces.size > 0 && [...sides.values()].every((faces) => faces.length === 2);
  let [volume, area] = [0, 0];
  for (const face of def.faces.values()) {
    area += faceArea(def, face);
    if (closed) for (const tri of faceTris(def, face)) volume += signedVolume(tri.map((v) => pointOf(def, v)));
  }
  return { closed, volume: closed ? volume : null, area, faces: def.faces.size, edges: def.edges.size, verts: def.verts.size };
}

const signedVolume = ([a, b, c]: Vec3[]): number => dot(a, cross(b, c)) / 6;

export { onPlane };
