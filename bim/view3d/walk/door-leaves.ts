/// Takes a door's triangles apart: what hangs in the frame and moves, and the frame that stays. Loose parts
/// are found by their shared corners; a part belongs to the frame when nothing of it reaches the middle of an
/// opening.

import { BufferAttribute, BufferGeometry, type Matrix4, Vector3 } from 'three';
import type { ModelBatch } from '../../model/types';
import type { WalkDoor } from './walk-doors';

/// `leaf` is the number of the leaf that a part is, or -1 for the frame.
export interface DoorPart {
  leaf: number;
  geometry: BufferGeometry; // viewer space
}

const CELL = 1e4;

export function doorParts(batch: ModelBatch, run: number, matrix: Matrix4, door: WalkDoor, leaves: number): DoorPart[] {
  const { positions, normals, indices, elems } = batch;
  const t0 = elems.t0[run];
  const count = elems.tn[run];
  const parent = Array.from({ length: count }, (_, t) => t);
  const top = (t: number): number => {
    while (parent[t] !== t) t = parent[t] = parent[parent[t]];
    return t;
  };
  const owner = new Map<string, number>();
  const corner = new Vector3();
  for (let t = 0; t < count; t++) {
    for (let k = 0; k < 3; k++) {
      const at = indices[(t0 + t) * 3 + k] * 3;
      const name = `${Math.round(positions[at] * CELL)},${Math.round(positions[at + 1] * CELL)},${Math.round(positions[at + 2] * CELL)}`;
      const other = owner.get(name);
      if (other === undefined) owner.set(name, t);
      else parent[top(t)] = top(other);
    }
  }

  // how far each part reaches, along the door's width (from -0.5 to 0.5) and its height (0 to 1)
  const parts = new Map<number, { triangles: number[]; hangs: boolean; s0: number; s1: number }>();
  for (let t = 0; t < count; t++) {
    const name = top(t);
    let part = parts.get(name);
    if (!part) parts.set(name, (part = { triangles: [], hangs: false, s0: Infinity, s1: -Infinity }));
    part.triangles.push(t0 + t);
    let [s0, s1, h0, h1] = [Infinity, -Infinity, Infinity, -Infinity];
    for (let k = 0; k < 3; k++) {
      corner.fromArray(positions, indices[(t0 + t) * 3 + k] * 3).applyMatrix4(matrix);
      const s = ((corner.x - door.cx) * door.ux + (corner.z - door.cz) * door.uz) / door.len;
      const height = (corner.y - door.y0) / (door.y1 - door.y0 || 1);
      s0 = Math.min(s0, s);
      s1 = Math.max(s1, s);
      h0 = Math.min(h0, height);
      h1 = Math.max(h1, height);
    }
    part.s0 = Math.min(part.s0, s0);
    part.s1 = Math.max(part.s1, s1);
    part.hangs ||= s0 < 0.4 && s1 > -0.4 && h0 < 0.85 && h1 > 0.1;
  }

  const geometries = new Map<number, number[]>();
  for (const { triangles, hangs, s0, s1 } of parts.values()) {
    const leaf = !hangs ? -1 : leaves > 1 && s0 + s1 > 0 ? 1 : 0;
    const list = geometries.get(leaf) ?? [];
    list.push(...triangles);
    geometries.set(leaf, list);
  }
  return [...geometries].map(([leaf, triangles]) => {
    const pos = new Float32Array(triangles.length * 9);
    const nrm = new Float32Array(triangles.length * 9);
    triangles.forEach((t, at) => {
      for (let k = 0; k < 3; k++) {
        const from = indices[t * 3 + k] * 3;
        corner.fromArray(positions, from).applyMatrix4(matrix).toArray(pos, at * 9 + k * 3);
        corner.fromArray(normals, from).transformDirection(matrix).toArray(nrm, at * 9 + k * 3);
      }
    });
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(pos, 3)).setAttribute('normal', new BufferAttribute(nrm, 3));
    return { leaf, geometry };
  });
}
