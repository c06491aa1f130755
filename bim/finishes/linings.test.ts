/*
 * Checks linings first as plain geometry, then in a sample building. The geometric test hands bare
 * walls to the functions that find the walls behind a room's sides and carry their openings over.
 * The others share a helper that draws one rectangular room and returns closures, which read the
 * model afresh on each call, so values taken before and after an edit can be compared. Expected
 * sizes follow from 200 mm walls drawn on their axes and linings 25 mm thick.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { placeDevice, readDevices } from '../electrical/devices';
import { readRooms } from '../spaces/spaces';
import { storeyLoops } from '../walls/loops/storey-loops';
import { addWallOpening, changeOpening, placeOpening, removeOpenings } from '../walls/openings/opening-ops';
import { readOpenings } from '../walls/openings/opening-records';
import { readWallOpenings } from '../walls/openings/holes';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { squareMove } from '../walls/square';
import { readWalls } from '../walls/wall-model';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { carriedOpenings, finishPlan, sideHosts } from './finish-plan';
import { addFinishWalls, finishWallsOf } from './linings';

const wall = (guid: string, a: Point, b: Point, t = 100) => ({ guid, a, b, t });

test('a side lies on the walls whose face it follows, the longest overlap first', () => {
  const outline: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];
  // The first two walls have their face at y = 0, on side 0. 'off' has its face at 4001.5, which
  // is 1.5 mm away from side 2, and 'edge' runs along side 3 for 10 mm only, so neither counts as
  // a host.
  const walls = [wall('short', [0, -50], [2000, -50]), wall('long', [2000, -50], [5000, -50]), wall('off', [0, 4051.5], [5000, 4051.5]), wall('edge', [-50, 10], [-50, 0])];
  expect(sideHosts(outline, walls)).toEqual([['long', 'short'], [], [], []]);
  expect(finishPlan(outline, walls, 25).map(({ a, b, host }) => [a, b, host])).toEqual([[[0, 12.5], [5000, 12.5], 'long']]);
  const door = { guid: 'door', wallGuid: 'long', offset: 500, width: 900, sill: 0, height: 2100, head: { kind: 'arch' as const } };
  const entry = { a: [0, 12.5] as Point, b: [5000, 12.5] as Point, hosts: ['long', 'short'] };
  // The door stands 500 along 'long', which begins at x = 2000, so it lies 2500 along the lining.
  // A lining that ends at 2000 cuts the 2100 high door to 2000, and the arch goes with the part
  // cut off.
  expect(carriedOpenings(entry, walls, [door], 2000)).toEqual([{ offset: 2500, width: 900, sill: 0, height: 2000, of: 'door' }]);
  expect(carriedOpenings(entry, walls, [door], 2500)[0].head).toEqual({ kind: 'arch' });
});

async function room() {
  const own = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  const corners: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  const walls = () => readWalls(own.w());
  const space = () => readRooms(own.w())[0];
  const line = (sides?: number[]) => run(addFinishWalls({ storey: guid('level0'), room: space().guid, seed: space().seed, sides }));
  // Square millimetres become square metres, rounded to three decimals.
  const area = () => Math.round(storeyLoops(own.w(), own.levels()[0].id).rooms[0].area / 1000) / 1000;
  const linings = () => finishWallsOf(own.w());
  const holes = () => readWallOpenings(own.w(), walls().filter(({ lining }) => lining)).map(({ offset, width, height }) => [offset, width, height].map(Math.round));
  return { ...own, run, walls, space, line, area, linings, holes };
}

test('a lined room is smaller, its door stays open, and its walls keep their corners', async () => {
  const { run, walls, line, area, linings, holes, space, w } = await room();
  const host = walls()[0].guid;
  run(placeOpening({ wall: host, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  run(placeDevice({ level: guid('level0'), kind: 'socket', wall: host, side: 1, offset: 3000, at: [3000, 100], angle: Math.PI / 2 }));
  const joins = () => walls().filter(({ lining }) => !lining).map((each) => each.joins?.length);
  const [before, first] = [joins(), space().guid];
  line();
  expect(linings()).toHaveLength(4);
  expect(space().guid).toBe(first);
  expect(joins()).toEqual(before);
  // Each direction loses two half walls and two linings: 5000 - 200 - 50 = 4750 and 4000 - 200 -
  // 50 = 3750.
  expect(area()).toBeCloseTo(4.75 * 3.75, 3);
  // The lining starts on the axis of its neighbour, 100 + 12.5 from the corner of the wall axes,
  // so the offset is 1000 - 112.5 = 887.5, rounded to 888.
  expect(holes()).toEqual([[888, 900, 2100]]);
  expect(() => line()).toThrow('roomdraw.err.lined');
  // The socket moves out by the lining's 25 mm, from the face of the wall to the face of the
  // lining.
  expect(readDevices(w())[0].at.map(Math.round)).toEqual([3000, 125]);
});

test('linings and their openings follow the walls behind them', async () => {
  const { run, walls, line, area, linings, holes, w } = await room();
  const [south] = walls();
  run(placeOpening({ wall: south.guid, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  line();
  run(changeWallsBy(south.guid, (all) => squareMove(all, south.guid, -1000)));
  expect(area()).toBeCloseTo(4.75 * 4.75, 3);
  const [door] = readOpenings(w());
  run(changeOpening(door.guid, { offset: 2000 }));
  expect(holes()).toEqual([[1888, 900, 2100]]);
  run(addWallOpening({ wall: south.guid, offset: 3500, width: 800, height: 1000 }));
  expect(holes()).toHaveLength(2);
  run(removeOpenings([door.guid]));
  // Only the door's hole goes. The other one stays at 3500 - 112.5 = 3387.5, rounded.
  expect(holes()).toEqual([[3388, 800, 1000]]);
  run(removeWalls([south.guid]));
  expect(linings()).toHaveLength(3);
});

test('single sides are lined, each once', async () => {
  const { line, linings, area } = await room();
  line([0]);
  expect(linings()).toHaveLength(1);
  // One lining takes 25 mm from the depth alone: 4000 - 200 - 25 = 3775.
  expect(area()).toBeCloseTo(4.8 * 3.775, 3);
  line();
  expect(linings()).toHaveLength(4);
  expect(area()).toBeCloseTo(4.75 * 3.75, 3);
});
