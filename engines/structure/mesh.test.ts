/*
 * Checks the meshes against figures whose area, node count or failure can be worked out by hand.
 * The signed area of all quads must add up to the whole outline less its holes, and each quad must
 * be positive by itself. The slab and the wall are laid into one record in turn, so the second
 * call has to find the nodes that the first one left there. Failures are compared by the code on
 * the thrown error.
 */
import { expect, test } from 'vitest';
import { cleanLoop, meshOutline, squareTurn, transfinite, type Point } from './mesh';
import { slabPlates, wallPlates, type PlateRecord } from './slabs';

const square: Point[] = [[0, 0], [1000, 0], [1000, 1000], [0, 1000]];
const turn = (loop: readonly Point[], degrees: number): Point[] => {
  const [c, s] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
  return loop.map(([x, y]) => [c * x - s * y, s * x + c * y]);
};
const box = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

test('outlines are cleaned', () => {
  expect(cleanLoop([[0, 0], [0, 1000], [1000, 1000], [1000, 500], [1000, 0], [0, 0]])).toEqual([[1000, 0], [1000, 1000], [0, 1000], [0, 0]]);
  for (const bad of [[[0, 0], [1, 1]], [[0, 0], [1, 1], [2, 2]], 'x', null]) expect(cleanLoop(bad)).toBeNull();
  expect(cleanLoop([...square, [NaN, 3]])).toHaveLength(4);
  expect(squareTurn([turn(square, 30)])).not.toBeNull();
});

const area = ({ nodes, quads }: { nodes: Point[]; quads: number[][] }) =>
  quads.reduce((sum, quad) => sum + quad.reduce((own, at, k) => own + nodes[at][0] * nodes[quad[(k + 1) % 4]][1] - nodes[quad[(k + 1) % 4]][0] * nodes[at][1], 0) / 2, 0);

// The last column is the area by hand: 6000 × 4000 less the hole of 1000 × 1000 is 23e6, and the
// arrowhead is 8e6 less the notch of 2e6.
test.each([
  ['a turned rectangle with a hole', turn(box(0, 0, 6000, 4000), 30), [turn(box(2000, 1000, 3000, 2000), 30)], 'grid', 23e6],
  ['an L', [[0, 0], [6000, 0], [6000, 2000], [3000, 2000], [3000, 5000], [0, 5000]], [], 'grid', 21e6],
  ['a trapezium', [[0, 0], [6000, 0], [5000, 3000], [1000, 3000]], [], 'transfinite', 15e6],
  ['a triangle', [[0, 0], [6000, 0], [0, 3000]], [], 'irregular', 9e6],
  ['an arrowhead', [[0, 0], [4000, 2000], [0, 4000], [1000, 2000]], [], 'irregular', 6e6],
] as const)('%s is filled without a turned-over quad', (_, outline, holes, kind, whole) => {
  const mesh = meshOutline(outline, { holes: holes as unknown as Point[][], size: 500 });
  expect(mesh.kind).toBe(kind);
  expect(area(mesh) / whole).toBeCloseTo(1, 6);
  // The sum alone could hide a folded quad, since its negative area may be made up for elsewhere.
  for (const quad of mesh.quads) expect(area({ nodes: mesh.nodes, quads: [quad] })).toBeGreaterThan(0);
});

test('what can’t be meshed says why', () => {
  const why = (run: () => unknown) => {
    try {
      run();
    } catch (error) {
      return (error as { code: string }).code;
    }
    return '';
  };
  // The size of 0 comes with a bad hole on purpose: the size is checked before the holes, so its
  // code wins.
  expect([
    why(() => meshOutline([[0, 0]], { size: 100 })), why(() => meshOutline(square, { size: 0, holes: [1] })), why(() => meshOutline([[0, 0], [6000, 0], [5000, 3000], [1000, 3000]], { size: 500, holes: [box(2000, 1000, 3000, 2000)] })),
    why(() => meshOutline(box(0, 0, 1e6, 1e6), { size: 100 })), why(() => wallPlates({ nodes: [], plates: [] }, { from: [0, 0], to: [0, 0], z1: 3000, t: 200, material: 'm', size: 500 })),
  ]).toEqual(['mesh-outline', 'mesh-size', 'mesh-holes', 'mesh-too-many', 'mesh-outline']);
  // 5000 / 999.9999999 is 5.0000000005, which would round up to 6 steps without the small
  // allowance in the step count.
  expect([1000, 999.9999999].map((size) => transfinite([[0, 0], [5000, 0], [5600, 2939.38], [600, 2939.38]], size).quads.length)).toEqual([15, 15]);
});

test('slabs and walls share the nodes where they meet', () => {
  const record: PlateRecord = { nodes: [{ id: 'N1', x: 2000, y: 0, z: 3000 }], plates: [] };
  const slab = slabPlates(record, { outline: box(0, 0, 4000, 3000), z: 3000, t: 200, material: 'm', size: 500, points: [[2000, 0]] });
  expect([slab.nodeIds.includes('N1'), slab.nodes]).toEqual([true, 9 * 7 - 1]);
  const wall = wallPlates(record, { from: [0, 0], to: [4000, 0], z1: 3000, t: 200, material: 'm', size: 500, openings: [{ u0: 1000, v0: 0, u1: 2000, v1: 2000 }] });
  // The 4 are the nodes at u = 1500 and v = 0, 500, 1000 and 1500; those on the door's sides and
  // head still belong to quads.
  expect(wall.nodes).toBe(9 * 7 - 4 - 9); // those in the door, and the upper row that the slab has
});
