import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { moveElements } from '../../edit/transform/transform-ops';
import { placeRun } from './run-ops';
import './runs-ui';
import { readRuns } from './store';

test('a branch follows its main pipe, and not a copy of that', async () => {
  const house = await openBuilding([0, 3000]);
  const [{ guid: storey }] = house.levels();
  const pipe = { storey, kind: 'pipe' as const, system: 'cw', mat: 'steel', cls: '40', size: '2' };
  house.editor.modelChange(placeRun({ ...pipe, points: [[0, 0, 2500], [4000, 0, 2500]] }));
  house.editor.modelChange(placeRun({ ...pipe, points: [[2000, -2000, 2500], [2000, 0, 2500]] }));
  const [{ guid }] = readRuns(house.w());
  const lasts = () => readRuns(house.w()).map(({ points }) => points[1].slice(0, 2));
  house.editor.modelChange(moveElements([{ guid, dx: 0, dy: 1000 }], { copy: true }));
  expect(lasts()).toEqual([[4000, 0], [2000, 0], [4000, 1000]]);
  house.editor.undo();
  house.editor.modelChange(moveElements([{ guid, dx: 0, dy: 1000 }]));
  expect(lasts()).toEqual([[4000, 1000], [2000, 1000]]);
});
