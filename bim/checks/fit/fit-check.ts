/// Whether furniture works in a room: it stands inside, keeps room in front, doesn't overlap, can be reached from a
/// door, and comes in through one. Rectangles in plan, in millimetres. A piece at a turn of 0 faces down the plan.

import { inPolygon, mix, segmentDistance, sub, unit, type Point, type Polygon } from '../../../base/plane';
import type { GivenProblem } from '../../../shell/problems/problems';
import { getDisplayUnits, lenMark } from '../../core/units';

export const GENERIC_CLEAR = 600; // in front of a piece of no known kind
export const WALK = 800; // the way through a room
const DOOR_HEIGHT = 2040; // of a door that has none

export interface FitPiece {
  id: string;
  label: string;
  x: number; // of its middle
  y: number;
  rot: number; // degrees
  w: number; // across
  d: number; // deep
  h: number;
}

export interface FitRoom {
  poly: Polygon;
  holes: readonly Polygon[];
}

export interface FitDoor {
  label: string;
  p: Point;
  w: number;
  h: number;
}

export interface FitWindow {
  p: Point;
  w: number;
  sill: number;
}

export interface FitRow {
  id: string;
  check: 'inside' | 'front' | 'overlap' | 'way' | 'door';
  need: number;
  got: number;
  ok: boolean;
  door?: string;
  other?: string; // id
  zone?: Point[];
}

// ---- kinds

interface Kind {
  words: RegExp;
  clear: number; // wanted in front
  seat?: true; // is moved when one wants to pass, and stands under tables
  table?: true;
  parts?: true; // comes in parts, through any door
}

const KINDS: readonly Kind[] = [
  { words: /\b(chair|stool|bench|seat|pouf)s?\b/i, clear: 0, seat: true },
  { words: /\b(lamp|plant|picture|mirror|rug|carpet|curtain|tv|television|screen|vase)s?\b/i, clear: 0 },
  { words: /\b(coffee table|side table|night ?stand|bedside)/i, clear: 0 },
  { words: /\b(table|counter|island)s?\b/i, clear: 0, table: true },
  { words: /\bdesks?\b/i, clear: 700, table: true },
  { words: /\b(sofa|couch|settee|armchair)s?\b/i, clear: 300 },
  { words: /\bbeds?\b/i, clear: 500, parts: true },
  { words: /\b(wardrobe|closet|dresser|cabinet|cupboard|chest)s?\b/i, clear: 700, parts: true },
  { words: /\b(oven|range|cooker|stove|hob|sink|fridge|refrigerator|dishwasher|washing)\b/i, clear: 900 },
];
const FLAT = 60; // mm high: one walks over it

/// Whether one walks round a piece: rugs are walked over, chairs are moved.
export const isSolid = (piece: FitPiece): boolean => piece.h >= FLAT && !kindOf(piece)?.seat;
/// Whether a piece is called by one of some words. Other programs write "M_Sofa".
export const isCalled = ({ label }: FitPiece, words: RegExp): boolean => words.test(label.replaceAll('_', ' '));
const kindOf = (piece: FitPiece): Kind | undefined => KINDS.find(({ words }) => isCalled(piece, words));
/// Whether two pieces are meant to stand in each other.
const belong = (a: FitPiece, b: FitPiece): boolean => a.h < FLAT || b.h < FLAT || [[a, b], [b, a]].some(([one, other]) => kindOf(one)?.seat && (kindOf(other)?.table || kindOf(other)?.seat));

// ---- rectangles

