/// The autorouter. All open nets are routed at once, over each other where need be; then those that came too near
/// are routed again and again, at a rising price for the places that others want too, until none do. What still is
/// in the way at the end gives way, and its net is reported.

import { inArea, sizeOf, type Area } from '../geometry/areas';
import { boxOf, cross, distance, inPolygon, onSegment, segmentDistance, sub, toBoundary, type Point } from '../geometry/plane';
import type { Board, CopperObject, Track, Via } from '../board/board';
import { connectivity, islands, openNets, type Island } from '../board/connectivity';
import { primitiveBox, type Primitive } from '../board/copper';
import { fillPours } from '../board/pours';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { Claims } from './claims';
import { Maze } from './maze';
import { exits, type Exit } from './exits';
import { Raster } from './raster';

export interface Routing {
  routed: string[];
  failed: string[];
  problems: Problem[];
}

const FIRST_PRICE = 4; // of a cell that another net needs too, against 10 for a step
const LAST_PRICE = 200;
const BLAME = 30; // what a cell costs more after every conflict
const PATIENCE = 12; // rounds without fewer conflicts
const EFFORT = 60e6; // nodes to look at before the rest has to give way

/// Routes the open nets. Tracks and vias that are there stay with `keep`; else only those drawn by hand do.
export function route(board: Board, { keep = false }: { keep?: boolean } = {}): Routing {
  if (!keep) {
    board.tracks = board.tracks.filter(({ hand }) => hand);
    board.vias = board.vias.filter(({ hand }) => hand);
  }
  const fixed = new Set<Track | Via>([...board.tracks, ...board.vias]);
  const wanted = openNets(board);
  let failed = attempt(board, wanted, true, EFFORT);
  const poured = new Set(board.zones.map(({ net }) => net));
  if (failed.some((net) => poured.has(net))) {
    // the tracks cut a zone too often for its net: that net gets tracks like the others
    const { tracks, vias } = board;
    board.tracks = tracks.filter((track) => fixed.has(track));
    board.vias = vias.filter((via) => fixed.has(via));
    const apart = connectivity(board, { zones: false }).unconnected.map(({ net }) => net);
    const second = attempt(board, apart, false, EFFORT / 2);
    if (second.length < failed.length) failed = second;
    else Object.assign(board, { tracks, vias });
  }
  const problems = failed.map((net) => problem('route.open', msg('vadizavir.m.route.open', { net }), { net }));
  return { routed: wanted.filter((net) => !failed.includes(net)), failed, problems };
}

/// Routes nets and gives those that stay open. With `zones`, a net that has one is led there.
function attempt(board: Board, nets: readonly string[], zones: boolean, effort: number): string[] {
  if (!nets.length) return [];
  connect(board, nets, zones ? fillPours(board) : [], effort);
  let open = openNets(board);
  // zones fill what the tracks leave; where they were cut in pieces, these are joined
  for (let round = 0; round < 3; round++) {
    const cut = open.filter((net) => board.zones.some((zone) => zone.net === net));
    if (!cut.length) break;
    connect(board, cut, fillPours(board), effort / 10);
    open = openNets(board);
  }
  return open;
}

/// One net on its way: the pieces to join, and the ways found so far.
interface Wire {
  net: string;
  number: number;
  ends: End[];
  paths: number[][];
}

/// A piece of copper that a wire has to reach: its nodes, and how a track goes on from each one to the copper's middle.
interface End {
  centre: Point;
  wide: boolean; // a zone: better to search towards than from
  nodes: Map<number, Point[]>;
}

function connect(board: Board, nets: readonly string[], pours: readonly Area[][], effort: number): void {
  if (!nets.length) return;
  const items = board.items();
  const raster = new Raster(board, items);
  const wires = wiresOf(board, items, new Set(nets), pours, raster);
  const maze = new Maze(raster);
  negotiate(wires, maze, new Claims(maze, board.rules), effort);
  for (const wire of wires) for (const path of wire.paths) draw(board, raster, wire, path);
}

