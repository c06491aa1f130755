/*
 * Tries the placement and level operations on a sample building, through an editor that can undo
 * and redo. The first test draws walls, lays terrain and a pad, then moves the building and reads
 * ground heights at fixed points of the site. The second divides a height into levels and checks
 * which levels are kept, made or refused.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import { placePad } from '../terrain/pad-ops';
import { groundLookup, placeTerrain } from '../terrain/terrain';
import { placeBuilding, readBuildingPlace, splitLevels } from './building-place';

test('a building moves and turns on its site, and the pad under it goes along', async () => {
  const { editor, w, levels } = await openBuilding([500]);
  const ring = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]] as [number, number][];
  const storey = levels()[0].guid;
  editor.modelChange(drawWalls({ storey, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  // A flat grid of 20 by 20 points, 5 m apart, from -40 m to 55 m both ways, so it reaches well
  // beyond both places of the building.
  editor.modelChange(placeTerrain({ points: Array.from({ length: 400 }, (_, i) => [(i % 20) * 5000 - 40_000, Math.floor(i / 20) * 5000 - 40_000]).flatMap(([x, y]) => [x, y, 0]) }));
  editor.modelChange(placePad({ level: storey, seed: [4000, 3000], depth: 0 }));
  const height = (x: number, y: number) => Math.round(groundLookup(w(), null)!([x, y])!);
  expect([height(4000, 3000), height(20_000, 14_000)]).toEqual([500, 0]);

  const building = w().index.ofType('IFCBUILDING')[0];
  // A quarter turn takes the pad's point (4000, 3000) to (-3000, 4000). Moved by (20000, 10000) it
  // lies at (17000, 14000), where the ground is looked up below.
  editor.modelChange(placeBuilding({ at: [20_000, 10_000], angle: 90 }));
  const { at, angle } = readBuildingPlace(w(), building);
  expect([...at, angle].map(Math.round)).toEqual([20_000, 10_000, 90]);
  expect(readWalls(w())[0].a).toEqual([0, 0]); // in its own axes nothing changed
  expect(levels()[0].elevation).toBe(500);
  expect([height(4000, 3000), height(17_000, 14_000)]).toEqual([0, 500]);
  editor.undo();
  expect([height(4000, 3000), height(17_000, 14_000)]).toEqual([500, 0]);
});

test('a height is divided into equal levels from the lowest up', async () => {
  const { editor, w, levels } = await openBuilding([100, 3100]);
  const [ground] = levels();
  editor.modelChange(splitLevels({ total: 9000, count: 3 }));
  expect(levels().map(({ elevation, height }) => [elevation, height])).toEqual([[100, 3000], [3100, 3000], [6100, 3000]]);
  expect(levels()[0].guid).toBe(ground.guid);
  const made = levels()[2].guid;
  editor.undo();
  editor.redo();
  expect(levels()[2].guid).toBe(made);
  // In turn: 29 mm is less than 10 mm for each of 3 levels, 201 levels are over the limit, 0 are
  // under it, and NaN fails every comparison.
  for (const [total, count] of [[29, 3], [1e6, 201], [1000, 0], [NaN, 1]]) expect(() => editor.modelChange(splitLevels({ total, count }))).toThrow('site.err.split');
  editor.modelChange(splitLevels({ total: 5000, count: 2 }));
  expect(levels().map(({ elevation }) => elevation)).toEqual([100, 2600, 6100]); // the third stays
  expect(w().index.ofType('IFCBUILDINGSTOREY')).toHaveLength(3);
});
