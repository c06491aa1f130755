/// What lies highest at each place of a plan, in small cells: the reason why one thing hides another. Cells
/// come in tiles that exist only where something lies, so that a change renews only the tiles it touches.

import type { Box } from '../../../base/plane';
import { EDGE } from './top-edges';

const SIDE = 64; // cells of a tile's side
const EMPTY = -32768; // heights are whole millimetres from -32767 to 32767
const SLACK = 4; // mm by which what hides must stand higher

type Tile = Int16Array;

export class DepthMap {
  private readonly tiles = new Map<number, Tile>();

  /// `cell` is the width of a cell in millimetres.
  constructor(readonly cell: number) {}

  /// Empties the tiles that a box touches and gives the box round them.
  clear({ x0, y0, x1, y1 }: Box): Box {
    const width = this.cell * SIDE;
    const [i0, j0, i1, j1] = [x0, y0, x1, y1].map((value) => Math.floor(value / width));
    for (let i = i0; i <= i1; i++) for (let j = j0; j <= j1; j++) this.tiles.delete(tileKey(i, j));
    return { x0: i0 * width, y0: j0 * width, x1: (i1 + 1) * width, y1: (j1 + 1) * width };
  }

  /// Lays triangles in: cells inside `within` take what is higher, up to `most`. What lies above that is cut off.
  cover(X: ArrayLike<number>, Y: ArrayLike<number>, Z: ArrayLike<number>, triangles: ArrayLike<number>, most: number, within: Box): void {
    const { cell } = this;
    for (let at = 0; at < triangles.length; at += 3) {
      const [a, b, c] = [triangles[at], triangles[at + 1], triangles[at + 2]];
      const [ax, ay, az] = [X[a] / cell, Y[a] / cell, Z[a]];
      const [bx, by, cx, cy] = [X[b] / cell, Y[b] / cell, X[c] / cell, Y[c] / cell];
      const twice = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
      if (Math.abs(twice) < 1e-3 || Math.min(az, Z[b], Z[c]) > most) continue;
      const dzdx = ((Z[b] - az) * (cy - ay) - (Z[c] - az) * (by - ay)) / twice;
      const dzdy = ((Z[c] - az) * (bx - ax) - (Z[b] - az) * (cx - ax)) / twice;
      const first = Math.max(Math.ceil(Math.min(ay, by, cy) - 0.5), Math.floor(within.y0 / cell));
      const last = Math.min(Math.floor(Math.max(ay, by, cy) - 0.5), Math.ceil(within.y1 / cell) - 1);
      for (let j = first; j <= last; j++) {
        const y = j + 0.5;
        let [from, to] = [Infinity, -Infinity];
        const cross = (px: number, py: number, qx: number, qy: number) => {
          if (py > y === qy > y) return;
          const x = px + ((qx - px) * (y - py)) / (qy - py);
          if (x < from) from = x;
          if (x > to) to = x;
        };
        cross(ax, ay, bx, by);
        cross(bx, by, cx, cy);
        cross(cx, cy, ax, ay);
        const start = Math.max(Math.ceil(from - 0.5), Math.floor(within.x0 / cell));
        const end = Math.min(Math.floor(to - 0.5), Math.ceil(within.x1 / cell) - 1);
        if (start <= end) this.row(j, start, end, az + dzdx * (start + 0.5 - ax) + dzdy * (y - ay), dzdx, most);
      }
    }
  }

