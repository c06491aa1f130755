/*
 * Tests of glazed and mansard roofs and of the gutters that hang on a roof. The barrel test needs
 * no model: it builds a plan from four corners and checks the raw mesh of its bars. The others
 * start from a walled house with one roof and send each change through the editor. They read the
 * roof and its elements anew from the model after each change, so they see what was stored.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { drawWalls } from '../walls/wall-ops';
import { changeGutters, guttersOf, readGutterElements, removeGutters } from './gutter-elements';
import { glazingBars } from './glazed-roof';
import { heightAt } from './roof-geometry';
import { readShape } from './roof-shape';
import { changeRoofs, planOf, placeRoof, readRoofs } from './roofs';

const corners: Point[] = [[0, 0], [8000, 0], [8000, 4000], [0, 4000]];

/**
 * The walls are drawn before the roof, whose seed is the middle of their rectangle. As the given
 * settings are spread last, they win over storey and seed.
 */
async function house(roof: object) {
  const made = await openBuilding([0, 2800]);
  const [ground, first] = made.levels();
  made.editor.modelChange(drawWalls({ storey: ground.guid, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), typeKey: 'generic-200', topLevel: first.guid }));
  made.editor.modelChange(placeRoof({ storey: ground.guid, seed: [4000, 2000], ...roof }));
  return made;
}

test('the bars of a barrel follow its arc, closed and evenly', () => {
  const shape = readShape({ kind: 'barrel', rise: 1500, barsAlong: 1000, barsAcross: 800 })!;
  const plan = planOf({ pitch: 0, overhang: 0, shape }, corners, corners.map((_, i) => ({ key: String(i), kind: 'pitch', pitch: 30, overhang: 0 }) as never))!;
  const { positions, indices } = glazingBars(plan, shape);
  const ribs = new Set<number>();
  for (let i = 0; i < positions.length; i += 3) {
    const [x, y, z] = positions.slice(i, i + 3);
    // Corners of the end bars can lie on or past the outline, so the height is taken at least 1 mm
    // inside it.
    const top = heightAt(plan, [Math.min(7999, Math.max(1, x)), Math.min(3999, Math.max(1, y))])!;
    expect(z).toBeLessThan(top + 120);
    expect(z).toBeGreaterThan(top - 250); // near the eaves the arc is steep
    ribs.add(Math.round(x / 1000));
  }
  // 8000 / 1000 makes eight panes and so nine bars. The outer two stand half a bar further in,
  // which the rounding absorbs.
  expect([...ribs].sort((a, b) => a - b)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8]);
  // every edge is shared by two triangles that run opposite ways
  const edges = new Set<string>();
  for (let i = 0; i < indices.length; i += 3) for (const [p, q] of [[0, 1], [1, 2], [2, 0]]) edges.add(`${indices[i + p]},${indices[i + q]}`);
  expect([...edges].every((edge) => edges.has(edge.split(',').reverse().join()))).toBe(true);
});

test('a mansard gets glass, loses it again, and is never steeper above its break', async () => {
  const { editor, w } = await house({ preset: 'hip', shape: readShape({ kind: 'mansard' }) });
  const roof = () => readRoofs(w())[0];
  const items = () => w().bodyItemsOf(roof().id).length;
  expect(items()).toBe(1);
  editor.modelChange(changeRoofs(roof().guid, { shape: { ...roof().shape!, barsAlong: 900, barsAcross: 900 } }));
  expect(items()).toBe(2);
  expect(() => editor.modelChange(changeRoofs(roof().guid, { shape: { ...roof().shape!, upper: 70 } }))).toThrow('res.err.mansardpitch');
  // Glass needs both spacings above zero, so one zero is enough to lose it, though barsAcross is
  // still 900.
  editor.modelChange(changeRoofs(roof().guid, { shape: { ...roof().shape!, barsAlong: 0 } }));
  expect(items()).toBe(1);
});

test('when the last downpipe is taken away, none comes back until somebody sets one', async () => {
  const { editor, w } = await house({ preset: 'hip' });
  const roof = readRoofs(w())[0];
  const pipes = () => readGutterElements(w()).filter(({ slot }) => slot.startsWith('pipe'));
  editor.modelChange(changeGutters(roof.guid, () => ({})));
  expect(pipes()).toHaveLength(4);
  // The first removal turns the unset outlets into a list of the three left; the last empties it
  // and sets dry.
  for (const { guid } of pipes()) editor.modelChange(removeGutters([guid]));
  expect(pipes()).toEqual([]);
  // The new width is merged into the stored settings, so dry outlives it.
  editor.modelChange(changeGutters(roof.guid, () => ({ width: 150 })));
  expect([pipes().length, guttersOf(w(), roof)!.width]).toEqual([0, 150]);
  editor.modelChange(changeGutters(roof.guid, () => ({ outlets: [{ edge: 1, t: 0.5 }] })));
  expect(pipes()).toHaveLength(1);
});
