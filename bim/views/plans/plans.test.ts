/*
 * Tests the helpers that plan views are made with: rectangles on turned views, cropping, underlays
 * and the display settings of single views. Small literal scenes with round numbers go through the
 * real functions, so expected values can be worked out by hand. Several tests also compare records
 * by identity, because unchanged items have to stay the same objects and source scenes must not be
 * altered. The tests share no changing state and can run in any order.
 */
import { describe, expect, test } from 'vitest';
import type { Box, Point } from '../../../base/plane';
import { emptyScene, type PlanScene } from '../../plan/scene/scene';
import { applyDisplayToScene, cleanDisplay, displayOf, parseDisplay, serializeDisplay, type Shown } from '../../plan/scene/display';
import type { Crop } from '../records/plan-settings';
import { clipSegs, cropScene } from './crop-scene';
import { cropOfPage, pageOfCrop, pageRect, planCorners, turnForLine } from './page-turn';
import { moved, readUnderlay, underlaySegments, underlayText } from './underlay';

/**
 * Math.round can give -0, which toEqual tells apart from 0; the fallback makes it a plain 0.
 */
const rounded = (values: readonly number[]) => values.map((value) => Math.round(value) || 0);

describe('rectangles on a turned view', () => {
  test('stay level on the page and keep their centre and size', () => {
    const [p, q]: Point[] = [[1000, 500], [4000, 2500]];
    const page = pageRect(p, q, 30);
    const crop = cropOfPage(page, 30);
    // The crop has the size of the rectangle on the page, not the 3000 by 2000 that lies between
    // the two points along the plan's axes.
    expect([crop[2] - crop[0], crop[3] - crop[1]]).toEqual([page.x1 - page.x0, page.y1 - page.y0]);
    // Turning keeps midpoints, so turning the page centre back gives (1000 + 4000) / 2 and (500 +
    // 2500) / 2.
    expect(rounded([(crop[0] + crop[2]) / 2, (crop[1] + crop[3]) / 2])).toEqual([2500, 1500]);
    // Object.values goes by the order of the fields, so both boxes have to list theirs alike.
    expect(rounded(Object.values(pageOfCrop(crop, 30)))).toEqual(rounded(Object.values(page)));
    // the corners that were clicked are corners of the rectangle in the plan, too
    const corners = planCorners(page, 30).map(rounded);
    expect(corners).toContainEqual([1000, 500]);
    expect(corners).toContainEqual([4000, 2500]);
  });

  // Lines are taken modulo 90 degrees and turned the shorter way: (10, -1) lies at -5.71, which
  // becomes 84.29, and 90 - 84.29 gives 5.71. At exactly 45 the turn is negative.
  test.each([
    [[10, 0], 0],
    [[0, 10], 0],
    [[10, 1], -5.71],
    [[-10, -1], -5.71],
    [[10, -1], 5.71],
    [[1, 10], 5.71],
    [[10, 10], -45],
  ] as [Point, number][])('a line along %j is square after a turn of %d°', (end, turn) => expect(turnForLine([0, 0], end)).toBeCloseTo(turn, 2));
});

test('segments keep what lies in the crop', () => {
  const crop: Crop = [0, 0, 10, 10];
  // The first segment is cut at x = 0, the second lies wholly outside and the third wholly inside;
  // what is left keeps its order.
  expect(clipSegs([-5, 5, 5, 5, 20, 20, 30, 30, 2, 2, 3, 3], crop)).toEqual([0, 5, 5, 5, 2, 2, 3, 3]);
});

test('a cut-out scene holds nothing outside, and whole records stay the same ones', () => {
  const wall = (x: number) => ({ guid: `w${x}`, key: x, poly: square(x, 0, 4), pieces: [square(x, 0, 4)], a: [x, 2] as Point, b: [x + 4, 2] as Point, t: 4, z0: 0 });
  // The walls span 2 to 6, 8 to 12 and 20 to 24 against a crop that ends at 10: one whole, one
  // cut, one gone. Both rooms cover the crop, but only the first has its label point in it.
  const scene: PlanScene = { ...emptyScene(), walls: [wall(2), wall(8), wall(20)], rooms: [{ key: 1, poly: square(0, 0, 30), at: [5, 5], label: ['A'] }, { key: 2, poly: square(0, 0, 30), at: [15, 5], label: ['B'] }] };
  // Taken before the crop, which puts a new list in scene.walls.
  const [whole] = scene.walls;
  cropScene(scene, square(0, 0, 10));
  expect(scene.walls.map(({ key, poly }) => [key, Math.max(...poly.map(([x]) => x))])).toEqual([[2, 6], [8, 10]]);
  expect(scene.walls[0]).toBe(whole);
  expect(scene.rooms.map(({ label }) => label)).toEqual([['A']]);
  expect(scene.emptyBounds).toEqual({ x0: 0, y0: 0, x1: 10, y1: 10 } satisfies Box);
});

