/*
 * Loads the sample house once and runs each example query against one shared context, so an
 * example that fails is named here.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { queryContext } from '../../inspect/query/context';
import { run } from '../../inspect/query/run';
import { IfcModel } from '../../model/ifc-model';
import { propertyIndex } from '../../model/index/property-index';
import { EXAMPLES } from './model-tools';

test('the examples that assistants are given work, also where nothing has the properties in them', async () => {
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  const model = await ifc.load(new Uint8Array(readFileSync(new URL('../sample/sample-house.ifc', import.meta.url))));
  const context = queryContext(ifc.api, ifc.mid, propertyIndex(engine, ifc.api, ifc.mid, model, { spaces: true }));
  // The query doubles as the assertion's message, which shows the one that broke. A total of zero
  // passes, since only a number is asked for.
  for (const query of EXAMPLES) expect(run(query, context), query).toMatchObject({ ok: true, total: expect.any(Number) });
  expect(run('select name, length from walls order by length desc', context)).toMatchObject({ ok: true });
});
