/*
 * Checks how fences are laid out, stored and judged, mostly on small shapes whose results can be
 * worked out by hand. Pure layout tests build a fence with the helper below, pass in the ground as
 * a function and compare posts, bays and parts. Two others open a sample building and send changes
 * through its editor, so the written record and body are read back as well. Expected values are in
 * millimetres, whichever unit the file uses.
 */
import { expect, test } from 'vitest';
import { distance, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { placeTerrain, readTerrain, removeTerrain } from '../terrain/terrain';
import { boardsOf, FENCE_DEFAULTS, fenceParts, fenceProblems, gatesKept, layFence, nearestOnFence, piecesOf, pointAt, withoutCorner, type Fence } from './fence-layout';
import { fenceTypeOf } from './fence-types';
import { changeFence, placeFence, readFences } from './fences';

/**
 * An open, straight fence of 10 m along x. Each test overrides only what it is about, and the
 * empty list of bulges means straight pieces.
 */
const fence = (given: Partial<Fence>): Fence => ({ ...FENCE_DEFAULTS, pts: [[0, 0], [10_000, 0]], closed: false, bulges: [], gates: [], ...given });
const flat = () => 0;

test('bays are even, and a gate stands in one piece, whole', () => {
  const plain = layFence(fence({}), flat);
  // Five bays of 2000 need six posts, one more than the bays as the fence is open.
  expect(plain.posts.map(({ p }) => p[0])).toEqual([0, 2000, 4000, 6000, 8000, 10_000]);
  // its middle is 100 mm from the corner
  const { bays, posts } = layFence(fence({ pts: [[0, 0], [10_000, 0], [10_000, 5000]], gates: [{ s: 9900, width: 1000 }] }), flat);
  // Centred on 9900, the gate would run from 9400 to 10,400, past the corner. It is pushed back to
  // end there, at 9000 to 10,000, and keeps its full width.
  expect(bays.filter(({ gate }) => gate).map(({ a, b }) => [a, b])).toEqual([[[9000, 0], [10_000, 0]]]);
  expect(posts.filter(({ p }) => distance(p, [10_000, 0]) < 1)).toHaveLength(1);
});

test('a closed fence has one post at each corner, and a bent piece keeps to its curve', () => {
  const ring: Point[] = [[0, 0], [2000, 0], [2000, 2000], [0, 2000]];
  // Each side is one bay of 2000, and the last bay ends on the first post instead of adding a
  // fifth.
  expect(layFence(fence({ pts: ring, closed: true }), flat).posts).toHaveLength(4);
  // A bulge of 1 over 10 m is a half circle of radius 5000 about the middle of the chord, so each
  // post must lie 5000 from there.
  const { posts, bays } = layFence(fence({ bulges: [1] }), flat);
  for (const { p } of posts) expect(distance(p, [5000, 0])).toBeCloseTo(5000);
  // The middle of a straight bay lies inside the arc. Less than 31 mm at this radius means bays of
  // about 1.1 m at most.
  for (const { a, b } of bays) expect(5000 - distance([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2], [5000, 0])).toBeLessThan(31);
  // The point lies 1000 outside the arc, opposite its middle, so `s` is half of the half circle,
  // about 7854. A precision of -1 allows 5 mm either way.
  expect(nearestOnFence(fence({ bulges: [1] }), [5000, -6000])).toMatchObject({ s: expect.closeTo(Math.PI * 2500, -1) as number, away: expect.closeTo(1000, -1) as number });
});

test('on a slope panels run with the ground or in steps, and clear a hump', () => {
  // The ground climbs 200 over the first bay of 2 m. A raked panel keeps 50 above it at both ends,
  // 50 and 250; a stepped one is level at the higher end's 250.
  const slope = ([x]: Point) => x / 10;
  const raked = layFence(fence({}), slope).bays[0];
  expect([raked.za, raked.zb]).toEqual([50, 250]);
  const stepped = layFence(fence({ terrain: 'stepped' }), slope).bays[0];
  expect([stepped.za, stepped.zb]).toEqual([250, 250]);
  // The ground is 0 at both posts and 300 only halfway between them, so the panel has to rise by
  // the full 300 to clear it.
  const hump = layFence(fence({ pts: [[0, 0], [2000, 0]] }), ([x]) => (x === 1000 ? 300 : 0)).bays[0];
  expect([hump.za, hump.zb]).toEqual([350, 350]);
});

test.each([['.MILLI.'], ['$']])('a fence stands on the ground, follows it and is read back, in a file whose unit is %s metre', async (unit) => {
  const { editor, w } = await openBuilding([0], { unit });
  // The land rises 2000 over 20 m of y. It is therefore at z + 500 where the fence starts and z +
  // 1500 where it ends.
  const land = (z: number) => placeTerrain({ points: [-5000, -5000, z, 15_000, -5000, z, 15_000, 15_000, z + 2000, -5000, 15_000, z + 2000], source: 'sketch' });
  editor.modelChange(land(0));
  editor.modelChange(placeFence({ pts: [[0, 0], [0, 10_000]], gates: [{ s: 5000, width: 1000 }] }));
  const one = () => readFences(w())[0];
  const heights = () => {
    // Coordinates come in threes, so each third number is a height. Over the whole body the lowest
    // is a post's foot and the highest the fence's top.
    const z = w().trianglesOf(one().id).filter((_, i) => i % 3 === 2);
    return [z.reduce((a, b) => Math.min(a, b)), z.reduce((a, b) => Math.max(a, b))].map(Math.round);
  };
  expect(heights()).toEqual([500 - 600, 1500 + 50 + 1800]);
  // Only the terrain is replaced here. The fence must follow by itself, 1000 higher at both ends.
  editor.modelChange(land(1000));
  expect(heights()).toEqual([1500 - 600, 2500 + 50 + 1800]);
  // Bending makes the fence longer, so the gate's distance has to change for it to stay at y =
  // 5000. The corners themselves must come back unmoved.
  editor.modelChange(changeFence(one().guid, { bulges: [0.3], style: 'pickets' }));
  expect(one()).toMatchObject({ pts: [[0, 0], [0, 10_000]], bulges: [0.3], style: 'pickets' });
  expect(pointAt(piecesOf(one())[0], one().gates[0].s)[1]).toBeCloseTo(5000, 0); // the gate stays where it was
  expect(() => editor.modelChange(placeFence({ pts: [[0, 0], [100, 0]] }))).toThrow();
  // without the ground it stands on its level
  editor.modelChange(removeTerrain(readTerrain(w())!.guid));
  // No level was given, so it is 0: feet at -600 and the top at 1850.
  expect(heights()).toEqual([-600, 50 + 1800]);
  // Undoing the removal has to bring back the fence's heights together with the ground.
  editor.undo();
  expect(heights()[0]).toBe(1500 - 600);
});

test('a fence type says how a fence is built, in metres or millimetres', async () => {
  // The negative picket width and the unknown terrain must each be left out without spoiling the
  // rest of the item.
  const barrier = { subtype: 'fence', style: 'rails', height: 1200, postSize: 80, rails: 3, picketW: -1, terrain: 'flying' };
  const type = fenceTypeOf({ kind: 'type', name: 'Paddock', type: { element: 'barrier', barrier } })!;
  expect(type).toEqual({ type: 'Paddock', style: 'rails', height: 1200, sizes: { post: 80, rails: 3 } });
  // Older items are in metres, so 1.5 becomes 1500 and 0.5 becomes 500. Rails are a count and are
  // not scaled; 9 is over the limit of 8 and is dropped.
  expect(fenceTypeOf({ kind: 'fence-type', name: 'Old', params: { height: 1.5, embed: 0.5, rails: 9 } })).toEqual({ type: 'Old', height: 1500, sizes: { embed: 500 } });
  expect([fenceTypeOf({ kind: 'type', type: { element: 'wall' } }), fenceTypeOf(null)]).toEqual([null, null]);

  const { editor, w } = await openBuilding([0]);
  editor.modelChange(placeFence({ ...type, pts: [[0, 0], [4000, 0]] }));
  const [fence] = readFences(w());
  expect([fence.type, fence.sizes]).toEqual(['Paddock', { post: 80, rails: 3 }]);
  // two bays of three rails, and three posts
  expect(boardsOf(fence, layFence(fence, () => 0))).toHaveLength(9);
});

test('a smooth fence is one curve through its corners, in bays that keep to it', () => {
  const smooth = fence({ pts: [[0, 0], [4000, 3000], [8000, 0], [12_000, 3000]], smooth: true, gates: [{ s: 5000, width: 1000 }] });
  const pieces = piecesOf(smooth);
  for (const { a, b, length, from } of pieces) {
    expect(pointAt(pieces.find((piece) => piece.from === from)!, length)).toEqual(b);
    // A straight piece would be exactly as long as the distance between its ends; the extra 10 mm
    // shows that each one curves.
    expect(length).toBeGreaterThan(distance(a, b) + 10);
  }
  // at the second corner it runs level with the line between its neighbours
  const [before, after] = [pointAt(pieces[0], pieces[0].length - 20), pointAt(pieces[1], 20)];
  expect(Math.abs(after[1] - before[1])).toBeLessThan(1);
  const { bays } = layFence(smooth, flat);
  // Bays with a gate are passed over, as a gate runs straight from post to post however the fence
  // bends there.
  for (const { a, b, gate } of bays) if (!gate) expect(nearestOnFence(smooth, [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]).away).toBeLessThan(32);
});

test('a corner taken away leaves one straight piece, and gates near where they stood', () => {
  const open = fence({ pts: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]], bulges: [0.1, 0.2, 0.3] });
  // Taking away corner 1 merges the first two pieces into one with bulge 0. Taking an end corner
  // only drops the piece that hung on it.
  expect([1, 0, 3].map((at) => withoutCorner(open, at)!.bulges)).toEqual([[0, 0.3], [0.2, 0.3], [0.1, 0.2]]);
  const ring = { ...open, closed: true, bulges: [0.1, 0.2, 0.3, 0.4] };
  // In a ring each corner joins two pieces. Without corner 0 the closing piece and the first
  // become one, which is now the closing piece, so its 0 comes last.
  expect([0, 3].map((at) => withoutCorner(ring, at)!.bulges)).toEqual([[0.2, 0.3, 0], [0.1, 0.2, 0]]);
  expect(withoutCorner(fence({}), 0)).toBeNull();
  // The gate stands at x = 6000. With the fence starting at 4000 instead, the same place is 2000
  // along.
  const gated = fence({ pts: [[0, 0], [4000, 0], [8000, 0]], gates: [{ s: 6000, width: 1000 }] });
  expect(gatesKept(gated, { ...gated, pts: [[4000, 0], [8000, 0]] })[0].s).toBeCloseTo(2000);
});

