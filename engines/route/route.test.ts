/*
 * Checks the route search through its public calls, on lines short enough to work out by hand.
 * Requests come from one set of defaults, of which a test overrides what it needs; the helpers
 * then judge the returned polylines by geometry, since exact corners depend on the search grid.
 * Single networks go through `routeNetwork`; where one line must heed another, `routeAll` takes
 * both, and their order counts.
 */
import { expect, test } from 'vitest';
import { routeAll, routeNetwork, type Box3, type Point3, type RouteAsk } from '.';

const ask = (more: Partial<RouteAsk>): RouteAsk => ({
  source: { p: [0, 0, 2500], axis: [1, 0, 0], lead: 400 }, ends: [{ p: [8000, 0, 2500], axis: [-1, 0, 0], lead: 400 }], obstacles: [], half: 100, clear: 150, leg: [600, 600], low: 2000, high: 2800, ...more,
});
const box = (min: Point3, max: Point3): Box3 => ({ min, max });
/**
 * Compares the box round each leg, which is exact only for legs along an axis. Merely touching a
 * face does not count.
 */
const crosses = (points: readonly Point3[], { min, max }: Box3) =>
  points.slice(1).some((b, i) => [0, 1, 2].every((k) => Math.max(points[i][k], b[k]) > min[k] && Math.min(points[i][k], b[k]) < max[k]));
const square = (points: readonly Point3[]) => points.slice(1).every((b, i) => [0, 1, 2].filter((k) => Math.abs(b[k] - points[i][k]) > 0.5).length === 1);

test('goes straight where it can, and round a beam where it must', () => {
  expect(routeNetwork(ask({})).lines[0].points).toEqual([[0, 0, 2500], [8000, 0, 2500]]);
  const beam = box([4000, -5000, 2300], [4300, 5000, 2900]);
  const [{ points }] = routeNetwork(ask({ obstacles: [beam] })).lines;
  // Two ends and four corners. From 2500 down to `low` is 500 mm, less than the 600 an upright leg
  // needs, so the corners lie at one height, past the beam's end in y.
  expect([crosses(points, beam), square(points), points.length]).toEqual([false, true, 6]); // down, under it, and up again
  const wall = box([4000, -90_000, 0], [4300, 90_000, 9000]);
  expect(routeNetwork(ask({ obstacles: [wall] }))).toEqual({ lines: [], missed: [0] });
  expect(routeNetwork(ask({ crossable: [wall] })).lines[0].points).toHaveLength(2);
});

test('others branch off square from the line to the farthest end', () => {
  const ends = [9000, 3000, 6000].map((x, i) => ({ p: [x, i % 2 ? -3000 : 3000, 2300] as Point3, axis: [0, 0, 1] as Point3, lead: 400 }));
  const { lines, missed } = routeNetwork(ask({ ends }));
  expect(missed).toEqual([]);
  expect(lines.map(({ end, from }) => [end, from?.line ?? null])).toEqual([[0, null], [2, 0], [1, 0]]);
  for (const { points } of lines) expect(square(points)).toBe(true);
  expect(lines[2].points.at(-1)).toEqual([3000, -3000, 2300]);
});

test('lays two pipes beside each other that never touch', () => {
  const pipe = (y: number): RouteAsk => ask({ half: 8, clear: 38, leg: [60, 60], source: { p: [0, y, 100], axis: [1, 0, 0], lead: 50 }, ends: [{ p: [6000, 4000 + y, 2200], axis: [1, 0, 0], lead: 50 }], low: 0 });
  const [a, b] = routeAll([pipe(0), pipe(50)]).map(({ lines }) => lines[0].points);
  const boxes = a.slice(1).map((end, i) => box(a[i].map((value, k) => Math.min(value, end[k]) - 8) as Point3, a[i].map((value, k) => Math.max(value, end[k]) + 8) as Point3));
  // Both pipes are grown by their half width of 8, so centre lines closer than 16 mm count as
  // touching; the search blocks places up to 8 + 8 + 5 = 21.
  const wide = b.slice(1).some((end, i) => boxes.some(({ min, max }) => [0, 1, 2].every((k) => Math.max(b[i][k], end[k]) + 8 > min[k] && Math.min(b[i][k], end[k]) - 8 < max[k])));
  expect([b.length > 1, wide]).toEqual([true, false]);
});

test('a line keeps to the one that it belongs to', () => {
  const pipe = (z: number, more: Partial<RouteAsk> = {}): RouteAsk => ask({ half: 8, clear: 38, leg: [60, 60], source: { p: [0, 0, z], axis: [1, 0, 0], lead: 50 }, ends: [{ p: [6000, 4000, z], axis: [0, -1, 0], lead: 50 }], low: 0, ...more });
  const rack = box([1000, 100, 0], [5000, 3000, 2900]);
  // `beside: 0` needs the first pipe laid already. Only that one has the rack as obstacle.
  const [{ lines: [a] }, { lines: [b] }] = routeAll([pipe(2500, { obstacles: [rack] }), pipe(400, { beside: 0 })]);
  const away = (p: Point3) => Math.min(...a.points.slice(1).map((end, i) => Math.hypot(...[0, 1, 2].map((k) => Math.max(Math.min(a.points[i][k], end[k]) - p[k], 0, p[k] - Math.max(a.points[i][k], end[k]))))));
  expect(Math.max(...b.points.slice(3, -3).map(away))).toBeLessThan(150);
});

test('finds its way among 500 obstacles while a person waits', () => {
  let seed = 1;
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  const obstacles = Array.from({ length: 500 }, () => {
    // x stays between 2000 and 33,200, which leaves the leads at 400 and 33,600 free.
    const [x, y] = [2000 + random() * 30_000, random() * 20_000];
    return box([x, y, 2000 + random() * 600], [x + 300 + random() * 900, y + 300, 2900]);
  });
  const began = process.cpuUsage();
  const { lines } = routeNetwork(ask({ source: { p: [0, 10_000, 2500], axis: [1, 0, 0], lead: 400 }, ends: [{ p: [34_000, 9000, 2500], axis: [-1, 0, 0], lead: 400 }], obstacles }));
  // Processor time in microseconds, made milliseconds; waiting does not count.
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(5000); // under a second on a free machine
  expect(obstacles.some((each) => crosses(lines[0].points, each))).toBe(false);
});
