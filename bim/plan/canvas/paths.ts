/// Records drawn as one path each are gathered into larger ones by place, so that a frame draws a few paths
/// and a change builds only those anew that hold it. Paths are made relative to an origin near the drawing:
/// the browser keeps them in single precision.

import type { Box, Point } from '../../../base/plane';
import type { Tracer } from '../scene/scene';

export interface Shape {
  box: Box;
  /// Adds its lines, shifted by the origin.
  trace(path: Tracer, ox: number, oy: number): void;
}

interface Tile {
  records: Map<object, Shape>;
  path: Path2D | null;
  box: Box;
}

const SIDE = 20_000; // mm
/// Things that are smaller come in paths of their own, which a view from far away leaves out.
const SIZES = [250, 1200, Infinity]; // mm
const LEAST = 2.5; // px, below which a thing is only a smudge

export class PathLayer {
  private readonly tiles = new Map<string, Tile>();
  private readonly placeOf = new Map<object, string>();
  records: readonly object[] = [];

  constructor(readonly shapeOf: (record: never) => Shape | null) {}

  /// Shows exactly these records. Those that were there already keep their paths.
  set(records: readonly object[]): void {
    this.records = records;
    const wanted = new Set(records);
    for (const record of [...this.placeOf.keys()]) if (!wanted.has(record)) this.remove(record);
    for (const record of wanted) if (!this.placeOf.has(record)) this.add(record);
  }

  private add(record: object): void {
    const shape = this.shapeOf(record as never);
    if (!shape) return void this.placeOf.set(record, '');
    const { x0, y0, x1, y1 } = shape.box;
    const size = SIZES.findIndex((most) => Math.max(x1 - x0, y1 - y0) <= most);
    const place = `${size},${Math.floor((x0 + x1) / 2 / SIDE)},${Math.floor((y0 + y1) / 2 / SIDE)}`;
    let tile = this.tiles.get(place);
    if (!tile) this.tiles.set(place, (tile = { records: new Map(), path: null, box: shape.box }));
    tile.records.set(record, shape);
    tile.path = null;
    this.placeOf.set(record, place);
  }

  private remove(record: object): void {
    const place = this.placeOf.get(record)!;
    this.placeOf.delete(record);
    const tile = this.tiles.get(place);
    if (!tile) return;
    tile.records.delete(record);
    tile.path = null;
    if (!tile.records.size) this.tiles.delete(place);
  }

  clear(): void {
    this.tiles.clear();
    this.placeOf.clear();
  }

  /// The paths that a part of the plan shows at a scale in pixels per millimetre.
  *in(view: Box, scale: number, [ox, oy]: Point): Generator<Path2D> {
    for (const [place, tile] of this.tiles) {
      if (SIZES[Number(place[0])] * scale < LEAST) continue;
      if (!tile.path) build(tile, ox, oy);
      const { box } = tile;
      if (box.x0 <= view.x1 && box.x1 >= view.x0 && box.y0 <= view.y1 && box.y1 >= view.y0) yield tile.path!;
    }
  }

  /// Makes the paths that a scale needs, and pauses after each.
  *making(scale: number, [ox, oy]: Point): Generator<void> {
    for (const [place, tile] of this.tiles) {
      if (tile.path || SIZES[Number(place[0])] * scale < LEAST) continue;
      build(tile, ox, oy);
      yield;
    }
  }

  /// After the origin moved.
  renew(): void {
    for (const tile of this.tiles.values()) tile.path = null;
  }
}

function build(tile: Tile, ox: number, oy: number): void {
  const path = new Path2D();
  const box: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const shape of tile.records.values()) {
    shape.trace(path, ox, oy);
    box.x0 = Math.min(box.x0, shape.box.x0);
    box.y0 = Math.min(box.y0, shape.box.y0);
    box.x1 = Math.max(box.x1, shape.box.x1);
    box.y1 = Math.max(box.y1, shape.box.y1);
  }
  tile.path = path;
  tile.box = box;
}

// Tracing

/// Segments that go on from one another become one line, so that its corners are drawn as corners.
export function traceSegments(path: Tracer, segs: ArrayLike<number>, ox: number, oy: number): void {
  let [x, y] = [NaN, NaN];
  for (let i = 0; i < segs.length; i += 4) {
    if (segs[i] !== x || segs[i + 1] !== y) path.moveTo(segs[i] - ox, segs[i + 1] - oy);
    x = segs[i + 2];
    y = segs[i + 3];
    path.lineTo(x - ox, y - oy);
  }
}

export function traceLoop(path: Tracer, loop: ArrayLike<number>, ox: number, oy: number): void {
  if (loop.length < 6) return;
  path.moveTo(loop[0] - ox, loop[1] - oy);
  for (let i = 2; i + 3 < loop.length; i += 2) path.lineTo(loop[i] - ox, loop[i + 1] - oy);
  path.closePath();
}

export function tracePolygon(path: Tracer, polygon: readonly Point[], ox: number, oy: number): void {
  traceLine(path, polygon, ox, oy);
  if (polygon.length) path.closePath();
}

export function traceLine(path: Tracer, points: readonly Point[], ox: number, oy: number): void {
  points.forEach(([x, y], i) => (i ? path.lineTo(x - ox, y - oy) : path.moveTo(x - ox, y - oy)));
}

export const boxOfNumbers = (...lists: ArrayLike<number>[]): Box => boxOfLists(lists);

/// The same for any number of lists: a call takes only some 100,000 arguments.
export function boxOfLists(lists: Iterable<ArrayLike<number>>): Box {
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const list of lists) {
    for (let i = 0; i + 1 < list.length; i += 2) {
      const x = list[i];
      const y = list[i + 1];
      if (x < x0) x0 = x;
      if (x > x1) x1 = x;
      if (y < y0) y0 = y;
      if (y > y1) y1 = y;
    }
  }
  return { x0, y0, x1, y1 };
}
