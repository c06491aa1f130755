/*
 * Checks pack and unpack against fixed bytes and against each other. Short values are compared
 * with their hex form and long ones go there and back. Malformed input must throw with a telling
 * part of the message.
 */
import { expect, test } from 'vitest';
import { pack, unpack, type Packed } from './msgpack';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

// the bytes are those of the published format description
test.each<[Packed, string]>([
  [null, 'c0'],
  [true, 'c3'],
  [127, '7f'],
  [128, 'cc80'],
  [65536, 'ce00010000'],
  [2 ** 40, 'cf0000010000000000'],
  [-1, 'ff'],
  [-33, 'd0df'],
  [-(2 ** 31), 'd280000000'],
  [1.5, 'cb3ff8000000000000'],
  ['é', 'a2c3a9'],
  [new Uint8Array([1, 2]), 'c4020102'],
  [[1, [2]], '92019102'],
  [{ a: 1, b: undefined }, '81a16101'],
])('%j is written as %s and read back', (value, bytes) => {
  expect(hex(pack(value))).toBe(bytes);
  // Compares bytes, not values, because an undefined member is left out and doesn't come back.
  expect(pack(unpack(pack(value)))).toEqual(pack(value));
});

test('long values keep their members', () => {
  // 70,000 is above 65,535, so text, bytes and list each need a four-byte length and make the
  // writer's buffer grow.
  const value = { text: 'x'.repeat(70_000), bytes: new Uint8Array(70_000).fill(7), list: Array.from({ length: 70_000 }, (_, i) => i) };
  expect(unpack(pack(value))).toEqual(value);
});

test('binary strings are copies of their own', () => {
  const frame = pack(new Uint8Array([1, 2, 3]));
  const read = unpack(frame) as Uint8Array;
  // Wiping the frame would show in the result if it were a view of it.
  frame.fill(0);
  expect([...read]).toEqual([1, 2, 3]);
});

test.each([
  ['0102', 'trailing bytes'],
  ['', 'end within'],
  ['a5616263', 'end within'],
  ['ddffffffff', 'end within a list'],
  ['dfffffffff', 'end within a map'],
  ['8101c0', 'a key is no text'],
  ['a1ff', 'utf-8'],
  ['d40100', 'are not read'],
  [`${'91'.repeat(200)}c0`, 'too deeply'],
])('%.20s… is refused', (bytes, why) => {
  expect(() => unpack(Buffer.from(bytes, 'hex'))).toThrow(why);
});
