/// Where the names of rooms stand. In the middle, unless something is drawn there, such as a stair: then in the widest
/// spot that is free. A name is wider than high, and so are the spots that are looked for.

import { inPolygon, type Box, type Point } from '../../../base/plane';
import { boxOfNumbers } from '../canvas/paths';
import type { PlanScene, SceneArc, SceneRoom } from './scene';

const SHAPE = 2.4; // a label's width by its height
const CELLS = 700; // that a room is looked through in
const ENOUGH = 380; // mm free above and below the middle, for a name at usual scales

const boxes = new WeakMap<readonly number[], Box>();
const boxOf = (segs: readonly number[]): Box => {
  let box = boxes.get(segs);
  if (!box) boxes.set(segs, (box = boxOfNumbers(segs)));
  return box;
};
const kept = new WeakMap<SceneRoom['poly'], { drawn: readonly (readonly number[])[]; at: Point }>();

/// The rooms with their names in free spots.
export function placeNames({ rooms, cut, below, symbols }: Pick<PlanScene, 'rooms' | 'cut' | 'below' | 'symbols'>): SceneRoom[] {
  const drawn = [
    ...[...cut, ...below].map(({ segs }) => segs),
    ...symbols.flatMap(({ lines = [], thin = [], arcs = [] }) => [...lines, ...thin, ...arcs.map(chords)]),
  ].flatMap((segs) => (segs.length ? [{ segs, box: boxOf(segs) }] : []));
  return rooms.map((room) => {
    const own = boxOfNumbers(room.poly.flat());
    const inside = drawn.filter(({ box }) => box.x0 < own.x1 && own.x0 < box.x1 && box.y0 < own.y1 && own.y0 < box.y1).map(({ segs }) => segs);
    const known = kept.get(room.poly);
    if (known && known.drawn.length === inside.length && known.drawn.every((segs, i) => same(segs, inside[i]))) return { ...room, at: known.at };
    const at = freeSpot(room, inside);
    kept.set(room.poly, { drawn: inside, at });
    return { ...room, at };
  });
}

/// Symbols are often made anew, and say the same.
const same = (a: readonly number[], b: readonly number[]) => a === b || (a.length === b.length && a.length <= 64 && a.every((value, i) => value === b[i]));

function chords({ c, r, a0, a1 }: SceneArc): number[] {
  const at = (k: number) => [c[0] + r * Math.cos(a0 + ((a1 - a0) * k) / 6), c[1] + r * Math.sin(a0 + ((a1 - a0) * k) / 6)];
  return [0, 1, 2, 3, 4, 5].flatMap((k) => [...at(k), ...at(k + 1)]);
}

/// The room is laid out in cells of a label's shape; each learns how many cells round it are free.
export function freeSpot({ poly, holes = [], at }: Pick<SceneRoom, 'poly' | 'holes' | 'at'>, drawn: readonly (readonly number[])[]): Point {
  const { x0, y0, x1, y1 } = boxOfNumbers(poly.flat());
  const high = Math.sqrt(((x1 - x0) * (y1 - y0)) / (SHAPE * CELLS));
  if (!(high > 0)) return at;
  const wide = high * SHAPE;
  const [nx, ny] = [Math.ceil((x1 - x0) / wide) + 2, Math.ceil((y1 - y0) / high) + 2]; // with a border that is taken
  const middle = (i: number, j: number): Point => [x0 + (i - 0.5) * wide, y0 + (j - 0.5) * high];
  const free = new Uint16Array(nx * ny);
  for (let j = 1; j < ny - 1; j++) {
    for (let i = 1; i < nx - 1; i++) {
      const p = middle(i, j);
      if (inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p))) free[j * nx + i] = 0xffff;
    }
  }
  for (const segs of drawn) {
    for (let k = 0; k + 3 < segs.length; k += 4) {
      const [px, py, qx, qy] = [(segs[k] - x0) / wide + 1, (segs[k + 1] - y0) / high + 1, (segs[k + 2] - x0) / wide + 1, (segs[k + 3] - y0) / high + 1];
      const steps = Math.min(4 * (nx + ny), Math.ceil(Math.max(Math.abs(qx - px), Math.abs(qy - py)) * 2)) || 1;
      for (let step = 0; step <= steps; step++) {
        const [i, j] = [Math.floor(px + ((qx - px) * step) / steps), Math.floor(py + ((qy - py) * step) / steps)];
        if (i >= 0 && j >= 0 && i < nx && j < ny) free[j * nx + i] = 0;
      }
    }
  }
  // twice over the cells gives each its distance to the nearest that is taken
  const around = [-nx - 1, -nx, -nx + 1, -1];
  const pass = (from: number, to: number, way: 1 | -1) => {
    for (let cell = from; cell !== to; cell += way) {
      if (!free[cell]) continue;
      for (const by of around) free[cell] = Math.min(free[cell], free[cell + by * way] + 1);
    }
  };
  pass(0, nx * ny, 1);
  pass(nx * ny - 1, -1, -1);

  const centre = Math.floor((at[1] - y0) / high + 1) * nx + Math.floor((at[0] - x0) / wide + 1);
  if (free[centre] * high >= ENOUGH) return at;
  let best = centre;
  const off = (cell: number) => Math.hypot((cell % nx) - (centre % nx), Math.floor(cell / nx) - Math.floor(centre / nx));
  for (let cell = 0; cell < nx * ny; cell++) {
    if (free[cell] > free[best] || (free[cell] === free[best] && off(cell) < off(best))) best = cell;
  }
  return free[best] > free[centre] ? middle(best % nx, Math.floor(best / nx)) : at;
}
