/// Placement: moves parts to shorten the wiring, by annealing. A part takes the box of its courtyard; boxes are kept
/// apart from each other, inside the outline and away from holes, openings and places where no part may stand.

import { areaOf as polygonArea, boxOf, distance, grownBox, inPolygon, type Box, type Point } from '../geometry/plane';
import { partToBoard, type Board, type Part } from '../board/board';
import { partHeight } from '../board/height';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface PlaceOptions {
  seed?: number;
  iterations?: number;
  gap?: number; // mm kept between courtyards; by itself the parts share out the room there is
}

export interface Placement {
  before: number; // the wire length, as `hpwl` has it
  after: number;
  overlaps: number; // pairs of parts
  outside: number; // parts over the board's edge or on a place that is kept free
  moved: number;
  problems: Problem[];
}

/// Half the rim of the box around the pads of each net, summed up.
export function hpwl(board: Board): number {
  const nets = new Map<string, Point[]>();
  for (const part of board.parts) {
    for (const pad of part.pads) {
      const { net, x, y } = board.padWorld(part, pad);
      if (net) nets.set(net, [...(nets.get(net) ?? []), [x, y]]);
    }
  }
  return [...nets.values()].reduce((sum, pads) => {
    const [x0, y0, x1, y1] = boxOf(pads);
    return sum + x1 - x0 + y1 - y0;
  }, 0);
}

const STEP = 0.5; // parts stand on this raster
const LARGEST_GAP = 4;
const CROWDED = 3; // what a square millimetre of overlap costs at first, in mm of wire

export function place(board: Board, { seed = 1, iterations, gap }: PlaceOptions = {}): Placement {
  const before = hpwl(board);
  const start = board.parts.map(({ x, y, rot }) => ({ x, y, rot }));
  const free = board.parts.filter((part) => !part.locked);
  if (free.length && !roomFor(board)) spread(board, free); // no order of them fits
  else if (free.length) {
    if (free.length > 1 && free.every(({ x, y }) => x === free[0].x && y === free[0].y)) spread(board, free);
    const roomy = new Room(board, gap ?? fairGap(board));
    anneal(roomy, random(seed), iterations ?? Math.max(20_000, 2000 * free.length));
    settle(roomy);
    settle(new Room(board, gap ?? 0));
  }

  const room = new Room(board, gap ?? 0);
  const overlaps = room.boxes.reduce((sum, _, i) => sum + room.boxes.filter((_other, j) => j < i && room.shared(i, j) > 0).length, 0);
  const outside = board.parts.filter((_, i) => room.misplaced(i) > 0);
  const problems: Problem[] = [];
  if (overlaps) problems.push(problem('place.overlap', msg('vadizavir.m.place.overlap', { n: overlaps }), { severity: 'warning', found: overlaps }));
  if (outside.length) problems.push(problem('place.outside', msg('vadizavir.m.place.outside', { n: outside.length }), { severity: 'warning', objects: outside.map(({ ref }) => ref) }));
  const moved = board.parts.filter(({ x, y, rot }, i) => x !== start[i].x || y !== start[i].y || rot !== start[i].rot).length;
  return { before, after: hpwl(board), overlaps, outside: outside.length, moved, problems };
}

/// A gap that lets the parts take up most of the board, since tracks need the room between them.
function fairGap(board: Board): number {
  const sides = board.parts.map(({ courtyard: [x0, y0, x1, y1] }) => [x1 - x0, y1 - y0]);
  const room = 0.5 * Math.abs(polygonArea(board.outline));
  let gap = LARGEST_GAP;
  while (gap > 0 && sides.reduce((sum, [w, h]) => sum + (w + gap) * (h + gap), 0) > room) gap -= STEP / 2;
  return gap;
}

/// Whether the board is as large as its parts together. Parts on either side share it, but for those with pins through it.
function roomFor(board: Board): boolean {
  const sides = { top: 0, bottom: 0 };
  for (const { courtyard: [x0, y0, x1, y1], side, pads } of board.parts) {
    const size = (x1 - x0) * (y1 - y0);
    const through = pads.some(({ drill }) => drill);
    for (const each of ['top', 'bottom'] as const) if (through || each === side) sides[each] += size;
  }
  return Math.max(sides.top, sides.bottom) <= Math.abs(polygonArea(board.outline));
}

/// Even rows inside the outline, so that annealing starts from some order.
function spread(board: Board, parts: readonly Part[]): void {
  const [x0, y0, x1, y1] = board.extent();
  const columns = Math.max(1, Math.round(Math.sqrt((parts.length * (x1 - x0)) / (y1 - y0))));
  const rows = Math.ceil(parts.length / columns);
  parts.forEach((part, i) => {
    part.x = snap(x0 + ((i % columns) + 0.5) * ((x1 - x0) / columns));
    part.y = snap(y0 + (Math.floor(i / columns) + 0.5) * ((y1 - y0) / rows));
  });
}

const snap = (value: number): number => Math.round(value / STEP) * STEP;

