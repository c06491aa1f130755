/*
 * Checks how presence records are cleaned and reduced, and the geometry by which others are drawn
 * and followed, all without a page or a viewer. `view` builds the 3D views and `fromAbove`
 * projects them so simply that the expected pixels can be worked out from the millimetres by hand.
 */
import { describe, expect, test } from 'vitest';
import { type Box6, boxRect, cameraMark, capBoxes, type P3, readPresence, same3d, step2d, viewBody, type View3d } from './presence';

const view = (e: P3, t: P3): View3d => ({ k: '3d', e, t });
/// Looks down on the ground: 1 mm is 1 px, nothing behind 1000 is seen.
const fromAbove = ([x, y, z]: P3) => (z > 1000 ? null : ([x, y] as const));
const size = { w: 800, h: 600 };

describe('what others send', () => {
  test('bad members are left out, and long texts cut', () => {
    // The pointer lacks a third number, and the second box has a low x of 3 above its high of 1.
    expect(readPresence({ sp: 'a'.repeat(200), cur: [1, 2], sel: [[0, 0, 0, 1, 1, 1], [3, 0, 0, 1, 1, 1], 'x'], cmd: 'Wall\u202E\n drawn' })).toEqual({ sp: 'a'.repeat(80), cur: null, sel: [[0, 0, 0, 1, 1, 1]], cmd: 'Wall drawn' });
    expect([readPresence(null), readPresence([1]), readPresence('x')]).toEqual([null, null, null]);
  });

  test.each([
    [{ k: '3d', e: [0, 0, 0], t: [0, 0, 0] }, null],
    [{ k: '3d', e: [0, 0, 0], t: [0, 0, 1], f: 180 }, view([0, 0, 0], [0, 0, 1])],
    [{ k: '3d', e: [0, 0, NaN], t: [0, 0, 1] }, null],
    [{ k: '2d', c: [0, 0], u: 0, w: 1, h: 1 }, null],
    [{ k: '4d' }, null],
    [7, null],
  ])('the view %j', (given, read) => expect(viewBody(given)).toEqual(read));
});

test('fifty boxes go out as eleven and one round all others', () => {
  const boxes = Array.from({ length: 50 }, (_, i): Box6 => [i, 0, 0, i + 1, 1, 1]);
  const sent = capBoxes(boxes);
  // Boxes 0 to 10 stay as they are; 11 to 49 share one that runs from x 11 to 50.
  expect([sent.length, sent.at(-1)]).toEqual([12, [11, 0, 0, 50, 1, 1]]);
});

test('a box is drawn by the corners that are seen', () => {
  // The four corners at height 2000 are unseen, and the four on the ground still give the whole
  // rectangle.
  expect(boxRect([10, 20, 0, 30, 50, 2000], fromAbove)).toEqual({ x: 10, y: 20, w: 20, h: 30 });
  expect(boxRect([10, 20, 1500, 30, 50, 2000], fromAbove)).toBeNull();
});

describe('camera marks', () => {
  test('the lens looks where the person does', () => {
    // The target is 300 px away, but the line is cut at 60.
    expect(cameraMark(view([100, 100, 0], [100, 400, 0]), fromAbove, size, null)).toEqual({ x: 100, y: 100, way: [0, 1], line: 60 });
    expect(cameraMark(view([100, 100, 0], [130, 100, 0]), fromAbove, size, null)).toMatchObject({ way: [1, 0], line: 30 });
    // what they look at is out of sight, but not the beginning of the way there
    expect(cameraMark(view([100, 100, 0], [500, 100, 3000]), fromAbove, size, null)).toMatchObject({ way: [1, 0], line: 60 });
  });
  test('who looks straight at us has no direction, and who stands where we do no mark', () => {
    // One pixel of movement on the screen is below the 2 that a direction needs.
    expect(cameraMark(view([100, 100, 0], [101, 100, 900]), fromAbove, size, null)).toEqual({ x: 100, y: 100, way: null, line: 0 });
    // The eyes are 1 mm apart, and 2 percent of a sight of 300 mm allows 6.
    expect(cameraMark(view([100, 100, 0], [100, 400, 0]), fromAbove, size, view([101, 100, 0], [100, 400, 0]))).toBeNull();
    // An x of 900 lies outside the 800 px of the view.
    expect(cameraMark(view([900, 100, 0], [100, 400, 0]), fromAbove, size, null)).toBeNull();
  });
});

test('two 3D views are the same within half a percent of their distance', () => {
  // Half a percent of 1000 mm is 5, so 4 passes and 6 doesn't.
  const one = view([0, 0, 0], [1000, 0, 0]);
  expect([same3d(one, view([4, 0, 0], [1000, 4, 0])), same3d(one, view([6, 0, 0], [1000, 0, 0])), same3d(one, null)]).toEqual([true, false, false]);
});

test('a plan that follows shows all that the other shows', () => {
  const theirs = { k: '2d', c: [1000, 2000], u: 10, w: 800, h: 600 } as const;
  // Half the width needs twice the 10 mm per pixel, so 40 has to become 20, a zoom of 2. At 20 mm
  // per pixel, 1000 and 2000 mm are 50 and 100 px.
  expect(step2d({ ...theirs, c: [1000, 2000] }, { k: '2d', c: [0, 0], u: 40, w: 400, h: 600 })).toEqual({ zoom: 2, pan: [-50, 100] });
  // too little to see
  expect(step2d({ ...theirs, c: [1004, 2000] }, { ...theirs, c: [1000, 2000], u: 10.01 })).toEqual({ zoom: 1, pan: [0, 0] });
});
