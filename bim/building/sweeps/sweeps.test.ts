/*
 * Checks sweeps from end to end on a small building: each test draws four walls, adds sweeps
 * through the same operations as the tools, and reads them back from the model. Expected values
 * are worked out by hand from the wall axes, the wall thickness of 200 and the roof's pitch.
 * Covered are the following of doors and rooms, the lost state and undo, the runs of each mode,
 * and the tie between a sweep and its profile. The steps within a test build on each other, so
 * their order matters.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { startingProfiles } from '../../walls/profiles';
import { changeOpenings, placeOpening } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import { removeDrawn, placeDrawnFloor } from '../../floors/floor-ops';
import { readRooms } from '../../spaces/spaces';
import { placeRoof } from '../../roofs/roofs';
import { openBuilding } from '../sample-building';
import { sweepMesh } from './sweep-geometry';
import { sweepRuns } from './sweep-runs';
import { addSweep, changeSweep, cleanSpec, readSweeps, saveProfilesOp, sweepRows } from './sweeps';

/**
 * These are the axes of the walls. At 200 thick, the room inside measures 4800 by 3800 and the
 * outer faces 5200 by 4200.
 */
const corners: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];
/**
 * Picked by position, so a change in the order of the starting profiles changes what is tested.
 */
const [skirting, , cornice, , gutter] = startingProfiles();

async function house() {
  const sample = await openBuilding([0, 3000]);
  const commit: typeof sample.editor.modelChange = (operation) => sample.editor.modelChange(operation);
  const [{ guid: storey }] = sample.levels();
  commit(drawWalls({ storey, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), typeKey: 'generic-200', height: 2800 }));
  // Reads the model anew on each call, so a test sees the sweep as it is after the latest commit.
  const sweep = () => readSweeps(sample.w())[0];
  return { ...sample, commit, storey, sweep };
}

test('a skirting round a room stops at its door, follows it, and is lost with the room', async () => {
  const { commit, w, sweep, editor } = await house();
  const [room] = readRooms(w());
  commit(addSweep({ mode: 'room', host: room.guid, profile: skirting }));
  expect(sweep().length).toBeCloseTo(2 * (4800 + 3800), 3);
  const [wall] = readWalls(w());
  commit(placeOpening({ wall: wall.guid, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  // The full way round is 17200; the door takes 900 and leaves 16300.
  expect(sweep().length).toBeCloseTo(2 * (4800 + 3800) - 900, 3);
  const start = () => sweepRuns(w(), cleanSpec({ ...sweep(), profile: skirting, storey: null })).pieces[0].pts[0][0];
  // The ring is cut open at the door, so its single piece starts at the door's far side: 1000 +
  // 900 = 1900. With the door moved to 2000 it starts at 2900.
  expect(start()).toBeCloseTo(1900, 3);
  const [door] = readOpenings(w());
  commit(changeOpenings([door.guid], { offset: 2000 }));
  expect([start(), sweep().state]).toEqual([expect.closeTo(2900, 3), 'ok']);

  const solid = w().bodyItemsOf(sweep().id);
  // Without its third wall the room is no longer enclosed. The sweep must say so and still keep
  // the very same body.
  commit(removeDrawn([readWalls(w())[2].guid]));
  expect([sweep().state, w().bodyItemsOf(sweep().id)]).toEqual(['lost', solid]);
  expect(sweepRows(w())).toMatchObject([{ profile: 'Plain skirting', count: 1, lost: 1 }]);
  editor.undo();
  expect(sweep().state).toBe('ok');
});

test('cornices hang from the storey above, gutters along the eaves, mouldings round floors and along paths', async () => {
  const { commit, w, storey } = await house();
  const [room] = readRooms(w());
  commit(placeRoof({ storey, seed: [2000, 2000], preset: 'gable-short', pitch: 45, overhang: 500 }));
  const floor = commit(placeDrawnFloor({ storey, points: corners })).id!;
  const [roof] = w().index.ofType('IFCROOF');
  // The walls run counter-clockwise, so their right faces are the outer ones, and the two lengths
  // expected below are 5200 and 4200.
  const walls = readWalls(w()).slice(0, 2).map(({ guid }) => ({ guid, side: 'R' as const }));
  const specs = [
    { mode: 'room', host: room.guid, where: 'head', profile: cornice },
    { mode: 'roof', host: w().guidOf(roof)!, profile: gutter },
    { mode: 'floor', host: w().guidOf(floor)!, profile: skirting },
    { mode: 'walls', hosts: walls, profile: skirting },
    { mode: 'path', points: [[0, 0, 500], [3000, 0, 500], [3000, 2000, 500]], profile: skirting },
  ] as const;
  const made = specs.map((spec) => {
    const { pieces, band } = sweepRuns(w(), cleanSpec(spec as never));
    // Adding it and reading the last sweep back checks that the stored length agrees with the
    // runs.
    commit(addSweep(spec as never));
    return [pieces.length, Math.round(band[0]), Math.round(band[1]), Math.round(readSweeps(w()).at(-1)!.length)];
  });
  // the roof stands on the level above; its eaves lie half a metre out and, at 45 degrees, as much lower. The walls
  // reach halfway into its 250 mm
  const eave = Math.round(2300 + (250 * Math.SQRT2) / 2 - 3000);
  // The eave length is 5000 plus 200 of wall thickness plus 500 of overhang at both ends, 6200 on
  // each side. The two walls meet at a corner and so give one piece.
  expect(made).toEqual([
    [1, 2910, 3000, 2 * (4800 + 3800)],
    [2, eave - 60, eave, 2 * 6200],
    [1, 0, 100, 18_000],
    [1, 0, 100, 5200 + 4200],
    [1, 500, 600, 5000],
  ]);
});

test('a changed profile changes what was made from it, and one in use can not go', async () => {
  const { commit, sweep } = await house();
  const own = { ...skirting, id: 'mine', name: 'Mine' };
  commit(saveProfilesOp([own]));
  commit(addSweep({ mode: 'path', points: [[0, 0, 0], [1000, 0, 0]], profile: own }));
  const before = sweep().key;
  // The id stays and only the shape changes, so the sweep made from it has to be rebuilt.
  commit(saveProfilesOp([{ ...own, loops: [[{ x: 0, y: 0 }, { x: 20, y: 0 }, { x: 20, y: 60 }, { x: 0, y: 60 }]] }]));
  expect(sweep().key).not.toBe(before);
  expect(() => commit(saveProfilesOp([]))).toThrow('sweep.err.usedby');
  // The host is passed along on purpose: changeSweep keeps the old one and takes over only the
  // offset.
  commit(changeSweep(sweep().guid, { out: 10, host: 'other' }));
  expect([sweep().out, sweepMesh(own, [{ pts: sweep().points, closed: false }]).length]).toEqual([10, 1000]);
});
