/// The take-off goes to the suite's take-off application, which is played by a small page here: it lists the wall area
/// that the quantities panel shows.

import { expect, test } from 'vitest';
import { command, showPanel } from '../harness';
import { site } from '../building/build';

/**
 * A page that takes the place of the other application. It reads the id from its address and looks
 * in the shared database for the file under it, again every 100 ms until it is there, since the
 * page may open before the file is written. Each item becomes 'category|name|area', or the number
 * of pieces where there is no area.
 */
const STAND_IN = `<!doctype html><title>Take-off</title><ul></ul><script>
const id = new URLSearchParams(location.search).get('handoff');
const ask = indexedDB.open('orvane-handoff');
ask.onsuccess = function look() {
  const get = ask.result.transaction('files').objectStore('files').get(id);
  get.onsuccess = async () => {
    if (!get.result) return setTimeout(look, 100);
    const { items } = JSON.parse(await get.result.file.text());
    document.querySelector('ul').innerHTML = items.map(({ category, name, measures }) => '<li>' + [category, name, measures.A ?? measures.N].join('|') + '</li>').join('');
  };
};
</script>`;

test('the take-off application lists the wall area of the quantities panel', async () => {
  const { page, context, click, press, see, tool } = await site();
  // The route is set on the whole context, because the application opens in a page of its own that
  // a route on this page would not cover.
  await context.route('**/takeoff.html*', (route) => route.fulfill({ contentType: 'text/html', body: STAND_IN }));
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await tool('Wall');
  // Three points give two walls that meet in a corner, 4000 and 3000 long.
  for (const [x, y] of [[0, 0], [4000, 0], [4000, 3000]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  // The address and the name of the application are read from data attributes of the document. The
  // address has to fit the route above.
  await page.evaluate(() => Object.assign(document.documentElement.dataset, { takeoffUrl: '/takeoff.html', takeoffApp: 'Numbral' }));
  // The wait for the new page starts together with the command. Begun after it, the wait could
  // miss a page that opens quickly.
  const [other] = await Promise.all([context.waitForEvent('page'), page.evaluate(() => void halvynApp.commands.execute('model.takeoff'))]);
  await other.locator('li').first().waitFor();
  // The name in the middle is not needed, so it is skipped. The first line of the list must be the
  // one of the walls.
  const [category, , area] = (await other.locator('li').first().textContent())!.split('|');
  expect(category).toBe('walls');
  await other.close();

  await command(page, 'Quantities', 'Model');
  await showPanel(page, 'Quantities');
  const shown = page.locator('.quantities tfoot, .quantities table').first();
  // The area is rounded to two places and written without closing zeros, so 16.804 would be looked
  // for as 16.8. Both figures come from the same walls by different ways, and must agree.
  await expect.poll(() => shown.textContent()).toContain(String(Math.round(Number(area) * 100) / 100));
});
