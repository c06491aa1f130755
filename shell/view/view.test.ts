/*
 * Checks the geometry behind the view cube in plain numbers: the camera's projection and rays,
 * picking and walking over the cube's parts, turning and blending views, and where the cube is
 * placed. In the vectors X runs to the right, Y away from the front and Z up. A view's `dir`
 * points from the eye into the scene, so the front is seen along +Y.
 */
import { expect, test } from 'vitest';
import { Camera, VIEWS, type Vec3 } from './camera';
import { parsePlace, placeFromStore, placeToStore, snapPlace } from './cube-place';
import { animateView, keyStep, letterVisibility, nearestTarget, orbitView, pickTarget, slerpView, stepView, targetVector, TARGETS, viewAngle, viewForTarget, viewFromLetter, type ViewRecord } from './cube-geometry';

const FRONT: ViewRecord = { dir: [0, 1, 0], up: [0, 0, 1] };
const close = (a: Vec3, b: Vec3) => a.forEach((value, i) => expect(value).toBeCloseTo(b[i], 9));

test('a ray goes through the point that lands on its px, in perspective and parallel', () => {
  const cam = new Camera();
  for (const persp of [true, false]) {
    cam.persp = persp;
    for (const point of [[0, 0, 1], [2, -1, 3]] as Vec3[]) {
      const [x, y] = cam.project(point)!;
      const { o, d } = cam.ray(x, y);
      // The dot product gives the distance along the ray, so going on from `o` reaches the point
      // only if `d` has length 1 and the point really lies on the ray.
      const along = (point[0] - o[0]) * d[0] + (point[1] - o[1]) * d[1] + (point[2] - o[2]) * d[2];
      close(point, o.map((value, i) => value + d[i] * along) as unknown as Vec3);
    }
    // The depth is compared with itself, so just the px count here: the target falls on 400, 300.
    close(cam.project(cam.target)!, [400, 300, cam.project(cam.target)![2]]);
  }
  const behind: Vec3 = [18, -24, 15];
  // The loop ended with `persp` false, and without perspective a point behind the eye still has a
  // place.
  expect(cam.project(behind)).not.toBeNull();
  cam.persp = true;
  expect([cam.project(behind), cam.project(cam.eye)]).toEqual([null, null]);
});

test('the top view has Y up the screen; zooming stops at its ends', () => {
  const cam = new Camera();
  cam.fit({ min: [-1, -1, -1], max: [1, 1, 1] }, VIEWS.top);
  close(cam.axes().x, [1, 0, 0]);
  expect(cam.axes().y[1]).toBeGreaterThan(0.99);
  const before = cam.eye;
  cam.zoomAt(1e-9);
  // `toBe` compares identity: a zoom beyond the end must leave the same array, not an equal one.
  expect(cam.eye).toBe(before);
});

test('each part of the cube is picked where it is drawn', () => {
  // Down is positive, so -0.9 lies near the upper edge; 1.2 is past the cube.
  expect([pickTarget(FRONT, 0, 0), pickTarget(FRONT, 0, -0.9), pickTarget(FRONT, 0.9, -0.9), pickTarget(FRONT, 1.2, 0)]).toEqual(['front', 'top-front', 'top-front-right', null]);
  // 6 sides, 12 edges and 8 corners.
  expect(TARGETS).toHaveLength(26);
  for (const key of TARGETS) expect(nearestTarget(viewForTarget(key)!)).toBe(key);
  expect([targetVector('top-front-right'), targetVector('up'), targetVector('')]).toEqual([[1, -1, 1], null, null]);
});

test('the arrow keys walk around the cube', () => {
  const facingNorth: ViewRecord = { dir: [0, 0, -1], up: [0, 1, 0] };
  const steps: [string, 'left' | 'right' | 'up' | 'down', string][] = [['top', 'down', 'top-front'], ['top', 'up', 'top'], ['top', 'left', 'top'], ['top-front', 'up', 'top'], ['front', 'right', 'front-right'], ['front', 'down', 'bottom-front'], ['bottom-front', 'down', 'bottom'], ['bottom', 'up', 'bottom-front']];
  for (const [key, which, next] of steps) expect(keyStep(key, which, facingNorth), `${key} ${which}`).toBe(next);
});

test('a drag never tips the view over, and steps turn it by quarters', () => {
  for (const dy of [-300, 300, -140]) {
    const { dir, up } = orbitView(FRONT, 0, dy);
    expect(dir[1]).toBeGreaterThan(0);
    expect(up[2]).toBeGreaterThan(0);
  }
  let view = FRONT;
  for (let i = 0; i < 4; i++) view = stepView(view, 'left');
  expect(viewAngle(view, FRONT)).toBeCloseTo(0);
  close(stepView(FRONT, 'up').dir, [0, 0, -1]);
});

test('letters that close on each other give way, and stand for views', () => {
  // Looking north-east, N lines up with W and E with S; the nearer two win.
  const shown = letterVisibility({ dir: [Math.SQRT1_2, Math.SQRT1_2, 0], up: [0, 0, 1] });
  expect(shown.n + shown.e).toBeLessThan(1);
  expect(shown.s + shown.w).toBeGreaterThan(1);
  close(viewFromLetter('e', FRONT)!.dir, [-1, 0, 0]);
  expect(viewFromLetter('x', FRONT)).toBeNull();
});

test('a view halfway lies between, and equal views need no turn', () => {
  const side = viewForTarget('right')!;
  const half = slerpView(FRONT, side, 0.5);
  expect(viewAngle(FRONT, half)).toBeCloseTo(viewAngle(half, side));
  close(slerpView(FRONT, side, 1).dir, side.dir);
  const seen: boolean[] = [];
  animateView(FRONT, FRONT, (_, last) => seen.push(last), { done: () => seen.push(false) });
  // `true` is the single last step, `false` comes from `done`, and both come before `animateView`
  // returns.
  expect(seen).toEqual([true, false]);
});

test('the cube snaps to margins and the middle, and stored places are read with care', () => {
  const cube = [100, 100] as const;
  // The margin is 12: 1000 - 100 - 12 = 888, near enough to 895.
  expect(snapPlace(895, 300, [1000, 1000], cube)).toEqual({ left: 888, top: 300, ax: 'right', ay: undefined });
  expect(snapPlace(3, 440, [110, 1000], cube)).toMatchObject({ left: 5, top: 450, ax: 'center', ay: 'middle' });
  expect([parsePlace('{'), parsePlace({ fx: 1.5, fy: 0 })]).toEqual([null, null]);
  expect(parsePlace({ fx: 0.5, fy: 0, ax: 'nowhere' })).toEqual({ fx: 0.5, fy: 0 });
  // The share of the free width carries over: 400 of 900 px is 4/9, and 4/9 of 1900 is 844.4. The
  // snapped top stays at the margin.
  const kept = placeToStore(snapPlace(400, 2, [1000, 500], cube), [1000, 500], cube);
  expect(placeFromStore(kept, [2000, 500], cube)).toEqual({ left: expect.closeTo(844.4, 0), top: 12 });
});
