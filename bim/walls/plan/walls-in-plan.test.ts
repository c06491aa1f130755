/*
 * Draws three walls of different heights on the lower of two storeys, loads their records, and
 * checks for each storey's plan which walls `drawnByRecords` takes over from their bodies.
 */
import { expect, test } from 'vitest';
import type { ModelEntry } from '../../core/state';
import { openBuilding } from '../../building/sample-building';
import type { Level } from '../../model/levels';
import { drawWalls } from '../wall-ops';
import { WallRecords } from './wall-records';
import { drawnByRecords } from './walls-in-plan';

test('a plan leaves walls to their bodies where it has no picture of them: low ones, and those from below', async () => {
  const { editor, levels } = await openBuilding([0, 3000]);
  const entry = { ifc: { api: editor.api, mid: editor.mid }, editor, model: { storeyOf: new Map(), keyBase: 0 } } as unknown as ModelEntry;
  const [ground, upper] = levels();
  const heights = { usual: 3000, parapet: 900, tall: 5000 };
  const ids = new Map(
    Object.entries(heights).map(([name, height], i) => {
      // Axes 2000 apart keep the walls from meeting.
      const made = editor.modelChange(drawWalls({ storey: ground.guid, typeKey: 'generic-100', segs: [{ a: [0, i * 2000], b: [5000, i * 2000] }], height }));
      return [made.id, name];
    }),
  );
  const records = new WallRecords(entry);
  await records.load(ground.id, async () => {}, () => {});
  const drawn = (level: Level) => {
    const keys = new Set<number>();
    // With a key base of 0 the keys are the line ids, which lead back to the names.
    drawnByRecords(records, keys, 0, { level, cut: 1200, levels: levels() });
    return Array.from(keys, (key) => ids.get(key));
  };
  // The parapet ends at 900, under the cut at 1200, so it has no picture.
  expect(drawn(ground)).toEqual(['usual', 'tall']);
  // Seen from 3000 up, the tops lie at 0, -2100 and 2000: only the tall wall rises into this
  // storey and needs its body.
  expect(drawn(upper)).toEqual(['usual', 'parapet']);
});
