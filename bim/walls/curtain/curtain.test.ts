/*
 * Checks curtain walls first as plane geometry on bare numbers, then as elements of a sample
 * building. The first two tests call the cutting and layout functions directly and open no
 * building. The last one runs its changes on a single building, so each step starts from what the
 * one before left: walls, a roof inside their ring, a curtain wall cut to that roof, then the roof
 * gone again. It ends by undoing it all and comparing the saved text with the one taken at the
 * start.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { changeDerived, removeDerived } from '../../spaces/derived-ops';
import { placeRoof, readRoofs } from '../../roofs/roofs';
import { openBuilding } from '../../building/sample-building';
import type { Operation, OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { drawWalls } from '../wall-ops';
import { readCurtains, roofTop, type Curtain } from './curtain-model';
import { attachCurtainTop, changeCurtain, gridChange, mullionChange, placeCurtain, removeCurtains, whole } from './curtain-ops';
import { layoutCurtain, linesAtSpacing, wallCurtain } from './layout';
import { cutRect, topLine } from './roof-cut';

test('panes below a line: whole, cut, split in two, or none', () => {
  // The line falls and rises by 5 mm for each mm of u, so it passes height 1000 at u 400 and 600,
  // and height 2000 at 200 and 800. These are the corners of the two pieces below.
  const dip: Point[] = [[0, 3000], [500, 500], [1000, 3000]];
  expect(cutRect(dip, 0, 1000, 0, 400)).toEqual([[[0, 0], [1000, 0], [1000, 400], [0, 400]]]);
  expect(cutRect(dip, 0, 1000, 1000, 2000)).toEqual([
    [[0, 1000], [400, 1000], [200, 2000], [0, 2000]],
    [[600, 1000], [1000, 1000], [1000, 2000], [800, 2000]],
  ]);
  expect(cutRect(dip, 400, 600, 1000, 2000)).toEqual([]);
  // The peak must be worked out, not met by chance: 2468 mm are asked at 25 steps of 98.72, which
  // puts 1234 halfway between two places.
  const gable = (u: number) => (u < 1234 ? u : 2468 - u);
  expect(topLine(gable, 0, 2468, 5000)!.map((p) => p.map(Math.round))).toEqual([[0, 0], [1234, 1234], [2468, 0]]);
  expect(topLine(() => null, 0, 100, 5000)).toBeNull();
});

test('grid lines, panes and mullions of a layout', () => {
  // A line at 3600 would stand only 0.5 mm before the end, and lines less than 1 mm from it are
  // left out.
  expect(linesAtSpacing(0, 3600.5, 1200).map(({ at }) => at)).toEqual([1200, 2400]);
  expect(linesAtSpacing(0, 3000, 1)).toEqual([]);
  const spec = whole({ ...wallCurtain({ a: [0, 0], b: [3600, 0], z: 0, height: 3000 })!, spacingU: 1200, spacingV: 1500 });
  const { panels, mullions, totals } = layoutCurtain(spec);
  expect(panels).toHaveLength(6);
  // Two uprights, one transom that they part into three pieces, and four sides of the border.
  expect(totals).toMatchObject({ panels: 6, gross: 3600 * 3000, mullions: 2 + 3 + 4 });
  // Mullions 50 wide hold all four edges of each pane and take 25 mm from each side, so 1200 by
  // 1500 leaves 1150 by 1450.
  expect(totals.net).toBeCloseTo((1200 - 50) * (1500 - 50) * 6, 0);
  expect(mullions.filter(({ kind }) => kind === 'v').map(({ length }) => length)).toEqual([1200, 1200, 1200]);
  const clockwise: Point[] = [[0, 0], [0, 1000], [1000, 1000], [1000, 0]];
  expect(whole({ ...spec, outline: clockwise }).outline).toEqual([[1000, 0], [1000, 1000], [0, 1000], [0, 0]]);
});

test('a system under a roof is cut to it, and again when its pitch changes', async () => {
  const house = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  // Sorted, so that the comparison at the end does not depend on the order in which lines are
  // saved.
  const lines = () => savedText(house.w()).split('\n').sort();
  const empty = lines();
  const corners: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 30, overhang: 1000 }));
  const [roof] = readRoofs(house.w());
  // Stands 500 mm outside the wall line at x 8000, which is still under the overhang of 1000.
  const plane = wallCurtain({ a: [8500, 0], b: [8500, 6000], z: 0, height: 6000 })!;
  const { guid: made } = run(placeCurtain({ storey: guid('level0'), ...plane, spacingU: 1000, spacingV: 1000 }));
  const curtain = (): Curtain => readCurtains(house.w())[0];
  const solids = () => house.w().bodyItemsOf(curtain().id).length;
  // The 22 characters are the short form of a GlobalId. Redo has to bring back the same ones, in
  // the same order, rather than make new ones.
  const named = () => savedText(house.w()).match(/\('[\w$]{22}'/g);
  const names = named();
  house.editor.undo();
  house.editor.redo();
  expect(named()).toEqual(names);
  expect(curtain()).toMatchObject({ guid: made, outline: plane.outline, frame: { o: plane.frame.o, y: [0, 0, 1] }, source: 'line' });
  expect(curtain().linesV).toHaveLength(5);
  const square = solids();

  run(attachCurtainTop([made], roof.guid));
  const ridge = () => Math.max(...roofTop(house.w(), curtain(), layoutCurtain(curtain()))!.map(([, z]) => z));
  const low = ridge();
  const key = curtain().cutKey;
  expect(solids()).toBeLessThan(square);
  // Only the roof is changed here. The curtain wall has to follow without a call of its own.
  run(changeDerived(roof.guid, { pitch: 40 }));
  expect(ridge()).toBeGreaterThan(low + 500);
  expect(curtain().cutKey).not.toBe(key);
  run(removeDerived([roof.guid]));
  expect([curtain().cutKey, solids()]).toEqual(['', square]);

  run(gridChange(made, { dir: 'u', add: 500 }));
  expect([curtain().spacingU, curtain().linesU[0]]).toEqual([0, { at: 500, m: true }]);
  run(mullionChange(made, { on: false, dir: 'all' }));
  expect([curtain().border, [...curtain().linesU, ...curtain().linesV].some(({ m }) => m)]).toEqual([false, false]);
  // Each change is wrapped in a function, since it would otherwise throw while this list is being
  // built. The last outline has two points and so encloses nothing.
  const refused: [string, () => unknown][] = [
    ['model.err.cw.line', () => run(gridChange(made, { dir: 'v', remove: 99 }))],
    ['model.err.cw.attachroof', () => run(attachCurtainTop([made], 'gone'))],
    ['model.err.cw.gone', () => run(changeCurtain('gone', {}))],
    ['model.err.cw.outline', () => run(placeCurtain({ storey: guid('level0'), frame: plane.frame, outline: [[0, 0], [1, 1]] }))],
  ];
  for (const [reason, change] of refused) expect(change, reason).toThrow(reason);
  run(removeCurtains([made]));
  expect(readCurtains(house.w())).toEqual([]);
  // Runs until undo reports that nothing is left to take back.
  while (house.editor.undo());
  expect(lines()).toEqual(empty);
});
