/// Where the pointer means: at an end or a middle, along an edge, on a face, or in line with a point in the direction of
/// an axis. Points win over edges, edges over directions, directions over faces; in empty space a plane is left.

import type { Camera } from '../../shell/view/camera';
import { curveInfo } from '../geometry/curves';
import { key } from '../geometry/def';
import { add, apply, cross, distance, dot, length, mix, sub, unit, type Vec3 } from '../geometry/vec';
import { closest, type FaceHit, type NearEdge, type PickScene, type Placed, rayPlane, type Ray } from './scene';

export type SnapKind = 'end' | 'mid' | 'center' | 'origin' | 'guidept' | 'cross' | 'edge' | 'guide' | 'face' | 'axis-x' | 'axis-y' | 'axis-z' | 'parallel' | 'square' | 'plane';

export interface SnapLine {
  a: Vec3;
  b: Vec3;
  kind: SnapKind;
}

export interface Snap {
  p: Vec3;
  kind: SnapKind;
  edge?: NearEdge;
  face?: FaceHit; // the face under the pointer, whatever was snapped to
  lines?: SnapLine[]; // what the point is in line with
}

export interface Axes {
  o?: Vec3; // where they begin, if not in the world's origin
  x: Vec3;
  y: Vec3;
  z: Vec3;
}

export interface Lock {
  kind: SnapKind;
  dir: Vec3;
  shift?: boolean;
}

export interface SnapOptions {
  from?: Vec3; // where the line or the move began
  lock?: Lock | null;
  axes: Axes;
  refs?: readonly Vec3[]; // points that the pointer rested on
  parallel?: Vec3 | null; // direction of the edge that it rested on
  plane?: { p: Vec3; n: Vec3 }; // where a point in empty space lies
  skip?: (placed: Placed, t: 'e' | 'f', id: number) => boolean; // what moves along
  radius?: number; // px
  free?: boolean; // no snapping to anything but the lock
}

const RADIUS = 11; // px
const BESIDE = 40; // px from a locked line at which the pointer means the face under it

export const rayAt = (cam: Camera, x: number, y: number): Ray => cam.ray(x, y);

