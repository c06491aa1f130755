/// The triangles of one element with a tree of boxes over them: how far a point is from them, whether it lies in
/// the body that they enclose, and which triangles of two elements come near each other.

export type Vec3 = [number, number, number];

const LEAF = 4; // triangles

/// Rays that no building is aligned with. A ray may graze an edge, so the second and third have a say.
const RAYS: readonly Vec3[] = [
  [0.80178, 0.26726, 0.53452],
  [-0.35921, 0.89803, -0.25391],
  [0.19245, -0.57735, -0.79349],
];

export class Surface {
  readonly count: number;
  private order!: Uint32Array; // triangles; those of a node stand side by side
  private nodes: Float32Array | null = null; // boxes, six numbers each
  private right!: Uint32Array; // a node's second child, 0 for a leaf; the first one follows the node
  private first!: Uint32Array;
  private size!: Uint32Array;
  private used = 0;
  private known: number | undefined;

  constructor(readonly t: Float32Array) {
    this.count = Math.floor(t.length / 9);
  }

  /// About how thick the body is: twice its volume over its surface. 0 for what encloses nothing, such as a sheet.
  get thickness(): number {
    if (this.known !== undefined) return this.known;
    const { t } = this;
    const [ox, oy, oz] = t;
    let [sx, sy, sz, area, volume] = [0, 0, 0, 0, 0];
    for (let i = 0; i + 8 < t.length; i += 9) {
      const [ax, ay, az] = [t[i] - ox, t[i + 1] - oy, t[i + 2] - oz];
      const [bx, by, bz] = [t[i + 3] - t[i], t[i + 4] - t[i + 1], t[i + 5] - t[i + 2]];
      const [cx, cy, cz] = [t[i + 6] - t[i], t[i + 7] - t[i + 1], t[i + 8] - t[i + 2]];
      const [nx, ny, nz] = [by * cz - bz * cy, bz * cx - bx * cz, bx * cy - by * cx];
      sx += nx;
      sy += ny;
      sz += nz;
      area += Math.hypot(nx, ny, nz) / 2;
      volume += (ax * nx + ay * ny + az * nz) / 6;
    }
    // the normals of a closed surface add up to nothing
    const closed = Math.hypot(sx, sy, sz) / 2 <= area * 2e-3;
    const thick = area ? (2 * Math.abs(volume)) / area : 0;
    return (this.known = closed && thick > 5e-5 ? thick : 0);
  }

  private tree(): Float32Array {
    if (this.nodes) return this.nodes;
    const most = Math.max(1, 2 * this.count);
    this.order = Uint32Array.from({ length: this.count }, (_, i) => i);
    this.nodes = new Float32Array(most * 6);
    this.right = new Uint32Array(most);
    this.first = new Uint32Array(most);
    this.size = new Uint32Array(most);
    this.build(0, this.count);
    return this.nodes;
  }

  private build(from: number, to: number): number {
    const { t, order } = this;
    const nodes = this.nodes!;
    const node = this.used++;
    const at = node * 6;
    nodes.fill(Infinity, at, at + 3);
    nodes.fill(-Infinity, at + 3, at + 6);
    for (let k = from; k < to; k++) {
      for (let i = order[k] * 9, end = i + 9, axis = 0; i < end; i++, axis = axis === 2 ? 0 : axis + 1) {
        if (t[i] < nodes[at + axis]) nodes[at + axis] = t[i];
        if (t[i] > nodes[at + 3 + axis]) nodes[at + 3 + axis] = t[i];
      }
    }
    this.first[node] = from;
    this.size[node] = to - from;
    if (to - from <= LEAF) return node;
    const sizes = [0, 1, 2].map((axis) => nodes[at + 3 + axis] - nodes[at + axis]);
    const axis = sizes.indexOf(Math.max(...sizes));
    const middle = ((nodes[at + axis] + nodes[at + 3 + axis]) / 2) * 3;
    let [low, high] = [from, to];
    while (low < high) {
      const i = order[low] * 9 + axis;
      if (t[i] + t[i + 3] + t[i + 6] < middle) low++;
      else {
        high--;
        [order[low], order[high]] = [order[high], order[low]];
      }
    }
    if (low === from || low === to) low = (from + to) >>> 1;
    this.build(from, low);
    this.right[node] = this.build(low, to);
    return node;
  }

