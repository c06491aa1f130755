/*
 * Turns drawings into library items and checks names, data, sizes and notes. A small model built
 * by hand shows how base point, unit and attributes reach an item, with values that can be worked
 * out on paper. A table of names pins down the order and word limits of the category patterns.
 * Where sample data is present, one drawing is read twice as DWG and once as DXF, and the results
 * must agree.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Entity } from '../../formats/dwg/entities';
import { newModel, type DrawingModel } from '../../formats/dwg/model';
import { readDxfModel } from '../../formats/dxf/read';
import { readDwg } from '../../formats/dwg/read';
import { dataFolder, hasData } from '../../tests/corpus/data';
import { itemHash, planBounds, validateItem } from '../write/library-item';
import { drawingItems, suggestCategory } from './blocks-as-items';

const at = (x: number, y: number, z = 0) => ({ x, y, z });
const plain = { handle: '', layer: 'EQUIP' };

test('a block becomes an item from its base point, in the drawing’s unit, with what its reference says', () => {
  // With an empty `record`, a reference finds its block by name, and flags of 0 keep the block
  // from being skipped.
  const block = (name: string, entities: object[], base = at(0, 0)) => ({ handle: '', record: '', name, base, flags: 0, xrefPath: '', description: '', entities: entities as Entity[] });
  const text = { type: 'TEXT', ...plain, insert: at(10, 10), align: at(40, 10), elevation: 0, height: 5, rotation: 0, value: 'FIT', hAlign: 5, vAlign: 0 };
  // INSUNITS 5 makes a unit 10 mm. The lines run from 10 to 70 and from 10 to 60; less the base
  // point (10, 10) that is 60 by 50 units, so 600 by 500 mm. The ATTDEF with height 900 would
  // spoil these bounds if it were drawn.
  const model: DrawingModel = {
    ...newModel(),
    header: { INSUNITS: 5 },
    blocks: [
      block('*Model_Space', [{ type: 'INSERT', ...plain, block: 'SINK', insert: at(500, 0), rotation: 0, scale: at(1, 1, 1), attribs: [{ tag: 'MFR', value: 'Nordhus' }, { tag: 'Qty', value: '3' }] }]),
      block('SINK', [{ type: 'LINE', ...plain, start: at(10, 10), end: at(70, 10) }, { type: 'LINE', ...plain, start: at(70, 10), end: at(70, 60) }, text, { type: 'ATTDEF', ...plain, tag: 'MFR', value: '', prompt: '', flags: 0, insert: at(0, 0), align: at(0, 0), elevation: 0, height: 900, rotation: 0, hAlign: 0, vAlign: 0 }], at(10, 10)),
      block('EMPTY', []),
    ],
  };
  const { items, notes } = drawingItems(model);
  // The maker comes from the reference, as the ATTDEF's own value is empty. `Qty` is missing from
  // the attributes because placement tags are compared in capitals.
  expect(items.map(({ name, maker, category, params, source_attrs }) => ({ name, maker, category, params, source_attrs }))).toEqual([
    { name: 'SINK', maker: 'Nordhus', category: 'foodservice/sinks', params: { width: 600, depth: 500 }, source_attrs: { MFR: 'Nordhus' } },
  ]);
  expect(planBounds(items[0].plan)).toEqual({ minX: 0, minY: 0, maxX: 600, maxY: 500 });
  // a text that fills the way between two points starts at the first
  expect(items[0].plan.entities.find(({ type }) => type === 'text')).toMatchObject({ x: 0, y: 0, h: 50, value: 'FIT' });
  // The note is for EMPTY. The unit is named and `*Model_Space` is passed over silently, so
  // neither adds one.
  expect(notes).toHaveLength(1);
});

// The cooler also matches doors, but refrigeration stands earlier in the list. `Device` contains
// "ice" only inside a word, which must not count.
test.each([['Walk-in cooler with doors', 'refrigeration'], ['Ice machine', 'ice'], ['Device', null], ['Revolving door', 'doors']])('%s belongs to %s', (name, wanted) => {
  expect(suggestCategory(name)?.split('/')[1] ?? null).toBe(wanted);
});

test.runIf(hasData)('the same drawing as DWG and as DXF gives the same items, every time', () => {
  const bytes = (ending: string) => new Uint8Array(readFileSync(join(dataFolder, `dwg/sample_AC1032${ending}`)));
  const dwg = () => drawingItems(readDwg(bytes('.dwg')));
  // Bounds are compared in whole millimetres, so small differences in digits between the two
  // formats do not matter.
  const facts = ({ items }: ReturnType<typeof drawingItems>) => items.map(({ name, plan, source_attrs }) => [name, Object.values(planBounds(plan)!).map((value) => Math.round(value)), source_attrs]);
  const first = dwg();
  // Without this, two empty lists would pass the comparisons below.
  expect(first.items.length).toBeGreaterThan(0);
  for (const item of first.items) expect(validateItem(item, { partial: true }).errors).toEqual([]);
  expect(dwg().items.map(itemHash)).toEqual(first.items.map(itemHash));
  expect(facts(drawingItems(readDxfModel(new TextDecoder().decode(bytes('_ascii.dxf')))))).toEqual(facts(first));
});
