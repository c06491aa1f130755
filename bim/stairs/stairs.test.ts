/*
 * Tests stairs first as plain geometry, then in a building model. The geometry tests lay out a
 * shape for a given height and compare steps, railings and refusals with figures worked out by
 * hand. The model tests start from a fresh three-level building each time and go through commits,
 * so they also cover floor openings, changed levels and undo. Most figures rest on the defaults:
 * 1000 wide, treads of 270 and risers of at most 180.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { inPolygon, polygonArea, type Point } from '../../base/plane';
import { op } from '../write/operation';
import { ownSet } from '../write/own-sets';
import { savedText } from '../write/sample-model';
import { placeDrawnFloor } from '../floors/floor-ops';
import { changeLevel } from '../building/level-changes';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { stairRailing } from './stair-rails';
import { flightSide, STAIR_KINDS, stairLayout, type StairFlight, type StairLayout, type StairShape } from './stair-layout';
import { drawWalls } from '../walls/wall-ops';
import { changeStair, layoutOf, placeStair, readStairs, removeStairs, SPIRAL_DEFAULTS, STAIR_CUT, STAIR_DEFAULTS, stairHeight, xformStairIn } from './stairs';

/**
 * Spiral sizes go in over the general defaults and the case's own values come last, so a case can
 * override either.
 */
const shape = (more: Partial<StairShape> = {}): StairShape => ({ ...STAIR_DEFAULTS, start: [0, 0], ...(more.kind === 'spiral' ? SPIRAL_DEFAULTS : {}), ...more });
/**
 * Casts any error away, so it suits only shapes that can be laid out. The default height of 2880
 * gives 16 risers of exactly 180.
 */
const laid = (more: Partial<StairShape> = {}, height = 2880) => stairLayout(shape(more), height) as StairLayout;

describe('layouts', () => {
  // All kinds with a landing, and the two turning kinds once more with winders. Each is then run
  // turning left and right.
  const forms = [...STAIR_KINDS.map((kind) => [kind, 'landing'] as const), ['l', 'winders'] as const, ['u', 'winders'] as const];
  test.each(forms.flatMap(([kind, land]) => (['left', 'right'] as const).map((turn) => [kind, turn, land] as const)))('every step of a %s stair turning %s on a %s is one riser up, beside the one before', (kind, turn, land) => {
    const { pieces, riser, risers } = laid({ kind, turn, land });
    const steps = pieces.flatMap((piece): { poly: Point[]; z: number }[] => (piece.kind === 'landing' ? [piece] : piece.treads));
    // There is one step fewer than risers, because the last riser ends on the floor above. With 16
    // risers the steps must lie at 1 to 15 risers, in order and without gaps, landings included.
    expect(steps.map(({ z }) => Math.round(z / riser))).toEqual(Array.from({ length: risers - 1 }, (_, i) => i + 1));
    for (const [i, { poly }] of steps.entries()) {
      // A positive area also shows which way round the corners go, so a polygon that was flipped
      // by the turn would fail here.
      expect(polygonArea(poly)).toBeGreaterThan(0);
      const next = steps[i + 1]?.poly;
      const near = (p: Point, q: Point) => Math.hypot(p[0] - q[0], p[1] - q[1]) < 1;
      // neighbours share a corner, or the smaller one's corner lies on the landing's edge
      if (next) expect(poly.some((p) => next.some((q) => near(p, q))), `step ${i}`).toBe(true);
    }
  });
  test('risers are as high as allowed, and the flight as long as its steps', () => {
    const { risers, riser, walk } = laid({}, 2700);
    // 2700 / 180 is exactly 15 risers, which leaves 14 treads, so the walking line ends at 14 ×
    // 270 = 3780.
    expect([risers, riser, walk[1]]).toEqual([15, 180, [14 * 270, 0]]);
  });
  test('an L turns at a landing as wide as the stair, to the side that it is told', () => {
    const end = (turn: 'left' | 'right') => laid({ kind: 'l', turn }).walk.at(-1)!.map(Math.round);
    // Of the 15 steps one is the landing and seven lie on either side. The second flight begins
    // half a width from the walking line, at 500, and runs 7 × 270 further, to 2390 on the left or
    // -2390 on the right.
    expect([end('left')[1], end('right')[1]]).toEqual([500 + 7 * 270, -(500 + 7 * 270)]);
  });
  // Each case breaks one limit and must name it. The L of 400 needs three risers and so has only
  // two steps, too few for a landing with a flight on each side.
  test.each([[{ width: 200 }, 2800, 'width'], [{}, 20, 'height'], [{ kind: 'l' }, 400, 'few'], [{ tread: 10 }, 2800, 'step'], [{}, 20_000, 'long']] as const)('%j up %d mm is refused', (more, height, why) =>
    expect(stairLayout(shape(more), height)).toEqual({ error: `res.err.stair.${why}` }));
  test('a flight stands on the floor and is as thick as asked above it', () => {
    const layout = laid();
    const [flight] = layout.pieces;
    if (flight.kind !== 'flight') throw new Error();
    // The outline seen from the side, as distance along the flight and height, for a thickness of
    // 150.
    const side = flightSide(flight, layout, 150);
    expect(Math.min(...side.map(([, y]) => y))).toBeGreaterThanOrEqual(0);
    // At 2000 along, the slope of the steps is at about 1333. A point 100 below it must still be
    // inside the flight, and one 250 below it must be past the underside.
    expect(inPolygon(side, [2000, (2000 / 270) * 180 - 100])).toBe(true);
    expect(inPolygon(side, [2000, (2000 / 270) * 180 - 250])).toBe(false);
  });
});

