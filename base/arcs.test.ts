/*
 * Checks the bulge arithmetic on a chord of 2000 along the x axis, where radius and rise can be
 * worked out by hand. Random triples then test that bulgeThrough and arcOf agree with each other.
 * Last come the cutting of arcs into points and the area of an outline made from them.
 */
import { describe, expect, test } from 'vitest';
import { arcHeight, arcLength, arcOf, arcPoints, bulgeFromHeight, bulgeThrough, flatPoly } from './arcs';
import { distance, polygonArea, type Point } from './plane';
import { randomFrom } from './random';

const A: Point = [0, 0];
const B: Point = [2000, 0];

describe('bulge arcs', () => {
  test('a half circle, and a flatter arc, bow out to the right of their chord', () => {
    expect(arcOf(A, B, 1)).toMatchObject({ C: [1000, 0], R: 1000, sg: 1, chord: 2000, mid: [1000, -1000] });
    expect(arcLength(A, B, 1)).toBeCloseTo(Math.PI * 1000, 6);
    const flat = arcOf(A, B, 0.5)!;
    // With k = 0.5 the rise is 500 and R = 2000 · 1.25 / 2 = 1250.
    expect([flat.R, flat.mid, (flat.theta * 180) / Math.PI, flat.len].flat().map((v) => Math.round(v * 100) / 100)).toEqual([1250, 1000, -500, 106.26, 2318.24]);
    expect(bulgeFromHeight(A, B, arcHeight(A, B, 0.5))).toBe(0.5);
  });

  test.each<[string, Point, Point, unknown]>([
    ['a tiny bulge', A, B, 1e-10],
    ['a tiny chord', A, [1e-10, 0], 1],
    ['no number', A, B, 'x'],
    ['no bulge', A, B, undefined],
  ])('%s is straight', (_, a, b, bulge) => expect(arcOf(a, b, bulge)).toBeNull());

  test('the bulge through a point is the arc that passes it', () => {
    expect(bulgeThrough(A, [1000, -1000], B)).toBeCloseTo(1, 12);
    expect(bulgeThrough(A, [1000, 1000], B)).toBeCloseTo(-1, 12);
    expect(bulgeThrough(A, [700, 0], B)).toBe(0);
    const random = randomFrom(3);
    for (let i = 0; i < 200; i++) {
      const [a, p, b] = Array.from({ length: 3 }, (): Point => [random() * 1e4, random() * 1e4]);
      const arc = arcOf(a, b, bulgeThrough(a, p, b));
      // Points nearly in line give a huge radius, where rounding outgrows a fixed tolerance;
      // exactly straight ones give null.
      if (arc && arc.R < 1e6) expect(Math.abs(distance(arc.C, p) - arc.R)).toBeLessThan(1e-3);
    }
  });

  test('points cut an arc into pieces no longer than the step', () => {
    const { theta } = arcOf(A, B, 0.5)!;
    // A step of 0.4 of the angle needs three pieces, hence two inner points.
    expect([theta * 1.1, theta, theta * 0.4].map((step) => arcPoints(A, B, 0.5, step).length)).toEqual([0, 0, 2]);
  });

  test('an outline with arcs becomes a polygon of nearly its area', () => {
    // Two half circles make a full one; -3 digits allows a difference of 500.
    expect(polygonArea(flatPoly([[0, 0, 1], [2000, 0, 1]], 0.01))).toBeCloseTo(Math.PI * 1e6, -3);
  });
});
