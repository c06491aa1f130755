/*
 * Sends values through pack and unpack and expects them back equal, with keys, numbers and long
 * texts picked to strain the sharing of shapes and the separate arrays.
 */
import { expect, test } from 'vitest';
import { pack, unpack } from './model-pack';

test.each([
  ['an empty key beside no keys', { a: {}, b: { '': 5 }, c: 7 }],
  ['keys that hold the mark between keys', [{ 'a\0b': 1, c: 2 }, { a: 3, 'b\0c': 4 }, { a: 5, b: 6, c: 7 }, { 'a\0b': 8, c: 9 }]],
  ['a key named __proto__', [JSON.parse('{"__proto__": 1}'), { a: -0 }]],
  ['texts, numbers and bytes', { s: ['é', 'x'.repeat(70), 'x'.repeat(70)], n: [1, -1.5, 2 ** 40], b: Uint8Array.of(1, 2), u: [null, true, false] }],
])('%s come back', (_, value) => expect(unpack(pack(value))).toEqual(value));
