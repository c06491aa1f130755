/*
 * Tests the cutting, squaring, trimming and dividing of walls, first as plain geometry and then as
 * operations on a model. The geometry tests build bare walls from two points, round what comes
 * back and compare refusals by their key. The model tests start from a new house with one wall
 * that holds a door, an opening and a niche. They run operations through the editor and read the
 * walls and openings back, so they also cover what is written, undone and redone.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { distance, type Point } from '../../base/plane';
import { Refusal } from '../../base/refusal';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import type { Operation, OpResult } from '../write/operation';
import { op } from '../write/operation';
import { guid } from '../write/sample-model';
import { crossingAt, deleteSegment, openingsAfter, splitAt, station } from './cut';
import { courseWall, deleteWallSegment, divideWall, rejoinPieces, splitWall } from './cut-ops';
import { coursePlan, dividePlan, pieceMarks, pointAlong, rawCuts, rejoinedMark } from './divide';
import { placeNiche, readNiches } from './openings/niches';
import { addWallOpening, placeOpening } from './openings/opening-ops';
import { readOpenings } from './openings/opening-records';
import { readWallOpenings } from './openings/holes';
import { staleWallStoreys } from './regen';
import { boxStretch, endDrag, growFrom } from './reline';
import { angleOf, faceStop, lengthOn, mainDirection, oppositeWall, roomSize, setLength, setLengthGrow, squareSnap, wallShape } from './square';
import { cornerPlan, cutsOpening, trimPlan, type TrimElement } from './trim';
import type { Wall } from './wall';
import { wallGeom } from './wall-geometry';
import { readWalls } from './wall-model';
import { changeWall, drawWalls } from './wall-ops';

/**
 * `len` is the straight distance between the ends, also where `more` gives a bulge. The cast lets
 * a test leave out the fields that it does not need.
 */
const wall = (name: string, a: Point, b: Point, more: Partial<Wall> = {}): Wall =>
  ({ guid: name, storey: 1, a, b, bulge: 0, t: 200, len: distance(a, b), extSide: 'left', ...more }) as Wall;
/**
 * Goes through JSON so that nested numbers are rounded to two decimals in one pass. The `|| 0`
 * turns a negative zero into 0, which `toEqual` would otherwise tell apart.
 */
const round = (value: unknown) => JSON.parse(JSON.stringify(value, (_, each) => (typeof each === 'number' ? Math.round(each * 100) / 100 || 0 : each)));
/**
 * Gives the rounded result or the key of the refusal, so that one `toEqual` covers both. Another
 * error is returned as a value and shows up in the failed comparison.
 */
const key = (work: () => unknown): unknown => {
  try {
    return round(work());
  } catch (error) {
    return error instanceof Refusal ? error.key : error;
  }
};
const W = wall('W', [0, 0], [4000, 0]);

describe('cuts', () => {
  const spans = (work: () => { parts: { s0: number; s1: number; keep: boolean }[] }) => key(() => work().parts.map(({ s0, s1, keep }) => [s0, s1, keep]));
  test('splits and segments', () => {
    // The gap is centred on the station: 2000 less and plus 50 gives 1950 and 2050.
    expect(spans(() => splitAt(W, 2000, { gap: 100 }))).toEqual([[0, 1950, true], [2050, 4000, false]]);
    expect(spans(() => splitAt(W, 10))).toBe('walls.err.cutend');
    // Half of 3990 reaches back to station 5, which is less than the 20 that must remain at an
    // end.
    expect(spans(() => splitAt(W, 2000, { gap: 3990 }))).toBe('walls.err.cutgap');
    // The ends may come in either order and are clamped to the wall, so this removes 0 to 1500.
    // The one part left stays the wall, though it no longer starts at 0.
    expect(spans(() => deleteSegment(W, 1500, -9))).toEqual([[1500, 4000, true]]);
    expect(spans(() => deleteSegment(W, 0, 4000))).toBe('walls.err.all');
    expect(spans(() => deleteSegment(W, 1000, 1000.5))).toBe('walls.err.small');
  });

  test('the halves of a curved wall turn half as much', () => {
    // A bulge of 1 is a half circle, here with radius 1000 and length 1000π, so the cut lies in
    // its middle. Each half turns by a quarter circle, and its bulge is the tangent of a quarter
    // of that angle, π/8.
    const { parts } = splitAt(wall('C', [0, 0], [2000, 0], { bulge: 1 }), Math.PI * 500);
    expect(parts.map(({ bulge }) => bulge)).toEqual([expect.closeTo(Math.tan(Math.PI / 8), 9), expect.closeTo(Math.tan(Math.PI / 8), 9)]);
    // Stations are not clamped: a point just before the start of the arc gets a negative one.
    expect(station(wall('C', [0, 0], [2000, 0], { bulge: 1 }), [-5, 30]).s).toBeCloseTo(-30, 0);
  });

  test('openings stay, move or are cut', () => {
    const doors = [['D1', 500, 900], ['D2', 1400, 900], ['D3', 1000, 800]].map(([name, offset, width]) => ({ guid: String(name), offset: Number(offset), width: Number(width) }));
    // There is half a millimetre of play on both sides of the cut. D1 ends at 1400 and stays, D2
    // starts at 1400 and moves with an offset of -0.3, and D3 runs from 1000 to 1800 across the
    // cut.
    expect(round(openingsAfter(doors, [1400.3, 1400.3]))).toEqual({ stay: ['D1'], move: [{ guid: 'D2', offset: -0.3 }], cut: ['D3'] });
  });

  test('a wall that ends short of the axis by less than half a thickness still crosses', () => {
    // Half of the other wall's thickness is 100, so a start 99 off the axis still reaches it and
    // one 101 off does not.
    expect(crossingAt(W, wall('X', [1000, -99], [1000, -900]))).toBeCloseTo(1000, 9);
    expect(crossingAt(W, wall('X', [1000, -101], [1000, -900]))).toBeNull();
  });
});

