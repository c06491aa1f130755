/// Models of other programs as OpenUSD: every triangle that is drawn is in the file, inside its element's storey,
/// and the text says the same as the binary form.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bimUsd } from '../../bim/exchange/usd/bim-usd';
import { meshesOf } from '../../bim/exchange/usd/exported';
import * as engine from '../../bim/ifc/engine';
import { IfcModel } from '../../bim/model/ifc-model';
import { readUsdc } from '../../formats/usd/read-usdc';
import { writeUsda } from '../../formats/usd/write-usda';
import { dataFolder, hasData } from './data';

const folder = join(dataFolder, 'models');
/**
 * The search goes through all subfolders, and the names keep their path relative to `folder`.
 */
const files = hasData ? (readdirSync(folder, { recursive: true }) as string[]).filter((name) => name.endsWith('.ifc')) : [];

test.skipIf(!hasData)('models of other programs are exported whole', { timeout: 120_000 }, async () => {
  for (const name of files) {
    const ifc = await IfcModel.create(engine);
    const model = await ifc.load(new Uint8Array(readFileSync(join(folder, name))));
    const entries = [{ mi: 0, ifc, model }];
    const { data, report } = await bimUsd(entries, { format: 'usdc', name });
    const layer = readUsdc(data as Uint8Array);
    // Three indices make a triangle, so this is the number that the viewer's batches draw.
    const drawn = model.batches.reduce((sum, { indices }) => sum + indices.length / 3, 0);
    // The name stands on both sides so that a failure tells which file it was.
    expect([name, meshesOf(layer).reduce((sum, { triangles }) => sum + triangles, 0)]).toEqual([name, drawn]);
    expect([name, report.storeys]).toEqual([name, model.storeys.length]);
    const { data: text } = await bimUsd(entries, { format: 'usda', name });
    // The layer read back from the binary form is written as text and must equal the direct text
    // export, character for character. Comparing to a boolean keeps a failure from printing two
    // whole files.
    expect(writeUsda(layer) === text, `${name} as text`).toBe(true);
    // Each file gets its own model, closed before the next one is loaded.
    ifc.close();
  }
});
