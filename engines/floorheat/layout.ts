/// Finds the loops of a manifold. Everything is laid out in the manifold's own frame, in which its outlets stand in a row
/// and its front looks towards +y, and turned back at the end. Leads are laid one after the other in several orders, until
/// every room has its loops or no order is left; what a lead passes through makes way for it.

import { boxOfCell, coilRound, connected, lengthOfCoil, weaveOf, type Box, type Coil, type Point, type Weave } from './coil';
import { BLOCKED, CELL, cellAt, DIRS, eachIn, findLead, LEAD, middleOf, offsets, type Field, type Lead } from './field';
import { filletPath, pathClash, tidyPath, type Point3 } from './paths';

export interface HeatRoom {
  key: string;
  name: string;
  poly: readonly Point[];
  holes?: readonly (readonly Point[])[];
  spacing?: number; // mm, when not as the others
}

export interface HeatOutlet {
  outlet: number;
  flow: Point3;
  ret: Point3;
}

export interface HeatAsk {
  rooms: readonly HeatRoom[]; // to heat
  passable: readonly HeatRoom[]; // others that leads may cross
  doors: readonly { x: number; y: number; w: number }[];
  blocks: readonly (readonly Point[])[]; // what stands on the floor for good
  pipes?: readonly (readonly Point3[])[]; // of loops that stay
  manifold: { x: number; y: number; rot: number; outlets: readonly HeatOutlet[] }; // free outlets
  spacing: number;
  clearance: number; // from walls
  radius: number;
  od: number;
  maxLength: number;
  z: number;
  deadline?: () => boolean; // true when it is time to end
}

export interface HeatLoop {
  room: string;
  roomName: string;
  outlet: number;
  points: Point3[];
  length: number; // mm
  area: number; // m² heated
  covered: number; // share of the room
  spacing: number;
}

export interface HeatResult {
  loops: HeatLoop[];
  missed: string[]; // names of rooms without a loop
  partly: string[]; // names of rooms that would have taken more loops
  low?: true; // the manifold hangs too low for the bends
}

const FAN = 600; // mm in which the pipes spread from the outlets to their leads
const STRAIGHT = 200; // mm that leads go on before they turn
const SIDE = 12.5; // mm by which the flow and return of one outlet pass each other
const PASSING = 40; // dearer than the way along a wall
const WALL = 150;
const EDGE = 12; // right beside a wall
const DOOR = 60; // dear enough that no lead turns round in a doorway
const NARROW = 4; // nearer to a wall than pipes are to lie
const THICK = 500; // mm: the thickest wall
const SIDES = Array.from({ length: 8 }, (_, k): Point => [Math.cos((k * Math.PI) / 8), Math.sin((k * Math.PI) / 8)]);

interface Part {
  room: number;
  weave: Weave;
  cells: number[];
  axis: 0 | 1;
}

interface Laid {
  part: Part;
  coil: Coil;
  lead: Lead;
  end: Point; // on the coil
  outlet: HeatOutlet;
}

export function layLoops(ask: HeatAsk): HeatResult {
  const { manifold, radius, z } = ask;
  if (manifold.outlets.some(({ flow, ret }) => Math.min(flow[2], ret[2]) < z + radius + 20)) return { loops: [], missed: ask.rooms.map(({ name }) => name), partly: [], low: true };
  const a = (manifold.rot * Math.PI) / 180;
  const [c, s] = [Math.cos(a), Math.sin(a)];
  const home = ([x, y]: readonly number[]): Point => [(x - manifold.x) * c + (y - manifold.y) * s, (y - manifold.y) * c - (x - manifold.x) * s];
  const back = ([x, y, h]: Point3): Point3 => [manifold.x + x * c - y * s, manifold.y + x * s + y * c, h];
  const turnedRoom = (room: HeatRoom): HeatRoom => ({ ...room, poly: room.poly.map(home), holes: (room.holes ?? []).map((hole) => hole.map(home)) });
  const local: HeatAsk = {
    ...ask,
    rooms: ask.rooms.map(turnedRoom), passable: ask.passable.map(turnedRoom),
    doors: ask.doors.map(({ x, y, w }) => ({ x: home([x, y])[0], y: home([x, y])[1], w })),
    blocks: ask.blocks.map((block) => block.map(home)),
    pipes: (ask.pipes ?? []).map((line) => line.map((p): Point3 => [...home(p), p[2]])),
    manifold: { x: 0, y: 0, rot: 0, outlets: manifold.outlets.map((one) => ({ ...one, flow: [...home(one.flow), one.flow[2]] as Point3, ret: [...home(one.ret), one.ret[2]] as Point3 })).sort((p, q) => p.flow[0] - q.flow[0]) },
  };
  const found = search(local);
  return { ...found, loops: found.loops.map((loop) => ({ ...loop, points: loop.points.map(back) })) };
}