/// What stands where: the boxes of all parts, and the places that none may take.
class Room {
  readonly boxes: Box[];
  private readonly inner: Box;
  private readonly plain: boolean; // the outline is an upright rectangle
  private readonly taken: { box: Box; over: number; side: string }[]; // free for parts lower than `over`
  private readonly drilled: boolean[];

  constructor(
    readonly board: Board,
    private readonly gap: number,
  ) {
    const { outline, rules, keepouts, cutouts, holes } = board;
    this.inner = grownBox(board.extent(), -rules.edgeClearance);
    const [x0, y0, x1, y1] = board.extent();
    this.plain = outline.length === 4 && outline.every(([x, y]) => (x === x0 || x === x1) && (y === y0 || y === y1));
    this.taken = [
      ...keepouts.filter(({ kind }) => kind === 'place').map(({ poly, height, side }) => ({ box: boxOf(poly), over: height, side })),
      ...cutouts.map((poly) => ({ box: grownBox(boxOf(poly), rules.edgeClearance), over: 0, side: 'both' })),
      ...holes.map(({ x, y, drill }) => ({ box: grownBox([x, y, x, y], drill / 2 + rules.holeToCopper), over: 0, side: 'both' })),
    ];
    this.drilled = board.parts.map(({ pads }) => pads.some(({ drill }) => drill));
    this.boxes = board.parts.map((part) => this.boxFor(part));
  }

  boxFor(part: Part): Box {
    return grownBox(boxOf(this.board.courtyardWorld(part)), this.gap / 2);
  }

  /// The area that two parts both want. Parts on either side share a place when no pins come through.
  shared(i: number, j: number): number {
    const { parts } = this.board;
    if (parts[i].side !== parts[j].side && !this.drilled[i] && !this.drilled[j]) return 0;
    return meeting(this.boxes[i], this.boxes[j]);
  }

  /// The area of a part outside the outline or on places that are taken.
  misplaced(i: number): number {
    const part = this.board.parts[i];
    const box = grownBox(this.boxes[i], -this.gap / 2);
    const size = areaOf(box);
    let sum = size - meeting(box, this.inner);
    if (!this.plain) sum += (size / 4) * this.board.courtyardWorld(part).filter((corner) => !inPolygon(this.board.outline, corner)).length;
    for (const { box: other, over, side } of this.taken) {
      if ((side === 'both' || side === part.side) && (!over || partHeight(part).h > over)) sum += meeting(box, other);
    }
    return sum < 1e-6 ? 0 : sum;
  }

  /// Whether a box of a part would overlap another part.
  meets(i: number, box: Box): boolean {
    const { parts } = this.board;
    for (let j = 0; j < this.boxes.length; j++) {
      if (j === i || (parts[i].side !== parts[j].side && !this.drilled[i] && !this.drilled[j])) continue;
      if (meeting(box, this.boxes[j]) > 0) return true;
    }
    return false;
  }

  crowding(i: number): number {
    let sum = this.misplaced(i);
    for (let j = 0; j < this.boxes.length; j++) if (j !== i) sum += this.shared(i, j);
    return sum;
  }
}

const areaOf = ([x0, y0, x1, y1]: Box): number => Math.max(0, x1 - x0) * Math.max(0, y1 - y0);
function meeting(a: Box, b: Box): number {
  const [w, h] = [Math.min(a[2], b[2]) - Math.max(a[0], b[0]), Math.min(a[3], b[3]) - Math.max(a[1], b[1])];
  return w > 1e-6 && h > 1e-6 ? w * h : 0;
}

/// The pads of all parts, and the nets that join them.
class Wires {
  private readonly pads: Float64Array[]; // by part: x and y of each pad
  private readonly nets: number[][] = []; // by net: a part and a pad, and so on
  private readonly netsOf: number[][];
  private readonly offsets = new Map<string, Float64Array>(); // of the pads from the part's origin, by part and rotation

  constructor(private readonly board: Board) {
    const numbers = new Map<string, number>();
    this.pads = board.parts.map(({ pads }) => new Float64Array(2 * pads.length));
    this.netsOf = board.parts.map((part, i) => {
      this.move(i);
      part.pads.forEach((pad, j) => {
        const net = part.padNets[pad.num];
        if (!net) return;
        if (!numbers.has(net)) numbers.set(net, this.nets.push([]) - 1);
        this.nets[numbers.get(net)!].push(i, j);
      });
      return [...new Set(part.pads.map(({ num }) => numbers.get(part.padNets[num])))].filter((net) => net !== undefined);
    });
  }

  move(i: number): void {
    const part = this.board.parts[i];
    const key = `${i} ${part.rot}`;
    let offsets = this.offsets.get(key);
    if (!offsets) {
      offsets = Float64Array.from(part.pads.flatMap(({ x, y }) => partToBoard({ ...part, x: 0, y: 0 }, [x, y])));
      this.offsets.set(key, offsets);
    }
    const pads = this.pads[i];
    for (let j = 0; j < pads.length; j += 2) {
      pads[j] = offsets[j] + part.x;
      pads[j + 1] = offsets[j + 1] + part.y;
    }
  }

