/// Real drawings: a DXF file and a DWG file of one drawing show the same, and what is written reads back.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { dynamicBlocks } from '../../formats/dwg/dynamic-blocks';
import type { Entity } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { readDwg } from '../../formats/dwg/read';
import { writeDwg } from '../../formats/dwg/write/write';
import { readDxfModel } from '../../formats/dxf/read';
import { compileDrawing } from '../../shell/drawing/compile';
import { pack, unpack } from '../../shell/drawing/read/model-pack';
import { dataFolder, hasData } from './data';

const bytes = (name: string) => new Uint8Array(readFileSync(join(dataFolder, 'dwg', name)));
const dwg = (name: string) => readDwg(bytes(name));

/**
 * The codes that open a DWG file, from R2000 to R2018.
 */
const VERSIONS = ['AC1015', 'AC1018', 'AC1021', 'AC1024', 'AC1027', 'AC1032'];

/// Proxies and records that are kept undecoded are the same thing to a drawing.
function counts({ report }: DrawingModel): Record<string, number> {
  // Both kinds default to zero and are added up, so two proxies and one unknown give "other: 3"
  // whichever way a rewritten file sorts them.
  const { ACAD_PROXY_ENTITY = 0, UNKNOWN = 0, ...rest } = report.counts;
  return { ...rest, other: ACAD_PROXY_ENTITY + UNKNOWN };
}
/**
 * Sorted, since the order of the blocks may change in a file while each name has to keep its
 * number of entities.
 */
const blockSizes = ({ blocks }: DrawingModel) => blocks.map(({ name, entities }) => `${name} ${entities.length}`).sort();
/**
 * Pairs each handle with its kernel data. The order isn't evened out here, so a comparison also
 * holds the solids to their sequence.
 */
const solids = ({ blocks }: DrawingModel) =>
  blocks.flatMap(({ entities }) => entities.filter((entity): entity is Entity & { type: '3DSOLID' | 'REGION' } => entity.type === '3DSOLID' || entity.type === 'REGION')).map(({ handle, acis }) => [handle, acis?.data]);

describe.skipIf(!hasData)('sample drawings', () => {
  test('the DXF file and the DWG file give the same picture', () => {
    const [a, b] = [dwg('sample_AC1032.dwg'), readDxfModel(new TextDecoder().decode(bytes('sample_AC1032_ascii.dxf')))].map(compileDrawing);
    // Reduces a compiled drawing to what can be compared across the two formats. Coordinates are
    // cut to fixed decimals because DXF writes numbers as text. Fills are summed and texts sorted
    // over all batches, so the two may divide their batches differently.
    const shown = ({ spaces }: typeof a) =>
      spaces.map(({ key, name, bounds, paper, viewports, batches }) => ({
        key,
        name,
        bounds: Object.values(bounds).map((value) => value.toFixed(6)),
        paper: Object.values(paper ?? {}).map((value) => value.toFixed(6)),
        viewports: viewports.length,
        fills: batches.reduce((sum, { fills }) => sum + fills.length, 0),
        texts: batches.flatMap(({ texts }) => texts.map(({ s, x, y }) => `${s} ${x.toFixed(4)} ${y.toFixed(4)}`)).sort(),
      }));
    expect(shown(b)).toEqual(shown(a));
    // Pins the names as well, since two empty pictures would also be equal.
    expect(a.spaces.map(({ name }) => name)).toEqual(['Model', 'Layout1', 'Layout2', 'MyLayout']);
  });

  test('a model travels between threads unchanged', () => {
    const model = dwg('sample_AC1027.dwg');
    // toEqual passes over properties that are undefined, so a key lost with such a value doesn't
    // count as a change.
    expect(unpack(pack(model))).toEqual(model);
  });

  // The source is the AC1032 sample each time, so the older formats have to carry what a newer
  // file holds.
  test.each(VERSIONS)('written as %s, a drawing keeps its layers, blocks and entities', (version) => {
    const model = dwg('sample_AC1032.dwg');
    const back = readDwg(writeDwg(model, { version }).bytes);
    // An empty list means that the reader had nothing to remark on in the written file.
    expect(back.report.notes).toEqual([]);
    expect(back.tables.layers.map(({ name }) => name).sort()).toEqual(model.tables.layers.map(({ name }) => name).sort());
    expect(blockSizes(back)).toEqual(blockSizes(model));
    expect(counts(back)).toEqual(counts(model));
  });

  test('a drawing from DXF can be written as DWG', () => {
    const model = readDxfModel(new TextDecoder().decode(bytes('sample_AC1015_ascii.dxf')));
    const back = readDwg(writeDwg(model, { version: 'AC1018' }).bytes);
    expect(back.report.notes).toEqual([]);
    // Compares the blocks by name and size; the kinds of entities aren't counted here.
    expect(blockSizes(back)).toEqual(blockSizes(model));
  });

  test('tables from DXF stay tables in a DWG file', () => {
    // Brings a table down to its merged ranges and the text of its cells. The text in data wins
    // even when it is empty, as ?? falls back to value only where there is none. An entity without
    // a table stays in the list as undefined, so it still counts.
    const cells = ({ blocks }: DrawingModel) =>
      blocks.flatMap(({ entities }) => entities.flatMap((entity) => (entity.type === 'ACAD_TABLE' ? [entity.table] : []))).map((table) => table && [table.merged, table.cells.map((row) => row.map(({ data, value = '' }) => data?.text ?? value))]);
    const wanted = cells(dwg('sample_AC1015.dwg'));
    // Makes sure that there is something to compare: without it, empty lists on both sides would
    // pass.
    expect(wanted).toHaveLength(2);
    for (const name of ['sample_AC1015_ascii.dxf', 'sample_AC1032_ascii.dxf']) {
      const model = readDxfModel(new TextDecoder().decode(bytes(name)));
      expect(cells(model), name).toEqual(wanted);
      // Checked after the model itself, so a failure here lies in writing or reading the DWG and
      // not in reading the DXF.
      expect(cells(readDwg(writeDwg(model, { version: 'AC1018' }).bytes)), name).toEqual(wanted);
    }
  });

  test('solids keep their kernel data, and dynamic blocks their states', () => {
    const model = dwg('sample_AC1032.dwg');
    // Three solids have to be there first, or the loop below could compare empty lists.
    expect(solids(model)).toHaveLength(3);
    // the kernel closes its data differently since R2013, and older versions have the data inside the entity
    for (const from of [model, dwg('sample_AC1027.dwg')]) for (const version of VERSIONS) expect(solids(readDwg(writeDwg(from, { version }).bytes)), version).toEqual(solids(from));
    const doors = dwg('BLOCKVISIBILITYPARAMETER.dwg');
    const back = readDwg(writeDwg(doors, { version: 'AC1032' }).bytes);
    // Names the states outright; the next comparison alone would pass if both readings missed
    // them.
    expect(dynamicBlocks(back)[0].states).toEqual(['VisibilityState0', 'VisibilityState1', 'HideAll', 'ShowAll']);
    expect(dynamicBlocks(back)).toEqual(dynamicBlocks(doors));
  });
});
