/*
 * Checks that typed lengths move the right geometry and that dimension ends keep hold of their
 * corners. Each test starts from two placed groups and a square drawn in the root. `end` ties a
 * dimension end to a corner, `dimension` stores it under id 7, and `type` resizes it in a step
 * limited to what `dimScope` names.
 */
import { beforeEach, expect, test } from 'vitest';
import { findVert } from '../geometry/def';
import { addPolygon } from '../geometry/regions';
import { scaling, translation, type Vec3 } from '../geometry/vec';
import { dimScope, setDimLength, setEdgeLength } from './dimensions';
import { type Dim, type DimEnd, Model } from './model';

let model: Model;
const SQUARE: Vec3[] = [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]];
/// An end that holds the corner at a point of the square in a group.
const end = (path: number[], p: Vec3): DimEnd => {
  // Handles scaling and shifting along x and y but no turning, which is enough for the placements
  // made below.
  const { def, m } = model.context(path)!;
  return { p: [p[0] * m[0] + m[12], p[1] * m[5] + m[13], p[2]], path, v: findVert(def, p)! };
};
const dimension = (a: DimEnd, b: DimEnd, more: Partial<Dim> = {}) => model.change('dim', (m) => m.dims.set(7, { a, b, off: [0, 0, 1], ...more }));
/**
 * Rounded to six places, so that floating-point remainders don't fail the comparisons.
 */
const size = () => Math.round(model.dimLine(model.dims.get(7)!).length * 1e6) / 1e6;
const type = (length: number) => model.change('size', () => setDimLength(model, 7, length), dimScope(model, 7));

/// Two groups of one square, the second at 3 and twice as large, and one that is drawn in the model.
beforeEach(() => {
  model = new Model();
  addPolygon(model.root, SQUARE.map(([x, y]): Vec3 => [x, y + 5, 0]));
  for (const [i, m] of [translation([0, 0, 0]), scaling(2)].entries()) {
    const def = model.newDef('group');
    addPolygon(def, SQUARE);
    if (i) m[12] = 3;
    model.root.insts.set(100 + i, { def: def.id, m });
  }
});

// The ends start at x 1 and 3, so typing 4 adds 2. With no `move` the second group takes all of
// it, with "a" the first goes back by 2, and with "both" each takes 1.
test.each<[Dim['move'], number, number]>([[undefined, 0, 5], ['a', -2, 3], ['both', -1, 4]])('a length between two groups moves the group at its end: %s', (move, first, second) => {
  dimension(end([100], [1, 0, 0]), end([101], [0, 0, 0]), { move });
  expect(size()).toBe(2);
  expect([type(4), size(), ...[100, 101].map((id) => model.root.insts.get(id)!.m[12])]).toEqual([2, 4, first, second]);
  model.undo();
  expect(size()).toBe(2);
});

test('within a scaled group the length is one of the world, and a free end moves nothing', () => {
  dimension(end([101], [0, 0, 0]), end([101], [1, 0, 0]));
  type(3);
  // The edge runs from 3 to 5 in the world. One more unit there is half a unit within the group,
  // whose scale is 2.
  expect([size(), model.bbox()!.max[0]]).toEqual([3, 6]);
  // Ends without a corner have nothing to move, so the length stays 1.
  model.dims.set(7, { a: { p: [0, 0, 0] }, b: { p: [1, 0, 0] }, off: [0, 0, 1] });
  type(3);
  expect(size()).toBe(1);
  expect(() => type(0)).toThrow('above_zero');
  model.dims.set(7, { a: { p: [0, 0, 0] }, b: { p: [0, 0, 0] }, off: [0, 0, 1] });
  expect(() => type(1)).toThrow('the_two_ends');
  expect(() => setDimLength(model, 8, 1)).toThrow('dimension_is_gone');
});

test('an edge that runs slantwise moves its end further along red', () => {
  const { root } = model;
  const [id] = [...root.edges].find(([, { a, b }]) => [a, b].every((v) => root.verts.get(v)![1] === 5))!;
  model.change('edge', () => setEdgeLength(model, [], id, 4));
  // The 5 comes from the second group, which spans 3 to 5; the stretched square ends at 4.
  expect(model.bbox(root, translation([0, 0, 0]))!.max[0]).toBe(5);
  // The corner opposite goes along, so the square becomes a rectangle.
  expect([...root.verts.values()].map(([x]) => x).sort()).toEqual([0, 0, 4, 4]);
  expect(() => setEdgeLength(model, [], 99, 1)).toThrow('edge_is_gone');
});

test('ends follow corners that move, are taken into groups, and are gone', () => {
  dimension(end([], [0, 5, 0]), end([], [1, 5, 0]));
  const corner = findVert(model.root, [1, 5, 0])!;
  model.change('move', ({ root }) => root.verts.set(corner, [2, 5, 0]));
  expect([size(), model.dims.get(7)!.b.p]).toEqual([2, [2, 5, 0]]);
  let group = 0;
  model.change('group', (m) => (group = m.group(m.root, [...m.root.faces.keys()].map((id) => ({ t: 'f', id })), 'group').id));
  expect(model.dims.get(7)!.b.path).toEqual([group]);
  model.change('away', (m) => (m.root.insts.get(group)!.m = translation([0, 1, 0])));
  expect(model.dims.get(7)!.a.p).toEqual([0, 6, 0]);
  model.change('erase', (m) => m.root.insts.delete(group));
  // No other corner lies at that point, so the end keeps its last position and drops its path and
  // corner.
  expect(model.dims.get(7)!.a).toEqual({ p: [0, 6, 0] });
  model.undo();
  expect(model.dims.get(7)!.a.path).toEqual([group]);
});
