/*
 * Pins down the path helpers on tiny polylines whose results can be worked out by hand, then runs
 * the whole layout on one symmetric house plan. The plan is a shared constant that is only read: a
 * builder turns copies of it into a complete request for a given angle. The layout tests check
 * what any good result must satisfy, not exact routes, so they hold when leads take another way.
 */
import { describe, expect, test } from 'vitest';
import { bendsOf, filletPath, layLoops, pathClash, tidyPath, type HeatAsk, type HeatOutlet, type HeatRoom, type Point3 } from '.';

describe('pipes', () => {
  test('are as long as their straights and arcs', () => {
    // 1 m and 1 m round a corner of 80 mm: 2 · (1000 − 80) + 80 · π/2
    const bent = filletPath([[0, 0, 0], [1000, 0, 0], [1000, 1000, 0]], 80);
    expect([bent.length, bent.pts.length, bent.ok]).toEqual([expect.closeTo(1965.66, 2), 9, true]);
  });
  // Two right-angle bends of radius 80 each use up 80 mm of the leg between them, so it needs 160
  // mm. The first two cases place the tolerance between 0.04 and 0.06 mm.
  test.each<[string, Point3[], boolean]>([
    ['a leg that is 0.04 mm short', [[0, 0, 0], [500, 0, 0], [500, 159.96, 0], [0, 159.96, 0]], true],
    ['a leg that is 0.06 mm short', [[0, 0, 0], [500, 0, 0], [500, 159.94, 0], [0, 159.94, 0]], false],
    ['a way straight back', [[0, 0, 0], [500, 0, 0], [0, 0, 0]], false],
  ])('%s', (_, points, fine) => expect(!bendsOf(points, 80).short).toBe(fine));
  test('touch themselves only where lines run side by side', () => {
    const meander: Point3[] = [[0, 0, 0], [1000, 0, 0], [1000, 100, 0], [0, 100, 0]];
    // The same array on both sides asks for a check against itself. The long legs lie 100 mm
    // apart, which is under 110 but over 90; legs that share a corner must not count, or 90 would
    // clash too.
    expect([pathClash(meander, meander, 110), pathClash(meander, meander, 90)]).toEqual([true, false]);
    // The 5 on the way out lies on a straight and goes, but the 9 stays because the path reverses
    // there.
    expect(tidyPath([[0, 0, 0], [5, 0, 0], [9, 0, 0], [5, 0, 0]])).toEqual([[0, 0, 0], [9, 0, 0], [5, 0, 0]]);
  });
});

const room = (key: string, x0: number, y0: number, x1: number, y1: number): HeatRoom => ({ key, name: key, poly: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]] });

/// A hall with four rooms round it, and a manifold at the hall's lower end.
const HOUSE = {
  hall: room('hall', 4100, 0, 5900, 8000),
  rooms: [room('a', 0, 0, 4000, 3900), room('b', 0, 4000, 4000, 8000), room('c', 6000, 0, 10_000, 3900), room('d', 6000, 4000, 10_000, 8000)],
  doors: [[4050, 2500], [4050, 5500], [5950, 2500], [5950, 5500]].map(([x, y]) => ({ x, y, w: 900 })),
};

function ask(rot: number): HeatAsk {
  const a = (rot * Math.PI) / 180;
  const [mx, my] = [5000, 50];
  // the whole house turns with the manifold about the corner of the hall
  const turn = (x: number, y: number): [number, number] => [x * Math.cos(a) - y * Math.sin(a), x * Math.sin(a) + y * Math.cos(a)];
  const turned = (one: HeatRoom): HeatRoom => ({ ...one, poly: one.poly.map(([x, y]) => turn(x, y)) });
  // Outlets are centred on the manifold, from x = 4875 to 5125. Six for four rooms leaves two
  // spare for rooms that need a second loop.
  const outlets = Array.from({ length: 6 }, (_, i): HeatOutlet => {
    const x = mx - 125 + 50 * i;
    return { outlet: i + 1, flow: [...turn(x, my + 60), 340], ret: [...turn(x, my + 140), 340] };
  });
  const [x, y] = turn(mx, my);
  return {
    rooms: HOUSE.rooms.map(turned), passable: [turned(HOUSE.hall)], doors: HOUSE.doors.map((door) => ({ ...door, x: turn(door.x, door.y)[0], y: turn(door.x, door.y)[1] })),
    blocks: [], manifold: { x, y, rot, outlets }, spacing: 200, clearance: 100, radius: 80, od: 16, maxLength: 100_000, z: 40,
  };
}

test.each([0, 90, 33])('a manifold turned by %d° heats four rooms with loops under 100 m that keep apart', (rot) => {
  const { loops, missed } = layLoops(ask(rot));
  expect(missed).toEqual([]);
  expect(new Set(loops.map(({ room: key }) => key)).size).toBe(4);
  // A room may be split into several loops, so their shares are added up.
  for (const { key } of HOUSE.rooms) expect(loops.filter((loop) => loop.room === key).reduce((sum, { covered }) => sum + covered, 0)).toBeGreaterThan(0.75);
  for (const { length, points } of loops) {
    expect(length).toBeLessThan(100_000);
    expect(filletPath(points, 80).ok).toBe(true);
  }
  const pipes = loops.map(({ points }) => filletPath(points, 80).pts);
  // The slice starts at the pipe itself, so each is also checked against itself. The layout keeps
  // 18 mm (od + 2); asking for 17 leaves slack for rounding when points are turned back.
  for (const [i, one] of pipes.entries()) for (const other of pipes.slice(i)) expect(pathClash(one, other, 17)).toBe(false);
});

test('a manifold that hangs too low for the bends is told', () => {
  const low = ask(0);
  // Ports must be at least z + radius + 20 = 140 mm high. Lowering only the flow to 100 is enough,
  // as the lower of the two ports decides.
  const outlets = low.manifold.outlets.map((one) => ({ ...one, flow: [one.flow[0], one.flow[1], 100] as Point3 }));
  expect(layLoops({ ...low, manifold: { ...low.manifold, outlets } })).toMatchObject({ loops: [], low: true });
});
