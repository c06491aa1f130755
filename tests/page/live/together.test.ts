/// Two people in one building: the second opens the invite link of the first in a browser of their own.

import { readFile } from 'node:fs/promises';
import type { Page, WebSocketRoute } from 'playwright-core';
import { expect, test } from 'vitest';
import { IfcFile } from '../../../bim/ifc/model';
import { newPerson } from '../harness';
import { draw, drawIn, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Start x and y, then end x and y, in whole millimetres.
 */
type End = [number, number, number, number];
/**
 * Sorted by the height of the start, since two windows may list the same walls in different order.
 * This lets the test take the lowest as the first and the highest as the last.
 */
const walls = (page: Page): Promise<End[]> =>
  page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map((mm) => Math.round(mm) || 0) as End).sort((one, other) => one[1] - other[1]));
const status = (page: Page) => page.locator('.message-line');

/**
 * The pointer gives the direction and the typed text the length. It aims 10 mm off the level, yet
 * the walls are expected level, from 0 to 4000.
 */
async function wall({ press, click, to, type }: Drawing, y: number) {
  await press('w');
  await click(0, y);
  await to(3000, y + 10);
  await type('4 m');
  await press('Escape');
  await press('Escape');
}

/// Moves the wall at a height by a typed length.
async function move({ page, press, click, to, type }: Drawing, y: number, by: number) {
  // Starts from no running command and no selection, so that what was picked before isn't moved
  // along. The clicks fall on x 2000, the middle of a wall from 0 to 4000. The pointer 900 above
  // gives the direction, the typed number the distance: 1500 is expected to move by 1500, not 900.
  await press('Escape');
  await page.evaluate(() => halvynApp.select([]));
  await page.evaluate(() => halvynApp.commands.execute('modify.move'));
  await click(2000, y);
  await click(2000, y);
  await to(2000, y + 900);
  await type(String(by));
  await press('Escape');
}