export function infer(scene: PickScene, cam: Camera, x: number, y: number, options: SnapOptions): Snap {
  const { from, lock, axes, refs = [], parallel, skip, radius = RADIUS, free = false } = options;
  const ray = rayAt(cam, x, y);
  const vp = cam.viewProj();
  const pixels = (p: Vec3): number => {
    const at = cam.project(p, vp);
    return at ? Math.hypot(at[0] - x, at[1] - y) : Infinity;
  };
  const hit = scene.hit(ray, (placed, id) => !skip?.(placed, 'f', id));
  const seen = (p: Vec3): boolean => scene.keeps(p) && (!hit || dot(sub(p, ray.o), ray.d) <= hit.t * (1 + 2e-3) + 1e-4);

  let best: { p: Vec3; kind: SnapKind; away: number; edge?: NearEdge } | null = null;
  const offer = (p: Vec3, kind: SnapKind, bonus = 0, edge?: NearEdge) => {
    const away = pixels(p);
    if (away <= radius && away - bonus < (best?.away ?? Infinity) && seen(p)) best = { p, kind, away: away - bonus, edge };
  };
  let along: { p: Vec3; away: number; edge: NearEdge } | null = null;
  if (!free) {
    const slack = (t: number) => (cam.persp ? t : cam.distance) * cam.tan * (2 / cam.h) * (radius + 2);
    const curves = new Set<string>();
    scene.edgesNear(ray, slack, (edge) => {
      if (skip?.(edge.placed, 'e', edge.id)) return;
      offer(edge.a, 'end', 3, edge);
      offer(edge.b, 'end', 3, edge);
      const { curve } = edge.placed.def.edges.get(edge.id) ?? {};
      if (!curve) offer(mix(edge.a, edge.b, 0.5), 'mid', 0, edge);
      else curves.add(`${scene.placed.indexOf(edge.placed)} ${curve}`);
      const u = sub(edge.b, edge.a);
      const near = closest(ray, edge.a, u);
      if (!near) return;
      const p = add(edge.a, u, Math.max(0, Math.min(1, near.s)));
      const away = pixels(p);
      if (away <= radius * 0.8 && away < (along?.away ?? Infinity) && seen(p)) along = { p, away, edge };
    });
    for (const each of curves) {
      const placed = scene.placed[Number(each.split(' ', 1)[0])];
      const info = curveInfo(placed.def, each.slice(each.indexOf(' ') + 1));
      if (info) offer(apply(placed.m, info.center), 'center', 2);
    }
    // a circle's centre also counts while the pointer is over it, not only beside its edge
    if (hit) {
      const face = hit.placed.def.faces.get(hit.id);
      const first = face && hit.placed.def.ek.get(key(face.loops[0][0], face.loops[0][1]));
      const curve = first !== undefined && hit.placed.def.edges.get(first)?.curve;
      const info = curve ? curveInfo(hit.placed.def, curve) : null;
      if (info) offer(apply(hit.placed.m, info.center), 'center', 2);
    }
    offer(axes.o ?? [0, 0, 0], 'origin', 1);
    for (const { p, d } of scene.model.guides.values()) {
      offer(p, 'guidept', 1);
      const near = d && closest(ray, p, d);
      if (!d || !near || near.t < 0) continue;
      const q = add(p, d, near.s);
      if (pixels(q) <= radius * 0.7 && !best) best = { p: q, kind: 'guide', away: pixels(q) };
    }
  }
  const face = hit ?? undefined;

  // held to a line, the point only says how far
  if (lock && from) {
    const found = best as { p: Vec3; kind: SnapKind } | null;
    const edgePoint = along as { edge: NearEdge } | null;
    const onLine = (p: Vec3) => add(from, lock.dir, dot(sub(p, from), lock.dir));
    // what lies level with the start would hold the pointer there
    if (found && found.kind !== 'guide' && distance(onLine(found.p), from) > 1e-6) {
      const p = onLine(found.p);
      return { p, kind: found.kind, face, lines: [{ a: from, b: p, kind: lock.kind }, ...(distance(p, found.p) > 1e-6 ? [{ a: p, b: found.p, kind: 'plane' as const }] : [])] };
    }
    if (edgePoint) {
      // where the line passes the edge, or its plane
      const { a, b } = edgePoint.edge;
      const near = nearLines(from, lock.dir, a, sub(b, a));
      if (near && Math.abs(near.s) > 1e-6) return { p: add(from, lock.dir, near.s), kind: lock.kind, face, lines: [{ a: from, b: add(from, lock.dir, near.s), kind: lock.kind }] };
    }
    if (hit && !free && Math.abs(dot(hit.n, lock.dir)) > 1e-6) {
      const s = dot(sub(hit.p, from), hit.n) / dot(hit.n, lock.dir);
      const p = add(from, lock.dir, s);
      if (Math.abs(dot(hit.n, lock.dir)) > 0.3 && Math.abs(s) > 1e-6 && pixels(p) > BESIDE) return { p, kind: 'face', face, lines: [{ a: from, b: p, kind: lock.kind }] };
    }
    const near = closest(ray, from, lock.dir);
    const p = near ? add(from, lock.dir, near.s) : from;
    return { p, kind: lock.kind, face, lines: [{ a: from, b: p, kind: lock.kind }] };
  }

  const point = best as { p: Vec3; kind: SnapKind; edge?: NearEdge } | null;
  if (point) return { p: point.p, kind: point.kind, edge: point.edge, face, lines: inLine(point.p, from, axes) };

  // directions from the start, and from points that the pointer rested on
  const lines: { o: Vec3; dir: Vec3; kind: SnapKind; p: Vec3; away: number }[] = [];
  const direct = (o: Vec3, dir: Vec3, kind: SnapKind, reach: number) => {
    const near = closest(ray, o, dir);
    if (!near || near.t <= 0) return;
    const p = add(o, dir, near.s);
    const away = pixels(p);
    if (away <= reach && distance(p, o) > 1e-9) lines.push({ o, dir, kind, p, away });
  };
  const AXES = [['axis-x', axes.x], ['axis-y', axes.y], ['axis-z', axes.z]] as const;
  if (from && !free) for (const [kind, dir] of AXES) direct(from, dir, kind, radius * 0.8);
  if (from && !free && parallel && !AXES.some(([, dir]) => length(cross(dir, parallel)) < 1e-6)) {
    direct(from, parallel, 'parallel', radius * 0.7);
  }
  const own = lines.sort((a, b) => a.away - b.away)[0];
  const edgeHit = along as { p: Vec3; away: number; edge: NearEdge } | null;
  if (edgeHit) {
    // where an axis from the start meets the edge
    const u = sub(edgeHit.edge.b, edgeHit.edge.a);
    for (const { o, dir, kind } of lines) {
      const near = nearLines(o, dir, edgeHit.edge.a, u);
      if (!near || near.gap > 1e-6 || near.t < 0 || near.t > 1) continue;
      const p = add(o, dir, near.s);
      if (pixels(p) <= radius) return { p, kind: 'edge', edge: edgeHit.edge, face, lines: [{ a: o, b: p, kind }] };
    }
    return { p: edgeHit.p, kind: 'edge', edge: edgeHit.edge, face };
  }
  // in line with a remembered point: from it along an axis, and within what is drawn on
  const ground = options.plane ?? (hit ? { p: hit.p, n: hit.n } : basePlane(cam, axes, from));
  for (const ref of free ? [] : refs) {
    if (from && distance(ref, from) < 1e-9) continue;
    if (own) {
      // the place on the line from the start that lies level with the point
      for (const [kind, dir] of AXES) {
        if (Math.abs(dot(dir, own.dir)) > 1e-6) continue;
        const p = add(own.o, own.dir, dot(sub(ref, own.o), own.dir));
        if (pixels(p) <= radius * 0.8 && distance(p, own.o) > 1e-6) return { p, kind: own.kind, face, lines: [{ a: own.o, b: p, kind: own.kind }, { a: ref, b: p, kind }] };
      }
    } else if (Math.abs(dot(sub(ref, ground.p), ground.n)) < 1e-6) {
      for (const [kind, dir] of AXES) if (Math.abs(dot(dir, ground.n)) < 1e-6) direct(ref, dir, kind, radius * 0.6);
    }
  }
  const nearest = own ?? lines.sort((a, b) => a.away - b.away)[0];
  if (nearest) return { p: nearest.p, kind: nearest.kind, face, lines: [{ a: nearest.o, b: nearest.p, kind: nearest.kind }] };

  if (hit && !options.plane) return { p: hit.p, kind: 'face', face };
  const flat = rayPlane(ray, ground.p, ground.n);
  return { p: flat?.p ?? (from ?? add(ray.o, ray.d, cam.distance)), kind: hit && options.plane && Math.abs(dot(sub(hit.p, ground.p), ground.n)) < 1e-6 ? 'face' : 'plane', face };
}

