/// Two people in one building, each in a browser of their own, over the real relay.

import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { newPerson } from '../harness';
import { drawIn, type Drawing } from '../plan/draws';

/// Shares the open model, and gives the invite link.
export async function shareModel(page: Page, name: string): Promise<string> {
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').fill(name);
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();
  return link;
}

/// Opens the link as somebody else does. Errors of that page fail the test.
export async function joinModel(host: Drawing, link: string, name: string): Promise<Drawing> {
  const context = await newPerson();
  const page = await context.newPage();
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(String(error.stack)));
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  onTestFinished(() => {
    if (errors.length) throw new Error(`The page of ${name} reported errors:\n${errors.join('\n')}`);
  });
  await page.goto(link);
  await page.getByLabel('Your name').fill(name);
  await page.getByRole('button', { name: 'Join', exact: true }).click();
  return drawIn({ ...host, page, context });
}
