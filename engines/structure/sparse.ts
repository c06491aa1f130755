/// Large symmetric systems, solved directly. The nodes are cut into halves again and again, the nodes between the
/// halves being solved after both (nested dissection), so that the work for a plane mesh grows with the power of 1.5
/// of its size and not with the square. Each group of nodes is solved as one dense block, whose rest is handed to the
/// group that waits for it (multifrontal Cholesky).

import type { Vec3 } from './model';

/// Equations that belong together, such as those of one node.
export interface Block {
  at: Vec3;
  size: number;
  last?: boolean; // touches so many others that it is best solved at the end
}

interface Front {
  own: number; // equations that are solved here: the first of `rows`
  rows: Int32Array; // ascending
  children: number[];
}

export interface Plan {
  n: number;
  start: Int32Array; // first equation of each block
  fronts: Front[];
  frontOf: Int32Array; // by equation
}

const LEAF = 8; // blocks that aren't cut any further

/// Numbers the equations. Each list names blocks that act on each other.
export function plan(blocks: readonly Block[], cliques: readonly (readonly number[])[]): Plan {
  const near = neighbours(blocks, cliques);
  const groups: number[][] = [];
  const free: number[] = [];
  const last: number[] = [];
  blocks.forEach(({ size, last: late }, at) => {
    if (size) (late ? last : free).push(at);
  });
  const side = new Int8Array(blocks.length);
  const cut = (list: number[]): void => {
    if (list.length <= LEAF) {
      if (list.length) groups.push(list);
      return;
    }
    const [low, high] = halves(blocks, list);
    for (const at of low) side[at] = 1;
    for (const at of high) side[at] = 2;
    const touching = (from: readonly number[], other: number) => from.filter((at) => near[at].some((next) => side[next] === other));
    const [a, b] = [touching(low, 2), touching(high, 1)];
    for (const at of list) side[at] = 0;
    const between = new Set(a.length <= b.length ? a : b);
    cut(low.filter((at) => !between.has(at)));
    cut(high.filter((at) => !between.has(at)));
    if (between.size) groups.push([...between]);
  };
  cut(free);
  if (last.length) groups.push(last);

  const start = new Int32Array(blocks.length).fill(-1);
  let n = 0;
  for (const group of groups) {
    for (const at of group) {
      start[at] = n;
      n += blocks[at].size;
    }
  }
  const frontOf = new Int32Array(n);
  const fronts: Front[] = [];
  const children: number[][] = groups.map(() => []);
  const waiting: number[][] = []; // blocks beyond each front that it acts on
  const seen = new Int32Array(blocks.length).fill(-1);
  groups.forEach((group, index) => {
    const first = start[group[0]];
    const own = group.reduce((sum, at) => sum + blocks[at].size, 0);
    const beyond: number[] = [];
    const note = (at: number) => {
      if (start[at] < first + own || seen[at] === index) return;
      seen[at] = index;
      beyond.push(at);
    };
    for (const at of group) near[at].forEach(note);
    for (const child of children[index]) waiting[child].forEach(note);
    beyond.sort((p, q) => start[p] - start[q]);
    const rows: number[] = [];
    for (let eq = first; eq < first + own; eq++) {
      rows.push(eq);
      frontOf[eq] = index;
    }
    for (const at of beyond) for (let k = 0; k < blocks[at].size; k++) rows.push(start[at] + k);
    waiting.push(beyond);
    fronts.push({ own, rows: Int32Array.from(rows), children: children[index] });
    if (beyond.length) {
      const next = groupOf(start[beyond[0]], groups, start);
      children[next].push(index);
    }
  });
  return { n, start, fronts, frontOf };
}

function groupOf(equation: number, groups: readonly number[][], start: Int32Array): number {
  let [low, high] = [0, groups.length - 1];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (start[groups[middle][0]] <= equation) low = middle;
    else high = middle - 1;
  }
  return low;
}

function neighbours(blocks: readonly Block[], cliques: readonly (readonly number[])[]): number[][] {
  const near: Set<number>[] = blocks.map(() => new Set());
  for (const clique of cliques) for (const a of clique) for (const b of clique) if (a !== b && blocks[a].size && blocks[b].size) near[a].add(b);
  return near.map((set) => [...set]);
}

/// Cuts across the longest side, near the middle, where the gap is widest: between two rows of columns, not through one.
function halves(blocks: readonly Block[], list: readonly number[]): [number[], number[]] {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (const at of list) {
    for (let k = 0; k < 3; k++) {
      const value = blocks[at].at[k];
      if (value < low[k]) low[k] = value;
      if (value > high[k]) high[k] = value;
    }
  }
  const sides = [0, 1, 2].sort((p, q) => high[q] - low[q] - (high[p] - low[p]));
  const sorted = [...list].sort((p, q) => blocks[p].at[sides[0]] - blocks[q].at[sides[0]] || blocks[p].at[sides[1]] - blocks[q].at[sides[1]] || p - q);
  const middle = sorted.length >> 1;
  const reach = Math.floor(sorted.length * 0.12);
  const gap = (at: number) => blocks[sorted[at]].at[sides[0]] - blocks[sorted[at - 1]].at[sides[0]];
  let best = middle;
  for (let step = 1; step <= reach; step++) {
    for (const at of [middle - step, middle + step]) if (at > 0 && at < sorted.length && gap(at) > gap(best) * 1.001 + 1e-9) best = at;
  }
  return [sorted.slice(0, best), sorted.slice(best)];
}

