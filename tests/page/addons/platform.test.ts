/// Add-ons in the running application: installed from a package, switched on and off, refused when they are not what
/// was signed, and without a trace when they fail.

import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { packAddon } from '../../../scripts/addon.js';
import { openApp } from '../harness';
import { packed, startWithAddons } from './start';

/**
 * Resolves beside this test, whatever directory the tests are started from.
 */
const here = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/// What add-ons can leave behind in the application.
const traces = (page: Page) =>
  page.evaluate(() => ({
    commands: halvynApp.commands.ids().filter((id) => id.includes(':') && !/^(scripts|visual-script):/.test(id)),
    groups: halvynApp.ribbon.tabs.find(({ id }) => id === 'addons')!.groups.map(({ id }) => id).filter((id) => !/^(scripts|visual-script):/.test(id)),
    panels: [...document.querySelectorAll('[data-addon-panel], [data-addon-section], [data-addon-settings]:not([data-dp-app])')].length,
    problems: halvynApp.problems.store.sources().filter(({ id }) => id.startsWith('addon.')).length,
  }));
/**
 * The ribbon group "addons" is there without any add-on, so it belongs to the empty state. The
 * commands and groups of scripts and node graphs are filtered out above.
 */
const NOTHING = { commands: [], groups: ['addons'], panels: 0, problems: 0 };

test('an add-on brings its tab, panel and command, writes one step, and goes without a trace', async () => {
  const { page, settings, openSettings, install, reload, look } = await startWithAddons();
  // Makes sure the empty state holds before anything is installed; otherwise the later comparisons
  // would prove little.
  expect(await traces(page)).toEqual(NOTHING);
  await openSettings();
  // Packs the folder as it stands, without a signature, so the installation has to be confirmed.
  await install((await packAddon(here('benches'))).text, true);
  await settings.getByText('It starts when the page is loaded again.').waitFor();
  await look('addons-installed');
  await reload();

  await page.getByRole('tab', { name: 'Add-ons', exact: true }).click();
  await page.getByRole('tab', { name: 'Benches' }).click();
  await page.getByText('No bench yet').waitFor();
  // Pairs each step with the name of its author, so a step written under another name would show.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label, by }) => `${by?.name}: ${label}`));
  await page.getByRole('button', { name: 'Add a bench' }).click();
  await page.getByText('1 bench', { exact: true }).waitFor();
  expect(await steps()).toEqual(['Garden benches: Add a bench']);
  await look('addons-bench');
  await page.getByRole('tab', { name: 'Properties' }).click();
  // The new bench was selected by its command, so its properties show without a click in the
  // model.
  await page.getByText('Seats').waitFor();
  await page.keyboard.press('Control+z');
  // One undo takes back the whole command, as the bench was written in one step.
  await expect.poll(steps).toEqual([]);

  // the file knows who wrote in it
  await page.getByRole('button', { name: 'Add a bench' }).click();
  // A bench has to be in the model again for the notice further down, which concerns projects that
  // an add-on has written in.
  await expect.poll(steps).toHaveLength(1);
  await openSettings();
  await look('addons-settings');
  const on = settings.getByRole('switch', { name: 'Switch on Garden benches' });
  await on.uncheck();
  // Polled, since the parts go some time after the switch is turned. The page is not loaded again.
  await expect.poll(() => traces(page)).toEqual(NOTHING);
  // Switching off must take effect at once, without asking for a reload.
  await expect.poll(() => settings.getByRole('button', { name: 'Reload the page' }).count()).toBe(0);
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list().map(({ text }) => text))).toContain('This project was worked on with the add-on “Garden benches”, which is switched off.');
  await on.check();
  // The notice goes as soon as the add-on is back. One bench is too few for the add-on's own
  // check, so the list is empty.
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list().length)).toBe(0);
  // Two marked parts are in the page again, so switching on needs no reload either.
  await expect.poll(async () => (await traces(page)).panels).toBe(2);
  await settings.getByRole('checkbox', { name: /use the tools of Garden benches/ }).check();
  // The box in Settings has to reach the tool hub, which decides by the add-on's id.
  await expect.poll(() => page.evaluate(() => globalThis.wjAddons!.loader.toolHub.granted('garden-benches'))).toBe(true);
});

test('what fails to start or registers a thing twice leaves nothing, and Settings says why', async () => {
  const { page, settings, openSettings, install, reload, look } = await startWithAddons();
  await openSettings();
  // Registers a command, a tab and two kinds of sections before it fails, so that there is
  // something to clear away. Each case below adds its own ending.
  const begin = "export function activate(api) { api.commands.add('one', () => {}); api.ui.panelTab({ id: 'p', title: 'Panel', render() {} }); api.ui.panelSection({ id: 's', title: 'Section', render() {} }); api.ui.settingsSection({ id: 'x' });";
  await install(packed('throws', `${begin} throw new Error('no licence'); }`), true);
  await settings.getByText('throws', { exact: true }).waitFor();
  // The same command id a second time is an error in itself, and ends the start just as a thrown
  // one does.
  await install(packed('twice', `${begin} api.commands.add('one', () => {}); }`), true);
  await settings.getByText('twice', { exact: true }).waitFor();
  await reload();
  // The reload closed the dialog, and only now have the add-ons tried to start.
  await openSettings();
  await settings.getByText('It did not start: no licence').waitFor();
  // The message names the call and the id, so an author can find the line.
  await settings.getByText('It did not start: commands.add: "one" is already added').waitFor();
  // What was registered before the error is gone as well, for both add-ons.
  expect(await traces(page)).toEqual(NOTHING);
  await look('addons-failed');
});

