/*
 * Walls off a room on the lower of two levels and hangs ceilings there, asking ceilingZ for
 * heights between the changes. One editor serves all queries, so a height found earlier must not
 * outlive the next change.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { placeCeiling } from './place-ceilings';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../../walls/wall-ops';
import { ceilingZ } from './ceiling-height';

test('over a place hangs the lowest ceiling of its storey, after each change too', async () => {
  const { editor, levels } = await openBuilding([0, 3000]);
  const [{ id, guid: storey }, upper] = levels();
  const corners: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]];
  editor.modelChange(drawWalls({ storey, typeKey: 'generic-100', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })) }));
  const over = (x: number, y: number, level = id) => ceilingZ({ W: editor.W, api: editor.api, mid: editor.mid }, level, x, y);
  expect(over(1000, 1000)).toBeNull();
  editor.modelChange(placeCeiling({ storey, seed: [1000, 1000], height: 2600 }));
  expect(over(1000, 1000)).toBe(2600);
  editor.modelChange(placeCeiling({ storey, mode: 'outline', points: [[500, 500], [2000, 500], [2000, 2000], [500, 2000]], height: 2300 }));
  // Both ceilings cover the first point and the lower wins; the second has only the room's, the
  // third is outside the walls.
  expect([over(1000, 1000), over(3000, 1000), over(9000, 1000), over(1000, 1000, upper.id)]).toEqual([2300, 2600, null, null]);
});
