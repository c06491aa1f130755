/// The site design of the civil engineers: a package opened while nothing is open makes a model with its ground; the next
/// revision waits in a bar, and Update takes it as one step.

import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';
import { heightIn } from './ground';
import { sitePackage, writePackage } from './site-package';

test('a site comes from another application and is kept in step with it', async () => {
  const file = join(dirname(await emptyHouse()), 'valley.wjsitelink.json');
  await writePackage(file, sitePackage());
  const app = await draw(file);
  const { page, press } = app;
  const ground = () => heightIn(app, 0, 0);
  await expect.poll(ground).toBe(0);
  expect(await page.evaluate(() => halvynApp.cur()!.model.storeys.length)).toBe(1);

  const next = sitePackage({ rev: 2, lift: 0.5, objects: [{ id: 'region:pond', kind: 'region', name: 'Pond', data: { use: 'water', depth: 1, ring: [[356_275, 5_645_400], [356_285, 5_645_400], [356_280, 5_645_410]] } }] });
  await page.evaluate(
    (pkg) =>
      new Promise<void>((done, fail) => {
        const request = indexedDB.open('orvane-site-link', 1);
        request.onerror = () => fail(request.error!);
        request.onsuccess = () => {
          const change = request.result.transaction('package', 'readwrite');
          change.objectStore('package').put(pkg, `${pkg.link} ferrowen`);
          change.oncomplete = () => done();
        };
      }),
    next,
  );
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  const bar = page.getByRole('status').filter({ hasText: 'Ferrowen has a new site' });
  await bar.waitFor();
  expect(await bar.textContent()).toContain('2 changed, 1 new, 0 removed');
  expect(await ground()).toBe(0);
  await bar.getByRole('button', { name: 'Show' }).click();
  await page.getByRole('dialog').getByText('Pond').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).last().click();
  await bar.getByRole('button', { name: 'Update' }).click();
  await expect.poll(ground).toBe(500);
  await expect.poll(() => bar.isVisible()).toBe(false);
  await press('Control+z');
  await expect.poll(ground).toBe(0);
  await press('Control+y');
  await expect.poll(ground).toBe(500);
  await command(page, 'Site link', 'Site');
  await page.getByRole('dialog').getByText('revision 2').waitFor();
  await press('Escape');

  // two neighbours come from a file of the surroundings, one of them is left out
  const ring = (x: number, y: number) => [[x, y], [x + 9, y], [x + 9, y + 12], [x, y + 12]];
  const around = JSON.stringify({ format: 'orvane-site-context', v: 1, attribution: ['© City survey'], items: [
    { id: 'b-1', kind: 'building', name: 'Mill Lane 3', ring: ring(-40, -15), height: 8.4 },
    { id: 'b-2', kind: 'building', name: 'Mill Lane 7', ring: ring(30, -15), height: null },
    { id: 'p-1', kind: 'parcel', name: 'Parcel 12', ring: [[-22, -20], [22, -20], [22, 20], [-22, 20]] },
  ] });
  await page.evaluate(async (text) => void halvynApp.host.deliver(await halvynApp.host.fromDrop([new File([text], 'valley.wjsite.json')])), around);
  await page.getByRole('dialog').getByText('6000 mm assumed').waitFor();
  await page.getByRole('dialog').getByLabel('Mill Lane 7').uncheck();
  await page.getByRole('dialog').getByLabel('Plot boundary').selectOption({ index: 1 });
  await page.getByRole('button', { name: 'Add to the model' }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWALL').length)).toBe(4);
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCSPACE').length)).toBe(0);
  expect(await page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.site' }).map(({ text }) => text))).toEqual([]);
});
