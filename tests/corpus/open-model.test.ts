/*
 * Loads real IFC files into drawing batches and checks that the arrays of each batch fit together:
 * known storeys, finite numbers, and vertex and triangle counts that agree. A second case closes
 * the model in the middle of loading, where the load has to fail and no further pieces may arrive.
 */
import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import * as W from '../../bim/ifc/engine';
import { IfcModel } from '../../bim/model/ifc-model';
import { OTHER } from '../../bim/model/types';
import { dataFolder, hasData } from './data';

/**
 * The body of a skipped suite still runs while the tests are collected, so without the data this
 * must give an empty list and not read a folder that is not there.
 */
const files = (folder: string) => (hasData ? readdirSync(join(dataFolder, 'models', folder)).filter((name) => name.endsWith('.ifc')).map((name) => `${folder}/${name}`) : []);

describe.skipIf(!hasData)('models of other programs', () => {
  it.each([...files('ifc4'), ...files('ifc2x3'), ...files('ifc4x3')])('%s opens into batches', async (name) => {
    const bytes = new Uint8Array(readFileSync(join(dataFolder, 'models', name)));
    const model = await IfcModel.create(W);
    const loaded = await model.load(bytes, { keyBase: 0 });
    const storeys = new Set([OTHER, ...loaded.storeys.map((storey) => storey.id)]);
    for (const batch of loaded.batches) {
      expect(storeys.has(batch.storey)).toBe(true);
      expect(batch.positions.every(Number.isFinite)).toBe(true);
      expect(batch.normals.every(Number.isFinite)).toBe(true);
      // Positions hold three numbers for each vertex; the leading 0 gives an element-free batch a
      // maximum of 0.
      expect(Math.max(0, ...batch.elems.v0) <= batch.positions.length / 3).toBe(true);
      expect(batch.triIds.length).toBe(batch.indices.length / 3);
    }
  });

  it('a model that is closed while it opens hands over nothing more', async () => {
    const model = await IfcModel.create(W);
    let late = 0;
    const closeSoon = setTimeout(() => model.close(), 20); // by then many pieces wait for their turn
    // Counts the pieces that come once closing has taken the modelID away.
    const onPieces = () => void (model.modelID === undefined && late++);
    await expect(model.load(new Uint8Array(readFileSync(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'))), { onPieces })).rejects.toThrow('closed');
    clearTimeout(closeSoon);
    // Pieces still queued when the load failed get time to arrive and be counted.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(late).toBe(0);
  });
});