test('a signed package runs from an address that stays, and not with one byte changed', async () => {
  const { page, settings, openSettings, install, reload } = await startWithAddons();
  const signed = await readFile(here('greeting.addon'), 'utf8');
  const other = JSON.parse(signed);
  // Only one letter differs, Hello against Hallo, while the signature and the other files stay as
  // they were.
  other.files['words.js'] = Buffer.from("export const hello = 'Hallo';").toString('base64');
  await openSettings();
  // Installed without the confirming click: the package has to be refused before it comes to that.
  await install(JSON.stringify(other));
  await settings.getByText('its files are not those that were signed').waitFor();
  // The untouched package goes in without a confirmation, unlike the unsigned ones above.
  await install(signed);
  await settings.getByText('installed, signed').waitFor();
  // The status text holds the module's import.meta.url, so this returns the address that the
  // add-on ran from.
  const greet = async () => {
    await page.getByRole('tab', { name: 'Add-ons', exact: true }).click();
    await page.getByRole('button', { name: 'Greet' }).click();
    return (await page.getByText('Hello from').textContent())!;
  };
  await reload();
  const first = await greet();
  // The address has the add-on's id and 64 hexadecimal digits before the file name.
  expect(first).toMatch(/Hello from http.*\/wj-addons\/greeting\/[0-9a-f]{64}\/main\.js$/);
  await reload();
  // The same address after another load is what makes it one that stays.
  expect(await greet()).toBe(first);

  // somebody changes what is stored
  await page.evaluate(async () => {
    const { packages } = globalThis.wjAddons!.loader.options;
    const [pkg] = await packages.list();
    // Flips the lowest bit of the first byte and stores the package again, past the checks of an
    // installation. The next start has to notice it.
    pkg.files['words.js'][0] ^= 1;
    await packages.put(pkg);
  });
  await reload();
  await openSettings();
  await settings.getByText('its files are not those that were signed').waitFor();
  // A package that no longer matches its signature is listed in Settings but registers nothing.
  expect(await traces(page)).toEqual(NOTHING);
  await settings.getByRole('button', { name: 'Remove' }).click();
  await page.getByRole('dialog', { name: 'Remove Greeting?' }).getByRole('button', { name: 'Remove' }).click();
  await expect.poll(() => settings.getByText('Greeting', { exact: true }).count()).toBe(0);
});

test('the office decides once what new buildings start from', async () => {
  // The empty path opens no model, so startWithAddons does not wait for one. openSettings is not
  // used, as it would go to the tab for add-ons.
  const { page, settings, look } = await startWithAddons('');
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await settings.getByRole('tab', { name: 'Halvyn' }).click();
  await settings.getByLabel('Unit system').selectOption('Imperial');
  await settings.getByLabel('Height of a level, Imperial').fill('9');
  await settings.getByLabel('Height of a level, Imperial').press('Enter');
  await settings.getByRole('group', { name: 'Office defaults' }).scrollIntoViewIfNeeded();
  await look('addons-defaults');
  // After the reload the values can only come from storage, not from the page that they were typed
  // in.
  await page.reload();
  await page.getByRole('button', { name: 'New building' }).click();
  const dialog = page.getByRole('dialog', { name: 'New building' });
  await expect.poll(() => dialog.getByLabel('Lengths in').inputValue()).toBe('ftin');
  // The 9 was typed under Imperial and is read as feet, so the dialog starts with 9'.
  await expect.poll(() => dialog.getByLabel('Height of each').inputValue()).toMatch(/^9'/);
});

test('in the desktop window an add-on of several files runs from temporary addresses', async () => {
  // Calls openApp itself, as startWithAddons opens a plain web page; the wait for a ready model is
  // repeated for that reason.
  const { page } = await openApp({ path: '?sample' });
  const ready = () => page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy && globalThis.wjAddons);
  await ready();
  const { files, signature, manifest } = JSON.parse(await readFile(here('greeting.addon'), 'utf8'));
  // Hands the package straight to the loader, with no file dialog. Its files are base64 text but
  // the loader gets bytes: atob gives one character for each byte, and charCodeAt turns it into
  // its number.
  const done = await page.evaluate(
    (pkg) => globalThis.wjAddons!.loader.installPackage({ ...pkg, files: Object.fromEntries(Object.entries(pkg.files).map(([path, text]) => [path, Uint8Array.from(atob(text as string), (each) => each.charCodeAt(0))])) }),
    { files, signature, manifest },
  );
  expect(done).toEqual({ ok: true, id: 'greeting', reloadNeeded: true });
  await page.reload();
  await ready();
  await page.getByRole('tab', { name: 'Add-ons', exact: true }).click();
  await page.getByRole('button', { name: 'Greet' }).click();
  // The word comes from words.js, so the import between the two modules works from blob addresses
  // as well.
  await page.getByText('Hello from blob:').waitFor();
});
