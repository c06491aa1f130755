/*
 * Checks how open ends are read from a sample model, how two ends are compared and how the one
 * nearest a pointer is picked. The first test goes all the way from an opened model to the list of
 * ends. The others hand small made-up objects straight to the functions, so they need no model.
 */
import { expect, test } from 'vitest';
import { openIfc } from '../write/sample-model';
import { PIPES } from './fixture';
import { collectEnds, compareEnds, heightDifference, nearestEnd, type ServiceEnd } from './run-ends';

test('ends that meet nothing are open, with their size, name and system', async () => {
  const ends = collectEnds(await openIfc(PIPES));
  const said = ({ point, kind, ownerName, w, system }: ServiceEnd) => [point.map(Math.round), kind, ownerName, w, system];
  expect(ends.map(said)).toEqual([
    [[6000, 0, 1000], 'equipment', 'Pump 1', undefined, 'Heating'],
    [[0, 0, 2500], 'pipe', 'Pipe 30', 110, ''],
    [[3000, 0, 2500], 'pipe', 'Pipe 40', 110, ''],
    [[4000, 0, 2500], 'pipe', 'Pipe 50', 50, 'Heating'],
    [[5000, 0, 2500], 'pipe', 'Pipe 50', 50, 'Heating'],
  ]);
  // The second end, of Pipe 30, is passed over. The pump lies at 1000 and Pipe 40 at 2500, hence
  // 1500 below.
  const [pump, , wide, narrow] = ends;
  expect(heightDifference(pump, wide)).toBe(1500);
  // Widths of 110 and 50 clash, while a pump is equipment, which goes with any kind and states no
  // size here.
  expect([compareEnds(wide, narrow)?.why, compareEnds(pump, wide)]).toEqual(['size', null]);
});

test.each([
  [{ kind: 'pipe' }, { kind: 'duct' }, 'kind'], [{ kind: 'pipe' }, { kind: 'other' }, undefined], [{ kind: 'duct', shape: 'rect', w: 400, h: 200 }, { kind: 'duct', shape: 'round', w: 400 }, 'shape'],
  [{ kind: 'duct', shape: 'rect', w: 400, h: 200 }, { kind: 'duct', shape: 'rect', w: 400 }, 'size'], [{ kind: 'pipe', w: 50 }, { kind: 'pipe', w: 50.9 }, undefined],
] as [ServiceEnd, ServiceEnd, string | undefined][])('%j beside %j', (a, b, why) => expect(compareEnds(a, b)?.why).toBe(why));

test('the end nearest the pointer is taken, within reach', () => {
  const ends = [[0, 0, 0], [10, 0, 0]].map((p) => ({ p: p as [number, number, number] }));
  const project = ([x, y]: readonly number[]) => ({ x, y });
  // The distances are 7 and 3, so the second end wins; from 40 the nearer one is 30 away, over the
  // reach of 16.
  expect(nearestEnd(ends, { x: 7, y: 0 }, project, 16)?.end).toBe(ends[1]);
  expect(nearestEnd(ends, { x: 40, y: 0 }, project, 16)).toBeNull();
});
