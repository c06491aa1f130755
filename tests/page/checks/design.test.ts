/// What the design checks say of a house that is drawn, as it is being drawn.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

// The house must start without any problem, otherwise what is found after the deletion could not
// be put down to the missing doors.
test('a room that loses its only door is told in the panel and among the problems, until that is undone', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  // The sample loads by itself, so the test waits until the app is there, has a model and is no
  // longer busy.
  await page.waitForFunction(() => typeof halvynApp !== 'undefined' && halvynApp.models.length > 0 && !halvynApp.ST.busy);
  await command(page, 'Design', 'Check');
  await page.getByText('every room has a way in').waitFor();
  await page.getByText('No problems').waitFor();
  await app.look('design-none');

  // the doors of one storey's inner walls
  await page.evaluate(() => {
    const { model } = halvynApp.models[0];
    // The pattern takes classes that begin with IfcDoor, whatever follows. The doors of the whole
    // model are selected, the outer ones too, so both the building and its rooms lose their way
    // in.
    halvynApp.select([...model.classOf].filter(([, cls]) => /^IfcDoor/.test(cls)).map(([id]) => model.keyBase + id));
  });
  await page.keyboard.press('Delete');
  await page.getByText('No way into the building').first().waitFor();
  // Several rooms are cut off at once, so more than two messages are expected.
  await expect.poll(() => page.getByText(/has no way in/).count()).toBeGreaterThan(2);
  await expect.poll(() => page.getByText('No problems').count()).toBe(0);
  await app.look('design-found');
  // The second Show button is used, and it has to select something in the viewer.
  await page.getByRole('button', { name: 'Show', exact: true }).nth(1).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBeGreaterThan(0);
  await app.look('design-shown');
  // The doors were deleted in one step, so one undo clears the messages without a new check being
  // asked for.
  await page.keyboard.press('Control+z');
  await page.getByText('every room has a way in').waitFor();
  await page.getByText('No problems').waitFor();
});

// The three rooms stand for three cases: one where the furniture works, one with a problem, and
// one that is furnished from a list.
test('furniture in a room, and where another piece fits', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  await page.waitForFunction(() => typeof halvynApp !== 'undefined' && halvynApp.models.length > 0 && !halvynApp.ST.busy);
  await command(page, 'Design', 'Check');
  await page.getByText('Furniture in a room', { exact: true }).first().click();
  const room = page.getByLabel('Room', { exact: true });
  await room.selectOption({ label: '1 Living room' });
  await page.getByText('All 2 pieces of furniture work here').waitFor();
  await page.getByRole('button', { name: 'Find a place' }).click();
  await page.getByText('It fits; the plan shows where').waitFor();
  await app.look('fit');
  // The same search is made with a piece 4800 wide, which no longer fits in the living room.
  // Leaving the field hands the width over first.
  await page.getByLabel('Width, mm', { exact: true }).fill('4800');
  await page.keyboard.press('Tab');
  await page.getByRole('button', { name: 'Find a place' }).click();
  await page.getByText('There is no place for it').waitFor();
  await room.selectOption({ label: '4 Study' });
  // The desk in the study lacks room in front, so the panel can no longer say that there are no
  // problems.
  await page.getByText(/Desk: room in front/).waitFor();
  await page.getByText('No problems').waitFor({ state: 'hidden' });

  // the study has its desk already
  await page.getByRole('button', { name: 'Furnish', exact: true }).click();
  // Furnishing counts what is already in the room, so here only one piece is added.
  await page.getByText('1 piece placed.').waitFor();
  await app.look('furnished-study');
  // The piece is taken back before the next room is furnished.
  await page.keyboard.press('Control+z');
  await room.selectOption({ label: '3 Hall' });
  // The use is set by hand, as a hall would not be furnished as a bedroom otherwise.
  await page.getByLabel('Furnish it as').selectOption('bedroom');
  await page.getByRole('button', { name: 'Furnish', exact: true }).click();
  await page.getByText(/pieces? placed/).waitFor();
  await app.look('furnished');
});

test.skipIf(!hasData)('furniture leaves a way through every room, until one asks for more', async () => {
  // Without the browser's own file picker the page falls back to a file input, and that is what
  // raises the filechooser event awaited below.
  const app = await start({ desktop: false, prepare: (each) => each.addInitScript('delete window.showOpenFilePicker') });
  const { page } = app;
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).first().click();
  await (await chooser).setFiles(join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc'));
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  await command(page, 'Design', 'Check');
  await page.getByText('Limits', { exact: true }).click();
  const way = page.getByLabel('Way past furniture', { exact: true });
  const tight = page.getByText(/Tight way in/).first();
  await expect.poll(() => tight.count()).toBe(0);
  // The limit is raised to 1100, so ways that were wide enough now count as tight. The check
  // answers when the field is left.
  await way.fill('1100');
  await page.keyboard.press('Tab');
  await tight.waitFor();
  await tight.scrollIntoViewIfNeeded();
  await app.look('living');
  // With 600 the message must go again, so it follows the limit in both directions.
  await way.fill('600');
  await page.keyboard.press('Tab');
  await tight.waitFor({ state: 'hidden' });
});
