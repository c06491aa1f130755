/*
 * Checks solids made by carrying a face along drawn edges, through their closedness and volume.
 * The helper draws the face first and the path after it, orders the path's edges with `pathOf`,
 * and lets `followPath` build into a second, empty definition. The last test covers refusals,
 * branching lines and where a chain stops.
 */
import { expect, test } from 'vitest';
import { ringPoints } from './curves';
import { Def } from './def';
import { chainOf, followPath, pathOf } from './follow';
import { addEdge, addPolygon } from './regions';
import { solidInfo } from './surface';
import type { Vec3 } from './vec';

/// What a face becomes along edges of its definition.
function swept(path: Vec3[], face: Vec3[], closed = false) {
  const def = new Def('root', 'root');
  addPolygon(def, face);
  // Without faces forming here, a closed path can't fill itself, and the last face is still the
  // drawn one.
  const ids = (closed ? [...path, path[0]] : path).slice(1).flatMap((q, i) => addEdge(def, path[i], q, { faces: false }));
  const solid = new Def('d1', 'group');
  followPath(solid, def, [...def.faces.keys()].at(-1)!, pathOf(def, ids)!);
  return solidInfo(solid);
}

const square = (x: number, z: number, size: number, y = 0): Vec3[] => [[x, y, z], [x + size, y, z], [x + size, y, z + size], [x, y, z + size]];

// The square of 0.1 is centred on the open paths, so a corner adds outside what it loses inside:
// 0.01 × 6 = 0.06. Round the frame it lies outside a square of 2, which leaves a border 0.1 wide.
test.each<[string, Vec3[], Vec3[], boolean, number]>([
  ['straight', [[0, 0, 0], [0, 3, 0]], square(-0.05, -0.05, 0.1), false, 0.03],
  ['from its far end', [[0, 3, 0], [0, 0, 0]], square(-0.05, -0.05, 0.1), false, 0.03],
  ['from the middle', [[0, -1, 0], [0, 2, 0]], square(-0.05, -0.05, 0.1), false, 0.03],
  ['round a corner', [[0, 0, 0], [0, 3, 0], [3, 3, 0]], square(-0.05, -0.05, 0.1), false, 0.06],
  ['round a frame', [[0, -1, 0], [0, 1, 0], [2, 1, 0], [2, -1, 0]], square(-0.1, 0, 0.1), true, (2.2 ** 2 - 2 ** 2) * 0.1],
])('a face goes along a path: %s', (_, path, face, closed, volume) => {
  const solid = swept(path, face, closed);
  expect(solid.closed).toBe(true);
  expect(solid.volume).toBeCloseTo(volume, 9);
});

test('a face on the axis of a circle turns to a solid without a hole', () => {
  const ring = ringPoints([0, 0, 0], [0, 0, 1], [1, 0, 0], 24);
  const solid = swept(ring, [[0, 0, 1], [0.5, 0, 1], [0.5, 0, 2], [0, 0, 2]], true);
  expect(solid.closed).toBe(true);
  // The face reaches 0.5 from the axis and is 1 high, so this is the area of a 24-sided polygon of
  // radius 0.5.
  expect(solid.volume).toBeCloseTo(12 * Math.sin(Math.PI / 12) * 0.25, 9);
});

test('what can’t be carried along is refused', () => {
  expect(() => swept([[0, 0, 0], [3, 0, 0]], square(0, 0, 1))).toThrow('m3d.model.the_face_lies_along_the_path');
  expect(() => swept([[0, 0, 0], [0, 1, 0], [1, 1, 0], [1, 0, 0]], square(0, 0, 3))).toThrow('m3d.model.the_face_is_too_wide_for_a_bend');
  const def = new Def('root', 'root');
  const ids = ([[1, 0, 0], [0, 1, 0], [0, 0, 1]] as Vec3[]).flatMap((p) => addEdge(def, [0, 0, 0], p));
  expect(pathOf(def, ids)).toBeNull();
  addPolygon(def, square(5, 0, 1));
  // Three edges meet at one end and nothing goes on at the other, so the chain keeps its first
  // edge alone.
  expect(chainOf(def, ids[0], [...def.faces.keys()].at(-1)!)).toEqual([ids[0]]);
});
