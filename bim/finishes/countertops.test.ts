/*
 * Checks countertops as bare geometry on hand-made cabinets, and then in an opened sample building
 * where placed items carry a real top. The second test is one chain of edits, each resting on the
 * model that the step before left. It measures the top by its triangles, so it sees the body as
 * written and not the stored fields.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { heldOf, MODELS } from '../library/furniture';
import { placeItem } from '../library/placed';
import { rotation } from '../model/moving/motions';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { changeCountertop, counterRuns, placeCountertop, readCountertops, type Cabinet } from './countertops';

const box = (id: number, x: number, fronts: [number, number][] = [[0, 1]]): Cabinet => ({ id, local: [[0, 0], [600, 0], [600, 600], [0, 600]], fronts, toPlan: ([px, py]: Point): Point => [px + x, py], top: 860 });

test('cabinets side by side are one run; pushed fronts meet at their corner', () => {
  // Only the front edge moves out, so the depth is 600 + 25 while the length stays 2 × 600.
  expect(counterRuns([box(1, 0), box(2, 600)], { overhang: 25 })).toMatchObject([{ area: 1200 * 625, cabinets: [1, 2], top: 860 }]);
  // A gap of 5 mm is well over the 0.5 mm within which outlines snap together.
  expect(counterRuns([box(1, 0), box(2, 605)])).toHaveLength(2);
  // at 45° both edges move by 25 mm, so that their corner lies where they meet and not where two shifts add up
  const slant = { ...box(1, 0), local: [[0, 0], [300, 0], [600, 300], [600, 600], [0, 600]] as Point[], fronts: [[0, 1], [1, 2]] as const };
  const [run] = counterRuns([slant], { overhang: 25 });
  const corner = run.poly.find(([x]) => x > 250 && x < 350)!;
  // The slanted edge runs along (0.707, 0.707), so its shift is (17.7, -17.7) and it passes
  // through (317.7, -17.7). The pushed front at y = -25 lies 7.3 mm lower, which gives x = 310.4.
  expect(corner.map((value) => Math.round(value * 10) / 10)).toEqual([310.4, -25]);
});

test('a top follows its cabinets: one is deleted, one moves, all are turned', async () => {
  const { editor, w } = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const model = MODELS.find(({ key }) => key === 'basecabinet')!;
  const guids = [300, 900, 1500, 2100].map((x) => {
    const { id } = run(placeItem(heldOf(model, [600, 600, 860]), { storey: guid('level0'), x, y: 600, z: 0, rot: 0 }));
    return w().guidOf(id!)!;
  });
  run(placeCountertop({ level: guid('level0'), seed: [300, 300] }));
  const extent = () => {
    const corners = w().trianglesOf(readCountertops(w())[0].id);
    return [0, 1, 2].map((axis) => [Math.min, Math.max].map((pick) => Math.round(pick(...corners.filter((_, i) => i % 3 === axis)))));
  };
  expect(extent()).toEqual([[0, 2400], [-25, 600], [860, 900]]);
  expect(() => run(placeCountertop({ level: guid('level0'), seed: [2000, 300] }))).toThrow('res.err.countertop');

  const drop = (which: string) => editor.removeElements([w().productByGuid(which)!]);
  drop(guids[3]);
  expect(extent()[0]).toEqual([0, 1800]);
  drop(guids[0]); // the one that the top was found by
  expect(extent()[0]).toEqual([600, 1800]);
  const top = readCountertops(w())[0].guid;
  run(changeCountertop(top, { overhang: 0, thickness: 30 }));
  expect(extent()).toEqual([[600, 1800], [0, 600], [860, 890]]);
  run(xformElements([guids[1], guids[2], top], rotation([0, 0], 90)));
  // A quarter turn takes (x, y) to (-y, x): the depth 0 to 600 becomes x from -600 to 0, and the
  // length becomes y.
  expect(extent()).toEqual([[-600, 0], [600, 1800], [860, 890]]);
  drop(guids[1]);
  drop(guids[2]);
  // The top itself outlives its cabinets, but without a run there is no outline to write it with.
  expect(() => run(changeCountertop(top, { thickness: 50 }))).toThrow('res.err.nocabinet');
});
