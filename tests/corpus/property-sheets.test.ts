/// Property sheets of real files: out and in again without a change, whatever the file holds.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { planChanges } from '../../bim/tables/spreadsheets/changes';
import { elementsTable, kindsOf, readPropsTable, tableToCsv, tableToXlsx } from '../../bim/tables/spreadsheets/table';
import { dataFolder, hasData } from './data';

/**
 * Searches the folders below as well; without the data the list is empty and the test is skipped.
 */
const files = hasData ? readdirSync(join(dataFolder, 'models'), { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.ifc')) : [];

test.skipIf(!files.length)('an untouched sheet of any file changes nothing', async () => {
  let cells = 0;
  for (const file of files) {
    const bytes = readFileSync(join(dataFolder, 'models', file));
    // Files of more than 20 million bytes are left out.
    if (bytes.length > 20e6) continue;
    const api = new IfcEngine.IfcAPI();
    await api.Init({ booleanKernel: false });
    const editor = new IfcEditor(IfcEngine, { api, modelID: api.OpenModel(bytes) });
    for (const { cls, guids } of kindsOf(editor)) {
      // At most 300 elements of each kind go into a sheet, which bounds the work for large files.
      const table = elementsTable(editor, guids.slice(0, 300));
      for (const [name, out] of [['a.xlsx', await tableToXlsx(table)], ['a.csv', new TextEncoder().encode(tableToCsv(table))]] as const) {
        const { changes, skipped, same } = planChanges(editor, await readPropsTable(out, name));
        // File, class and format stand on both sides, so a failure names the sheet, with up to
        // three of the changes or skipped cells.
        expect({ file, cls, name, changes: changes.slice(0, 3), skipped: skipped.slice(0, 3) }).toEqual({ file, cls, name, changes: [], skipped: [] });
        cells += same;
      }
    }
  }
  // Without this the test would also pass if the sheets came back empty: the cells found to be the
  // same must add up to a real number.
  expect(cells).toBeGreaterThan(10_000);
}, 120_000);
