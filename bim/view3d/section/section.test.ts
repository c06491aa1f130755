/*
 * Checks the section's geometry with plain numbers, without a viewer or a graphics card. Raw input
 * is made into cells, whose planes are tried against single points; the shader test is checked as
 * text. The grips follow from their order to the pointer's move and the box it leaves.
 */
import { expect, test } from 'vitest';
import { boxGrips, capSpec, cellPlanes, cleanCell, clipGlsl, dragBox, dragDelta, MAX_PLANES, MAX_TILT, unionSpec, type Vec } from './section';

const size = [10, 8, 3];
/**
 * A point is kept when it lies on the inner side of every plane; the small slack lets points on a
 * face count.
 */
const keeps = (cell: ReturnType<typeof cleanCell>, point: Vec) =>
  cellPlanes(cell).every(({ n, p }) => n.reduce((sum, value, axis) => sum + value * (point[axis] - p[axis]), 0) <= 1e-9);

test('whatever is read becomes a cell inside the model', () => {
  const plane = { az: -90, el: 400, off: 'x' };
  // X comes reversed and is swapped, Y is held to 0 and 8, and Z falls back to 0 and the model's
  // 3. Only the first four planes are read, and the null among them is dropped, which leaves
  // three.
  const cell = cleanCell({ box: { min: [6, -3, 'a'], max: [2, 99] }, tilt: { x1: [80, 0], y0: [0, 0], w9: [1, 1] }, planes: [plane, null, plane, plane, plane, plane] }, size);
  expect(cell.box).toEqual({ min: [2, 0, 0], max: [6, 8, 3] });
  expect(cell.tilt).toEqual({ x1: [MAX_TILT, 0] });
  expect(cell.planes).toHaveLength(MAX_PLANES - 1);
  expect(cell.planes[0]).toEqual({ az: 270, el: 90, off: 0 });
  expect(cleanCell(undefined).box).toEqual({ min: [0, 0, 0], max: [0, 0, 0] });
});

test('a cell keeps what lies inside its faces, its tilted face and its extra plane', () => {
  // The face leans about its middle at (4, 2, 2). The extra plane passes through (3, 3, 2), so it
  // keeps points whose x and y add up to at most 6.
  const cell = cleanCell({ box: { min: [0, 0, 0], max: [4, 4, 4] }, tilt: { x1: [0, 45] }, planes: [{ az: 45, el: 0, off: Math.SQRT2 }] });
  expect(keeps(cell, [1, 1, 1])).toBe(true);
  expect(keeps(cell, [3.5, 0.5, 3.5])).toBe(false); // the tilted face leans inwards above its middle
  expect(keeps(cell, [4.5, 0.5, 1])).toBe(true); // and outwards below it
  expect(keeps(cell, [3.5, 3.5, 1])).toBe(false); // the corner that the extra plane cuts off
});

test('two cells keep what lies in either, and cap only outside the other', () => {
  const groups = [
    [0, 1],
    [2, 3],
  ];
  expect(clipGlsl(unionSpec(groups))).toContain('if ( !( inside0 || inside1 ) ) discard;');
  // Plane 1 isn't clipped by itself. The spec's numbers are places in `order`, so planes 2 and 3
  // become 1 and 2.
  const { order, spec } = capSpec(groups, 0, 1);
  expect(order).toEqual([0, 2, 3]);
  expect(spec).toEqual({ groups: [[0], [1, 2]], clauses: [[{ g: 0, neg: false }], [{ g: 1, neg: true }]] });
  expect(clipGlsl({ groups: [[]], clauses: [[]] })).not.toContain('discard');
});

test('a box has grips on its faces, edges and corners, in that order', () => {
  const grips = boxGrips({ min: [0, 0, 0], max: [2, 4, 6] });
  expect(grips.map((grip) => grip.id).join(' ')).toBe(
    'x0 x1 y0 y1 z0 z1 x0y0 x0y1 x1y0 x1y1 x0z0 x0z1 x1z0 x1z1 y0z0 y0z1 y1z0 y1z1 x0y0z0 x0y0z1 x0y1z0 x0y1z1 x1y0z0 x1y0z1 x1y1z0 x1y1z1',
  );
  expect(grips[8]).toMatchObject({ id: 'x1y0', kind: 'edge', p: [2, 0, 3], axes: [0, 1] });
});

const down: Vec = [0, 0, -1];
test.each<[string, Vec, Vec, number[], Vec, Vec | null]>([
  ['a face grip follows the pointer along its axis', [5, 3, 10], down, [0], down, [3, 0, 0]],
  ['an axis that points at the eye gives no move', [5, 3, 10], down, [2], down, null],
  ['an edge grip moves in its plane', [5, 3, 10], down, [0, 1], down, [3, 2, 0]],
  ['an edge grip seen flat moves in the plane of the view', [-10, 1, 4], [1, 0, 0], [0, 1], [1, 0, 0], [0, 0, 0]],
  ['a corner grip moves in the plane of the view', [5, 3, 10], down, [0, 1, 2], down, [3, 2, 0]],
  ['a plane behind the eye gives no move', [5, 3, 0], down, [0, 1], down, null],
])('%s', (_, o, d, axes, view, move) => {
  // Adding 0 turns -0 into 0, which toEqual tells apart.
  expect(dragDelta({ o, d }, [2, 1, 4], axes, view)?.map((value) => Math.round(value * 1e9) / 1e9 + 0) ?? null).toEqual(move);
});

test('a dragged box stops at the model and at its own other side', () => {
  const box = { min: [2, 2, 1] as Vec, max: [6, 6, 2] as Vec };
  expect(dragBox(box, [[0, 1]], [50, 0, 0], size).max[0]).toBe(10);
  expect(dragBox(box, [[0, 1]], [-50, 0, 0], size).max[0]).toBeCloseTo(2.01);
  // Y stops 0.01 short of its upper side at 6, and Z stops at the model's floor.
  expect(dragBox(box, [[1, 0], [2, 0]], [0, 50, -9], size).min).toEqual([2, 5.99, 0]);
});
