/*
 * Checks that wallOutlines, asked again after each of twenty random edits, gives the same keys and
 * outlines as freshOutlines works out for that list. The test's number seeds the net of walls, and
 * a second generator, seeded 1000 higher, picks the wall, the kind of edit and the new points.
 * Each edit starts from the list that the one before it left, so a step is tried on an ever more
 * disturbed drawing.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { freshOutlines, wallOutlines, type OutlineWall } from './outlines';

/// Rooms of about 2.5 m with sharp corners, odd thicknesses, long walls through all of them and some arcs.
function drawing(seed: number): OutlineWall[] {
  const random = randomFrom(seed);
  const side = 9;
  // Corners run row by row, ten to a row: 23 is column 3 of row 2, with 24 beside it and 33 a row
  // on. The walls below rely on this order.
  const corner = Array.from({ length: (side + 1) ** 2 }, (_, i): Point => [
    (i % (side + 1)) * 2500 + random() * 900,
    Math.floor(i / (side + 1)) * 2500 + random() * 900,
  ]);
  const list: OutlineWall[] = [];
  const add = (a: Point, b: Point) => list.push({ key: `w${list.length}`, a, b, t: [100, 200, 365][Math.floor(random() * 3)], bulge: random() < 0.1 ? 0.3 : 0 });
  corner.forEach((p, i) => {
    if (i % (side + 1) < side) add(p, corner[i + 1]);
    if (i + side + 1 < corner.length) add(p, corner[i + side + 1]);
    if (i % 9 === 4) add(p, [p[0] + 700, p[1] + 1900]);
  });
  add([-500, 9000], [24_000, 9300]);
  return list;
}

test.each(Array.from({ length: Number(process.env.NETS ?? 4) }, (_, i) => i + 1))('outlines after each edit of drawing %i are those of the whole storey', (seed) => {
  const random = randomFrom(seed + 1000);
  let list = drawing(seed);
  wallOutlines(list);
  for (let step = 0; step < 20; step++) {
    const i = Math.floor(random() * list.length);
    const wall = list[i];
    const spot = (p: Point): Point => [p[0] + (random() - 0.5) * 1500, p[1] + (random() - 0.5) * 1500];
    const edits: (() => OutlineWall[])[] = [
      () => list.with(i, { ...wall, b: spot(wall.b) }),
      () => list.with(i, { ...wall, t: wall.t === 100 ? 300 : 100 }),
      () => list.with(i, { ...wall, off: { a: true } }),
      () => list.filter((each) => each !== wall),
      () => [...list, { ...wall, key: `n${seed}-${step}` }], // stacked on another
      () => [...list, { key: `n${seed}-${step}`, a: wall.a, b: spot(wall.a), t: 150 }],
      () => list.map((each) => (each.a === wall.a ? { ...each, a: spot(wall.a) } : each)),
    ];
    list = edits[Math.floor(random() * edits.length)]();
    const [quick, whole] = [wallOutlines(list), freshOutlines(list)];
    expect([...quick.keys()]).toEqual([...whole.keys()]);
    // The || 0 turns -0 into 0, which toEqual tells apart: -0.00001 would otherwise round to -0
    // and fail against 0.
    const rounded = (outline: readonly Point[] | undefined) => outline?.map((p) => p.map((value) => Math.round(value * 1e4) / 1e4 || 0));
    for (const [key, outline] of whole) expect(rounded(quick.get(key)), `${key} in step ${step}`).toEqual(rounded(outline));
  }
});
