/*
 * Checks foundations first as plain numbers and then in a building. The first three tests call the
 * functions for dimensions, outlines and pieces directly, with no model. The last one lays a crawl
 * space under four walls and reads the extent of its parts after each edit. Its steps build on one
 * another, so their order matters, and the undo in the middle closes the house again for what
 * follows.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { shift } from '../model/moving/motions';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import { squareMove } from '../walls/square';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { band, changeFoundation, foundationParams, foundationPieces, insetPoly, placeFoundation, readFoundations } from './foundations';

const rect: Point[] = [[0, 0], [10_000, 0], [10_000, 6000], [0, 6000]];

test('dimensions are worked out for the kind and the load, as far as nobody typed them', () => {
  // Heavy walls take a 10 inch stem, 254 mm. The bottom is 36 inches down, and the stem ends 12
  // inches below the floor.
  expect(foundationParams('crawl', {}, { stories: 2, heavy: true })).toMatchObject({ stemT: 254, bottom: 914.4, stemTop: -304.8 });
  // An edge width of 0 counts as not typed and gives 12 inches. The stem top must be 0 and not -0,
  // which `toEqual` tells apart.
  const slab = foundationParams('slab', { edgeW: 0, slabT: 150 });
  expect([slab.edgeW, slab.auto.edgeW, slab.slabT, slab.auto.slabT, slab.stemTop]).toEqual([304.8, true, 150, false, 0]);
  // Metric values round to 50 mm, so 203.2 becomes 200 and 914.4 becomes 900. Above 1000 they
  // round down to 100: 2438.4 becomes 2400.
  expect(foundationParams('crawl', {}, { metric: true })).toMatchObject({ stemT: 200, footW: 400, bottom: 900, stemDrop: 300, basementH: 2400 });
});

test('outlines are inset and cut into bands', () => {
  expect(insetPoly(rect, 200)).toEqual([[200, 200], [9800, 200], [9800, 5800], [200, 5800]]);
  expect(band(rect, [0, 0], [1, 0], 1000, 2000)).toEqual([[1000, 0], [2000, 0], [2000, 6000], [1000, 6000]].map((p) => expect.arrayContaining(p)));
});

test('the pieces of a crawl space are closed rings, and step down where the ground falls', () => {
  const params = foundationParams('crawl', {}, { metric: true });
  const volume = (pieces: ReturnType<typeof foundationPieces>, what: string) => pieces.filter((each) => each.what === what).reduce((sum, { poly, from, to }) => sum + (to - from) * Math.abs(poly.reduce((a, [x, y], i) => a + x * poly[(i + 1) % poly.length][1] - y * poly[(i + 1) % poly.length][0], 0) / 2), 0) / 1e9;
  const flat = foundationPieces(rect, params, () => 0);
  // a ring of 200 mm, from the footing's top to 300 mm below the floor: (10 · 6 − 9.6 · 5.6) · 0.4
  expect(volume(flat, 'stem')).toBeCloseTo(2.496, 6);
  // The footing is 400 wide under a 200 stem, so it reaches 100 beyond it on both sides.
  expect(volume(flat, 'footing')).toBeCloseTo((10.2 * 6.2 - 9.4 * 5.4) * 0.2, 6);
  // The ground is sampled 300 mm outside the walls. At x = 10 300 it lies at -2060; less 50 of
  // slack that takes four steps of 600, so -900 becomes -3300.
  const sloped = foundationPieces(rect, params, ([x]) => -x / 5);
  expect([...new Set(sloped.filter(({ what }) => what === 'footing').map(({ from }) => from))].sort((a, b) => b - a)).toEqual([-900, -1500, -2100, -2700, -3300]);
});

test('a foundation follows the walls over it, waits while they are open, and goes with the whole house', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: rect.map((a, i) => ({ a, b: rect[(i + 1) % 4] })), topLevel: guid('level1') }));
  run(placeFoundation({ level: guid('level0'), seed: [3000, 3000], kind: 'crawl' }));
  const foundation = () => readFoundations(w())[0];
  const extent = () => {
    const points = foundation().parts.flatMap((id) => w().trianglesOf(id));
    return [0, 1, 2].map((axis) => [Math.min, Math.max].map((pick) => Math.round(pick(...points.filter((_, i) => i % 3 === axis)))));
  };
  expect(foundation().parts.map((id) => w().file.type(id)).sort()).toEqual([...Array<string>(4).fill('IFCFOOTING'), ...Array<string>(4).fill('IFCWALL')]);
  // The walls are centred on the lines, so the outline is at -100 and the footing 100 further out.
  expect(extent()).toEqual([[-200, 10_200], [-200, 6200], [-900, -300]]);
  // its walls are no walls of the storey
  expect(readWalls(w())).toHaveLength(4);

  const { guid: south } = readWalls(w())[0];
  run(changeWallsBy(south, (all) => squareMove(all, south, -1000)));
  expect(extent()[1][0]).toBe(-1200);
  // With the south wall gone there is no closed outline, and the foundation stays as last laid.
  run(removeWalls([south]));
  expect(extent()[1][0]).toBe(-1200);
  editor.undo();
  // The seed has to end up inside the moved outline too, or the changes below would be refused.
  run(xformElements(readWalls(w()).map((wall) => wall.guid), shift(50_000, 0)));
  expect(extent()[0]).toEqual([49_800, 60_200]);

  run(changeFoundation(foundation().guid, { kind: 'basement', basementH: 2500 }));
  // The stem top at -300, less 2500 of height and 200 of footing.
  expect(extent()[2]).toEqual([-3000, -300]);
  run(changeFoundation(foundation().guid, { basementH: 0 }));
  // Taken back to 0, the height is 2400 again.
  expect(extent()[2]).toEqual([-2900, -300]);
  expect(levels()).toHaveLength(2);
});
