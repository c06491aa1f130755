/*
 * Draws small plans as flat lists of numbers, four to a line, and checks what is read from them:
 * walls with their openings, names of rooms, outlines in a scanned picture and the shift between
 * two floors. Most wall cases share one room, add clutter to it or turn it, and expect the same
 * four walls as before. That room is changed once while the module loads; the tests only copy from
 * it, so they do not depend on each other. One test cuts the room's list by position and therefore
 * needs its last entries to stay in their order.
 */
import { describe, expect, test } from 'vitest';
import { findWalls, layOver, pictureLines, roomLabels, type FoundPlan } from './index';
import type { Point } from './plane';

/**
 * Four separate sides that close, 16 numbers in all.
 */
const box = (x0: number, y0: number, x1: number, y1: number): number[] => [x0, y0, x1, y0, x1, y0, x1, y1, x1, y1, x0, y1, x0, y1, x0, y0];
/**
 * An arc as `n` chords, each beginning where the one before ended; angles are in degrees. A
 * quarter with the usual 9 chords turns by 10° at each.
 */
const arc = ([x, y]: Point, r: number, from: number, to: number, n = 9): number[] =>
  Array.from({ length: n }, (_, i) => [i, i + 1].flatMap((k) => {
    const angle = ((from + ((to - from) * k) / n) * Math.PI) / 180;
    return [x + r * Math.cos(angle), y + r * Math.sin(angle)];
  })).flat();
/**
 * Turns about the origin, against the clock with y upwards. Each pair is made at its even index,
 * and the odd ones add nothing.
 */
const turned = (segs: readonly number[], degrees: number): number[] => {
  const [c, s] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
  return segs.flatMap((value, i) => (i % 2 ? [] : [value * c - segs[i + 1] * s, value * s + segs[i + 1] * c]));
};

/// A room of 6 by 4 m between walls 200 mm thick, with a door of 900 in its lower wall and a window in the upper one.
const ROOM = [
  ...[0, 0, 6400, 0, 6400, 0, 6400, 4400, 0, 0, 0, 4400],
  ...[200, 200, 2000, 200, 2900, 200, 6200, 200, 6200, 200, 6200, 4200, 200, 200, 200, 4200],
  ...[0, 4400, 3000, 4400, 4500, 4400, 6400, 4400, 200, 4200, 3000, 4200, 4500, 4200, 6200, 4200],
  ...[2000, 0, 2000, 200, 2900, 0, 2900, 200, 3000, 4200, 3000, 4400, 4500, 4200, 4500, 4400], // jambs
  ...[3000, 4300, 4500, 4300], // a pane
  ...[2000, 200, 2000, 1100],
  ...arc([2000, 200], 900, 0, 90),
];
// the outer face of the lower wall is broken by the door as well
ROOM.splice(0, 4, 0, 0, 2000, 0, 2900, 0, 6400, 0);

/**
 * Puts each wall into words, its length between the ends `a` and `b` first, and sorts them so that
 * the order of finding does not matter.
 */
const said = ({ walls }: FoundPlan) => walls.map(({ a, b, t, openings }) => [Math.round(Math.hypot(b[0] - a[0], b[1] - a[1])), Math.round(t), ...openings.map(({ kind, width }) => `${kind} ${Math.round(width)}`)].join(' ')).sort();
/**
 * Lengths run between the middle lines of the crossing walls: 6400 outside less 200 gives 6200,
 * and 4400 less 200 gives 4200.
 */
const EXPECTED = ['4200 200', '4200 200', '6200 200 door 900', '6200 200 window 1500'];

