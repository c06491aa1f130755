/*
 * Checks planLike and likeSpecs on three rooms in a row, 5 m apart, with the tag of the first as
 * the example. One test follows which rooms get a tag, keep theirs or have it moved; the other
 * lays a wall under a tag's place, with nudging off and on. planLike changes none of its inputs,
 * so both tests share the constants.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { likeSpecs, planLike, type LikeOptions } from './tag-like';
import type { Tag } from './tags';

const tag = (target: string, at: Point, offset: Point = [0, 0]): Tag =>
  ({ id: 1, guid: `tag ${target}`, storey: 1, lp: null, kind: 'room', target, offset, paper: 2.5, lines: 'name', text: 'Hall', at, anchor: null, roomArea: 0 }) as unknown as Tag;
const room = (guid: string, seed: Point) => ({ guid, seed, text: ['Hall'] });
const options: LikeOptions = { scale: 100, replace: false, nudge: false, walls: [] };
const example = tag('a', [0, 1000], [0, 1000]);
const rooms = [room('a', [0, 0]), room('b', [5000, 0]), room('c', [10_000, 0])];

test('rooms without a tag get one like the example; those that have one move only when asked', () => {
  const tags = [example, tag('c', [10_000, -500])];
  const plan = planLike(example, rooms, tags, options);
  expect([plan.items.map(({ target }) => target.guid), plan.left, plan.clashes.size]).toEqual([['b'], 1, 0]);
  expect(likeSpecs(example, planLike(example, rooms, tags, { ...options, replace: true }))).toEqual({
    place: [{ target: 'b', offset: [0, 1000], paper: 2.5 }],
    move: [{ guid: 'tag c', offset: [0, 1000], paper: 2.5 }],
  });
});

test('a tag on a wall is told, or finds a free place beside it', () => {
  const walls: Point[][] = [[[4000, 900], [6000, 900], [6000, 1100], [4000, 1100]]];
  expect([...planLike(example, rooms, [example], { ...options, walls }).clashes]).toEqual(['b']);
  // The tag measures 850 by 500 mm, so steps of 250 and 425 mm still hit the wall. The first free
  // one is 500 mm up, offset [0, 1500].
  const moved = planLike(example, rooms, [example], { ...options, walls, nudge: true });
  expect([moved.nudged, moved.clashes.size]).toEqual([1, 0]);
  expect(moved.items[0].offset).not.toEqual([0, 1000]);
});
