/// A two-storey house of 76 walls, and what it costs to move one of them: with something in it, against without.

import type { Point } from '../../base/plane';
import { openBuilding, type SampleBuilding } from '../../bim/building/sample-building';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall, drawWalls } from '../../bim/walls/wall-ops';

const ROUNDS = 31;
const ROOM = 4000; // mm

export async function house(): Promise<SampleBuilding> {
  const made = await openBuilding([0, 2800, 5600]);
  const levels = made.levels();
  for (const [i, top] of levels.slice(1).entries()) {
    const line = (a: Point, b: Point) => ({ a, b });
    const segs = [
      ...Array.from({ length: 20 }, (_, k) => line([(k % 5) * ROOM, Math.floor(k / 5) * ROOM], [((k % 5) + 1) * ROOM, Math.floor(k / 5) * ROOM])),
      ...Array.from({ length: 18 }, (_, k) => line([(k % 6) * ROOM, Math.floor(k / 6) * ROOM], [(k % 6) * ROOM, (Math.floor(k / 6) + 1) * ROOM])),
    ];
    made.editor.modelChange(drawWalls({ storey: levels[i].guid, segs, typeKey: 'int-2x6', topLevel: top.guid }));
  }
  return made;
}

/// The middle time with what the second house has, as a multiple of the first one's.
export function movedWall(bare: SampleBuilding, full: SampleBuilding): number {
  const laps: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) [bare, full].forEach((each, i) => laps[i].push(move(each, round)));
  const [without, within] = laps.map((times) => times.toSorted((a, b) => a - b)[times.length >> 1]);
  return within / without;
}

function move({ editor, w }: SampleBuilding, round: number): number {
  const wall = readWalls(w())[7];
  const y = ROOM + (round % 2) * 50;
  const start = performance.now();
  editor.modelChange(changeWall(wall.guid, { a: [wall.a[0], y], b: [wall.b[0], y] }));
  return performance.now() - start;
}
