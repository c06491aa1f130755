/// The electrical installation of a two-family house against its architecture.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { preparing } from '../../bim/checks/clashes/gather';
import { cleanRuleSet, type RuleSet, STANDARD } from '../../bim/checks/clashes/rules';
import type { ModelEntry } from '../../bim/core/state';
import { clashes } from '../../engines/clash';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { IfcModel, KEY_SPAN } from '../../bim/model/ifc-model';
import { runThrough } from '../../base/slices';
import { dataFolder, hasData } from './data';

async function open(names: string[]): Promise<ModelEntry[]> {
  const entries: ModelEntry[] = [];
  for (const [mi, name] of names.entries()) {
    const ifc = entries.length ? IfcModel.sharing(entries[0].ifc) : await IfcModel.create(IfcEngine);
    const coordination = entries.length ? entries[0].ifc.api.GetCoordinationMatrix(entries[0].ifc.mid) : undefined;
    const model = await ifc.load(new Uint8Array(readFileSync(join(dataFolder, 'models', name))), { keyBase: mi * KEY_SPAN, coordination });
    entries.push({ mi, name, size: 0, tag: '', ifc, model, editor: new IfcEditor(IfcEngine, { api: ifc.api, modelID: ifc.mid }) });
  }
  return entries;
}

function found(models: ModelEntry[], set: RuleSet): string[] {
  const job = runThrough(preparing(models, set, () => undefined));
  const name = (key: number) => {
    const entry = models[Math.floor(key / KEY_SPAN)];
    const line = entry.ifc.api.GetLine(entry.ifc.mid, key - entry.model.keyBase);
    return `${entry.model.classOf.get(key - entry.model.keyBase)} ${entry.ifc.fmt(line?.Name)}`;
  };
  const start = performance.now();
  const raw = clashes(job.A, job.B, { tolerance: set.tolerance / 1000, clearance: set.clearance / 1000, skip: job.skip });
  console.log(set.name, job.A.length, job.B.length, raw.length, performance.now() - start);
  return raw.map(({ a, b, depth, kind, point }) => `${kind} ${(depth * 1000).toFixed(0)} mm: ${name(a)} × ${name(b)} @${point.map((v) => v.toFixed(2))}`);
}

test.skipIf(!hasData)('x', async () => {
  const models = await open(['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'ifc2x3/Ifc2x3_Duplex_Electrical.ifc']);
  console.log(models.map(({ model }) => JSON.stringify(model.types)).join('\n'));
  console.log(found(models, STANDARD).join('\n'));
  console.log(found(models, { ...cleanRuleSet({ name: 'all', pairs: [{ a: 'all', b: 'all' }] })!, ignore: { ...STANDARD.ignore } }).join('\n'));
  expect(1).toBe(1);
});