/**
 * Anticlockwise, as cropScene needs its corners. Being declared below its first use is no trouble,
 * since test bodies run only after the module has loaded.
 */
const square = (x: number, y: number, side: number): Point[] => [[x, y], [x + side, y], [x + side, y + side], [x, y + side]];

test('an underlay has walls, cut lines and symbols with their arcs in twelve chords, where the other level stands', () => {
  // A matrix by columns, with the shift in its last four numbers: 100 moves x, while the 3000 for
  // height must not show in the plan points.
  const shifted = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 100, 0, 3000, 1];
  const symbols = [{ key: 1, lines: [[0, 0, 1, 0]], arcs: [{ c: [0, 0] as Point, r: 10, a0: 0, a1: Math.PI / 2 }] }];
  const walls = [{ pieces: [square(0, 0, 10)] }] as unknown as PlanScene['walls'];
  const segs = underlaySegments({ wallEdges: [], walls, cut: [{ key: 2, segs: [5, 5, 6, 6] }], symbols }, shifted);
  // Four sides of the wall piece, as wallEdges is empty, then one cut line, one symbol line and
  // twelve chords.
  expect(segs.length / 4).toBe(4 + 1 + 1 + 12);
  expect(segs.slice(0, 4)).toEqual([100, 0, 110, 0]);
  // The arc ends at (0, 10), and the shift makes that (100, 10).
  expect(rounded(segs.slice(-2))).toEqual([100, 10]);
});

test('an underlay keeps its place; one of earlier files is a level alone', () => {
  const setting = { view: 'callout:c1', dx: 1000, dy: -5, turn: 90 };
  expect(readUnderlay(underlayText(setting))).toEqual(setting);
  // A bare level id reads as that level's plan and is written back bare, so older text comes
  // through unchanged; empty text stays empty.
  expect([readUnderlay('0abc').view, underlayText(readUnderlay('0abc')), underlayText(readUnderlay(''))]).toEqual(['plan:0abc', '0abc', '']);
  // The turn comes before the shift: (1, 0) turns to (0, 1) and moves to (1000, -4). The other
  // order would give (5, 1001).
  expect(rounded(moved([1, 0, 0, 2], setting))).toEqual([1000, -4, 998, -5]);
});

describe('per-view display', () => {
  const faded = { halftone: true, seeThrough: 0 };
  // The element "own" is set to look normal, which differs from having no setting: it must hold
  // off the faded category.
  const display = { byElement: { own: { halftone: false, seeThrough: 0 }, clear: { halftone: false, seeThrough: 40 } }, byCategory: { IfcWall: faded } };

  test('an element’s own setting counts before its category’s, also the normal one', () => {
    // "toString" stands for names that every object inherits; they must not be found as settings.
    expect([displayOf(display, 'own', 'IfcWall'), displayOf(display, 'x', 'IfcWall'), displayOf(display, 'x', 'IfcSlab'), displayOf(display, 'toString')]).toEqual([null, faded, null, null]);
    expect(parseDisplay(serializeDisplay(display))).toEqual(display);
    // Only a real true counts as halftone, so 1 becomes false; 400 is held to 100, and a category
    // list that is no object becomes empty.
    expect(cleanDisplay({ byElement: { a: { halftone: 1, seeThrough: 400 } }, byCategory: 'x' })).toEqual({ byElement: { a: { halftone: false, seeThrough: 100 } }, byCategory: {} });
  });

  test('only what is set becomes a new record; marks and callouts stay as they are', () => {
    const symbols = [{ key: 1 }, { key: 2, mark: 'section' }, { key: 3, callout: 'callout-1' }, { key: 4 }];
    const scene: PlanScene = { ...emptyScene(), symbols, rooms: [] };
    // The mark and the callout are reported as walls too, so they would be faded if they weren't
    // passed over.
    const who = (item: { key: unknown }): Shown => ({ guid: item.key === 4 ? 'clear' : 'x', category: item.key === 4 ? undefined : 'IfcWall' });
    const shown = applyDisplayToScene(scene, display, who);
    // 40 percent see-through leaves an alpha of 0.6.
    expect(shown.symbols).toEqual([{ key: 1, ht: true }, symbols[1], symbols[2], { key: 4, seeAlpha: 0.6 }]);
    expect([shown.symbols[1] === symbols[1], shown.rooms === scene.rooms, scene.symbols === symbols]).toEqual([true, true, true]);
    expect(applyDisplayToScene(scene, cleanDisplay(null), who)).toBe(scene);
  });
});