const inside = ({ poly, holes = [] }: HeatRoom, p: Point) => within(poly, p) && !holes.some((hole) => within(hole, p));

function within(poly: readonly Point[], [x, y]: Point): boolean {
  let odd = false;
  for (let i = 0, j = poly.length - 1; i < poly.length; j = i++) {
    const [[ax, ay], [bx, by]] = [poly[i], poly[j]];
    if (ay > y !== by > y && x < ax + ((y - ay) / (by - ay)) * (bx - ax)) odd = !odd;
  }
  return odd;
}

function fromEdges({ poly, holes = [] }: HeatRoom, [x, y]: Point): number {
  let least = Infinity;
  for (const loop of [poly, ...holes]) {
    loop.forEach(([ax, ay], i) => {
      const [bx, by] = loop[(i + 1) % loop.length];
      const [dx, dy] = [bx - ax, by - ay];
      const t = Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1)));
      least = Math.min(least, Math.hypot(x - ax - t * dx, y - ay - t * dy));
    });
  }
  return least;
}

const boundsOf = (points: readonly Point[]): Box => [Math.min(...points.map((p) => p[0])), Math.min(...points.map((p) => p[1])), Math.max(...points.map((p) => p[0])), Math.max(...points.map((p) => p[1]))];
const areaOf = (poly: readonly Point[]) => Math.abs(poly.reduce((sum, [x, y], i) => sum + x * poly[(i + 1) % poly.length][1] - poly[(i + 1) % poly.length][0] * y, 0)) / 2;

/// Where the leads of all outlets begin: side by side, in their order.
function lanes({ manifold: { outlets }, radius }: HeatAsk): { x: (k: number) => number; fan: number; y: number } {
  const middle = (outlets[0].flow[0] + outlets[outlets.length - 1].flow[0]) / 2;
  const fan = Math.max(...outlets.flatMap(({ flow, ret }) => [flow[1], ret[1]])) + radius + 60;
  return { x: (k) => middle + (k - (outlets.length - 1) / 2) * CELL, fan, y: fan + FAN + STRAIGHT };
}

function fieldOf(ask: HeatAsk): Field {
  const all = [...ask.rooms, ...ask.passable];
  const [x0, y0, x1, y1] = boundsOf([...all.flatMap(({ poly }) => [...poly]), [lanes(ask).x(0), lanes(ask).y]]);
  const { x, y } = lanes(ask);
  // the squares stand so that leads begin in the middle of one
  const first = (value: number, from: number) => value - Math.ceil((value - from + 300) / CELL) * CELL;
  const field: Field = { x0: first(x(0), x0), y0: first(y, y0), nx: 0, ny: 0, price: new Uint8Array() };
  field.nx = Math.ceil((x1 + 300 - field.x0) / CELL) + 1;
  field.ny = Math.ceil((y1 + 300 - field.y0) / CELL) + 1;
  field.price = new Uint8Array(field.nx * field.ny).fill(BLOCKED);
  const bounds = all.map(({ poly }) => boundsOf(poly));
  const inRoom = ([px, py]: Point) => all.some((room, i) => px > bounds[i][0] && px < bounds[i][2] && py > bounds[i][1] && py < bounds[i][3] && inside(room, [px, py]));
  /// Whether rooms lie on both sides of a place, as they do of a wall or door between them, and not of the outer ones.
  const between = ([px, py]: Point, most: number) => SIDES.some(([dx, dy]) => [1, -1].every((side) => {
    for (let off = CELL; off <= most; off += CELL) if (inRoom([px + side * off * dx, py + side * off * dy])) return true;
    return false;
  }));
  for (let cell = 0; cell < field.price.length; cell++) {
    const p = middleOf(field, cell);
    const near = bounds.some(([ax, ay, bx, by]) => p[0] > ax - THICK && p[0] < bx + THICK && p[1] > ay - THICK && p[1] < by + THICK);
    if (near && !inRoom(p) && between(p, THICK)) field.price[cell] = WALL;
  }
  const keep = ask.clearance + LEAD / 2;
  for (const room of all) {
    eachIn(field, boundsOf(room.poly), (cell) => {
      const p = middleOf(field, cell);
      if (!inside(room, p)) return;
      const off = fromEdges(room, p);
      field.price[cell] = off < 75 ? EDGE : off < keep ? NARROW : off < 450 ? 1 : ask.rooms.includes(room) ? 3 : 1;
    });
  }
  for (const { x: dx, y: dy, w } of ask.doors) if (between([dx, dy], THICK + CELL)) eachIn(field, [dx - w / 2, dy - w / 2, dx + w / 2, dy + w / 2], (cell) => {
    // the first lead takes the middle of a doorway and leaves room on both sides
    const [px, py] = middleOf(field, cell);
    field.price[cell] = Math.min(field.price[cell], Math.round(DOOR + (1.5 * Math.hypot(px - dx, py - dy)) / CELL));
  });
  for (const block of ask.blocks) eachIn(field, boundsOf(block), (cell) => void (within(block, middleOf(field, cell)) && (field.price[cell] = BLOCKED)));
  const [from, to] = [x(0) - CELL, x(ask.manifold.outlets.length - 1) + CELL];
  eachIn(field, [from, -200, to, y - CELL / 2], (cell) => void (field.price[cell] = BLOCKED));
  return field;
}