  /// The distance of a point from the surface. It stops looking once it is no more than `enough`.
  distance(x: number, y: number, z: number, enough = 0): number {
    const nodes = this.tree();
    if (!this.count) return Infinity;
    const stack = [0];
    let best = Infinity;
    const floor = enough * enough;
    while (stack.length) {
      const node = stack.pop()!;
      if (boxDistance(nodes, node * 6, x, y, z) >= best) continue;
      const other = this.right[node];
      if (other) {
        const near = boxDistance(nodes, (node + 1) * 6, x, y, z) <= boxDistance(nodes, other * 6, x, y, z);
        stack.push(near ? other : node + 1, near ? node + 1 : other);
        continue;
      }
      for (let k = this.first[node], end = k + this.size[node]; k < end; k++) {
        const squared = closest(this.t, this.order[k] * 9, x, y, z);
        if (squared < best) best = squared;
      }
      if (best <= floor) break;
    }
    return Math.sqrt(best);
  }

  /// Whether a point lies in the body. Several bodies in one may overlap, and mirrored ones are inside out.
  inside(x: number, y: number, z: number): boolean {
    const [one, two] = [this.turns(x, y, z, RAYS[0]) !== 0, this.turns(x, y, z, RAYS[1]) !== 0];
    return one === two ? one : this.turns(x, y, z, RAYS[2]) !== 0;
  }

  /// How often the surface winds round a point, counted along a ray.
  private turns(x: number, y: number, z: number, [dx, dy, dz]: Vec3): number {
    const nodes = this.tree();
    const { t } = this;
    const stack = this.count ? [0] : [];
    let turns = 0;
    while (stack.length) {
      const node = stack.pop()!;
      const at = node * 6;
      const [x0, x1] = [(nodes[at] - x) / dx, (nodes[at + 3] - x) / dx];
      const [y0, y1] = [(nodes[at + 1] - y) / dy, (nodes[at + 4] - y) / dy];
      const [z0, z1] = [(nodes[at + 2] - z) / dz, (nodes[at + 5] - z) / dz];
      const enters = Math.max(Math.min(x0, x1), Math.min(y0, y1), Math.min(z0, z1));
      const leaves = Math.min(Math.max(x0, x1), Math.max(y0, y1), Math.max(z0, z1));
      if (leaves < 0 || enters > leaves + 1e-6) continue;
      if (this.right[node]) {
        stack.push(node + 1, this.right[node]);
        continue;
      }
      for (let k = this.first[node], end = k + this.size[node]; k < end; k++) {
        const i = this.order[k] * 9;
        const [ax, ay, az] = [t[i + 3] - t[i], t[i + 4] - t[i + 1], t[i + 5] - t[i + 2]];
        const [bx, by, bz] = [t[i + 6] - t[i], t[i + 7] - t[i + 1], t[i + 8] - t[i + 2]];
        const [px, py, pz] = [dy * bz - dz * by, dz * bx - dx * bz, dx * by - dy * bx];
        const side = ax * px + ay * py + az * pz;
        if (Math.abs(side) < 1e-14) continue;
        const [sx, sy, sz] = [x - t[i], y - t[i + 1], z - t[i + 2]];
        const u = (sx * px + sy * py + sz * pz) / side;
        if (u < 0 || u > 1) continue;
        const [qx, qy, qz] = [sy * az - sz * ay, sz * ax - sx * az, sx * ay - sy * ax];
        const v = (dx * qx + dy * qy + dz * qz) / side;
        if (v < 0 || u + v > 1 || (bx * qx + by * qy + bz * qz) / side <= 0) continue;
        turns += side > 0 ? 1 : -1;
      }
    }
    return turns;
  }

  /// The triangles whose node touches a box, at most about `most` of them, spread over all.
  within(box: ArrayLike<number>, most: number): number[] {
    const nodes = this.tree();
    const found: number[] = [];
    const stack = this.count ? [0] : [];
    while (stack.length) {
      const node = stack.pop()!;
      const at = node * 6;
      if ([0, 1, 2].some((axis) => nodes[at + axis] > box[axis + 3] || nodes[at + 3 + axis] < box[axis])) continue;
      if (this.right[node]) stack.push(node + 1, this.right[node]);
      else for (let k = this.first[node], end = k + this.size[node]; k < end; k++) found.push(this.order[k]);
    }
    const step = Math.max(1, Math.ceil(found.length / most));
    return step === 1 ? found : found.filter((_, k) => k % step === 0);
  }

