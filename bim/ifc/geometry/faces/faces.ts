/// Faces of boundary representations. A face's loops run counter-clockwise about its outward normal once the
/// bound's orientation has been applied; `SameSense` only tells how the surface's own normal lies and never
/// turns the loops. Flat faces are polygons. On curved surfaces the loops are carried into the surface's
/// parameter plane and triangulated there; their points stay where they are, as the next face shares them.

import type { GeoCtx } from '../context';
import { conic, curvePoints, paramOf } from '../curves/curves';
import { add, cross, distance, len, norm, scale, sub, to3, type Vec, type Vec3 } from '../math';
import type { Mesh } from '../mesh';
import { patchOver } from './surface-mesh';
import { surfaceOf, type Pair, type Surface } from './surfaces';

export interface FaceLoops {
  outer?: Vec3[];
  holes: Vec3[][];
}

export function faceLoops(g: GeoCtx, f: number): FaceLoops {
  const out: FaceLoops = { holes: [] };
  for (const bound of g.refs(g.a(f, 'Bounds'))) {
    const loop = g.r(bound, 'Bound');
    const type = g.t(loop);
    let points: Vec3[] = [];
    if (type === 'IFCPOLYLOOP') points = g.refs(g.a(loop, 'Polygon')).map((p) => to3(g.point(p)));
    else if (type === 'IFCEDGELOOP') points = flatten(edgeLoopRuns(g, loop));
    if (points.length < 2) continue;
    if (!g.bool(g.a(bound, 'Orientation'), true)) points.reverse();
    if (!out.outer && g.t(bound) === 'IFCFACEOUTERBOUND') out.outer = points;
    else out.holes.push(points);
  }
  return out;
}

/// The runs of points of a loop's edges, in the loop's direction.
export function edgeLoopRuns(g: GeoCtx, loop: number | undefined): Vec3[][] {
  return g.refs(g.a(loop, 'EdgeList')).map((oriented) => {
    const isOriented = g.t(oriented) === 'IFCORIENTEDEDGE';
    const run = edgePoints(g, isOriented ? g.r(oriented, 'EdgeElement') : oriented);
    return isOriented && !g.bool(g.a(oriented, 'Orientation'), true) ? run.reverse() : run;
  });
}

/// Runs joined into one closed loop, whose first point is not repeated.
export function flatten(runs: readonly Vec3[][]): Vec3[] {
  const out: Vec3[] = [];
  for (const run of runs) {
    for (const p of run) if (!out.length || distance(p, out[out.length - 1]) > 1e-9) out.push(p);
  }
  while (out.length > 1 && distance(out[0], out[out.length - 1]) <= 1e-9) out.pop();
  return out;
}

const vertexPoint = (g: GeoCtx, vertex: number | undefined): Vec3 | undefined => {
  const at = g.r(vertex, 'VertexGeometry');
  return at === undefined ? undefined : to3(g.point(at));
};

/// The points of an edge from its start vertex to its end vertex. They depend on the edge alone, so both of
/// its faces get the same.
function edgePoints(g: GeoCtx, edge: number | undefined): Vec3[] {
  const a = vertexPoint(g, g.r(edge, 'EdgeStart'));
  const b = vertexPoint(g, g.r(edge, 'EdgeEnd'));
  if (!a || !b) return [];
  let curve = g.t(edge) === 'IFCEDGECURVE' ? g.r(edge, 'EdgeGeometry') : undefined;
  while (curve !== undefined && g.r(curve, 'Curve3D') !== undefined) curve = g.r(curve, 'Curve3D');
  const type = g.t(curve);
  if (curve === undefined || type === 'IFCLINE') return [a, b];
  const forward = g.bool(g.a(edge, 'SameSense'), true);
  const [from, to] = forward ? [a, b] : [b, a];
  let run: Vec3[];
  if (type === 'IFCCIRCLE' || type === 'IFCELLIPSE') {
    const start = paramOf(g, curve, from) ?? 0;
    let end = paramOf(g, curve, to) ?? 0;
    while (end <= start + 1e-9) end += 2 * Math.PI;
    run = conic(g, curve, start, end).map(to3);
  } else {
    run = curvePoints(g, curve).map(to3);
    const size = run.reduce((sum, p, i) => (i ? sum + distance(p, run[i - 1]) : 0), 0);
    const closed = run.length > 2 && distance(run[0], run[run.length - 1]) <= size * 1e-6;
    if (run.length < 2) run = [from, to];
    else if (closed) run = arcBetween(run, from, to);
    else {
      const [i, j] = [nearestPoint(run, from), nearestPoint(run, to)];
      run = i <= j ? run.slice(i, j + 1) : run.slice(j, i + 1).reverse();
    }
  }
  if (run.length < 2) run = [from, to];
  run[0] = from;
  run[run.length - 1] = to;
  return forward ? run : run.reverse();
}

