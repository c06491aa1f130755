/*
 * Checks the board model from its defaults through saving and reading back to the shapes of its
 * copper. Several tests start from `full`, which fills every list but the cutouts and makes a new
 * board at each call, so a test may change its own. The rest use small boards or bare primitives
 * whose expected numbers can be worked out by hand.
 */
import { expect, test } from 'vitest';
import type { Point } from '../geometry/plane';
import { Board, EXAMPLE_RULES } from './board';
import { disc, gap, type Primitive } from './copper';
import { footprint } from './footprints';
import { readBoard } from './read';

const square: Primitive = { k: 'poly', pts: [[0, 0], [2, 0], [2, 2], [0, 2]], r: 0 };

function full(): Board {
  // Four layers are needed for `In1.Cu` below, and `own` is a rule outside the example set that
  // must survive saving.
  const board = new Board({ name: 'Full', copper: 4, rules: { clearance: 0.15, own: 7 } });
  // Pad 3 has an empty net name, which must not turn up among the board's nets.
  board.addPart('U1', footprint('SOIC-8')!, { x: 20, y: 20, rot: 90, padNets: { 1: 'A', 2: 'B', 3: '' }, height: 1.75, kind: 'OPAMP' });
  board.addPart('J1', footprint('HDR-1x6')!, { x: 40, y: 20, side: 'bottom', locked: true, value: 'x', part: 'Y' });
  // `addTrack` returns the stored track itself, so the flag lands on the board.
  board.addTrack('A', 'F.Cu', 0.2, [[1, 1], [2, 1], [3, 2]]).hand = true;
  board.addTrack('A', 'In1.Cu', 0.2, [[1, 1], [2, 1]]);
  board.addVia('A', 3, 2, 0.3, 0.6);
  board.zones.push({ net: 'A', layer: 'B.Cu', poly: [[1, 1], [9, 1], [9, 9]], clearance: 0.3 });
  board.addHole(5, 5, 3.2, false, 'M1');
  board.addHole(45, 5, 3.2);
  board.addKeepout('route', [[30, 30], [35, 30], [35, 35]], { side: 'top' });
  return board;
}

test('a new board', () => {
  const { name, outline, copper, layers, thickness, rules } = new Board();
  expect({ name, outline, copper, layers, thickness, rules }).toEqual({
    name: 'board', outline: [[0, 0], [50, 0], [50, 40], [0, 40]], copper: 2, layers: ['F.Cu', 'B.Cu'], thickness: 1.6, rules: EXAMPLE_RULES,
  });
});

test('a saved board reads back unchanged', () => {
  const board = full();
  // The key `cutouts` is written only when there are some, so a board without them ends with
  // `keepouts`.
  expect(Object.keys(board.toJSON()).at(-1)).toBe('keepouts');
  board.cutouts.push([[12, 3], [18, 3], [18, 7]]);
  expect(Object.keys(board.toJSON()).at(-1)).toBe('cutouts');
  const text = JSON.stringify(board);
  const { board: back, problems } = readBoard(text);
  expect(problems).toEqual([]);
  // Comparing text rather than objects also holds the order of the keys.
  expect(JSON.stringify(back)).toBe(text);
  // The nets are not written to the file, so reading has to gather them again from what uses them.
  expect([...back!.nets]).toEqual(['A', 'B']);
});

test('what is no board file gives no board, bad entries are left out', () => {
  for (const input of ['', '{', '[]', null, { format: 'other' }]) expect(readBoard(input)).toMatchObject({ board: null, problems: [{ id: 'pcb:board.format' }] });
  const raw = JSON.parse(JSON.stringify(full()));
  // One track on an unknown layer and one entry that is no object: two dropped.
  raw.tracks.push({ net: 'A', layer: 'nowhere', width: 1, pts: [[0, 0], [1, 1]] }, 5);
  raw.parts.push(raw.parts[0]);
  // Too few points, then a coordinate that is no number; only the third outline stays, with its
  // extra number cut off. These losses are not among the reported problems.
  raw.cutouts = [[[0, 0], [1, 1]], [[0, 0], [1, 0], [1, null]], [[0, 0, 9], [1, 0], [1, 1]]];
  const { board, problems } = readBoard(raw);
  expect([board!.tracks.length, board!.parts.length, board!.cutouts]).toEqual([2, 2, [[[0, 0], [1, 0], [1, 1]]]]);
  expect(problems.map(({ key, dropped }) => [key, dropped])).toEqual([['parts', 1], ['tracks', 2]]);
});