  /// Visits the pairs of triangles whose boxes are no farther apart than `reach` says at the time, until a visit gives true.
  static pairs(a: Surface, b: Surface, reach: () => number, visit: (i: number, j: number) => boolean | void): void {
    const [ours, theirs] = [a.tree(), b.tree()];
    const stack = a.count && b.count ? [0, 0] : [];
    while (stack.length) {
      const [n, m] = [stack.pop()!, stack.pop()!];
      if (boxGap(ours, m * 6, theirs, n * 6) > reach()) continue;
      const [more, other] = [a.right[m], b.right[n]];
      if (more && (!other || a.size[m] >= b.size[n])) stack.push(more, n, m + 1, n);
      else if (other) stack.push(m, other, m, n + 1);
      else {
        for (let k = a.first[m], end = k + a.size[m]; k < end; k++) {
          for (let l = b.first[n], last = l + b.size[n]; l < last; l++) if (visit(a.order[k], b.order[l])) return;
        }
      }
    }
  }
}

/// Squared.
function boxDistance(boxes: Float32Array, at: number, x: number, y: number, z: number): number {
  const dx = Math.max(boxes[at] - x, 0, x - boxes[at + 3]);
  const dy = Math.max(boxes[at + 1] - y, 0, y - boxes[at + 4]);
  const dz = Math.max(boxes[at + 2] - z, 0, z - boxes[at + 5]);
  return dx * dx + dy * dy + dz * dz;
}

function boxGap(a: ArrayLike<number>, i: number, b: ArrayLike<number>, j: number): number {
  const dx = Math.max(a[i] - b[j + 3], 0, b[j] - a[i + 3]);
  const dy = Math.max(a[i + 1] - b[j + 4], 0, b[j + 1] - a[i + 4]);
  const dz = Math.max(a[i + 2] - b[j + 5], 0, b[j + 2] - a[i + 5]);
  return Math.sqrt(dx * dx + dy * dy + dz * dz);
}

/// The point that `closest` found last.
export const found: Vec3 = [0, 0, 0];

/// The squared distance of a point from a triangle, by the region of its plane that the point lies over.
export function closest(t: Float32Array, i: number, x: number, y: number, z: number): number {
  const [ax, ay, az] = [t[i], t[i + 1], t[i + 2]];
  const [ux, uy, uz] = [t[i + 3] - ax, t[i + 4] - ay, t[i + 5] - az];
  const [vx, vy, vz] = [t[i + 6] - ax, t[i + 7] - ay, t[i + 8] - az];
  const [px, py, pz] = [x - ax, y - ay, z - az];
  const d1 = ux * px + uy * py + uz * pz;
  const d2 = vx * px + vy * py + vz * pz;
  const uu = ux * ux + uy * uy + uz * uz;
  const vv = vx * vx + vy * vy + vz * vz;
  const uv = ux * vx + uy * vy + uz * vz;
  const [d3, d4, d5, d6] = [d1 - uu, d2 - uv, d1 - uv, d2 - vv];
  let [s, r] = [0, 0];
  const [va, vb, vc] = [d3 * d6 - d5 * d4, d5 * d2 - d1 * d6, d1 * d4 - d3 * d2];
  if (d1 <= 0 && d2 <= 0) [s, r] = [0, 0];
  else if (d3 >= 0 && d4 <= d3) [s, r] = [1, 0];
  else if (d6 >= 0 && d5 <= d6) [s, r] = [0, 1];
  else if (vc <= 0 && d1 >= 0 && d3 <= 0) [s, r] = [d1 / (d1 - d3 || 1), 0];
  else if (vb <= 0 && d2 >= 0 && d6 <= 0) [s, r] = [0, d2 / (d2 - d6 || 1)];
  else if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) {
    r = (d4 - d3) / (d4 - d3 + d5 - d6 || 1);
    s = 1 - r;
  } else {
    const sum = va + vb + vc || 1;
    [s, r] = [vb / sum, vc / sum];
  }
  found[0] = ax + s * ux + r * vx;
  found[1] = ay + s * uy + r * vy;
  found[2] = az + s * uz + r * vz;
  return (x - found[0]) ** 2 + (y - found[1]) ** 2 + (z - found[2]) ** 2;
}
