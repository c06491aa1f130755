/*
 * Sends incomplete and out-of-range lamps through cleanLight, then takes a good one through a file
 * and an undo.
 */
import { expect, test } from 'vitest';
import { cleanLight } from './lights';
import { Model } from './model';

const p = [1, 2, 3];
// Only the fields named in a result are compared. A number out of range moves to the nearest
// limit, as 999 degrees to 170, while text in a number's place gives the default.
test.each<[string, object, object | null]>([
  ['too dim', { lumens: 0, angle: 2, dir: [0, 0, 0] }, { lumens: 1, angle: 5, dir: [0, 0, -1], on: true, color: '#ffe7c4', size: [0.06, 0.06] }],
  ['too bright', { lumens: 1e6, angle: 999, dir: [0, 2, 0], color: '#ABCDEF', on: false }, { lumens: 200_000, angle: 170, dir: [0, 1, 0], on: false, color: '#abcdef' }],
  ['without a brightness', { lumens: 'much' }, { lumens: 800, angle: 60 }],
  ['with a wrong size', { size: [100, 'wide'] }, { size: [20, 0.6] }],
  ['of an unknown kind', { kind: 'laser' }, null],
  ['nowhere', { p: [1, 2] }, null],
])('a lamp that is %s', (_, given, expected) => {
  // The case is spread last, so it can replace the kind and the place as well.
  const light = cleanLight({ kind: 'spot', p, ...given });
  if (expected) expect(light).toMatchObject(expected);
  else expect(light).toBeNull();
});

test('a panel light is as large as one, and lamps come back from files and by undo', () => {
  const light = cleanLight({ kind: 'area', p })!;
  expect(light.size).toEqual([0.6, 0.6]);
  const model = new Model();
  model.change('lamp', (m) => m.lights.set(7, light));
  const other = new Model();
  other.load(JSON.parse(JSON.stringify(model.toJSON())));
  // The key has to come back as the number 7, not as text.
  expect([...other.lights]).toEqual([[7, light]]);
  model.undo();
  expect(model.lights.size).toBe(0);
});
