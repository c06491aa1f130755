/*
 * Pastes copied walls and doors into a small building and checks their numbers, marks, places and
 * hosts, also across undo and redo. Each test starts from a new building with two parallel walls
 * and a door in the first, so no test sees the edits of another. Edits go through run, which makes
 * each of them a step that the editor can take back. The helpers read the model anew at every
 * call, since records read before an edit may no longer fit. A copy has to be taken while its
 * source still stands; later pastes work from that copy.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { NUMBER_PSET, numberCreated } from '../../model/element-numbers';
import { placeOpening, removeFromWalls } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { changeWalls, drawWalls } from '../../walls/wall-ops';
import { openJournal } from '../../write/journal';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { takeCopy } from '../transform/copies';
import { rotation, shift } from '../../model/moving/motions';
import { followLines } from './kept-lines';
import { pasteTaken } from './paste-op';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const walls = () => readWalls(house.w());
const doors = () => readOpenings(house.w());
const numbers = (ids: readonly number[]) => ids.map((id) => house.w().readPset(id, NUMBER_PSET)?.Number);
/**
 * The whole saved model, to show that a refused paste leaves nothing behind.
 */
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  // Two walls of 4000 along x, 3000 apart. The door goes into the first of them, 500 from its
  // start.
  const lines: [Point, Point][] = [[[0, 0], [4000, 0]], [[0, 3000], [4000, 3000]]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: lines.map(([a, b]) => ({ a, b })), height: 2500 }));
  run(placeOpening({ wall: walls()[0].guid, typeKey: 'door-single', offset: 500, width: 900, height: 2100, sill: 0, face: 'left', hand: 'a' }));
});

test('walls that were cut are pasted twice: the first keep their numbers, also after the source is gone', () => {
  const guids = walls().map((wall) => wall.guid);
  // The walls need numbers before they are copied, or there would be none for the first paste to
  // keep.
  run(op((w) => void numberCreated(w, { ...openJournal(), created: walls().map(({ id }) => id) })));
  const taken = takeCopy(house.w(), walls().map(({ id }) => id));
  const before = numbers(taken.ids);
  run(removeFromWalls({ walls: guids }));
  expect(walls()).toEqual([]);
  // Just the paste at 1000 asks for the old numbers. The one at 9000 gets new ones, hence four
  // different numbers from two walls.
  const paste = (dx: number) => run(pasteTaken(() => taken, { storey: guid('level0'), motion: shift(dx, 0), keepNumbers: dx === 1000 }));
  const first = paste(1000);
  const second = paste(9000);
  expect(numbers(first.ids)).toEqual(before);
  expect(new Set([...numbers(first.ids), ...numbers(second.ids)]).size).toBe(4);
  expect(walls().map(({ a }) => Math.round(a[0]))).toEqual([1000, 1000, 9000, 9000]);
  // The offset runs along the wall, so it stays 500 wherever the wall goes. D1 is free again once
  // the source is removed.
  expect(doors().map(({ offset, mark }) => [offset, mark])).toEqual([[500, 'D1'], [500, 'D2']]);
  // the cut taken back: its numbers are in use again
  for (let step = 0; step < 3; step++) house.editor.undo();
  // Three steps back undo both pastes and the removal. The first walls hold their numbers again,
  // so keepNumbers has to give way.
  expect(numbers(paste(1000).ids)).not.toContain(before[0]);
});

test('a door is pasted into the wall under the pointer, on any storey, or refused', () => {
  const [wall, other] = walls();
  const taken = takeCopy(house.w(), [doors()[0].id]);
  // The shift carries the door across to the other wall and 1000 along it: 500 becomes 1500.
  run(pasteTaken(() => taken, { storey: guid('level0'), motion: shift(1000, other.a[1] - wall.a[1]) }));
  expect(doors()[1]).toMatchObject({ wallGuid: other.guid, offset: 1500, sill: 0, mark: 'D2' });
  // turned about its middle
  run(pasteTaken(() => taken, { storey: guid('level0'), motion: { ...rotation([950, 0], 180), pt: ([x, y]) => [2900 + (x - 950), y] } }));
  // The door's middle, 500 + 450 = 950, goes to 2900, so its start lies at 2900 - 450 = 2450. The
  // half turn swaps hand and face.
  expect(doors()).toContainEqual(expect.objectContaining({ wallGuid: wall.guid, offset: expect.closeTo(2450), hand: 'b', face: 'right', mark: 'D3' }));
  const before = text();
  // No wall stands on level1, so the door finds no host.
  expect(() => run(pasteTaken(() => taken, { storey: guid('level1') }))).toThrow('clip.err.nowall');
  expect(text()).toBe(before);
});

test('what was drawn, copied, pasted and changed is undone to the start and done again to the end', () => {
  const taken = takeCopy(house.w(), [walls()[0].id]);
  // Redoing gives lines other numbers; the editor's now leads from the old ones to the present
  // ones.
  const now = followLines(taken, { now: (id) => house.editor.now(id) });
  const [copy] = run(pasteTaken(now, { storey: guid('level0'), motion: shift(0, 6000) })).ids;
  run(changeWalls([house.w().guidOf(copy)!], { height: 2000 }));
  // GUIDs and the count of lines are compared, not line numbers, as those may differ after a redo.
  const all = () => ({ guids: [...walls(), ...doors()].map((each) => each.guid), lines: house.w().file.ids().length });
  const before = all();
  while (house.editor.undo());
  expect(walls()).toEqual([]);
  while (house.editor.redo());
  expect(all()).toEqual(before);
  // and what was copied before can still be pasted
  run(pasteTaken(now, { storey: guid('level0'), motion: shift(0, 9000) }));
  // Two drawn walls and two copies make four. Each copy brought its door along, which makes three
  // with the first.
  expect([walls().length, doors().length]).toEqual([4, 3]);
});