export const frame = ({ x, y, rot }: Pick<FitPiece, 'x' | 'y' | 'rot'>) => {
  const angle = (rot * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return (u: number, v: number): Point => [x + u * cos - v * sin, y + u * sin + v * cos];
};

export function pieceRect(piece: Pick<FitPiece, 'x' | 'y' | 'rot' | 'w' | 'd'>): Point[] {
  const at = frame(piece);
  const [w, d] = [piece.w / 2, piece.d / 2];
  return [at(-w, -d), at(w, -d), at(w, d), at(-w, d)];
}

/// The strip that a piece keeps free before it.
function frontStrip(piece: FitPiece, depth: number): Point[] {
  const at = frame(piece);
  const [w, d] = [piece.w / 2, piece.d / 2];
  return [at(-w, -d - depth), at(w, -d - depth), at(w, -d), at(-w, -d)];
}

/// How deep two rectangles reach into each other; 0 when they are apart or only touch.
export function overlapDepth(a: Polygon, b: Polygon): number {
  let least = Infinity;
  for (const rect of [a, b]) {
    for (const i of [0, 1]) {
      const way = unit(sub(rect[i + 1], rect[i]));
      if (!way) return 0;
      const range = (ring: Polygon) => ring.map(([x, y]) => x * way[0] + y * way[1]);
      const [one, other] = [range(a), range(b)];
      least = Math.min(least, Math.min(Math.max(...one), Math.max(...other)) - Math.max(Math.min(...one), Math.min(...other)));
    }
  }
  return least > 1e-6 ? least : 0;
}

const INWARD = 2; // mm, since nobody can say on which side of the wall's face a back stands

/// Corners, then the middles of the edges, a little towards the middle.
function probes(rect: Polygon): Point[] {
  const middle = mix(rect[0], rect[2], 0.5);
  const points = [...rect, ...rect.map((p, i) => mix(p, rect[(i + 1) % rect.length], 0.5))];
  return points.map((p) => {
    const way = unit(sub(middle, p));
    return way ? [p[0] + way[0] * INWARD, p[1] + way[1] * INWARD] : p;
  });
}

export const edgeDistance = (ring: Polygon, p: Point): number => ring.reduce((least, a, i) => Math.min(least, segmentDistance(p, a, ring[(i + 1) % ring.length])), Infinity);
const inRoom = ({ poly, holes }: FitRoom, p: Point): boolean => inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p));

export const fits = (room: FitRoom, rect: Polygon): boolean => probes(rect).every((p) => inRoom(room, p));

/// How far a rectangle stands out of its room.
export function stickOut(room: FitRoom, rect: Polygon): number {
  const out = (p: Point) => {
    const hole = room.holes.find((each) => inPolygon(each, p));
    return !inPolygon(room.poly, p) ? edgeDistance(room.poly, p) : hole ? edgeDistance(hole, p) : 0;
  };
  const all = probes(rect).map(out);
  const corners = Math.max(...all.slice(0, 4));
  if (corners > 0) return corners + INWARD;
  const sides = Math.max(...all.slice(4));
  return sides > 0 ? Math.max(1, sides) : 0;
}

/// How much of the wanted depth before a piece is free.
export function freeDepth(room: FitRoom, piece: FitPiece, others: readonly FitPiece[], wanted: number): number {
  const rects = others.filter((other) => other !== piece && !belong(piece, other) && !kindOf(other)?.seat).map(pieceRect);
  const clear = (depth: number) => {
    const strip = frontStrip(piece, depth);
    return fits(room, strip) && rects.every((rect) => overlapDepth(strip, rect) < 1);
  };
  if (wanted <= 0 || clear(wanted)) return wanted;
  if (!clear(1)) return 0;
  let [free, blocked] = [1, wanted];
  while (blocked - free > 1) {
    const middle = (free + blocked) / 2;
    if (clear(middle)) free = middle;
    else blocked = middle;
  }
  return Math.floor(free);
}

/// The piece with its back to the nearest wall: files of other programs turn furniture as they like.
export function facingRoom(room: FitRoom, piece: FitPiece): FitPiece {
  const turned = [0, 90, 180, 270].map((turn) => ({ ...piece, rot: piece.rot + turn, ...(turn % 180 ? { w: piece.d, d: piece.w } : {}) }));
  const behind = turned.map((each) => edgeDistance(room.poly, frame(each)(0, each.d / 2)));
  const least = Math.min(...behind);
  return least < 300 ? turned[behind.findIndex((each) => each <= least + 1)] : piece;
}

// ---- doors

export interface Passing {
  ok: boolean;
  how?: 'upright' | 'side';
  w: number;
  h: number;
  over?: number;
}

export function passesDoor({ w, d, h }: Pick<FitPiece, 'w' | 'd' | 'h'>, door: Pick<FitDoor, 'w' | 'h'>): Passing {
  const [W, H] = [door.w, door.h > 0 ? door.h : DOOR_HEIGHT];
  if (!(W > 0)) return { ok: true, w: W, h: H };
  if (h <= H && Math.min(w, d) <= W) return { ok: true, how: 'upright', w: W, h: H };
  const pairs = [[w, d], [w, h], [d, h]].map((pair) => pair.sort((a, b) => a - b));
  const [low, high] = [Math.min(W, H), Math.max(W, H)];
  const over = Math.min(...pairs.map(([small, large]) => Math.max(0, small - low) + Math.max(0, large - high)));
  return over === 0 ? { ok: true, how: 'side', w: W, h: H } : { ok: false, w: W, h: H, over: Math.round(over) };
}

// ---- the way through

export interface Grid {
  x: number;
  y: number;
  cell: number;
  columns: number;
  rows: number;
  clear: Float32Array; // the widest way that can stand on a cell; 0 for none
}

const CELLS = 110_000;