describe('railings', () => {
  // Gives the left and right railing of one shape, 900 high. The same overrides go into the layout
  // and the shape, as the railing is made from both.
  const sides = (more: Partial<StairShape>) => (['left', 'right'] as const).map((side) => stairRailing(laid(more), shape(more), side, 900));
  test.each([['straight'], ['l'], ['u'], ['curved']] as const)('what stands under the rail of a %s stair stands on its steps, within their width', (kind) => {
    const steps = laid({ kind }).pieces.flatMap((piece): { poly: Point[]; z: number }[] => (piece.kind === 'landing' ? [piece] : piece.treads));
    for (const { parts, foot } of sides({ kind })) {
      for (const p of parts.flatMap(({ posts, balusters }) => [...posts, ...balusters])) {
        // foot(p) is the height on which a post or baluster stands, so the steps at that height
        // are the ones that may lie under it.
        const under = steps.filter(({ z }) => Math.abs(z - foot(p)) < 0.01);
        // between two flights there may be none
        if (kind !== 'u') expect(under.some(({ poly }) => inPolygon(poly, [p[0], p[1]])), String(p)).toBe(true);
        expect(p[2] - foot(p)).toBeGreaterThanOrEqual(-0.01);
        // Together with the line before, this lets a post begin on its step or less than 200 above
        // it, but not sunk into it.
        expect(p[2] - foot(p)).toBeLessThan(200);
      }
    }
  });
  test('the outer one of a half turn goes round the landing, the inner one between the flights', () => {
    // The stair turns left by default, so the left railing is the inner one. With flights 1000
    // wide and 200 apart, the outer edges of the landing come to about 1000 + 2200 + 1000 = 4200,
    // and the limit below leaves room for railings set in from the edge.
    const [inner, outer] = sides({ kind: 'u' }).map(({ parts }) => parts.reduce((sum, { length }) => sum + length, 0));
    // both flights alike; outside the landing's three edges
    expect(outer - inner).toBeGreaterThan(3500);
  });
});

