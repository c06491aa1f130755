/*
 * Checks how ids are kept apart between copies and brought back below a limit. Random draws are
 * fixed at 0, so each search starts at block 1 and steps up past taken blocks, which makes the
 * expected numbers exact.
 */
import { expect, test } from 'vitest';
import { idNumbers, narrowIds, nextNumber, openBlock, TAG_SPAN } from './id-blocks';

test('two copies count on in blocks that nobody uses', () => {
  const copy = {};
  const first = openBlock(copy, 40, [3 * TAG_SPAN + 5], { rand: () => 0 });
  expect(first).toBe(TAG_SPAN + 1);
  // Blocks 0, 1 and 3 are taken, so the draw steps from 1 to 2; with last the counter starts one
  // lower.
  expect(openBlock({}, first, [3 * TAG_SPAN + 5], { rand: () => 0, last: true })).toBe(2 * TAG_SPAN);
});

test('a counter opens a new block at the end of one', () => {
  const copy = {};
  openBlock(copy, 1, [], { rand: () => 0 });
  expect([nextNumber(5), nextNumber(0), nextNumber('x'), nextNumber(TAG_SPAN + 7)]).toEqual([5, 1, 1, TAG_SPAN + 7]);
  // blocks 0, 1 and 2 are taken: by the copy, and by the number itself
  expect(nextNumber(2 * TAG_SPAN, copy, '', () => 0)).toBe(3 * TAG_SPAN + 1);
});

test('ids are found in records, not in points', () => {
  const data = { id: 'wall12', parts: [{ id: 7 }, { id: 'x' }], points: [{ id: 'p9' }] };
  expect(idNumbers(data)).toEqual([12]);
  expect(idNumbers(data, { numeric: true })).toEqual([12, 7]);
});

test('large ids take the free numbers below the limit, in texts and names too', () => {
  const [a, b] = [TAG_SPAN + 1, TAG_SPAN + 2];
  const { obj, map, floor } = narrowIds({ [`wall${a}`]: `wall${b} and 3`, n: a }, { ids: [b, 3, 7, a], limit: 10 });
  // 7 is the highest small id, so free numbers start at 8; n stays, as plain numbers change only
  // with numeric.
  expect([obj, [...map], floor]).toEqual([{ wall8: 'wall9 and 3', n: a }, [[a, 8], [b, 9]], 8]);
  expect(() => narrowIds({}, { ids: [...Array.from({ length: 10 }, (_, i) => i + 1), a], limit: 10 })).toThrow('the ids do not fit below 10');
});
