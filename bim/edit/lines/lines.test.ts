/*
 * Pins down the geometry of elements drawn along lines on bare coordinates first, then the edits
 * that use it on a sample building. The building tests write through modelChange and read the
 * elements back from the model, so they cover the way from a line to the stored beam, separator,
 * grid or curtain and back. An element describes the model as it was when read, so it is read
 * again after a change. Lengths are in millimetres.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { fromPlane, makeFrame } from '../../../base/plane-frame';
import { drawBounds } from '../../spaces/room-ops';
import { openBuilding } from '../../building/sample-building';
import { readCurtains } from '../../walls/curtain/curtain-model';
import { placeCurtain } from '../../walls/curtain/curtain-ops';
import { wallCurtain } from '../../walls/curtain/layout';
import { placeBeams, readBeams } from '../../structure/beams';
import { placeGrid, readGrids } from '../../model/grids';
import { moveLines, readLineElements, setLines } from './line-elements';
import { along, gridOver, hitLine, offsetPoints, onPath, uprightCurtain, type PathPoint } from './line-geometry';

const line = (a: Point, b: Point, t = 200) => ({ pts: [a, b], t });

test('the nearest band is hit, and inside two bands the nearer centre line', () => {
  const [low, high] = [line([0, 0], [1000, 0]), line([0, 150], [1000, 150])];
  // The band is 200 wide, so its edge lies 100 from the centre line: at 103 the point is 3 outside
  // (sc) and 103 from the centre (d), within the reach of 8.
  expect(hitLine([low], [500, 103], 8)).toMatchObject({ sc: 3, d: 103, s: 500 });
  // At y = 90 both bands cover the point; it is 90 from the low centre line and 60 from the high
  // one.
  expect(hitLine([low, high], [500, 90], 8)?.el).toBe(high);
  expect(hitLine([low], [1009, 0], 8)).toBeNull();
});

test('a path runs on beyond its ends, and gives its height', () => {
  const pts: PathPoint[] = [[0, 0, 0], [1000, 0, 0], [1000, 1000, 500]];
  // The path is 2000 long in plan and its last piece climbs 500 in 1000. Going on 1000 beyond the
  // end gives s = 3000 and z = 500 + 500.
  expect(onPath(pts, [1000, 2000])).toMatchObject({ off: 0, s: 3000, z: 1000 });
  // An inner corner is no end, so neither piece runs on past it and the point falls on the corner
  // itself.
  expect(onPath(pts, [1100, -200]).s).toBe(1000);
});

test('a fitting at a cut goes to one piece only', () => {
  const run = { valves: [{ s: 1000.4 }, { s: 1500 }], instruments: [{ s: 0 }] };
  // 1000.4 is a hair past the cut. The first piece keeps it unchanged, and the second piece must
  // then leave it out.
  expect(along(run, 0, 1000)).toEqual({ valves: [{ s: 1000.4 }], instruments: [{ s: 0 }] });
  expect(along(run, 1000, 2000)).toEqual({ valves: [{ s: 500 }], instruments: [] });
});

test('an offset corner lies on the bisector', () => {
  const [, corner] = offsetPoints([[0, 0], [1000, 0], [1000, 1000]], 100);
  expect(corner).toEqual([900, 100]);
  // A path that folds straight back has no usable bisector; the corner is then set off square to
  // the piece before it.
  expect(offsetPoints([[0, 0], [1000, 0], [0, 0]], 100)[1]).toEqual([1000, 100]);
  // a closed outline keeps its first corner
  expect(offsetPoints([[0, 0], [1000, 0], [1000, 1000], [0, 1000], [0, 0]], 100)).toEqual([[100, 100], [900, 100], [900, 900], [100, 900], [100, 100]]);
});

describe('a curtain system as a line', () => {
  const at = (...places: number[]) => places.map((each) => ({ at: each, m: true }));
  // In 9000 the upright at 8400 leaves 600 to the end and stays. In 8401 it would leave 1 mm, so
  // it is dropped.
  test.each([
    [9000, [1200, 2400, 3600, 4800, 6000, 7200, 8400]],
    [8401, [1200, 2400, 3600, 4800, 6000, 7200]],
    [3000, [1200, 2400]],
  ])('made %i mm long', (long, places) => expect(gridOver(at(1200, 2400, 3600, 4800), 0, long, 0, 6000, 1200)).toEqual(at(...places)));

  test('only an upright rectangle is one', () => {
    const outline: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]];
    const upright = { frame: makeFrame([0, 0, 0], [0, -1, 0], [1, 0, 0]), source: 'line' };
    expect(uprightCurtain({ ...upright, outline })).toEqual({ u0: 0, u1: 4000, v0: 0, v1: 3000 });
    // One corner off by 0.6 mm is enough to refuse the outline.
    expect(uprightCurtain({ ...upright, outline: outline.with(2, [3999.4, 3000]) })).toBeNull();
  });
});

test('beams, separators and grid lines of a level move as one step', async () => {
  const { editor, levels, w } = await openBuilding([0]);
  const [{ id, guid: storey }] = levels();
  editor.modelChange(placeBeams({ storey, segs: [{ a: [0, 0], b: [1000, 0] }] }));
  editor.modelChange(drawBounds({ storey, lines: [{ a: [0, 100], b: [1000, 100] }] }));
  editor.modelChange(placeGrid({ storey, axes: [{ a: [0, 200], b: [1000, 200] }] }));
  const elements = readLineElements(w(), id);
  expect(elements.map(({ kind, t }) => [kind, t])).toEqual([['beam', 200], ['separator', 0], ['grid', 0]]);
  editor.modelChange(moveLines(elements.map((el) => ({ el, dx: 50, dy: 0 }))));
  expect(readLineElements(w(), id).map(({ pts }) => pts[0][0])).toEqual([50, 50, 50]);
  editor.undo();
  expect([readBeams(w())[0].a, readGrids(w())[0].axes[0].a]).toEqual([[0, 0], [0, 200]]);
});

test('a curtain system made longer keeps its uprights, and goes on with them', async () => {
  const { editor, levels, w } = await openBuilding([0]);
  const [{ id, guid: storey }] = levels();
  editor.modelChange(placeCurtain({ storey, ...wallCurtain({ a: [0, 1000], b: [6000, 1000], z: 0, height: 3000 })!, spacingU: 1200 }));
  const line = () => readLineElements(w(), id)[0];
  // The uprights stay where they stood in the building: 1200 falls before the new start at 2000,
  // 2400 becomes the first, and the spacing of 1200 runs on to 8400.
  editor.modelChange(setLines([{ el: line(), pts: [[2000, 1000], [9000, 1000]] }]));
  editor.modelChange(moveLines([{ el: line(), dx: 0, dy: 500 }]));
  const [{ frame, linesU }] = readCurtains(w());
  // Places in linesU count along the curtain's own frame, so they are turned into building
  // coordinates before they are compared.
  expect([line().pts, linesU.map(({ at }) => fromPlane(frame, at, 0)[0])]).toEqual([[[2000, 1500], [9000, 1500]], [2400, 3600, 4800, 6000, 7200, 8400]]);
});