/// The nets with what each has to join, the shortest first.
function wiresOf(board: Board, items: readonly CopperObject[], nets: ReadonlySet<string>, pours: readonly Area[][], raster: Raster): Wire[] {
  const pieces = islands(board, items, pours);
  const ways = exits(raster, items, (item) => {
    let stuck = nets.has(item.net);
    if (stuck) landings(raster, item, raster.numberOf(item.net), () => (stuck = false));
    return stuck;
  });
  const wires = [...nets].map((net): Wire => {
    const number = raster.numberOf(net);
    const own = pieces.filter((island) => island.net === net);
    // a zone's largest area is worth a via from every pad; its other pieces need no pads
    const sizes = own.map(({ areas }) => areas.reduce((sum, { area }) => sum + sizeOf(area), 0));
    const hub = own[sizes.indexOf(Math.max(...sizes, 1e-9))];
    const joined = own.filter((island) => island === hub || island.items.some((i) => items[i].kind === 'pad'));
    return { net, number, ends: joined.map((island) => endOf(island, items, raster, number, ways)), paths: [] };
  });
  const spanOf = ({ ends }: Wire) => {
    const [x0, y0, x1, y1] = boxOf(ends.map(({ centre }) => centre));
    return x1 - x0 + y1 - y0;
  };
  return wires.sort((a, b) => spanOf(a) - spanOf(b));
}

const isWhole = ({ paths, ends }: Wire): boolean => paths.length >= ends.length - 1;

/// Finds ways for all wires that keep off each other. Where there is none, a wire stays in pieces.
function negotiate(wires: readonly Wire[], maze: Maze, claims: Claims, effort: number): void {
  const again = (wire: Wire, price: number) => {
    claims.drop(wire.number);
    lay(wire, maze, claims, price);
    claims.add(wire.number, wire.paths);
  };
  const conflictsOf = ({ number, paths }: Wire, blame: number) => claims.conflicts(number, paths, blame);

  let dirty = wires;
  for (let price = FIRST_PRICE; dirty.length; ) {
    let [least, stale] = [dirty.length, 0];
    while (dirty.length && stale < PATIENCE && maze.effort < effort) {
      for (const wire of dirty) again(wire, price);
      price = Math.min(LAST_PRICE, price * 2);
      dirty = wires.filter((wire) => conflictsOf(wire, BLAME));
      stale = dirty.length < least ? 0 : stale + 1;
      least = Math.min(least, dirty.length);
    }
    // those that most others meet give way, until the rest stand alone, and look for a way around
    const out: Wire[] = [];
    for (;;) {
      const counts = wires.map((wire) => conflictsOf(wire, 0));
      const most = Math.max(...counts);
      if (!most) break;
      const wire = wires[counts.indexOf(most)];
      claims.drop(wire.number);
      out.push(wire);
    }
    for (const wire of out) again(wire, Infinity);
    dirty = out.filter((wire) => !isWhole(wire));
    if (maze.effort >= effort) break;
  }

  // once more without the detours of the bargaining
  maze.memory.fill(0);
  maze.across = 1;
  for (const wire of wires) {
    const before = wire.paths;
    again(wire, Infinity);
    if (wire.paths.length >= before.length) continue;
    claims.drop(wire.number);
    wire.paths = before;
    claims.add(wire.number, before);
  }
}

/// Joins the ends of a wire one by one, always the nearest next.
function lay(wire: Wire, maze: Maze, claims: Claims, price: number): void {
  wire.paths = [];
  const waiting = wire.ends.slice(1);
  const joined = [wire.ends[0]];
  const tree = new Set(wire.ends[0].nodes.keys());
  claims.forgetVias();
  while (waiting.length) {
    const far = waiting.map(({ centre }) => Math.min(...joined.map((end) => distance(end.centre, centre))));
    const [next] = waiting.splice(far.indexOf(Math.min(...far)), 1);
    const [sources, targets] = joined.some(({ wide }) => wide) && !next.wide ? [next.nodes.keys(), tree] : [tree, next.nodes.keys()];
    const path = find([...sources], [...targets]);
    if (!path) continue;
    wire.paths.push(path);
    joined.push(next);
    for (const node of [...next.nodes.keys(), ...path]) tree.add(node);
  }

  /// A way whose vias are not too near each other either.
  function find(sources: number[], targets: number[]): number[] | null {
    for (let round = 0; round < 5; round++) {
      const path = maze.search(wire.number, sources, targets, price, claims.noVia);
      if (!path || claims.keepVias(path)) return path;
    }
    return null;
  }
}

