/*
 * Stands three walls of different heights on the lower of two storeys and checks which of them
 * each storey's plan takes off the bodies' hands.
 */
import { expect, test } from 'vitest';
import type { ModelEntry } from '../../core/state';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../wall-ops';
import { ModelPlans } from './model-plans';

test('a plan leaves walls to their bodies where it has no picture of them: low ones, and those from below', async () => {
  const { editor, levels } = await openBuilding([0, 3000]);
  // With a key base of 0 the keys returned equal the wall ids, so `ids` can name them.
  const entry = { ifc: { api: editor.api, mid: editor.mid }, editor, model: { storeyOf: new Map(), keyBase: 0 } } as unknown as ModelEntry;
  const [ground, upper] = levels();
  const heights = { usual: 3000, parapet: 900, tall: 5000 };
  const ids = new Map(
    Object.entries(heights).map(([name, height], i) => {
      const made = editor.modelChange(drawWalls({ storey: ground.guid, typeKey: 'generic-100', segs: [{ a: [0, i * 2000], b: [5000, i * 2000] }], height }));
      return [made.id, name];
    }),
  );
  const plans = new ModelPlans(entry);
  await plans.records.load(ground.id, async () => {}, () => {});
  const drawn = (level: number) => Array.from(plans.drawnByRecords(level, 1200, (id) => (id === upper.id ? 3000 : 0)), (key) => ids.get(key));
  expect(drawn(ground.id)).toEqual(['usual', 'tall']);
  // Measured from 3000 the tops lie at 0, -2100 and 2000, so only the tall wall rises into this
  // storey and is left to its body.
  expect(drawn(upper.id)).toEqual(['usual', 'parapet']);
});
