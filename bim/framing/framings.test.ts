/*
 * Runs the framing operations on a small house and checks what they leave in the model. Before
 * each test a new building with two levels gets four walls around 6 by 4 m, and the tests then
 * commit operations through its editor and read the framings back. Many of them change only a
 * wall, an opening or a roof's surroundings and expect the frame to follow, which rests on the
 * step that framings.ts registers when it is imported. The helpers read the model afresh at each
 * call, so their results must be stored before a change if they are to be compared with what comes
 * after.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { placeDrawnFloor } from '../floors/floor-ops';
import { shift } from '../model/moving/motions';
import { heightAt } from '../roofs/roof-geometry';
import { addRoof, placedRoof, readRoofs } from '../roofs/roofs';
import { placeStair } from '../stairs/stairs';
import { loopReader } from '../walls/loops/storey-loops';
import { placeOpening, removeFromWalls } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { changeWall, drawWalls } from '../walls/wall-ops';
import { op } from '../write/operation';
import { ownSet } from '../write/own-sets';
import { savedText } from '../write/sample-model';
import { changeFraming, frameHosts, keepPiece, LUMBER_PSET, readFraming, removeFraming } from './framings';
import { lumberList } from './lumber-list';

/**
 * In mm and in order around the house: wall i runs from corner i to the next, so wall 1 stands at
 * x = 6000 and wall 2 at y = 4000.
 */
const corners: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]];
let house: SampleBuilding;
/**
 * Looks up house at each call, because beforeEach puts another building there.
 */
const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
/**
 * The default is worked out at each call, so roles() counts the pieces as they are now. A piece
 * without its lumber set would make it throw.
 */
const roles = (framings = readFraming(house.w())) => {
  const counts: Record<string, number> = {};
  for (const id of framings.flatMap(({ parts }) => parts)) {
    const role = ownSet(house.w(), id, LUMBER_PSET)!.text('Role');
    counts[role] = (counts[role] ?? 0) + 1;
  }
  return counts;
};
beforeEach(async () => {
  house = await openBuilding([0, 2800]);
  const [ground, first] = house.levels();
  // This is the first change in the editor's history; the test that undoes its work stops when
  // only this one is left.
  commit(drawWalls({ storey: ground.guid, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), typeKey: 'int-2x6', topLevel: first.guid }));
});