describe('walls', () => {
  // Strokes at 45° every 50 mm, filling the lower wall to the right of the door.
  const hatch = Array.from({ length: 60 }, (_, i) => [3000 + i * 50, 0, 3200 + i * 50, 200]).flat();
  const dimensions = [0, -700, 6400, -700, 0, -1100, 6400, -1100, 0, -200, 0, -1200, 6400, -200, 6400, -1200];
  const numbers = [1000, 3200, 5000].map((x) => ({ s: '2000', x, y: -900, h: 150, w: 300, rot: 0 }));
  // treads with a nosing each, beside the right wall; a cupboard; the open leaf of the door as a strip
  const stair = Array.from({ length: 6 }, (_, i) => [0, 12].flatMap((more) => [5200, 1000 + i * 250 + more, 6190, 1000 + i * 250 + more])).flat();
  // The leaf is 60 mm thick, and its right side lies on the line that the room already has for the
  // open door.
  const leaf = box(1940, 200, 2000, 1100);
  test.each([
    ['alone', [], []],
    ['turned by 30°', null, []],
    ['beside a stair, a cupboard and an open door', [...stair, ...leaf, ...box(200, 3600, 1100, 4180)], []],
    ['among hatches, dimensions and furniture', [...hatch, ...dimensions, ...box(200, 2000, 800, 4200), ...box(3000, 1500, 4600, 2300), ...arc([4000, 3000], 400, 0, 360, 24)], numbers],
  ])('are found with their door and window %s', (_name, more, texts) => {
    // null stands for the bare room turned by 30°; otherwise the extra lines are added to the room
    // as it is.
    const plan = findWalls({ segs: more ? [...ROOM, ...more] : turned(ROOM, 30), texts });
    expect(said(plan)).toEqual(EXPECTED);
    const door = plan.walls.flatMap(({ openings }) => openings).find(({ kind }) => kind === 'door')!;
    // The hinge is at x 2000, towards the end at x 0, and the door swings up into the room, which
    // is to the left when seen from that end. Turning the plan must not change this.
    expect(door).toMatchObject({ leaves: 1, hinge: 'a', side: 'left' });
  });

  test('a door over a threshold is known by its swing', () => {
    // The added lines close both faces across the doorway from 2000 to 2900, so the faces alone no
    // longer show an opening there.
    const plan = findWalls({ segs: [...ROOM, 2000, 0, 2900, 0, 2000, 200, 2900, 200] });
    expect(said(plan)).toEqual(EXPECTED);
  });

  test('where walls are hatched, cupboards are none, and a window may lie between faces that go on', () => {
    const lines = (x0: number, y0: number, x1: number, y1: number): number[] => {
      const t = Math.min(x1 - x0, y1 - y0);
      // Strokes at 45° every 250 mm, kept inside the wall. For 2000 by 200 mm, 1800 / 250 gives 7
      // and so 8 strokes, the last from 1750 to 1950.
      return Array.from({ length: Math.floor((x1 - x0 + y1 - y0 - 2 * t) / 250) + 1 }, (_, i) => (x1 - x0 > y1 - y0 ? [x0 + i * 250, y0, x0 + i * 250 + t, y1] : [x0, y0 + i * 250, x1, y0 + i * 250 + t])).flat();
    };
    // The six solid pieces of wall are hatched, while the door and the window stay bare.
    const hatches = [lines(0, 0, 2000, 200), lines(2900, 0, 6400, 200), lines(0, 200, 200, 4400), lines(6200, 200, 6400, 4400), lines(200, 4200, 3000, 4400), lines(4500, 4200, 6200, 4400)].flat();
    const faces = [3000, 4200, 4500, 4200, 3000, 4400, 4500, 4400]; // below and above the window
    // The two boxes are cupboards without hatching, 600 mm deep; the first has a side on the inner
    // face of the left wall.
    const plan = findWalls({ segs: [...ROOM, ...hatches, ...faces, ...box(200, 2200, 800, 4200), ...box(800, 3590, 2600, 4190)] });
    expect(said(plan)).toEqual(EXPECTED);
  });

  test('a sliding door is known by its two leaves', () => {
    // The last 44 numbers of the room: 4 for the pane, 4 for the leaf and 9 chords of 4 for the
    // swing.
    const window = ROOM.slice(ROOM.length - 4 - 4 - 9 * 4); // the pane, the leaf and the swing
    // Fails at once if the room's list is put into another order, before the cut below could give
    // a wrong drawing.
    expect(window.slice(0, 4)).toEqual([3000, 4300, 4500, 4300]);
    // Two leaves take the place of the pane, 40 mm apart in depth and overlapping by 50 mm, from
    // 3740 to 3790.
    const segs = [...ROOM.slice(0, ROOM.length - window.length), 3000, 4280, 3790, 4280, 3740, 4320, 4500, 4320, ...window.slice(4)];
    const doors = findWalls({ segs }).walls.flatMap(({ openings }) => openings);
    expect(doors.map(({ kind, width, slides }) => [kind, Math.round(width), !!slides])).toEqual(expect.arrayContaining([['door', 900, false], ['door', 1500, true]]));
  });

  test('a round wall with a window and a door closes a room with straight ones', () => {
    // half a circle of 3 m on a wall 6.3 m long; faces, jambs, a pane and the swing
    const [c, inner, outer]: [Point, number, number] = [[3000, 0], 2850, 3150];
    // In degrees along the half circle: first the window, then the door.
    const gaps = [[40, 60], [110, 129]];
    const faces = [inner, outer].flatMap((r) => [[0, 40], [60, 110], [129, 180]].flatMap(([from, to]) => arc(c, r, from, to, 20)));
    // A line across the wall at one angle, its inner end first; the hinge below relies on that
    // order.
    const jamb = (angle: number) => [inner, outer].flatMap((r) => [c[0] + r * Math.cos((angle * Math.PI) / 180), c[1] + r * Math.sin((angle * Math.PI) / 180)]);
    const hinge = jamb(110).slice(0, 2) as Point;
    // From the hinge at 110°, the other jamb lies 940 mm away in direction 209°, and 290° points
    // to the middle of the circle. The swing thus runs from the closed door to the one open
    // inwards.
    const swing = arc(hinge, 940, 209, 290);
    const straight = [-150, 0, 150, 0, 5850, 0, 6150, 0, 150, 0, 5850, 0, -150, -300, 6150, -300, -150, -300, -150, 0, 6150, -300, 6150, 0];
    const plan = findWalls({ segs: [...straight, ...faces, ...gaps.flat().flatMap(jamb), ...arc(c, 3000, 40, 60, 8), ...swing] });
    const [wall, round] = plan.walls;
    expect(said(plan)).toHaveLength(2);
    expect(plan.left).toEqual({ apart: 0, curved: 0, swings: 0, gaps: 0 });
    expect([wall.t, round.t].map(Math.round)).toEqual([300, 300]);
    for (const p of [round.a, round.b]) expect(p[1]).toBeCloseTo(-150, 0); // on the straight wall's middle line
    expect(round.bulge).toBeGreaterThan(1 - 0.06);
    // On the middle circle of 3000 mm, 20° are 1047 mm and 19° are 995 mm, which round to 1050 and
    // 1000.
    expect(round.openings.map(({ kind, width, side, hinge: at }) => [kind, Math.round(width / 50) * 50, side, at])).toEqual([['window', 1050, 'left', 'a'], ['door', 1000, 'left', 'a']]);
  });

  test('what is unclear is left out and counted', () => {
    // Adds a swing with no wall near it, two quarter circles 200 mm apart and a box standing far
    // from the house. Each adds one to its own count and none becomes a wall.
    const plan = findWalls({ segs: [...ROOM, ...arc([20_000, 0], 900, 0, 90), ...arc([3000, 20_000], 5000, 0, 90, 40), ...arc([3000, 20_000], 5200, 0, 90, 40), ...box(0, 9000, 1500, 9300)] });
    expect([said(plan), plan.left]).toEqual([EXPECTED, { apart: 1, curved: 1, swings: 1, gaps: 0 }]);
    expect(findWalls({ segs: [] }).walls).toEqual([]);
  });

  test('a drawing of 100,000 lines is read while somebody waits', () => {
    const segs: number[] = [];
    // 625 rooms in a square of 25 by 25, 9000 mm apart; even places in the list are x and move by
    // column, odd ones are y and move by row.
    for (let i = 0; i < 625; i++) segs.push(...ROOM.map((value, k) => value + 9000 * (k % 2 ? Math.floor(i / 25) : i % 25)));
    // The rooms give 67,500 numbers, and 83,125 slanted strokes fill the list up to 400,000, which
    // is 100,000 lines.
    for (let i = 0; segs.length < 400_000; i++) {
      const [x, y] = [(i % 300) * 731, Math.floor(i / 300) * 911];
      segs.push(x, y, x + 90, y + 140);
    }
    const start = performance.now();
    const { walls } = findWalls({ segs });
    // A low bar on purpose of the count: this case measures time, and the clock starts only after
    // the drawing is made.
    expect(walls.length).toBeGreaterThanOrEqual(4);
    expect(performance.now() - start).toBeLessThan(20_000); // a square growth takes minutes
  });
});

