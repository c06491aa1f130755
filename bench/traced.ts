/// Tracing a large drawing: how an answer of the pointer among 100,000 lines compares with one among 10,000, and how the
/// search for walls grows with twice as many houses.

import { findWalls } from '../engines/tracing';
import { snapPoint, SnapIndex } from '../bim/plan/snap/snap';
import { timed } from './tools/timed';

/// A room with walls 200 mm thick, and hatch lines in place of all else that a drawing holds.
const ROOM = [0, 0, 6400, 0, 6400, 0, 6400, 4400, 6400, 4400, 0, 4400, 0, 4400, 0, 0, 200, 200, 6200, 200, 6200, 200, 6200, 4200, 6200, 4200, 200, 4200, 200, 4200, 200, 200];
const rows = (houses: number) => Math.ceil(Math.sqrt(houses));
const town = (houses: number): number[] => {
  const segs: number[] = [];
  for (let i = 0; i < houses; i++) {
    const [x, y] = [(i % rows(houses)) * 9000, Math.floor(i / rows(houses)) * 9000];
    ROOM.forEach((value, k) => segs.push(value + (k % 2 ? y : x)));
    for (let k = 0; k < 92; k++) segs.push(x + 300 + k * 60, y + 900, x + 390 + k * 60, y + 1040);
  }
  return segs;
};

export default function measure(): Record<string, number> {
  const time = (houses: number) => {
    const segs = town(houses);
    return timed(() => findWalls({ segs }));
  };
  const pointer = (houses: number) => {
    const index = new SnapIndex([], [town(houses)]);
    index.prepare();
    const side = rows(houses) * 9000;
    let i = 0;
    return timed(() => {
      for (let k = 0; k < 2000; k++, i++) snapPoint([(i * 7919) % side, (i * 104_729) % side], { index, lines: [], points: [], anchors: [] }, { tol: 100 });
    });
  };
  return { 'traced: pointer among 100,000 lines / 10,000': pointer(1000) / pointer(100), 'traced: walls of 1,000 houses / 500': time(1000) / time(500) };
}
