/*
 * Checks the rig functions by sending model points through rigMatrix and comparing where they land
 * in the room, and checks the section plane by the side on which points fall. Most cases build on
 * one starting rig, which the rig functions leave unchanged.
 */
import { Box3, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { moveRig, type Rig, rigMatrix, sectionPlane, startRig, tableRig, turnRig } from './xr-core';

/**
 * Rounds to a millionth to hide floating-point noise. Adding 0 turns -0 into 0, which toEqual
 * would tell apart.
 */
const inRoom = (rig: Rig, x: number, y: number, z: number) => new Vector3(x, y, z).applyMatrix4(rigMatrix(rig)).toArray().map((value) => Math.round(value * 1e6) / 1e6 + 0);
const start = startRig({ eye: new Vector3(5, 8, 2), target: new Vector3(9, 0, 2) }, () => 3);

test('the person stands on the floor under the camera, with ahead of them what it looked at', () => {
  expect(inRoom(start, 5, 3, 2)).toEqual([0, 0, 0]);
  expect(inRoom(start, 9, 3, 2)).toEqual([0, 0, -4]);
});

test('the model turns about a person who walked off the middle of the room, and back again', () => {
  const head = new Vector3(1, 1.7, -1);
  const under = new Vector3(1, 0, -1).applyMatrix4(rigMatrix(start).invert());
  const turned = turnRig(start, head, 90);
  expect(inRoom(turned, under.x, under.y, under.z)).toEqual([1, 0, -1]);
  expect(inRoom(turnRig(turned, head, -90), 9, 3, 2)).toEqual([0, 0, -4]);
  // wherever the person is in the room, a teleport brings their feet to the place
  expect(inRoom(moveRig(turned, head, new Vector3(7, 6, 5)), 7, 6, 5)).toEqual([1, 0, -1]);
});

// 1 / 40 gives 0.025, while 1 / 0.5 = 2 is capped at 1. The height of 10 m doesn't count.
test.each([[40, 0.025], [0.5, 1]])('a model %s m across stands on the table at scale %s', (across, scale) => {
  const rig = tableRig(new Box3(new Vector3(0, -1, 0), new Vector3(across, 9, across / 2)), new Vector3(0, 1.6, 0), Math.PI / 2);
  expect(rig.scale).toBe(scale);
  expect(inRoom(rig, across / 2, -1, across / 4)).toEqual([-0.7, 0.75, 0]);
});

test.each([1, -1])('a cut at a surface takes it away towards the eye, whichever way its normal looks (%s)', (sign) => {
  // The normal has length 2 to show that it is normalized; the plane then lies at z = -0.01 for
  // both signs.
  const plane = sectionPlane(new Vector3(0, 1, 0), new Vector3(0, 0, 2 * sign), new Vector3(3, 1, 5));
  expect([0, -0.005, -0.02].map((z) => plane.distanceToPoint(new Vector3(0, 9, z)) >= 0)).toEqual([false, false, true]);
});
