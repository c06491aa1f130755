/// A finished surface: vertices with heights and the triangles between them. It is never changed; another ground is
/// another surface, which may share what stayed the same. Callers see project coordinates, the vertices lie relative
/// to an origin near them, so that they keep their digits.

import { clipZ, type Corner, type Point } from './plan';

export interface Stats {
  points: number;
  triangles: number;
  minZ: number;
  maxZ: number;
  meanZ: number;
  area2d: number;
  area3d: number;
  bounds: { minX: number; minY: number; maxX: number; maxY: number };
}

export interface Slope {
  slope: number; // rise over run
  dir: number; // downhill, radians from the x axis
  gx: number;
  gy: number;
}

/// Triangles by the cells of a grid that their boxes touch.
interface Cells {
  x: number;
  y: number;
  size: number;
  wide: number;
  high: number;
  start: Uint32Array;
  list: Uint32Array;
}

/// How a surface came from another one: the triangles, by number, that are others than before. Steps hold no surface, so
/// that old ones can go.
interface Step {
  before: Step | null;
  depth: number;
  changed: readonly number[];
}

const MOST_VERTICES = 2 ** 26;
const ON = 1e-9; // share of a triangle by which a point may lie outside

export class Surface {
  readonly nT: number;
  private known: Stats | null = null;
  private low: number | null = null;
  private cells: Cells | null = null;
  /// Triangles that came to cells after these were made.
  private later: ReadonlyMap<number, readonly number[]> = new Map();
  private step: Step = { before: null, depth: 0, changed: [] };

  constructor(
    readonly X: Float64Array,
    readonly Y: Float64Array,
    readonly Z: Float64Array,
    readonly tris: Uint32Array,
    readonly ox = 0,
    readonly oy = 0,
  ) {
    this.nT = tris.length / 3;
  }

  /// The same triangles with other heights.
  raised(Z: Float64Array): Surface {
    const moved: number[] = [];
    for (let v = 0; v < Z.length; v++) if (Z[v] !== this.Z[v]) moved.push(v);
    return this.followed(new Surface(this.X, this.Y, Z, this.tris, this.ox, this.oy), this.touching(moved));
  }

  /// The triangles that have one of some vertices.
  touching(vertices: readonly number[]): number[] {
    const { X, Y, ox, oy, tris } = this;
    const found = new Set<number>();
    if (vertices.length > X.length / 20) {
      const wanted = new Uint8Array(X.length);
      for (const v of vertices) wanted[v] = 1;
      for (let i = 0; i < tris.length; i++) if (wanted[tris[i]]) found.add(Math.floor(i / 3));
      return [...found];
    }
    for (const v of vertices) {
      const [x, y] = [X[v] + ox, Y[v] + oy];
      for (const t of this.trianglesIn(x, y, x, y)) if (tris[3 * t] === v || tris[3 * t + 1] === v || tris[3 * t + 2] === v) found.add(t);
    }
    return [...found];
  }

  /// The surface with further vertices, and with some of its triangles laid otherwise: four numbers each, that of the
  /// triangle and its corners. `count` is how many there are in the end; those beyond are gone.
  patched(added: ArrayLike<number>, count: number, laid: ArrayLike<number>): Surface {
    const { ox, oy } = this;
    const before = this.X.length;
    const grown = (list: Float64Array, axis: number, off: number) => {
      if (!added.length) return list;
      const out = new Float64Array(before + added.length / 3);
      out.set(list);
      for (let i = axis, at = before; i < added.length; i += 3) out[at++] = added[i] - off;
      return out;
    };
    const tris = new Uint32Array(count * 3);
    tris.set(count < this.nT ? this.tris.subarray(0, count * 3) : this.tris);
    const changed: number[] = [];
    for (let i = 0; i + 3 < laid.length; i += 4) {
      changed.push(laid[i]);
      tris.set([laid[i + 1], laid[i + 2], laid[i + 3]], laid[i] * 3);
    }
    for (let t = count; t < this.nT; t++) changed.push(t);
    return this.followed(new Surface(grown(this.X, 0, ox), grown(this.Y, 1, oy), grown(this.Z, 2, 0), tris, ox, oy), changed);
  }

