/// A house of two levels with walls, doors, windows, columns and named rooms, as a file to print and to trace.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../../bim/building/sample-building';
import { setBooleanKernel } from '../../../bim/ifc/geometry/booleans';
import { loadBooleanKernel } from '../../../base/boolean-kernel';
import { readDerived } from '../../../bim/spaces/derive';
import { nameRoom } from '../../../bim/spaces/room-ops';
import { placeColumns } from '../../../bim/structure/column-ops';
import { readWalls } from '../../../bim/walls/wall-model';
import { drawWalls } from '../../../bim/walls/wall-ops';
import { placeOpening } from '../../../bim/walls/openings/opening-ops';
import type { Operation, OpResult } from '../../../bim/write/operation';
import { guid, savedText } from '../../../bim/write/sample-model';

/**
 * The number becomes part of the type key of the outer walls, here generic-300, so another value
 * only works if a wall type with that key can be drawn.
 */
export const OUTSIDE = 300;
/**
 * Millimetres, counter-clockwise with y upwards. The outer side is therefore on the right of each
 * wall, as the drawing call below says, and reversing the order would turn the walls inside out.
 */
export const CORNERS: readonly Point[] = [[0, 0], [9000, 0], [9000, 7000], [0, 7000]];
/// Lines of the walls inside, 100 mm thick.
const INSIDE: readonly [Point, Point][] = [[[5000, 0], [5000, 7000]], [[5000, 3200], [9000, 3200]]];
/// The wall, and where in it a door or window has its middle.
const OPENINGS: readonly [wall: number, type: string, offset: number, width: number][] = [
  [0, 'door-single', 2000, 1010], [0, 'win-fixed', 7000, 1200], [1, 'win-fixed', 5000, 1500], [2, 'win-fixed', 6500, 2000], [3, 'win-fixed', 2000, 1200], [4, 'door-single', 1500, 885], [4, 'door-single', 5200, 885],
];
/**
 * Given out by position in the list of derived rooms, not by place or size.
 */
export const ROOMS = ['Bath', 'Kitchen', 'Living room'];

export async function twoLevels(): Promise<string> {
  // The kernel is a global setting and loads asynchronously, so it is awaited before the first
  // operation touches the model.
  setBooleanKernel(await loadBooleanKernel());
  const { editor, w } = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  for (const storey of [guid('level0'), guid('level1')]) {
    // The remainder closes the ring: for i = 3 the end is corner 0 again.
    run(drawWalls({ storey, typeKey: `generic-${OUTSIDE}`, height: 2800, extSide: 'right', segs: CORNERS.map((a, i) => ({ a, b: CORNERS[(i + 1) % 4] })) }));
    run(drawWalls({ storey, typeKey: 'generic-100', height: 2800, segs: INSIDE.map(([a, b]) => ({ a, b })) }));
    // Read after both drawings, because OPENINGS counts on the order: 0 to 3 are the outer walls,
    // 4 and 5 the inner ones.
    const walls = readWalls(w(), w().byGuid(storey)!);
    // Doors and windows end at the same height: 0 + 2100 and 900 + 1200.
    for (const [at, typeKey, offset, width] of OPENINGS) run(placeOpening({ wall: walls[at].guid, typeKey, offset, width, height: typeKey.startsWith('door') ? 2100 : 1200, sill: typeKey.startsWith('door') ? 0 : 900 }));
    run(placeColumns({ storey, points: [[2500, 2500], [2500, 4500]] }));
    const rooms = readDerived(w(), w().byGuid(storey)!).spaces;
    rooms.forEach((room, i) => run(nameRoom(room.guid, { name: ROOMS[i % 3] })));
  }
  const folder = await mkdtemp(join(tmpdir(), 'levels-'));
  // Registered before the file is written, so the folder goes even if writing fails. The hook
  // needs a running test, so this function can only be called from inside one.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'levels.ifc');
  await writeFile(file, savedText({ api: editor.api, mid: editor.mid! }));
  return file;
}
