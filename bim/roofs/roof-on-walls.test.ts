/*
 * Draws a closed ring of walls on the first level of a sample building, puts a roof on it and
 * reads the model back. One test checks which walls took a top attachment, the other whether the
 * key of the first roof stays equal. All edits go through `editor.modelChange`, so one `undo`
 * takes back a roof together with its attachments.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { setPinned } from '../model/pins';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { op } from '../write/operation';
import { openBuilding } from '../building/sample-building';
import { placeRoofOnWalls } from './roof-on-walls';
import { readRoofs } from './roofs';

// The seed lies in the middle of a 6000 by 4000 ring. With `gable-short` the gables stand on the
// 4000 sides, at x = 6000 and x = 0, which are indexes 1 and 3 here.
test('the walls under the gables go up to a new roof, but a pinned one', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const corners: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]];
  const [{ guid: storey }] = levels();
  editor.modelChange(drawWalls({ storey, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), typeKey: 'generic-200' }));
  const attached = () => readWalls(w()).map(({ shape }) => !!shape?.attachTop);
  editor.modelChange(placeRoofOnWalls({ storey, seed: [3000, 2000], preset: 'gable-short' }));
  expect(attached()).toEqual([false, true, false, true]);
  editor.undo();
  expect(attached()).toEqual([false, false, false, false]);
  // Pins the wall at x = 6000, which `closeGables` then skips, so only index 3 attaches.
  editor.modelChange(op((run) => ({ ids: setPinned(run, [readWalls(run)[1].guid], true) })));
  editor.modelChange(placeRoofOnWalls({ storey, seed: [3000, 2000], preset: 'gable-short' }));
  expect(attached()).toEqual([false, false, false, true]);
});

test('a taller wall beside the house leaves its roof where it is', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const [{ guid: storey }] = levels();
  const draw = (corners: Point[], height?: number) => editor.modelChange(drawWalls({ storey, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % corners.length] })), typeKey: 'generic-200', ...(height && { height }) }));
  draw([[0, 0], [6000, 0], [6000, 4000], [0, 4000]]);
  editor.modelChange(placeRoofOnWalls({ storey, seed: [3000, 2000], preset: 'hip' }));
  const built = () => readRoofs(w())[0].key; // says its height, too
  const before = built();
  draw([[9000, 0], [12_000, 0], [12_000, 4000], [9000, 4000]], 7000);
  expect(built()).toBe(before);
});
