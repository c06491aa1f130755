/// The construction schedule that a file carries, on one of its days; saved as a table and opened again, it says the same.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

test.skipIf(!hasData)('the walls of a plan are waiting, in progress and built on the day that is picked', async () => {
  const app = await start({ files: [join(dataFolder, 'models/ifc4x3/construction-scheduling-task.ifc')] });
  const { page } = app;
  // There must be a current model and no work under way before the command is run, as the schedule
  // comes out of the opened file.
  await page.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('check.construction'));
  await page.getByText('Wall #2').first().waitFor();

  /// The colour of each element of the schedule, by name.
  const colours = () =>
    page.evaluate(() => {
      // Each entry becomes one text such as 'Wall #1 <colour>', and the list is sorted, so two
      // readings can be compared as a whole whatever order the map has. Without a colour map the
      // list is empty.
      return [...(halvynApp.ST.viewer.colorMap ?? [])].map(([key, colour]) => `${halvynApp.nameOf(key)} ${colour}`).sort();
    });
  // On this day the five elements fall into all three states: 2 built, 1 in progress and 2
  // waiting. That makes it a useful day for comparing colours.
  await page.locator('.fd-bar input[type="date"]').fill('2010-09-22');
  await page.getByText('2 built').waitFor();
  await page.getByText('1 in progress').waitFor();
  await page.getByText('2 waiting').waitFor();
  const painted = await colours();
  // The space after the name belongs to the match, so 'Wall #1' could not take the entry of a
  // 'Wall #10'. The slice then drops the name and that space: 7 + 1 characters for 'Wall #1'.
  const colourOf = (name: string) => painted.find((each) => each.startsWith(`${name} `))?.slice(name.length + 1);
  expect(painted).toHaveLength(5);
  // A set of size 1 means that both elements have the same colour. No colour value is written down
  // here, so the palette may change as long as the states stay apart.
  expect(new Set(['Slab #1', 'Wall #1'].map(colourOf)).size).toBe(1);
  expect(new Set(['Wall #3', 'Wall #4'].map(colourOf)).size).toBe(1);
  // One wall of each state is taken: built, in progress and waiting. Three different colours are
  // needed, which also rules out that names without an entry passed the two checks above.
  expect(new Set(['Wall #1', 'Wall #2', 'Wall #3'].map(colourOf)).size).toBe(3);
  await app.look('construction');

  // the desktop host would write into the person's folder
  await page.evaluate(() => void Object.assign(halvynApp.host, { download: (data: string, name: string) => Promise.resolve(Object.assign(window, { savedTable: data }) && name) }));
  await page.getByRole('button', { name: 'Save the schedule' }).click();
  await page.getByRole('menuitem', { name: 'As a table with links (CSV)' }).click();
  // The replaced download puts the table on the window and resolves to the name, because
  // Object.assign returns the window, which is truthy. The message is awaited before the table is
  // read back.
  await page.getByText('construction-scheduling-task links.csv is saved.').first().waitFor();
  // The saved text goes straight into the schedule's own open function, so no file chooser is
  // needed. The table has to come back as a schedule without help from the model file's own one.
  const opened = await page.evaluate(() => halvynFourD!.open('links.csv', (window as unknown as { savedTable: string }).savedTable));
  expect(opened).toBe(true);
  await page.getByText('This schedule is not kept in the project yet.').waitFor();
  // The same day is picked again, so the colours of the opened table can be held against those
  // read before saving.
  await page.locator('.fd-bar input[type="date"]').fill('2010-09-22');
  // Names and colours must all agree with the first reading. It is polled because the painting may
  // follow the change of date a little later.
  await expect.poll(colours).toEqual(painted);
  const names = () => page.locator('.fd-tasks tbody tr td:first-child').allInnerTexts();
  await expect.poll(names).toEqual(['Slab #1', 'Wall #1', 'Wall #2', 'Wall #3', 'Wall #4']);

  await page.getByRole('button', { name: 'Keep the schedule in the project' }).click();
  // The note has to leave the page, not just be hidden. Only then are the rows counted again, to
  // see that keeping the schedule lost none of its five tasks.
  await page.getByText('This schedule is not kept in the project yet.').waitFor({ state: 'detached' });
  expect(await names()).toHaveLength(5);
  await page.getByRole('button', { name: 'Play' }).click();
  await expect.poll(() => page.getByRole('button', { name: 'Play' }).count()).toBe(1);

  // a task that needs more than there is
  await page.getByLabel('What Wall #2 needs').click();
  // The name and the amount are parted by a colon, so this asks for two cranes. Wall #2 is the
  // task that is in progress on the picked day.
  await page.keyboard.type('Crane:2');
  await page.keyboard.press('Enter');
  // Several panels can have a button of this name. The hidden ones are left out and the last
  // visible one is taken.
  await page.getByRole('button', { name: 'More', exact: true }).filter({ visible: true }).last().click();
  await page.getByRole('menuitem', { name: 'Resources…' }).click();
  // The dialog is saved as it stands, with no amount typed, and the message below then counts one
  // crane as there.
  await page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click();
  // The need of 2 is more than the 1 there is, and the shortage is told with its first and last
  // day, here the same one.
  await page.getByText(/^Crane: 2 needed, 1 there, 2010-09-22 to 2010-09-22/).waitFor();
});

