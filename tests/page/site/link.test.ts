/// The site design of the civil engineers: a package opened while nothing is open makes a model with its ground. The next
/// revision changes a plot that was changed here, too: a person settles it, takes the rest as one step, and asks for the
/// own plot, which the revision after that brings.

import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { SitePackage } from '../../../bim/site/link/package';
import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';
import { heightIn } from './ground';
import { ring, sitePackage, writePackage } from './site-package';

/// The other application shares the browser's database.
const leave = ({ page }: Drawing, pkg: SitePackage) =>
  page.evaluate(
    (given) =>
      new Promise<void>((done, fail) => {
        // No upgrade handler is given, so the database and its stores must exist before this runs.
        // On a missing database, open would make an empty one and the transaction below would
        // throw.
        const request = indexedDB.open('orvane-site-link', 1);
        request.onerror = () => fail(request.error!);
        request.onsuccess = () => {
          const change = request.result.transaction('package', 'readwrite');
          // The key is built from the link alone, without the revision, so a later package of the
          // same link replaces the one before it.
          change.objectStore('package').put(given, `${given.link} ferrowen`);
          // Waits for the whole transaction, not just the put, so that the package is committed
          // before the page hears of it. IndexedDB sends no event for a write; the focus event
          // plays the person coming back to this window.
          change.oncomplete = () => {
            request.result.close();
            dispatchEvent(new Event('focus'));
            done();
          };
        };
      }),
    pkg,
  );

/**
 * The part of a stored request that the test reads. The records are cast to it unchecked, so a
 * field renamed in the store shows up only as undefined here.
 */
interface Request {
  id: string;
  at: string;
  baseHash: string;
  set: { boundary: [number, number][] };
}

const requests = ({ page }: Drawing) =>
  page.evaluate(
    () =>
      new Promise<Request[]>((done, fail) => {
        const request = indexedDB.open('orvane-site-link', 1);
        request.onerror = () => fail(request.error!);
        request.onsuccess = () => {
          // Without a mode the transaction is read-only, so looking at the requests can't change
          // them.
          const all = request.result.transaction('change').objectStore('change').getAll();
          all.onsuccess = () => done(all.result as Request[]);
        };
      }),
  );

test('a site comes from another application, and both sides keep in step', async () => {
  const file = join(dirname(await emptyHouse()), 'valley.wjsitelink.json');
  await writePackage(file, sitePackage());
  const app = await draw(file);
  const { page, press } = app;
  const ground = () => heightIn(app, 0, 0);
  await expect.poll(ground).toBe(0);
  expect(await page.evaluate(() => halvynApp.cur()!.model.storeys.length)).toBe(1);

  // here the plot grows by its corner in the north-east
  await page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  // The view must hold all that is clicked or dragged below, up to the new corner at 26 m east and
  // 24 m north.
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -32_000, y0: -26_000, x1: 44_000, y1: 30_000 }));
  // The points are compared with toBe, which works only because the property comes over as a plain
  // value; an array would be a new object on each read.
  const plotCorner = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().readPset(halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCSITE')[0], 'Orvane_Site')!.Points);
  await app.click(0, -20_000);
  await page.getByText('Setback, side 4').waitFor();
  const before = await plotCorner();
  await app.drag([20_000, 20_000], [26_000, 24_000]);
  await expect.poll(plotCorner).not.toBe(before);
  const own = await plotCorner();

  // there it gives way to the lane, the ground rises, and a pond is new
  const plot = (boundary: unknown) => ({ id: 'plot:12', kind: 'plot', name: 'Plot 12', data: { boundary } });
  const pond = { id: 'region:pond', kind: 'region', name: 'Pond', data: { use: 'water', depth: 1, boundary: ring(25, 0, 34, 9) } };
  // Packages are in metres and the plan in millimetres: a lift of 0.5 must show as 500 in the
  // ground's height.
  await leave(app, sitePackage({ rev: 2, lift: 0.5, objects: [plot(ring(-20, -16, 20, 20)), pond] }));
  const bar = page.getByRole('status').filter({ hasText: 'Ferrowen has a new site' });
  await bar.waitFor();
  expect(await bar.textContent()).toMatch(/3 changed, 1 new, 0 removed.*Plot 12 was changed here, too/);
  // News of a revision alone changes nothing in the model; the ground stays at 0 until Update is
  // pressed.
  expect(await ground()).toBe(0);
  await app.look('site-link-bar');
  await bar.getByRole('button', { name: 'Settle…' }).click();
  const card = page.getByRole('region', { name: 'Site link' });
  await card.getByText('Changed here and by Ferrowen').waitFor();
  await app.look('site-link-card');
  // Where both sides changed the plot, the own one is chosen beforehand. Update then raises the
  // ground to 500 but must leave the plot's points as they were dragged.
  expect(await card.getByRole('button', { name: 'Ours' }).getAttribute('aria-pressed')).toBe('true');
  await card.getByRole('button', { name: 'Update' }).click();
  await expect.poll(ground).toBe(500);
  await expect.poll(plotCorner).toBe(own);
  // One undo and one redo carry the ground from 500 to 0 and back, so the update has to be a
  // single step.
  await press('Control+z');
  await expect.poll(ground).toBe(0);
  await press('Control+y');
  await expect.poll(ground).toBe(500);

  // the own plot is asked for, and comes with the next revision
  await card.getByRole('button', { name: 'Ask Ferrowen' }).click();
  await card.getByText('Asked for on').waitFor();
  await app.look('site-link-asked');
  const [{ id, at, set, baseHash }] = await requests(app);
  // The request names the plot it builds on by the hash of Ferrowen's revision 2, not by that of
  // the own plot. The expected hash comes from a package without that revision and lift, so it
  // must depend on the object alone.
  expect([id, baseHash]).toEqual(['plot:12', sitePackage({ objects: [plot(ring(-20, -16, 20, 20))] }).objects.find((each) => each.id === 'plot:12')!.hash]);
  // The reply repeats the id and time of the request it answers, and the plot takes the boundary
  // that was asked for. With both sides equal again, nothing is left to settle.
  await leave(app, sitePackage({ rev: 3, lift: 0.5, objects: [plot(set.boundary), pond], replies: [{ id, at, answer: 'accepted', note: '' }] }));
  await card.getByText('Revision 3 is there').waitFor();
  await card.getByRole('button', { name: 'Update' }).click();
  await expect.poll(() => card.getByText('In step').count()).toBe(5);
  await expect.poll(() => page.evaluate(() => halvynApp.cur()!.editor.revision)).toBeGreaterThan(0);
  await card.getByRole('button', { name: 'Close', exact: true }).click();
  await command(page, 'Site link', 'Site');
  await card.getByText('revision 3').waitFor();
  await press('Escape');
  await expect.poll(() => card.count()).toBe(0);
});
