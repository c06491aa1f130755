/// What joining and drawing the walls of a storey costs as it grows, and what moving one wall writes.

import { planLoops } from '../base/loops';
import type { Point } from '../base/plane';
import { randomFrom } from '../base/random';
import { wallOutlines, type OutlineWall } from '../bim/walls/outlines';

const ROUNDS = 9;

export default function walls(): Record<string, number> {
  const storeys = [1000, 2000, 4000].map(storey);
  const outlines = storeys.map((list) => [...wallOutlines(list).values()]);
  const joining = storeys.map((list) => () => wallOutlines(list));
  const rooms = outlines.map((list) => () => planLoops(list));
  const times = [...joining, ...rooms].map(() => [] as number[]);
  for (let round = 0; round < ROUNDS; round++) {
    [...joining, ...rooms].forEach((work, i) => {
      const start = performance.now();
      work();
      times[i].push(performance.now() - start);
    });
  }
  const [a, b, c, d, e, f] = times.map((list) => list.toSorted((p, q) => p - q)[ROUNDS >> 1]);
  return {
    'joining 2,000 walls against 1,000': b / a,
    'joining 4,000 walls against 2,000': c / b,
    'rooms of 2,000 walls against 1,000': e / d,
    'rooms of 4,000 walls against 2,000': f / e,
  };
}

/// A storey of rooms about 4 m wide, shaken so that few angles are right, with partitions that end on walls.
function storey(count: number): OutlineWall[] {
  const random = randomFrom(count);
  const columns = Math.ceil(Math.sqrt(count / 2.5));
  const corner = Array.from({ length: (columns + 1) ** 2 }, (_, i): Point => [
    (i % (columns + 1)) * 4000 + random() * 300,
    Math.floor(i / (columns + 1)) * 4000 + random() * 300,
  ]);
  const list: OutlineWall[] = [];
  const add = (a: Point, b: Point, t: number) => list.push({ key: `w${list.length}`, a, b, t });
  for (let i = 0; list.length < count; i++) {
    const at = i + Math.floor(i / columns);
    const [p, q, r] = [corner[at], corner[at + 1], corner[at + columns + 1]];
    add(p, q, i % 3 ? 200 : 300);
    add(p, r, 200);
    if (i % 2) add([p[0] + 2000, (p[1] + q[1]) / 2], [p[0] + 2000, p[1] + 1800], 100);
  }
  return list.slice(0, count);
}
