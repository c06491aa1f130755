/*
 * Checks that a pose survives the trip from one person's room to another's reader, and that odd
 * records are refused or brought into range.
 */
import { Matrix4, Quaternion, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { rigMatrix, startRig } from './xr-core';
import { cleanPeer, packPresence } from './xr-presence';

test('others see head and pointer where they are in the model, whatever the scale and turn of the room', () => {
  const rig = { ...startRig({ eye: new Vector3(5, 8, 2), target: new Vector3(9, 0, 2) }, () => 3), scale: 0.5 };
  // The rig starts at x 5, floor 3, z 2. Half scale doubles lengths, so 1.5 m up and 1 m ahead
  // become 3 and 2: (7, 6, 2).
  const head = new Matrix4().makeTranslation(0, 1.5, -1);
  const sent = packPresence({ head, left: null, right: head, rig, mode: 'measure', pointer: new Vector3(0, 0, -2) }, rigMatrix(rig).invert());
  const read = cleanPeer({ xr: JSON.parse(JSON.stringify(sent)) })!;
  const near = (at: Vector3, ...to: number[]) => expect(at.distanceTo(new Vector3(...to))).toBeLessThan(0.002);
  // ahead is towards +X in the model, and half as large in the room means twice as far there
  near(read.head.p, 7, 6, 2);
  near(read.pointer!, 9, 3, 2);
  near(new Vector3(0, 0, -1).applyQuaternion(read.head.q), 1, 0, 0);
  expect(read).toMatchObject({ left: null, scale: 0.5, mode: 'measure', table: false });
});

const h = [0, 1700, 0, ...new Quaternion().toArray()];
// A broken head refuses the whole member; other bad fields fall back singly: scale 5 is clamped to
// 1, and 1e11 mm is past the limit of 1e10.
test.each<[object, object | null]>([
  [{ v: 2, h }, null],
  [{ v: 1, h: h.slice(1) }, null],
  [{ v: 1, h: [...h.slice(1), Number.NaN] }, null],
  [{ v: 1, h, s: 5, m: 'fly', t: 1, p: [0, 1e11, 0], l: 'x' }, { scale: 1, mode: 'teleport', table: false, pointer: null, left: null }],
  [{ v: 1, h, s: 0, t: true }, { scale: 0.0001, table: true }],
])('what others send is cleaned: %j', (xr, wanted) => {
  if (wanted) expect(cleanPeer({ xr })).toMatchObject(wanted);
  else expect(cleanPeer({ xr })).toBeNull();
});