function nearestPoint(run: readonly Vec[], p: Vec): number {
  let best = 0;
  let least = Infinity;
  run.forEach((q, i) => {
    const d = distance(p, q);
    if (d < least) {
      least = d;
      best = i;
    }
  });
  return best;
}

/// The run of a closed loop of curve points between the points nearest to `a` and `b`: once round when they
/// are the same.
export function arcBetween(cp: readonly Vec3[], a: Vec, b: Vec): Vec3[] {
  const ring = cp.length > 1 && distance(cp[0], cp[cp.length - 1]) <= 1e-9 ? cp.slice(0, -1) : cp;
  const i = nearestPoint(ring, a);
  const j = nearestPoint(ring, b);
  const steps = i === j ? ring.length : (j - i + ring.length) % ring.length;
  return Array.from({ length: steps + 1 }, (_, k) => ring[(i + k) % ring.length]);
}

/// Adds a face to the mesh as a flat polygon.
export function planarFace(g: GeoCtx, f: number, m: Mesh): void {
  flatFace(faceLoops(g, f), m);
}

function flatFace(loops: FaceLoops, m: Mesh): void {
  const holes = loops.holes.filter((hole) => hole.length > 2);
  const outer = loops.outer && loops.outer.length > 2 ? loops.outer : holes.shift();
  if (outer) m.polygon([outer, ...holes]);
}

/// Adds any face to the mesh.
export function addFace(g: GeoCtx, f: number, m: Mesh): void {
  const id = g.r(f, 'FaceSurface');
  const surface = id === undefined ? undefined : surfaceOf(g, id);
  const loops = faceLoops(g, f);
  if (!surface || !curvedFace(surface, loops, g.bool(g.a(f, 'SameSense'), true), m, chordError(g))) flatFace(loops, m);
}

/// How far the middle of a chord may lie off a surface: as for arcs, 2 mm, and less on small things.
export const chordError = (g: GeoCtx): number => 0.002 / g.lengthUnit;

/// A loop with its parameters, a pair for each point.
export interface PlaneLoop {
  p: Vec3[];
  uv: Pair[];
}

/// The parameters of a point on the surface. Where the surface collapses into a pole the value of one
/// direction means nothing: it stays what it was at the point before, or is free when there is none.
export function invAt(S: Surface, p: Vec, prev?: Pair): { q: Pair; free: (0 | 1)[]; pole: (0 | 1)[] } {
  const q = S.inv(p, prev);
  const p0 = S.at(q[0], q[1]);
  const threshold = 1e-9 * (1 + len(p0));
  const pole: (0 | 1)[] = [];
  for (const d of [0, 1] as const) {
    const step = 1e-3 * spanOf(S, d);
    // both ways, as one of them is cut short at the end of an open domain
    const still = [step, -step].every((by) => distance(d ? S.at(q[0], q[1] + by) : S.at(q[0] + by, q[1]), p0) <= threshold);
    if (!still) continue;
    if (prev) q[d] = prev[d];
    pole.push(d);
  }
  return { q, free: prev ? [] : pole, pole };
}

const spanOf = (S: Surface, d: 0 | 1): number => S.period[d] || (S.domain && S.domain[d * 2 + 1] - S.domain[d * 2]) || 1;

/// Carries a loop into the parameter plane, running on across seams. Where it passes through a pole it goes
/// along the pole's edge there, in steps that are all the same point in space.
export function toUV(S: Surface, loop: readonly Vec3[]): PlaneLoop {
  const out: PlaneLoop = { p: [], uv: [] };
  const free: (0 | 1)[][] = [];
  const put = (p: Vec3, q: Pair, loose: (0 | 1)[] = []): void => {
    out.p.push(p);
    out.uv.push(q);
    free.push(loose);
  };
  let prev: Pair | undefined;
  let passed: (0 | 1)[] = [];
  for (const p of loop) {
    const { q, free: loose, pole } = invAt(S, p, prev);
    if (prev) for (const d of [0, 1] as const) q[d] -= turns(S, d, q[d] - prev[d]);
    if (prev && !pole.length) for (const d of passed) alongPole(S, prev, q, d).forEach((at) => put(out.p[out.p.length - 1], at));
    put(p, q, loose);
    passed = pole;
    prev = loose.length ? undefined : q;
  }
  settleStart(out.uv, free);
  return out;
}

