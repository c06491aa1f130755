/*
 * Checks that `setAxes` squares picked directions into a matrix, which comes through saving and
 * loading unchanged, and that axes equal to the world's are kept as null.
 */
import { expect, test } from 'vitest';
import { setAxes } from './axes';
import { Model } from './model';

test('axes are square whatever was clicked, are kept, and those of the world are none', () => {
  const model = new Model();
  setAxes(model, [1, 2, 0], [0, 3, 0], [-1, 5, 0]);
  // Adding 0 turns -0 into 0, which `toEqual` tells apart.
  expect(model.axesM!.map((value) => value + 0)).toEqual([0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 1, 2, 0, 1]);
  const kept = JSON.stringify(model.toJSON());
  model.load(JSON.parse(kept));
  expect(JSON.stringify(model.toJSON())).toBe(kept);
  expect(() => setAxes(model, [0, 0, 0], [1, 0, 0], [2, 0, 0])).toThrow('m3d.axes.bad');
  setAxes(model, [0, 0, 0], [1, 0, 0], [0, 1, 0]);
  expect(model.axesM).toBeNull();
});