test('a guest joins by link; what one does the other sees; of two at one wall the first wins; undo takes back only own work', async () => {
  const anna = await draw(await emptyHouse());
  const { page } = anna;
  await wall(anna, 0);
  await wall(anna, 6000);
  // The heights are read back and not taken to be 0 and 6000; all later expectations count from
  // them.
  const [[, first], [, second]] = await walls(page);

  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').fill('Anna Berg');
  await anna.look('live-start');
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  // Eight characters name the session in the query. The 32 after the # stay in the browser, which
  // doesn't send that part with its request for the page.
  expect(link).toMatch(/^http:\/\/[\d.]+:\d+\/\?live=[0-9A-Z]{8}#[\w-]{32}$/);

  const context = await newPerson();
  const guest = await context.newPage();
  const errors: string[] = [];
  guest.on('pageerror', (error) => errors.push(String(error.stack)));
  guest.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  // Has to come before goto, or the page's socket would be open before it can be held back.
  const wire = await slowWire(guest);
  await guest.goto(link);
  await guest.getByLabel('Your name').fill('Ben');
  await guest.getByRole('button', { name: 'Join', exact: true }).click();
  const ben = await drawIn({ ...anna, page: guest, context });
  expect(guest.url()).not.toContain('live');
  await page.getByText('Ben', { exact: true }).waitFor();
  await anna.look('live-session');
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  await move(anna, first, 1500);
  await expect.poll(() => walls(guest)).toEqual([[0, first + 1500, 4000, first + 1500], [0, second, 4000, second]]);
  // Lies between the other two, at 1500 and 6000, so the wall that both move later is still the
  // last in the sorted list.
  await wall(ben, 3700);
  await expect.poll(async () => (await walls(page)).length).toBe(3);

  // each sees where the other is, and can go along
  await ben.click(2000, 3600);
  await guest.evaluate(() => (halvynApp.ST.viewer.view('front'), (halvynApp.stage.used = '3d')));
  await ben.to(1000, 3000);
  // True once one byte of the canvas isn't 0. A canvas that isn't there yet gives false, so the
  // poll goes on.
  const marks = (of: Page, pane: string) =>
    of.evaluate((name) => {
      const canvas = document.querySelector<HTMLCanvasElement>(`.${name} .wj-live-presence`);
      return canvas ? canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data.some((value) => value > 0) : false;
    }, pane);
  await expect.poll(async () => [await marks(page, 'plan-pane'), await marks(page, 'view3d-pane')]).toEqual([true, true]);
  await anna.to(3000, 5000);
  await expect.poll(() => marks(guest, 'plan-pane')).toBe(true);
  await anna.look('live-presence');
  await page.getByRole('button', { name: '2 people work on this model' }).click();
  await page.getByRole('menuitem', { name: 'Follow Ben' }).click();
  // where the first wall is seen: two windows may count their metres from other places
  const seen = (of: Page) => of.evaluate(() => Object.values(halvynApp.ST.viewer.screenOf(halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.wallsHere[0].id)!).map((px) => Math.round(px / 8)));
  // Steps of 8 pixels forgive small differences: 803 and 798 both give 100.
  await expect.poll(() => seen(page)).toEqual(await seen(guest));
  await anna.look('live-follow');
  await page.getByRole('button', { name: 'Stop following' }).click();

  // both at one wall, before either has heard of the other
  wire.hold();
  // Ben moves first, but his messages wait, so Anna's reach the relay before them and he hears
  // nothing of hers. After the release his 700 is refused and both windows stand at second + 300.
  // Without the hold he would have had the earlier claim.
  await move(ben, second, 700);
  await move(anna, second, 300);
  wire.release();
  await status(guest).getByText('Anna Berg').waitFor();
  await guest.screenshot({ path: 'test-results/live-refused.png' });
  const agreed = async () => (await walls(page)).at(-1)![1];
  expect(await agreed()).toBe(second + 300);
  // The expected side is read once, before the polling starts, so Anna's own window must have come
  // to rest by then; the check above sees to that.
  await expect.poll(() => walls(guest)).toEqual(await walls(page));

  // Takes back her 300 and leaves the wall that Ben drew, though both came after her first move.
  await anna.press('Control+z');
  await expect.poll(agreed).toBe(second);
  await expect.poll(() => walls(page)).toHaveLength(3);
  await expect.poll(() => walls(guest)).toEqual(await walls(page));
  // His refused move is no step to undo: this takes away the wall he drew, and 3 become 2.
  await ben.press('Control+z');
  await expect.poll(async () => (await walls(page)).length).toBe(2);

  // who changed what
  await ben.press('Control+y');
  await expect.poll(async () => (await walls(page)).length).toBe(3);
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await anna.look('live-changes');
  await page.getByRole('listitem').filter({ hasText: 'Ben' }).getByRole('button', { name: /changed/ }).click();
  // Clicking the change in the list has selected the one wall it concerns.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(1);
  await ben.press('Control+z');
  await expect.poll(async () => (await walls(page)).length).toBe(2);

  await anna.press('Control+s');
  const saved = new IfcFile(new Uint8Array(await readFile(anna.file)));
  expect([saved.errors, saved.ofType('IFCWALL', true).length]).toEqual([[], 2]);

  // the first leaves, and the session goes on from the other's window under the same link
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByRole('button', { name: 'End the session' }).click();
  await page.getByRole('button', { name: 'Leave it to the others' }).click();
  await status(guest).getByText('goes on from this window').waitFor();
  // Opened in Ben's context, so it shares his browser storage, but it joins as a person of its
  // own. The link still works although the window that made it has left.
  const third = await context.newPage();
  await third.goto(link);
  await third.getByLabel('Your name').fill('Cleo');
  await third.getByRole('button', { name: 'Join', exact: true }).click();
  const cleo = await drawIn({ ...anna, page: third, context });
  expect(await walls(third)).toEqual(await walls(guest));
  await wall(cleo, 5000);
  await expect.poll(async () => (await walls(guest)).length).toBe(3);
  // Anna's window is out of the session and keeps its two walls while the others go on to three.
  expect(await walls(page)).toHaveLength(2);
  expect(errors).toEqual([]);
});

/// Lets the test keep back what a page sends and hears.
async function slowWire(page: Page) {
  let held = false;
  const waiting: (() => void)[] = [];
  // Sends at once, or queues while held. Both directions share one queue, so the order among them
  // is kept.
  const pass = (run: () => void) => (held ? void waiting.push(run) : run());
  await page.routeWebSocket(/live\/relay/, (socket: WebSocketRoute) => {
    const relay = socket.connectToServer();
    // A handler ends the automatic forwarding of its side, so each message has to be passed on by
    // hand.
    socket.onMessage((message) => pass(() => relay.send(message)));
    relay.onMessage((message) => pass(() => socket.send(message)));
  });
  return {
    hold: () => void (held = true),
    release() {
      // Cleared before the queue is run, and all of it without a pause, so no new message can
      // overtake a waiting one. splice empties the queue, so a second hold starts afresh.
      held = false;
      for (const run of waiting.splice(0)) run();
    },
  };
}
