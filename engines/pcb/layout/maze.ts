/// Finds the cheapest way for a track from some cells to others. A node is a cell on a copper layer. Beside what the
/// raster's maps close, the copper of nets that were routed before counts: it may be crossed for a price while the
/// router still negotiates, or not at all.

import { Heap } from './heap';
import type { Raster } from './raster';

const STRAIGHT = 10;
const DIAGONAL = 14;
const BEND = 5;
const VIA = 100;

// the eight ways, counter-clockwise from x; the odd ones are diagonal
const DX = [1, 1, 0, -1, -1, -1, 0, 1];
const DY = [0, 1, 1, 1, 0, -1, -1, -1];
const BY_VIA = 8;

export class Maze {
  readonly cells: number;
  readonly use: Uint16Array; // by node: the nets whose tracks are too near for another one
  readonly viaUse: Uint16Array; // by cell: the nets whose copper is too near for a via
  readonly memory: Float32Array; // by node: the price that past conflicts have left there
  effort = 0; // nodes looked at so far
  across = 10; // what a straight step across the layer's direction costs more: order where it is crowded
  private readonly cost: Float32Array;
  private readonly from: Int32Array;
  private readonly way: Uint8Array;
  private readonly seen: Uint32Array; // the search that reached a node: twice its number, one more when it is done with it
  private readonly goal: Uint32Array;
  private round = 0;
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
  /// costs; Infinity forbids it. `noVia` marks cells without vias, as those too near the net's own.
  search(net: number, sources: Iterable<number>, targets: Iterable<number>, price: number, noVia: Uint8Array): number[] | null {
    const { cells, use, viaUse, memory, cost, from, way, seen, goal, open, across } = this;
    const { Wc, track, via } = this.raster;
    const layers = track.length;
    const deltas = Int32Array.from(DX, (dx, d) => dx + DY[d] * Wc);
    const [reached, done] = [2 * ++this.round, 2 * this.round + 1];
    let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
    for (const node of targets) {
      goal[node] = reached;
      const [x, y] = [(node % cells) % Wc, Math.floor((node % cells) / Wc)];
      [x0, y0, x1, y1] = [Math.min(x0, x), Math.min(y0, y), Math.max(x1, x), Math.max(y1, y)];
    }
    /// What the rest of the way costs at least.
    const rest = (x: number, y: number): number => {
      const dx = x < x0 ? x0 - x : x > x1 ? x - x1 : 0;
      const dy = y < y0 ? y0 - y : y > y1 ? y - y1 : 0;
      return dx > dy ? STRAIGHT * dx + (DIAGONAL - STRAIGHT) * dy : STRAIGHT * dy + (DIAGONAL - STRAIGHT) * dx;
    };

    open.clear();
    for (const node of sources) {
      cost[node] = 0;
      from[node] = -1;
      way[node] = BY_VIA;
      seen[node] = reached;
      open.push(rest((node % cells) % Wc, Math.floor((node % cells) / Wc)), node);
    }
    while (open.size) {
      const node = open.pop();
      if (seen[node] === done) continue;
      seen[node] = done;
      if (goal[node] === reached) return this.wayTo(node);
      this.effort++;
      const layer = (node / cells) | 0;
      const base = layer * cells;
      const cell = node - base;
      const y = (cell / Wc) | 0;
      const x = cell - y * Wc;
      const map = track[layer];
      const dear = layers > 1 ? (layer & 1 ? 0 : 2) : -1; // the axis across the layer's direction
      const so = cost[node];
      const came = way[node];

      // the raster's rim is closed, so no step leaves it
      for (let d = 0; d < 8; d++) {
        const next = node + deltas[d];
        if (seen[next] === done) continue;
        const owner = map[next - base];
        if (owner && owner !== net) continue;
        let total = so + memory[next];
        if (use[next]) total += price * use[next];
        if (d & 1) {
          // the cells on both sides must be open too, else the track would cut a corner
          const one = node + DX[d];
          const other = next - DX[d];
          const a = map[one - base];
          const b = map[other - base];
          if ((a && a !== net) || (b && b !== net)) continue;
          if (use[one] || use[other]) total += price;
          total += DIAGONAL;
        } else total += (d & 3) === dear ? STRAIGHT + across : STRAIGHT;
        if (came !== BY_VIA && came !== d) total += BEND;
        if (total === Infinity || (seen[next] === reached && cost[next] <= total)) continue;
        cost[next] = total;
        from[next] = node;
        way[next] = d;
        seen[next] = reached;
        open.push(total + rest(x + DX[d], y + DY[d]), next);
      }

      if (layers < 2 || noVia[cell] || (came === BY_VIA && from[node] >= 0)) continue;
      let blocked = false;
      for (let other = 0; other < layers; other++) if (via[other][cell] && via[other][cell] !== net) blocked = true;
      const change = so + VIA + (viaUse[cell] ? price * viaUse[cell] : 0);
      if (blocked || change === Infinity) continue;
      for (let other = 0; other < layers; other++) {
        const next = other * cells + cell;
        const total = change + memory[next] + (use[next] ? price * use[next] : 0);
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
