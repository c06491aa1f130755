/*
 * Runs regsSource() against a hand-made kit and problems list that hands out the source's run, so
 * it can be called directly. The steps build on each other: no provider, a provider with one
 * finding, the plan switched off, the provider gone. They steer the fake through provider and S,
 * which are read afresh at each call, so their order matters.
 */
import { expect, test, vi } from 'vitest';
import type { ProblemRun } from '../../shell/context';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { regsSource, type RulesContext, type RulesProvider } from './regulations';

test('findings come and go with the provider, and stay while no plan is shown', () => {
  let run: ProblemRun | undefined;
  const source = { invalidate: vi.fn(), dispose: vi.fn() };
  const app = { t: (key: string) => key, problems: { source: (spec: { run: ProblemRun }) => ((run = spec.run), source) } } as unknown as HalvynContext;
  let provider: RulesProvider | undefined;
  const data = { levels: [{ id: 7, name: 'Ground floor' }], derived: { spaces: [{ storey: 7 }, { storey: 7 }] } };
  const S = { on: true, level: 9, data };
  const kit = { S, ed: {}, units: 'mm', t: app.t, ask: (question: string) => (question === 'ruleStairs' ? [{ guid: 'stair' }] : provider), loopsOf: (id: number) => ({ of: id }) } as unknown as DrawKit;
  const follow = regsSource(app, () => kit);

  follow();
  expect(run).toBeUndefined();
  const asked: RulesContext[] = [];
  provider = { problems: (context) => (asked.push(context), [{ id: 'r:1', code: 'low', severity: 'error', text: 'Too low' }]) };
  follow();
  expect(run!()).toHaveLength(1);
  // Both spaces lie on storey 7, which therefore appears once. The level shown is 9, so its loops
  // come from loopsOf().
  expect([...asked[0].loops.keys()]).toEqual([7]);
  expect([asked[0].levelName(7), asked[0].levelName(1), asked[0].fmtLen(1200), asked[0].stairs]).toEqual(['Ground floor', '', '1200 mm', [{ guid: 'stair' }]]);
  S.on = false;
  expect(run!()).toBeUndefined();
  provider = undefined;
  follow();
  expect(source.dispose).toHaveBeenCalledOnce();
});
