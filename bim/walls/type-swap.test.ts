/*
 * Checks type swaps on a sample building: the report, the refusal that leaves the model as it was,
 * the search for types, the schedule column and the silent upgrade of stale walls. A new building
 * with four walls in a closed rectangle is opened before each test, and its drawing is already a
 * change in the history. Changes go through run, which records them, or straight through the
 * writer where a test must keep them out of the history.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { placeOpening } from './openings/opening-ops';
import { readOpenings } from './openings/opening-records';
import { WALL_TYPES } from './starter-types';
import { addLodColumn, planSwap, reportText, sideShift, swapChoices, swapLabel, swapWallType, upgradeStaleWalls } from './type-swap';
import type { Wall } from './wall';
import { readWalls } from './wall-model';
import { drawWalls } from './wall-ops';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
/**
 * Reads the walls from the model at each call, so a call after a swap sees the new thickness and
 * ends.
 */
const walls = () => readWalls(house.w());
const corners: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]];
beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 3000, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })) }));
});

describe('swapping types', () => {
  test('the report tells of thicknesses, and of rooms in display units', () => {
    const [one] = walls();
    // The repeated guid counts once, and the unknown one ends up in the line for missing walls.
    const { swap } = run(swapWallType([one.guid, one.guid, 'gone'], 'generic-300'));
    expect(walls()[0].t).toBe(300);
    const keys = swap.lines.map(({ key }) => key);
    expect(keys).toEqual(['typeswap.line.thickness', 'typeswap.line.room', 'typeswap.line.missing']);
    const text = reportText(swap, { units: 'mm' }).map((line) => line.text);
    // The wall grows by 100 mm, 50 of them into the room. Between the side walls the room is 4000
    // − 200 = 3800 mm long, so it loses 190000 mm². The sign is a true minus, not a hyphen.
    expect(text[0]).toMatch(/200.*300/);
    expect(text[1]).toContain('−0.19'); // 3.8 m by 50 mm
  });

  test('a door that no longer fits refuses all of it', () => {
    const [bottom, side] = walls();
    // The door reaches from 3100 to 4000 mm, the very end of the wall. The side wall's axis will
    // move in by 50 mm, which leaves 3950.
    run(placeOpening({ wall: bottom.guid, typeKey: 'door-single', offset: 3100, width: 900, height: 2100, sill: 0 }));
    // Sorted, so that only the content of the saved lines counts and not their order.
    const lines = () => savedText({ api: house.editor.api, mid: house.editor.mid! }).split('\n').sort();
    expect(readOpenings(house.w())).toHaveLength(1);
    // the side wall's location line is its exterior face, so its axis moves into the room and shortens the bottom one
    house.w().run((w) => void w.upsertPset(side.id, 'Orvane_Wall', [['LocationLine', 'IFCLABEL', 'exterior'], ['Exterior', 'IFCLABEL', 'right']]));
    // Taken after the location line was written, so any difference would come from the refused
    // swap.
    const before = lines();
    expect(() => run(swapWallType([side.guid], 'generic-300'))).toThrow(expect.objectContaining({ key: 'walls.err.swapfit' }));
    expect(lines()).toEqual(before);
    expect(() => run(swapWallType([side.guid], 'none'))).toThrow(expect.objectContaining({ key: 'model.err.walltype' }));
  });

  test('what to offer, and what to change', () => {
    // The thickness of 200.04 shows that both the name and the search text are rounded.
    const types = [{ ...WALL_TYPES[0], lod: 300, layers: [{ kind: 'material' as const, t: 200.04 }] }, WALL_TYPES[1]];
    const find = (query: string) => swapChoices(types, walls(), { query }).map(swapLabel);
    // "lod300" is found without its space, and "200 brick" finds nothing because every word must
    // match.
    expect([find('200'), find('wall lod300'), find('200 brick'), find('')]).toEqual([['Wall 200 mm [LOD 300]'], ['Wall 200 mm [LOD 300]'], [], ['Wall 200 mm [LOD 300]', 'Wall 100 mm']]);
    const list = [{ guid: 'A', typeKey: 'x' }, { guid: 'B', typeKey: 'y' }] as Wall[];
    expect(planSwap(list, ['B', 'A', 'B', 'C'], 'x')).toEqual({ change: ['B'], same: ['A'], missing: ['C'] });
    // The new middle is [10, 3], which lies 3 to the left of the old line. The greater length adds
    // nothing.
    expect(sideShift({ a: [0, 0], b: [10, 0] }, { a: [0, 3], b: [20, 3] })).toBe(3);
  });

  test('the walls schedule gets a level where a row\'s walls share one', () => {
    // The second row holds walls of levels 300 and 200, so its cell stays empty.
    const list = [{ id: 1, assembly: { lod: 300 } }, { id: 2, assembly: { lod: 200 } }] as Wall[];
    const schedules = { walls: { head: ['n'], rows: [['1'], ['2']], ids: [[1], [1, 2]], total: ['2'] } };
    expect(addLodColumn(schedules, list).walls).toMatchObject({ head: ['n', 'LOD'], rows: [['1', 'LOD 300'], ['2', '']], total: ['2', ''] });
  });
});

test('walls of an older build are written again without a trace in the history', async () => {
  expect(upgradeStaleWalls(house.editor)).toBe(0); // there are changes already
  const fresh = await openBuilding([0, 3000]);
  // Written past the editor's history, so the model still counts as fresh.
  fresh.w().run((w) => void drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })) })({ W: null, api: w.api, mid: w.mid }));
  expect(upgradeStaleWalls(fresh.editor)).toBe(0);
  const [wall] = readWalls(fresh.w());
  // A plain box in place of one wall's shape makes that wall stale, and just this one is counted
  // below.
  fresh.w().run((w) => w.setShape(wall.id, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, -100, 0, wall.len, 100, 2000)])]));
  expect(upgradeStaleWalls(fresh.editor)).toBe(1);
  expect([fresh.editor.dirty, fresh.editor.undo()]).toEqual([false, undefined]);
  expect(upgradeStaleWalls(fresh.editor)).toBe(0);
});
