/// How views are drawn, as a person sets it: by hand, with other pens, the structure alone, and what is new or goes.
/// The folder that PAGES names is tested instead of the last build.

import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { draw, type Drawing } from '../plan/draws';

/**
 * Never written to: each test works on a copy, and this one is what the saved file is compared
 * with.
 */
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

/**
 * Each call makes a new folder, so the tests don't see each other's saved settings; it is removed
 * when the test ends.
 */
async function ownHouse(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'looks-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  await copyFile(house, file);
  return file;
}

function looksOf({ page, press }: Drawing) {
  // The field is the name of a data attribute: set('pen-color', …) looks for [data-pen-color].
  const set = async (field: string, value: string) => page.locator(`.look-form [data-${field}]`).selectOption(value);
  return {
    set,
    open: () => page.getByRole('button', { name: 'How this view is drawn' }).click(),
    close: () => press('Escape'),
    async work(row: string, value: string) {
      const section = page.locator('details[data-section="work"]');
      await section.waitFor({ state: 'attached' });
      // A click on the summary toggles the section, so one that is already open must not be
      // clicked.
      if (!(await section.evaluate((each) => (each as HTMLDetailsElement).open))) await section.locator('summary').click();
      await section.getByRole('combobox', { name: row, exact: true }).selectOption(value);
    },
    /// What the plan on the page draws: its walls by how they look, and the hand.
    plan: () =>
      page.evaluate(() => {
        const { scene } = halvynApp.ST.modelUi!.kit.pv;
        // One string for each wall, its parts in a fixed order: a faded wall to be demolished with
        // a red pen gives "pale demolish layer-red", a plain one gives "".
        const looks = scene.walls.map(({ faded, phase, pen }) => [faded ? 'pale' : '', phase ?? '', pen?.color ?? ''].filter(Boolean).join(' '));
        // Counts the walls of each look under a key of its own. Plain walls have no key and count
        // just in walls, so 8 walls with 4 faded give walls: 8, pale: 4. As toEqual compares all
        // keys, an unexpected look fails too.
        return { hand: scene.hand?.name.split(' ')[0] ?? '', walls: looks.length, ...Object.fromEntries(looks.filter(Boolean).map((look) => [look, looks.filter((each) => each === look).length])) };
      }),
  };
}

test('a plan is drawn by hand, with red walls, or with the structure alone; it all comes back from the saved file', async () => {
  const file = await ownHouse();
  const app = await draw(file);
  const { page, click, press, look } = app;
  const { set, open, close, work, plan } = looksOf(app);
  await expect.poll(async () => (await plan()).walls).toBe(8);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);

  await click(150, 900); // an outer wall
  // One wall is clicked, but the setting goes to its whole type: four of the eight walls then
  // count as structure. Fading leaves 8 with 4 pale, hiding leaves 4.
  await work('All of this type', 'true');
  await press('Escape');
  await open();
  await set('structure', 'fade');
  await expect.poll(plan).toEqual({ hand: '', walls: 8, pale: 4 });
  await set('structure', 'hide');
  await expect.poll(plan).toEqual({ hand: '', walls: 4 });
  await set('structure', 'off');
  await set('pen-color', 'layer-red');
  // Taken after the structure has been switched off, so that the difference below covers the pen
  // and the hand alone.
  const before = await steps();
  await page.locator('[data-pen-apply]').click();
  await expect.poll(plan).toEqual({ hand: '', walls: 8, 'layer-red': 8 });
  await set('hand', 'pencil');
  await expect.poll(plan).toEqual({ hand: 'pencil', walls: 8, 'layer-red': 8 });
  // One step for the pen on all eight walls and one for the hand, which is why a single undo takes
  // away the pencil and leaves the red.
  expect((await steps()) - before).toBe(2);
  await look('looks-plan');
  await close();

  await press('Control+z');
  await expect.poll(plan).toEqual({ hand: '', walls: 8, 'layer-red': 8 });
  // Brings the pencil back before saving, since the file is searched for it.
  await press('Control+y');
  await press('Control+s');
  await expect.poll(async () => (await readFile(file, 'utf8')).includes('pencil')).toBe(true);
  // Opened again from the file in a new window, so nothing can come from the memory of the first.
  const again = looksOf(await draw(file));
  await expect.poll(again.plan).toEqual({ hand: 'pencil', walls: 8, 'layer-red': 8 });
  // lines that nothing touched are as they were
  const lines = new Set((await readFile(file, 'utf8')).split('\n'));
  // Each entity line of the sample must be found unchanged in the saved file. New lines are
  // allowed, and the order isn't compared.
  expect((await readFile(house, 'utf8')).split('\n').filter((line) => line.startsWith('#') && !lines.has(line))).toEqual([]);
});