/// The squares that the pipes of other loops lie in.
function heldBy(ask: HeatAsk, field: Field): Set<number> {
  const held = new Set<number>();
  const near = (LEAD + ask.od) / 2 + 10;
  for (const line of ask.pipes ?? []) {
    line.slice(1).forEach(([bx, by], i) => {
      const [ax, ay] = line[i];
      const steps = Math.max(1, Math.ceil(Math.hypot(bx - ax, by - ay) / LEAD));
      for (let k = 0; k <= steps; k++) {
        const [x, y] = [ax + ((bx - ax) * k) / steps, ay + ((by - ay) * k) / steps];
        eachIn(field, [x - near, y - near, x + near, y + near], (cell) => void held.add(cell));
      }
    });
  }
  return held;
}

/// The squares of a room's weave that pipes can lie in.
function openCells(ask: HeatAsk, room: HeatRoom, weave: Weave, taken: ReadonlySet<number>, field: Field): Set<number> {
  const open = new Set<number>();
  const { x, fan, y } = lanes(ask);
  const front: Box = [x(0) - CELL, -200, x(ask.manifold.outlets.length - 1) + CELL, y];
  const meets = ([ax, ay, bx, by]: Box, [cx, cy, dx, dy]: Box) => ax < dx && bx > cx && ay < dy && by > cy;
  for (let cell = 0; cell < weave.nx * weave.ny; cell++) {
    const [x0, y0, x1, y1] = boxOfCell(weave, cell);
    const corners: Point[] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
    if (!corners.every((p) => inside(room, p) && fromEdges(room, p) >= ask.clearance - 1)) continue;
    if (fan && meets([x0, y0, x1, y1], front)) continue;
    if (ask.blocks.some((block) => corners.some((p) => within(block, p)) || block.some(([bx, by]) => bx > x0 && bx < x1 && by > y0 && by < y1))) continue;
    let free = true;
    const by = LEAD + CELL / 2;
    eachIn(field, [x0 - by, y0 - by, x1 + by, y1 + by], (at) => void (taken.has(at) && (free = false)));
    if (free) open.add(cell);
  }
  return open;
}

