/// A furnished house under edits in a random order: nothing that hangs on a wall outlives it, and each edit leaves the
/// model settled.

import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { changeLevel } from '../building/level-changes';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { circuitsFromLabels, readCircuits } from '../electrical/circuits';
import '../electrical/device-motions';
import { placeDevices, readDevices, type DeviceSpec } from '../electrical/devices';
import { rotation, shift } from '../model/moving/motions';
import { readRooms } from '../spaces/spaces';
import { placeFoundation } from '../structure/foundations';
import { drawHalfWall, readCaps } from '../walls/half/half-walls';
import { placeOpening, removeOpenings } from '../walls/openings/opening-ops';
import { readOpenings } from '../walls/openings/opening-records';
import { settleFor } from '../walls/settle';
import { squareMove } from '../walls/square';
import { readWalls } from '../walls/wall-model';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { op } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import type { ModelWriter } from '../write/writer';
import { addFinishWalls, finishWallsOf } from './linings';
import { coverings, wallFinishOp } from './wall-finish-model';
import { withType, withZone } from './wall-finishes';

const ROOM = 4000; // mm
const STEPS = 25;
const level = guid('level0');

function furnish({ editor, w }: SampleBuilding): void {
  const line = (a: Point, b: Point) => ({ a, b });
  // Six walls along x and six along y make a grid of two by two rooms, each wall running from one
  // crossing to the next.
  const segs = Array.from({ length: 6 }, (_, k) => [
    line([(k % 2) * ROOM, Math.floor(k / 2) * ROOM], [((k % 2) + 1) * ROOM, Math.floor(k / 2) * ROOM]),
    line([(k % 3) * ROOM, Math.floor(k / 3) * ROOM], [(k % 3) * ROOM, (Math.floor(k / 3) + 1) * ROOM]),
  ]).flat();
  editor.modelChange(drawWalls({ storey: level, typeKey: 'generic-200', topLevel: guid('level1'), segs }));
  // Taken before any lining exists, so the doors, sockets and tiles below go on the twelve drawn
  // walls only.
  const walls = readWalls(w()).map((wall) => wall.guid);
  for (const wall of walls) editor.modelChange(placeOpening({ wall, typeKey: 'door-single', offset: 1500, width: 900, height: 2100, sill: 0 }));
  const sockets = walls.flatMap((wall, n) => [700, 3000].map((offset, k): DeviceSpec => ({ level, kind: 'socket', wall, side: k ? 1 : -1, offset, at: [0, 0], circuit: String(n % 3) })));
  // The board comes first in the list and has no wall. The next step relies on that order, as it
  // takes the first device read as the board for the circuits.
  editor.modelChange(placeDevices([{ level, kind: 'board', at: [1000, 1000] }, ...sockets]));
  editor.modelChange(circuitsFromLabels(readDevices(w())[0].guid));
  editor.modelChange(placeFoundation({ level, seed: [1000, 1000], kind: 'crawl' }));
  for (const room of readRooms(w()).slice(0, 2)) editor.modelChange(addFinishWalls({ storey: level, room: room.guid, seed: room.seed }));
  const tiles = { id: 't', name: 'Tiles', kind: 'tile', layers: [{ role: 'finish', material: 'Tile', thickness: 8 }], tile: { w: 200, h: 200, joint: 2 } } as const;
  // The type goes in first, because each wall's zone refers to it by its id.
  editor.modelChange(wallFinishOp((doc) => walls.reduce(
    (all, wall) => withZone(all, wall, 'left', { id: `z${wall}`, name: '', kind: 'custom', type: 't', anchor: 'a', d0: 500, d1: 2500, v0: 0, v1: 1500, top: false }),
    withType(doc, { ...tiles, layers: [...tiles.layers] }),
  )));
  // Starts halfway along a wall between two rooms and ends inside one of them, so that there are
  // caps to check too.
  editor.modelChange(drawHalfWall({ storey: level, a: [4000, 2000], b: [5500, 2000] }));
}

