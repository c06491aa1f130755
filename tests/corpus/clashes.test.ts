/// The electrical installation of a two-family house against its architecture.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runThrough } from '../../base/slices';
import { preparing } from '../../bim/checks/clashes/gather';
import { type RuleSet, STANDARD } from '../../bim/checks/clashes/rules';
import type { ModelEntry } from '../../bim/core/state';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { IfcModel, KEY_SPAN } from '../../bim/model/ifc-model';
import { clashes } from '../../engines/clash';
import { dataFolder, hasData } from './data';

/**
 * Loads the files side by side into one engine. The first entry owns it, so the order of the names
 * matters: later files take both the engine and the coordination matrix from the first, which puts
 * all of them in one frame.
 */
async function open(names: string[]): Promise<ModelEntry[]> {
  const entries: ModelEntry[] = [];
  for (const [mi, name] of names.entries()) {
    const ifc = mi ? IfcModel.sharing(entries[0].ifc) : await IfcModel.create(IfcEngine);
    const coordination = mi ? entries[0].ifc.api.GetCoordinationMatrix(entries[0].ifc.mid) : undefined;
    // Keys of the second file start at KEY_SPAN, so a single number tells both the file and the
    // element in it.
    const model = await ifc.load(new Uint8Array(readFileSync(join(dataFolder, 'models/ifc2x3', name))), { keyBase: mi * KEY_SPAN, coordination });
    entries.push({ mi, name, size: 0, tag: '', ifc, model, editor: new IfcEditor(IfcEngine, { api: ifc.api, modelID: ifc.mid }) });
  }
  return entries;
}

/// "depth in mm: tag × tag"
function found(models: ModelEntry[], set: RuleSet): string[] {
  const { A, B, skip } = runThrough(preparing(models, set, () => undefined));
  const tag = (key: number) => {
    const { ifc, model } = models[Math.floor(key / KEY_SPAN)];
    return ifc.fmt(ifc.api.GetLine(ifc.mid, key - model.keyBase)?.Tag);
  };
  // The rule set gives its tolerance in millimetres while the engine works in metres, so it is
  // divided on the way in and depths are multiplied on the way out: 0.111 becomes 111.
  return clashes(A, B, { tolerance: set.tolerance / 1000, skip }).map(({ a, b, depth }) => `${Math.round(depth * 1000)}: ${tag(a)} × ${tag(b)}`);
}

test.skipIf(!hasData)('two cookers stand in the tiles, and the alarm panel in a wall; the many outlets on walls are no clashes', async () => {
  const models = await open(['Ifc2x3_Duplex_Architecture.ifc', 'Ifc2x3_Duplex_Electrical.ifc']);
  // The sort is by text, which is why 111 stands before 13.
  expect(found(models, STANDARD).sort()).toEqual(['111: 617780 × 138310', '13: 575492 × 171444', '13: 575493 × 170785']);
  const set = { ...STANDARD, pairs: [{ a: 'IfcDoor', b: 'IfcWall' }] };
  // Counts doors against walls with the sameHost exemption switched off, as the full list to
  // compare with.
  const all = found(models, { ...set, ignore: { ...set.ignore, sameHost: false } });
  // doors stand in their walls without a clash; some of them brush the next one
  expect(all.length).toBeLessThan(8);
  // With the exemption on, clashes may drop out but no new one may appear.
  expect(found(models, set).filter((each) => !all.includes(each))).toEqual([]);
});