test.skipIf(!hasData)('the film of the schedule plays, and its last picture shows the whole building', async () => {
  const app = await start({ files: [join(dataFolder, 'models/ifc4x3/construction-scheduling-task.ifc')] });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('check.construction'));
  await page.getByText('Wall #2').first().waitFor();
  // The film arrives as a Blob and is kept on the window, where the next step in the page can
  // reach it. The promise still gives the name, as a finished download would.
  await page.evaluate(() => void Object.assign(halvynApp.host, { download: (data: Blob, name: string) => Promise.resolve(Object.assign(window, { savedFilm: data }) && name) }));
  await page.getByRole('button', { name: 'Film the building going up' }).click();
  // Only the end of the message is matched, so the name and the ending of the film's file do not
  // matter.
  await page.getByText(/is saved\.$/).first().waitFor();
  /// How much of the film's first picture is another one at its end.
  const length = await page.evaluate(async () => {
    const film = (window as unknown as { savedFilm: Blob }).savedFilm;
    const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(film), muted: true });
    // A picture can be drawn from the video only once its first frame is loaded. Drawn sooner, the
    // canvas would stay empty and the comparison would start from nothing.
    await new Promise((resolve) => (video.onloadeddata = resolve));
    // The current frame is shrunk to 64 × 64 points, which gives 64 · 64 · 4 = 16384 values. A new
    // canvas for each call keeps one picture from showing through in another.
    const look = () => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
      const context = canvas.getContext('2d')!;
      context.drawImage(video, 0, 0, 64, 64);
      return context.getImageData(0, 0, 64, 64).data;
    };
    const first = look();
    // A time behind the end is brought back to the end by the browser, so the length of the film
    // need not be known.
    video.currentTime = 1000;
    // A value counts as changed when it is more than 16 of 255 away, which leaves out small
    // differences from the film's compression. The function stays on the window, with the first
    // picture in its closure, so that it can be asked repeatedly while the seek is still going on.
    Object.assign(window, { filmChanged: () => look().filter((value, i) => Math.abs(value - first[i]) > 16).length / first.length });
    return film.size;
  });
  // What came back is the size of the film in bytes. The share of the picture that changed is
  // asked for separately below, where more than 0.003 of 16384 values means at least 50.
  expect(length).toBeGreaterThan(5000);
  // its end comes a moment after it was asked for; the building is small in it
  await expect.poll(() => page.evaluate(() => (window as unknown as { filmChanged(): number }).filmChanged())).toBeGreaterThan(0.003);
});
