/*
 * Checks which key a click picks and which keys a box picks, on one small scene where things
 * overlap. Each test hands the scene to a new `HitTest` and then asks it with plan points or boxes
 * in millimetres.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { emptyScene, type PlanScene, type SceneLines } from '../scene/scene';
import { HitTest } from './hit';

const ring = (x0: number, y0: number, x1: number, y1: number) => [x0, y0, x1, y0, x1, y0, x1, y1, x1, y1, x0, y1, x0, y1, x0, y0];
const loop = (x0: number, y0: number, x1: number, y1: number) => [x0, y0, x1, y0, x1, y1, x0, y1, x0, y0];
const box = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

const wall: SceneLines = { key: 1, segs: ring(0, 0, 8000, 300), loops: [loop(0, 0, 8000, 300)] };
const table: SceneLines = { key: 2, segs: ring(2000, 1000, 3600, 1800) };
/**
 * With sides of 10 m and 8 m it is too large to get a hull, so only its lines can be picked.
 */
const slab: SceneLines = { key: 3, segs: ring(-1000, -1000, 9000, 7000) };
const scene: PlanScene = {
  ...emptyScene(),
  cut: [wall],
  below: [table, slab],
  symbols: [{ key: 4, poly: box(1000, 0, 1900, 300) }],
  rooms: [{ key: 5, poly: box(0, 300, 8000, 6000), at: [4000, 3000], label: ['Living'] }],
};

test('the smallest thing that is meant is picked', () => {
  const hits = new HitTest();
  hits.setScene(scene);
  const at = (x: number, y: number) => hits.at([x, y], 50);
  expect(at(4000, 100)).toBe(1);
  // This lies inside the room but 30 mm off the wall, and the wall's better rank wins within the
  // tolerance of 50.
  expect(at(4000, 330)).toBe(1);
  expect(at(1500, 100)).toBe(4);
  expect(at(2800, 1400)).toBe(2);
  expect(at(6000, 4000)).toBe(5);
  expect(at(9020, 3000)).toBe(3);
  expect(at(8500, 6500)).toBeNull();
});

test('a box picks what it holds, or what it touches', () => {
  const hits = new HitTest();
  hits.setScene(scene);
  const around = { x0: 900, y0: -100, x1: 4000, y1: 2000 };
  // The room is passed over by boxes, and no line of the slab comes near this one.
  expect(hits.inside(around, false).sort()).toEqual([2, 4]);
  expect(hits.inside(around, true).sort()).toEqual([1, 2, 4]);
});