/// A snapped point may also lie on an axis from the start; people want to see that.
function inLine(p: Vec3, from: Vec3 | undefined, { x, y, z }: Axes): SnapLine[] {
  if (!from || distance(p, from) < 1e-9) return [];
  const way = unit(sub(p, from));
  const found = ([['axis-x', x], ['axis-y', y], ['axis-z', z]] as const).find(([, dir]) => length(cross(dir, way)) < 1e-6);
  return found ? [{ a: from, b: p, kind: found[0] }] : [];
}

/// The closest points of two lines p + s·u and q + t·w.
function nearLines(p: Vec3, u: Vec3, q: Vec3, w: Vec3): { s: number; t: number; gap: number } | null {
  const n = cross(u, w);
  const nn = dot(n, n);
  if (nn < 1e-12 * dot(u, u) * dot(w, w)) return null;
  const across = sub(q, p);
  const [s, t] = [dot(cross(across, w), n) / nn, dot(cross(across, u), n) / nn];
  return { s, t, gap: distance(add(p, u, s), add(q, w, t)) };
}

/// Where points in empty space lie: the ground, or an upright plane for a view along the ground.
export function basePlane(cam: Camera, { o, x, y, z }: Axes, from?: Vec3): { p: Vec3; n: Vec3 } {
  const eye = cam.axes().z;
  const p = from ?? o ?? ([0, 0, 0] as const);
  if (Math.abs(dot(eye, z)) > 0.06) return { p, n: z };
  return { p, n: Math.abs(dot(eye, x)) > Math.abs(dot(eye, y)) ? x : y };
}