  /// Lays the inside of closed loops in as one level face.
  coverLoops(loops: readonly ArrayLike<number>[], height: number, within: Box): void {
    const { cell } = this;
    let [low, high] = [Infinity, -Infinity];
    for (const loop of loops) {
      for (let i = 1; i < loop.length; i += 2) {
        low = Math.min(low, loop[i]);
        high = Math.max(high, loop[i]);
      }
    }
    const first = Math.max(Math.ceil(low / cell - 0.5), Math.floor(within.y0 / cell));
    const last = Math.min(Math.floor(high / cell - 0.5), Math.ceil(within.y1 / cell) - 1);
    for (let j = first; j <= last; j++) {
      const y = (j + 0.5) * cell;
      const crossings: number[] = [];
      for (const loop of loops) {
        for (let i = 0; i + 3 < loop.length; i += 2) {
          const [x0, y0, x1, y1] = [loop[i], loop[i + 1], loop[i + 2], loop[i + 3]];
          if (y0 > y !== y1 > y) crossings.push(x0 + ((x1 - x0) * (y - y0)) / (y1 - y0));
        }
      }
      crossings.sort((p, q) => p - q);
      for (let i = 0; i + 1 < crossings.length; i += 2) {
        const start = Math.max(Math.ceil(crossings[i] / cell - 0.5), Math.floor(within.x0 / cell));
        const end = Math.min(Math.floor(crossings[i + 1] / cell - 0.5), Math.ceil(within.x1 / cell) - 1);
        if (start <= end) this.row(j, start, end, height, 0, height);
      }
    }
  }

  private row(j: number, start: number, end: number, height: number, step: number, most: number): void {
    const [tileRow, inRow] = [Math.floor(j / SIDE), ((j % SIDE) + SIDE) % SIDE];
    let z = height;
    for (let i = start; i <= end; ) {
      const column = Math.floor(i / SIDE);
      const key = tileKey(column, tileRow);
      let tile = this.tiles.get(key);
      if (!tile) this.tiles.set(key, (tile = new Int16Array(SIDE * SIDE).fill(EMPTY)));
      const stop = Math.min(end, column * SIDE + SIDE - 1);
      const base = inRow * SIDE - column * SIDE;
      for (; i <= stop; i++, z += step) {
        if (z > most + 0.5) continue;
        const value = z < -32767 ? -32767 : z > 32767 ? 32767 : Math.round(z);
        if (value > tile[base + i]) tile[base + i] = value;
      }
    }
  }

  private height(x: number, y: number): number {
    const [i, j] = [Math.floor(x / this.cell), Math.floor(y / this.cell)];
    const [column, row] = [Math.floor(i / SIDE), Math.floor(j / SIDE)];
    const tile = this.tiles.get(tileKey(column, row));
    return tile ? tile[(j - row * SIDE) * SIDE + i - column * SIDE] : EMPTY;
  }

  /// The parts of edges (see `top-edges.ts`) that nothing hides, as a segment list.
  seen(edges: ArrayLike<number>): number[] {
    const { cell } = this;
    const out: number[] = [];
    for (let at = 0; at < edges.length; at += EDGE) {
      const [x0, y0, z0] = [edges[at], edges[at + 1], edges[at + 2]];
      const [dx, dy, dz] = [edges[at + 3] - x0, edges[at + 4] - y0, edges[at + 5] - z0];
      const length = Math.sqrt(dx * dx + dy * dy);
      const steps = Math.min(4096, Math.max(1, Math.ceil(length / cell)));
      // both cells beside the edge are asked, since its own is partly covered by either side
      const [sx, sy] = [(-dy / length) * cell * 0.75, (dx / length) * cell * 0.75];
      const slack = SLACK + 1.5 * cell * Math.min(edges[at + 6], 4);
      let open = -1;
      for (let step = 0; step <= steps; step++) {
        let shown = false;
        if (step < steps) {
          const t = (step + 0.5) / steps;
          const [x, y, z] = [x0 + dx * t, y0 + dy * t, z0 + dz * t + slack];
          shown = this.height(x + sx, y + sy) <= z || this.height(x - sx, y - sy) <= z;
        }
        if (shown && open < 0) open = step;
        else if (!shown && open >= 0) {
          const [from, to] = [open / steps, step / steps];
          out.push(x0 + dx * from, y0 + dy * from, x0 + dx * to, y0 + dy * to);
          open = -1;
        }
      }
    }
    return out;
  }
}

const tileKey = (i: number, j: number) => (i + 2 ** 25) * 2 ** 26 + j + 2 ** 25;
