/// The application's start as a person meets it: whole, broken, and in their own settings.

import axe from 'axe-core';
import { expect, test } from 'vitest';
import { version } from '../../package.json';
import { openApp } from './harness';

/**
 * This marker on the page tells that the start has finished, and most tests here wait for it
 * before they act or compare. Whatever must be in place before the application's own scripts run,
 * such as a blocked module or stored settings, goes in through the prepare hook. The tests then
 * read what a person or a style sheet would see: roles, texts, attributes of the root element and
 * its font size. Each test opens its own page, so none depends on what another stored.
 */
const started = '[data-vq-start="ok"]';

test('a module that is missing is named on a card; restored, the page starts', async () => {
  let missing = true;
  const app = await openApp({
    // The handler looks at the flag on each request, so setting it to false later lets the reload
    // through without touching the route.
    prepare: (page) => page.route(/\/apps\/halvyn\/.*\.js$/, (route) => (missing ? route.fulfill({ status: 404 }) : route.continue())),
  });
  const card = app.page.getByRole('alert');
  await card.waitFor();
  expect(await card.textContent()).toMatch(/did not load:.*halvyn-[\w-]+\.js/);
  expect(app.errors.length).toBeGreaterThan(0);
  // The failed loads were expected and have been checked, so the list is emptied, leaving room
  // only for errors after the reload.
  app.errors.length = 0;

  missing = false;
  await card.getByRole('button', { name: 'Reload' }).click();
  await app.page.waitForSelector(started);
  expect(await card.count()).toBe(0);
});

test('the first paint is in the stored colour space, scale and density', async () => {
  const app = await openApp({
    prepare: async (page) => {
      // An init script runs ahead of the page's own scripts on each load, so the settings are
      // already stored when the start reads them.
      await page.addInitScript(() => {
        localStorage.setItem('wj-space', 'model');
        localStorage.setItem('wj-settings-global', JSON.stringify({ ui: 1.25, density: 'compact' }));
        // the first state that style sheets see, before any module ran
        new MutationObserver((_, watch) => {
          // Changes to the head are reported first, while there is no body yet. The first report
          // with a body takes the snapshot, and the observer stops so that later states can't
          // overwrite it.
          if (!document.body) return;
          watch.disconnect();
          const { space, wjDensity, vqStart } = document.documentElement.dataset;
          Object.assign(globalThis, { first: { space, wjDensity, vqStart, size: getComputedStyle(document.documentElement).fontSize } });
        }).observe(document, { childList: true, subtree: true });
      });
    },
  });
  await app.page.waitForSelector(started);
  const seen = await app.page.evaluate(() => (globalThis as unknown as { first: object }).first);
  expect(seen).toMatchObject({ space: 'model', wjDensity: 'compact' });
  // Had the snapshot been taken after the start, it would prove nothing about the first paint; the
  // marker must be absent or hold another value.
  expect(seen).not.toHaveProperty('vqStart', 'ok');
  // A scale of 1.25 on a root size of 10 px gives 12.5 px.
  expect(await app.page.evaluate(() => getComputedStyle(document.documentElement).fontSize)).toBe('12.5px');
});

test('a language kept on this device is there with the first text', async () => {
  // The record carries the version from package.json and translates a single key. The button
  // therefore turns German, while the heading, which has no entry, stays English.
  const kept = { ver: version, locale: 'de', strings: { 'home.open': 'Datei öffnen' } };
  const { page } = await openApp({
    prepare: (to) => to.addInitScript((record) => localStorage.setItem('wj-lang-kept:halvyn', record), JSON.stringify(kept)),
  });
  await page.getByRole('button', { name: 'Datei öffnen' }).waitFor();
  expect(await page.getByRole('heading', { level: 1 }).textContent()).toBe('Open a model or start a building');
  expect(await page.locator('html').getAttribute('lang')).toBe('de');
  expect(await page.locator('html').getAttribute('data-lang-hold')).toBeNull();
});

test('files dropped anywhere are taken in', async () => {
  const { page } = await openApp();
  await page.waitForSelector(started);
  await page.evaluate(() => {
    const data = new DataTransfer();
    data.items.add(new File(['ISO-10303-21;'], 'dropped.ifc'));
    // Both events share one DataTransfer, as in a real drag. They bubble so that listeners further
    // up hear them, and are cancelable so that a handler can stop the browser from opening the
    // file itself.
    for (const type of ['dragover', 'drop']) document.body.dispatchEvent(new DragEvent(type, { dataTransfer: data, bubbles: true, cancelable: true }));
  });
  await page.getByRole('status').filter({ hasText: 'dropped.ifc' }).waitFor();
});

test('settings change the page at once, are kept, and go back to their defaults', async () => {
  const { page } = await openApp();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByText('Model', { exact: true }).click();
  await page.getByText('Compact').click();
  await page.getByLabel('Interface size').selectOption('1.1');
  const look = () => page.evaluate(() => [document.documentElement.dataset.space, document.documentElement.dataset.wjDensity, document.documentElement.style.getPropertyValue('--shell-ui')]);
  await expect.poll(look).toEqual(['model', 'compact', '1.1']);
  // After a reload the attributes can only come from what was stored, which tells kept settings
  // from ones merely applied.
  await page.reload();
  await page.waitForSelector(started);
  expect(await look()).toEqual(['model', 'compact', '1.1']);

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Reset settings' }).click();
  // Without the exact match the name would also fit the button "Reset settings", as names match by
  // part otherwise.
  await page.getByRole('button', { name: 'Reset', exact: true }).click();
  await expect.poll(look).toEqual(['paper', undefined, '']);
});

test.each(['paper', 'model'] as const)('start screen and settings have no barrier in %s', async (space) => {
  const { page } = await openApp({ space });
  await page.waitForSelector(started);
  // The library's source is run as a script in the page and leaves a global axe there, which the
  // function below calls.
  await page.evaluate(axe.source);
  const barriers = () =>
    page.evaluate(async () => {
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run();
      return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 120)}`));
    });
  expect(await barriers()).toEqual([]);
  await page.getByRole('button', { name: 'Settings' }).click();
  // Hidden content is mostly passed over by the check, so each tab is opened and looked at in
  // turn.
  for (const name of ['General', 'Halvyn', 'Units']) {
    await page.getByRole('tab', { name }).click();
    expect(await barriers()).toEqual([]);
  }
});