describe('squaring and lengths', () => {
  // A closed loop of 4000 by 3000 on the axes. Each wall starts where the one before ends, and
  // with this direction of travel the right side is the outside.
  const ROOM = [wall('S', [0, 0], [4000, 0], { extSide: 'right' }), wall('E', [4000, 0], [4000, 3000], { extSide: 'right' }), wall('N', [4000, 3000], [0, 3000], { extSide: 'right' }), wall('Q', [0, 3000], [0, 0], { extSide: 'right' })];
  const ends = (plan: Map<string, { a: Point; b: Point }>) => round(Object.fromEntries(plan));

  test('a longer wall moves the wall at its end and what meets that one', () => {
    // The start of S stays, so the wall that meets it there is not in the plan. E shifts by 1000
    // as a whole, and N follows with the end that meets E.
    expect(ends(setLength(ROOM, 'S', 5000))).toEqual({ E: { a: [5000, 0], b: [5000, 3000] }, S: { a: [0, 0], b: [5000, 0] }, N: { a: [5000, 3000], b: [0, 3000] } });
    expect(ends(setLength([W], 'W', 5000))).toEqual({ W: { a: [0, 0], b: [5000, 0] } });
    // The extra 1000 is shared as 500 at each end. With 'end' in the next check, the end stays and
    // the start takes it all.
    expect(ends(setLengthGrow([W], 'W', 5000, 'center', 'centre'))).toEqual({ W: { a: [-500, 0], b: [4500, 0] } });
    expect(ends(setLengthGrow(ROOM, 'S', 5000, 'center', 'end')).S).toEqual({ a: [-1000, 0], b: [4000, 0] });
  });

  test('a face stops at the near or the far face of its neighbour, in both corners of an L-shaped building', () => {
    // The neighbours are 200 thick, so the inner face loses 100 at each corner and the outer face
    // gains 100.
    expect([lengthOn(ROOM, ROOM[0], 'inside'), lengthOn(ROOM, ROOM[0], 'outside')]).toEqual([3800, 4200]);
    // at a re-entrant corner the neighbour leaves towards the outside, so the inner face runs past it
    const l = [wall('A', [0, 0], [4000, 0], { extSide: 'right' }), wall('B', [4000, 0], [4000, -3000], { extSide: 'right' })];
    // The faces of B lie at 3900 and 4100, and here the inside one is the farther.
    expect([faceStop(l, l[0], 'b', 'inside'), faceStop(l, l[0], 'b', 'outside')]).toEqual([4100, 3900]);
    // An inside length of 4800 needs an axis of 5000, since each corner takes 100.
    expect(ends(setLength(ROOM, 'S', 4800, 'inside')).S.b).toEqual([5000, 0]);
  });

  test('rooms', () => {
    expect(oppositeWall(ROOM, ROOM[0])?.guid).toBe('N');
    // The axes lie 3000 apart, less half a thickness of 100 on each side.
    expect(roomSize(ROOM, ROOM[0], 'inside')).toEqual({ value: 2800, opposite: 'N', sign: 1 });
    expect(oppositeWall([W, wall('P', [0, 4000], [4000, 4000])], W)).toBeNull(); // beyond its exterior side
    expect(angleOf(ROOM, 'S')).toEqual({ deg: expect.closeTo(90, 9), to: 'Q', end: 'a' });
  });

  test('the main direction is that of the most length, and the picked wall decides a tie', () => {
    const at = (degrees: number, length: number): Point => [length * Math.cos((degrees * Math.PI) / 180), length * Math.sin((degrees * Math.PI) / 180)];
    // The wall at 45 degrees is the longest single one, but the two that are nearly square to each
    // other come to 20000 together against its 12000.
    const list = [wall('0', [0, 0], at(0, 10000)), wall('45', [0, 0], at(45, 12000)), wall('90', [0, 0], at(90.5, 10000))];
    expect(mainDirection(list, list[2])).toBeCloseTo(90.5, 9);
  });

  test('a drag nearly square to the joined wall snaps', () => {
    // The degrees count from the perpendicular to W, so 0 is square to it. Within this helper the
    // parameter `round` hides the function of that name.
    const drag = (degrees: number, length: number, round = 0) =>
      squareSnap([W], { guid: 'new', storey: 1 }, [4000, 0], [4000 + length * Math.sin((degrees * Math.PI) / 180), length * Math.cos((degrees * Math.PI) / 180)], { round });
    // The snapped length of about 2339 goes down to 2300. In the next check, 30 would round to
    // nothing and gets one full step of 100 instead.
    expect(round(drag(2, 2340, 100)?.p)).toEqual([4000, 2300]);
    expect(round(drag(0, 30, 100)?.p)).toEqual([4000, 100]);
    expect(drag(4, 2000)).toBeNull();
  });

  test('dragging an end along the wall lengthens it, elsewhere the walls that meet it follow', () => {
    // A drag along the axis shifts E as a whole and keeps it upright. In the next check the drag
    // leaves the axis by 50, so just the start of E follows and E turns skew.
    expect(ends(endDrag(ROOM, 'S', 'b', [4500, 0])).E).toEqual({ a: [4500, 0], b: [4500, 3000] });
    expect(ends(endDrag(ROOM, 'S', 'b', [4500, 50]))).toEqual({ S: { a: [0, 0], b: [4500, 50] }, E: { a: [4500, 50], b: [4000, 3000] } });
    expect(key(() => endDrag([W], 'W', 'b', [0.2, 0]))).toBe('model.err.short');
  });

  test('a box stretches what it holds one end of, and partitions follow a wall that moved whole', () => {
    const list = [W, wall('P', [1000, 0], [1000, 2000])];
    expect(ends(boxStretch(list, { minX: 3000, minY: -9, maxX: 5000, maxY: 9 }, [300, 0]))).toEqual({ W: { a: [0, 0], b: [4300, 0] } });
    // The box ends at y = -1, just short of the axis of W, so it holds no end and nothing moves.
    expect(ends(boxStretch(list, { minX: -9, minY: -9, maxX: 4009, maxY: -1 }, [0, -300]))).toEqual({});
    const below = [W, wall('P', [1000, 60], [1000, 2000])];
    // P starts 60 off the axis, within half the thickness of W but outside the box. It follows
    // because W moves whole, and its start lands on the new axis at -300, not at -240.
    expect(ends(boxStretch(below, { minX: -9, minY: -9, maxX: 4009, maxY: 9 }, [0, -300])).P).toEqual({ a: [1000, -300], b: [1000, 2000] });
    expect(growFrom(W, 4200, 'centre')).toEqual({ a: [-100, 0], b: [4100, 0], fixed: [[2000, 0]] });
  });
});

