/*
 * Checks the guide geometry and the cleaning of stored guides with plain values, without a model
 * or a canvas. Small hand-made lines go through the functions that drawing and dragging use, and
 * raw records through the cleaners. Only the cleaning test carries state from one call to the
 * next.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { bisector, cleanCircle, cleanStyle, dragged, nearest, planeGuides, snap2d, turnedTo, type GuideLine } from './guides';

const line = (p: Point, d: Point, id = 'a'): GuideLine => ({ id, scope: 'model', level: '', p, d });
const half = Math.SQRT1_2;

test('the bisector runs between two lines, through the angle in which the point lies', () => {
  // The foot of [0, 0] on the second line is [0, 600], and halfway to it lies [0, 300].
  expect(bisector(line([0, 0], [1, 0]), line([0, 600], [1, 0]))).toEqual({ p: [0, 300], d: [1, 0] });
  // Both describe the same line, so the foot falls on the first point and nothing runs midway.
  expect(bisector(line([0, 0], [1, 0]), line([5, 0], [1, 0]))).toBeNull();
  const [flat, slanted] = [line([0, 0], [1, 0]), line([0, 0], [half, half])];
  const angle = (near: Point) => Math.round((Math.atan2(...(bisector(flat, slanted, near)!.d.toReversed() as Point)) * 180) / Math.PI * 10) / 10;
  // [10, 1] and its opposite lie between the directions, so their sum gives 22.5 degrees. [0, 10]
  // lies outside, so the difference does: -67.5.
  expect([angle([10, 1]), angle([-10, -1]), angle([0, 10])]).toEqual([22.5, 22.5, -67.5]);
});

test('turning catches every 15 degrees from 2 degrees on', () => {
  const turned = (degrees: number) => {
    const { d } = turnedTo(line([0, 0], [1, 0]), [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)], 15);
    return Math.round((Math.atan2(d[1], d[0]) * 180) / Math.PI);
  };
  // 43 and 47 are 2 degrees from 45 and are caught; 42 and 48 are 3 away and stay.
  expect([42, 43, 47, 48].map(turned)).toEqual([42, 45, 45, 48]);
});

test('a line slides across itself only', () => {
  expect(dragged(line([0, 0], [1, 0]), 'slide', [0, 0], [50, 7], 0)).toMatchObject({ p: [0, 7] });
  expect(dragged({ id: 'c', scope: 'model', level: '', c: [0, 0], r: 5 }, 'turn', [5, 0], [0, 9], 0)).toMatchObject({ r: 9 });
});

test('a crossing is caught before the line that lies nearer', () => {
  const lines = [line([0, 0], [1, 0], 'x'), line([0, 0], [0, 1], 'y')];
  // The crossing is about 3.2 away and wins, although line x is only 1 away.
  expect(snap2d([3, 1], lines, 5)).toEqual({ p: [0, 0], kind: 'int', ids: ['x', 'y'] });
  expect(snap2d([30, 1], lines, 5)).toMatchObject({ p: [30, 0], kind: 'on', ids: ['x'] });
  expect(snap2d([30, 8], lines, 5)).toBeNull();
  expect(nearest([30, 8], lines, 8)?.guide.id).toBe('x');
});

test('a guide on a work plane shows in every frame of that plane', () => {
  const plane = { o: [0, 0, 1000], x: [1, 0, 0], y: [0, 1, 0], n: [0, 0, 1] } as const;
  const guide: GuideLine = { ...line([10, 20], [1, 0]), scope: 'plane', plane };
  const turned = { o: [0, 0, 1000], x: [0, 1, 0], y: [-1, 0, 0], n: [0, 0, 1] } as const;
  // The turned frame's x is the plane's y, and its y the plane's negative x, so [10, 20] reads
  // [20, -10].
  expect(planeGuides([guide], turned)).toEqual([{ id: 'a', p: [20, -10], d: [0, -1] }]);
  expect(planeGuides([guide], { ...plane, o: [0, 0, 0] })).toEqual([]);
});

test('what is stored is cleaned: ids, levels and colours', () => {
  const seen = new Set<string>();
  const circle = { c: [0, 0], r: 10, level: 'L' };
  expect(cleanCircle({ ...circle, id: 'my guide!' }, seen)?.id).toBe('myguide');
  // The set remembers the id given above, so the same one is replaced by a fresh name.
  expect(cleanCircle({ ...circle, id: 'myguide' }, seen)?.id).toBe('g-1');
  expect(cleanCircle({ ...circle, level: '' }, seen)).toBeNull();
  expect(cleanCircle({ ...circle, r: 0 }, seen)).toBeNull();
  expect(cleanStyle('{"color":"#AABBCC","dash":"solid"}')).toEqual({ color: '#aabbcc', dash: 'solid' });
  expect(cleanStyle({ color: 'red', dash: 'wavy' })).toEqual(cleanStyle('{'));
});
