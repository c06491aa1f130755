/// Points in cubic cells, for the nearest ones of a place. Cells are found by a hash, so a cloud may reach as far
/// as it likes; cells that share a hash only cost a few comparisons. Nothing is allocated while searching.

export class PointGrid {
  /// Sorted by cell; `points` itself is left as it is.
  private readonly order: Uint32Array;
  private readonly starts: Uint32Array;
  private readonly mask: number;

  /// `cell` is the edge of a cell. Searches reach a few cells far.
  constructor(
    readonly points: Float64Array,
    readonly cell: number,
  ) {
    const count = points.length / 3;
    const size = 2 ** Math.max(8, Math.ceil(Math.log2(count + 1)));
    this.mask = size - 1;
    this.starts = new Uint32Array(size + 1);
    this.order = new Uint32Array(count);
    const hashes = new Uint32Array(count);
    for (let n = 0; n < count; n++) {
      const at = n * 3;
      hashes[n] = this.hash(Math.floor(points[at] / cell), Math.floor(points[at + 1] / cell), Math.floor(points[at + 2] / cell));
      this.starts[hashes[n] + 1]++;
    }
    for (let k = 0; k < size; k++) this.starts[k + 1] += this.starts[k];
    const next = this.starts.slice();
    for (let n = 0; n < count; n++) this.order[next[hashes[n]]++] = n;
  }

  get size(): number {
    return this.order.length;
  }

  /// Index of the nearest point within `reach`, or −1.
  nearest(x: number, y: number, z: number, reach: number): number {
    let best = -1;
    let least = reach * reach;
    const most = Math.ceil(reach / this.cell);
    // mostly there is one next to the place
    for (let cells = 1; cells <= most; cells = cells < most ? Math.min(most, cells * 2) : cells + 1) {
      this.around(x, y, z, cells, (n, squared) => {
        if (squared > least) return;
        least = squared;
        best = n;
      });
      if (best >= 0 && least <= (cells * this.cell) ** 2) break;
    }
    return best;
  }

  /// Indices of up to `k` nearest points, the nearest first, out of the cells up to three away.
  nearestOf(x: number, y: number, z: number, k: number, into: number[] = []): number[] {
    const squares: number[] = [];
    for (let reach = 1; reach <= 3; reach++) {
      into.length = squares.length = 0;
      this.around(x, y, z, reach, (n, squared) => {
        let at = into.length;
        if (at === k) {
          if (squared >= squares[k - 1]) return;
          at--;
        }
        for (; at > 0 && squares[at - 1] > squared; at--) {
          squares[at] = squares[at - 1];
          into[at] = into[at - 1];
        }
        squares[at] = squared;
        into[at] = n;
      });
      if (into.length === k && squares[k - 1] <= (reach * this.cell) ** 2) break;
    }
    return into;
  }

  private around(x: number, y: number, z: number, reach: number, visit: (n: number, squared: number) => void): void {
    const { cell, points, order, starts } = this;
    const cx = Math.floor(x / cell);
    const cy = Math.floor(y / cell);
    const cz = Math.floor(z / cell);
    for (let i = cx - reach; i <= cx + reach; i++) {
      for (let j = cy - reach; j <= cy + reach; j++) {
        for (let k = cz - reach; k <= cz + reach; k++) {
          const hash = this.hash(i, j, k);
          for (let at = starts[hash]; at < starts[hash + 1]; at++) {
            const n = order[at];
            const px = points[n * 3];
            const py = points[n * 3 + 1];
            const pz = points[n * 3 + 2];
            // a point of another cell with the same hash would else come more than once
            if (Math.floor(px / cell) !== i || Math.floor(py / cell) !== j || Math.floor(pz / cell) !== k) continue;
            visit(n, (px - x) ** 2 + (py - y) ** 2 + (pz - z) ** 2);
          }
        }
      }
    }
  }

  private hash(i: number, j: number, k: number): number {
    return (Math.imul(i, 73856093) ^ Math.imul(j, 19349663) ^ Math.imul(k, 83492791)) & this.mask;
  }
}
