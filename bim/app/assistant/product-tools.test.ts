/*
 * Runs the product and purchase tools on a small sample building and checks the answers that a
 * caller gets. Families are built in code and saved through the editor, while equipment, runs and
 * columns are placed by calling other tools, whose returned ids feed the later calls. The steps of
 * the first test build on one another: the refused replacements come before the successful ones,
 * and the last listing reads what those changed.
 */
import { expect, test } from 'vitest';
import { cleanFamily, type Family } from '../../services/families/family';
import { saveFamily } from '../../services/families/families-in-model';
import { addValve } from '../../services/runs/run-ops';
import { boxMesh } from '../../write/item-frames';
import { placingTools } from './placing-tools';
import { productTools } from './product-tools';
import { toolSite, type Answer } from './sample-tools';
import { servicesTools } from './services-tools';

/**
 * Both ports share one size and nominal. What `more` holds is spread last, so it can override the
 * fields before it.
 */
function family(id: string, more: object, nominal = '1-1/4', size = 42.2): Family {
  // The sign of x points the axis outward: -100 gives [-1, 0, 0] and 100 gives [1, 0, 0], out of
  // the two ends of the box.
  const port = (name: string, x: number, direction: string) => ({ name, kind: 'pipe', system: 'hhw', direction, size, nominal, x, y: 0, z: 100, axis: [Math.sign(x), 0, 0] });
  const { indices, positions } = boxMesh({ x: -100, y: -50, z: 0, w: 200, d: 100, h: 200 });
  return (cleanFamily({ id, name: id, ports: [port('suction', -100, 'in'), port('pressure', 100, 'out')], body: { positions, indices }, ...more }) as { family: Family }).family;
}

test('products take the place of equipment and valves, and say what differs', async () => {
  const { call, editor } = await toolSite(placingTools, servicesTools, productTools);
  expect(await call('products_list')).toMatchObject({ products: [], equipment: [], valves: [], families: [] });
  const { equipment: pump } = await call('equipment_add', { kind: 'pump', at: [0, 0], tag: 'P1' });
  const { run } = await call('run_add', { kind: 'pipe', system: 'hhw', size: '1-1/4', points: [[0, 5000, 0], [3000, 5000, 0]] });
  editor.modelChange(saveFamily(family('quiet', {})));
  editor.modelChange(saveFamily(family('meter', { role: 'inline', base: 'meter' })));
  editor.modelChange(saveFamily(family('wide', { role: 'inline', base: 'meter' }, '3', 88.9)));
  editor.modelChange(addValve(run as string, 1500, 'gate'));

  // The empty object stands for the third family, wide: toMatchObject wants arrays of equal length
  // but asks nothing more of that entry.
  expect(await call('products_list')).toMatchObject({ equipment: [{ guid: pump, kind: 'pump', family: null }], valves: [{ run, index: 0, kind: 'gate' }], families: [{ id: 'quiet', role: 'equipment' }, { id: 'meter', role: 'inline', stands_for: 'meter' }, {}] });
  expect((await call('product_replace', { family: 'meter', guid: pump })).refused).toContain('goes on a run (in-line)');
  expect((await call('product_replace', { family: 'quiet', run, index: 0 })).refused).toContain('takes an in-line family');
  // The run has one valve, at index 0, so index 1 finds none.
  expect((await call('product_replace', { family: 'meter', run, index: 1 })).refused).toContain('No valve 1 on the run');
  expect(await call('product_replace', { family: 'quiet', guid: pump })).toMatchObject({ replaced: true, comparison: { same: false, differences: expect.arrayContaining([expect.objectContaining({ what: 'width' })]) }, undo: 'Assistant: replace P1 with quiet' });
  expect(await call('product_replace', { family: 'meter', run, index: 0 })).toMatchObject({ comparison: { same: true, matching: ['ports'] } });
  expect(((await call('products_list')).valves as Answer[])[0]).toMatchObject({ kind: 'oem', family: 'meter' });
});

test('what is bought adds up by its currency', async () => {
  const { call } = await toolSite(placingTools, productTools);
  const { columns } = (await call('columns_add', { points: [[0, 0], [3000, 0]] })) as { columns: string[] };
  expect((await call('purchase_set', { guids: columns, purchase: { price: 'much' } })).refused).toBeTruthy();
  expect(await call('purchase_set', { guids: columns, purchase: { price: '129.50', currency: 'EUR', leadDays: '21' } })).toMatchObject({ set: [{ guid: columns[0], purchase: { price: '129.50' } }, {}] });
  // Two columns at 129.50 make one line with the quantity 2 and a total of 259, though the price
  // is kept as text.
  expect(await call('purchase_list')).toMatchObject({ lines: [{ quantity: 2, total: 259 }], totals: { EUR: 259 }, longest_lead_days: 21, lines_without_price: 0 });
});
