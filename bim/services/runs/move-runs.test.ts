/*
 * Checks on a sample house how pipe runs behave when elements are moved, copied or put on another
 * level. Each test places runs through the editor, changes them by guid and reads them back from
 * the model. Later steps build on the state that earlier ones left.
 */
import { expect, test } from 'vitest';
import type { Vector } from '../../../base/plane-frame';
import { openBuilding } from '../../building/sample-building';
import { moveToLevel } from '../../edit/levels/relevel-ops';
import { moveElements } from '../../edit/transform/transform-ops';
import { placeRun } from './run-ops';
import './runs-ui';
import { readRuns } from './store';

test('a branch follows its main pipe, and not a copy of that', async () => {
  const house = await openBuilding([0, 3000]);
  const [{ guid: storey }] = house.levels();
  const pipe = { storey, kind: 'pipe' as const, system: 'cw', mat: 'steel', cls: '40', size: '2' };
  house.editor.modelChange(placeRun({ ...pipe, points: [[0, 0, 2500], [4000, 0, 2500]] }));
  // The end at x = 2000 lies on the main pipe's leg; that position alone ties the two.
  house.editor.modelChange(placeRun({ ...pipe, points: [[2000, -2000, 2500], [2000, 0, 2500]] }));
  const [{ guid }] = readRuns(house.w());
  const lasts = () => readRuns(house.w()).map(({ points }) => points[1].slice(0, 2));
  house.editor.modelChange(moveElements([{ guid, dx: 0, dy: 1000 }], { copy: true }));
  // The copy starts on a run that stays, so it leads nothing.
  expect(lasts()).toEqual([[4000, 0], [2000, 0], [4000, 1000]]);
  house.editor.undo();
  house.editor.modelChange(moveElements([{ guid, dx: 0, dy: 1000 }]));
  // The branch's last leg keeps its line x = 2000 and meets the moved pipe at y = 1000.
  expect(lasts()).toEqual([[4000, 1000], [2000, 1000]]);
});

test('a part of a pipe stands for the whole pipe when it is copied or put on another level', async () => {
  const house = await openBuilding([0, 3000]);
  const [ground, above] = house.levels();
  const points: Vector[] = [[0, 0, 2500], [4000, 0, 2500], [4000, 3000, 2500]];
  house.editor.modelChange(placeRun({ storey: ground.guid, kind: 'pipe', system: 'cw', mat: 'steel', cls: '40', size: '2', points }));
  const [run] = readRuns(house.w());
  house.editor.modelChange(moveElements([{ guid: house.w().guidOf(run.parts[0])!, dx: 0, dy: 9000 }], { copy: true }));
  // Two segments and the bend between them.
  expect(readRuns(house.w()).map(({ parts }) => parts.length)).toEqual([3, 3]);
  // Every third coordinate is a z.
  const height = () => Math.round(Math.min(...house.w().trianglesOf(readRuns(house.w())[0].parts[0]).filter((_, i) => i % 3 === 2)));
  const was = height();
  house.editor.modelChange(moveToLevel({ guids: [run.guid], level: above.guid }));
  // The height stays, so the stored z becomes 2500 + 0 - 3000 = -500.
  expect([height(), readRuns(house.w())[0].points[0][2], readRuns(house.w())[0].storey]).toEqual([was, -500, above.id]);
});