describe('walls', () => {
  test('a window gets kings, jacks, a header and a sill, and the list counts what the file holds', () => {
    const walls = readWalls(house.w());
    // Sorted, so that the comparison after undoing looks at the lines and not at their order.
    const before = savedText(house.w()).split('\n').sort();
    commit(frameHosts({ hosts: walls.map(({ guid }) => guid) }));
    const plain = roles();
    expect(plain).toMatchObject({ plate: expect.any(Number), topplate: expect.any(Number), stud: expect.any(Number), blocking: expect.any(Number) });
    expect(plain.king).toBeUndefined();
    // No framing is asked for here: the kings, jacks, header and sill must come from the frame
    // following its wall.
    commit(placeOpening({ wall: walls[0].guid, typeKey: 'window-double', offset: 2000, width: 1500, height: 1200, sill: 900 }));
    expect(roles()).toMatchObject({ king: 2, jack: 2, header: 1, sill: 1 });
    const list = lumberList(house.w(), { metric: true });
    // Pieces are written either as members or as beams, so the two together are all of them.
    const pieces = house.w().index.ofType('IFCMEMBER').length + house.w().index.ofType('IFCBEAM').length;
    // a header of three plies is one element and three pieces
    expect([list.pieces, list.rows.flatMap(({ ids }) => ids).length]).toEqual([pieces + 2, pieces]);
    // Takes back the window and the framing, but not the walls of the house.
    while (house.editor.changes.length > 1) house.editor.undo();
    expect(savedText(house.w()).split('\n').sort()).toEqual(before);
  });

  test('a framing follows its wall, and goes with it', () => {
    const walls = readWalls(house.w());
    commit(frameHosts({ hosts: walls.map(({ guid }) => guid) }));
    const keys = () => Object.fromEntries(readFraming(house.w()).map(({ host, key }) => [host, key]));
    const before = keys();
    // The plates' GlobalIds, not their line ids, sorted for comparing.
    const plates = () => readFraming(house.w()).flatMap(({ parts }) => parts).filter((id) => /^(plate|topplate)$/.test(String(house.w().readPset(id, LUMBER_PSET)?.Role))).map((id) => house.w().guidOf(id)).sort();
    const known = plates();
    // Wall 2 moves out by 500 mm. Walls 1 and 3 end at it and grow along, while wall 0 is
    // untouched, so its key alone stays the same.
    commit(changeWall(walls[2].guid, { a: [6000, 4500], b: [0, 4500] }));
    const after = keys();
    expect(plates()).toEqual(known); // those that became longer are still the same ones
    expect(walls.map(({ guid }) => before[guid] === after[guid])).toEqual([true, false, false, false]);
    commit(removeFromWalls({ walls: [walls[0].guid] }));
    expect(readFraming(house.w()).map(({ host }) => host)).not.toContain(walls[0].guid);
    expect(readFraming(house.w())).toHaveLength(3);
  });

  test('frames neither reach into each other at corners nor leave them open', () => {
    commit(frameHosts({ hosts: readWalls(house.w()).map(({ guid }) => guid) }));
    const w = house.w();
    const boxes = readFraming(w).map(({ parts }) => {
      // Starts inside out, so that the first point replaces all four limits. Triangles come as x,
      // y, z in a row, hence the step of 3; heights don't matter here.
      const box = [Infinity, Infinity, -Infinity, -Infinity];
      for (const id of parts) {
        const all = w.trianglesOf(id);
        for (let i = 0; i < all.length; i += 3) {
          box[0] = Math.min(box[0], all[i]);
          box[1] = Math.min(box[1], all[i + 1]);
          box[2] = Math.max(box[2], all[i]);
          box[3] = Math.max(box[3], all[i + 1]);
        }
      }
      return box;
    });
    for (const [i, p] of boxes.entries()) {
      // Two boxes collide only if they overlap by more than 0.1 mm in both directions, so frames
      // that merely touch pass. Each pair is looked at once.
      for (const q of boxes.slice(i + 1)) expect(Math.min(p[2], q[2]) - Math.max(p[0], q[0]) > 0.1 && Math.min(p[3], q[3]) - Math.max(p[1], q[1]) > 0.1).toBe(false);
    }
    // together they fill the stud layers, whose outer edge lies half a stud outside the axes
    expect([0, 1].map((k) => Math.round(Math.min(...boxes.map((box) => box[k]))))).toEqual([-70, -70]);
    // With studs 140 mm deep, half of one is 70: 6000 + 70 and 4000 + 70 here, and 0 - 70 on the
    // other two sides.
    expect([2, 3].map((k) => Math.round(Math.max(...boxes.map((box) => box[k]))))).toEqual([6070, 4070]);
  });

  test('a copied wall has a frame of its own, and a frame goes nowhere without its wall', () => {
    const [wall] = readWalls(house.w());
    commit(frameHosts({ hosts: [wall.guid] }));
    const [framing] = readFraming(house.w());
    const lowest = () => Math.min(...cornersOf('plate').map(([, y]) => y));
    const [by, before] = [shift(0, 9000), lowest()];
    // Moved without its wall, the frame must be put back to where the wall stands.
    commit(xformElements([framing.guid], by));
    expect(lowest()).toBe(before);
    // A copy of the frame alone would be a second one for the same wall, so it must be gone after
    // the commit.
    commit(xformElements([framing.guid], by, { copy: true }));
    expect(readFraming(house.w())).toHaveLength(1);
    // Copied together, the new frame must belong to the new wall, which shows in two different
    // hosts.
    commit(xformElements([wall.guid, framing.guid], by, { copy: true }));
    const all = readFraming(house.w());
    expect([all.length, new Set(all.map(({ host }) => host)).size]).toEqual([2, 2]);
    expect(Math.max(...cornersOf('plate').map(([, y]) => y))).toBeGreaterThan(9000);
  });

  test('a kept piece stays, and none is made in its place', () => {
    const [wall] = readWalls(house.w());
    commit(frameHosts({ hosts: [wall.guid] }));
    const [framing] = readFraming(house.w());
    const stud = framing.parts.find((id) => ownSet(house.w(), id, LUMBER_PSET)!.text('Role') === 'stud')!;
    const before = framing.parts.length;
    commit(keepPiece(house.w().guidOf(stud)!));
    // Changes the corners and then changes them back, so the pieces are worked out twice around
    // the kept stud. If another were made in its place, the count at the end would be one too
    // high.
    commit(changeFraming(framing.guid, { corners: 'california' }));
    // A spacing of 90 is not above the least of 100, so it is ignored and 400 remains, while the
    // corners in the same call do change.
    commit(changeFraming(framing.guid, { corners: 'three-stud', spacing: 90 }));
    const [after] = readFraming(house.w());
    expect([after.parts.includes(stud), after.parts.length, after.spacing]).toEqual([true, before, 400]);
    // Removing the framing takes the kept stud along too.
    commit(removeFraming([framing.guid]));
    expect(house.w().index.ofType('IFCMEMBER')).toEqual([]);
  });
});

