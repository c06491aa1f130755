/// Swaying frames and columns that wall rails hold, against sums done by hand.

import { expect, test } from 'vitest';
import { steelSection } from '../../bim/structure/analysis/frame-sections';
import { findSection } from '../../bim/structure/steel/sections';
import { checkFrame, cleanDesign, FIX, RELEASES, solveFrame, type FrameModel } from './index';
import { raisedForSway } from './sway';

/**
 * The id repeats the section's name, which is how the members' 'HEB200' finds its values in the
 * model's list.
 */
const section = (name: string) => ({ id: name, ...steelSection(findSection(name)!) });
const steel = { id: 'steel', E: 210_000, G: 81_000, rho: 7850 };

test('what pushes a frame sideways is raised by how near it is to buckling', () => {
  // The force stands on each of the two heads, so the storey carries 2P = 1000 kN. The pinned beam
  // gives the columns no restraint against turning, which leaves two plain cantilevers to work out
  // by hand.
  const P = 500e3;
  const model: FrameModel = {
    name: '', nodes: [[0, 0], [0, 4000], [6000, 4000], [6000, 0]].map(([x, z], k) => ({ id: `n${k}`, x, y: 0, z })),
    members: [['l', 0, 1], ['b', 1, 2], ['r', 3, 2]].map(([id, i, j]) => ({ id: String(id), i: `n${i}`, j: `n${j}`, section: 'HEB200', material: 'steel', ...(id === 'b' ? { rel: { i: RELEASES.pinned, j: RELEASES.pinned } } : {}) })),
    sections: [section('HEB200')], materials: [steel], supports: ['n0', 'n3'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [
      { id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: ['n1', 'n2'].map((node) => ({ type: 'node' as const, node, F: [0, 0, -P, 0, 0, 0] })) },
      { id: 'W', name: '', kind: 'wind', selfWeight: 0, loads: [{ type: 'node', node: 'n1', F: [10e3, 0, 0, 0, 0, 0] }] },
    ],
    combos: [{ id: 'C', name: '', factors: [{ case: 'D', f: 1 }, { case: 'W', f: 1 }] }],
  };
  const sol = solveFrame(model);
  if (!sol.ok) throw new Error(sol.error.message);
  // two cantilevers: H/δ = 2 · 3EI/h³, and V = 2P
  const alpha = (3 * 210_000 * section('HEB200').Iy) / (P * 4000 ** 2);
  // With Iy near 5.7e7 mm⁴, α comes to about 4.5. That is below the limit of 10 from which 'en'
  // leaves results as they are, so this combination has to be raised.
  const { results, least } = raisedForSway(model, sol, 'en');
  expect(least).toMatchObject({ alpha: expect.closeTo(alpha, 1), set: 'combo:C' });
  // Movements are stored six to a node, so index 6 is the x movement of the node numbered 1.
  const move = (set: { u: Float64Array }) => set.u[6];
  // The dead case has no sideways total and keeps its factor of 1, and by symmetry it moves the
  // heads nowhere. The quotient is therefore the wind's factor alone, about 1 / (1 − 1/4.5) ≈
  // 1.29.
  expect(move(results['combo:C']) / move(sol.results['combo:C'])).toBeCloseTo(1 / (1 - 1 / alpha), 2);
  const second = solveFrame(model, { secondOrder: true });
  // A precision of 0.7 digits allows a difference of about 0.1, as the factor only approximates a
  // second-order solution. If that solution fails, the value is false and the expectation fails
  // too.
  expect(second.ok && move(results['combo:C']) / move(second.results['combo:C'])).toBeCloseTo(1, 0.7);
});

test('wall rails hold a column only in their own direction', () => {
  const column = (rails: 'x' | 'y' | null): FrameModel => {
    // Rails meet the column at 2000 and 4000 mm, so each free length is a third of 6000 mm.
    // Without rails the column is a single member.
    const heights = rails ? [0, 2000, 4000, 6000] : [0, 6000];
    return {
      name: '',
      nodes: [...heights.map((z, k) => ({ id: `n${k}`, x: 0, y: 0, z })), ...(rails ? [1, 2].map((k) => ({ id: `r${k}`, x: rails === 'x' ? 3000 : 0, y: rails === 'y' ? 3000 : 0, z: heights[k] })) : [])],
      members: [
        ...heights.slice(1).map((_, k) => ({ id: `c:${k}`, i: `n${k}`, j: `n${k + 1}`, section: 'HEB200', material: 'steel', from: { ref: 'c' } })),
        ...(rails ? [1, 2].map((k) => ({ id: `rail${k}`, i: `n${k}`, j: `r${k}`, section: 'HEB200', material: 'steel', from: { ref: `rail${k}` }, light: true as const })) : []),
      ],
      sections: [section('HEB200')], materials: [steel], supports: [{ node: 'n0', fix: FIX.fixed }, ...(rails ? ['r1', 'r2'].map((node) => ({ node, fix: FIX.pinned })) : [])],
      cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: [{ type: 'node', node: `n${heights.length - 1}`, F: [0, 0, -500e3, 0, 0, 0] }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'D', f: 1 }] }],
    };
  };
  const buckling = (rails: 'x' | 'y' | null, more: object = {}) => {
    const model = column(rails);
    const found = checkFrame(model, solveFrame(model), cleanDesign({ code: 'en', sway: 1, ...more }));
    if (!found.ok) throw new Error(found.error);
    return found.members[0].rows.find(({ check }) => check === 'buckling')!.ratio;
  };
  // The column without rails is the measure for both held cases.
  const whole = buckling(null);
  // The same column without rails, with one buckling length at a time cut to a third by hand: what
  // rails 2000 mm apart should achieve.
  const held = { y: buckling(null, { kz: 1 / 3 }), z: buckling(null, { ky: 1 / 3 }) };
  // Makes sure that holding this axis changes the ratio clearly; otherwise the comparison below
  // would prove little.
  expect(held.y).toBeLessThan(0.8 * whole);
  // Both lists are put in rising order, so the two ratios are compared as a pair, each within
  // 0.005.
  const found = [buckling('x'), buckling('y')].sort((a, b) => a - b);
  expect(found).toEqual([expect.closeTo(Math.min(held.y, held.z), 2), expect.closeTo(Math.max(held.y, held.z), 2)]);
});
