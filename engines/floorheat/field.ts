/// The floor between the manifold and the rooms as a field of small squares, each wide enough for the two pipes of a lead.
/// Leads go through doors where they can, through walls where they must, and along the walls of rooms that they only pass.

import type { Point } from './coil';

export const CELL = 100; // mm
export const LEAD = 50; // mm between the two pipes of a lead
const LEG = 3; // squares between two turns, so that the inner pipe has room for its bends
const TURN = 4; // squares of detour that a turn is worth

/// Right, down, left, up: each next one is a clockwise quarter turn.
export const DIRS: readonly Point[] = [[1, 0], [0, -1], [-1, 0], [0, 1]];

export const BLOCKED = 255;

export interface Field {
  x0: number; // middle of the first square
  y0: number;
  nx: number;
  ny: number;
  price: Uint8Array; // of each square, BLOCKED for none
}

export const middleOf = ({ x0, y0, nx }: Field, cell: number): Point => [x0 + (cell % nx) * CELL, y0 + Math.floor(cell / nx) * CELL];

export function cellAt({ x0, y0, nx, ny }: Field, [x, y]: Point): number {
  const [i, j] = [Math.round((x - x0) / CELL), Math.round((y - y0) / CELL)];
  return i < 0 || j < 0 || i >= nx || j >= ny ? -1 : j * nx + i;
}

export function step({ nx, ny }: Field, cell: number, direction: number): number {
  const [dx, dy] = DIRS[direction];
  const [i, j] = [(cell % nx) + dx, Math.floor(cell / nx) + dy];
  return i < 0 || j < 0 || i >= nx || j >= ny ? -1 : j * nx + i;
}

/// All squares whose middles lie in a box.
export function eachIn(field: Field, [x0, y0, x1, y1]: readonly [number, number, number, number], tell: (cell: number) => void): void {
  const range = (from: number, to: number, first: number, count: number) => [Math.max(0, Math.ceil((from - first) / CELL)), Math.min(count - 1, Math.floor((to - first) / CELL))];
  const [[i0, i1], [j0, j1]] = [range(x0, x1, field.x0, field.nx), range(y0, y1, field.y0, field.ny)];
  for (let j = j0; j <= j1; j++) for (let i = i0; i <= i1; i++) tell(j * field.nx + i);
}

export interface Lead {
  cells: number[]; // from the manifold on
  headings: number[]; // the direction of travel into each
  price: number;
}

/// The cheapest way from a square to a goal. `goal` is asked for squares that are reached with a long enough last leg.
export function findLead(field: Field, from: number, heading: number, goal: (cell: number, heading: number) => boolean): Lead | null {
  const { price } = field;
  const states = price.length * 4;
  const cost = new Float32Array(states).fill(Infinity);
  const before = new Int32Array(states).fill(-1);
  const queue: number[][] = [[from * 4 + heading]];
  cost[from * 4 + heading] = 0;
  for (let now = 0; now < queue.length; now++) {
    // prices are whole numbers, so that states wait in rows by their price
    for (const state of queue[now] ?? []) {
      if (cost[state] !== now) continue;
      const [cell, way] = [state >> 2, state & 3];
      if (goal(cell, way)) return trace(field, before, state, now);
      for (const turn of [0, 1, 3]) {
        const to = (way + turn) & 3;
        let [at, sum] = [cell, turn ? TURN : 0];
        for (let leg = turn ? LEG : 1; leg && at >= 0; leg--) {
          at = step(field, at, to);
          if (at >= 0 && price[at] === BLOCKED) at = -1;
          if (at >= 0) sum += price[at];
        }
        if (at < 0) continue;
        const next = at * 4 + to;
        if (now + sum >= cost[next]) continue;
        cost[next] = now + sum;
        before[next] = state;
        (queue[now + sum] ??= []).push(next);
      }
    }
    queue[now] = [];
  }
  return null;
}

function trace(field: Field, before: Int32Array, end: number, price: number): Lead {
  const states: number[] = [];
  for (let state = end; state >= 0; state = before[state]) states.push(state);
  states.reverse();
  const lead: Lead = { cells: [states[0] >> 2], headings: [states[0] & 3], price };
  for (const state of states.slice(1)) {
    for (let cell = lead.cells[lead.cells.length - 1]; cell !== state >> 2; ) {
      cell = step(field, cell, state & 3);
      lead.cells.push(cell);
      lead.headings.push(state & 3);
    }
  }
  return lead;
}

/// The corners of a lead's flow pipe, on the left of its way, and of its return pipe.
export function offsets(field: Field, { cells, headings }: Lead): { flow: Point[]; ret: Point[] } {
  const flow: Point[] = [];
  const ret: Point[] = [];
  const left = (heading: number): Point => [-DIRS[heading][1], DIRS[heading][0]];
  cells.forEach((cell, i) => {
    const out = headings[i + 1] ?? headings[i];
    if (i && i < cells.length - 1 && out === headings[i]) return;
    const [x, y] = middleOf(field, cell);
    const [a, b] = [left(headings[i]), left(out)];
    const by: Point = out === headings[i] ? a : [a[0] + b[0], a[1] + b[1]];
    flow.push([x + (by[0] * LEAD) / 2, y + (by[1] * LEAD) / 2]);
    ret.push([x - (by[0] * LEAD) / 2, y - (by[1] * LEAD) / 2]);
  });
  return { flow, ret };
}
