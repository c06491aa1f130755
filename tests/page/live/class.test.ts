/// A class: a pupil works on a copy, the teacher looks into it, and helps.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { newPerson } from '../harness';
import { draw, drawIn, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Counts what one page holds on the storey it shows; called for different pages, it tells the
 * copies apart.
 */
const count = (page: Page) => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.length);

/**
 * The pointer only gives the direction, and the typed length makes the wall 4 m long. Each call
 * needs a `y` of its own, so that the walls do not lie on each other.
 */
async function wall({ press, click, to, type }: Drawing, y: number) {
  await press('w');
  await click(0, y);
  await to(3000, y + 10);
  await type('4 m');
  await press('Escape');
  await press('Escape');
}

test('the teacher looks into a pupil’s copy, cannot edit it, and helps', async () => {
  const teacher = await draw(await emptyHouse());
  const { page } = teacher;
  // Drawn before sharing, so the pupil's copy starts with this wall; that is why Ben has two after
  // drawing one.
  await wall(teacher, 0);
  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').fill('Ms Berg');
  await page.getByText('For a class:').click();
  await page.getByRole('button', { name: 'Share the model' }).click();
  // the code is read out; people type it with blanks and in small letters
  const spoken = page.getByText('Or read it out:');
  await spoken.waitFor();
  // The address ends at the first blank, while the code may have blanks inside, which are kept for
  // typing it later.
  const [, address, code] = /open (\S+) and type ([\w ]+)/.exec((await spoken.textContent())!)!;

  const context = await newPerson();
  const errors: string[] = [];
  const open = async (address: string) => {
    const opened = await context.newPage();
    // Gathers the errors of each page opened here, the pupil's and the one that looks in, for the
    // check at the end.
    opened.on('pageerror', (error) => errors.push(String(error.stack)));
    opened.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
    await opened.goto(address);
    return opened;
  };
  const desk = await open(`http://${address}`);
  // Four characters without the blank, so it has to be refused before a real code is tried.
  await desk.getByLabel('Code').fill('AB1 2');
  await desk.getByRole('button', { name: 'Join', exact: true }).click();
  await desk.getByText('A code has seven letters').waitFor();
  await desk.getByLabel('Code').fill(code.toLowerCase());
  await desk.getByLabel('Your name').fill('Ben');
  await desk.getByRole('button', { name: 'Join', exact: true }).click();
  // Takes over what the teacher's drawing has and puts in the pupil's page and context, so that
  // the same helpers act on the copy.
  const ben = await drawIn({ ...teacher, page: desk, context });
  await ben.see();
  await wall(ben, 4000);
  expect(await count(desk)).toBe(2);

  // what a pupil does is theirs; the teacher sees how far they are, and the way in
  const row = page.getByRole('listitem').filter({ hasText: 'Ben' });
  await row.getByText('1 step').waitFor();
  await row.locator('img').waitFor();
  await teacher.look('live-class');
  // Read after the row has reported Ben's step: the news of it has arrived, but his wall has not
  // entered the teacher's model.
  expect(await count(page)).toBe(1);

  const into = await open((await row.getByRole('link', { name: 'Look in' }).getAttribute('href'))!);
  const looking = await drawIn({ ...teacher, page: into, context });
  await looking.see();
  await into.getByText('You look at the copy of Ben').waitFor();
  expect(await count(into)).toBe(2);
  await into.screenshot({ path: 'test-results/live-look-in.png' });
  await wall(looking, 2000);
  // Drawing while only looking must change nothing, neither in this page nor at Ben's desk.
  expect([await count(into), await count(desk)]).toEqual([2, 2]);

  await into.getByRole('button', { name: 'Help', exact: true }).last().click();
  await into.getByText('You work in the copy of Ben').waitFor();
  await desk.getByText('Ms Berg helps you now.').waitFor();
  await wall(looking, 2000);
  // The same wall as before now goes through, and it has to reach Ben's page from another one,
  // hence the poll. Two walls and this one make three.
  await expect.poll(() => count(desk)).toBe(3);
  await desk.screenshot({ path: 'test-results/live-helped.png' });
  expect(await count(page)).toBe(1);
  expect(errors).toEqual([]);
});
