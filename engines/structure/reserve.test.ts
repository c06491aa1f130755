/*
 * Checks the search for a load factor first on made-up utilisations with known answers, then on a
 * real beam that is solved and checked. Both searches are generators, so a helper runs them to
 * their end and hands back what they return, dropping the progress they yield.
 */
import { expect, test } from 'vitest';
import { steelSection } from '../../bim/structure/analysis/frame-sections';
import { findSection } from '../../bim/structure/steel/sections';
import { cleanDesign, FIX, RELEASES, solveFrame, type FrameModel } from './index';
import { reserve, reserves } from './reserve';

function done<T>(steps: Generator<number, T>): T {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
// eslint-disable-next-line require-yield
const linear = (part: number) => function* (factor: number): Generator<number, number> { return part * factor; };

// A share of 0.4 passes at 1 and 2 and fails at 4, and the search closes in on 2.5. At 1e-9 the
// doubling passes 512, and 1024 is over the maximum of 1000.
test('the factor at which a utilisation reaches 1', () => {
  expect(done(reserve(linear(0.4)))).toMatchObject({ factor: expect.closeTo(2.5, 2), bounded: true, utilAsLoaded: 0.4 });
  expect(done(reserve(linear(1.5))).factor).toBeCloseTo(2 / 3, 2);
  expect(done(reserve(linear(1e-9)))).toMatchObject({ factor: Infinity, bounded: false, atLeast: 512 });
  expect(() => done(reserve(linear(NaN)))).toThrow('did not give a number');
});

test('a beam bears its load as often as its plastic moment holds the moment in its middle', () => {
  const section = { id: 's', ...steelSection(findSection('IPE300')!) };
  const model: FrameModel = {
    name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 6000, y: 0, z: 0 }], members: [{ id: 'm', i: 'a', j: 'b', section: 's', material: 'steel', rel: { i: RELEASES.pinned, j: RELEASES.pinned } }],
    sections: [section], materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }], supports: ['a', 'b'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'udl', member: 'm', dir: 'Z', w: -10 }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'L', f: 1 }] }],
  };
  const sol = solveFrame(model);
  if (!sol.ok) throw new Error(sol.error.message);
  const [found] = done(reserves(model, sol, cleanDesign({ code: 'en', grade: 'S355', lbRatio: 0.01 })));
  // The load gives 10 · 6000² / 8 = 45e6 N·mm against 628.4e3 · 355 = 223e6, so the factor is
  // about 4.96.
  expect(found.factor! / ((628.4e3 * 355) / ((10 * 6000 ** 2) / 8))).toBeCloseTo(1, 2); // Wpl of the tables
  expect([found.combo, found.member]).toEqual(['C', 0]);
});