describe('in the model', () => {
  let house: SampleBuilding;
  // Looks the editor up at each call, because house is replaced before each test and a method
  // taken once would belong to an earlier building.
  const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
  const count = (name: string) => house.w().index.ofType(name).length;
  beforeEach(async () => {
    house = await openBuilding([0, 2800, 5600]);
  });

  test('a stair climbs to the next level, opens its floor, follows it, and goes without a trace', () => {
    const [ground, first] = house.levels();
    commit(placeDrawnFloor({ storey: first.guid, points: [[-9000, -9000], [9000, -9000], [9000, 9000], [-9000, 9000]] }));
    // Sorted, so that only the content of the saved model counts and not the order in which things
    // were written.
    const lines = () => savedText(house.w()).split('\n').sort();
    // Taken after the floor and before the stair, since the undo at the end goes back to just this
    // point.
    const before = lines();
    commit(placeStair({ storey: ground.guid, start: [0, 0] }));
    const [{ guid, key }] = readStairs(house.w());
    expect([count('IFCSTAIRFLIGHT'), count('IFCRAILING'), count('IFCOPENINGELEMENT')]).toEqual([1, 2, 1]);
    commit(changeStair(guid, { kind: 'u', railings: 'left' }));
    expect([count('IFCSTAIRFLIGHT'), count('IFCRAILING'), count('IFCOPENINGELEMENT')]).toEqual([2, 1, 1]);
    commit(changeLevel(first.guid, { elevation: 3000 }));
    // The key has to change when the level moves, although nothing was changed on the stair
    // itself.
    expect(readStairs(house.w())[0].key).not.toBe(key);
    // Mirrors the stair across the y axis: x changes its sign and an angle of 0 becomes 180. A
    // mirror image also swaps the sides, so both the turn and the railing go from left to right.
    commit(op((w) => xformStairIn(w, guid, { pt: ([x, y]) => [-x, y], ang: (angle) => 180 - angle, flip: true })));
    expect(readStairs(house.w())[0]).toMatchObject({ turn: 'right', railings: 'right', angle: 180 });
    commit(changeStair(guid, { top: 'rise', rise: 900 }));
    // A rise of 900 ends far below the floor at 3000, so the opening must go with the change.
    expect(count('IFCOPENINGELEMENT')).toBe(0);
    commit(removeStairs([guid]));
    expect([count('IFCSTAIR'), count('IFCSTAIRFLIGHT'), count('IFCRAILING')]).toEqual([0, 0, 0]);
    // Leaves one change standing, the floor, which was there when the lines were first taken.
    while (house.editor.changes.length > 1) house.editor.undo();
    expect(lines()).toEqual(before);
  });

  test('a raised level gives the stair a step more at its upper end, and its landing stays where it is', () => {
    const [ground, first] = house.levels();
    commit(placeDrawnFloor({ storey: first.guid, points: [[-9000, -9000], [9000, -9000], [9000, 9000], [-9000, 9000]] }));
    commit(placeStair({ storey: ground.guid, start: [0, 0], kind: 'u' }));
    const seen = () => {
      const [stair] = readStairs(house.w());
      const { risers, walk } = layoutOf(stair, house.levels())!;
      const [well] = house.w().index.ofType('IFCOPENINGELEMENT').map((id) => ownSet(house.w(), id, STAIR_CUT)!.points('Points'));
      // The landing is read from the second point of the walking line, the arrival from its last.
      // The well is the smallest x of the floor's opening.
      return { risers, landing: walk[1][0], arrival: Math.round(walk.at(-1)![0]), well: Math.min(...well.map(([x]) => x)) };
    };
    // 2800 / 180 rounds up to 16 risers: seven treads, a landing and seven treads. The landing's
    // middle is at 7 × 270 + 500 = 2390, and the way back ends at 0.
    expect(seen()).toEqual({ risers: 16, landing: 2390, arrival: 0, well: 0 });
    commit(changeLevel(first.guid, { elevation: 2900 }));
    // 2900 needs a 17th riser. The added tread goes to the upper flight, which now ends at 7 × 270
    // - 8 × 270 = -270, and the opening has to reach as far.
    expect(seen()).toEqual({ risers: 17, landing: 2390, arrival: -270, well: -270 });
    house.editor.undo();
    expect(seen()).toEqual({ risers: 16, landing: 2390, arrival: 0, well: 0 });
  });

  test.each(['straight', 'u'] as const)('a %s stair between walls grows where it has room', (kind) => {
    const [ground, first] = house.levels();
    // The straight stair has 15 treads and ends at 4050. The half turn comes back to where it
    // began, at 0.
    const end = kind === 'straight' ? 15 * 270 : 0;
    // a wall just beyond the last step
    const x = kind === 'straight' ? end + 60 : -60;
    // The wall stands across the end of the stair. For the half turn it begins at y = 700, where
    // the second flight begins, so the space behind the first flight stays free.
    commit(drawWalls({ storey: ground.guid, segs: [{ a: [x, 500 + (kind === 'u' ? 200 : -1500)], b: [x, 2000] }], typeKey: 'generic-100', height: 2800 }));
    commit(placeStair({ storey: ground.guid, start: [0, 0], kind }));
    const seen = () => layoutOf(readStairs(house.w())[0], house.levels())!.walk.map(([px]) => Math.round(px));
    const before = seen();
    commit(changeLevel(first.guid, { elevation: 2900 }));
    const after = seen();
    expect(after.at(-1)).toBe(before.at(-1));
    // The added step has no room at the wall, so the arrival stays put and the start moves back by
    // one tread of 270.
    expect(after[0]).toBe(before[0] - 270);
  });

  test('no floor is left standing between the flights of a half turn', () => {
    const [ground, first] = house.levels();
    commit(placeDrawnFloor({ storey: first.guid, points: [[-9000, -9000], [9000, -9000], [9000, 9000], [-9000, 9000]] }));
    commit(placeStair({ storey: ground.guid, start: [0, 0], kind: 'u' }));
    const [well] = house.w().index.ofType('IFCOPENINGELEMENT').map((id) => ownSet(house.w(), id, STAIR_CUT)!.points('Points'));
    // The first flight reaches to y = 500 and the second begins at 700, so this point lies in the
    // gap between them and must be part of the opening.
    expect(inPolygon(well, [1500, 550])).toBe(true);
  });

  test('a stair that passes a floor opens it where it comes through, and says what form it has', () => {
    const [ground, first, second] = house.levels();
    for (const { guid } of [first, second]) commit(placeDrawnFloor({ storey: guid, points: [[-9000, -9000], [19_000, -9000], [19_000, 9000], [-9000, 9000]] }));
    commit(placeStair({ storey: ground.guid, start: [0, 0], topLevel: second.guid }));
    // Reads the saved corners as text. The numbers alternate between x and y, so the even places
    // give the extent along the stair.
    const ends = house.w().index.ofType('IFCOPENINGELEMENT').map((id) => String(house.w().readPset(id, STAIR_CUT)?.Points).split(/[;,]/).map(Number)).map((all) => [Math.min(...all.filter((_, i) => i % 2 === 0)), Math.max(...all.filter((_, i) => i % 2 === 0))]);
    // 5600 takes 32 risers and so 31 treads, which end at 31 × 270 = 8370. The lower floor is open
    // from 3 to 18 treads along and the upper one from 19 treads to the end, so the two openings
    // are separate and neither runs the whole length.
    expect(ends).toEqual([[810, 4860], [5130, 8370]]);
    const form = () => house.w().read.enm(house.w().read.a(readStairs(house.w())[0].id, 'PredefinedType'));
    expect(form()).toBe('STRAIGHT_RUN_STAIR');
    commit(changeStair(readStairs(house.w())[0].guid, { kind: 'u' }));
    expect(form()).toBe('HALF_TURN_STAIR');
  });

  test('what a stair climbs to', () => {
    const levels = house.levels();
    const up = (more = {}, storey = levels[0].id) => stairHeight({ ...STAIR_DEFAULTS, ...more }, storey, levels);
    // Without a choice the next level counts, 2800 up, and a named level is taken instead, here
    // 5600. A fixed rise gives its own height and has no level at its top.
    expect([up().height, up({ topLevel: levels[2].guid }).height, up({ top: 'rise', rise: 900 })]).toEqual([2800, 5600, { height: 900, top: null }]);
    // Nothing lies above the topmost level, so the fixed height is used and again there is no
    // level at the top.
    expect(up({ fixedHeight: 1000 }, levels[2].id)).toEqual({ height: 1000, top: null });
  });
});