test('walls that are scanned as areas of ink, on a sheet turned by 1.5° and with specks, are found by their outlines', () => {
  const [w, h, mm] = [900, 700, 10];
  const grey = new Uint8Array(w * h).fill(220);
  const [c, s] = [Math.cos((1.5 * Math.PI) / 180), Math.sin((1.5 * Math.PI) / 180)];
  for (let y = 0, i = 0; y < h; y++) {
    // Each pixel's centre is turned about the middle of the sheet into the house's own axes. At 10
    // mm a pixel, the ring between 300 and 320 is a wall of 200 mm.
    for (let x = 0; x < w; x++, i++) {
      // a house of 6.4 by 4.4 m with walls 200 mm thick, as it lies on the sheet
      const [u, v] = [(x + 0.5 - w / 2) * c - (y + 0.5 - h / 2) * s, (x + 0.5 - w / 2) * s + (y + 0.5 - h / 2) * c];
      const wall = Math.abs(u) < 320 && Math.abs(v) < 220 && !(Math.abs(u) < 300 && Math.abs(v) < 200);
      // The specks are two pixels side by side, once in 4999.
      if (wall || (i % 4999 < 2)) grey[i] = 90;
    }
  }
  const { segs, skew } = pictureLines({ w, h, grey });
  expect(Math.abs(skew.applied - 1.5)).toBeLessThan(0.1);
  // Rows of pixels run downwards, so y changes its sign on the way to mm; then the skew that was
  // found is turned back.
  const straight = turned(segs.map((value, i) => value * (i % 2 ? -mm : mm)), -skew.applied);
  const { walls } = findWalls({ segs: straight }, { tol: 4 + 1.5 * mm, square: 0.3 });
  const lengths = walls.map(({ a, b }) => Math.hypot(b[0] - a[0], b[1] - a[1])).sort((a, b) => a - b);
  expect(lengths).toHaveLength(4);
  // Lengths may be off by less than one pixel, and thicknesses by less than one and a half.
  [4200, 4200, 6200, 6200].forEach((length, i) => expect(Math.abs(lengths[i] - length)).toBeLessThan(mm));
  for (const { t } of walls) expect(Math.abs(t - 200)).toBeLessThan(1.5 * mm);
});

