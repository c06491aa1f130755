/// Two people share a folder: one checks a document out and in, the other approves it.

import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

test('a document is checked out by one, checked in, submitted, and approved by the other', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  await writeFile(join(folder, 'notes.txt'), 'first');
  const open = async (name: string) => {
    const app = await draw(house, { prepare: (page) => page.addInitScript(([at, who]) => (localStorage.setItem('halvyn.vault', at), localStorage.setItem('orvane.name', who)), [folder, name]) });
    await app.page.evaluate(() => void halvynApp.commands.execute('vault.open'));
    return app;
  };
  const again = async (page: Page) => {
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
    await page.evaluate(() => void halvynApp.commands.execute('vault.open'));
  };
  const row = (page: Page, name = 'notes.txt') => page.getByRole('dialog').getByRole('row').filter({ hasText: name });

  const anna = await open('Anna');
  const { page } = anna;
  await page.getByRole('button', { name: 'Start a vault here' }).click();
  await page.getByRole('listitem').filter({ hasText: 'notes.txt' }).getByRole('button', { name: 'Add' }).click();
  await row(page).getByRole('button', { name: 'Check out' }).click();
  await row(page).getByText('by you').waitFor();
  await anna.look('vault');

  const ben = await open('Ben');
  await row(ben.page).getByText('by Anna').waitFor();
  expect(await row(ben.page).getByRole('button', { name: 'Check out' }).count()).toBe(0);

  await writeFile(join(folder, 'notes.txt'), 'second');
  await row(page).getByRole('button', { name: 'Check in', exact: true }).click();
  await page.getByLabel('What did you change?').last().fill('A better word');
  await page.getByRole('button', { name: 'Check in', exact: true }).last().click();
  await row(page).getByText('A.2').waitFor();
  await row(page).getByRole('button', { name: 'More for notes.txt' }).click();
  await page.getByRole('menuitem', { name: 'Submit for review' }).click();
  await row(page).getByText('In review').waitFor();

  await again(ben.page);
  await row(ben.page).getByRole('button', { name: 'Approve' }).click();
  await row(ben.page).getByText('Released').waitFor();
  await row(ben.page).getByRole('button', { name: 'More for notes.txt' }).click();
  await ben.page.getByRole('menuitem', { name: 'History' }).click();
  await ben.page.getByText('A better word').waitFor();
  await ben.look('vault-history');
});
