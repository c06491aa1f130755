/// A detail drawn once and used everywhere: as a piece that changes wherever it stands, and as a view on a sheet.

import { execFileSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

// Saves a hatch as a named piece, places it twice, then widens the original and saves it again
// under the same name, which has to change the placed ones too. The hatch is then copied into a
// new drafting view, given a text, put on a sheet and exported as PDF. The scene shows the result
// of each step, and the PDF is read back as text where the machine can do that.
test('a hatched piece is placed twice and both change with it; a drafting view prints on a sheet', async () => {
  const { page, file, click, drag, to, type, press, look, run } = await draw(await emptyHouse());
  const done = async () => {
    for (let i = 0; i < 3; i++) await press('Escape');
  };
  /// The widths of what is drawn, by kind.
  const drawn = () =>
    page.evaluate(() =>
      halvynApp.ST.modelUi!.kit.pv.scene.drafting.map((item) => {
        const xs = item.lines.flatMap(([x0, , x1]) => [x0, x1]);
        // Left edge and width, such as "hatch 2000 600" for a hatch from 2000 to 2600. Sorting
        // makes the result independent of the order in the scene.
        return `${(item as { kind?: string }).kind} ${Math.round(Math.min(...xs))} ${Math.round(Math.max(...xs) - Math.min(...xs))}`;
      }).sort(),
    );
  // Works on what is selected, so the caller has to click the item first. The point given is the
  // one that later lands where the piece is placed.
  const save = async (name: string, at: [number, number]) => {
    await run('drafting.save-piece');
    await page.getByRole('group', { name: 'Options' }).getByRole('textbox', { name: 'Name' }).fill(name);
    await click(...at);
    await done();
  };
  await page.evaluate(() => {
    halvynApp.stage.show('plan');
    halvynApp.ST.modelUi!.kit.pv.fit({ x0: -500, y0: -500, x1: 7000, y1: 4000 });
  });

  await run('drafting.hatch');
  await page.locator('[data-option="shape"] select').selectOption('rect');
  await click(0, 0);
  await to(300, 300);
  await type('600;400');
  await done();
  await expect.poll(drawn).toEqual(['hatch 0 600']);
  await click(300, 200);
  await save('Insulated corner', [0, 0]);
  await run('drafting.piece');
  await click(2000, 0);
  await click(4000, 0);
  await done();
  await expect.poll(drawn).toEqual(['hatch 0 600', 'hatch 2000 600', 'hatch 4000 600']);

  // wider, and saved again under its name
  await click(300, 200);
  // A side moves only when both of its corners do: the two on the right each go 300 further, from
  // 600 to 900.
  await drag([600, 0], [900, 0]);
  await drag([600, 400], [900, 400]);
  await click(450, 200);
  // The other capitals are on purpose: the name still means the same piece, so the placed ones are
  // replaced and no second piece appears.
  await save('insulated CORNER', [0, 0]);
  await expect.poll(drawn).toEqual(['hatch 0 900', 'hatch 2000 900', 'hatch 4000 900']);
  await look('pieces');
  await press('Control+z');
  // The save is a step of its own. Undoing it returns the placed pieces to 600, while the original
  // keeps the 900 it was dragged to.
  await expect.poll(drawn).toEqual(['hatch 0 900', 'hatch 2000 600', 'hatch 4000 600']);
  await press('Control+Shift+z');

  // into a drafting view, which goes on a sheet
  await click(450, 200);
  await page.evaluate(() => void halvynApp.commands.execute('drafting.copy-to'));
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Corner');
  await dialog.getByRole('combobox', { name: 'Scale' }).fill('1:5');
  await dialog.getByRole('button', { name: 'Copy', exact: true }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.views!.now.dviews.map(({ name, scale }) => `${name} ${scale}`))).toEqual(['Corner 5']);
  // The text below must go into the new view, so its one copied item has to be on show before
  // anything is clicked.
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.S.callout === 'draft-1' && halvynApp.ST.modelUi!.kit.pv.scene.drafting.length === 1);
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -300, y0: -300, x1: 1200, y1: 800 }));
  await run('note.text');
  await click(100, 500);
  await dialog.getByRole('textbox').fill('Mineral wool');
  await press('Control+Enter');
  await done();
  await page.evaluate(() => void halvynApp.commands.execute('sheet.new'));
  await dialog.locator('[data-place="drafting:draft-1"]').click();
  await dialog.locator('.sheet-page').getByRole('button', { name: /^Corner/ }).waitFor();
  await page.waitForFunction(() => !document.querySelector('.sheet-page.waits'));
  await look('detail-on-sheet');
  // Not awaited here: the download has to be replaced before the button is pressed, and the
  // promise is fulfilled only afterwards. The bytes travel as base64, because the result has to
  // pass out of the page as plain data.
  const given = page.evaluate(
    () =>
      new Promise<string>((yes) => {
        halvynApp.host.download = async (data, name) => {
          yes(btoa(Array.from(data as Uint8Array, (byte) => String.fromCharCode(byte)).join('')));
          return name;
        };
      }),
  );
  await dialog.getByRole('button', { name: 'PDF' }).click();
  await writeFile(`${file}.pdf`, Buffer.from(await given, 'base64'));
  // Starts as the expected words, so that the last check also holds where pdftotext is not
  // installed; any other failure of the program is thrown.
  let words = 'Mineral wool';
  try {
    words = execFileSync('pdftotext', [`${file}.pdf`, '-'], { encoding: 'utf8' });
  } catch (error) {
    if ((error as { code?: unknown }).code !== 'ENOENT') throw error; // the machine has no such program
  }
  expect(words).toContain('Mineral wool');
});
