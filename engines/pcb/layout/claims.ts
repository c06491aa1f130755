/// Where routed nets stand in each other's way. Every net claims the cells around its ways that the middle of another
/// track or via must keep off; a way conflicts where another net has claimed its cells.

import type { Rules } from '../board/board';
import type { Maze } from './maze';

type Offsets = readonly (readonly [dx: number, dy: number])[];

export class Claims {
  private readonly held = new Map<number, { nodes: number[]; cells: number[] }>();
  private readonly marks: Uint32Array; // the claim that last took a node or, behind the nodes, a cell for vias
  private round = 0;
  private readonly byTrack: Around;
  private readonly byVia: Around;
  private readonly holes: number; // cells between the vias of one net
  private readonly aroundHole: Offsets;
  readonly noVia: Uint8Array; // by cell, for the net at work

  constructor(
    private readonly maze: Maze,
    { trackWidth, clearance, viaDia, viaDrill, holeToHole }: Rules,
  ) {
    const { pitch } = maze.raster;
    const mixed = clearance + (trackWidth + viaDia) / 2;
    this.byTrack = { track: around((trackWidth + clearance) / pitch), via: around(mixed / pitch) };
    this.byVia = { track: around(mixed / pitch), via: around(Math.max(viaDia + clearance, viaDrill + holeToHole) / pitch) };
    this.holes = (viaDrill + holeToHole) / pitch - 1e-6;
    this.aroundHole = around(this.holes).cell;
    this.noVia = new Uint8Array(maze.cells);
    this.marks = new Uint32Array(maze.use.length + maze.cells);
  }

  /// The cells at which a way changes its layer.
  viasOf(path: readonly number[]): number[] {
    const { cells } = this.maze;
    return path.filter((node, i) => i > 0 && Math.floor(node / cells) !== Math.floor(path[i - 1] / cells)).map((node) => node % cells);
  }

  /// Begins a net, which has no vias yet.
  forgetVias(): void {
    this.noVia.fill(0);
  }

  /// Keeps further vias of the net off those of a way, so that their holes are not too near; one place may serve
  /// twice. False when the way's own vias are too near each other: then the second one's place is closed.
  keepVias(path: readonly number[]): boolean {
    const { Wc, Hc } = this.maze.raster;
    const vias = this.viasOf(path);
    for (const [i, a] of vias.entries()) {
      for (const b of vias.slice(0, i)) {
        if (a === b || Math.hypot((a % Wc) - (b % Wc), Math.floor(a / Wc) - Math.floor(b / Wc)) >= this.holes) continue;
        this.noVia[a] = 1;
        return false;
      }
    }
    for (const cell of vias) {
      const [x, y] = [cell % Wc, Math.floor(cell / Wc)];
      for (const [dx, dy] of this.aroundHole) {
        if ((dx || dy) && x + dx >= 0 && y + dy >= 0 && x + dx < Wc && y + dy < Hc) this.noVia[cell + dx + dy * Wc] = 1;
      }
    }
    return true;
  }

  add(net: number, paths: readonly (readonly number[])[]): void {
    const { maze, marks } = this;
    const { cells, use, viaUse } = maze;
    const { Wc, Hc, track } = maze.raster;
    const own = { nodes: [] as number[], cells: [] as number[] };
    const mark = ++this.round;
    const stamp = (cell: number, offsets: Offsets, layer: number) => {
      const [x, y] = [cell % Wc, Math.floor(cell / Wc)];
      for (const [dx, dy] of offsets) {
        if (x + dx < 0 || y + dy < 0 || x + dx >= Wc || y + dy >= Hc) continue;
        const at = (layer < 0 ? use.length : layer * cells) + cell + dx + dy * Wc;
        if (marks[at] === mark) continue;
        marks[at] = mark;
        if (layer < 0) own.cells.push(at - use.length);
        else own.nodes.push(at);
      }
    };
    for (const path of paths) {
      path.forEach((node, i) => {
        const [layer, cell] = [Math.floor(node / cells), node % cells];
        stamp(cell, this.byTrack.track.cell, layer);
        stamp(cell, this.byTrack.via.cell, -1);
        if (!i || Math.floor(path[i - 1] / cells) !== layer) return;
        const before = path[i - 1] % cells;
        const [dx, dy] = [(cell % Wc) - (before % Wc), Math.floor(cell / Wc) - Math.floor(before / Wc)];
        if (!dx || !dy) return;
        const corner = cell - Math.max(0, dx) - Math.max(0, dy) * Wc; // the lowest of the four cells around the step's middle
        stamp(corner, this.byTrack.track.corner, layer);
        stamp(corner, this.byTrack.via.corner, -1);
      });
      for (const cell of this.viasOf(path)) {
        for (let layer = 0; layer < track.length; layer++) stamp(cell, this.byVia.track.cell, layer);
        stamp(cell, this.byVia.via.cell, -1);
      }
    }
    for (const node of own.nodes) use[node]++;
    for (const cell of own.cells) viaUse[cell]++;
    this.held.set(net, own);
  }

  drop(net: number): void {
    const own = this.held.get(net);
    if (!own) return;
    for (const node of own.nodes) this.maze.use[node]--;
    for (const cell of own.cells) this.maze.viaUse[cell]--;
    this.held.delete(net);
  }

  /// At how many nodes of its ways a net, whose claims are in, meets others. `blame` is added to the price of each.
  conflicts(net: number, paths: readonly (readonly number[])[], blame: number): number {
    if (!this.held.has(net)) return 0;
    const { cells, use, viaUse, memory, raster } = this.maze;
    let count = 0;
    for (const path of paths) {
      path.forEach((node, i) => {
        const step = i && Math.floor(path[i - 1] / cells) === Math.floor(node / cells) ? node - path[i - 1] : 0;
        const slanted = step && Math.abs(step) !== 1 && Math.abs(step) !== raster.Wc;
        // the net's own claim is one
        const across = slanted ? Math.sign(step) * raster.Wc : 0;
        const met = use[node] > 1 || (slanted && (use[path[i - 1] + across] > 1 || use[node - across] > 1));
        if (!met) return;
        memory[node] += blame;
        count++;
      });
      for (const cell of this.viasOf(path)) {
        if (viaUse[cell] < 2) continue;
        for (let node = cell; node < use.length; node += cells) memory[node] += blame;
        count++;
      }
    }
    return count;
  }
}

interface Around {
  track: { cell: Offsets; corner: Offsets };
  via: { cell: Offsets; corner: Offsets };
}

/// The cells nearer than a distance to a cell, and to the corner above and to the right of it.
function around(far: number): { cell: Offsets; corner: Offsets } {
  const reach = Math.ceil(far) + 1;
  const within = (middle: number) => {
    const list: [number, number][] = [];
    for (let dy = -reach; dy <= reach; dy++) for (let dx = -reach; dx <= reach; dx++) if (Math.hypot(dx - middle, dy - middle) < far - 1e-6) list.push([dx, dy]);
    return list;
  };
  return { cell: within(0), corner: within(0.5) };
}