/// Rooms taken apart into as many coils as the longest loop allows. Each is a band of squares. Where a way to the
/// manifold turned out longer than expected, a smaller share of that length is used.
function partsOf(ask: HeatAsk, room: number, field: Field, share: number): Part[] {
  const { poly } = ask.rooms[room];
  const [x0, y0, x1, y1] = boundsOf(poly);
  const c = ask.clearance;
  const weave = weaveOf([x0 + c, y0 + c, x1 - c, y1 - c], ask.rooms[room].spacing ?? ask.spacing, 2 * ask.radius);
  const [cells = []] = connected(weave, openCells(ask, ask.rooms[room], weave, new Set(), field));
  const axis: 0 | 1 = x1 - x0 >= y1 - y0 ? 0 : 1;
  const coil = cells.length ? coilRound(weave, cells, axis) : null;
  if (!coil) return [];
  // there and back, and the fan in front of the manifold
  const way = 2 * (Math.max(0, x0, -x1) + Math.max(0, y0 - lanes(ask).y, lanes(ask).y - y1)) + 3000;
  const count = Math.max(1, Math.ceil(lengthOfCoil(coil) / Math.max(20_000, share * ask.maxLength - way)));
  const order = [...cells].sort((a, b) => (axis === 0 ? (a % weave.nx) - (b % weave.nx) || a - b : a - b));
  return Array.from({ length: count }, (_, k) => order.slice(Math.round((k * order.length) / count), Math.round(((k + 1) * order.length) / count))).flatMap((own): Part[] => {
    const [most = []] = connected(weave, new Set(own));
    return most.length ? [{ room, weave, cells: most, axis: count > 1 ? (axis === 0 ? 1 : 0) : axis }] : [];
  });
}

/// A way from an outlet's lane to a straight stretch of a coil that it meets square.
function leadTo(field: Field, { line }: Coil, start: number, radius: number): { lead: Lead; end: Point } | null {
  const room = 2 * radius + LEAD / 2 + 5; // beside the place where it meets the line, for both bends
  const targets = line.flatMap((a, i) => {
    const b = line[(i + 1) % line.length];
    const axis = Math.abs(b[0] - a[0]) > 1 ? 0 : 1;
    const long = Math.abs(b[axis] - a[axis]);
    if (long < 2 * room) return [];
    // the line runs anticlockwise, so that the outside is on its right
    const out = axis === 0 ? (b[0] > a[0] ? 1 : 3) : b[1] > a[1] ? 0 : 2;
    return [{ axis, at: a[1 - axis], from: Math.min(a[axis], b[axis]) + room, to: Math.max(a[axis], b[axis]) - room, inward: (out + 2) & 3, sign: DIRS[out][1 - axis] }];
  });
  const reached = (cell: number, heading: number) => {
    const p = middleOf(field, cell);
    return targets.find(({ axis, at, from, to, inward, sign }) => {
      const off = (p[1 - axis] - at) * sign;
      return heading === inward && p[axis] >= from && p[axis] <= to && off > CELL / 2 - 1 && off <= 1.5 * CELL;
    });
  };
  const lead = findLead(field, start, 3, (cell, heading) => !!reached(cell, heading));
  if (!lead) return null;
  const last = lead.cells.length - 1;
  const target = reached(lead.cells[last], lead.headings[last])!;
  const p = middleOf(field, lead.cells[last]);
  const end: Point = target.axis === 0 ? [p[0], target.at] : [target.at, p[1]];
  return { lead, end };
}

/// The whole pipe of a loop, from its flow port to its return port.
function pipeOf(ask: HeatAsk, field: Field, { coil, lead, end, outlet }: Laid, k: number): Point3[] {
  const { z } = ask;
  const { fan, x, y } = lanes(ask);
  const { flow, ret } = offsets(field, lead);
  const heading = lead.headings[lead.headings.length - 1];
  const left: Point = [-DIRS[heading][1], DIRS[heading][0]];
  const entry = (side: 1 | -1): Point => [end[0] + (side * left[0] * LEAD) / 2, end[1] + (side * left[1] * LEAD) / 2];
  const { line } = coil;
  const at = line.findIndex((a, i) => {
    const b = line[(i + 1) % line.length];
    return Math.abs(Math.hypot(end[0] - a[0], end[1] - a[1]) + Math.hypot(b[0] - end[0], b[1] - end[1]) - Math.hypot(b[0] - a[0], b[1] - a[1])) < 1e-3;
  });
  const round = [...line.slice(at + 1), ...line.slice(0, at + 1)]; // from the corner after the entry to the one before it
  const onward = (round[0][0] - end[0]) * left[0] + (round[0][1] - end[1]) * left[1] > 0;
  const flat = (p: Point): Point3 => [p[0], p[1], z];
  const drop = (port: Point3, side: number): Point3[] => [port, [port[0] + side * SIDE, port[1], z], [port[0] + side * SIDE, fan, z], [x(k) + (side * LEAD) / 2, y - STRAIGHT, z]];
  return tidyPath([
    ...drop(outlet.flow, -1), ...flow.map(flat), flat(entry(1)),
    ...(onward ? round : round.toReversed()).map(flat),
    flat(entry(-1)), ...ret.toReversed().map(flat), ...drop(outlet.ret, 1).reverse(),
  ]);
}