test('rooms are named by texts that are names', () => {
  const at = (s: string, x: number, y: number, more = {}) => ({ s, x, y, h: 10, rot: 0, ...more });
  const names = (...texts: ReturnType<typeof at>[]) => roomLabels(texts).map(({ name }) => name);
  // The first word ends at 30 and the next begins at 33; a gap of up to 1.5 times the height, here
  // 15, still joins them.
  expect(names(at('Living', 0, 0, { w: 30 }), at('room', 33, 0))).toEqual(['Living room']);
  // The first three have fewer than two letters, and the last is a word that runs upwards.
  expect(names(at('1:100', 0, 0), at('A1', 50, 50), at('12.5 m²', 0, 90), at('Up', 0, 200, { rot: Math.PI / 2 }))).toEqual([]);
  expect(names(at('Room 101', 0, 0), at('Hall', 0, 50, { h: 20 }))).toEqual(['Hall', 'Room 101']);
  // upside down, words run to the left
  const [turned] = roomLabels([at('Living', 100, 0, { w: 30, rot: Math.PI }), at('room', 67, 0, { w: 20, rot: Math.PI })]);
  // Turned round, the words begin at -100 and -67 and together are 53 wide. Their middle is -73.5,
  // which turned back gives 73.5, and 0.35 of the height gives -3.5.
  expect([turned.name, turned.at]).toEqual(['Living room', [73.5, -3.5]]);
});

test('plans lie over each other by their corners, even when one has a wing more', () => {
  const house: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000], [4000, 0], [4000, 6000]];
  // The upper floor lacks the last corner, has one at 12,000 instead and is moved by 5007 and
  // -3001.
  const upper = [...house.slice(0, 5), [12_000, 0] as Point].map(([x, y]): Point => [x + 5007, y - 3001]);
  // The answer is the shift that brings the first plan onto the second, so it undoes the move
  // above.
  expect(layOver(upper, house)).toEqual([-5007, 3001]);
  // Two points that do not match the plan give null rather than a poor guess.
  expect(layOver(upper, [[0, 0], [100, 7000]])).toBeNull();
});
