/// The library of an office, served from a folder: its items are searched, looked at and placed; types, families and kits
/// do what is theirs; a damaged item is refused.

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { starterRecipe, starters } from '../../../bim/families/starters';
import { itemOf, MODELS } from '../../../bim/library/furniture';
import { startLibrary } from '../../../host/library';
import { site } from '../building/build';

const desk = MODELS.find(({ key }) => key === 'desk')!;

/**
 * The folder is filled before the service starts on it. Removing the folder is arranged here,
 * while closing the service is left to the caller. The returned `update` writes desk.json again
 * with version 3, so the service has something newer than what was placed.
 */
async function office() {
  const folder = await mkdtemp(join(tmpdir(), 'library-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await mkdir(join(folder, 'mine'));
  const write = (name: string, item: object) => writeFile(join(folder, `${name}.json`), JSON.stringify(item));
  // The base that every item is spread from; each one below overrides only what makes it another
  // kind. Maker and model are therefore the same everywhere, and a search for "oak" or "D16" alone
  // cannot tell the items apart.
  const item = { ...itemOf(desk, desk.sizes[1]), maker: 'Oak & Co', model: 'D16', license: { name: 'cc-by-4.0', attribution: 'Oak & Co' } };
  await write('desk', { ...item, name: 'Oak desk', version: 2, source_attrs: [] });
  // Nine numbers make three points, so the valid indices are 0 to 2; the 9 points at nothing. The
  // rest of the item is sound, which leaves the body as the only reason to refuse it.
  await write('broken', { ...item, name: 'Broken desk', body: { type: 'mesh', positions: [0, 0, 0, 1, 0, 0, 0, 1, 0], indices: [0, 1, 9] } });
  await write('wall', { ...item, name: 'Office wall', kind: 'type', category: 'types/wall', body: null, plan: { layers: [], entities: [] }, type: { element: 'wall', recipe: { key: 'wall-office', name: 'Office wall', exterior: false, layers: [{ kind: 'material', mat: 'Brick', t: 115, function: 'structure', core: true }] } } });
  await write('fence', { ...item, name: 'Paddock', kind: 'type', category: 'barriers/fence', body: null, type: { element: 'barrier', barrier: { subtype: 'fence', style: 'rails', height: 1200 } } });
  // `starter: undefined` takes the key out of the copied recipe, since JSON.stringify leaves
  // undefined values out of the file.
  await write('family', { ...item, name: 'Office table', kind: 'family', category: 'families/furniture', body: null, family: { ...starterRecipe(starters()[0].key), key: 'office-table', name: 'Office table', starter: undefined } });
  // The member names its item by `desk`, the name of its file without the ending. The last step of
  // the test relies on this link to get from the kit to the desk.
  await write('kit', { ...item, name: 'Work place', kind: 'kit', category: 'kits/quick', body: null, kit: { type: 'quick-kit', version: '1.1.0', members: [{ uuid: 'desk', name: 'Oak desk' }], changelog: [{ version: '1.0.0', date: '2026-01-02', added: ['Desk'] }, { version: '1.1.0', date: '2026-02-03', changed: ['Sizes'] }] } });
  // Goes into the subfolder made above, as writeFile makes no folders itself.
  await write('mine/shelf', { ...item, name: 'My shelf' });
  const library = await startLibrary({ folder, address: '127.0.0.1', key: `orv_${'a'.repeat(24)}` });
  return { ...library, update: () => write('desk', { ...item, name: 'Oak desk', version: 3 }) };
}

test('an office library is searched and its items are placed', async () => {
  const library = await office();
  onTestFinished(() => library.close());
  const { page, errors, click, press, see, pick, look, status, heights } = await site();
  await see({ x0: -2000, y0: -2000, x1: 4000, y1: 3000 });
  await pick('Library');
  const panel = page.locator('.library');
  await page.getByRole('button', { name: 'Online library' }).click();
  await panel.getByRole('button', { name: 'Addresses …' }).first().click();
  errors.length = 0; // nothing is at the usual address
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Library service').fill(`http://127.0.0.1:${library.port}/api/v1/library`);
  await dialog.getByLabel('Your key there').fill(library.key);
  await dialog.getByRole('button', { name: 'OK' }).click();
  // A function and not a value, so that each poll reads the cards anew while the list is still
  // loading.
  const names = () => panel.locator('.library-online .library-card').allTextContents();
  // The order follows the file names and not the titles: broken, desk, family, fence, kit, wall,
  // and then the subfolder with its shelf. The damaged item is listed like the others.
  await expect.poll(names).toEqual(['Broken desk', 'Oak desk', 'Office table', 'Paddock', 'Work place', 'Office wall', 'My shelf']);
  await look('online-list');
  // All three words have to match somewhere: "oak" and "D16" fit each item by maker and model, and
  // "desk" leaves the two that have it in their name.
  await panel.locator('.library-online').getByRole('searchbox').fill('oak D16 desk');
  await expect.poll(names).toEqual(['Broken desk', 'Oak desk']);
  // The damage shows only when the item is opened, and the message has to name the part that is
  // wrong.
  await panel.getByRole('button', { name: 'Broken desk' }).click();
  await expect.poll(() => panel.getByRole('alert').textContent()).toContain('indices');
  await panel.getByRole('button', { name: 'Back to the list' }).click();

  await panel.getByRole('button', { name: 'Oak desk' }).click();
  await panel.getByText('CC BY 4.0').waitFor();
  await look('online-item');
  // Names are matched by a part of them and without regard to case, so without `exact` any button
  // with "place" in its name would do as well.
  await panel.getByRole('button', { name: 'Place', exact: true }).click();
  await click(0, 0);
  await press('Escape');
  await expect.poll(async () => (await heights('IfcFurniture'))[2]).toBe(1);

  // the office gets a newer one
  await library.update();
  // The desk in the plan is still version 2 here; it changes only when the dialog is confirmed.
  await page.getByRole('button', { name: 'About the placed items' }).click();
  await page.getByRole('menuitem', { name: 'Newer versions …' }).click();
  await dialog.getByText('Oak desk: version 3 instead of 2').waitFor();
  await dialog.getByRole('button', { name: 'Take the new versions' }).click();
  // The whole list is compared: one placement, now of version 3. A new desk beside the old one
  // would give two entries.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().placements().map(({ version }) => version))).toEqual([3]);

  // The search words would otherwise stay in force and keep the wall, the table and the fence out
  // of the list.
  await panel.locator('.library-online').getByRole('searchbox').fill('');
  await panel.getByRole('button', { name: 'Back to the list' }).click();
  await panel.getByRole('button', { name: 'Types', exact: true }).click();
  await panel.getByRole('button', { name: 'Office wall' }).click();
  await panel.getByRole('button', { name: 'Add to the project' }).click();
  await expect.poll(status).toContain('Office wall');
  await panel.getByRole('button', { name: 'Back to the list' }).click();
  await panel.getByRole('button', { name: 'Office table' }).click();
  await panel.getByRole('button', { name: 'Add to the project' }).click();
  await expect.poll(status).toContain('1 family');
  await panel.getByRole('button', { name: 'Back to the list' }).click();
  await panel.getByRole('button', { name: 'Paddock' }).click();
  // A fence is not added first like the wall and the family: the button goes straight to the
  // drawing tool, whose first select must already have the new type chosen. Escape then leaves the
  // tool before the next item is opened.
  await panel.getByRole('button', { name: 'Draw a fence of it' }).click();
  await expect.poll(() => page.locator('.plan-options select').first().locator('option:checked').textContent()).toBe('Paddock');
  await press('Escape');
  // The kit is looked for among the things, as the list was narrowed to types above.
  await panel.getByRole('button', { name: 'Things', exact: true }).click();
  await panel.getByRole('button', { name: 'Work place' }).click();
  await panel.getByText('What has changed').click();
  await look('online-kit');
  await panel.getByRole('button', { name: 'Show its items' }).click();
  // The list now holds just the members of the kit, found by their uuid; the other items are gone
  // from it.
  await expect.poll(names).toEqual(['Oak desk']);
});
