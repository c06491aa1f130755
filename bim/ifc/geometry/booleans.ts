/// Solid operations: the file's own booleans, and openings cut out of elements. Openings that run straight
/// through are cut in the plane; the rest goes to the boolean kernel, an outside library for closed meshes
/// that works in 32-bit floats, so everything is moved to the origin first. What neither can take is cut by
/// the opening's face planes, triangle by triangle. Nothing here throws.

import type { Manifold, ManifoldToplevel } from 'manifold-3d';
import { doubles } from './arrays';
import type { GeoCtx } from './context';
import { creased } from './cuts/crease';
import { pierce } from './cuts/pierce';
import { scaleOf, WELD } from './cuts/plane-cut';
import { cutThrough } from './cuts/prism-cut';
import { normalOf, volumeOf, type Welded } from './cuts/welded';
import { dot, len, scale, sub, translation, type Vec3 } from './math';
import { Mesh, type Bounds } from './mesh';

export type BooleanOp = 'DIFFERENCE' | 'UNION' | 'INTERSECTION';

/// The points p with n · p = d; the front is where n points.
export interface Plane {
  n: Vec3; // unit
  d: number;
}

let kernel: ManifoldToplevel | undefined;

/// One kernel serves every model of a page or worker.
export function setBooleanKernel(M: ManifoldToplevel | undefined): void {
  kernel = M;
}

export const hasBooleanKernel = (): boolean => kernel !== undefined;

/// `a` op `b`, or undefined when it cannot be computed.
export function boolean(op: BooleanOp, a: Mesh, b: Mesh, g?: GeoCtx): Mesh | undefined {
  if (op === 'UNION' && (!kernel || a.isEmpty)) return a.copy().append(b);
  if (b.isEmpty) return op === 'INTERSECTION' ? new Mesh(0, 0) : a;
  if (a.isEmpty) return a;
  if (op === 'DIFFERENCE') {
    const { mesh, left } = subtractSolids(a, [b], g);
    return left.length ? undefined : mesh;
  }
  if (!kernel) return undefined;
  const centre = centreOf(a);
  const made: Manifold[] = [];
  try {
    for (const mesh of [a, b]) {
      const solid = toKernelSolid(weldedAbout(mesh, centre));
      if (!solid) return undefined;
      made.push(solid);
    }
    made.push(op === 'UNION' ? made[0].add(made[1]) : made[0].intersect(made[1]));
    if (made[2].status() !== 'NoError') return undefined;
    return fromKernelSolid(made[2]).transform(translation(...centre));
  } catch {
    g?.note(FAILED);
    return undefined;
  } finally {
    for (const solid of made) solid.delete();
  }
}

const FAILED = 'A boolean could not be computed';

/// `base` without every cutter. Cutters that no exact way can take are cut by their face planes.
export function subtractAll(base: Mesh, cutters: readonly Mesh[], g?: GeoCtx): Mesh {
  const { mesh, left } = subtractSolids(base, cutters, g);
  return left.reduce((rest, cutter) => convexCut(rest, cutter, g), mesh);
}

/// The base without the cutters that can be cut exactly, closed again, and the cutters left over.
export function subtractSolids(base: Mesh, cutters: readonly Mesh[], g?: GeoCtx): { mesh: Mesh; left: readonly Mesh[] } {
  const size = scaleOf(base);
  const { bounds } = base;
  const near = base.isEmpty ? [] : cutters.filter((cutter) => overlap(bounds, cutter.bounds, size * WELD));
  if (!near.length) return { mesh: base, left: [] };
  const centre = centreOf(base);
  const body = weldedAbout(base, centre);
  const parts = near.map((cutter) => widened(weldedAbout(cutter, centre), body, size));
  const back = translation(...centre);

  const tol = size * WELD;
  const through = cutThrough(body, parts, tol);
  if (through && !through.rest.length) return { mesh: through.mesh.transform(back), left: [] };
  const pierced = through ? undefined : pierce(body, parts, tol);
  const cutSoFar = through ? through.mesh.welded(tol) : pierced?.body;
  // the kernel misreads a body whose openings touch along a line, so there it makes all cuts itself
  const whole = !cutSoFar || touchesItself(cutSoFar);
  const rest = (through ?? pierced)?.rest ?? parts.map((_, i) => i);
  // what has been cut so far, if anything
  const soFar = (): Mesh => (through ? through.mesh.transform(back) : pierced ? creased(pierced.body).transform(back) : base);
  if (!rest.length) return { mesh: soFar(), left: [] };

  const again = (i: number): Mesh => creased(parts[i]).transform(back);
  const solid = toKernelSolid(whole ? body : cutSoFar);
  if (!solid || !kernel) return { mesh: soFar(), left: rest.map(again) };
  const left: Mesh[] = [];
  const solids = [solid];
  try {
    for (const i of whole ? parts.keys() : rest) {
      const cutter = toKernelSolid(parts[i]);
      if (cutter) solids.push(cutter);
      else if (rest.includes(i)) left.push(again(i));
      else return { mesh: soFar(), left: rest.map(again) };
    }
    if (solids.length === 1) return { mesh: soFar(), left };
    // one operation for all cutters works through the body once
    const result = kernel.Manifold.difference(solids);
    solids.push(result);
    if (result.status() === 'NoError') return { mesh: fromKernelSolid(result).transform(back), left };
  } catch {
    // the note below says it
  } finally {
    for (const one of solids) one.delete();
  }
  g?.note(FAILED);
  return { mesh: soFar(), left: rest.map(again) };
}

