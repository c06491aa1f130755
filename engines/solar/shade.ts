/// What stands between the sun and an array. The triangles lie in a tree of boxes, so that a ray meets few of them.

import type { MonthDay } from './sun';
import { add, dot, mul, type Vector } from './vectors';

const LEAF = 6; // triangles

export class Shades {
  private readonly order: Uint32Array;
  /// Six numbers for each node; below, the first triangle and the count, or the place of the second child and 0.
  private readonly boxes: number[] = [];
  private readonly nodes: number[] = [];

  /// `owners` says for each triangle whose it is; an owner's own rays pass it.
  constructor(
    private readonly tris: ArrayLike<number>,
    private readonly owners: ReadonlyMap<number, string> = new Map(),
  ) {
    const count = Math.floor(tris.length / 9);
    this.order = Uint32Array.from({ length: count }, (_, i) => i);
    if (count) this.split(0, count);
  }

  private split(from: number, to: number): void {
    const { tris, order, boxes, nodes } = this;
    const node = nodes.length / 2;
    const box = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
    for (let i = from; i < to; i++) {
      for (let k = 0; k < 9; k++) {
        const value = tris[order[i] * 9 + k];
        if (value < box[k % 3]) box[k % 3] = value;
        if (value > box[3 + (k % 3)]) box[3 + (k % 3)] = value;
      }
    }
    boxes.push(...box);
    nodes.push(from, to - from);
    if (to - from <= LEAF) return;
    const middle = this.part(from, to, box);
    this.split(from, middle);
    nodes[node * 2] = nodes.length / 2;
    nodes[node * 2 + 1] = 0;
    this.split(middle, to);
  }

  /// Brings the triangles of one half of a box to the front, or half of them where they lie on one heap.
  private part(from: number, to: number, box: readonly number[]): number {
    const { tris, order } = this;
    const axis = [0, 1, 2].reduce((best, each) => (box[3 + each] - box[each] > box[3 + best] - box[best] ? each : best));
    const limit = (3 * (box[axis] + box[3 + axis])) / 2;
    let middle = from;
    for (let i = from; i < to; i++) {
      const at = order[i] * 9 + axis;
      if (tris[at] + tris[at + 3] + tris[at + 6] >= limit) continue;
      [order[middle], order[i]] = [order[i], order[middle]];
      middle++;
    }
    return middle === from || middle === to ? (from + to) >> 1 : middle;
  }

  /// Whether anything stands in the way from a point.
  hit(p: Vector, d: Vector, own?: string): boolean {
    const { nodes, boxes, order, owners } = this;
    const open = nodes.length ? [0] : [];
    for (let node = open.pop(); node !== undefined; node = open.pop()) {
      let [near, far] = [0, Infinity];
      for (let axis = 0; axis < 3; axis++) {
        const a = (boxes[node * 6 + axis] - p[axis]) / (d[axis] || 1e-300);
        const b = (boxes[node * 6 + 3 + axis] - p[axis]) / (d[axis] || 1e-300);
        near = Math.max(near, Math.min(a, b));
        far = Math.min(far, Math.max(a, b));
      }
      if (near > far) continue;
      const [at, count] = [nodes[node * 2], nodes[node * 2 + 1]];
      if (!count) {
        open.push(node + 1, at);
        continue;
      }
      for (let i = at; i < at + count; i++) {
        if ((own === undefined || owners.get(order[i]) !== own) && this.meets(order[i] * 9, p, d)) return true;
      }
    }
    return false;
  }

  private meets(i: number, [px, py, pz]: Vector, [dx, dy, dz]: Vector): boolean {
    const { tris: t } = this;
    const [ax, ay, az] = [t[i], t[i + 1], t[i + 2]];
    const [ux, uy, uz] = [t[i + 3] - ax, t[i + 4] - ay, t[i + 5] - az];
    const [vx, vy, vz] = [t[i + 6] - ax, t[i + 7] - ay, t[i + 8] - az];
    const [hx, hy, hz] = [dy * vz - dz * vy, dz * vx - dx * vz, dx * vy - dy * vx];
    const det = ux * hx + uy * hy + uz * hz;
    if (Math.abs(det) < 1e-9) return false;
    const [sx, sy, sz] = [px - ax, py - ay, pz - az];
    const a = (sx * hx + sy * hy + sz * hz) / det;
    if (a < 0 || a > 1) return false;
    const [qx, qy, qz] = [sy * uz - sz * uy, sz * ux - sx * uz, sx * uy - sy * ux];
    const b = (dx * qx + dy * qy + dz * qz) / det;
    return b >= 0 && a + b <= 1 && (vx * qx + vy * qy + vz * qz) / det > 1;
  }
}

/// Points spread over the modules, of which many are left out of a large array.
export function samplePoints(modules: readonly (readonly Vector[])[], normal: Vector, { perModule = 2, maxModules = 400, lift = 20 } = {}): { points: Vector[]; stride: number } {
  const k = Math.max(1, Math.min(4, Math.floor(perModule)));
  const stride = Math.max(1, Math.ceil(modules.length / maxModules));
  const points: Vector[] = [];
  for (let i = 0; i < modules.length; i += stride) {
    const [a, b, , d] = modules[i];
    for (let x = 0; x < k; x++) {
      for (let y = 0; y < k; y++) {
        const [s, t] = [(x + 0.5) / k, (y + 0.5) / k];
        points.push(add([0, 1, 2].map((axis) => a[axis] + (b[axis] - a[axis]) * s + (d[axis] - a[axis]) * t) as unknown as Vector, mul(normal, lift)));
      }
    }
  }
  return { points, stride };
}

export interface Shaded {
  id: string;
  n: Vector;
  modules: { corners: Vector[]; table?: number }[];
  tables?: readonly (readonly Vector[])[] | null;
}

/// For each array the share of it that lies in shadow, in every month and hour. Its tables shade each other, none itself.
export function shadeArrays(arrays: readonly Shaded[], months: readonly MonthDay[], model: ArrayLike<number>): Map<string, number[][]> {
  const added: number[] = [];
  const owners = new Map<number, string>();
  const before = Math.floor(model.length / 9);
  for (const { id, tables } of arrays) {
    tables?.forEach(([a, b, c, d], table) => {
      for (const corner of [a, b, c, a, c, d]) added.push(...corner);
      for (const back of [2, 1]) owners.set(before + added.length / 9 - back, `${id}:${table}`);
    });
  }
  const all = new Float64Array(before * 9 + added.length);
  for (let i = 0; i < before * 9; i++) all[i] = model[i];
  all.set(added, before * 9);
  const shades = new Shades(all, owners);
  return new Map(
    arrays.map(({ id, n, modules }) => {
      const groups = new Map<number, Shaded['modules']>();
      for (const module of modules) {
        const own = groups.get(module.table ?? 0);
        if (own) own.push(module);
        else groups.set(module.table ?? 0, [module]);
      }
      const points = [...groups].flatMap(([table, own]) => samplePoints(own.map(({ corners }) => corners), n).points.map((p) => ({ p, own: `${id}:${table}` })));
      const grid = months.map(({ hours }) => hours.map(({ sun }) => (sun && points.length && dot(sun.dir, n) > 0 ? points.filter(({ p, own }) => shades.hit(p, sun.dir, own)).length / points.length : 0)));
      return [id, grid];
    }),
  );
}