/// The highest and lowest points of pieces of a role, with where they are.
const cornersOf = (role: string): [x: number, y: number, z: number][] => {
  const w = house.w();
  return readFraming(w).flatMap(({ parts }) => parts).filter((id) => ownSet(w, id, LUMBER_PSET)!.text('Role') === role).flatMap((id) => {
    const all = w.trianglesOf(id);
    return Array.from({ length: all.length / 3 }, (_, i) => [all[i * 3], all[i * 3 + 1], all[i * 3 + 2]] as [number, number, number]);
  });
};

test('joists lie in their floor, end at an opening in it, and follow when it grows', () => {
  const [, first] = house.levels();
  const floor = commit(placeDrawnFloor({ storey: first.guid, points: [[0, 0], [6000, 0], [6000, 4000], [0, 4000]] }));
  const host = house.w().guidOf(floor.id!)!;
  commit(frameHosts({ hosts: [host] }));
  const joists = roles().joist;
  // 4 m the short way, every 400 mm over 6 m: 14 between the two that close the sides
  expect(joists).toBe(14 + 2);
  // Leaves 0.1 mm for rounding at the edges. The floor lies on the level at 2800, and no joist or
  // rim may rise above that.
  const inside = ([x, y, z]: [number, number, number]) => x >= -0.1 && x <= 6000.1 && y >= -0.1 && y <= 4000.1 && z <= 2800;
  expect([...cornersOf('joist'), ...cornersOf('rim')].every(inside)).toBe(true);
  // A stair on the ground level opens the floor above it, and the joists are not framed again by
  // hand.
  commit(placeStair({ storey: house.levels()[0].guid, start: [800, 2000] }));
  expect(roles().trimmer).toBeGreaterThanOrEqual(4);
  const [x0, x1] = [1700, 4500]; // well inside the stair's opening
  expect(cornersOf('joist').some(([x, y]) => x > x0 && x < x1 && y > 1600 && y < 2400)).toBe(false);
});

test('I-joists come from the span table, say which, and stand last in the list', () => {
  const [, first] = house.levels();
  const floor = commit(placeDrawnFloor({ storey: first.guid, points: [[0, 0], [6000, 0], [6000, 4000], [0, 4000]] }));
  commit(frameHosts({ hosts: [house.w().guidOf(floor.id!)!], floorMode: 'tji' }));
  const [framing] = readFraming(house.w());
  // No table was loaded here, so the one in use is the built-in example.
  expect(framing).toMatchObject({ floorMode: 'tji', table: 'example', example: true });
  const { rows, bf } = lumberList(house.w(), { metric: true });
  // Neither I-joists nor LVL count as board feet, so the sum is 0 although there are pieces.
  expect([rows.map(({ label }) => label), bf]).toEqual([['I-joist 240', 'LVL 45x240'], 0]);
  // Going back to lumber must also clear what was noted about the span table.
  commit(changeFraming(framing.guid, { floorMode: 'lumber' }));
  expect(readFraming(house.w())[0]).toMatchObject({ table: '', assumptions: '' });
  expect(lumberList(house.w(), { metric: true }).bf).toBeGreaterThan(0);
});

test.each(['stick', 'truss'] as const)('a roof framed with %s stays under its own surface, and follows a wall', (roofMode) => {
  const [ground] = house.levels();
  // addRoof works on a writer, so it is wrapped in op to be committed. The seed is a point inside
  // the walls, in the middle of the house.
  const roof = commit(op((w) => addRoof(w, { storey: ground.guid, seed: [3000, 2000], preset: 'hip' })));
  const host = house.w().guidOf(roof.id!)!;
  commit(frameHosts({ hosts: [host], roofMode }));
  // Reads the roof as it is placed on its walls, giving the plan with its slopes and the height
  // that they start from.
  const surface = () => {
    const w = house.w();
    return placedRoof(readRoofs(w)[0], house.levels(), loopReader(w))!;
  };
  const { plan, plate } = surface();
  // The roles that each way of framing can't do without: sticks have rafters, a ridge and hips,
  // trusses have chords and webs.
  const all = roofMode === 'stick' ? ['rafter', 'ridge', 'hip'] : ['chord', 'web'];
  for (const role of all) {
    expect(roles()[role]).toBeGreaterThan(0);
    // a board as wide as it is touches the slopes on both sides of its line
    for (const [x, y, z] of cornersOf(role)) expect(z, `${role} at ${x}, ${y}`).toBeLessThan(plate + (heightAt(plan, [x, y]) ?? 0) + 30);
  }
  const before = readFraming(house.w())[0].key;
  const wall = readWalls(house.w())[1];
  // Moves the wall at x = 6000 out to 7000. The roof changes with it, and so must the key of its
  // frame.
  commit(changeWall(wall.guid, { a: [7000, 0], b: [7000, 4000] }));
  expect(readFraming(house.w())[0].key).not.toBe(before);
});