export function wayGrid(room: FitRoom, obstacles: readonly Polygon[], doors: readonly FitDoor[], cells = CELLS): Grid {
  const xs = room.poly.map(([x]) => x);
  const ys = room.poly.map(([, y]) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  const [width, height] = [Math.max(...xs) - x, Math.max(...ys) - y];
  const cell = Math.max(10, Math.ceil(Math.sqrt((width * height) / cells) / 5) * 5);
  const [columns, rows] = [Math.ceil(width / cell), Math.ceil(height / cell)];
  const clear = new Float32Array(columns * rows);
  const rings = [room.poly, ...room.holes];
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const p: Point = [x + (column + 0.5) * cell, y + (row + 0.5) * cell];
      if (!inRoom(room, p) || obstacles.some((rect) => inPolygon(rect, p))) continue;
      // one comes through a doorway however near its jambs are
      const doorway = doors.some((door) => Math.hypot(p[0] - door.p[0], p[1] - door.p[1]) < Math.max(door.w, 600));
      const walls = doorway ? Infinity : Math.min(...rings.map((ring) => edgeDistance(ring, p)));
      const things = obstacles.reduce((least, rect) => Math.min(least, edgeDistance(rect, p)), Infinity);
      // the middle of a cell lies up to half a cell off the true line
      clear[row * columns + column] = Math.min(5000, 2 * Math.min(walls, things) + cell);
    }
  }
  return { x, y, cell, columns, rows, clear };
}

/// The widest way from a cell to each other one: the widest are followed first.
export function widest({ columns, rows, clear }: Grid, start: number): Float32Array {
  const best = new Float32Array(columns * rows).fill(-1);
  if (!(clear[start] > 0)) return best;
  // cells by the width that reached them, in steps of 10 mm
  const queue: number[][] = [];
  const push = (at: number, width: number) => {
    best[at] = width;
    (queue[Math.floor(width / 10)] ??= []).push(at);
  };
  push(start, clear[start]);
  for (let step = queue.length - 1; step >= 0; step--) {
    const cells = queue[step] ?? [];
    for (let at = cells.pop(); at !== undefined; at = cells.pop()) {
      if (Math.floor(best[at] / 10) !== step) continue;
      const [column, row] = [at % columns, Math.floor(at / columns)];
      for (let dy = -1; dy <= 1; dy++) {
        for (let dx = -1; dx <= 1; dx++) {
          const [c, r] = [column + dx, row + dy];
          if (c < 0 || r < 0 || c >= columns || r >= rows) continue;
          const next = r * columns + c;
          const width = Math.min(best[at], clear[next]);
          if (width > 0 && width > best[next]) push(next, width);
        }
      }
    }
  }
  return best;
}

/// The first cell of the room behind a door.
export function doorStart({ x, y, cell, columns, rows, clear }: Grid, { p }: FitDoor): number {
  let [found, least] = [-1, 600];
  const reach = Math.ceil(600 / cell);
  const [column, row] = [Math.floor((p[0] - x) / cell), Math.floor((p[1] - y) / cell)];
  for (let r = Math.max(0, row - reach); r <= Math.min(rows - 1, row + reach); r++) {
    for (let c = Math.max(0, column - reach); c <= Math.min(columns - 1, column + reach); c++) {
      const away = Math.hypot(x + (c + 0.5) * cell - p[0], y + (r + 0.5) * cell - p[1]);
      if (clear[r * columns + c] > 0 && away < least) [found, least] = [r * columns + c, away];
    }
  }
  return found;
}

const BEFORE = 450; // mm from its front, where one stands at a piece

// ---- a room

export interface FitOptions {
  walk?: number;
  clearances?: Record<string, number>; // by id of the piece
}