/// The places on a pole's edge from where a loop reaches it to where it leaves.
function alongPole(S: Surface, from: Pair, to: Pair, d: 0 | 1): Pair[] {
  const steps = Math.ceil((Math.abs(to[d] - from[d]) / spanOf(S, d)) * POLE_STEPS - 1e-6);
  return Array.from({ length: steps }, (_, k) => {
    const at: Pair = [from[0], from[1]];
    at[d] += ((to[d] - from[d]) * (k + 1)) / steps;
    return at;
  });
}

const POLE_STEPS = 32; // for the whole way round

/// The whole periods in a difference of parameters.
const turns = (S: Surface, d: 0 | 1, by: number): number => (S.period[d] ? Math.round(by / S.period[d]) * S.period[d] : 0);

/// Leading points at a pole take the free value from the first point that has one.
function settleStart(uv: Pair[], free: (0 | 1)[][]): void {
  for (const d of [0, 1] as const) {
    const first = free.findIndex((loose) => !loose.includes(d));
    for (let i = 0; i < first; i++) uv[i][d] = uv[first][d];
  }
}

/// Two loops that each run once round a closed surface, as on a cylinder without a seam, become one: along
/// the first, across, back along the second, and across again.
export function band(A: PlaneLoop, B: PlaneLoop, S: Surface): PlaneLoop {
  const k = S.period[0] ? 0 : 1;
  const P = S.period[k];
  const way = (loop: PlaneLoop): number => (loop.uv[loop.uv.length - 1][k] - loop.uv[0][k] < 0 ? -1 : 1);
  const moved = (uv: Pair, by: number): Pair => (k === 0 ? [uv[0] + by, uv[1]] : [uv[0], uv[1] + by]);
  const dir = way(A);
  const against = way(B) === dir ? { p: [...B.p].reverse(), uv: [...B.uv].reverse() } : B;
  const endA = moved(A.uv[0], dir * P);
  const shift = Math.round((endA[k] - against.uv[0][k]) / P) * P;
  const uvB = against.uv.map((uv) => moved(uv, shift));
  return {
    p: [...A.p, A.p[0], ...against.p, against.p[0]],
    uv: [...A.uv, endA, ...uvB, moved(uvB[0], -dir * P)],
  };
}

/// Scales of the parameter plane that make its lengths about those on the surface.
export function metric(S: Surface, uv: readonly Pair[]): Pair {
  if (S.scaleUV) return [S.scaleUV[0], S.scaleUV[1]];
  const k = Math.max(1, Math.floor(uv.length / 24));
  let [mu, mv, n] = [0, 0, 0];
  for (let i = 0; i < uv.length; i += k, n++) {
    const [u, v] = uv[i];
    const p = S.at(u, v);
    const eu = 1e-4 * (1 + Math.abs(u));
    const ev = 1e-4 * (1 + Math.abs(v));
    mu += distance(S.at(u + eu, v), p) / eu;
    mv += distance(S.at(u, v + ev), p) / ev;
  }
  return [mu / n || 1, mv / n || 1];
}

/// How often, and which way, a loop runs round the surface in a closed direction before it meets its start.
function rounds(S: Surface, { uv }: PlaneLoop, d: 0 | 1): number {
  return S.period[d] ? Math.round((uv[uv.length - 1][d] - uv[0][d] + nearestStep(S, uv, d)) / S.period[d]) : 0;
}

/// The step from a loop's last point on to its first, taken the short way.
function nearestStep(S: Surface, uv: readonly Pair[], d: 0 | 1): number {
  const by = uv[0][d] - uv[uv.length - 1][d];
  return by - turns(S, d, by);
}