/// What hangs on a wall, or on a circuit, that is not there.
function strays(w: ModelWriter): unknown[] {
  // Linings are walls as well and are in this set. The things themselves are returned, not a
  // count, so a failed check shows what was left behind.
  const walls = new Set(readWalls(w).map((wall) => wall.guid));
  const devices = readDevices(w);
  const known = new Set(devices.map((device) => device.guid));
  return [
    ...devices.filter(({ wall }) => wall && !walls.has(wall)),
    ...readCaps(w).filter(({ wall }) => !walls.has(wall)),
    ...finishWallsOf(w).filter(({ hosts }) => !hosts.some((host) => walls.has(host))),
    ...[...coverings(w).values()].filter(({ wall }) => !walls.has(wall)),
    ...readCircuits(w, devices).flatMap((circuit) => circuit.devices).filter((device) => !known.has(device)),
  ];
}

// The seed fixes the whole run and stands in the test's name, so a failure can be repeated.
test.each([1, 20])('edits in a random order leave nothing behind (%i)', async (seed) => {
  const random = randomFrom(seed);
  // Undefined for an empty list, which the callers below turn into an empty guid where the list
  // can run out.
  const any = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
  // A whole number of millimetres from -most to most.
  const by = (most: number) => Math.round((random() * 2 - 1) * most);
  const own = await openBuilding([0, 2800, 5600]);
  const { editor, w, levels } = own;
  furnish(own);
  // Sorted, so that two states with the same lines in another order count as equal.
  const lines = () => savedText(w()).split('\n').sort().join('\n');
  // Linings are left out, since they are to follow the walls and not be edited themselves.
  const wall = () => any(readWalls(w()).filter(({ lining }) => !lining))?.guid ?? '';
  // The order of these keys and the number of random draws in each decide what a seed does. Adding
  // or moving one gives every seed another story.
  const acts = {
    move: () => editor.modelChange(xformElements([wall()], shift(by(500), by(500)))),
    turn: () => editor.modelChange(xformElements([wall()], rotation([2000, 2000], any([90, 10, 45])!))),
    copy: () => editor.modelChange(xformElements([wall()], shift(1000, 700), { copy: true })),
    push(): void {
      // The wall is drawn once and kept, because a second call would pick another one for the
      // move.
      const [pushed, way] = [wall(), by(600)];
      editor.modelChange(changeWallsBy(pushed, (walls) => squareMove(walls, pushed, way)));
    },
    remove: () => editor.modelChange(removeWalls([wall()])),
    raise: () => editor.modelChange(changeLevel(any(levels())!.guid, { height: 2900 + by(400) })),
    open: () => editor.modelChange(placeOpening({ wall: wall(), typeKey: 'door-single', offset: 1500, width: 900, height: 2100, sill: 0 })),
    close: () => editor.modelChange(removeOpenings([any(readOpenings(w()))?.guid ?? ''])),
    undo: () => editor.undo(),
    redo: () => editor.redo(),
  };
  const story: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const name = any(Object.keys(acts) as (keyof typeof acts)[])!;
    story.push(name);
    try {
      acts[name]();
    } catch (error) {
      // A refusal is a fair answer to a random edit, for instance one on a wall that cannot take
      // it, and the checks are skipped for that step. Any other error fails the test.
      if (error instanceof Refusal) continue;
      throw error;
    }
    // Looked at before settling again, which could otherwise clear away what the edit itself had
    // left.
    expect(strays(w()), story.join(' ')).toEqual([]);
    const before = lines();
    // Settling every level once more must change nothing. A difference means that the edit stopped
    // before the walls, and what follows them, had come to rest.
    editor.modelChange(op((each) => (settleFor(each, levels().map(({ id }) => id)), { id: null, ids: [] })));
    // Compared to a boolean, so that a failure prints the story of edits and not two whole models.
    expect(lines() === before, `${story.join(' ')} is settled`).toBe(true);
  }
});
