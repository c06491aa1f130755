/*
 * Checks, on small outlines in metres with figures that can be worked out by hand, how a room's
 * outline is simplified, cut into convex pieces and matched to the walls it came from. `square` is
 * the plain case and the L-shaped `corner` the one that needs cutting. The last test runs these
 * steps together through `roomModel`.
 */
import { expect, test } from 'vitest';
import { isConvex, polygonArea, type Point } from '../../base/plane';
import { clean2, convexPieces, edgePieces, insideRoom, roomModel, simplifyOutline } from './acoustic-room';

const square: Point[] = [[0, 0], [4, 0], [4, 4], [0, 4]];
const corner: Point[] = [[0, 0], [6, 0], [6, 2], [2, 2], [2, 5], [0, 5]];

test('corners that hardly stand out are dropped', () => {
  // The dent takes a triangle of 4 by 0.01 off the square, half of which is 0.02, so that is the
  // area that changes.
  const dented = [[0, 0], [2, 0.01], ...square.slice(1)] as Point[];
  expect(simplifyOutline(dented)).toEqual({ poly: square, removedArea: expect.closeTo(0.02, 9), dropped: 1 });
  // Repeated points go before the counting starts, so `dropped` stays 0; the clockwise ring comes
  // back anticlockwise, with an area of +16.
  expect(simplifyOutline([[0, 0], [0, 0], [0, 4], [4, 4], [4, 0], [0, 0]])).toMatchObject({ dropped: 0, poly: expect.toSatisfy((poly: Point[]) => polygonArea(poly) === 16) });
  // The middle corner is within the tolerance, but a triangle is never reduced further.
  expect(simplifyOutline([[0, 0], [1, 0.01], [2, 0]]).poly).toHaveLength(3);
  // Even at tolerance 0 a corner exactly on the line goes, as the limit has a floor of 1e-7.
  expect(simplifyOutline([[0, 0], [2, 0], ...square.slice(1)], 0).dropped).toBe(1);
});

test('a corner stays where the outline would cross itself without it', () => {
  // a wedge from above ends 10 mm over a dent of 30 mm in the floor line
  const wedge: Point[] = [[0, 0], [2, -0.03], [4, 0], [4, 4], [2.2, 4], [2, -0.02], [1.8, 4], [0, 4]];
  // Without the dent the floor edge would run along y = 0 and cut both sides of the wedge, whose
  // tip is at -0.02.
  expect(simplifyOutline(wedge).poly).toContainEqual([2, -0.03]);
});

test('an outline in convex pieces', () => {
  expect(convexPieces(square)).toEqual([expect.toSatisfy((piece: Point[]) => piece.length === 4)]);
  const pieces = convexPieces(corner);
  expect(pieces.every(isConvex)).toBe(true);
  expect(pieces.reduce((sum, piece) => sum + polygonArea(piece), 0)).toBeCloseTo(polygonArea(corner), 9);
  expect(clean2([[0, 0], [1, 0], [2, 0], ...square.slice(1)])).toEqual(square);
});

test('an edge knows the walls along it', () => {
  const ring: Point[] = [[0, 0], [1.9, 0], [1.9, 0.04], [2.1, 0.04], [4, 0.04], [4, 4], [0, 4]];
  const keys = (names: string) => edgePieces([0, 0], [4, 0], ring, [...names]).map(({ t0, t1, key }) => [t0, t1, key]);
  // The upright jog has no length along the edge and drops out; the two runs named b merge, from
  // 1.9 / 4 = 0.475 on.
  expect(keys('aabbcde')).toEqual([[0, 0.475, 'a'], [0.475, 1, 'b']]);
  expect(keys('aaaacde')).toEqual([[0, 1, 'a']]);
  expect(edgePieces([10, 10], [20, 10], ring, [...'abcdefg'])).toEqual([{ t0: 0, t1: 1, key: null }]);
});

test('inside a room', () => {
  const room = { poly: square, z0: 0, z1: 2.5 };
  const inside = (x: number, y: number, z: number, margin?: number) => insideRoom(room, [x, y, z], margin);
  expect([inside(2, 2, 1), inside(0.1, 2, 1, 0.5), inside(2, 2, 0.4, 0.5), inside(5, 2, 1)]).toEqual([true, false, false, false]);
  expect(insideRoom({ z0: 0, z1: 1 }, [0, 0, 0.5])).toBe(false);
});

test('the room that sound is traced in', () => {
  const edges = square.map((_, i) => ({ key: `w${i}`, finish: i ? 'plaster' : 'glass' }));
  const room = roomModel({ outline: square, height: 2.5, floor: 'carpet', ceiling: 'tiles', edges, openings: [] });
  expect(room.walls.map(({ key, finish }) => [key, finish])).toEqual([['w0', 'glass'], ['w1', 'plaster'], ['w2', 'plaster'], ['w3', 'plaster']]);
  expect([room.z1, room.pieces.length, room.removedArea]).toEqual([2.5, 1, 0]);
});