test('the parts of a fence are counted and measured', () => {
  // The gate takes 2000 to 3000 and leaves runs of 2000, 3000 and 3000. These 8000 less 100 for
  // each of the three panels make the 7700 below.
  const made = fence({ pts: [[0, 0], [6000, 0], [6000, 3000]], gates: [{ s: 2500, width: 1000 }], postSpacing: 3000 });
  const parts = fenceParts(made, layFence(made, flat)).map(({ part, kind, count, length, area }) => [part, kind, count, Math.round(length), Math.round(area)]);
  // posts reach from 600 in the ground to 50 + 1800 above it
  expect(parts).toEqual([
    ['post', 'end', 2, 4900, 0],
    ['post', 'corner', 1, 2450, 0],
    ['post', 'gate', 2, 4900, 0],
    ['panel', '', 3, 7700, 7700 * 1750],
    ['gate', 'single', 1, 1000, 0],
  ]);
});

test('a gap under a fence, ground in it and posts beside the ground are told, each at its worst', () => {
  // The layout gets 0 where there is no ground, since it needs a height, but the check gets the
  // null itself and can so report posts beside the ground.
  const faults = (given: Partial<Fence>, ground: (p: Point) => number | null) => {
    const made = fence(given);
    return fenceProblems(made, layFence(made, (p) => ground(p) ?? 0), ground).map(({ code, is }) => [code, Math.round(is)]);
  };
  const slope = ([x]: Point) => x / 5;
  expect([faults({}, slope), faults({ sizes: { maxGap: 500 }, terrain: 'stepped' }, slope)]).toEqual([[], []]);
  expect(faults({ terrain: 'stepped' }, slope)).toEqual([['gapwide', 450]]); // bays of 2 m climb 400 mm
  // a bank between the places where the fence looks for the ground
  expect(faults({}, ([x]) => (x > 200 && x < 400 ? 250 : 0))).toEqual([['gapground', 200]]);
  // Ground ends at x = 7000, so the posts at 8000 and 10,000 have none; here the value is a count,
  // not a length.
  expect(faults({}, ([x]) => (x > 7000 ? null : 0))).toEqual([['groundoff', 2]]);
});
