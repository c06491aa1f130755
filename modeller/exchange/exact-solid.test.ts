/*
 * Compares the kinds and order of the steps that exactSolid finds with what is expected of walls
 * and a pyramid. The boolean kernel is loaded once before the tests, because it both builds the
 * walls from boxes and does the cutting inside exactSolid. Measures of the steps are not compared.
 */
import { beforeAll, expect, test } from 'vitest';
import type { ManifoldToplevel } from 'manifold-3d';
import { loadBooleanKernel } from '../../base/boolean-kernel';
import { localMesh, type Mesh } from '../../formats/partlink/mesh';
import { exactSolid } from './exact-solid';

let kernel: ManifoldToplevel;
beforeAll(async () => {
  kernel = await loadBooleanKernel();
});

/// A wall of 4 × 0.2 × 3 m without the boxes that are cut out of it, turned in plan.
function wall(cuts: [at: [number, number, number], size: [number, number, number]][], more: [at: [number, number, number], size: [number, number, number]][] = []): Mesh {
  const box = ([at, size]: (typeof cuts)[number]) => kernel.Manifold.cube(size).translate(at);
  const body = cuts.reduce((rest, cut) => rest.subtract(box(cut)), more.reduce((whole, part) => whole.add(box(part)), kernel.Manifold.cube([4000, 200, 3000])));
  // Turned by 30 degrees, the upright sides no longer lie along x or y, so their directions have
  // to come from the mesh.
  const { vertProperties, triVerts, numProp } = body.rotate(0, 0, 30).getMesh();
  return localMesh([...triVerts].flatMap((v) => [...vertProperties.slice(v * numProp, v * numProp + 3)]));
}

// Boxes that cut begin at -1 and reach past the far side, so no thin skin is left. The niche goes
// from -1 to 100 of 200 mm and needs a cut.
test.each<[string, Parameters<typeof wall>, string[]]>([
  ['a plain wall', [[]], ['base']],
  ['one with a window through it', [[[[1000, -1, 900], [1200, 202, 1200]]]], ['base']],
  ['one with a niche', [[[[1000, -1, 900], [1200, 101, 1200]]]], ['base', 'cut']],
  ['one with a niche and a notch', [[[[1000, -1, 900], [1200, 101, 1200]], [[3000, -1, 2000], [1001, 202, 1001]]]], ['base', 'cut']],
  ['one with a corbel', [[], [[[1000, 199, 2000], [400, 301, 300]]]], ['base', 'cut']],
])('%s is exact', (_, parts, ops) => {
  const solid = exactSolid(wall(...parts), kernel);
  expect(solid?.steps.map(({ op }) => op)).toEqual(ops);
});

test('a pyramid is none', () => {
  const [a, b, c, d, top] = [[0, 0, 0], [9, 0, 0], [9, 9, 0], [0, 9, 0], [4, 4, 9]];
  expect(exactSolid(localMesh([a, c, b, a, d, c, a, b, top, b, c, top, c, d, top, d, a, top].flat()), kernel)).toBeNull();
});
