/*
 * Takes one wall with a gabled top through cuts, rejoining, moves and a new height, and checks
 * that its top line keeps its place in the building. Before each test a fresh building gets a wall
 * of 6000 along x, and then its shape. The tests change it by operations and read the walls back
 * from the model, so an expectation covers what was written, not what was passed in. Stations
 * count from a wall's own start, which is why pieces begin again at 0.
 */
import { beforeEach, expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { courseWall, deleteWallSegment, divideWall, rejoinPieces, splitWall } from './cut-ops';
import { setWallShape } from './shapes/shape-ops';
import type { ProfilePoint, WallShape } from './wall';
import { readWalls, WALL_PSET } from './wall-model';
import { changeWall, drawWalls } from './wall-ops';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
/**
 * Sorted by the x of their starts, so that index 0 is the leftmost piece after a cut.
 */
const walls = () => readWalls(house.w(), house.levels()[0].id).sort((v, w) => v.a[0] - w.a[0]);
const top = (i = 0) => walls()[i].shape?.profile?.top?.map((point) => point.map(Math.round));
/**
 * Both slopes rise 1500 over 3000, so station 2000 lies at 2500 + 2000 / 2 = 3500.
 */
const gable: ProfilePoint[] = [[0, 2500], [3000, 4000], [6000, 2500]];

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [6000, 0] }], height: 2500 }));
  run(setWallShape(walls()[0].guid, { profile: { top: gable, bottom: null }, slant: [3] }));
});

test('pieces keep their part of the shape, and are the same wall again when they are rejoined', () => {
  run(splitWall(walls()[0].guid, { s: 2000 }));
  expect([top(0), top(1)]).toEqual([[[0, 2500], [2000, 3500]], [[0, 3500], [1000, 4000], [4000, 2500]]]);
  expect(walls()[1].shape?.slant).toEqual([3]);
  // The cut left a point at 2000 in both pieces. It lies on a straight slope, so it must be gone
  // from the joined line.
  run(rejoinPieces(walls().map((wall) => wall.guid)));
  expect(top()).toEqual(gable);
  // Two steps back, one for the rejoining and one for the split.
  house.editor.undo();
  house.editor.undo();
  expect([walls().length, top()]).toEqual([1, gable]);
  run(divideWall(walls()[0].guid, { mode: 'count', n: 3 }));
  expect([top(0), top(1), top(2)]).toEqual([[[0, 2500], [2000, 3500]], [[0, 3500], [1000, 4000], [2000, 3500]], [[0, 3500], [2000, 2500]]]);
});

// When the start moves by -1000, each old station grows by 1000, and the new stretch before the
// old end is level at 2500. Moving both ends alike changes no station.
test.each([
  ['its start goes back', { a: [-1000, 0] }, [[0, 2500], [1000, 2500], [4000, 4000], [7000, 2500]]],
  ['its start comes in', { a: [1000, 0] }, [[0, 3000], [2000, 4000], [5000, 2500]]],
  ['its end comes in', { b: [4000, 0] }, [[0, 2500], [3000, 4000], [4000, 3500]]],
  ['it moves along its line', { a: [500, 0], b: [6500, 0] }, gable],
] as const)('a profile stays in place when %s, and can be changed again', (_, ends, expected) => {
  run(changeWall(walls()[0].guid, structuredClone(ends) as { a?: [number, number] }));
  expect(top()).toEqual(expected);
  run(setWallShape(walls()[0].guid, { slant: [5] } satisfies Partial<WallShape>));
});

test('a top line goes up with the height', () => {
  run(changeWall(walls()[0].guid, { height: 3000 }));
  expect(top()).toEqual(gable.map(([s, z]) => [s, z + 500]));
});

test('a removed segment leaves the shape of both rests', () => {
  run(deleteWallSegment(walls()[0].guid, 1000, 2000));
  expect([top(0), top(1)]).toEqual([[[0, 2500], [1000, 3000]], [[0, 3500], [1000, 4000], [4000, 2500]]]);
  // This cut begins at the wall's start, so one rest remains, from the ridge at 4000 down to 2500.
  run(deleteWallSegment(walls()[1].guid, 0, 1000));
  expect(top(1)).toEqual([[0, 4000], [3000, 2500]]);
});

test('courses of a tapered wall are all tapered', () => {
  run(setWallShape(walls()[0].guid, { profile: null, slant: null }));
  run(changeWall(walls()[0].guid, { taper: { ts: 200, te: 300 } }));
  run(courseWall(walls()[0].guid, { course: 1250 }));
  expect(walls().map(({ ts, te, a }) => [ts, te, a])).toEqual([[200, 300, walls()[0].a], [200, 300, walls()[0].a]]);
});

test('a wall that another program cut to a roof stays so when it is changed or divided', () => {
  run(setWallShape(walls()[0].guid, { slant: null }));
  // Without this property set the top line has to be told from what else the model holds of the
  // wall.
  const forget = () => house.w().run((w) => {
    const [set] = w.index.withText('IFCPROPERTYSET', 'Name', WALL_PSET);
    w.dropProduct([set]);
  });
  forget();
  expect(walls()[0]).toMatchObject({ foreign: true });
  run(changeWall(walls()[0].guid, { b: [7000, 0] }));
  expect(top()).toEqual([[0, 2500], [3000, 4000], [6000, 2500], [7000, 2500]]);
  house.editor.undo();
  run(splitWall(walls()[0].guid, { s: 3000 }));
  expect([top(0), top(1)]).toEqual([[[0, 2500], [3000, 4000]], [[0, 4000], [3000, 2500]]]);
});
