/// The pipe inside a room. The room is cut into squares of two lines each way; a tree through them has the pipe as its
/// outline, so that it is one closed line at an even spacing, whatever the room's shape.

export type Point = [x: number, y: number];
export type Box = readonly [x0: number, y0: number, x1: number, y1: number];

/// The lines of a room, evenly spaced: an even number each way, a square between two pairs.
export interface Weave {
  x0: number;
  y0: number;
  gx: number; // between lines
  gy: number;
  nx: number; // squares
  ny: number;
}

export interface Coil {
  line: Point[]; // closed, anticlockwise
  cells: number[]; // the squares that it goes round
}

/// Lines fill a width at a spacing that is met or undercut, and are never closer than `least`.
function linesIn(width: number, spacing: number, least: number): { n: number; gap: number } {
  let gaps = Math.max(1, Math.ceil(width / spacing - 1e-6));
  if (gaps % 2 === 0) gaps++;
  while (gaps > 1 && width / gaps < least) gaps -= 2;
  return { n: gaps + 1, gap: Math.min(width / gaps, 1.1 * spacing) };
}

export function weaveOf([x0, y0, x1, y1]: Box, spacing: number, least: number): Weave {
  const [across, up] = [linesIn(x1 - x0, spacing, least), linesIn(y1 - y0, spacing, least)];
  // what is left over lies half on each side
  const [restX, restY] = [x1 - x0 - (across.n - 1) * across.gap, y1 - y0 - (up.n - 1) * up.gap];
  return { x0: x0 + restX / 2, y0: y0 + restY / 2, gx: across.gap, gy: up.gap, nx: across.n / 2, ny: up.n / 2 };
}

export const boxOfCell = ({ x0, y0, gx, gy, nx }: Weave, cell: number): Box => {
  const [i, j] = [cell % nx, Math.floor(cell / nx)];
  return [x0 + 2 * i * gx, y0 + 2 * j * gy, x0 + (2 * i + 1) * gx, y0 + (2 * j + 1) * gy];
};

/// The squares in sets that hang together, the largest first.
export function connected({ nx }: Weave, cells: ReadonlySet<number>): number[][] {
  const left = new Set(cells);
  const found: number[][] = [];
  for (const first of cells) {
    if (!left.delete(first)) continue;
    const all = [first];
    for (const cell of all) {
      const i = cell % nx;
      for (const next of [i > 0 ? cell - 1 : -1, i + 1 < nx ? cell + 1 : -1, cell - nx, cell + nx]) if (left.delete(next)) all.push(next); // it grows while it is walked
    }
    found.push(all);
  }
  return found.sort((a, b) => b.length - a.length);
}

/// The pipe round some connected squares. Its long lines run along `axis`, and hang together on one side or the other.
export function coilRound(weave: Weave, cells: readonly number[], axis: 0 | 1, far = false): Coil | null {
  const { nx, x0, y0, gx, gy } = weave;
  const held = new Set(cells);
  const own = new Map(cells.map((cell) => [cell, cell]));
  const root = (cell: number): number => {
    let at = cell;
    while (own.get(at) !== at) at = own.get(at)!;
    return at;
  };
  const links = new Set<string>();
  const key = (a: number, b: number) => (a < b ? `${a},${b}` : `${b},${a}`);
  const link = (a: number, b: number) => {
    if (!held.has(b) || (Math.abs(a - b) === 1 && Math.floor(a / nx) !== Math.floor(b / nx)) || root(a) === root(b)) return;
    own.set(root(a), root(b));
    links.add(key(a, b));
  };
  // rows first, then one way from each to the next, on one side
  const sorted = [...cells].sort((a, b) => (axis === 0 ? a % nx - (b % nx) || a - b : a - b));
  const [ahead, aside] = axis === 0 ? [1, nx] : [nx, 1];
  for (const cell of sorted) link(cell, cell + ahead);
  for (const cell of far ? sorted.reverse() : sorted) link(cell, cell + aside);

  // corners of a square: 0 low left, 1 low right, 2 high right, 3 high left
  const next = new Map<string, string[]>();
  const node = (cell: number, corner: number) => `${cell}:${corner}`;
  const edge = (a: string, b: string) => {
    next.set(a, [...(next.get(a) ?? []), b]);
    next.set(b, [...(next.get(b) ?? []), a]);
  };
  for (const cell of cells) {
    const joined = (other: number) => links.has(key(cell, other));
    const [right, up] = [joined(cell + 1) && (cell + 1) % nx !== 0, joined(cell + nx)];
    if (right) {
      edge(node(cell, 1), node(cell + 1, 0));
      edge(node(cell, 2), node(cell + 1, 3));
    } else edge(node(cell, 1), node(cell, 2));
    if (up) {
      edge(node(cell, 3), node(cell + nx, 0));
      edge(node(cell, 2), node(cell + nx, 1));
    } else edge(node(cell, 3), node(cell, 2));
    if (!(cell % nx !== 0 && joined(cell - 1))) edge(node(cell, 0), node(cell, 3));
    if (!joined(cell - nx)) edge(node(cell, 0), node(cell, 1));
  }
  const start = node(Math.min(...cells), 0);
  const walk = [start];
  for (let [before, at] = ['', start]; ; ) {
    const to = next.get(at)!.find((other) => other !== before) ?? '';
    if (!to || to === start) break;
    walk.push(to);
    [before, at] = [at, to];
    if (walk.length > 4 * cells.length) return null;
  }
  if (walk.length !== 4 * cells.length) return null;
  const line = walk.map((name): Point => {
    const [cell, corner] = name.split(':').map(Number);
    const [i, j] = [cell % nx, Math.floor(cell / nx)];
    return [x0 + (2 * i + (corner === 1 || corner === 2 ? 1 : 0)) * gx, y0 + (2 * j + (corner > 1 ? 1 : 0)) * gy];
  });
  const corners = line.filter((p, i) => {
    const [a, b] = [line[(i + line.length - 1) % line.length], line[(i + 1) % line.length]];
    return Math.abs((p[0] - a[0]) * (b[1] - p[1]) - (p[1] - a[1]) * (b[0] - p[0])) > 1e-6;
  });
  const area = corners.reduce((sum, [x, y], i) => {
    const [bx, by] = corners[(i + 1) % corners.length];
    return sum + x * by - bx * y;
  }, 0);
  return { line: area > 0 ? corners : corners.reverse(), cells: [...cells] };
}

export const lengthOfCoil = ({ line }: Coil): number => line.reduce((sum, [x, y], i) => sum + Math.hypot(line[(i + 1) % line.length][0] - x, line[(i + 1) % line.length][1] - y), 0);
