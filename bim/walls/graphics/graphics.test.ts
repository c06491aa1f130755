/*
 * Checks the plan and section graphics of walls at two depths. The first test calls the cutting
 * functions with bare polygons, where the results can be worked out by hand. The others draw walls
 * into a sample building, read them back after every change has been made, and pass outlines,
 * material looks and layer runs to the drawing functions. Those tests mostly compare areas, which
 * show gaps and overlaps without fixing the exact polygons.
 */
import { expect, test } from 'vitest';
import { flatPoly } from '../../../base/arcs';
import { polygonArea, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { readMaterials } from '../../model/project/materials';
import { guid } from '../../write/sample-model';
import { outlinesOf } from '../outlines';
import { readWalls } from '../wall-model';
import { changeWall, drawWalls } from '../wall-ops';
import { runsOf } from './layer-runs';
import { boundarySegments, clip, localEnvelope, planMapOf } from './local';
import { layerPrimitives, looksOf, wallLayers, wallPlanEdges } from './plan-graphics';
import { sectionModel } from './section-model';

const square: Point[] = [[0, 0], [10, 0], [10, 4], [0, 4]];
/**
 * Absolute areas make the winding of a polygon irrelevant, but ground covered by two polygons
 * counts twice.
 */
const area = (polys: readonly Point[][]) => polys.reduce((sum, poly) => sum + Math.abs(polygonArea(poly)), 0);

test('cuts in the wall’s own axes', () => {
  expect(clip(square, 0, -5, 1)).toEqual(square);
  expect(clip(square, 0, 10.5, 1)).toEqual([]);
  // The third entry is cut in proportion: x = 4 lies 0.4 of the way from 0 to 10, so 5 becomes 2.
  // The slanting edge back to the origin is met at 4 * 0.4 = 1.6.
  expect(clip([[0, 0, 0], [10, 0, 5], [10, 4, 5]], 0, 4, -1)).toEqual([[0, 0, 0], [4, 0, 2], [4, 1.6, 2]]);
  // At 4 the line runs along the top edge and still counts; at 5 it misses the polygon.
  expect([4, 2, 5].map((y) => boundarySegments(square, y))).toEqual([[[[0, 4], [10, 4]]], [[[0, 2], [10, 2]]], []]);
  const u: Point[] = [[0, 0], [10, 0], [10, 4], [7, 4], [7, 1], [3, 1], [3, 4], [0, 4]];
  // The crossings are 0, 3, 7 and 10. The stretch from 3 to 7 is dropped because its middle lies
  // in the notch.
  expect(boundarySegments(u, 3)).toEqual([[[0, 3], [3, 3]], [[7, 3], [10, 3]]]);
  const map = planMapOf({ a: [0, 0], b: [1000, 0], bulge: 0.5, t: 100 });
  const [p, q, r, s] = [map.toW([0, -50]), map.toW([1000, -50]), map.toW([1000, 50]), map.toW([0, 50])];
  // Both straight ends are square to the curve, so each keeps one station and gets no points in
  // between. A slanted end of 100 mm would be split into 50 steps.
  expect(localEnvelope(Object.assign([p, q, r, s], { bulged: [[...p, 0.4], [...q], [...r, -0.4], [...s]] as never }), map)).toHaveLength(4);
});

test('layers fill the walls up to their joins, and one outline runs round all of them', async () => {
  const house = await openBuilding([0, 3000]);
  const corners: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]];
  const draw = (typeKey: string, segs: { a: Point; b: Point; bulge?: number }[]) => house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey, segs }));
  draw('brick-cavity', corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })));
  draw('generic-100', [{ a: [4000, 0], b: [4000, 6000] }]);
  draw('brick-cavity', [{ a: [12_000, 0], b: [16_000, 0], bulge: 0.5 }]);
  // Index 4 counts on walls being read in the order drawn: the four outer ones come first.
  const partition = readWalls(house.w())[4];
  house.editor.modelChange(changeWall(partition.guid, { taper: { ts: 100, te: 160, fix: 'left' } } as never));

  const walls = readWalls(house.w());
  const outlines = outlinesOf(walls);
  const look = looksOf(readMaterials(house.w()));
  const rows = walls.map((wall) => {
    const outline = outlines.get(wall.guid)!;
    const drawn = wallLayers(wall, [outline], look);
    const whole = outline.bulged ? flatPoly(outline.bulged, 0.001) : [...outline];
    // A gap between layers pulls the ratio below 1, an overlap pushes it above.
    expect(area(drawn.layers.flatMap(({ polys }) => polys)) / area([whole]), wall.typeKey).toBeCloseTo(1, 3);
    return { ...drawn, pieces: [[...outline]] };
  });
  // round the house, its two rooms, and the curved wall
  expect(wallPlanEdges(rows)).toHaveLength(4);
  // A wall that touches no other skips the union, so its points come back unchanged and in order.
  expect(wallPlanEdges(rows.slice(5))).toEqual([rows[5].pieces[0]]);
  const drawn = layerPrimitives(rows[0]);
  expect(drawn.filter(({ t }) => t === 'fill').length).toBeGreaterThan(1);
  // Hatch lines and lines between layers both have width 0.1; membranes have 0.18.
  expect(drawn.some((each) => each.t === 'line' && each.w === 0.1)).toBe(true);
});

test('studs run through the plaster of the wall that they meet, and its lines stop there', async () => {
  const house = await openBuilding([0, 3000]);
  const draw = (typeKey: string, a: Point, b: Point) => house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey, segs: [{ a, b }] }));
  draw('ext-300', [0, 0], [8000, 0]);
  draw('int-2x4', [4000, 0], [4000, -4000]);
  const walls = readWalls(house.w());
  const outlines = outlinesOf(walls);
  const runs = runsOf(walls);
  const look = looksOf(readMaterials(house.w()));
  const drawn = walls.map((wall) => wallLayers(wall, [outlines.get(wall.guid)!], look, runs.get(wall.guid)));
  // One run is listed twice, as gained by the stud wall and as lost by its host.
  expect([runs.get(walls[1].guid)!.own.length, runs.get(walls[0].guid)!.taken.length]).toEqual([1, 1]);
  // what one wall loses the other gains
  const all = drawn.map(({ layers }) => area(layers.flatMap(({ polys }) => polys)));
  const plain = walls.map((wall) => area([[...outlines.get(wall.guid)!]]));
  expect(plain[0] - all[0]).toBeCloseTo(88.9 * 15, 0); // the plaster between the studs and the blocks
  expect(all[0] + all[1]).toBeCloseTo(plain[0] + plain[1], 0);
});

test('walls of other storeys stand in a section’s own frame', async () => {
  const house = await openBuilding([0, 3000]);
  house.editor.modelChange(drawWalls({ storey: guid('level1'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }] }));
  const [ground] = house.levels();
  const { walls } = sectionModel(house.w(), ground.id, 1e6);
  // The wall stands on the upper storey but is asked for from the ground one, hence z = 3000.
  // Subtracting the id leaves the key offset passed in.
  expect(walls.map(({ z, key, id, frameUnsupported, b }) => [z, key - id, frameUnsupported, b])).toEqual([[3000, 1e6, false, [4000, 0]]]);
});