/// Adds a face on a curved surface. Gives false, with nothing added, when its loops make no region there.
function curvedFace(S: Surface, { outer, holes }: FaceLoops, sameSense: boolean, m: Mesh, most: number): boolean {
  const bounds = outer ? [outer, ...holes] : holes;
  const tol = bounds.length ? Math.min(most, spread(bounds.flat()) * 0.003) : most;
  const loops = bounds.map((loop) => toUV(S, loop));
  const plain: PlaneLoop[] = [];
  const round: { loop: PlaneLoop; d: 0 | 1; way: number }[] = [];
  for (const loop of loops) {
    const d = rounds(S, loop, 0) ? 0 : 1;
    const way = rounds(S, loop, d);
    if (way) round.push({ loop, d, way });
    else if (loop.p.length > 2) plain.push(loop);
  }
  let region: PlaneLoop | undefined;
  if (round.length === 2) {
    region = withSeam(S, band(round[0].loop, round[1].loop, S), round[0].loop.p.length, tol);
  } else if (round.length === 1) {
    const { loop, d, way } = round[0];
    region = toPole(S, loop, d, sameSense ? way : -way);
    if (region) region = withSeam(S, region, loop.p.length, tol);
  } else if (round.length === 0) region = plain.shift() ?? wholeSurface(S, sameSense);
  if (!region) return false;
  addRegion(S, region, plain, m, tol);
  return true;
}

