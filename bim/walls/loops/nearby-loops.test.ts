/*
 * Runs 300 random wall edits over a grid of rooms and hands each drawing to the next `findLoops`.
 * After each edit the rooms must equal those of a fresh `planLoops`, and often enough most must be
 * the same objects as before. The fixed seed makes a failure repeatable.
 */
import { expect, test } from 'vitest';
import { planLoops, type PlanLoop } from '../../../base/loops';
import { along, left, sub, unit, type Point, type Polygon } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import { findLoops, type Drawing, type Line } from './nearby-loops';

/**
 * Holes are sorted because their order may differ; the order of the rooms still counts.
 */
const rounded = (rooms: readonly PlanLoop[]) =>
  rooms.map(({ poly, holes }) => [poly, ...holes.toSorted((p, q) => p[0][0] - q[0][0] || p[0][1] - q[0][1])].map((ring) => ring.map(([x, y]) => `${x.toFixed(2)} ${y.toFixed(2)}`).join()).join('|'));

function wall(a: Point, b: Point): Polygon {
  const side = left(unit(sub(b, a)) ?? [1, 0]);
  return [along(a, side, -50), along(b, side, -50), along(b, side, 50), along(a, side, 50)];
}

test('after every edit the rooms are those that the whole plan gives, and the untouched ones the same objects', () => {
  const random = randomFrom(7);
  const near = ([x, y]: Point): Point => [x + (random() - 0.5) * 2600, y + (random() - 0.5) * 2600];
  // rooms 3 m wide, with gaps, a yard in the middle and a separator across it
  const side = 9;
  let walls: Polygon[] = [];
  for (let i = 0; i <= side; i++) {
    for (let j = 0; j < side; j++) {
      const yard = i > 3 && i < 7 && j > 2 && j < 7;
      if (!yard || random() < 0.2) walls.push(wall([i * 3000, j * 3000], [i * 3000, j * 3000 + 3000]));
      if (!yard || random() < 0.2) walls.push(wall([j * 3000, i * 3000], [j * 3000 + 3000, i * 3000]));
    }
  }
  const whole = walls;
  const lines: Line[] = [[[9000, 13000], [21000, 13000]]];
  let drawing: Drawing | undefined;
  let kept = 0;
  for (let edit = 0; edit < 300; edit++) {
    const before = new Set(drawing?.rooms);
    drawing = findLoops(walls, lines, drawing);
    expect(rounded(drawing.rooms), `edit ${edit}`).toEqual(rounded(planLoops(walls, { lines }).rooms));
    if (drawing.rooms.filter((room) => before.has(room)).length > drawing.rooms.length / 2) kept++;

    // Brings back the original polygon objects, which `findLoops` compares by identity, before the
    // next edit.
    if (edit % 10 === 9) walls = whole;
    const at = Math.floor(random() * walls.length);
    const [p, q] = [walls[at][0], walls[at][1]];
    // About 30% of edits remove a wall, 35% add one and 35% move one end.
    if (random() < 0.3) walls = walls.toSpliced(at, 1);
    else if (random() < 0.5) walls = [...walls, wall(near(p), near(q))];
    else walls = walls.with(at, wall(near(p), q));
  }
  // Without this, finding everything anew each time would pass too.
  expect(kept).toBeGreaterThan(100);
});
