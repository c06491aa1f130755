/// Finds the cheapest way for a track from some cells to others. A node is a cell on a copper layer. Beside what the
/// raster's maps close, the copper of nets that were routed before counts: it may be crossed for a price while the
/// router still negotiates, or not at all.

import { Heap } from './heap';
import { FREE, type Raster } from './raster';

const HW = Number(process.env.HW ?? 1);
const STRAIGHT = 10;
const DIAGONAL = 14;
const ACROSS = Number(process.env.ACROSS ?? 3); // more, for a straight step across the layer's direction
const BEND = Number(process.env.BEND ?? 5);
const VIA = Number(process.env.VIA ?? 120);

// the eight ways, counter-clockwise from x
const DX = [1, 1, 0, -1, -1, -1, 0, 1];
const DY = [0, 1, 1, 1, 0, -1, -1, -1];
const BY_VIA = 8;

export class Maze {
  readonly cells: number;
  readonly use: Uint16Array; // by node: the nets whose tracks are too near for another one
  readonly viaUse: Uint16Array; // by cell: the nets whose copper is too near for a via
  readonly memory: Float32Array; // by node: the price that past conflicts have left there
  private readonly cost: Float32Array;
  private readonly from: Int32Array;
  private readonly way: Uint8Array;
  private readonly seen: Uint32Array; // the search that reached a node: twice its number, one more when it is done with it
  private readonly goal: Uint32Array;
  private round = 0;
  pops = 0;
  private readonly open = new Heap();

  constructor(readonly raster: Raster) {
    this.cells = raster.Wc * raster.Hc;
    const nodes = this.cells * raster.track.length;
    this.use = new Uint16Array(nodes);
    this.viaUse = new Uint16Array(this.cells);
    this.memory = new Float32Array(nodes);
    this.cost = new Float32Array(nodes);
    this.from = new Int32Array(nodes);
    this.way = new Uint8Array(nodes);
    this.seen = new Uint32Array(nodes);
    this.goal = new Uint32Array(nodes);
  }

  /// The nodes of the way from a source to a target, or null. `price` is what a step near another net's copper
  /// costs; Infinity forbids it. `noVia` names cells without vias, as those too near the net's own.
  search(net: number, sources: Iterable<number>, targets: Iterable<number>, price: number, noVia: (cell: number) => boolean): number[] | null {
    const { cells, use, viaUse, memory, cost, from, way, seen, goal, open } = this;
    const { Wc, Hc, track, via } = this.raster;
    const layers = track.length;
    const [reached, done] = [2 * ++this.round, 2 * this.round + 1];
    let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
    for (const node of targets) {
      goal[node] = reached;
      const [x, y] = [node % cells % Wc, Math.floor((node % cells) / Wc)];
      [x0, y0, x1, y1] = [Math.min(x0, x), Math.min(y0, y), Math.max(x1, x), Math.max(y1, y)];
    }
    /// What the rest of the way costs at least.
    const rest = (x: number, y: number): number => {
      const dx = x < x0 ? x0 - x : x > x1 ? x - x1 : 0;
      const dy = y < y0 ? y0 - y : y > y1 ? y - y1 : 0;
      return HW * (dx > dy ? STRAIGHT * dx + (DIAGONAL - STRAIGHT) * dy : STRAIGHT * dy + (DIAGONAL - STRAIGHT) * dx);
    };
    /// What it costs to stand on a node.
    const toll = (node: number): number => memory[node] + (use[node] ? price * use[node] : 0);

    open.clear();
    for (const node of sources) {
      cost[node] = 0;
      from[node] = -1;
      way[node] = BY_VIA;
      seen[node] = reached;
      open.push(rest(node % cells % Wc, Math.floor((node % cells) / Wc)), node);
    }
    while (open.size) {
      const node = open.pop();
      this.pops++;
      if (seen[node] === done) continue;
      seen[node] = done;
      if (goal[node] === reached) return this.wayTo(node);
      const layer = Math.floor(node / cells);
      const cell = node - layer * cells;
      const x = cell % Wc;
      const y = (cell - x) / Wc;
      const map = track[layer];
      const so = cost[node];

      for (let d = 0; d < 8; d++) {
        const nx = x + DX[d];
        const ny = y + DY[d];
        if (nx < 0 || ny < 0 || nx >= Wc || ny >= Hc) continue;
        const next = node + DX[d] + DY[d] * Wc;
        if (seen[next] === done) continue;
        const owner = map[next - layer * cells];
        if (owner !== FREE && owner !== net) continue;
        let total = so + toll(next);
        if (d & 1) {
          // the cells on both sides must be open too, else the track would cut a corner
          const one = node + DX[d];
          const other = node + DY[d] * Wc;
          const a = map[one - layer * cells];
          const b = map[other - layer * cells];
          if ((a !== FREE && a !== net) || (b !== FREE && b !== net)) continue;
          total += DIAGONAL + (use[one] ? price : 0) + (use[other] ? price : 0);
        } else total += STRAIGHT + (layers > 1 && (d >> 1) % 2 !== layer % 2 ? ACROSS : 0);
        if (way[node] !== BY_VIA && way[node] !== d) total += BEND;
        if (total === Infinity || (seen[next] === reached && cost[next] <= total)) continue;
        cost[next] = total;
        from[next] = node;
        way[next] = d;
        seen[next] = reached;
        open.push(total + rest(nx, ny), next);
      }

      if (layers < 2 || (way[node] === BY_VIA && from[node] >= 0)) continue;
      if (via.some((each) => each[cell] !== FREE && each[cell] !== net) || noVia(cell)) continue;
      const change = so + VIA + (viaUse[cell] ? price * viaUse[cell] : 0);
      if (change === Infinity) continue;
      for (let other = 0; other < layers; other++) {
        const next = other * cells + cell;
        const total = change + toll(next);
        if (other === layer || seen[next] === done || total === Infinity || (seen[next] === reached && cost[next] <= total)) continue;
        cost[next] = total;
        from[next] = node;
        way[next] = BY_VIA;
        seen[next] = reached;
        open.push(total + rest(x, y), next);
      }
    }
    return null;
  }

  private wayTo(node: number): number[] {
    const nodes = [node];
    while (this.from[node] >= 0) nodes.push((node = this.from[node]));
    return nodes.reverse();
  }
}