describe('trimming', () => {
  const el = (name: string, a: Point, b: Point, more: Partial<TrimElement> = {}): TrimElement => ({ guid: name, kind: 'wall', a, b, t: 200, ...more });
  const line = el('L', [0, 0], [4000, 0]);
  // An upright edge at x, which by default crosses the line with 1000 to spare on both sides.
  const edge = (x: number, y0 = -1000, y1 = 1000) => el('E', [x, y0], [x, y1]);
  // Each row gives the edge, the clicked point and the plan for a line from 0 to 4000. Where the
  // edge crosses the line, the clicked side stays. Where it lies beyond an end, that end moves out
  // to it wherever the click was. An edge that starts 50 off the line still counts, since half its
  // width is 100, and one that starts 150 off does not. Of a path with legs at 1000 and 3000, a
  // click at 2900 takes the one at 3000.
  test.each<[string, TrimElement, Point, unknown]>([
    ['keeps the clicked end', edge(2000), [3000, 100], { a: [2000, 0], b: [4000, 0] }],
    ['keeps the clicked start', edge(2000), [1000, 0], { a: [0, 0], b: [2000, 0] }],
    ['extends its end', edge(5000), [1000, 0], { a: [0, 0], b: [5000, 0] }],
    ['extends its start', edge(-500), [3000, 0], { a: [-500, 0], b: [4000, 0] }],
    ['moves its start by a hair', edge(0.4), [1000, 0], { a: [0.4, 0], b: [4000, 0] }],
    ['reaches half the edge\'s width past it', edge(2000, 50), [1000, 0], { a: [0, 0], b: [2000, 0] }],
    ['misses what is farther off', edge(2000, 150), [1000, 0], { error: 'model.err.trim.miss' }],
    ['does not meet a parallel', el('E', [0, 900], [4000, 903]), [1000, 0], { error: 'model.err.trim.parallel' }],
    ['is not its own edge', line, [1000, 0], { error: 'model.err.trim.same' }],
    ['takes the nearest leg of a path', el('E', [1000, -500], [3000, -500], { pts: [[1000, -500], [1000, 500], [3000, 500], [3000, -500]] }), [2900, 0], { a: [0, 0], b: [3000, 0] }],
  ])('a wall %s', (_, to, click, plan) => expect(round(trimPlan(line, to, click))).toEqual(plan));

  test('a path is cut or extended', () => {
    // The third coordinate has to come through the trim unchanged.
    const path = el('P', [0, 0], [2000, 2000], { kind: 'beam', pts: [[0, 0, 9], [2000, 0, 9], [2000, 2000, 9]] });
    expect(round(trimPlan(path, edge(1000), [1500, 0]))).toEqual({ a: [1000, 0], b: [2000, 2000], pts: [[1000, 0, 9], [2000, 0, 9], [2000, 2000, 9]] });
    expect(round(trimPlan(path, edge(-300), [1500, 0]))).toMatchObject({ a: [-300, 0] });
  });

  test('corners, and doors in the way', () => {
    // Both lines end in their common point [3000, 0]: the first loses 1000, and the second grows
    // down by 500 from its start.
    expect(round(cornerPlan(line, [100, 0], edge(3000, 500, 2000), [3000, 900]))).toEqual([{ a: [0, 0], b: [3000, 0] }, { a: [3000, 0], b: [3000, 2000] }]);
    const door = [{ wallGuid: 'L', offset: 1500, width: 900 }];
    // The door runs from 1500 to 2400. A new start at 2000 falls inside it, while 2400.3 leaves it
    // wholly in the part that goes.
    expect(cutsOpening(line, { a: [2000, 0], b: [4000, 0] }, door)).toBe('model.err.trim.cuts');
    expect(cutsOpening(line, { a: [2400.3, 0], b: [4000, 0] }, door)).toBeNull();
  });
});