/// Prices the squares that a coil lies over, the gaps between its lines too.
function cover(field: Field, weave: Weave, cells: readonly number[], price: number): void {
  const held = new Set(cells);
  for (const cell of cells) {
    const [x0, y0, x1, y1] = boxOfCell(weave, cell);
    const right = held.has(cell + 1) && (cell + 1) % weave.nx ? weave.gx : 49;
    const up = held.has(cell + weave.nx) ? weave.gy : 49;
    eachIn(field, [x0 - 49, y0 - 49, x1 + right, y1 + up], (at) => void (field.price[at] = Math.max(field.price[at], price)));
  }
}

function attempt(ask: HeatAsk, base: Field, parts: readonly Part[], order: readonly number[], laneOf: readonly number[]): { loops: HeatLoop[]; walls: number } {
  const { x, y } = lanes(ask);
  const laid = new Map<number, Laid>();
  const held = heldBy(ask, base);
  const cellsOf = (except: number) => new Set([...held, ...[...laid].flatMap(([i, { lead }]) => (i === except ? [] : lead.cells))]);
  /// The coil that is left of a part beside all other leads, with its own lead.
  const lay = (i: number): boolean => {
    const part = parts[i];
    const taken = cellsOf(i);
    const open = taken.size ? openCells(ask, ask.rooms[part.room], part.weave, taken, base) : null;
    const [cells = []] = open ? connected(part.weave, new Set(part.cells.filter((cell) => open.has(cell)))) : [part.cells];
    if (!cells.length) return false;
    const field = { ...base, price: base.price.slice() };
    for (const cell of taken) field.price[cell] = BLOCKED;
    // a lead comes from outside, and goes through other rooms only where it must
    for (const [j, other] of laid) if (j !== i) cover(field, other.part.weave, other.coil.cells, PASSING);
    cover(field, part.weave, cells, BLOCKED);
    const k = laneOf[i];
    let best: Laid | null = null;
    for (const axis of [part.axis, (1 - part.axis) as 0 | 1]) {
      for (const far of [false, true]) {
        const coil = coilRound(part.weave, cells, axis, far);
        const found = coil && leadTo(field, coil, cellAt(field, [x(k), y]), ask.radius);
        if (found && (!best || found.lead.price < best.lead.price)) best = { part, coil, ...found, outlet: ask.manifold.outlets[k] };
      }
    }
    if (best) laid.set(i, best);
    return !!best;
  };
  for (const i of order) lay(i);
  // what later leads went through makes way for them
  for (let round = 0; round < 4; round++) {
    const crossed = [...laid].filter(([i, { coil, part }]) => {
      const taken = cellsOf(i);
      const open = openCells(ask, ask.rooms[part.room], part.weave, taken, base);
      return coil.cells.some((cell) => !open.has(cell));
    });
    if (!crossed.length) break;
    for (const [i] of crossed) if (!lay(i)) laid.delete(i);
  }
  const loops: HeatLoop[] = [];
  let walls = 0;
  const pipes: (readonly Point3[])[] = [...(ask.pipes ?? [])];
  for (const [i, one] of laid) {
    const points = pipeOf(ask, base, one, laneOf[i]);
    const { ok, length, pts } = filletPath(points, ask.radius);
    const least = ask.od + 2;
    if (!ok || length > ask.maxLength || pathClash(pts, pts, least) || pipes.some((other) => pathClash(pts, other, least))) continue;
    pipes.push(pts);
    walls += one.lead.cells.filter((cell) => base.price[cell] === WALL).length;
    const room = ask.rooms[one.part.room];
    const { gx, gy } = one.part.weave;
    const area = one.coil.cells.length * 4 * gx * gy;
    loops.push({ room: room.key, roomName: room.name, outlet: one.outlet.outlet, points, length, area: area / 1e6, covered: Math.min(1, area / areaOf(room.poly)), spacing: room.spacing ?? ask.spacing });
  }
  return { loops, walls };
}

