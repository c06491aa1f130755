/// What moving one wall of a storey with 400 rooms costs, in a building of eight such storeys against one of one,
/// and how many rooms it writes again.

import { followed } from '../bim/building/rederive';
import { syncDerived } from '../bim/building/rooms/derive';
import { readRooms } from '../bim/building/rooms/spaces';
import { wallSource } from '../bim/building/rooms/walls-here';
import { openBuilding, type SampleBuilding } from '../bim/building/sample-building';
import type { Point } from '../base/plane';
import type { Wall } from '../bim/walls/wall';
import { op } from '../bim/write/operation';

const SIDE = 20; // rooms along each side of a storey
const SIZE = 4000; // mm
const ROUNDS = 15;

interface Built {
  house: SampleBuilding;
  storeys: number[];
  walls: Map<number, Wall[]>;
}

export default async function rooms(): Promise<Record<string, number>> {
  const buildings = [await build(1), await build(8)];
  const times: number[][] = [[], []];
  let written = 0;
  for (let round = 0; round < ROUNDS; round++) {
    buildings.forEach((building, i) => {
      const start = performance.now();
      written = moveWall(building, round);
      times[i].push(performance.now() - start);
    });
  }
  const [one, eight] = times.map((list) => list.toSorted((a, b) => a - b)[list.length >> 1]);
  return { 'move a wall among 400 rooms, 8 storeys against 1': eight / one, 'rooms written when a wall between two moves': written, 'ms': one };
}

async function build(count: number): Promise<Built> {
  const house = await openBuilding(Array.from({ length: count }, (_, i) => i * 3000));
  const storeys = house.levels().map(({ id }) => id);
  const walls = new Map(storeys.map((storey) => [storey, grid(storey)]));
  read(walls);
  for (const storey of storeys) house.editor.modelChange(op((w) => syncDerived(w, storey)));
  return { house, storeys, walls };
}

const read = (walls: Map<number, Wall[]>) => (wallSource.read = (_, storey) => (storey === undefined ? [...walls.values()].flat() : (walls.get(storey) ?? [])));

/// Walls between all rooms, each as long as one room.
function grid(storey: number): Wall[] {
  const walls: Wall[] = [];
  const add = (a: Point, b: Point) => {
    const guid = `${storey}w${walls.length}`.padEnd(22, '0');
    walls.push({ id: storey * 10_000 + walls.length, guid, storey, a, b, t: 100, bulge: 0, height: 2800, baseOffset: 0 } as Wall);
  };
  for (let i = 0; i <= SIDE; i++) {
    for (let j = 0; j < SIDE; j++) {
      add([i * SIZE, j * SIZE], [i * SIZE, (j + 1) * SIZE]);
      add([j * SIZE, i * SIZE], [(j + 1) * SIZE, i * SIZE]);
    }
  }
  return walls;
}

/// Shifts a wall between two rooms sideways with the ends of what meets it, and gives how many rooms were written.
function moveWall({ house, storeys, walls }: Built, round: number): number {
  read(walls);
  const storey = storeys[0];
  const list = walls.get(storey)!;
  const wall = list[2 * (SIDE * (1 + (round % (SIDE - 2))) + 7)];
  const by = round % 2 ? 100 : -100;
  wall.a = [wall.a[0] + by, wall.a[1]];
  wall.b = [wall.b[0] + by, wall.b[1]];
  const { journal } = house.editor.modelChange(followed(op((w) => syncDerived(w, storey))));
  const spaces = new Set(readRooms(house.w(), storey).map(({ id }) => id));
  return [...journal.before.keys()].filter((id) => spaces.has(id)).length;
}