  /// Lets a surface made of this one know what it shares with it.
  private followed(other: Surface, changed: readonly number[]): Surface {
    other.step = { before: this.step, depth: this.step.depth + 1, changed };
    if (this.low !== null) {
      const now = other.lowestOf(changed);
      if (now <= this.low) other.low = now;
      else if (this.lowestOf(changed) > this.low) other.low = this.low;
    }
    if (!this.cells || changed.length > other.nT / 4) return other;
    other.cells = this.cells;
    other.later = this.later;
    if (other.tris === this.tris) return other;
    const later = new Map(this.later);
    const fresh = new Map<number, number[]>();
    for (const t of changed) {
      if (t >= other.nT) continue;
      eachCell(this.cells, other, t, (cell) => {
        const own = fresh.get(cell);
        if (own) own.push(t);
        else fresh.set(cell, [t]);
      });
    }
    const again = new Set(changed);
    for (const [cell, own] of fresh) later.set(cell, [...(later.get(cell) ?? []).filter((t) => !again.has(t)), ...own]);
    other.later = later;
    return other;
  }

  /// The numbers of the triangles that are not the same here and in another surface; null when neither was made of what
  /// the other one was made of.
  unlike(other: Surface): Set<number> | null {
    const found = new Set<number>();
    let [own, its]: (Step | null)[] = [this.step, other.step];
    while (own !== its) {
      if (!own || !its) return null;
      const later: Step = own.depth >= its.depth ? own : its;
      for (const t of later.changed) found.add(t);
      if (later === own) own = later.before;
      else its = later.before;
    }
    return found;
  }

  usedVertices(): Uint8Array {
    const used = new Uint8Array(this.X.length);
    for (const v of this.tris) used[v] = 1;
    return used;
  }

  /// The least height of its triangles.
  lowest(): number {
    if (this.low !== null) return this.low;
    const { Z, tris } = this;
    let low = Infinity;
    for (let i = 0; i < tris.length; i++) if (Z[tris[i]] < low) low = Z[tris[i]];
    return (this.low = low);
  }

  private lowestOf(triangles: readonly number[]): number {
    const { Z, tris, nT } = this;
    let low = Infinity;
    for (const t of triangles) if (t < nT) low = Math.min(low, Z[tris[3 * t]], Z[tris[3 * t + 1]], Z[tris[3 * t + 2]]);
    return low;
  }

  stats(): Stats {
    if (this.known) return this.known;
    const { X, Y, Z, ox, oy, tris } = this;
    const used = this.usedVertices();
    let [points, sum, minZ, maxZ, minX, minY, maxX, maxY] = [0, 0, Infinity, -Infinity, Infinity, Infinity, -Infinity, -Infinity];
    for (let v = 0; v < X.length; v++) {
      if (!used[v]) continue;
      points++;
      sum += Z[v];
      minZ = Math.min(minZ, Z[v]);
      maxZ = Math.max(maxZ, Z[v]);
      minX = Math.min(minX, X[v]);
      maxX = Math.max(maxX, X[v]);
      minY = Math.min(minY, Y[v]);
      maxY = Math.max(maxY, Y[v]);
    }
    let [area2d, area3d] = [0, 0];
    for (let t = 0; t < tris.length; t += 3) {
      const [nx, ny, nz] = this.normal(t);
      area2d += Math.abs(nz) / 2;
      area3d += Math.sqrt(nx * nx + ny * ny + nz * nz) / 2;
    }
    const bounds = { minX: minX + ox, minY: minY + oy, maxX: maxX + ox, maxY: maxY + oy };
    return (this.known = { points, triangles: this.nT, minZ, maxZ, meanZ: sum / points, area2d, area3d, bounds });
  }

