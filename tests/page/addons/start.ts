/// The application with its settings at hand, for tests of add-ons.

import { openApp } from '../harness';

/// Opens the application as a plain web page, with the sample house.
export async function startWithAddons(path = '?sample') {
  // Fixes the language before the page's own scripts run, on reloads too, since the tests find
  // buttons by their English text.
  const app = await openApp({ path, downloads: true, prepare: (page) => page.addInitScript("Object.defineProperty(navigator, 'language', { get: () => 'en-GB' })") });
  const { page } = app;
  const settings = page.getByRole('dialog', { name: 'Settings' });
  const ready = () => page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy && globalThis.wjAddons);
  // An empty path opens no model, and the wait for a level would run out.
  if (path) await ready();
  return {
    ...app,
    settings,
    ready,
    async openSettings() {
      await page.getByRole('button', { name: 'Settings', exact: true }).click();
      await settings.getByRole('tab', { name: 'Add-ons', exact: true }).click();
    },
    // Set trust for a package without a signature: the application then asks, and the answer is
    // given here.
    async install(text: string, trust = false) {
      const chooser = page.waitForEvent('filechooser');
      await settings.getByRole('button', { name: 'Install an add-on' }).click();
      await (await chooser).setFiles({ name: 'some.addon', mimeType: '', buffer: Buffer.from(text) });
      if (trust) await page.getByRole('button', { name: 'Install it' }).click();
    },
    // Waits for the model and the add-on loader, so a test can go on at once.
    async reload() {
      await page.reload();
      await ready();
    },
  };
}

/// A package of one module.
export const packed = (id: string, code: string) => {
  // The id serves as the name, so tests can look for it in Settings and in steps.
  const manifest = { id, name: id, version: '1', entry: 'main.js', api: 1 };
  const files = { 'addon.json': JSON.stringify(manifest), 'main.js': code };
  // Files are base64, as in a signed package, but there is no signature.
  return JSON.stringify({ format: 'wj-addon', version: 1, manifest, files: Object.fromEntries(Object.entries(files).map(([path, text]) => [path, Buffer.from(text).toString('base64')])) });
};
