/*
 * Pins down the strips that cover a wall and the rolls they are cut from, with figures small
 * enough to check by hand.
 */
import { expect, test } from 'vitest';
import { cleanRoll, cutPlan, ROLL_DEFAULTS, stripsOf } from './rolls';

// Strips start at 0, 500, 1000, 1500 and 2000. The door covers two of them fully, leaving 2500 −
// 2000 + 100 = 600; the one at 1500 is covered for 100 mm and stays whole.
test('a strip over a door is a short piece, and one beside it isn’t', () => {
  const door = { s0: 500, s1: 1600, v0: 0, v1: 2000 };
  const strips = stripsOf([{ wall: 'w', long: 2100, height: 2500, holes: [door] }], { width: 500, trim: 100 });
  expect(strips.map(({ at, length }) => [at, length])).toEqual([[0, 2600], [500, 600], [1000, 600], [1500, 2600], [2000, 2600]]);
  const window = stripsOf([{ wall: 'w', long: 500, height: 2500, holes: [{ s0: 0, s1: 500, v0: 900, v1: 2100 }] }], { width: 500, trim: 0 });
  expect(window.map(({ length }) => length)).toEqual([900, 400]);
});

// With a repeat of 640 the second piece waits from 2600 to 3200, or to 2880 if offset by 320.
test('pieces begin where the pattern does', () => {
  const strips = Array.from({ length: 4 }, (_, i) => ({ length: 2600, second: i % 2 === 1 }));
  const plan = (repeat: number, match: 'none' | 'straight' | 'offset', of = strips) => {
    const { rolls, cuts } = cutPlan(of, { length: 10_050, repeat, match });
    return [rolls, cuts.map(({ roll, from }) => `${roll}:${from}`).join(' ')];
  };
  expect(plan(0, 'none')).toEqual([2, '1:0 1:2600 1:5200 2:0']);
  expect(plan(640, 'straight')).toEqual([2, '1:0 1:3200 1:6400 2:0']);
  expect(plan(640, 'offset')).toEqual([2, '1:0 1:2880 1:5760 2:320']);
  expect(plan(0, 'none', [{ length: 12_000, second: false }])[0]).toBe(2);
  expect([cleanRoll({ width: 530, length: 10_050 }), cleanRoll({ width: 0, length: 1 }), cleanRoll({ ...ROLL_DEFAULTS, match: 'odd' })]).toEqual([{ ...ROLL_DEFAULTS, trim: 0 }, null, null]);
});