  private normal(at: number): Corner {
    const { X, Y, Z, tris } = this;
    const [a, b, c] = [tris[at], tris[at + 1], tris[at + 2]];
    const [ux, uy, uz] = [X[b] - X[a], Y[b] - Y[a], Z[b] - Z[a]];
    const [vx, vy, vz] = [X[c] - X[a], Y[c] - Y[a], Z[c] - Z[a]];
    return [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
  }

  slopeOf(t: number): Slope {
    const [nx, ny, nz] = this.normal(3 * t);
    const [gx, gy] = [-nx / nz, -ny / nz];
    return { slope: Math.sqrt(gx * gx + gy * gy), dir: Math.atan2(-gy, -gx), gx, gy };
  }

  /// An arrow for each triangle.
  slopes(): { x: number; y: number; slope: number; dir: number; size: number }[] {
    const { X, Y, ox, oy, tris } = this;
    return Array.from({ length: this.nT }, (_, t) => {
      const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
      const { slope, dir } = this.slopeOf(t);
      const size = Math.sqrt(Math.abs(this.normal(3 * t)[2]) / 2);
      return { x: (X[a] + X[b] + X[c]) / 3 + ox, y: (Y[a] + Y[b] + Y[c]) / 3 + oy, slope, dir, size };
    });
  }

  corner(v: number): Corner {
    return [this.X[v] + this.ox, this.Y[v] + this.oy, this.Z[v]];
  }

  /// The surface cut into bands of height, each from its level up to the next; what lies below the first is band -1.
  bands(levels: readonly number[]): { band: number; loop: number[] }[] {
    const pieces: { band: number; loop: number[] }[] = [];
    for (let t = 0; t < this.tris.length; t += 3) {
      const corners = [0, 1, 2].map((i) => this.corner(this.tris[t + i]));
      const heights = corners.map(([, , z]) => z);
      const [low, high] = [bandIndex(levels, Math.min(...heights)), bandIndex(levels, Math.max(...heights))];
      for (let band = low; band <= high; band++) {
        let part = corners;
        if (low !== high && band >= 0) part = clipZ(part, levels[band], 1);
        if (low !== high && band + 1 < levels.length) part = clipZ(part, levels[band + 1], -1);
        if (part.length > 2) pieces.push({ band, loop: part.flatMap(([x, y]) => [x, y]) });
      }
    }
    return pieces;
  }

  /// Every edge once, two vertex numbers each.
  edges(): number[] {
    const seen = new Set<number>();
    const found: number[] = [];
    this.eachEdge((a, b) => {
      const key = this.edgeKey(a, b);
      if (seen.has(key)) return;
      seen.add(key);
      found.push(a, b);
    });
    return found;
  }

  /// Exact for any surface that fits into memory, and the same in all that are made of this one.
  edgeKey(a: number, b: number): number {
    return a < b ? a * MOST_VERTICES + b : b * MOST_VERTICES + a;
  }

  eachEdge(use: (a: number, b: number, t: number) => void): void {
    const { tris } = this;
    for (let t = 0; t < tris.length; t += 3) {
      use(tris[t], tris[t + 1], t / 3);
      use(tris[t + 1], tris[t + 2], t / 3);
      use(tris[t + 2], tris[t], t / 3);
    }
  }

  /// The used vertices and the triangles between them, as flat arrays.
  toMesh(): { pos: Float64Array; idx: Uint32Array } {
    const { X, Y, Z, ox, oy, tris } = this;
    const number = new Uint32Array(X.length);
    const used = this.usedVertices();
    let count = 0;
    for (let v = 0; v < used.length; v++) if (used[v]) number[v] = count++;
    const pos = new Float64Array(3 * count);
    for (let v = 0, at = 0; v < used.length; v++) {
      if (!used[v]) continue;
      pos[at++] = X[v] + ox;
      pos[at++] = Y[v] + oy;
      pos[at++] = Z[v];
    }
    return { pos, idx: tris.map((v) => number[v]) };
  }

  toFaces(): { pts: { x: number; y: number; z: number }[]; faces: [number, number, number][] } {
    const { pos, idx } = this.toMesh();
    return {
      pts: Array.from({ length: pos.length / 3 }, (_, i) => ({ x: pos[3 * i], y: pos[3 * i + 1], z: pos[3 * i + 2] })),
      faces: Array.from({ length: idx.length / 3 }, (_, i) => [idx[3 * i], idx[3 * i + 1], idx[3 * i + 2]]),
    };
  }

  /// The triangle under a plan point, or -1.
  triangleAt(px: number, py: number): number {
    const { x, y, size, wide, high, start, list } = this.index();
    const [i, j] = [Math.floor((px - this.ox - x) / size), Math.floor((py - this.oy - y) / size)];
    if (!(i >= 0 && j >= 0 && i < wide && j < high)) return -1;
    const cell = j * wide + i;
    for (let at = start[cell]; at < start[cell + 1]; at++) if (this.shares(list[at], px, py)) return list[at];
    return this.later.get(cell)?.find((t) => this.shares(t, px, py)) ?? -1;
  }

  elevationAt(px: number, py: number): number | null {
    const t = this.triangleAt(px, py);
    return t < 0 ? null : this.heightIn(t, px, py);
  }

  /// The height of a triangle's plane at a plan point.
  heightIn(t: number, px: number, py: number): number {
    const { Z, tris } = this;
    const [u, v, w] = this.weights(t, px, py);
    return u * Z[tris[3 * t]] + v * Z[tris[3 * t + 1]] + w * Z[tris[3 * t + 2]];
  }

  private weights(t: number, px: number, py: number): Corner {
    const { X, Y, tris } = this;
    const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
    const [x, y] = [px - this.ox - X[a], py - this.oy - Y[a]];
    const [ux, uy, vx, vy] = [X[b] - X[a], Y[b] - Y[a], X[c] - X[a], Y[c] - Y[a]];
    const area = ux * vy - uy * vx;
    const [v, w] = [(x * vy - y * vx) / area, (ux * y - uy * x) / area];
    return [1 - v - w, v, w];
  }

  private shares(t: number, px: number, py: number): boolean {
    if (t >= this.nT) return false; // a cell may still name one that is gone
    const [u, v, w] = this.weights(t, px, py);
    return u >= -ON && v >= -ON && w >= -ON;
  }

  /// The triangles whose boxes touch a box.
  trianglesIn(x0: number, y0: number, x1: number, y1: number): number[] {
    const { X, Y, ox, oy, tris, nT, later } = this;
    const { x, y, size, wide, high, start, list } = this.index();
    const found = new Set<number>();
    const from = (value: number, most: number) => Math.min(most - 1, Math.max(0, Math.floor(value / size)));
    const add = (t: number) => {
      if (t >= nT) return;
      const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
      if (Math.max(X[a], X[b], X[c]) + ox >= x0 && Math.min(X[a], X[b], X[c]) + ox <= x1 && Math.max(Y[a], Y[b], Y[c]) + oy >= y0 && Math.min(Y[a], Y[b], Y[c]) + oy <= y1) found.add(t);
    };
    for (let j = from(y0 - oy - y, high); j <= from(y1 - oy - y, high); j++) {
      for (let i = from(x0 - ox - x, wide); i <= from(x1 - ox - x, wide); i++) {
        const cell = j * wide + i;
        for (let at = start[cell]; at < start[cell + 1]; at++) add(list[at]);
        later.get(cell)?.forEach(add);
      }
    }
    return [...found];
  }

  private index(): Cells {
    if (this.cells) return this.cells;
    const { X, Y, tris, nT } = this;
    let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
    for (const v of tris) {
      x0 = Math.min(x0, X[v]);
      x1 = Math.max(x1, X[v]);
      y0 = Math.min(y0, Y[v]);
      y1 = Math.max(y1, Y[v]);
    }
    if (!nT) [x0, y0, x1, y1] = [0, 0, 1, 1];
    const size = Math.max(Math.sqrt(((x1 - x0) * (y1 - y0)) / Math.max(1, nT / 2)), Math.max(x1 - x0, y1 - y0) / 4000, 1e-6);
    const [wide, high] = [Math.floor((x1 - x0) / size) + 1, Math.floor((y1 - y0) / size) + 1];
    const start = new Uint32Array(wide * high + 1);
    const grid = { x: x0, y: y0, size, wide, high };
    const each = (use: (cell: number, t: number) => void) => {
      for (let t = 0; t < nT; t++) eachCell(grid, this, t, (cell) => use(cell, t));
    };
    each((cell) => void start[cell + 1]++);
    for (let cell = 0; cell < wide * high; cell++) start[cell + 1] += start[cell];
    const list = new Uint32Array(start[wide * high]);
    const filled = start.slice();
    each((cell, t) => void (list[filled[cell]++] = t));
    return (this.cells = { ...grid, start, list });
  }
}

/// The cells that a triangle's box touches.
function eachCell({ x, y, size, wide, high }: Omit<Cells, 'start' | 'list'>, { X, Y, tris }: Surface, t: number, use: (cell: number) => void): void {
  const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
  const [i0, j0] = [Math.max(0, Math.floor((Math.min(X[a], X[b], X[c]) - x) / size)), Math.max(0, Math.floor((Math.min(Y[a], Y[b], Y[c]) - y) / size))];
  const i1 = Math.min(wide - 1, Math.floor((Math.max(X[a], X[b], X[c]) - x) / size));
  const j1 = Math.min(high - 1, Math.floor((Math.max(Y[a], Y[b], Y[c]) - y) / size));
  for (let j = j0; j <= j1; j++) for (let i = i0; i <= i1; i++) use(j * wide + i);
}

function bandIndex(levels: readonly number[], z: number): number {
  let band = -1;
  while (band + 1 < levels.length && z >= levels[band + 1]) band++;
  return band;
}

export type { Corner, Point };