/// A region that was cut open from its point `i` across to the next one, and back from its last point to the
/// first, gets points along that cut where the surface is not straight there. Both sides get the same.
function withSeam(S: Surface, { p, uv }: PlaneLoop, i: number, tol: number): PlaneLoop {
  const along = (a: Pair, b: Pair, t: number): Pair => [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
  const [from, to] = [uv[uv.length - 1], uv[0]];
  const middle = S.at(...along(from, to, 0.5));
  const chord = scale(add(p[p.length - 1], p[0]), 0.5);
  // the error of a chord falls with the square of its length
  const steps = Math.min(64, Math.ceil(Math.sqrt(distance(middle, chord) / tol) - 1e-3));
  const back: PlaneLoop = { p: [], uv: [] };
  for (let k = 1; k < steps; k++) {
    const at = along(from, to, k / steps);
    back.uv.push(at);
    back.p.push(S.at(at[0], at[1]));
  }
  const there = back.uv.map((_, k) => along(uv[i], uv[i + 1], (k + 1) / steps));
  return {
    p: [...p.slice(0, i + 1), ...[...back.p].reverse(), ...p.slice(i + 1), ...back.p],
    uv: [...uv.slice(0, i + 1), ...there, ...uv.slice(i + 1), ...back.uv],
  };
}

/// A single loop round a surface bounds everything from there to the pole on its left, as on a dome.
function toPole(S: Surface, loop: PlaneLoop, d: 0 | 1, way: number): PlaneLoop | undefined {
  if (!S.domain) return undefined;
  const across = d === 0 ? way > 0 : way < 0;
  const e = d === 0 ? 1 : 0;
  const pole = S.domain[e * 2 + (across ? 1 : 0)];
  const along = Math.sign(loop.uv[loop.uv.length - 1][d] - loop.uv[0][d]) * S.period[d];
  const start = loop.uv[0];
  const pair = (v: number, w: number): Pair => (d === 0 ? [v, w] : [w, v]);
  const end = pair(start[d] + along, start[e]);
  const tip = S.at(...pair(start[d], pole));
  const tips = [pair(end[d], pole), ...alongPole(S, pair(end[d], pole), pair(start[d], pole), d)];
  return { p: [...loop.p, loop.p[0], ...tips.map(() => tip)], uv: [...loop.uv, end, ...tips] };
}

/// The outline of a surface that is drawn whole.
function wholeSurface(S: Surface, sameSense: boolean): PlaneLoop | undefined {
  if (!S.domain) return undefined;
  const [u0, u1, v0, v1] = S.domain;
  const uv: Pair[] = [];
  const steps = 24;
  for (let i = 0; i < steps; i++) uv.push([u0 + ((u1 - u0) * i) / steps, v0]);
  for (let i = 0; i < steps; i++) uv.push([u1, v0 + ((v1 - v0) * i) / steps]);
  for (let i = 0; i < steps; i++) uv.push([u1 - ((u1 - u0) * i) / steps, v1]);
  for (let i = 0; i < steps; i++) uv.push([u0, v1 - ((v1 - v0) * i) / steps]);
  if (!sameSense) uv.reverse();
  return { p: uv.map(([u, v]) => S.at(u, v)), uv };
}

/// Adds the part of a surface, or without one of a plane, that boundaries cut out of it. Without an outer one
/// that is all of the surface but the holes.
export function addBounded(S: Surface | undefined, loops: FaceLoops, m: Mesh, tol: number): void {
  const region = S && !loops.outer ? wholeSurface(S, true) : undefined;
  if (S && region) addRegion(S, region, loops.holes.map((hole) => toUV(S, hole)), m, Math.min(tol, spread(region.p) * 0.003));
  else if (!S || !curvedFace(S, loops, true, m, tol)) flatFace(loops, m);
}

/// Adds a surface that is an item by itself.
export function addSurface(S: Surface, m: Mesh, tol: number): void {
  const region = wholeSurface(S, true);
  if (region) addRegion(S, region, [], m, Math.min(tol, spread(region.p) * 0.003));
}

function addRegion(S: Surface, outer: PlaneLoop, holes: readonly PlaneLoop[], m: Mesh, tol: number): void {
  const [mu, mv] = metric(S, outer.uv);
  const plane = (loop: PlaneLoop, by: Pair): Pair[] => loop.uv.map(([u, v]) => [(u + by[0]) * mu, (v + by[1]) * mv]);
  const ring = plane(outer, [0, 0]);
  const [lo, hi] = boxOf(ring);
  const rings = [ring];
  for (const hole of holes) {
    // a hole may have been found some turns away from the outline
    const [a, b] = boxOf(hole.uv);
    const off = [0, 1].map((d) => turns(S, d as 0 | 1, (lo[d] + hi[d]) / 2 / (d ? mv : mu) - (a[d] + b[d]) / 2));
    rings.push(plane(hole, [off[0], off[1]]));
  }
  const points = [outer, ...holes].flatMap((loop) => loop.p);
  const patch = patchOver(rings, points, ([x, y]) => S.at(x / mu, y / mv), tol);

  let area = 0;
  ring.forEach(([x, y], i) => {
    const [nx, ny] = ring[(i + 1) % ring.length];
    area += (x - lo[0]) * (ny - lo[1]) - (nx - lo[0]) * (y - lo[1]);
  });
  // the triangles run as the outline does in space
  const turned = area < 0;
  const normal = nrmAt(S, [mu, mv], lo, hi);
  const base = m.vertexCount;
  patch.at.forEach((at, i) => {
    // at a pole the normal is that of a place close by
    const n = normal(at) ?? normal([at[0], at[1] + ((lo[1] + hi[1]) / 2 - at[1]) * 0.02]) ?? [0, 0, 0];
    m.vertex(patch.p[i], turned ? scale(n, -1) : n);
  });
  const { p, idx } = patch;
  for (let k = 0; k < idx.length; k += 3) {
    const [a, b, c] = [idx[k], idx[k + 1], idx[k + 2]];
    // at a pole several parameters are one point
    if (same(p[a], p[b]) || same(p[b], p[c]) || same(p[c], p[a])) continue;
    if (turned) m.triangle(base + a, base + c, base + b);
    else m.triangle(base + a, base + b, base + c);
  }
}

const same = (a: Vec, b: Vec): boolean => a === b || distance(a, b) <= 1e-9;

function spread(points: readonly Vec3[]): number {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (const p of points) {
    for (let k = 0; k < 3; k++) {
      low[k] = Math.min(low[k], p[k]);
      high[k] = Math.max(high[k], p[k]);
    }
  }
  return distance(low, high);
}

function boxOf(ring: readonly Pair[]): [lo: Pair, hi: Pair] {
  const lo: Pair = [Infinity, Infinity];
  const hi: Pair = [-Infinity, -Infinity];
  for (const at of ring) {
    for (const d of [0, 1] as const) {
      lo[d] = Math.min(lo[d], at[d]);
      hi[d] = Math.max(hi[d], at[d]);
    }
  }
  return [lo, hi];
}

/// The surface's normal at points of the scaled parameter plane, by differences taken toward the middle of
/// the face; undefined at a pole.
export function nrmAt(S: Surface, [mu, mv]: Pair, lo: Pair, hi: Pair): (at: Pair) => Vec3 | undefined {
  const step = 1e-4 * Math.max(hi[0] - lo[0], hi[1] - lo[1]);
  const [cx, cy] = [(lo[0] + hi[0]) / 2, (lo[1] + hi[1]) / 2];
  return ([x, y]) => {
    const p = S.at(x / mu, y / mv);
    const sx = x < cx ? step : -step;
    const sy = y < cy ? step : -step;
    const du = scale(sub(S.at((x + sx) / mu, y / mv), p), Math.sign(sx));
    const dv = scale(sub(S.at(x / mu, (y + sy) / mv), p), Math.sign(sy));
    const n = norm(cross(du, dv));
    return n[0] || n[1] || n[2] ? n : undefined;
  };
}