describe('division', () => {
  // All rows cut a length of 3000. Three panels with two gaps of 30 are 980 each, so the first gap
  // is centred at 995. Panels of 1200 leave 600 over, which goes to the end, to the start, as 300
  // to both, or is spread into three panels of 1000. Forty pieces would be 75 each and are refused
  // as too short.
  test.each([
    [{ mode: 'count', n: 3, gap: 30 }, [995, 2005]],
    [{ mode: 'length', panel: 1200 }, [1200, 2400]],
    [{ mode: 'length', panel: 1200, remainder: 'start' }, [600, 1800]],
    [{ mode: 'length', panel: 1200, remainder: 'both' }, [300, 1500, 2700]],
    [{ mode: 'length', panel: 1200, remainder: 'spread' }, [1000, 2000]],
    [{ mode: 'length', panel: 1000, remainder: 'both' }, [1000, 2000]],
    [{ mode: 'count', n: 1 }, 'walls.err.div.count'],
    [{ mode: 'count', n: 2.5 }, 'walls.err.div.count'],
    [{ mode: 'count', n: 40 }, 'walls.err.div.short'],
  ] as const)('%o', (options, cuts) => expect(key(() => rawCuts(3000, options))).toEqual(cuts));

  test('cuts keep clear of doors, and short pieces go to their neighbours', () => {
    const door = { offset: 900, width: 900 };
    // The even cut at 1000 falls in the door from 900 to 1800 and moves to 850, which is 50 before
    // it. `moved` lists the new station.
    expect(dividePlan(3000, { mode: 'count', n: 3 }, [door])).toMatchObject({ cuts: [850, 2000], moved: [850], merged: 0 });
    // A cut at 3000 would leave a piece of 50, so it is dropped and counted as merged.
    expect(dividePlan(3050, { mode: 'length', panel: 1000 })).toMatchObject({ cuts: [1000, 2000], merged: 1 });
  });

  test('courses, marks and points', () => {
    // The odd course of 300 lies on top with 'top' and at the bottom with 'bottom'.
    const lines = (stack: 'top' | 'bottom') => coursePlan(2700, 600, stack).courses.map(({ z1 }) => z1);
    expect([lines('top'), lines('bottom')]).toEqual([[600, 1200, 1800, 2400, 2700], [300, 900, 1500, 2100, 2700]]);
    // Without a base the count goes on from the highest number taken, 11, and a mark of another
    // form is passed over.
    expect([pieceMarks('W7', 3, []), pieceMarks('', 2, ['P11', 'x', 'P2'])]).toEqual([['W7-1', 'W7-2', 'W7-3'], ['P12', 'P13']]);
    expect([rejoinedMark(['W7-1', 'W7-3']), rejoinedMark(['P12', 'P13']), rejoinedMark(['A', 'B'])]).toEqual(['W7', '', undefined]);
    // The first 100 go straight up and the other 20 along x. The result is a point in plan.
    expect(pointAlong([[0, 0, 0], [0, 0, 100], [50, 0, 100]], 120)).toEqual([20, 0]);
  });
});