test('demolition and new work show in plans and sections; a template hands the settings on', async () => {
  const app = await draw(await ownHouse());
  const { page, click, press, look } = app;
  const { set, open, close, work, plan } = looksOf(app);
  await expect.poll(async () => (await plan()).walls).toBe(8);
  await click(5200, 3000); // an inner wall, and the one beside it
  await work('Phase', 'demolish');
  await click(7300, 3000);
  await work('Phase', 'new');
  await press('Escape');
  await open();
  await set('phases', 'result');
  // Eight walls less the one that goes; the new one is there.
  await expect.poll(plan).toEqual({ hand: '', walls: 7, new: 1 });
  await set('phases', 'demo');
  // Just the wall that goes, in red.
  await expect.poll(plan).toEqual({ hand: '', walls: 1, 'demolish layer-red': 1 });
  await set('phases', 'new');
  // All eight: the wall that goes is faded as well as red, and the new one keeps its mark.
  await expect.poll(plan).toEqual({ hand: '', walls: 8, new: 1, 'pale demolish layer-red': 1 });
  // Set before the template is saved, so that it can be recognised on the other storey.
  await set('hand', 'ink');
  await close();

  // the plan's settings as a template, which the next storey follows
  const range = async (name: string) => {
    await page.locator('[data-pb-plan]').filter({ hasText: name }).first().click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'View range and look…', exact: true }).click();
  };
  await range('Ground floor');
  await page.getByLabel('Name of a new template').fill('Conversion');
  await page.getByRole('button', { name: 'Save as template' }).click();
  await press('Escape');
  await range('Upper floor');
  await page.getByLabel('Follows').selectOption('Conversion');
  await page.getByRole('button', { name: 'Apply', exact: true }).click();
  await page.getByRole('tab', { name: 'Upper floor', exact: true }).click();
  // Nobody has set ink on this storey; it can come just from the template.
  await expect.poll(async () => (await plan()).hand).toBe('ink');
  await open();
  // A plan that follows a template doesn't let its hand be set on its own.
  await expect.poll(() => page.locator('.look-form [data-hand]').isDisabled()).toBe(true);
  await close();

  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();
  await page.getByRole('treeitem', { name: /^Sections/ }).click();
  // Two points at the same x give a section straight across the house, from y -3500 to 9500.
  await click(6000, -3500);
  await click(6000, 9500);
  // Without a view this gives 0, so the poll waits until the section is drawn and cuts something.
  const cuts = () => page.evaluate(() => halvynApp.ST.drawing!.view?.cuts.length ?? 0);
  const lines = (): Promise<number> => page.evaluate(() => halvynApp.ST.drawing!.view?.lines.length ?? 0);
  await expect.poll(cuts).toBeGreaterThan(3);
  // Taken once the cuts are there, as the measure for the last step.
  const all = await lines();
  await open();
  await set('phases', 'demo');
  await expect.poll(cuts).toBe(0); // the section lies beside the wall that goes
  // With nothing cut, the wall is still seen beyond the section, so the drawing isn't empty.
  expect(await lines()).toBeGreaterThan(0);
  await set('phases', 'new');
  // Showing old and new together brings back as many lines as before the phases were set.
  await expect.poll(lines).toBe(all);
  await set('hand', 'pencil');
  await look('looks-section');
});
