/*
 * Checks the rules for names, free places and footprints on small made-up data, and then runs the
 * whole operation on a sample model. The first four tests need no model, since those functions
 * take plain sets, maps and arrays. The last one follows a building from its levels to its walls,
 * through undo and redo.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import type { ModelBatch } from '../../model/types';
import { readWalls } from '../../walls/wall-model';
import { newBuildingOp } from './building-op';
import { buildingsOf, footprintsFrom, refusal, storeyNames, suggestOffset, uniqueBuildingName } from './buildings';

/**
 * Anticlockwise, 10 by 8 metres, the same size as SHELL.
 */
const square: Point[] = [[0, 0], [10_000, 0], [10_000, 8000], [0, 8000]];
const house = new Map([['a', { name: 'House', hull: square }]]);

// The first case skips 3 although it is written in lower case with a space behind it. The second
// shows that a blank wish becomes "Building" and is then numbered.
test('names that nobody has yet', () => {
  for (const [used, wanted, name] of [
    [['Building 2', 'building 3 '], 'Building 2', 'Building 4'],
    [['Building'], '  ', 'Building 2'],
    [[], ' Barn ', 'Barn'],
  ] as const) expect(uniqueBuildingName(used, wanted)).toBe(name);
  // The second "Level 1" meets the name just given to the first, so the set has to grow along the
  // way.
  expect(storeyNames(new Set(['Level 1']), ['Level 1', 'Level 1', ''], 'B')).toEqual(['Level 1 (B)', 'Level 1 (B) 2', 'Level']);
});

// With no outlines, 2 buildings give 2 × 30000. With one, 12345 + 6000 = 18345 goes up to 18400,
// and y is the middle of 0 and 8000.
test('a place beside what stands there', () => {
  expect(suggestOffset(new Map(), { count: 2 })).toEqual([60_000, 0]);
  expect(suggestOffset(new Map([['a', [[0, 0], [12_345, 0], [12_345, 8000]] as Point[]]]))).toEqual([18_400, 4000]);
});

// The shift by 10001 leaves a gap of 1 mm. In the last case no corner of either shape lies in the
// other, so only the crossing edges give the hit.
test('an outline on a building is refused', () => {
  for (const [shape, hit] of [
    [{ points: square }, true],
    [{ circle: [5000, 4000, 1000] as const }, true],
    [{ points: [[5000, 4000]] as Point[] }, true],
    [{ points: square.map(([x, y]): Point => [x + 10_001, y]) }, false],
    [{ points: square, skip: new Set(['a']) }, false],
    [{ points: [[-5000, 3000], [15_000, 3000], [15_000, 5000], [-5000, 5000]] as Point[] }, true],
  ] as const) expect(refusal(house, shape)).toEqual(hit ? { building: 'House', id: 'a' } : null);
});

// The matrix makes (x, y, z) into (1000x, −1000z, 1000y), so the corner (4, 0, −3) lands on [4000,
// 3000]. The barn has nothing but a space, which doesn't count, and gets no footprint.
test('a footprint is what is drawn on a building’s storeys', () => {
  const batch = (storey: number, space: boolean, ...xyz: number[]) => ({ storey, space, positions: new Float32Array(xyz), indices: new Uint32Array([0, 1, 2]) }) as ModelBatch;
  // the view has metres and y up
  const conversion = [1000, 0, 0, 0, 0, 0, 1000, 0, 0, -1000, 0, 0, 0, 0, 0, 1];
  const buildings = [{ id: 1, guid: 'a', name: 'House', storeys: [5] }, { id: 2, guid: 'b', name: 'Barn', storeys: [6] }];
  const found = footprintsFrom({ batches: [batch(5, false, 0, 0, 0, 4, 3, 0, 4, 0, -3), batch(6, true, 0, 0, 0, 1, 0, 0, 0, 0, 1)] }, buildings, conversion);
  expect([...found]).toEqual([[1, { name: 'House', hull: [[0, 0], [4000, 0], [4000, 3000]] }]]);
});

// The sample's building is "B", so "b" is taken, whatever its case, and becomes "b 2". "Level 0"
// exists too and gets the building's name behind it, while "Attic" stays.
test('a building with levels and walls of its own, under the site or the project', async () => {
  const model = await openBuilding([0, 3000]);
  const spec = { name: 'b', levels: [{ name: 'Level 0', elevation: 0, height: 2800 }, { name: 'Attic', elevation: 2800, height: 2000 }], at: [20_000, 500] as Point, content: true };
  const { guid, storeys } = model.editor.modelChange(newBuildingOp(spec), { label: 'x' });
  const w = model.w();
  expect(buildingsOf(w).map(({ name, storeys: own }) => [name, own.length])).toEqual([['B', 2], ['b 2', 2]]);
  expect(model.levels().map(({ name, elevation }) => [name, elevation])).toEqual([['Level 0', 0], ['Level 0 (b 2)', 0], ['Attic', 2800], ['Level 1', 3000]]);
  expect(readWalls(w, storeys[0].id)).toHaveLength(4);
  expect(w.storeyWorld(storeys[0].id).slice(12)).toEqual([20_000, 500, 0, 1]);
  model.editor.undo();
  model.editor.redo();
  // Redo has to bring back the same GlobalId and not make a new one.
  expect(buildingsOf(model.w())[1].guid).toBe(guid);
});
