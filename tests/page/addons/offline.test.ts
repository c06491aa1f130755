/*
 * Checks the copy kept for offline use in a plain web page: it is saved from Settings, brought up
 * to date, and then used with no server. The order matters, since the update needs the server that
 * is closed later. The Python script at the end shows that the runtime is in the copy, too.
 */
import { expect, test } from 'vitest';
import { command, openApp } from '../harness';

test('what was saved for offline starts, and opens the sample house, when there is no server', async () => {
  const { page, context, errors, host } = await openApp({ desktop: false });
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  const settings = page.getByRole('dialog', { name: 'Settings' });
  await settings.getByRole('button', { name: 'Save for offline' }).click();
  await settings.getByRole('button', { name: 'Remove the copy' }).waitFor();
  expect(await settings.getByText('kept since').textContent()).toMatch(/\d\d MB/);

  // a newer version takes the place of an older one, and what add-ons asked to keep stays
  await page.evaluate(async () => {
    // Makes the copy look old: its list names only older.js, which is put in the cache as well.
    const copy = await caches.open('wj-offline:v1');
    const list = await (await copy.match('offline.json'))!.json();
    await copy.put('offline.json', new Response(JSON.stringify({ ...list, files: ['older.js'] }), { headers: { 'x-kept': '1' } }));
    await copy.put('older.js', new Response('1'));
  });
  // Loading this page brings the copy up to date, which shows when older.js disappears.
  await page.goto(`${new URL('wexlan.html', page.url())}`);
  const kept = () => page.evaluate(async () => (await (await caches.open('wj-offline:v1')).keys()).map(({ url }) => url.replace(/.*\//, '')));
  await expect.poll(kept).not.toContain('older.js');
  // The rewritten list did not name this file, yet it has to outlive the update.
  expect(await kept()).toContain('pyodide.asm.wasm');
  await page.goBack();

  await context.setOffline(true);
  // The network is off for the browser and the server is closed, so an answer can only come from
  // what was kept.
  await host.close();
  await page.reload();
  await page.getByText('Sample house', { exact: true }).click();
  await page.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  await command(page, 'Script', 'Add-ons');
  await page.getByRole('textbox', { name: 'Script' }).fill('print(6 * 7)');
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await expect.poll(() => page.getByRole('log', { name: 'Output' }).innerText()).toMatch(/42\nDone\.$/);
  errors.length = 0; // that the server is gone
});
