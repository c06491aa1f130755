/*
 * Loads the scheduling engine through its panel and runs both example texts the way a user would,
 * then checks how `cell` turns single values into text.
 */
import { expect, it } from 'vitest';
import panel from './schedule';

it('offers examples that run as they stand, the second with an over-allocated crew', async () => {
  const { schedule } = await panel.load();
  const [chain, crews] = panel.examples.map(({ text }) => schedule(JSON.parse(text)));
  expect([chain.ok, chain.finish, chain.problems]).toEqual([true, 85, []]);
  expect(crews.ok).toBe(true);
  expect(crews.problems.length).toBeGreaterThan(0);
  expect(crews.earned).not.toBeNull();
  expect(crews.risk).not.toBeNull();
  expect([null, undefined, 0, 'a'].map(panel.cell)).toEqual(['', '', '0', 'a']);
});
