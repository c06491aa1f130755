/*
 * Checks the outline builder on a small room whose expected corners can be worked out by hand.
 * Walls and drawn corners go through `outlineOf`, clicks through `pickWall`, and finished outlines
 * through `checkOutline` and the grip functions. The walls are 200 thick, so a face lies 100 from
 * its axis.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { checkOutline, dragGrip, gripsOf, outlineOf, pickWall, removeCorner, type OutlineItem } from './outline-builder';

/**
 * Straight unless a bulge is given; `outlineOf` and `pickWall` turn curved walls down.
 */
const wall = (guid: string, a: Point, b: Point, bulge = 0) => ({ guid, a, b, t: 200, bulge });
// a room 4000 by 3000 between the axes
const walls = [wall('s', [0, 0], [4000, 0]), wall('e', [4000, 0], [4000, 3000]), wall('n', [4000, 3000], [0, 3000]), wall('w', [0, 0], [0, 3000])];
const picks = (face: 'inner' | 'outer' | 'centre', ...names: string[]): OutlineItem[] => names.map((name) => ({ wall: name, face }));

describe('an outline from walls', () => {
  test.each([
    ['inner', [[3900, 100], [3900, 2900], [100, 2900], [100, 100]]],
    ['outer', [[4100, -100], [4100, 3100], [-100, 3100], [-100, -100]]],
    ['centre', [[4000, 0], [4000, 3000], [0, 3000], [0, 0]]],
  ] as const)('runs along their %s faces, whichever way they were drawn', (face, points) => {
    // The west wall is drawn upwards, against the round of the other three, so the faces can't
    // depend on drawing direction.
    const built = outlineOf(picks(face, 's', 'e', 'n', 'w'), walls);
    expect({ ...built, points: built.points.map((p) => p.map(Math.round)) }).toEqual({ points, errors: [], open: false });
  });

  test('is open until it closes, and says which walls do not meet', () => {
    // Two walls share one corner; the free ends at either side complete the run.
    expect(outlineOf(picks('centre', 's', 'e'), walls)).toMatchObject({ open: true, points: [[0, 0], [4000, 0], [4000, 3000]] });
    const run = outlineOf(picks('centre', 's', 'e', 'n'), walls);
    expect(run).toMatchObject({ open: true, errors: [], points: [[0, 0], [4000, 0], [4000, 3000], [0, 3000]] });
    // The south and north walls are picked one after the other and never meet. Edges count from 1,
    // hence 1 and 2.
    expect(outlineOf(picks('centre', 's', 'n', 'e'), walls).errors).toMatchObject([{ kind: 'parallel', edges: [1, 2] }]);
  });

  test('may go on over drawn corners', () => {
    const items: OutlineItem[] = [...picks('centre', 's'), [5000, 1500], [1000, 1500]];
    // Each drawn corner next to the wall is dropped square onto its line: x 5000 lands beyond the
    // wall's end at 4000, which is allowed.
    expect(outlineOf(items, walls).points).toEqual([[5000, 0], [5000, 1500], [1000, 1500], [1000, 0]]);
  });

  test.each<[string, Point, object]>([
    ['nothing near', [2000, 1500], { error: 'model.fl.pick.nowall' }],
    ['a wall that is picked already', [2000, 90], { error: 'model.fl.pick.have' }],
    ['a curved one', [8000, 0], { error: 'model.fl.pick.curved' }],
    ['a free one', [4110, 1500], { wall: 'e' }],
  ])('a click on %s', (_, p, result) => {
    // A click counts up to 120 from an axis, half the thickness plus the reach of 20. So 110 from
    // the east wall still picks it.
    expect(pickWall([...walls, wall('c', [7000, 0], [9000, 0], 0.3)], picks('inner', 's'), p, 20)).toEqual(result);
  });
});

test('the check names the edges that cross or lie on each other', () => {
  expect(checkOutline([[0, 0], [1000, 1000], [1000, 0], [0, 1000]], true)).toEqual([{ kind: 'cross', edges: [1, 3], at: [500, 500] }]);
  // The second edge runs back over the first, from 1000 to 500.
  expect(checkOutline([[0, 0], [1000, 0], [500, 0], [500, 500]], true).map(({ kind, edges }) => [kind, edges])).toEqual([['overlap', [1, 2]]]);
});

describe('grips', () => {
  const trapeze: Point[] = [[0, 0], [4000, 0], [3000, 1000], [1000, 1000]];
  const grip = (kind: string, index: number) => gripsOf(trapeze, 100).find((each) => each.kind === kind && each.index === index)!;

  test('an edge moves square to itself while its neighbours keep their direction', () => {
    // The grip sits at 2000, 1000. Only the 500 across the edge counts, not the 300 along it, and
    // the sloping sides shorten it to 1000.
    expect(dragGrip(trapeze, grip('edge', 2), [2300, 1500])).toEqual([[0, 0], [4000, 0], [2500, 1500], [1500, 1500]]);
    // The pointer is 100 below the grip, which gives the direction; the typed 200 gives the
    // distance.
    expect(dragGrip(trapeze, grip('edge', 2), [2300, 900], 200)).toEqual([[0, 0], [4000, 0], [3200, 800], [800, 800]]);
  });

  test('a corner goes to the pointer, or by the typed distance towards it', () => {
    // The drag is 50 long, so 500 along it is ten times as far.
    expect(dragGrip(trapeze, grip('corner', 0), [-30, -40], 500)[0]).toEqual([-300, -400]);
    expect(removeCorner(trapeze, 1)).toHaveLength(3);
    expect(removeCorner(trapeze.slice(1), 1)).toBeNull();
  });
});
