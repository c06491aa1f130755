/*
 * Runs the clash engine on small hand-made models in millimetres. A pipe along x at height 2500 is
 * set against a beam or a wall across it, so the expected detours can be worked out by hand. The
 * earlier tests look at contact, clash search and leg hits alone; the later ones let coordinate
 * file and rank proposals. The last one keeps filing into one result, so its counts depend on the
 * order of its steps.
 */
import { expect, test } from 'vitest';
import { addProposal, askAssistants, contact, coordinate, findClashes, type FixElement, hitLegs, type Proposal } from '.';

const pipe: FixElement = { id: 'pipe', kind: 'IfcPipeSegment', path: [[0, 0, 2500], [6000, 0, 2500]], section: { w: 60, h: 60, round: true }, slope: 0, fixedEnds: [true, true] };
const beam: FixElement = { id: 'beam', kind: 'IfcBeam', box: [2900, -2000, 2400, 3100, 2000, 2700] };
const wall: FixElement = { id: 'wall', kind: 'IfcWall', box: [2900, -2000, 0, 3100, 2000, 3000] };

test('blocks at an angle meet only where their bodies do', () => {
  const slant: FixElement = { id: 'slant', kind: 'IfcWall', turn: { at: [0, 0, 0], axes: [[Math.SQRT1_2, Math.SQRT1_2, 0], [-Math.SQRT1_2, Math.SQRT1_2, 0], [0, 0, 1]], half: [1000, 50, 500] } };
  const at = (x: number, y: number): FixElement => ({ id: 'x', kind: 'IfcColumn', box: [x - 50, y - 50, -10, x + 50, y + 50, 10] });
  // The wall reaches about 742 mm along x and y, so its box covers this post, but the post's
  // middle lies 707 mm from the wall's plane and the two together reach only about 121 mm.
  expect(contact(slant, at(500, -500))).toBeNull(); // within the box round it
  expect(contact(slant, at(500, 500))?.depth).toBeCloseTo(50 + 50 * Math.SQRT2); // half the wall and half the post's diagonal
});

test('clashes between elements: parts of one thing and what only touches are none', () => {
  const box = (id: string, x: number, more = {}): FixElement => ({ id, kind: 'IfcColumn', box: [x, 0, 0, x + 100, 100, 100], ...more });
  const found = (elements: FixElement[], options = {}) => findClashes(elements, options).map(({ id, depth }) => [id, depth]);
  expect(found([box('b', 50), box('a', 0), box('c', 140)])).toEqual([['a|b', 50]]); // 10 mm are allowed
  expect(found([box('b', 50, { group: 'g' }), box('a', 0, { group: 'g' })])).toEqual([]);
  expect(found([box('b', 50), box('a', 0)], { allowed: new Set(['a|b']) })).toEqual([]);
  expect(found([box('b', 50), box('a', 0)], { among: new Set(['c']) })).toEqual([]);
});

test('the legs that run into a box', () => {
  // The first leg is 0.5 mm long and is skipped, yet the hit keeps its place in the path, 1.
  // Positions are sampled about every 15 mm on this length, hence the margin of 20.
  const [hit, ...more] = hitLegs({ ...pipe, path: [[0, 0, 2500], [0.5, 0, 2500], [6000, 0, 2500]] }, beam.box!, 0);
  expect([hit.leg, more.length, Math.abs(hit.from - 2900) < 20, Math.abs(hit.to - 3100) < 20]).toEqual([1, 0, true, true]);
  expect(hitLegs(pipe, [2900, -2000, 2600, 3100, 2000, 2700], 0)).toEqual([]);
});

test('a pipe goes round a beam without new clashes, and through a wall by an opening', () => {
  // The detour below the beam puts the pipe's middle at 2345 and its top at 2375, inside the
  // lamp's 2250 to 2390. The straight pipe reaches down to 2470 only, so pipe and beam stay the
  // only clash.
  const lamp: FixElement = { id: 'lamp', kind: 'IfcLightFixture', box: [2900, -100, 2250, 3100, 100, 2390] };
  const [under] = coordinate({ elements: [pipe, beam] }).items[0].proposals;
  expect([under.title.key, under.resolved, under.newClashes, under.fittings]).toEqual(['clashfix.p.under', true, 0, 4]);
  // with a lamp in the way it goes over the beam instead
  const [over] = coordinate({ elements: [pipe, beam, lamp] }).items[0].proposals;
  expect([over.title.key, over.newClashes]).toEqual(['clashfix.p.over', 0]);
  const [opening] = coordinate({ elements: [pipe, wall] }).items[0].proposals;
  expect([opening.actions[0].op, opening.discipline, opening.resolved]).toEqual(['opening', 'architecture', true]);
  // a drain keeps its fall
  expect(coordinate({ elements: [{ ...pipe, slope: 0.01 }, beam] }).items[0].proposals.filter(({ actions }) => actions[0].op === 'crossover')).toEqual([]);
});

test('what an assistant answers is checked like anything from outside', async () => {
  const model = { elements: [pipe, beam] };
  const result = coordinate(model, { proposers: { structure: null } });
  const good = { op: 'crossover', element: 'pipe', leg: 0, from: 2800, to: 3200, dz: -200 };
  const asked: string[] = [];
  const answers = await askAssistants(model, result, ({ discipline, clashes }) => {
    asked.push(discipline);
    if (discipline === 'structure') throw new Error('away');
    return [...Array.from({ length: 60 }, () => ({ clash: clashes[0].clash, why: 'x'.repeat(500), actions: Array.from({ length: 10 }, () => good) }))];
  });
  // Electrical, ventilation and architecture own neither element and aren't asked. The 60 answers,
  // 10 actions and 500 letters are cut to the caps.
  expect([asked, answers.length, answers[0].actions.length, answers[0].why?.length]).toEqual([['plumbing', 'structure'], 50, 6, 400]);
  const file = (actions: unknown, more: Partial<Proposal> = {}) => addProposal(result, model, { ...answers[0], actions: actions as Proposal['actions'], ...more });
  const before = result.items[0].proposals.length;
  const codes = [
    [{ ...good, op: 'delete' }], [{ ...good, element: 'nobody' }], [{ op: 'shift', element: 'beam', by: [0, 0, 50] }], [{ ...good, dz: 1e9 }], [{ ...good, dz: '5' }], [{ ...good, leg: 7 }], [{ ...good, from: 100 }],
    [{ op: 'shift', element: 'pipe', by: [0, 0, 50] }], [null], 'all',
  ].map((actions) => file(actions).refused?.[0].code);
  expect(codes).toEqual(['unknown_op', 'unknown_element', 'other_discipline', 'out_of_range', 'out_of_range', 'no_leg', 'no_room', 'fixed_end', 'unknown_op', 'no_actions']);
  expect(file([good], { clash: 'other' }).refused?.[0].code).toBe('unknown_clash');
  // The ten bad lists were kept as refused. The one for an unknown clash has no item to go under,
  // and refusals of built-in ideas were dropped quietly.
  expect([result.items[0].proposals.length, result.items[0].refused.length]).toEqual([before, 10]);
  // The second filing finds the same author and actions and hands back the first object, so the
  // list grows by one.
  expect(file([good])).toBe(file([good]));
  expect(result.items[0].proposals).toHaveLength(before + 1);
});