/// The matrix while it is put together, and its factor afterwards: for each front its rows times its own columns.
export type Panels = Float64Array[];

export const emptyPanels = ({ fronts }: Plan): Panels => fronts.map(({ own, rows }) => new Float64Array(own * rows.length));

/// Where an entry of the lower half stands: the front and the place in its panel.
function placeIn({ fronts, frontOf }: Plan, p: number, q: number): [number, number] {
  const [early, late] = p < q ? [p, q] : [q, p];
  const front = frontOf[early];
  const { rows, own } = fronts[front];
  const column = early - rows[0];
  if (late - rows[0] < own) return [front, (late - rows[0]) * own + column];
  let [low, high] = [own, rows.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (rows[middle] < late) low = middle + 1;
    else high = middle;
  }
  return [front, low * own + column];
}

/// Adds to one entry of the matrix, whose other half is the same. Call it once for a pair of equations.
export function addEntry(order: Plan, panels: Panels, p: number, q: number, value: number): void {
  const [front, at] = placeIn(order, p, q);
  panels[front][at] += value;
}

export const entry = (order: Plan, panels: Panels, p: number, q: number): number => {
  const [front, at] = placeIn(order, p, q);
  return panels[front][at];
};

/// How much smaller than its diagonal entry a pivot may become before it counts as nothing.
const NOTHING = 1e-13;

/// Factors the panels in place, telling how far it is; gives the equation that nothing holds, or -1.
export function* factoring({ fronts, n }: Plan, panels: Panels): Generator<number, number> {
  const rests: (Float64Array | null)[] = fronts.map(() => null);
  const local = new Int32Array(n);
  const work = fronts.map(({ own, rows }) => own * rows.length * rows.length + 1);
  const all = work.reduce((sum, each) => sum + each, 0);
  let done = 0;
  for (let index = 0; index < fronts.length; index++) {
    const { own, rows, children } = fronts[index];
    const panel = panels[index];
    const rest = rows.length - own;
    const left = new Float64Array(rest * rest);
    const diagonal = Float64Array.from({ length: own }, (_, k) => panel[k * own + k]);
    for (let k = 0; k < rows.length; k++) local[rows[k]] = k;
    for (const child of children) {
      takeRest(panel, left, own, rest, fronts[child], rests[child]!, local);
      rests[child] = null;
    }
    const bad = dense(panel, own, rows.length, diagonal);
    if (bad >= 0) return rows[bad];
    if (rest) {
      subtractSquare(left, panel, own, rest);
      rests[index] = left;
    }
    done += work[index];
    yield done / all;
  }
  return -1;
}

function takeRest(panel: Float64Array, left: Float64Array, own: number, rest: number, { own: skip, rows }: Front, from: Float64Array, local: Int32Array): void {
  const size = rows.length - skip;
  for (let r = 0; r < size; r++) {
    const row = local[rows[skip + r]];
    const base = r * size;
    if (row < own) {
      for (let c = 0; c <= r; c++) panel[row * own + local[rows[skip + c]]] += from[base + c];
      continue;
    }
    for (let c = 0; c <= r; c++) {
      const column = local[rows[skip + c]];
      if (column < own) panel[row * own + column] += from[base + c];
      else left[(row - own) * rest + column - own] += from[base + c];
    }
  }
}

