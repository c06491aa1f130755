/// Two people in one building: the second opens the invite link of the first in a browser of their own.

import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { start } from '../app/start';

const SAMPLE = new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url);

const nameOf = (page: Page, id: number) => page.evaluate((each) => String(halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).attr(each, 'Name')), id);
const rename = (page: Page, id: number, name: string) => page.evaluate(([each, given]) => halvynApp.edit((editor) => editor.setAttribute(Number(each), 'Name', String(given))), [id, name] as const);

test('a guest joins by link, both change the building, and the saved file has what was agreed on', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'together-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  await copyFile(SAMPLE, file);
  const anna = await start({ files: [file] });
  const { page } = anna;
  await page.waitForFunction(() => globalThis.halvynApp?.cur());
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').fill('Anna Berg');
  await anna.look('live-start');
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  expect(link).toMatch(/^http:\/\/[\d.]+:\d+\/\?live=[0-9A-Z]{8}#[\w-]{32}$/);

  const context = await page.context().browser()!.newContext({ viewport: { width: 1440, height: 900 } });
  onTestFinished(() => context.close());
  const guest = await context.newPage();
  const errors: string[] = [];
  guest.on('pageerror', (error) => errors.push(String(error)));
  guest.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  await guest.goto(link);
  await guest.getByLabel('Your name').fill('Ben');
  await guest.screenshot({ path: 'test-results/live-join.png' });
  await guest.getByRole('button', { name: 'Join', exact: true }).click();
  await guest.waitForFunction(() => globalThis.halvynApp?.cur());
  expect(guest.url()).not.toContain('live');
  await page.getByText('Ben', { exact: true }).waitFor();
  await anna.look('live-session');
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  // a wall that one moves moves in the other's window
  const [wall, other] = await page.evaluate(() => halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).ofType('IFCWALL', true));
  await rename(page, wall, 'by Anna');
  await expect.poll(() => nameOf(guest, wall)).toBe('by Anna');
  await rename(guest, other, 'by Ben');
  await expect.poll(() => nameOf(page, other)).toBe('by Ben');
  await guest.screenshot({ path: 'test-results/live-guest.png' });
  await anna.look('live-both');

  await page.keyboard.press('Control+s');
  await expect.poll(() => readFile(file, 'utf8')).toContain("'by Ben'");
  expect(errors).toEqual([]);
});
