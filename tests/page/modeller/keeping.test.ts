/// What a model keeps besides its shape: copies pasted by key, tags that hide, scenes to come back to, and a recovery copy
/// for a page that was lost.

import { expect, test } from 'vitest';
import { command, showPanel } from '../harness';
import { newModel } from './drive';

test('a group is copied and pasted, tagged, hidden, kept in scenes, and recovered after the page was lost', async () => {
  const app = await newModel({ prepare: (each) => each.addInitScript(() => localStorage.setItem('wj-settings-global', JSON.stringify({ asDelay: 1 }))) });
  const { page } = app;
  const placed = () => page.evaluate(() => [...globalThis.wexlanApp!.model.root.insts.values()].map(({ m, tag }) => ({ x: Math.round(m[12] * 1000), tag: tag ?? '' })));
  /// Placements that the pointer can reach, besides the model itself.
  const shown = () => page.evaluate(() => globalThis.wexlanApp!.view.pickScene().placed.length - 1);

  await app.block([0, 0], '1m;1m', '1m');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('g');

  // a copy comes into the hand where the first one is, and is put beside it
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+v');
  await app.click([0, 0, 0]);
  await page.keyboard.press('ArrowRight');
  await app.move([1.5, 0, 0]);
  await app.type('2m');
  expect((await placed()).map(({ x }) => x)).toEqual([0, 2000]);

  // the copy gets a tag
  await showPanel(page, 'Tags');
  await page.getByRole('button', { name: 'New tag' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('Later');
  await page.keyboard.press('Enter');
  await expect.poll(placed).toEqual([{ x: 0, tag: '' }, { x: 2000, tag: 'Later' }]);

  // in a locked folder the copy stays where it is
  await showPanel(page, 'Groups');
  await page.getByRole('button', { name: 'New folder' }).click();
  await page.getByRole('button', { name: 'More for Folder' }).click();
  await page.getByRole('menuitem', { name: 'Lock what lies in it' }).click();
  await page.getByRole('treeitem', { name: 'Folder' }).first().click();
  await page.keyboard.press('Delete');
  await expect.poll(() => page.getByRole('status').allInnerTexts()).toContain('It lies in the locked folder “Folder”.');
  await expect.poll(placed).toHaveLength(2);

  // a scene with it, one from above without it, and back
  await showPanel(page, 'Scenes');
  await page.getByRole('button', { name: 'Keep this view' }).first().click();
  await showPanel(page, 'Tags');
  await page.getByRole('button', { name: 'Hide Later' }).click();
  await expect.poll(shown).toBe(1);
  await page.keyboard.press('Alt+1');
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.view.view().dir[2])).toBeLessThan(-0.99);
  await showPanel(page, 'Scenes');
  await page.getByRole('button', { name: 'Keep this view' }).first().click();
  await page.getByRole('button', { name: 'Scene 1', exact: true }).click();
  await expect.poll(shown).toBe(2);
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.view.view().dir[2])).toBeGreaterThan(-0.9);
  await page.getByRole('button', { name: 'Scene 2', exact: true }).click();
  await expect.poll(shown).toBe(1);

  // what there is of it, shown and hidden
  await command(page, 'Report');
  const report = page.getByRole('dialog');
  await expect.poll(() => report.getByRole('row').count()).toBe(3);
  await report.getByLabel('Count what is hidden').check();
  await expect.poll(() => report.getByRole('row', { name: /^Later/ }).count()).toBe(1);
  await report.getByRole('button', { name: 'No tag' }).click();
  await expect.poll(() => page.locator('.wexlan-info').first().innerText()).toContain('Group');

  // the page is lost: the next one offers the model as it was
  const { text } = await app.info();
  await expect.poll(() => page.getByRole('img', { name: 'Not saved yet' }).count()).toBe(1);
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.copied())).toBe(true);
  await page.close({ runBeforeUnload: false });
  const next = await app.context.newPage();
  await next.goto(page.url());
  await next.getByRole('button', { name: /^Recover/ }).click();
  await expect.poll(() => next.evaluate(() => JSON.stringify(globalThis.wexlanApp?.model.toJSON()))).toBe(text);
});