  /// The length of all nets that any of the parts is on.
  around(parts: readonly number[]): number {
    const nets = parts.length > 1 ? new Set(parts.flatMap((i) => this.netsOf[i])) : this.netsOf[parts[0]];
    let sum = 0;
    for (const net of nets) {
      let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
      const pins = this.nets[net];
      for (let k = 0; k < pins.length; k += 2) {
        const pads = this.pads[pins[k]];
        const [x, y] = [pads[2 * pins[k + 1]], pads[2 * pins[k + 1] + 1]];
        if (x < x0) x0 = x;
        if (x > x1) x1 = x;
        if (y < y0) y0 = y;
        if (y > y1) y1 = y;
      }
      sum += x1 - x0 + y1 - y0;
    }
    return sum;
  }
}

function anneal(room: Room, next: () => number, iterations: number): void {
  const { board } = room;
  const { parts } = board;
  const wires = new Wires(board);
  const free = parts.flatMap(({ locked }, i) => (locked ? [] : [i]));
  const pick = () => free[Math.floor(next() * free.length)];
  const [x0, y0, x1, y1] = board.extent();
  const span = distance([x0, y0], [x1, y1]);

  const cost = (moved: readonly number[], weight: number) => wires.around(moved) + weight * moved.reduce((sum, i) => sum + room.crowding(i), 0);
  const put = (i: number, at: { x: number; y: number; rot: number }) => {
    Object.assign(parts[i], { x: at.x, y: at.y, rot: at.rot });
    room.boxes[i] = room.boxFor(parts[i]);
    wires.move(i);
  };
  /// Tries new places for some parts, and takes them back unless the cost allows them.
  const attempt = (moved: readonly number[], places: readonly { x: number; y: number; rot: number }[], heat: number, weight: number): boolean => {
    const old = moved.map((i) => ({ x: parts[i].x, y: parts[i].y, rot: parts[i].rot }));
    const was = cost(moved, weight);
    moved.forEach((i, k) => put(i, places[k]));
    const more = cost(moved, weight) - was;
    const kept = more <= 0 || next() < Math.exp(-more / heat);
    if (!kept) moved.forEach((i, k) => put(i, old[k]));
    return kept;
  };

  let reach = span / 2;
  for (let n = 0; n < iterations; n++) {
    const cold = n / iterations;
    const heat = 0.25 * span * 0.01 ** cold;
    const weight = CROWDED * 4 ** cold;
    const i = pick();
    const { x, y, rot } = parts[i];
    const kind = next();
    if (kind < 0.15) attempt([i], [{ x, y, rot: (rot + 90 * (1 + Math.floor(next() * 3))) % 360 }], heat, weight);
    else if (kind < 0.3) {
      const j = pick();
      if (j !== i) attempt([i, j], [{ x: parts[j].x, y: parts[j].y, rot }, { x, y, rot: parts[j].rot }], heat, weight);
    } else {
      const shift = (value: number, low: number, high: number) => snap(Math.min(high, Math.max(low, value + (2 * next() - 1) * reach)));
      const kept = attempt([i], [{ x: shift(x, x0, x1), y: shift(y, y0, y1), rot }], heat, weight);
      // so far that a little less than half of the tries are kept
      reach = Math.min(span / 2, Math.max(2 * STEP, reach * (kept ? 1.02 : 0.985)));
    }
  }
}

/// Moves whatever still stands in the way of others to the nearest free place, the small parts first.
function settle(room: Room): void {
  const { parts } = room.board;
  const [x0, y0, x1, y1] = room.board.extent();
  const free = parts.flatMap(({ locked }, i) => (locked ? [] : [i])).sort((a, b) => areaOf(room.boxes[a]) - areaOf(room.boxes[b]));
  for (const i of free) {
    if (!room.crowding(i)) continue;
    const part = parts[i];
    const start: Point = [part.x, part.y];
    const box = room.boxes[i];
    const put = (x: number, y: number) => {
      [part.x, part.y] = [x, y];
      room.boxes[i] = room.boxFor(part);
    };
    const places: { far: number; at: Point }[] = [];
    for (let x = snap(x0); x <= x1; x += STEP) for (let y = snap(y0); y <= y1; y += STEP) places.push({ far: distance([x, y], start), at: [x, y] });
    places.sort((a, b) => a.far - b.far);
    const found = places.some(({ at: [x, y] }) => {
      const [dx, dy] = [x - start[0], y - start[1]];
      if (room.meets(i, [box[0] + dx, box[1] + dy, box[2] + dx, box[3] + dy])) return false;
      put(x, y);
      return !room.crowding(i);
    });
    if (!found) put(...start);
  }
}

/// Numbers from 0 to 1 that repeat with their seed.
function random(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let t = Math.imul(state ^ (state >>> 15), state | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
}
