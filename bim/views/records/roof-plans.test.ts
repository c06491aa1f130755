/*
 * Draws four walls and a gable roof on the lower of two levels, then checks at which height the
 * plan of each level is cut. Each check reads the view records afresh, so it sees what the latest
 * model change left behind. The steps build on one another and have to run in this order.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { placeRoof } from '../../roofs/roofs';
import { drawWalls } from '../../walls/wall-ops';
import { guid } from '../../write/sample-model';
import { readViewRecords } from './copies';
import { setPlanView } from './plan-views';
import { shownPlan } from './shown';

test('the plan of a level with nothing but a roof looks at it from above, until it has walls or somebody says otherwise', async () => {
  const { editor, w } = await openBuilding([0, 3000]);
  const corners = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]] as [number, number][];
  const walls = (storey: string) => drawWalls({ storey, typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), ...(storey === guid('level0') && { topLevel: guid('level1') }) });
  editor.modelChange(walls(guid('level0')), { label: 'x' });
  editor.modelChange(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 45, thickness: 200 }), { label: 'x' });
  const cut = (level: string) => shownPlan(readViewRecords(w()), `plan:${guid(level)}`)!.cut;
  // half of the 6.2 m over the walls, and half of the roof over their top
  expect(cut('level1')).toBeGreaterThan(3100);
  expect(cut('level1')).toBeLessThan(3500);
  expect(cut('level0')).toBe(1200);
  // A record that sets only the scale must leave the cut over the roof in place.
  editor.modelChange(setPlanView(guid('level1'), { scale: 50 }), { label: 'x' });
  expect(cut('level1')).toBeGreaterThan(3100);
  editor.modelChange(setPlanView(guid('level1'), { cut: 900 }), { label: 'x' });
  expect(cut('level1')).toBe(900);
  // Takes back the cut of 900, which would otherwise still win once the level has walls.
  editor.undo();
  editor.modelChange(walls(guid('level1')), { label: 'x' });
  expect(cut('level1')).toBe(1200);
});