test.each([['l', 3, 'QUARTER'], ['u', 6, 'HALF']] as const)('winders take the place of a landing (%s)', async (kind, wedges, type) => {
  const wound = laid({ kind, land: 'winders' });
  const turn = wound.pieces[1] as StairFlight;
  // The turn is a flight of its own between the two straight ones, with three wedges for a quarter
  // and six for a half.
  expect(turn.treads).toHaveLength(wedges);
  // they fill the turn, and leave something to step on at its inner side
  expect(Math.round(turn.treads.reduce((sum, { poly }) => sum + polygonArea(poly), 0))).toBe(kind === 'l' ? 1_180_000 : 2_200_000);
  // The fourth corner of the first wedge, measured against its first corner, gives the width of
  // its narrow end. At zero the wedge would run to a point with nothing to step on.
  const [, , , inner] = turn.treads[0].poly;
  expect(Math.hypot(inner[0] - turn.treads[0].poly[0][0], inner[1] - turn.treads[0].poly[0][1])).toBeGreaterThan(kind === 'l' ? 50 : 25);
  // 700 makes four risers and so three steps, which the wedges of a quarter turn would use up
  // alone, leaving none for the flights.
  expect(stairLayout(shape({ kind, land: 'winders' }), 700)).toEqual({ error: 'res.err.stair.fewwinders' });

  const { editor, w, levels } = await openBuilding([0, 2800]);
  editor.modelChange(placeStair({ storey: levels()[0].guid, kind, land: 'winders', start: [0, 0] }));
  const [{ id, guid, land }] = readStairs(w());
  // Looks the type up by the id read before the change, so the stair must also keep its id when
  // its landing is exchanged.
  const typeNow = () => w().read.enm(w().read.a(id, 'PredefinedType'));
  expect([land, typeNow()]).toEqual(['winders', `${type}_WINDING_STAIR`]);
  editor.modelChange(changeStair(guid, { land: 'landing' }));
  // Going back to a landing has to rewrite the type as well, or the model would still call it a
  // winding stair.
  expect(typeNow()).toBe(`${type}_TURN_STAIR`);
});