/// Parts from left to right as the leads come to them, so that these need not cross.
function leftToRight(ask: HeatAsk, field: Field, parts: readonly Part[]): number[] {
  const { x, y } = lanes(ask);
  const n = ask.manifold.outlets.length;
  const start = cellAt(field, [x((n - 1) / 2), y]);
  const tracks = parts.map(({ weave, cells }) => {
    const middle = cells.map((cell) => boxOfCell(weave, cell)).reduce<Point>(([a, b], [x0, y0, x1, y1]) => [a + (x0 + x1) / 2 / cells.length, b + (y0 + y1) / 2 / cells.length], [0, 0]);
    const target = cellAt(field, middle);
    const lead = findLead(field, start, 3, (cell) => Math.abs((cell % field.nx) - (target % field.nx)) + Math.abs(Math.floor(cell / field.nx) - Math.floor(target / field.nx)) <= 3);
    return lead?.headings ?? [];
  });
  // where two ways part, the one that turns more to the left comes first
  const turn = (headings: readonly number[], i: number) => {
    const by = ((headings[i] ?? headings[i - 1] ?? 3) - (headings[i - 1] ?? 3) + 4) & 3;
    return by === 3 ? -1 : by === 1 ? 1 : 0;
  };
  return parts.map((_, i) => i).sort((a, b) => {
    for (let i = 0; i < Math.max(tracks[a].length, tracks[b].length); i++) if (tracks[a][i] !== tracks[b][i]) return turn(tracks[a], i) - turn(tracks[b], i);
    return a - b;
  });
}

function search(ask: HeatAsk, share = 1): HeatResult {
  const field = fieldOf(ask);
  const free = ask.manifold.outlets.length;
  let parts = ask.rooms.flatMap((_, i) => partsOf(ask, i, field, share));
  const wanted = parts;
  // too few outlets: rooms with several loops lose the smallest of them first
  while (parts.length > free) {
    const of = (room: number) => parts.filter((part) => part.room === room).length;
    const [least] = [...parts].sort((p, q) => of(q.room) - of(p.room) || p.cells.length - q.cells.length);
    parts = parts.filter((part) => part !== least);
  }
  const sorted = leftToRight(ask, field, parts);
  const laneOf = new Array<number>(parts.length).fill(0);
  const first = Math.floor((free - parts.length) / 2);
  sorted.forEach((part, k) => (laneOf[part] = first + k));
  const outward = sorted.flatMap((_, k) => [sorted[k], sorted[sorted.length - 1 - k]]).filter((part, i, all) => all.indexOf(part) === i);
  const orders = [outward, outward.toReversed(), sorted, sorted.toReversed()];
  let best: HeatLoop[] = [];
  let through = Infinity; // squares of wall that its leads go through
  const heated = (loops: readonly HeatLoop[]) => loops.reduce((sum, { area }) => sum + area, 0);
  const rooms = (loops: readonly HeatLoop[]) => new Set(loops.map(({ room }) => room)).size;
  for (const order of orders) {
    if (best.length && ask.deadline?.()) break;
    const { loops, walls } = attempt(ask, field, parts, order, laneOf);
    const whole = loops.length === parts.length;
    const more = rooms(loops) - rooms(best) || (Math.abs(heated(loops) - heated(best)) > 0.1 ? heated(loops) - heated(best) : 0);
    if (best.length === parts.length ? whole && walls < through : whole || more > 0) [best, through] = [loops, walls];
    if (whole && !walls) break;
  }
  if (best.length < parts.length && parts.length < free && share > 0.7 && !ask.deadline?.()) {
    const shorter = search(ask, share - 0.15);
    if (rooms(shorter.loops) >= rooms(best) && heated(shorter.loops) > heated(best) + 1) return shorter;
  }
  const count = (key: string) => best.filter(({ room }) => room === key).length;
  const names = (which: (key: string, i: number) => boolean) => ask.rooms.filter(({ key }, i) => which(key, i)).map(({ name }) => name);
  return {
    loops: best.sort((a, b) => a.outlet - b.outlet),
    missed: names((key) => !count(key)),
    partly: names((key, i) => count(key) > 0 && count(key) < wanted.filter(({ room }) => room === i).length),
  };
}