export function fitRows(room: FitRoom, doors: readonly FitDoor[], given: readonly FitPiece[], { walk = WALK, clearances = {} }: FitOptions = {}): FitRow[] {
  const pieces = given.map((piece) => facingRoom(room, piece));
  const solid = pieces.filter(isSolid);
  const grid = doors.length && solid.length ? wayGrid(room, solid.map(pieceRect), doors) : null;
  const reached = grid && doors.map((door) => doorStart(grid, door)).filter((start) => start >= 0).map((start) => widest(grid, start));
  return pieces.flatMap((piece): FitRow[] => {
    if (piece.h < FLAT) return [];
    const { id } = piece;
    const rect = pieceRect(piece);
    const rows: FitRow[] = [];
    const out = Math.round(stickOut(room, rect));
    // what is built against a wall may reach into its plaster
    rows.push({ id, check: 'inside', need: 0, got: out, ok: out <= 30, zone: rect });
    const need = clearances[id] ?? kindOf(piece)?.clear ?? GENERIC_CLEAR;
    if (need > 0) {
      const got = freeDepth(room, piece, pieces, need);
      rows.push({ id, check: 'front', need, got, ok: got >= need, zone: frontStrip(piece, need) });
    }
    for (const other of pieces) {
      if (other.id <= id || belong(piece, other)) continue;
      const depth = Math.round(overlapDepth(rect, pieceRect(other)));
      if (depth > 20) rows.push({ id, check: 'overlap', need: 0, got: depth, ok: false, other: other.id, zone: rect });
    }
    // nobody walks up to a bedside table or a lamp
    if (grid && reached?.length && !kindOf(piece)?.seat && (need > 0 || kindOf(piece)?.table)) {
      const front = frame(piece)(0, -piece.d / 2);
      let got = 0;
      for (const best of reached) {
        for (let at = 0; at < best.length; at++) {
          if (best[at] <= got) continue;
          const p = [grid.x + ((at % grid.columns) + 0.5) * grid.cell, grid.y + (Math.floor(at / grid.columns) + 0.5) * grid.cell];
          if (Math.hypot(p[0] - front[0], p[1] - front[1]) <= BEFORE + piece.w / 4) got = best[at];
        }
      }
      got = Math.round(Math.min(got, 5000));
      rows.push({ id, check: 'way', need: walk, got, ok: got >= walk });
    }
    if (doors.length && !kindOf(piece)?.parts) {
      const through = doors.map((door) => ({ door, pass: passesDoor(piece, door) })).sort((a, b) => (a.pass.over ?? 0) - (b.pass.over ?? 0))[0];
      rows.push({ id, check: 'door', need: 0, got: through.pass.over ?? 0, ok: through.pass.ok, door: through.door.label });
    }
    return rows;
  });
}

export function fitProblems(rows: readonly FitRow[], { id: room = 'room', label, t }: { id?: string; label(id: string): string; t(key: string, values?: Record<string, unknown>): string }): GivenProblem[] {
  return rows.filter(({ ok }) => !ok).map(({ id, check, need, got, door = '', other }) => {
    const vars = { piece: label(id), need: lenMark(need, getDisplayUnits()), got: lenMark(got, getDisplayUnits()), door, other: other ? label(other) : '' };
    return {
      id: ['fit', room, id, check, ...(other ? [other] : [])].join(':'),
      code: `fit.${check}`,
      severity: 'note',
      msg: { key: `mw64.p.${check}`, vars },
      text: t(`mw64.p.${check}`, vars),
      about: [{ kind: 'element', id, label: label(id) }],
    };
  });
}

// ---- where something else would fit

const STEP = 100; // mm along the walls

/// The place along a wall with the most room in front; a step for each edge of the room.
export function* whatIf(room: FitRoom, doors: readonly FitDoor[], windows: readonly FitWindow[], pieces: readonly FitPiece[], size: Pick<FitPiece, 'w' | 'd' | 'h'>): Generator<void, FitPiece | null> {
  const others = pieces.filter(({ h }) => h >= FLAT);
  const rects = others.map(pieceRect);
  let best: { piece: FitPiece; free: number } | null = null;
  const turn = room.poly.reduce((sum, [x, y], i) => sum + x * room.poly[(i + 1) % room.poly.length][1] - y * room.poly[(i + 1) % room.poly.length][0], 0) > 0 ? 1 : -1;
  for (const [i, a] of room.poly.entries()) {
    yield;
    const b = room.poly[(i + 1) % room.poly.length];
    const way = unit(sub(b, a));
    const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
    if (!way || length < size.w) continue;
    const inward: Point = [-way[1] * turn, way[0] * turn];
    const rot = (Math.atan2(inward[0], -inward[1]) * 180) / Math.PI;
    for (let s = size.w / 2; s <= length - size.w / 2 + 1; s += STEP) {
      const [x, y] = [0, 1].map((axis) => a[axis] + way[axis] * s + inward[axis] * (size.d / 2 + 1));
      const piece: FitPiece = { id: '', label: '', x, y, rot, ...size };
      const rect = pieceRect(piece);
      const near = (p: Point, within: number) => inPolygon(rect, p) || edgeDistance(rect, p) < within;
      if (!fits(room, rect) || rects.some((other) => overlapDepth(rect, other) > 0)) continue;
      if (doors.some(({ p, w }) => near(p, Math.max(600, w))) || windows.some(({ p, w, sill }) => size.h > sill && near(p, w / 2))) continue;
      const free = freeDepth(room, piece, others, 2000);
      if (free >= GENERIC_CLEAR && (!best || free > best.free)) best = { piece, free };
    }
  }
  return best?.piece ?? null;
}