/// Whether more than two triangles meet at some edge.
function touchesItself({ idx }: Welded): boolean {
  const edges = new Map<number, number>();
  const count = idx.reduce((most, each) => Math.max(most, each), 0) + 1;
  for (let k = 0; k < idx.length; k += 3) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [idx[k + i], idx[k + ((i + 1) % 3)]];
      const key = Math.min(a, b) * count + Math.max(a, b);
      const uses = (edges.get(key) ?? 0) + 1;
      if (uses > 2) return true;
      edges.set(key, uses);
    }
  }
  return false;
}

function overlap(a: Bounds | undefined, b: Bounds | undefined, tol: number): boolean {
  return !!a && !!b && [0, 1, 2].every((k) => a.min[k] < b.max[k] - tol && b.min[k] < a.max[k] - tol);
}

function centreOf(mesh: Mesh): Vec3 {
  const b = mesh.bounds;
  return b ? [(b.min[0] + b.max[0]) / 2, (b.min[1] + b.max[1]) / 2, (b.min[2] + b.max[2]) / 2] : [0, 0, 0];
}

function weldedAbout(mesh: Mesh, centre: Vec3): Welded {
  const out = mesh.welded(scaleOf(mesh) * WELD);
  const { pos } = out;
  for (let k = 0; k < pos.length; k += 3) {
    pos[k] -= centre[0];
    pos[k + 1] -= centre[1];
    pos[k + 2] -= centre[2];
  }
  return out;
}

/// Openings mostly end exactly in the faces of what they cut, and rounding then leaves a skin over the hole.
/// A cutter's face that lies in a face of the body, looking the same way, is moved out a little: there is
/// nothing there to cut by mistake.
function widened(cutter: Welded, body: Welded, size: number): Welded {
  const same = size * 1e-5;
  const { pos } = cutter;
  for (const { n, d } of facePlanes(cutter, same, MOST_PLANES)) {
    if (!hasFaceIn(body, cutter, n, d, same)) continue;
    for (let k = 0; k < pos.length; k += 3) {
      if (Math.abs(n[0] * pos[k] + n[1] * pos[k + 1] + n[2] * pos[k + 2] - d) > same) continue;
      pos[k] += n[0] * 2 * same;
      pos[k + 1] += n[1] * 2 * same;
      pos[k + 2] += n[2] * 2 * same;
    }
  }
  return cutter;
}

const MOST_PLANES = 64;

/// Whether the body has a face in a plane, looking along its normal, where the cutter has one.
function hasFaceIn(body: Welded, cutter: Welded, n: Vec3, d: number, tol: number): boolean {
  const { pos, idx } = body;
  const off = (p: Float64Array, v: number): boolean => Math.abs(n[0] * p[v * 3] + n[1] * p[v * 3 + 1] + n[2] * p[v * 3 + 2] - d) > tol;
  let face: { low: number[]; high: number[] } | undefined;
  for (let k = 0; k < idx.length; k += 3) {
    if (off(pos, idx[k]) || off(pos, idx[k + 1]) || off(pos, idx[k + 2])) continue;
    if (dot(normalOf(body, k), n) <= 0) continue;
    if (!face) {
      face = { low: [Infinity, Infinity, Infinity], high: [-Infinity, -Infinity, -Infinity] };
      for (let v = 0; v * 3 < cutter.pos.length; v++) {
        if (off(cutter.pos, v)) continue;
        for (let i = 0; i < 3; i++) {
          face.low[i] = Math.min(face.low[i], cutter.pos[v * 3 + i]);
          face.high[i] = Math.max(face.high[i], cutter.pos[v * 3 + i]);
        }
      }
    }
    const { low, high } = face;
    const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
    const beside = [0, 1, 2].some(
      (i) => Math.max(pos[a + i], pos[b + i], pos[c + i]) < low[i] - tol || Math.min(pos[a + i], pos[b + i], pos[c + i]) > high[i] + tol,
    );
    if (!beside) return true;
  }
  return false;
}

/// The planes that a mesh's triangles lie in, each once, in the order they are met.
function* planesOf(faces: Welded, eps: number): Generator<Plane> {
  const { pos, idx } = faces;
  const found: Plane[] = [];
  for (let k = 0; k < idx.length; k += 3) {
    const normal = normalOf(faces, k);
    const l = len(normal);
    if (!(l >= eps * eps)) continue;
    const n = scale(normal, 1 / l);
    const at = idx[k] * 3;
    const d = n[0] * pos[at] + n[1] * pos[at + 1] + n[2] * pos[at + 2];
    if (found.some((p) => dot(p.n, n) > 1 - 1e-9 && Math.abs(p.d - d) <= eps)) continue;
    const plane = { n, d };
    found.push(plane);
    yield plane;
  }
}

