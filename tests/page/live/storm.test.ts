/// Four people draw, drag, delete and undo at random in real windows, while connections drop, windows are killed and the
/// relay is started again. It runs when `LIVE_STORM` says for how many seconds.

import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { IfcFile } from '../../../bim/ifc/model';
import { dangling } from '../../../bim/model/random-edits';
import { startLiveRelay } from '../../../host/live-relay';
import { newPerson } from '../harness';
import { draw, drawIn, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Unset gives 0 and a word gives NaN; runIf takes both as no, and the test is skipped.
 */
const SECONDS = Number(process.env.LIVE_STORM ?? 0);
const EVERY = 4000; // ms between two faults
const OFFLINE = /WebSocket/; // what a browser says when its relay is away

/**
 * A whole number from 0 to end - 1: below(3) is 0, 1 or 2.
 */
const below = (end: number) => Math.floor(Math.random() * end);
const later = (ms: number) => new Promise((done) => setTimeout(done, ms));

// The 400 seconds on top are for joining, settling and saving: a storm of 60 seconds may take 460.
test.runIf(SECONDS)('afterwards all windows show the same building, and its file is whole', { timeout: SECONDS * 1000 + 400_000 }, async () => {
  const options = { pages: new URL('../../../dist', import.meta.url).pathname, address: '127.0.0.1' };
  let relay = await startLiveRelay(options);
  // Kept because the invite link leads to this port, so a relay started later must listen on it
  // again.
  const { port } = relay;
  // Reads the variable when the test ends, so it closes the relay of the last restart and not the
  // first one.
  onTestFinished(() => relay.close());
  const lines = new Map<Page, () => void>(); // breaks the connection of a window

  const anna = await draw(await emptyHouse());
  // Replaces the contents of the array and not the array itself, so that whoever else holds it
  // sees the shortened list too.
  onTestFinished(() => void anna.errors.splice(0, Infinity, ...anna.errors.filter((error) => !OFFLINE.test(error))));
  const { page } = anna;
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').fill('Anna');
  await page.getByLabel('Relay').fill(`127.0.0.1:${port}`);
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  const errors: string[] = [];
  const join = async (name: string): Promise<Drawing> => {
    const context = await newPerson();
    const guest = await context.newPage();
    guest.on('pageerror', (error) => errors.push(`${name}: ${error.message} ${error.stack}`));
    // Set before the page is opened, since a route catches just the sockets made after it. Without
    // message handlers both directions pass through by themselves. A window that connects again
    // overwrites its entry, so a fault breaks the connection in use.
    await guest.routeWebSocket(/live\/relay/, (socket) => {
      const server = socket.connectToServer();
      lines.set(guest, () => void Promise.all([server.close(), socket.close()]));
    });
    await guest.goto(link);
    await guest.getByLabel('Your name').fill(name);
    await guest.getByRole('button', { name: 'Join', exact: true }).click();
    return drawIn({ ...anna, page: guest, context });
  };
  const people = [anna, ...(await Promise.all(['Ben', 'Cleo', 'Dan'].map(join)))];

  const until = Date.now() + SECONDS * 1000;
  // Looks up people[i] anew in each round, so the same loop goes on with the window that replaced
  // a killed one. Until then its actions fail with "closed", which is let pass; other failures are
  // kept for the end.
  const working = people.map(async (_, i) => {
    while (Date.now() < until) {
      // a window may be killed in the middle of anything
      await act(people[i]).catch((error) => /closed/.test(String(error)) || errors.push(String(error)));
      await later(below(150));
    }
  });
  // Taken in turn: cut a line, kill a window, restart the relay. 1 + below(3) is 1 to 3, so Anna
  // at 0, whose window shared the model and saves it at the end, is spared.
  const faults = [
    () => lines.get(people[1 + below(3)].page)?.(),
    async () => {
      const i = 1 + below(3);
      await people[i].page.close();
      people[i] = await join('Eva');
    },
    async () => {
      await relay.close();
      await later(below(3000));
      relay = await startLiveRelay({ ...options, port });
    },
  ];
  // A round begins with a wait of EVERY, so none starts in the last 4 seconds. With LIVE_STORM at
  // 4 or less there is no fault at all.
  for (let i = 0; Date.now() < until - EVERY; i++) {
    await later(EVERY);
    await faults[i % faults.length]();
  }
  await Promise.all(working);

  const settled = async (of: Page) => {
    await of.evaluate(() => halvynApp.models[0].settled?.());
    return of.evaluate(() => {
      const { api, mid } = halvynApp.models[0].ifc;
      const file = api.file(mid);
      // what was read says truth values in another way than what was written
      const said = (id: number) => JSON.stringify(file.params(id)).replace(/\{"enum":"([FT])"\}/g, (_, letter) => String(letter === 'T'));
      // Sorted by id, so that the order in which a window came to its entities makes no
      // difference.
      return file.ids().sort((a, b) => a - b).map((id) => `#${id} ${file.type(id)} ${said(id)}`);
    });
  };
  // For each of the three guests: the lines that the host lacks, then those that the guest lacks.
  // Comparing with empty lists makes a failure print the very lines that differ.
  await expect.poll(async () => {
    const [host, ...guests] = await Promise.all(people.map((each) => settled(each.page)));
    return guests.map((guest) => [guest.filter((line) => !host.includes(line)), host.filter((line) => !guest.includes(line))]);
  }).toEqual([[[], []], [[], []], [[], []]]);
  // No || 0 is needed here, because join writes -0 as "0". One distinct string among four windows
  // means that they show the same walls.
  const shown = (of: Page) => of.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map(Math.round).join()).sort());
  await expect.poll(async () => new Set((await Promise.all(people.map((each) => shown(each.page)))).map(String)).size).toBe(1);

  await anna.press('Control+s');
  const saved = new IfcFile(new Uint8Array(await readFile(anna.file)));
  expect([saved.errors, dangling(saved), errors]).toEqual([[], [], []]);
});

/// One thing that a person does in the plan.
async function act({ page, to }: Drawing): Promise<void> {
  const walls = await page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [a, b]));
  // Of eight equal chances one is undo, one redo, two draw, one deletes, two drag a wall by its
  // middle and one by its end. With no walls, 2 to 7 all draw.
  const what = below(8);
  if (what === 0) return page.keyboard.press('Control+z');
  if (what === 1) return page.keyboard.press('Control+y');
  const clickAt = async (x: number, y: number) => {
    await to(x, y);
    await page.mouse.down();
    await page.mouse.up();
  };
  if (what < 4 || !walls.length) {
    const [x, y] = [below(8) * 1000, below(8) * 1000 - 3000];
    await page.keyboard.press('w');
    await clickAt(x, y);
    // The second point is at least 1000 higher than the first, so no wall of zero length is asked
    // for.
    await clickAt(x + below(2) * 3000, y + 1000 + below(2) * 1000);
    await page.keyboard.press('Escape');
    return page.keyboard.press('Escape');
  }
  const [a, b] = walls[below(walls.length)];
  const middle = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as const;
  await clickAt(...middle);
  if (what === 4) return page.keyboard.press('Delete');
  const [x, y] = what < 7 ? middle : b;
  await to(x, y);
  await page.mouse.down();
  await to(x + 300, y + 300);
  // The offsets run from -1000 to 1000 in steps of 500 and may both be 0; the step of 300 before
  // makes sure that the mouse has moved while pressed.
  await to(x + (below(5) - 2) * 500, y + (below(5) - 2) * 500);
  await page.mouse.up();
}
