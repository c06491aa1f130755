/// A tree of boxes over a list of items, so that a ray visits only the items whose boxes it reaches.

import type { Vec3 } from '../../shell/view/camera';

/// Six numbers for each item: the least x, y, z and the greatest. An item without points has an empty box, which no ray reaches.
export function boxesOf(n: number, pts: (item: number) => readonly Vec3[], pad = 0): Float64Array {
  const boxes = new Float64Array(n * 6);
  for (let i = 0; i < n; i++) {
    const at = i * 6;
    boxes.fill(Infinity, at, at + 3).fill(-Infinity, at + 3, at + 6);
    for (const p of pts(i)) {
      for (let axis = 0; axis < 3; axis++) {
        boxes[at + axis] = Math.min(boxes[at + axis], p[axis] - pad);
        boxes[at + 3 + axis] = Math.max(boxes[at + 3 + axis], p[axis] + pad);
      }
    }
  }
  return boxes;
}

const LEAF = 6; // items

interface Node {
  lo: number; // its items are order[lo … hi]
  hi: number;
  box: Float64Array;
  parts?: [Node, Node];
}

export class BoxTree {
  private readonly order: Uint32Array;
  private readonly top: Node | null;

  constructor(private readonly boxes: Float64Array) {
    // a box without points has no middle, and belongs to no node
    const items = Array.from({ length: boxes.length / 6 }, (_, i) => i).filter((i) => boxes[i * 6] <= boxes[i * 6 + 3]);
    this.order = Uint32Array.from(items);
    const centres = new Float64Array(boxes.length / 2);
    for (const i of items) for (let axis = 0; axis < 3; axis++) centres[i * 3 + axis] = (boxes[i * 6 + axis] + boxes[i * 6 + 3 + axis]) / 2;
    this.top = items.length ? this.split(centres, 0, items.length - 1) : null;
  }

  /// Visits the items whose boxes the ray passes through; an answer of true ends the walk.
  ray(p: Vec3, direction: Vec3, visit: (item: number) => unknown): void {
    const inside = (boxes: Float64Array, at: number) => reaches(boxes, at, p, direction);
    const open = this.top ? [this.top] : [];
    for (let node = open.pop(); node; node = open.pop()) {
      if (!inside(node.box, 0)) continue;
      if (node.parts) open.push(node.parts[1], node.parts[0]);
      else for (let k = node.lo; k <= node.hi; k++) if (inside(this.boxes, this.order[k] * 6) && visit(this.order[k]) === true) return;
    }
  }

  /// Visits the items that may lie within a cone about a ray: `slack` is its radius at a distance along the ray.
  near(p: Vec3, d: Vec3, slack: (distance: number) => number, visit: (item: number) => unknown): void {
    const inside = (boxes: Float64Array, at: number) => {
      let [middle, size, along] = [0, 0, 0];
      for (let axis = 0; axis < 3; axis++) {
        const [min, max] = [boxes[at + axis], boxes[at + 3 + axis]];
        size += (max - min) * (max - min);
        along += ((min + max) / 2 - p[axis]) * d[axis];
      }
      const radius = Math.sqrt(size) / 2;
      if (along < -radius) return false;
      const t = Math.max(0, along);
      for (let axis = 0; axis < 3; axis++) middle += ((boxes[at + axis] + boxes[at + 3 + axis]) / 2 - p[axis] - d[axis] * t) ** 2;
      return Math.sqrt(middle) <= radius + slack(t + radius);
    };
    const open = this.top ? [this.top] : [];
    for (let node = open.pop(); node; node = open.pop()) {
      if (!inside(node.box, 0)) continue;
      if (node.parts) open.push(node.parts[1], node.parts[0]);
      else for (let k = node.lo; k <= node.hi; k++) if (inside(this.boxes, this.order[k] * 6)) visit(this.order[k]);
    }
  }

  /// Visits the items whose boxes touch a box.
  touching(min: Vec3, max: Vec3, visit: (item: number) => unknown): void {
    const touches = (boxes: Float64Array, at: number) => [0, 1, 2].every((axis) => boxes[at + axis] <= max[axis] && boxes[at + 3 + axis] >= min[axis]);
    const open = this.top ? [this.top] : [];
    for (let node = open.pop(); node; node = open.pop()) {
      if (!touches(node.box, 0)) continue;
      if (node.parts) open.push(node.parts[1], node.parts[0]);
      else for (let k = node.lo; k <= node.hi; k++) if (touches(this.boxes, this.order[k] * 6) && visit(this.order[k]) === true) return;
    }
  }

  private split(centres: Float64Array, lo: number, hi: number): Node {
    const box = new Float64Array([Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity]);
    for (let k = lo; k <= hi; k++) {
      for (let axis = 0; axis < 3; axis++) {
        box[axis] = Math.min(box[axis], this.boxes[this.order[k] * 6 + axis]);
        box[3 + axis] = Math.max(box[3 + axis], this.boxes[this.order[k] * 6 + 3 + axis]);
      }
    }
    if (hi - lo < LEAF) return { lo, hi, box };
    const sides = [0, 1, 2].map((axis) => box[3 + axis] - box[axis]);
    const middle = (lo + hi) >> 1;
    select(this.order, centres, sides.indexOf(Math.max(...sides)), lo, hi, middle);
    return { lo, hi, box, parts: [this.split(centres, lo, middle), this.split(centres, middle + 1, hi)] };
  }
}

/// Reorders the items lo … hi until the one at k has its rank by centre along an axis (Hoare's selection).
export function select(idx: Uint32Array | number[], cen: ArrayLike<number>, ax: number, lo: number, hi: number, k: number): void {
  while (hi > lo) {
    const pivot = cen[idx[(lo + hi) >> 1] * 3 + ax];
    let [i, j] = [lo, hi];
    while (i <= j) {
      while (cen[idx[i] * 3 + ax] < pivot) i++;
      while (cen[idx[j] * 3 + ax] > pivot) j--;
      if (i > j) break;
      [idx[i], idx[j]] = [idx[j], idx[i]];
      i++;
      j--;
    }
    if (k <= j) hi = j;
    else if (k >= i) lo = i;
    else return;
  }
}

function reaches(boxes: Float64Array, at: number, p: Vec3, d: Vec3): boolean {
  let [enter, leave] = [0, Infinity];
  for (let axis = 0; axis < 3; axis++) {
    const [min, max] = [boxes[at + axis], boxes[at + 3 + axis]];
    if (min > max) return false;
    if (Math.abs(d[axis]) < 1e-15) {
      if (p[axis] < min || p[axis] > max) return false;
      continue;
    }
    const [a, b] = [(min - p[axis]) / d[axis], (max - p[axis]) / d[axis]];
    enter = Math.max(enter, Math.min(a, b));
    leave = Math.min(leave, Math.max(a, b));
  }
  return enter <= leave;
}