describe('in the model', () => {
  let house: SampleBuilding;
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  // Sorted by the x of the start and then by height, so that pieces read from the start on and
  // courses from the bottom up.
  const walls = () => readWalls(house.w()).sort((v, w) => v.a[0] - w.a[0] || v.baseOffset - w.baseOffset);
  // The centres of openings and niches in plan, whichever wall now holds them. Equal lists before
  // and after an operation mean that nothing has shifted, although hosts and offsets may have
  // changed.
  const places = () => {
    const w = house.w();
    const all = readWalls(w);
    return [...readOpenings(w, null, all), ...readWallOpenings(w, all), ...readNiches(w, null, all)].map((each) => {
      const host = all.find(({ id }) => id === each.wall)!;
      return wallGeom(host).at(each.offset + each.width / 2).map(Math.round);
    });
  };
  let host: Wall;
  // The door takes stations 1800 to 2700, the opening 3500 to 4100 and the niche 5000 to 5500. The
  // tests below choose their cuts by these numbers.
  beforeEach(async () => {
    house = await openBuilding([0, 3000]);
    run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 3000, segs: [{ a: [0, 0], b: [6000, 0] }] }));
    [host] = walls();
    run(placeOpening({ wall: host.guid, typeKey: 'door-single', offset: 1800, width: 900, height: 2100, sill: 0 }));
    run(addWallOpening({ wall: host.guid, offset: 3500, width: 600, height: 600, lintel: { height: 100, bearing: 100 } }));
    run(placeNiche({ wall: host.guid, offset: 5000, width: 500, height: 500, sill: 900, depth: 100, face: 'left' }));
  });

  test('a wall divided in three around its door comes back as one, with its mark', () => {
    house.editor.modelChange(op((w) => w.write({ ...w.touch(host.id), Tag: w.L('W7') })), { label: 'x' });
    const before = places();
    const { pieces } = run(divideWall(host.guid, { mode: 'count', n: 3 }));
    // Even cuts would fall at 2000 in the door and at 4000 in the opening. They move to 1750 and
    // 4150, each 50 clear, which gives these three lengths.
    expect(walls().map(({ mark, len }) => `${mark} ${Math.round(len)}`)).toEqual(['W7-1 1750', 'W7-2 2400', 'W7-3 1850']);
    expect(places()).toEqual(before);
    expect(readNiches(house.w())[0].wallGuid).toBe(pieces[2]);
    run(rejoinPieces(pieces));
    // The first piece kept the guid of the host, so the rejoined wall has it again.
    expect(walls().map(({ mark, len, guid: name }) => [mark, Math.round(len), name])).toEqual([['W7', 6000, host.guid]]);
    expect(places()).toEqual(before);
    expect(staleWallStoreys(house.w())).toEqual([]);
  });

  test('a removed segment takes what lies in it, and cuts nothing in two', () => {
    // The segment starts inside the door, which is refused. The split at 3800 falls in the opening
    // and is refused alike.
    expect(key(() => run(deleteWallSegment(host.guid, 2000, 3000)))).toBe('model.err.trim.cuts');
    expect(key(() => run(splitWall(host.guid, { s: 3800 })))).toBe('model.err.trim.cuts');
    run(deleteWallSegment(host.guid, 1500, 4500));
    expect(readOpenings(house.w())).toEqual([]);
    expect(readWallOpenings(house.w())).toEqual([]);
    expect(house.w().index.ofType('IFCBEAM')).toEqual([]);
    expect(walls().map(({ a, b }) => [a[0], b[0]].map(Math.round))).toEqual([[0, 1500], [4500, 6000]]);
    // The niche keeps its place in the model, although the part that now holds it starts at 4500.
    expect(places()).toEqual([[5250, 0]]);
    run(deleteWallSegment(host.guid, 0, 400));
    expect(Math.round(walls()[0].a[0])).toBe(400);
  });

  test('the pieces of a tapered wall keep its faces', () => {
    run(changeWall(host.guid, { taper: { ts: 200, te: 320, fix: 'left' } }));
    // For each wall this gives the left face, the right face at the start and the right face at
    // the end. The left one stays at 100 while the thickness grows from 200 to 320, so halfway it
    // is 260 and the right face lies at -160.
    const faces = () => walls().flatMap((each) => [each.a[1] + each.t / 2, each.a[1] + each.t / 2 - each.ts!, each.b[1] + each.t / 2 - each.te!]).map((y) => Math.round(y * 10) / 10);
    const { parts } = run(splitWall(host.guid, { s: 3000 }));
    expect(faces()).toEqual([100, -100, -160, 100, -160, -220]);
    run(rejoinPieces(parts));
    expect(faces()).toEqual([100, -100, -220]);
  });

  test('courses stand one over the other, each with what lies in it', () => {
    // A course line at 1000 runs through the door, which is 2100 high. One at 2300 passes over it.
    expect(key(() => run(courseWall(host.guid, { course: 1000 })))).toBe('walls.err.div.crosses');
    run(courseWall(host.guid, { course: 2300 }));
    expect(walls().map(({ baseOffset, height }) => [baseOffset, height])).toEqual([[0, 2300], [2300, 700]]);
    expect(places()).toHaveLength(3);
  });

  test('redone, a division makes the same walls', () => {
    run(divideWall(host.guid, { mode: 'length', panel: 3000 }));
    const names = walls().map((each) => each.guid);
    house.editor.undo();
    expect(walls()).toHaveLength(1);
    house.editor.redo();
    // The guids must be the same after redo, or whatever refers to the pieces by guid would lose
    // them.
    expect(walls().map((each) => each.guid)).toEqual(names);
  });
});

test('a wall is off square from a twentieth of a degree on', () => {
  const at = (guid: string, degrees: number, len = 4000, bulge = 0) => ({ guid, a: [0, 0], b: [len * Math.cos((degrees * Math.PI) / 180), len * Math.sin((degrees * Math.PI) / 180)], len, bulge }) as Wall;
  // The walls at 10 and 100 degrees are square to each other and outweigh the shorter one at 55,
  // so deviations count from 10.
  const others = [at('A', 10), at('B', 100), at('C', 55, 3000)];
  const lies = [10.04, 100.06, 99.94, 190, 12.34].map((degrees) => wallShape([...others, at('X', degrees)], at('X', degrees)));
  // A deviation of 0.04 counts as straight, while 0.06 to either side is skew and shows as 0.1
  // without a sign. 190 is the same line as 10, and 12.34 is off by 2.3.
  expect(lies.map((lie) => lie && [lie.kind, lie.degrees])).toEqual([['straight', 0], ['skew', 0.1], ['skew', 0.1], ['straight', 0], ['skew', 2.3]]);
  expect(wallShape(others, at('X', 3, 4000, 0.2))?.kind).toBe('curved');
  expect(wallShape(others, null)).toBeNull();
});
