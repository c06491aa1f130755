/// Meshes of drawn shapes, and how they get finer.

import { inPolygon } from '../../base/plane';
import { type Def, edgeBetween, faceNormal, faceTris, frame, loopPoints, pointOf, to2 } from './def';
import { FL_SHARP, Mesh } from './mesh';
import { movedPaint } from './paint';
import { apply, det3, invert, type Matrix } from './vec';

export interface Drawn {
  def: Def;
  m: Matrix;
  paint?: string; // for faces without a paint of their own
}

export interface MeshMade {
  mesh: Mesh;
  loose: number; // edges without a face, which a mesh has no place for
  dropped: number; // faces without an area
}

/// One mesh of all that is drawn in some definitions. Points closer than a hundredth of a micrometre are one.
export function meshOf(drawn: readonly Drawn[]): MeshMade {
  const names = new Map<string, number>();
  const positions: number[] = [];
  const [sizes, corners, paints, sharp]: [number[], number[], (string | undefined)[], boolean[]] = [[], [], [], []];
  let [loose, dropped] = [0, 0];
  for (const { def, m, paint } of drawn) {
    const own = new Map<number, number>();
    const inverse = invert(m);
    for (const v of def.verts.keys()) {
      const p = apply(m, pointOf(def, v));
      const key = p.map((value) => Math.round(value * 1e8)).join();
      if (!names.has(key)) names.set(key, positions.push(...p) / 3 - 1);
      own.set(v, names.get(key)!);
    }
    const used = new Set<number | null>();
    for (const face of def.faces.values()) {
      for (const loop of face.loops) loop.forEach((v, i) => used.add(edgeBetween(def, v, loop[(i + 1) % loop.length])));
      for (const loop of isPlain(def, face.loops) ? face.loops : faceTris(def, face)) {
        const ring = det3(m) < 0 ? [...loop].reverse() : loop;
        const points = ring.map((v) => own.get(v)!);
        if (new Set(points).size < points.length) {
          dropped++;
          continue;
        }
        sizes.push(ring.length);
        corners.push(...points);
        paints.push(movedPaint(face.color, inverse) ?? paint);
        ring.forEach((v, i) => {
          const edge = def.edges.get(edgeBetween(def, v, ring[(i + 1) % ring.length]) ?? -1);
          sharp.push(!!edge && !edge.soft);
        });
      }
    }
    for (const id of def.edges.keys()) if (!used.has(id)) loose++;
  }
  const mesh = new Mesh();
  // only corners that a face has
  const kept = new Map<number, number>();
  for (const v of corners) if (!kept.has(v)) kept.set(v, kept.size);
  const points = Float64Array.from([...kept.keys()].flatMap((v) => positions.slice(v * 3, v * 3 + 3)));
  mesh._bulk(points, kept.size, Int32Array.from(sizes), Int32Array.from(corners, (v) => kept.get(v)!), (f) => mesh.paintIndex(paints[f]), (i) => sharp[i]);
  return { mesh, loose, dropped };
}

/// Whether a face is one loop that bulges out everywhere, so that its middle lies in it.
function isPlain(def: Def, loops: readonly (readonly number[])[]): boolean {
  if (loops.length > 1) return false;
  if (loops[0].length === 3) return true;
  const axes = frame(faceNormal(def, { loops: loops.map((loop) => [...loop]) }));
  const flat = loopPoints(def, loops[0]).map((p) => to2(axes, p));
  return flat.every(([x, y], i) => {
    const [[ax, ay], [bx, by]] = [flat[(i + flat.length - 1) % flat.length], flat[(i + 1) % flat.length]];
    return (x - ax) * (by - y) - (y - ay) * (bx - x) >= -1e-12;
  }) && inPolygon(flat, [flat.reduce((sum, [x]) => sum + x, 0) / flat.length, flat.reduce((sum, [, y]) => sum + y, 0) / flat.length]);
}

/// The length of sides at which a surface has about so many triangles.
export const sideFor = (area: number, triangles: number): number => Math.sqrt(area / (0.43 * triangles));

/// Halves every side that is longer than a length, until none is. The shape stays, and hard edges stay hard.
export function refine(mesh: Mesh, side: number): void {
  const { n, tri } = mesh.triangulate({ hidden: true });
  let corners: number[] = Array.from({ length: n * 3 }, (_, i) => mesh.hV[tri[i]]);
  let paint: number[] = Array.from({ length: n }, (_, i) => mesh.fP[mesh.hF[tri[i * 3]]]);
  const key = (a: number, b: number) => (a < b ? a * 2 ** 26 + b : b * 2 ** 26 + a);
  const hard = new Set<number>();
  for (let h = 0; h < mesh.nh; h++) if (!mesh.heDead(h) && mesh.hFl[h] & FL_SHARP) hard.add(key(mesh.hV[h], mesh.head(h)));
  const far = (a: number, b: number) => Math.hypot(...[0, 1, 2].map((k) => mesh.P[a * 3 + k] - mesh.P[b * 3 + k]));
  for (let halved = true; halved; ) {
    halved = false;
    const middles = new Map<number, number>();
    const middle = (a: number, b: number): number => {
      const pair = key(a, b);
      let v = middles.get(pair);
      if (v === undefined) {
        v = far(a, b) > side ? mesh.addVertex((mesh.P[a * 3] + mesh.P[b * 3]) / 2, (mesh.P[a * 3 + 1] + mesh.P[b * 3 + 1]) / 2, (mesh.P[a * 3 + 2] + mesh.P[b * 3 + 2]) / 2) : -1;
        middles.set(pair, v);
        if (v >= 0 && hard.has(pair)) hard.add(key(a, v)).add(key(v, b));
      }
      return v;
    };
    const [next, nextPaint]: [number[], number[]] = [[], []];
    for (let i = 0; i < paint.length; i++) {
      const put = (...loops: number[]) => {
        next.push(...loops);
        for (let k = 0; k < loops.length; k += 3) nextPaint.push(paint[i]);
      };
      const abc = [corners[i * 3], corners[i * 3 + 1], corners[i * 3 + 2]];
      const mid = abc.map((a, k) => middle(a, abc[(k + 1) % 3]));
      const count = mid.filter((v) => v >= 0).length;
      if (!count) {
        put(...abc);
        continue;
      }
      halved = true;
      // turned so that the first side is halved, and of two the last is whole
      const turn = count === 1 ? mid.findIndex((v) => v >= 0) : count === 2 ? (mid.indexOf(-1) + 1) % 3 : 0;
      const [a, b, c] = [0, 1, 2].map((k) => abc[(k + turn) % 3]);
      const [ab, bc, ca] = [0, 1, 2].map((k) => mid[(k + turn) % 3]);
      if (count === 1) put(a, ab, c, ab, b, c);
      else if (count === 3) put(a, ab, ca, ab, b, bc, ca, bc, c, ab, bc, ca);
      else if (far(a, bc) < far(ab, c)) put(ab, b, bc, a, ab, bc, a, bc, c);
      else put(ab, b, bc, a, ab, c, ab, bc, c);
    }
    [corners, paint] = [next, nextPaint];
  }
  mesh.removeFaces(Array.from({ length: mesh.nf }, (_, f) => f), { keepLoose: true });
  mesh.addFaces(new Int32Array(paint.length).fill(3), corners, (f) => paint[f], (i) => hard.has(key(corners[i], corners[i % 3 === 2 ? i - 2 : i + 1])));
}
