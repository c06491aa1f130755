/// Where a ray meets a display batch. With a picking tree it walks the tree; before one has arrived it asks
/// the boxes of the elements first and then only the triangles of those it meets, so that picking is
/// quick from the first moment.

import { DoubleSide, Ray, Vector3 } from 'three';
import type { MeshBVH } from 'three-mesh-bvh';
import type { ModelBatch } from '../../model/types';

export interface Rayed {
  batch: ModelBatch;
  boxes?: Float32Array;
  fullTree?: MeshBVH;
}

export interface RayHit {
  t: number; // in lengths of the ray's direction
  tri: number; // index among the batch's triangles
}

/// The nearest triangle nearer than `far` that is accepted. Both faces of a triangle count.
export function hitBatch(data: Rayed, o: Vector3, d: Vector3, far: number, accepts: (tri: number, t: number) => boolean): RayHit | null {
  return data.fullTree ? hitTree(data.fullTree, o, d, far, accepts) : hitRuns(data, o, d, far, accepts);
}

const ray = new Ray();

function hitTree(tree: MeshBVH, o: Vector3, d: Vector3, far: number, accepts: (tri: number, t: number) => boolean): RayHit | null {
  const length = d.length();
  ray.origin.copy(o);
  ray.direction.copy(d).divideScalar(length);
  let best: RayHit | null = null;
  for (const { distance, faceIndex } of tree.raycast(ray, DoubleSide, 0, far * length)) {
    const t = distance / length;
    if (t < (best?.t ?? far) && accepts(faceIndex!, t)) best = { t, tri: faceIndex! };
  }
  return best;
}

function hitRuns(data: Rayed, o: Vector3, d: Vector3, far: number, accepts: (tri: number, t: number) => boolean): RayHit | null {
  const { batch } = data;
  const { t0, tn } = batch.elems;
  const boxes = (data.boxes ??= runBoxes(batch));
  // a direction of exactly 0 would make 0 × infinity where the ray runs in a box's side
  const ix = 1 / (d.x || 1e-30);
  const iy = 1 / (d.y || 1e-30);
  const iz = 1 / (d.z || 1e-30);
  let best: RayHit | null = null;
  for (let run = 0, at = 0; run < t0.length; run++, at += 6) {
    const x0 = (boxes[at] - o.x) * ix;
    const x1 = (boxes[at + 3] - o.x) * ix;
    const y0 = (boxes[at + 1] - o.y) * iy;
    const y1 = (boxes[at + 4] - o.y) * iy;
    const z0 = (boxes[at + 2] - o.z) * iz;
    const z1 = (boxes[at + 5] - o.z) * iz;
    const enter = Math.max(Math.min(x0, x1), Math.min(y0, y1), Math.min(z0, z1), 0);
    const leave = Math.min(Math.max(x0, x1), Math.max(y0, y1), Math.max(z0, z1));
    if (enter > leave * 1.000001 || enter > far) continue;
    for (let tri = t0[run], end = tri + tn[run]; tri < end; tri++) {
      const t = meet(batch, tri, o, d);
      if (t >= far || !accepts(tri, t)) continue;
      far = t;
      best = { t, tri };
    }
  }
  return best;
}

/// The ray's distance to a triangle, or infinity. Möller and Trumbore, 1997.
function meet({ positions: p, indices }: ModelBatch, tri: number, o: Vector3, d: Vector3): number {
  const a = indices[tri * 3] * 3;
  const b = indices[tri * 3 + 1] * 3;
  const c = indices[tri * 3 + 2] * 3;
  const ax = p[a];
  const ay = p[a + 1];
  const az = p[a + 2];
  const ux = p[b] - ax;
  const uy = p[b + 1] - ay;
  const uz = p[b + 2] - az;
  const vx = p[c] - ax;
  const vy = p[c + 1] - ay;
  const vz = p[c + 2] - az;
  const px = d.y * vz - d.z * vy;
  const py = d.z * vx - d.x * vz;
  const pz = d.x * vy - d.y * vx;
  const det = ux * px + uy * py + uz * pz;
  if (Math.abs(det) < 1e-14) return Infinity;
  const sx = o.x - ax;
  const sy = o.y - ay;
  const sz = o.z - az;
  const u = (sx * px + sy * py + sz * pz) / det;
  if (u < 0 || u > 1) return Infinity;
  const qx = sy * uz - sz * uy;
  const qy = sz * ux - sx * uz;
  const qz = sx * uy - sy * ux;
  const v = (d.x * qx + d.y * qy + d.z * qz) / det;
  if (v < 0 || u + v > 1) return Infinity;
  const t = (vx * qx + vy * qy + vz * qz) / det;
  return t > 0 ? t : Infinity;
}

/// The box of every element run, six numbers each.
export function runBoxes({ positions, elems: { v0, vn } }: ModelBatch): Float32Array {
  const boxes = new Float32Array(v0.length * 6);
  for (let run = 0, at = 0; run < v0.length; run++, at += 6) {
    let [x0, y0, z0, x1, y1, z1] = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
    for (let i = v0[run] * 3, end = i + vn[run] * 3; i < end; i += 3) {
      const x = positions[i];
      const y = positions[i + 1];
      const z = positions[i + 2];
      if (x < x0) x0 = x;
      if (x > x1) x1 = x;
      if (y < y0) y0 = y;
      if (y > y1) y1 = y;
      if (z < z0) z0 = z;
      if (z > z1) z1 = z;
    }
    boxes[at] = x0;
    boxes[at + 1] = y0;
    boxes[at + 2] = z0;
    boxes[at + 3] = x1;
    boxes[at + 4] = y1;
    boxes[at + 5] = z1;
  }
  return boxes;
}
