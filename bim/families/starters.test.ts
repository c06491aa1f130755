/*
 * Builds each starter in its usual size and with Width and Height at 0.8 and 1.5 times that, and
 * checks that the evaluation gives no error and roughly fills the size asked for. Other params
 * keep their usual values.
 */
import { expect, test } from 'vitest';
import { boundsOf, evaluateFamily, sizeHandles } from '../../engines/family';
import { starters } from './starters';

test('everything to start from is built in its usual size and in others', () => {
  expect(starters().length).toBeGreaterThan(20);
  for (const family of starters()) {
    const { params, name, host } = family;
    const usual = Object.fromEntries(params.map(({ key, value }) => [key, value]));
    for (const scale of [1, 0.8, 1.5]) {
      const values = { ...usual, Width: Number(usual.Width) * scale, Height: Number(usual.Height) * scale };
      const ev = evaluateFamily(family, values);
      // The name stands in the pair so that a failure tells which family it was.
      expect([name, ev.error]).toEqual([name, null]);
      const box = boundsOf(ev)!;
      // Lowest and highest point, with 10 of tolerance at both ends.
      expect([name, box[2] <= 10, box[5] >= values.Height - 10]).toEqual([name, true, true]);
      if (host === 'wall') expect([name, box[0] <= 0, box[3] >= values.Width]).toEqual([name, true, true]);
      else expect([name, Math.round(box[3] - box[0])]).toEqual([name, expect.toSatisfy((wide: number) => Math.abs(wide - values.Width) <= values.Width * 0.5)]);
    }
    expect([name, sizeHandles(family, usual).length]).toEqual([name, expect.toSatisfy((n: number) => n >= 2)]);
  }
});
