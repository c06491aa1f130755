import { expect, test } from 'vitest';
import { openApp } from '../harness';

test('what was saved for offline starts, and opens the sample house, when there is no server', async () => {
  const { page, context, errors, host } = await openApp({ desktop: false });
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  const settings = page.getByRole('dialog', { name: 'Settings' });
  await settings.getByRole('button', { name: 'Save for offline' }).click();
  await settings.getByRole('button', { name: 'Remove the copy' }).waitFor();
  expect(await settings.getByText('kept since').textContent()).toMatch(/\d\d MB/);

  await context.setOffline(true);
  await host.close();
  await page.reload();
  await page.getByText('Sample house', { exact: true }).click();
  await page.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  errors.length = 0; // that the server is gone
});
