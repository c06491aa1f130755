/// The board as the router sees it: a raster of places where the middle of a track or of a via may lie. Every copper
/// layer has two maps, one for tracks and one for vias. A cell is free, or belongs to the one net whose copper is
/// near, or is closed to all.

import { boxOf, edgesOf, grownBox, type Box, type Point, type Polygon } from '../geometry/plane';
import type { Board, CopperObject } from '../board/board';
import { disc, primitiveBox, toPrimitive, type Primitive } from '../board/copper';
import { keepsOut } from '../board/pours';

export const FREE = 0;
export const CLOSED = -1;
const MOST_CELLS = 4_000_000;

type Layered = Pick<CopperObject, 'net' | 'layers' | 'prim'>;

export class Raster {
  readonly pitch: number;
  readonly ox: number;
  readonly oy: number;
  readonly Wc: number; // cells across
  readonly Hc: number;
  readonly track: Int16Array[]; // by layer
  readonly via: Int16Array[];
  private readonly numbers = new Map<string, number>([['', CLOSED]]);

  constructor(
    readonly board: Board,
    items: readonly CopperObject[],
  ) {
    const { rules, layers } = board;
    const [x0, y0, x1, y1] = board.extent();
    // two tracks side by side then stand a whole number of cells apart, so none is lost between them
    const apart = rules.trackWidth + rules.clearance;
    const finest = Math.sqrt(((x1 - x0) * (y1 - y0) * layers.length) / MOST_CELLS);
    this.pitch = apart / Math.max(1, Math.min(2, Math.floor(apart / finest)));
    [this.ox, this.oy] = [x0, y0];
    this.Wc = Math.floor((x1 - x0) / this.pitch) + 1;
    this.Hc = Math.floor((y1 - y0) / this.pitch) + 1;
    const map = () => new Int16Array(this.Wc * this.Hc);
    this.track = layers.map(map);
    this.via = layers.map(map);
    for (const item of items) if (item.kind !== 'zone') this.addCopper(item);
    this.closeRest(items);
  }

  /// A net's number in the maps.
  numberOf(net: string): number {
    const known = this.numbers.get(net);
    if (known !== undefined) return known;
    const made = this.numbers.size; // the copper of no net has an entry too
    this.numbers.set(net, made);
    return made;
  }

  /// Whether a net's track may have its middle there.
  allows(layer: number, cell: number, net: number): boolean {
    const owner = this.track[layer][cell];
    return owner === FREE || owner === net;
  }

  at(cell: number): Point {
    return [this.ox + (cell % this.Wc) * this.pitch, this.oy + Math.floor(cell / this.Wc) * this.pitch];
  }

  /// Every cell whose place lies in a box.
  cellsIn([x0, y0, x1, y1]: Box, visit: (cell: number, at: Point) => void): void {
    const { pitch, ox, oy, Wc, Hc } = this;
    const [left, right] = [Math.max(0, Math.floor((x0 - ox) / pitch)), Math.min(Wc - 1, Math.ceil((x1 - ox) / pitch))];
    const [low, high] = [Math.max(0, Math.floor((y0 - oy) / pitch)), Math.min(Hc - 1, Math.ceil((y1 - oy) / pitch))];
    for (let y = low; y <= high; y++) for (let x = left; x <= right; x++) visit(y * Wc + x, [ox + x * pitch, oy + y * pitch]);
  }

  /// Copper keeps other nets away; copper of no net keeps all away.
  addCopper({ net, layers, prim }: Layered): void {
    const { clearance, trackWidth, viaDia } = this.board.rules;
    this.claim(prim, layers, this.numberOf(net), clearance + trackWidth / 2, clearance + viaDia / 2);
  }

  /// Gives the cells within reach of a shape to an owner.
  private claim(prim: Primitive, layers: readonly string[], owner: number, forTracks: number, forVias: number): void {
    const { board, pitch } = this;
    const own = layers.map((layer) => board.layers.indexOf(layer));
    // a track between two cells passes a corner a little closer than the cells themselves
    const slack = forTracks ? (pitch * pitch) / (8 * forTracks) : 0;
    const [near, nearVia] = [forTracks && forTracks + slack, forVias && forVias + slack];
    this.cellsIn(grownBox(primitiveBox(prim), Math.max(near, nearVia)), (cell, at) => {
      const far = toPrimitive(at, prim);
      for (const layer of own) {
        if (far < near) take(this.track[layer], cell, owner);
        if (far < nearVia) take(this.via[layer], cell, owner);
      }
    });
  }

  /// What is not copper but stops it: the board's edge, openings, holes and keep-outs. Vias also keep off other
  /// holes and off surface pads, where they would drink the solder.
  private closeRest(items: readonly CopperObject[]): void {
    const { rules, layers, outline, cutouts, keepouts } = this.board;
    const { edgeClearance, trackWidth, viaDia, viaDrill, holeToHole, holeToCopper } = rules;
    for (const loop of [outline, ...cutouts]) {
      for (const [a, b] of edgesOf(loop)) this.claim({ k: 'cap', a, b, r: 0 }, layers, CLOSED, edgeClearance + trackWidth / 2, edgeClearance + viaDia / 2);
    }
    this.rows(outline, false);
    for (const map of [...this.track, ...this.via]) {
      for (let x = 0; x < this.Wc; x++) map[x] = map[map.length - 1 - x] = CLOSED;
      for (let y = 0; y < this.Hc; y++) map[y * this.Wc] = map[(y + 1) * this.Wc - 1] = CLOSED;
    }
    for (const poly of cutouts) this.rows(poly, true);
    for (const { x, y, drill, plated } of this.board.drills()) {
      const betweenHoles = holeToHole + viaDrill / 2;
      this.claim(disc([x, y], drill / 2), layers, CLOSED, plated ? 0 : holeToCopper + trackWidth / 2, plated ? betweenHoles : Math.max(betweenHoles, holeToCopper + viaDia / 2));
    }
    for (const item of items) if (item.kind === 'pad' && !item.pad.drill) this.claim(item.prim, item.layers, CLOSED, 0, viaDia / 2);
    for (const keepout of keepouts) {
      if (keepout.kind === 'place') continue;
      const here = layers.filter((layer) => keepsOut(this.board, keepout, layer));
      this.claim({ k: 'poly', pts: keepout.poly, r: 0 }, here, CLOSED, keepout.kind === 'route' ? trackWidth / 2 + 1e-3 : 0, viaDia / 2 + 1e-3);
    }
  }

  /// Closes the cells inside or outside a polygon, row by row.
  private rows(polygon: Polygon, inside: boolean): void {
    const { pitch, ox, oy, Wc, Hc } = this;
    const [, low, , high] = boxOf(polygon);
    for (let row = 0; row < Hc; row++) {
      const y = oy + row * pitch;
      const cuts = y < low || y > high ? [] : edgesOf(polygon).flatMap(([[px, py], [qx, qy]]) => (py > y !== qy > y ? [px + ((qx - px) * (y - py)) / (qy - py)] : []));
      cuts.sort((a, b) => a - b);
      let n = 0;
      for (let column = 0; column < Wc; column++) {
        while (n < cuts.length && cuts[n] <= ox + column * pitch) n++;
        if ((n % 2 === 1) !== inside) continue;
        for (const map of [...this.track, ...this.via]) map[row * Wc + column] = CLOSED;
      }
    }
  }
}

function take(map: Int16Array, cell: number, owner: number): void {
  if (map[cell] === FREE) map[cell] = owner;
  else if (map[cell] !== owner) map[cell] = CLOSED;
}
