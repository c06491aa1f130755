/*
 * Checks the shaping and measuring of prisms on plain rectangles whose results can be worked out
 * by hand. Faces are moved, bays and blocks pulled out, and the limits tried where a shape would
 * collapse or a region would overrun its side.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { bodyFaces, faceNormal, measure, moveFace, notch, pullBlock, type Prism } from './mass-faces';

const rect = (w: number, d: number): Point[] => [[0, 0], [w, 0], [w, d], [0, d]];
const cube: Prism = { pts: rect(10_000, 10_000), z0: 0, h: 9000 };

test('faces move square to themselves, and a mass never gets flat', () => {
  expect(moveFace(cube, 'top', -8999).h).toBe(1);
  expect(() => moveFace(cube, 'top', -9000)).toThrow('model.err.massface.flat');
  expect(moveFace(cube, 'bottom', 500)).toMatchObject({ z0: -500, h: 9500 });
  expect(moveFace(cube, 1, 1000).pts).toEqual([[0, 0], [11_000, 0], [11_000, 10_000], [0, 10_000]]);
  expect(() => moveFace(cube, 1, -10_000)).toThrow('model.err.massface.shape');
  expect([faceNormal(cube, 0), faceNormal(cube, 'bottom')]).toEqual([[0, -1, 0], [0, 0, -1]]);
});

// Floors are counted at mid-height, here 1500, 4500 and 7500. The 2 m² block ends at 4500, which
// still counts, so it adds two floors to the 300 m² of the cube. Its volume is 2 × 1 × 4.5 = 9 m³.
test('a bay from the very corner, a block over half the height', () => {
  expect(notch(cube, 0, 0, 2000, 1000).pts.slice(0, 4)).toEqual([[0, 0], [0, -1000], [2000, -1000], [2000, 0]]);
  expect(pullBlock(cube, 0, { u0: 0, u1: 2000 }, 1000).bodies).toHaveLength(1);
  const { bodies } = pullBlock(cube, 0, { u0: 1000, u1: 3000, v1: 4500 }, 1000);
  expect(bodies[1]).toMatchObject({ z0: 0, h: 4500 });
  expect(measure({ bodies }, 3000)).toMatchObject({ footprint_m2: 100, gross_m2: 302 + 2, volume_m3: 909 });
  expect(() => pullBlock(cube, 0, { u0: 0, u1: 12_000 }, 1000)).toThrow('model.err.massface.region');
});

// 9600 over the default 3200 gives three floors; the sides are 60 m round by 9.6 m high.
test('three floors of 200 m²', () => {
  const body: Prism = { pts: rect(20_000, 10_000), z0: 0, h: 9600 };
  expect(measure(body)).toEqual({ floors: 3, footprint_m2: 200, gross_m2: 600, volume_m3: 1920, envelope_m2: 576 });
  expect(bodyFaces(body)).toHaveLength(6);
});
