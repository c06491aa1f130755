/// The printed legend: each part's outline and reference, kept off everything that is soldered.

import { Grid } from '../geometry/grid';
import { along, boxCorners, boxOf, distance, grownBox, inPolygon, sub, type Box, type Point } from '../geometry/plane';
import { partToBoard, type Board, type Side } from '../board/board';
import { primitiveBox, toPrimitive, type Primitive } from '../board/copper';

export const LEGEND_WIDTH = 0.15;
const HEIGHT = 1; // of letters
const STEP = 0.05; // how finely lines are cut at pads

/// Lines on one side of the board, in board coordinates.
export function legendOf(board: Board, side: Side): Point[][] {
  const pads = board.parts.flatMap((part) => part.pads.map((pad) => board.padWorld(part, pad)).filter(({ drill }) => drill || part.side === side));
  const room = board.rules.maskMargin + LEGEND_WIDTH / 2;
  const shapes = pads.map(({ prim }) => prim);
  const grid = Grid.of(shapes.map((prim) => grownBox(primitiveBox(prim), room)), 4);
  return board.parts
    .filter((part) => part.side === side)
    .flatMap((part) => {
      const outline = part.silk.map((line) => line.map((p) => partToBoard(part, p)));
      const own = part.pads.map((pad) => board.padWorld(part, pad).prim);
      const label = part.label ?? part.ref;
      return [...outline, ...lettersAt(label, labelPlace([part.x, part.y], boxOf(board.courtyardWorld(part)), label, own), side === 'bottom')];
    })
    .flatMap((line) => clear(line, shapes, grid, room));
}

/// In the middle of a part when that is free of pads, else above it.
function labelPlace([x, y]: Point, [x0, , x1, y1]: Box, label: string, pads: readonly Primitive[]): Point {
  const half: Point = [(label.length * HEIGHT) / 2, HEIGHT];
  const inside = boxCorners([x - half[0], y - half[1], x + half[0], y + half[1]]);
  const taken = 2 * half[0] > x1 - x0 || pads.some((prim) => inside.some((corner) => toPrimitive(corner, prim) === 0) || boxCorners(primitiveBox(prim)).some((corner) => inPolygon(inside, corner)));
  return taken ? [(x0 + x1) / 2, y1 + 0.2 + HEIGHT / 2] : [x, y];
}

/// The parts of a line that keep off pads.
function clear(line: readonly Point[], shapes: readonly Primitive[], grid: Grid, room: number): Point[][] {
  const taken = (p: Point): boolean => {
    let hit = false;
    grid.near([...p, ...p], (i) => (hit ||= toPrimitive(p, shapes[i]) < room));
    return hit;
  };
  const runs: Point[][] = [[]];
  const add = (p: Point) => (taken(p) ? runs.push([]) : runs[runs.length - 1].push(p));
  line.forEach((to, i) => {
    if (i) {
      const from = line[i - 1];
      const steps = Math.ceil(distance(from, to) / STEP);
      for (let k = 1; k < steps; k++) add(along(from, sub(to, from), k / steps));
    }
    add(to);
  });
  return runs.map((run) => joined(run, line)).filter((run) => run.length > 1);
}

/// A run by its ends and the line's own corners between them.
function joined(run: readonly Point[], corners: readonly Point[]): Point[] {
  return run.filter((p, i) => i === 0 || i === run.length - 1 || corners.includes(p));
}

/// A text's strokes, centred on a place.
export function lettersAt(text: string, [x, y]: Point, mirrored = false, height = HEIGHT): Point[][] {
  const k = height / 6;
  const advance = 6 * k;
  const start = -(text.length * advance - 2 * k) / 2;
  return [...text.toUpperCase()].flatMap((letter, i) =>
    (LETTERS[letter] ?? '0006464000').split(' ').map((stroke) =>
      Array.from({ length: stroke.length / 2 }, (_, n): Point => {
        const px = start + i * advance + Number(stroke[2 * n]) * k;
        return [x + (mirrored ? -px : px), y + (Number(stroke[2 * n + 1]) - 3) * k];
      }),
    ),
  );
}

// strokes as pairs of digits, on a field of 4 by 6; what is missing is a box
const LETTERS: Record<string, string> = {
  ' ': '00', '-': '1333', _: '0040', '.': '2021', '+': '1333 2224', '/': '0046', ':': '2122 2425',
  A: '0004264440 0242', B: '00063645443303 3342413000', C: '4536160501103041', D: '00062644422000', E: '46060040 0333', F: '460600 0333',
  G: '45361605011030414323', H: '0006 4046 0343', I: '1030 2026 1636', J: '4641301001', K: '0006 4602 1340', L: '060040', M: '0006234640', N: '00064046',
  O: '100105163645413010', P: '00063645443303', Q: '100105163645413010 2240', R: '00063645443303 2340', S: '453616050413334241301001', T: '0646 2620',
  U: '060110304146', V: '062046', W: '0610243046', X: '0046 0640', Y: '062346 2320', Z: '06460040',
  0: '100105163645413010 0145', 1: '152620 1030', 2: '05163645440040', 3: '05163645443313 334241301001', 4: '30360242', 5: '460603334241301001',
  6: '4536160501103041423303', 7: '064610', 8: '13040516364544331302011030414233', 9: '4313040516364541301001',
};