/// Cholesky of the first `p` rows, and the rows below solved against them. Gives the row whose pivot vanishes, or -1.
function dense(a: Float64Array, p: number, m: number, diagonal: Float64Array): number {
  for (let r = 0; r < p; r++) {
    const row = r * p;
    for (let c = 0; c < r; c++) {
      const other = c * p;
      let sum = a[row + c];
      for (let k = 0; k < c; k++) sum -= a[row + k] * a[other + k];
      a[row + c] = sum / a[other + c];
    }
    let pivot = a[row + r];
    for (let k = 0; k < r; k++) pivot -= a[row + k] * a[row + k];
    if (!(pivot > NOTHING * Math.abs(diagonal[r])) || pivot === Infinity) return r;
    a[row + r] = Math.sqrt(pivot);
  }
  let r = p;
  for (; r + 3 < m; r += 4) {
    const [r0, r1, r2, r3] = [r * p, (r + 1) * p, (r + 2) * p, (r + 3) * p];
    for (let c = 0; c < p; c++) {
      const other = c * p;
      let [s0, s1, s2, s3] = [a[r0 + c], a[r1 + c], a[r2 + c], a[r3 + c]];
      for (let k = 0; k < c; k++) {
        const l = a[other + k];
        s0 -= a[r0 + k] * l;
        s1 -= a[r1 + k] * l;
        s2 -= a[r2 + k] * l;
        s3 -= a[r3 + k] * l;
      }
      const by = 1 / a[other + c];
      a[r0 + c] = s0 * by;
      a[r1 + c] = s1 * by;
      a[r2 + c] = s2 * by;
      a[r3 + c] = s3 * by;
    }
  }
  for (; r < m; r++) {
    const row = r * p;
    for (let c = 0; c < p; c++) {
      const other = c * p;
      let sum = a[row + c];
      for (let k = 0; k < c; k++) sum -= a[row + k] * a[other + k];
      a[row + c] = sum / a[other + c];
    }
  }
  return -1;
}

/// Takes L·Lᵀ of the panel's lower rows from the rest: the bulk of the work, in tiles of four by four.
function subtractSquare(left: Float64Array, a: Float64Array, p: number, m: number): void {
  const from = p * p;
  for (let r = 0; r < m; r += 4) {
    const rows = Math.min(4, m - r);
    for (let c = 0; c <= r; c += 4) {
      if (rows < 4) {
        for (let i = r; i < m; i++) {
          for (let j = c; j < Math.min(c + 4, i + 1); j++) {
            let sum = 0;
            for (let k = 0; k < p; k++) sum += a[from + i * p + k] * a[from + j * p + k];
            left[i * m + j] -= sum;
          }
        }
        continue;
      }
      let [i0, j0] = [from + r * p, from + c * p];
      let [i1, i2, i3, j1, j2, j3] = [i0 + p, i0 + 2 * p, i0 + 3 * p, j0 + p, j0 + 2 * p, j0 + 3 * p];
      let s00 = 0, s01 = 0, s02 = 0, s03 = 0, s10 = 0, s11 = 0, s12 = 0, s13 = 0;
      let s20 = 0, s21 = 0, s22 = 0, s23 = 0, s30 = 0, s31 = 0, s32 = 0, s33 = 0;
      for (let k = 0; k < p; k++) {
        const b0 = a[j0++], b1 = a[j1++], b2 = a[j2++], b3 = a[j3++];
        const a0 = a[i0++], a1 = a[i1++], a2 = a[i2++], a3 = a[i3++];
        s00 += a0 * b0; s01 += a0 * b1; s02 += a0 * b2; s03 += a0 * b3;
        s10 += a1 * b0; s11 += a1 * b1; s12 += a1 * b2; s13 += a1 * b3;
        s20 += a2 * b0; s21 += a2 * b1; s22 += a2 * b2; s23 += a2 * b3;
        s30 += a3 * b0; s31 += a3 * b1; s32 += a3 * b2; s33 += a3 * b3;
      }
      // what lands above the diagonal is never read
      let at = r * m + c;
      left[at] -= s00; left[at + 1] -= s01; left[at + 2] -= s02; left[at + 3] -= s03;
      at += m;
      left[at] -= s10; left[at + 1] -= s11; left[at + 2] -= s12; left[at + 3] -= s13;
      at += m;
      left[at] -= s20; left[at + 1] -= s21; left[at + 2] -= s22; left[at + 3] -= s23;
      at += m;
      left[at] -= s30; left[at + 1] -= s31; left[at + 2] -= s32; left[at + 3] -= s33;
    }
  }
}

/// Solves for one right-hand side, in place.
export function backSolve({ fronts }: Plan, panels: Panels, x: Float64Array): Float64Array {
  fronts.forEach(({ own, rows }, index) => {
    const a = panels[index];
    const first = rows[0];
    for (let r = 0; r < own; r++) {
      let sum = x[first + r];
      for (let k = 0; k < r; k++) sum -= a[r * own + k] * x[first + k];
      x[first + r] = sum / a[r * own + r];
    }
    for (let r = own; r < rows.length; r++) {
      let sum = 0;
      for (let k = 0; k < own; k++) sum += a[r * own + k] * x[first + k];
      x[rows[r]] -= sum;
    }
  });
  for (let index = fronts.length - 1; index >= 0; index--) {
    const { own, rows } = fronts[index];
    const a = panels[index];
    const first = rows[0];
    for (let r = rows.length - 1; r >= own; r--) {
      const value = x[rows[r]];
      if (value) for (let k = 0; k < own; k++) x[first + k] -= a[r * own + k] * value;
    }
    for (let r = own - 1; r >= 0; r--) {
      const value = (x[first + r] /= a[r * own + r]);
      for (let k = 0; k < r; k++) x[first + k] -= a[r * own + k] * value;
    }
  }
  return x;
}