function facePlanes(faces: Welded, eps: number, most: number): Plane[] {
  const out: Plane[] = [];
  for (const plane of planesOf(faces, eps)) {
    out.push(plane);
    if (out.length === most) break;
  }
  return out;
}

/// A solid of the kernel, or undefined when the mesh is empty or not closed. The caller deletes it.
export function toKernelSolid(faces: Welded): Manifold | undefined {
  const { pos, idx } = faces;
  if (!kernel || !idx.length) return undefined;
  const mesh = new kernel.Mesh({
    numProp: 3,
    vertProperties: Float32Array.from(pos),
    triVerts: volumeOf(faces) < 0 ? turnedRound(idx) : idx,
  });
  try {
    mesh.merge();
    const solid = new kernel.Manifold(mesh);
    if (solid.status() === 'NoError') return solid;
    solid.delete();
  } catch {
    // not a closed solid
  }
  return undefined;
}

function turnedRound(idx: Uint32Array): Uint32Array {
  const out = idx.slice();
  for (let k = 0; k < out.length; k += 3) {
    out[k + 1] = idx[k + 2];
    out[k + 2] = idx[k + 1];
  }
  return out;
}

export function fromKernelSolid(solid: Manifold): Mesh {
  const { numProp, vertProperties, triVerts } = solid.getMesh();
  const pos = doubles((vertProperties.length / numProp) * 3);
  for (let v = 0, k = 0; k < pos.length; v += numProp, k += 3) {
    pos[k] = vertProperties[v];
    pos[k + 1] = vertProperties[v + 1];
    pos[k + 2] = vertProperties[v + 2];
  }
  return creased({ pos, idx: triVerts });
}

/// The face planes of a closed convex mesh, their fronts outside; undefined for any other mesh.
export function convexPlanes(mesh: Mesh, tol = 1e-6): Plane[] | undefined {
  const b = mesh.bounds;
  if (!b || mesh.isEmpty) return undefined;
  const eps = Math.max(1e-9, len(sub(b.max, b.min))) * tol;
  const { pos } = mesh;
  const out: Plane[] = [];
  for (const plane of planesOf(mesh, eps)) {
    const [x, y, z] = plane.n;
    for (let k = 0; k < pos.length; k += 3) {
      if (x * pos[k] + y * pos[k + 1] + z * pos[k + 2] - plane.d > 10 * eps) return undefined;
    }
    out.push(plane);
  }
  return out.length < 4 ? undefined : out;
}

/// `base` with one convex cutter cut away, on the triangles themselves: works on open and broken meshes, and
/// leaves the hole open.
export function convexCut(base: Mesh, cutter: Mesh, g?: GeoCtx): Mesh {
  const planes = convexPlanes(cutter.volume < 0 ? cutter.copy().flip() : cutter);
  if (!planes) {
    g?.note('An opening could not be cut (neither the element nor the opening is a closed convex solid)');
    return base;
  }
  const { pos, nrm, idx } = base;
  const touching = scaleOf(cutter) * WELD;
  const out = new Mesh(idx.length, idx.length / 3);
  const corner = (v: number): Vec3 => [pos[v * 3], pos[v * 3 + 1], pos[v * 3 + 2]];
  for (let k = 0; k < idx.length; k += 3) {
    const v = idx[k] * 3;
    const n: Vec3 = [nrm[v], nrm[v + 1], nrm[v + 2]];
    const add = (polygon: readonly Vec3[]): void => {
      const first = out.vertex(polygon[0], n);
      for (let i = 1; i < polygon.length; i++) out.vertex(polygon[i], n);
      for (let i = 1; i + 1 < polygon.length; i++) out.triangle(first, first + i, first + i + 1);
    };
    let rest = [corner(idx[k]), corner(idx[k + 1]), corner(idx[k + 2])];
    if (planes.some((q) => rest.every((p) => dot(q.n, p) >= q.d - touching))) {
      add(rest);
      continue;
    }
    for (const q of planes) {
      const { front, back } = splitPoly(rest, q);
      if (front.length >= 3) add(front);
      rest = back;
      if (rest.length < 3) break;
    }
  }
  return out;
}

/// A convex polygon in front of a plane and behind it; points on the plane belong to the front.
export function splitPoly(polygon: readonly Vec3[], q: Plane): { front: Vec3[]; back: Vec3[] } {
  const front: Vec3[] = [];
  const back: Vec3[] = [];
  polygon.forEach((a, i) => {
    const b = polygon[(i + 1) % polygon.length];
    const da = dot(q.n, a) - q.d;
    const db = dot(q.n, b) - q.d;
    (da >= 0 ? front : back).push(a);
    if (da >= 0 === db >= 0) return;
    const t = da / (da - db);
    const crossing: Vec3 = [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t];
    front.push(crossing);
    back.push(crossing);
  });
  return { front, back };
}