test('copper objects and holes are named by their places', () => {
  const board = full();
  const items = board.items();
  // Three points make two segments, so the first track gives `track0.0` and `track0.1`; a via lies
  // on all four layers.
  expect(items.filter(({ kind }) => kind !== 'pad').map(({ id, layers }) => [id, layers.length])).toEqual([
    ['track0.0', 1], ['track0.1', 1], ['track1.0', 1], ['via0', 4], ['zone0', 1],
  ]);
  // U1's eight pads take places 0 to 7, so J1 begins at 8.
  expect(items.slice(7, 9).map(({ id }) => id)).toEqual(['U1.8', 'J1.1']);
  // The surface pads of U1 have no drill, so the header's six pins come first. Holes are named by
  // place even where they carry an id such as `M1`.
  expect(board.drills().slice(5).map(({ id, plated }) => [id, plated])).toEqual([['J1.6', true], ['via0', true], ['hole0', false], ['hole1', false]]);
});

test('parts refuse a taken reference and keep sound values', () => {
  const board = new Board();
  const part = board.addPart('R1', footprint('R0805')!, { height: -2, kind: 'x'.repeat(40) });
  expect([part.height, part.kind]).toEqual([0, 'x'.repeat(32)]);
  expect(() => board.addPart('R1', footprint('R0805')!)).toThrow('R1');
  // The reference is checked before anything is stored, so a refusal leaves the list as it was.
  expect(board.parts).toHaveLength(1);
  // An unknown kind or side falls back to `place` and `both`, and a negative height to 0.
  expect(board.addKeepout('odd', [], { side: 'left', height: -1 })).toEqual({ id: 'K1', kind: 'place', side: 'both', height: 0, poly: [] });
});

test('a part on the bottom is seen from behind', () => {
  const board = new Board();
  const pads = [{ num: '1', shape: 'rect', x: 2, y: 1, w: 1, h: 0.5, rot: 30 } as const];
  const place = (side: 'top' | 'bottom', rot: number) => {
    const part = board.addPart(`${side}${rot}`, { name: 'x', pads: [...pads], courtyard: [0, 0, 1, 1] }, { x: 10, y: 10, side, rot });
    const { x, y, rot: turned, layers } = board.padWorld(part, part.pads[0]);
    return [x, y, turned, layers[0]];
  };
  // Bottom at 90: (2, 1) is mirrored to (-2, 1), turned to (-1, -2) and lands on (9, 8). The pad's
  // own 30 counts backwards there, giving 90 - 30 = 60.
  expect([place('top', 0), place('top', 90), place('bottom', 0), place('bottom', 90)]).toEqual([
    [12, 11, 30, 'F.Cu'], [9, 12, 120, 'F.Cu'], [8, 11, 330, 'B.Cu'], [9, 8, 60, 'B.Cu'],
  ]);
});

// The rod's edge is at 3 - 0.25 = 2.75, so 0.75 from the square's side at 2. The squares' nearest
// corners, (2, 2) and (5, 6), are 3 and 4 apart, hence 5.
test.each<[string, Primitive, Primitive, number]>([
  ['discs that overlap', disc([0, 0], 0.2), disc([0.3, 0], 0.2), 0],
  ['discs apart', disc([0, 0], 0.2), disc([1, 0], 0.2), 0.6],
  ['rods that cross', { k: 'cap', a: [-1, 0], b: [1, 0], r: 0 }, { k: 'cap', a: [0, -1], b: [0, 1], r: 0 }, 0],
  ['a rod beside a square', { k: 'cap', a: [3, -5], b: [3, 5], r: 0.25 }, square, 0.75],
  ['a disc within a square', disc([1, 1], 0.1), square, 0],
  ['squares corner to corner', square, { k: 'poly', pts: square.pts.map(([x, y]): Point => [x + 5, y + 6]), r: 0 }, 5],
])('the gap between %s', (_, a, b, found) => {
  expect(gap(a, b)).toBeCloseTo(found, 9);
  expect(gap(b, a)).toBeCloseTo(found, 9);
});
