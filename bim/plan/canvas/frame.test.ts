/*
 * Checks how the plan is fitted, panned, zoomed and turned on a canvas of 1000 by 600 pixels. Each
 * test sets the fields of a fresh `PlanFrame`, moves it, and compares places on the canvas with
 * plan points.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { PlanFrame } from './frame';

function frame(w = 1000, h = 600): PlanFrame {
  return Object.assign(new PlanFrame(), { w, h2: h });
}

test('without a drawing the plan shows 12 m either way, and small things never fill it', () => {
  const view = frame();
  view.fitTo(null);
  // The height decides: 600 px less the margin of 60 leave 540 for 12 m. The box of 200 mm below
  // counts as 1000 mm, hence 0.54.
  expect(view.scale).toBeCloseTo(540 / 12_000);
  view.fitTo({ x0: 0, y0: 0, x1: 200, y1: 200 });
  expect(view.scale).toBeCloseTo(0.54);
});

test('bars over the plan keep their room free', () => {
  const view = Object.assign(frame(), { padTop: 50, padLeft: 100 });
  const box = { x0: 0, y0: 0, x1: 8000, y1: 5000 };
  view.fitTo(box);
  const [left, top] = view.toScreen([0, 5000]);
  const [right, bottom] = view.toScreen([8000, 0]);
  // The scale is 490 / 5000 = 0.098, so the box runs from x = 158 to 942, with 58 px free on
  // either side.
  expect(left - 100).toBeCloseTo(1000 - right);
  expect(top - 50).toBeCloseTo(600 - bottom);
  expect(view.outside(box)).toBe(false);
  view.pan(-60, 0);
  expect(view.outside(box)).toBe(false);
  view.pan(-100, 0);
  expect(view.outside(box)).toBe(true);
  expect(view.userMoved).toBe(true);
});

test('zooming keeps what is under the pointer there, within its limits', () => {
  const view = Object.assign(frame(), { turn: 30 });
  view.fitTo(null);
  const at: Point = [300, 200];
  const p = view.fromCanvas(...at);
  // The last scale is below the least one; the point must stay put at the clamped scale too.
  for (const scale of [view.scale * 100, 0.5, 1e-9]) {
    view.zoom(scale, at);
    expect(view.toScreen(p).map(Math.round)).toEqual(at);
  }
  expect(view.scale).toBe(0.0005);
  view.zoom(50, at);
  expect(view.scale).toBe(20);
});

test('a turned view turns the plan anticlockwise on the page', () => {
  const view = Object.assign(frame(), { turn: 90, scale: 1, cx: 0, cy: 0 });
  const [x, y] = view.toScreen([100, 0]);
  expect([Math.round(x), Math.round(y)]).toEqual([500, 200]);
  expect(view.fromCanvas(500, 200).map(Math.round)).toEqual([100, 0]);
});
