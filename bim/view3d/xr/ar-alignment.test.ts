/*
 * Checks how a model is laid on a real room from two point pairs, and the box seen through the
 * phone. Plain coordinates go in, and the results are compared with values worked out by hand. One
 * alignment also goes through saving, JSON and loading, so the stored form must place points as
 * the matrix does.
 */
import { Matrix4, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { alignmentMatrix, alignPoints, lensPlanes, loadAlignment, recheck, saveAlignment } from './ar-alignment';

const at = (x: number, y: number, z: number) => new Vector3(x, y, z);

test('two points found in the room give the turn and the move of the model, far from its origin too', () => {
  // a quarter turn: what runs along +X in the model runs along +Z in the room, 100 mm short
  const model = [at(4e5, 3, 7e6), at(4e5 + 4, 3, 7e6)] as const;
  const made = alignPoints(model, [at(1, -1.5, 2), at(1, -1.4, 5.9)])!;
  // The pairs are 4 m and 3.9 m long in plan; half the difference falls on either end.
  expect(made.residual).toBeCloseTo(0.05, 9);
  expect(made.ty).toBeCloseTo(-4.45, 9);
  const laid = model[0].clone().applyMatrix4(alignmentMatrix(made));
  // The middles meet at z 3.95, and this point lies 2 m before them, hence 1.95 and not the 2 that
  // was found.
  expect(laid.distanceTo(at(1, -1.45, 1.95))).toBeLessThan(1e-6);
  const kept = loadAlignment(JSON.parse(JSON.stringify(saveAlignment(made, '2026-05-31'))))!;
  expect(kept.day).toBe('2026-05-31');
  // The loaded form leaves the height alone, so only the plan is compared.
  expect(kept.apply(model[0]).setY(laid.y).distanceTo(laid)).toBeLessThan(1e-6);
});

test('points one over the other say nothing of the turn', () => {
  const far = [at(0, 0, 0), at(3, 0, 0)] as const;
  // 3 m apart in height but 0.1 m in plan, under the 0.5 m that a turn needs.
  const near = [at(0, 0, 0), at(0.1, 3, 0)] as const;
  expect(alignPoints(far, near)).toBeNull();
  expect(alignPoints(near, far)).toBeNull();
});

test.each([
  [0.04, true, 0, 'keep'],
  [0.3, true, 0.3, 'move'],
  [0.6, false, null, 'again'],
])('a point found %s m beside its place: %s, moved by %s, %s', (by, ok, x, advice) => {
  // Without a turn, tx 1 takes the model's x 2 to 3, so the offset is exactly the given distance.
  const record = saveAlignment({ yaw: 0, tx: 1, tz: 0, residual: 0 });
  // a difference in height alone never counts
  expect(recheck(record, at(2, 0, 3), at(3 + by, 9, 3))).toEqual({ ok, offset: expect.closeTo(by, 9), adjust: x === null ? null : { x: expect.closeTo(x, 9), z: 0 }, advice });
});

test('what is no alignment is neither kept nor loaded', () => {
  expect(() => saveAlignment({ yaw: Number.NaN, tx: 0, tz: 0, residual: 0 })).toThrow(expect.objectContaining({ code: 'bad' }));
  // A yaw stored as text is refused, not converted.
  expect([null, 'x', { format: 'other', yaw: 0, tx: 0, tz: 0 }, { format: 'orvane-ar-alignment', yaw: '0', tx: 0, tz: 0 }].map(loadAlignment)).toEqual([null, null, null, null]);
  expect(recheck(null, at(0, 0, 0), at(0, 0, 0)).advice).toBe('no-saved');
});

test('the lens is a box ahead of the phone that stays upright when the phone is tilted', () => {
  const phone = new Matrix4().makeTranslation(5, 1.5, 5).multiply(new Matrix4().makeRotationY(Math.PI / 2)).multiply(new Matrix4().makeRotationX(-0.5));
  const planes = lensPlanes(phone)!;
  // the phone looks along -X
  const inside = (x: number, y: number, z: number) => planes.every((plane) => plane.distanceToPoint(at(x, y, z)) >= 0);
  // From the eye at (5, 1.5, 5): 0.6 m aside is in, 0.8 m is out; then too near, too far, too low
  // and too high.
  expect([inside(3, 1.5, 5.6), inside(3, 1.5, 5.8), inside(4.8, 1.5, 5), inside(1.5, 1.5, 5), inside(3, 0.3, 5), inside(3, 2.1, 5)]).toEqual([true, false, false, false, false, false]);
  expect(lensPlanes(new Matrix4().makeRotationX(-Math.PI / 2))).toBeNull();
});