/// The cells from which a track reaches a piece of copper.
function endOf({ items: members, areas }: Island, items: readonly CopperObject[], raster: Raster, number: number, ways: ReadonlyMap<number, Exit>): End {
  const { board, Wc, Hc } = raster;
  const nodes: End['nodes'] = new Map();
  const pads: Point[] = [];
  for (const i of members) {
    const item = items[i];
    if (item.kind === 'pad') pads.push([item.pad.x, item.pad.y]);
    landings(raster, item, number, (node, at) => nodes.set(node, [at, anchor(at, item.prim)]));
    const exit = ways.get(i);
    if (exit) nodes.set(exit.node, exit.way);
  }
  for (const { zone, area } of areas) {
    const layer = board.layers.indexOf(board.zones[zone].layer);
    raster.cellsIn(boxOf(area.outer), (cell, at) => {
      const node = layer * Wc * Hc + cell;
      if (!nodes.has(node) && raster.allows(layer, cell, number) && inArea(area, at)) nodes.set(node, []);
    });
  }
  const centre = pads.reduce(([x, y], pad): Point => [x + pad[0] / pads.length, y + pad[1] / pads.length], [0, 0]);
  return { centre, wide: areas.length > 0, nodes };
}

/// The cells on a copper object, far enough inside that a track from there to its middle stays on it.
function landings(raster: Raster, { prim, layers }: CopperObject, number: number, visit: (node: number, at: Point) => void): void {
  const { board, pitch, Wc, Hc } = raster;
  const deepest = prim.k === 'cap' ? prim.r : Math.min(distance(prim.pts[0], prim.pts[1]), distance(prim.pts[1], prim.pts[2])) / 2;
  const needed = Math.max(0, Math.min(board.rules.trackWidth / 2, deepest - 0.75 * pitch));
  raster.cellsIn(primitiveBox(prim), (cell, at) => {
    if (depth(at, prim) < needed) return;
    for (const layer of layers.map((each) => board.layers.indexOf(each))) if (raster.allows(layer, cell, number)) visit(layer * Wc * Hc + cell, at);
  });
}

/// How far inside a shape a point lies; negative outside.
function depth(at: Point, prim: Primitive): number {
  if (prim.k === 'cap') return prim.r - segmentDistance(at, prim.a, prim.b);
  return inPolygon(prim.pts, at) ? toBoundary(at, prim.pts) : -1;
}

/// Where a track that comes to a shape ends: on the middle line, or in the middle of a pad.
function anchor(at: Point, prim: Primitive): Point {
  if (prim.k === 'cap') return onSegment(at, prim.a, prim.b);
  return [(prim.pts[0][0] + prim.pts[2][0]) / 2, (prim.pts[0][1] + prim.pts[2][1]) / 2];
}

/// Turns a way into tracks and vias.
function draw(board: Board, raster: Raster, { net, ends }: Wire, path: readonly number[]): void {
  const { trackWidth, viaDrill, viaDia } = board.rules;
  const cells = raster.Wc * raster.Hc;
  const stop = (node: number) => ends.map(({ nodes }) => nodes.get(node)).find((way) => way) ?? [];
  let points = [...stop(path[0]).toReversed(), raster.at(path[0] % cells)];
  const finish = (layer: number) => {
    const line = straightened(points);
    if (line.length > 1) board.addTrack(net, board.layers[layer], trackWidth, line);
  };
  path.forEach((node, i) => {
    if (!i) return;
    const [layer, before] = [Math.floor(node / cells), Math.floor(path[i - 1] / cells)];
    const at = raster.at(node % cells);
    if (layer !== before) {
      finish(before);
      board.addVia(net, at[0], at[1], viaDrill, viaDia);
      points = [];
    }
    points.push(at);
  });
  const last = path[path.length - 1];
  if (path.length > 1) points.push(...stop(last));
  finish(Math.floor(last / cells));
}

/// A line without repeated points and without those that it runs straight through.
function straightened(line: readonly Point[]): Point[] {
  const kept: Point[] = [];
  for (const p of line) {
    if (kept.length && distance(kept[kept.length - 1], p) < 1e-6) continue;
    const [a, b] = kept.slice(-2);
    if (b && Math.abs(cross(sub(b, a), sub(p, b))) < 1e-9 && (b[0] - a[0]) * (p[0] - b[0]) + (b[1] - a[1]) * (p[1] - b[1]) > 0) kept.pop();
    kept.push(p);
  }
  return kept;
}
