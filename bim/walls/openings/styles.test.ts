/*
 * Runs the opening style operations on a sample building and reads the model back after the steps.
 * A new house with one wall 8000 long and two equal casement windows is made before each test, so
 * neither test sees the other's changes. The first test takes one style through its life in order:
 * made from a window, edited, followed, undone, copied and deleted. The second imports styles in
 * both modes.
 */
import { beforeEach, expect, test } from 'vitest';
import { Refusal } from '../../../base/refusal';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import type { Operation, OpResult } from '../../write/operation';
import { guid } from '../../write/sample-model';
import { readWalls } from '../wall-model';
import { drawWalls } from '../wall-ops';
import { placeOpening } from './opening-ops';
import { readOpenings } from './opening-records';
import { copyOpeningStyle, deleteOpeningStyle, editOpeningStyle, followStyle, importOpeningStyles, readOpeningStyles, saveOpeningStyle } from './styles';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const openings = () => readOpenings(house.w());

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [8000, 0] }] }));
  const wall = readWalls(house.w())[0].guid;
  for (const offset of [500, 3000]) run(placeOpening({ wall, typeKey: 'win-casement', offset, width: 900, height: 1200, sill: 900 }));
});

test('windows follow a style, keep their settings when it is deleted, and undo takes all back together', () => {
  const [first, second] = openings();
  const { style } = run(saveOpeningStyle(first.guid, '  Kitchen   window '));
  expect(style).toMatchObject({ name: 'Kitchen window', kind: 'window', width: 900, sill: 900 });
  run(editOpeningStyle(style.id, { width: 1500 }));
  expect(openings().map(({ width }) => width)).toEqual([1500, 900]);
  // Following writes the style's settings to the window at once, so the second one is 1500 wide
  // before the next edit.
  run(followStyle([second.guid], style.id));
  // The null clears only the style's own width. The settings then carry no width, and both windows
  // keep their 1500.
  expect(run(editOpeningStyle(style.id, { height: 1000, width: null, detail: { barsUp: 2 } })).followed).toBe(2);
  expect(openings().map(({ width, height, detail }) => [width, height, detail?.barsUp])).toEqual([[1500, 1000, 2], [1500, 1000, 2]]);
  // One undo takes back the whole edit, on the style and on both windows.
  house.editor.undo();
  expect(openings().map(({ height }) => height)).toEqual([1200, 1200]);

  run(copyOpeningStyle(style.id));
  expect(readOpeningStyles(house.w()).map(({ name }) => name)).toEqual(['Kitchen window', 'Kitchen window 2']);
  expect(() => run(editOpeningStyle(style.id, { name: 'kitchen window 2' }))).toThrow(Refusal);
  run(deleteOpeningStyle(style.id));
  expect(openings().map(({ style: follows, width }) => [follows, width])).toEqual([['', 1500], ['', 1500]]);
});

test('imported styles replace those of their name, and what is no style is left out', () => {
  const { style } = run(saveOpeningStyle(openings()[0].guid, 'Kitchen'));
  // The replaced style keeps its old id, so the first window still follows it and gets 1100. The
  // other two entries have no known type and are dropped.
  run(importOpeningStyles([{ ...style, name: 'KITCHEN', width: 1100 }, { name: 'x' }, null], 'replace'));
  expect(readOpeningStyles(house.w()).map(({ id, name, width }) => [id, name, width])).toEqual([[style.id, 'KITCHEN', 1100]]);
  expect(openings()[0].width).toBe(1100);
  run(importOpeningStyles([style], 'both'));
  expect(readOpeningStyles(house.w()).map(({ name }) => name)).toEqual(['KITCHEN', 'Kitchen 2']);
});
