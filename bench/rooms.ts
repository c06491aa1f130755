/// What moving one wall of a storey with 400 rooms costs, in a building of eight such storeys against one of one,
/// and how many rooms it writes again.

import type { Point } from '../base/plane';
import { readRooms } from '../bim/spaces/spaces';
import { openBuilding, type SampleBuilding } from '../bim/building/sample-building';
import { settleFor } from '../bim/walls/settle';
import { updateWall } from '../bim/walls/wall-edit';
import { addWall } from '../bim/walls/wall-model';
import { op } from '../bim/write/operation';

const SIDE = 20; // rooms along each side of a storey
const SIZE = 4000; // mm
const ROUNDS = 15;

interface Built {
  house: SampleBuilding;
  storey: number; // the lowest
  walls: { guid: string; a: Point; b: Point }[]; // between two rooms, from south to north
}

export default async function rooms(): Promise<Record<string, number>> {
  const buildings = [await build(1), await build(8)];
  const times: number[][] = [[], []];
  const written: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    buildings.forEach((building, i) => {
      const start = performance.now();
      const changed = moveWall(building, round);
      times[i].push(performance.now() - start);
      written.push(roomsAmong(building, changed));
    });
  }
  const [one, eight] = times.map((list) => list.toSorted((a, b) => a - b)[list.length >> 1]);
  return { 'move a wall among 400 rooms, 8 storeys against 1': eight / one, 'rooms written when a wall between two moves': Math.max(...written) };
}

async function build(count: number): Promise<Built> {
  const house = await openBuilding(Array.from({ length: count }, (_, i) => i * 3000));
  const storeys = house.levels().map(({ id }) => id);
  const walls: Built['walls'] = [];
  for (const storey of storeys) {
    house.editor.modelChange(
      op((w) => {
        const add = (a: Point, b: Point) => ({ guid: addWall(w, { storey, a, b, typeKey: 'generic-100', height: 2800 }).guid, a, b });
        for (let i = 0; i <= SIDE; i++) {
          for (let j = 0; j < SIDE; j++) {
            const upright = add([i * SIZE, j * SIZE], [i * SIZE, (j + 1) * SIZE]);
            if (storey === storeys[0] && i > 0 && i < SIDE) walls.push(upright);
            add([j * SIZE, i * SIZE], [(j + 1) * SIZE, i * SIZE]);
          }
        }
        settleFor(w, [storey]);
      }),
    );
  }
  return { house, storey: storeys[0], walls };
}

/// Shifts a wall between two rooms sideways, and gives the lines that were there before and changed.
function moveWall({ house, storey, walls }: Built, round: number): Iterable<number> {
  const { guid, a, b } = walls[(round * 37) % walls.length];
  const moved = ([x, y]: Point): Point => [x + 100, y];
  const { journal } = house.editor.modelChange(
    op((w) => {
      updateWall(w, guid, { a: moved(a), b: moved(b) }, { carryJoined: false });
      settleFor(w, [storey], [guid]);
    }),
  );
  return journal.before.keys();
}

function roomsAmong({ house, storey }: Built, lines: Iterable<number>): number {
  const rooms = new Set(readRooms(house.w(), storey).map(({ id }) => id));
  return [...lines].filter((id) => rooms.has(id)).length;
}
