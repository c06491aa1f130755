/// An architect's first sheet: a plan and an elevation at scale with a title block, kept in the file and printed as PDF.

import { execFileSync } from 'node:child_process';
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { unzlibSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { draw } from '../plan/draws';
import { given } from './given';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

/// What the pages of a PDF draw, as PDF text.
function drawn(pdf: Buffer): string {
  // Latin-1 gives one character per byte, so a match's position in the text is also its offset in
  // the buffer. Only streams whose dictionary ends with the length are found, and each is inflated
  // from just behind its header for exactly that many bytes; data that is not zlib would throw.
  return [...pdf.toString('latin1').matchAll(/\/Length (\d+) >>\nstream\n/g)]
    .map(({ index, 0: head, 1: length }) => Buffer.from(unzlibSync(pdf.subarray(index + head.length, index + head.length + Number(length)))).toString('latin1'))
    .join('\n');
}

/// What a program of the machine says of a PDF; nothing where the machine lacks it.
async function saidBy(pdf: Buffer, program: string, ...args: string[]): Promise<string | null> {
  // The argument `PDF` stands for the path of the written file and is replaced before the call;
  // the others go through as they are. The folder is removed when the calling test finishes.
  const folder = await mkdtemp(join(tmpdir(), 'pdf-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'sheet.pdf'), pdf);
  try {
    return execFileSync(program, args.map((arg) => (arg === 'PDF' ? join(folder, 'sheet.pdf') : arg)), { encoding: 'utf8' });
  } catch (error) {
    // ENOENT means that the program could not be started because it was not found. Other failures,
    // such as a non-zero exit code from a check, are thrown on and fail the test.
    if ((error as { code?: unknown }).code === 'ENOENT') return null;
    throw error;
  }
}

test('a sheet with a plan at 1:50 and an elevation is laid out, saved, reopened and printed', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'sheets-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  // The test saves into its file, so it works on a copy and the shared sample stays as it is.
  await copyFile(house, file);
  const { page, look, press } = await draw(file);
  // The dialog's name may change while it is open, so the pattern accepts a general name as well
  // as the sheet's number.
  const dialog = page.getByRole('dialog', { name: /Sheet|A-101/ });
  const placed = (name: RegExp) => dialog.locator('.sheet-page').getByRole('button', { name });

  await command(page, 'New sheet', 'Sheets');
  await dialog.getByLabel('Title', { exact: true }).fill('Ground floor and north elevation');
  await dialog.getByLabel('Drawn by').pressSequentially('M. Lind');
  await dialog.getByLabel('Paper').selectOption('a2');
  await dialog.locator('[data-place^="plan:"]').first().click();
  await dialog.getByLabel('Scale').fill('1:50');
  await dialog.getByLabel('Scale').press('Enter');
  // The button of a placed view carries its scale in its name, so waiting for it shows that the
  // entry was taken before the next view is placed.
  await placed(/^Ground floor.*1 : 50/).waitFor();
  await dialog.locator('[data-place="elevation:north"]').click();
  await dialog.getByLabel('Scale').fill('1:100');
  await dialog.getByLabel('Scale').press('Enter');
  await placed(/^North.*1 : 100/).waitFor();
  // The page keeps the class `waits` while it is not ready; its positions are measured only after
  // that class has gone.
  await page.waitForFunction(() => !document.querySelector('.sheet-page.waits'));
  await page.waitForFunction(() => !document.querySelector('.sheet-page.waits'));

  // the elevation is dragged away from the plan
  const drag = async (name: RegExp, dx: number, dy: number) => {
    const box = (await placed(name).boundingBox())!;
    // A2 on its side is 594 mm wide, so this is the number of screen pixels to a millimetre of
    // paper. A page shown 1188 pixels wide gives 2, and a move of 150 mm becomes 300 pixels.
    const mm = (await page.locator('.sheet-page').boundingBox())!.width / 594;
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    await page.mouse.move(x, y);
    await page.mouse.down();
    // Screen y grows downwards, so dy is subtracted and a positive value moves the view up the
    // sheet. The steps send moves in between, as a real drag would.
    await page.mouse.move(x + dx * mm, y - dy * mm, { steps: 8 });
    await page.mouse.up();
  };
  await drag(/^North/, 150, 40);
  await drag(/^Ground floor/, -130, 10);
  const place = async (name: RegExp) => (await placed(name).boundingBox())!;
  const before = await place(/^North/);
  // Bounding boxes are in screen pixels, so this distance is one of pixels and not of millimetres
  // on paper.
  expect(before.x).toBeGreaterThan((await place(/^Ground floor/)).x + 300);
  await dialog.getByRole('button', { name: 'Save sheet' }).click();
  await dialog.getByText(/is saved in the project/).waitFor();
  await look('sheet-editor');
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  // Saving the sheet put it into the project; this writes the project to the copied file, from
  // which the next page reads it.
  await press('Control+s');

  // opened anew, all is there
  const again = await draw(file);
  await again.page.getByRole('treeitem', { name: /^Sheets/ }).first().click();
  await again.page.getByRole('treeitem', { name: /^A-101/ }).dblclick();
  const north = again.page.getByRole('dialog').getByRole('button', { name: /^North.*1 : 100/ });
  await north.waitFor();
  // Zero digits allow a difference below half a pixel. The comparison holds only while both
  // dialogs show the page at the same size.
  expect((await north.boundingBox())!.x).toBeCloseTo(before.x, 0);
  const pdf = await given(again.page, () => again.page.getByRole('dialog').getByRole('button', { name: 'PDF' }).click());
  const words = await saidBy(pdf, 'pdftotext', '-layout', 'PDF', '-');
  // Without `pdftotext` the result is null and the words are not compared, so the test can also
  // run on a machine that lacks the program.
  for (const text of ['Living room', 'Kitchen', 'A-101', 'M. Lind', 'Sample house', '1 : 50']) if (words !== null) expect(words).toContain(text);
  const checked = await saidBy(pdf, 'qpdf', '--check', 'PDF');
  if (checked !== null) expect(checked).toContain('No syntax or stream encoding errors');
  // a line as long as the house is there, fifty times smaller
  const long = await again.page.evaluate(() => {
    // The extent in x over the corners of all walls, in millimetres of the model.
    const xs = halvynApp.ST.modelUi!.kit.pv.scene.walls.flatMap(({ poly }) => poly.map(([x]) => x));
    return Math.max(...xs) - Math.min(...xs);
  });
  // Finds runs of move and line operators, each `x y m` or `x y l`. Curves and other operators end
  // a run.
  const paths = drawn(pdf).matchAll(/^(?:[-\d.]+ [-\d.]+ [ml] )+/gm);
  const widths = [...paths].map(([path]) => {
    // Points become millimetres at 72 to the inch. A house of 10000 mm drawn at 1:50 is 200 mm on
    // paper, which stands in the PDF as about 566.93 points.
    const xs = [...path.matchAll(/([-\d.]+) [-\d.]+ [ml] /g)].map(([, x]) => (Number(x) * 25.4) / 72);
    return Math.max(...xs) - Math.min(...xs);
  });
  // Makes sure a real house was measured; with a length near zero, some tiny stroke could pass for
  // it in the next check.
  expect(long).toBeGreaterThan(5000);
  // One path as wide as the house is enough, within a hundredth of a millimetre on paper.
  expect(widths.some((width) => Math.abs(width - long / 50) < 0.01)).toBe(true);
});

test('a sheet carries notes, marks and a cloud of its own, and one step takes all of it back', async () => {
  const { page, look, press } = await draw(house);
  const dialog = page.locator('dialog.sheet-editor');
  const block = (name: string) => dialog.locator('.sheet-page').getByRole('button', { name });
  await command(page, 'New sheet', 'Sheets');
  await dialog.locator('[data-place^="plan:"]').first().click();
  await dialog.locator('.sheet-page').getByRole('button', { name: /^Ground floor/ }).waitFor();
  await page.waitForFunction(() => !document.querySelector('.sheet-page.waits'));
  for (const mark of ['Scale bar', 'North arrow', 'Table of revisions', 'Symbols']) {
    await dialog.getByRole('button', { name: mark }).first().click();
    await block(mark).waitFor();
  }
  await dialog.getByRole('button', { name: 'New notes …' }).click();
  const notes = page.getByRole('dialog', { name: 'New notes' });
  await notes.getByLabel('Name').fill('General');
  await notes.getByLabel('Text').fill('# General notes\n1. Sizes in {project.name} are in millimetres.\n2. Check all sizes on site.');
  await notes.getByRole('button', { name: 'Save notes' }).click();
  await block('General').waitFor();
  // The placeholder in braces must be replaced by the project's name on the sheet itself, not only
  // when it is printed.
  expect(await block('General').textContent()).toContain('Sizes in Sample house');
  await dialog.getByRole('button', { name: 'New calculation …' }).click();
  const calculation = page.getByRole('dialog', { name: 'New calculation' });
  await calculation.getByLabel('Name').fill('Parking');
  await calculation.getByLabel('Text').fill('# Parking\nRooms = [count IfcSpace]\nPlaces = ceil(Rooms / 4)');
  await calculation.getByRole('button', { name: 'Save calculation' }).click();
  // Label and result adjoin in the text without a space. A result of 3 from `ceil(Rooms / 4)`
  // means that nine to twelve spaces were counted.
  await expect.poll(() => block('Parking').textContent()).toContain('Places3');
  await dialog.getByRole('button', { name: 'Revision cloud' }).click();
  const { x, y } = (await page.locator('.sheet-page').boundingBox())!;
  await page.mouse.move(x + 300, y + 200);
  await page.mouse.down();
  await page.mouse.move(x + 420, y + 290, { steps: 5 });
  await page.mouse.up();
  await dialog.getByPlaceholder('What changed').fill('Door moved');
  await look('sheet-parts');
  await dialog.getByRole('button', { name: 'Save sheet' }).click();
  await dialog.getByText(/is saved in the project/).waitFor();
  // Reads the stored project and not the dialog. The expected counts are three marks and one own
  // note, although four marks were clicked and a calculation was made as well, so these two lists
  // do not count everything placed.
  const saved = () => page.evaluate(() => halvynApp.ST.views!.now.sheets.map(({ marks, ownNotes, clouds }) => [marks?.length, ownNotes?.length, clouds?.[0].note]));
  expect(await saved()).toEqual([[3, 1, 'Door moved']]);

  // what is changed and not saved is asked for
  await dialog.getByLabel('Title', { exact: true }).fill('Plan');
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  // Declining leaves the stored sheet as it was and adds no step of its own, so the undo that
  // follows meets the earlier save and removes the sheet with all its parts.
  await page.getByRole('dialog', { name: 'Save this sheet?' }).getByRole('button', { name: 'Don’t save' }).click();
  await press('Control+z');
  await expect.poll(saved).toEqual([]);
});

test('walls that one view draws thick and red print so, and all black through the monochrome table; a set is written in its order', async () => {
  const { page, look, press } = await draw(house);
  // `RG` sets an RGB stroke colour in a PDF. Each colour counts once however often it is set, and
  // where there is none the match is null, which makes an empty set.
  const colours = (pdf: Buffer) => new Set(drawn(pdf).match(/^[\d.]+ [\d.]+ [\d.]+ RG$/gm));
  const printView = async () => {
    await press('Control+p');
    const dialog = page.getByRole('dialog', { name: 'Print Ground floor' });
    // The preview must be drawn and no longer waiting before it is saved.
    await dialog.locator('.print-page:not(.waits) svg').waitFor();
    await look('print-view');
    return given(page, () => dialog.getByRole('button', { name: 'Save PDF' }).click());
  };
  await page.getByRole('button', { name: 'How this view is drawn' }).click();
  await page.locator('.look-form [data-pen-weight]').selectOption('4');
  await page.locator('.look-form [data-pen-color]').selectOption('layer-red');
  await page.locator('[data-pen-apply]').click();
  await page.keyboard.press('Escape');
  // Each attempt of the poll prints anew, so a change of pens that arrives late is still seen. The
  // one colour allowed is 201, 69, 60 out of 255, as 201 / 255 is 0.7882.
  await expect.poll(async () => [...colours(await printView())]).toEqual(['0.7882 0.2706 0.2353 RG']);

  await page.getByRole('tab', { name: 'Sheets', exact: true }).click();
  await command(page, 'Pens and print style');
  await page.locator('[data-ps-print]').selectOption('monochrome');
  // as a file of plot styles, which another office takes over
  const styles = await given(page, () => page.getByRole('button', { name: 'Save plot styles' }).click());
  // The saved styles travel into the page as base64 and are decoded there, then come back through
  // the file chooser under another name.
  await page.evaluate((data) => {
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    halvynApp.host.openFile = async () => [{ name: 'Office.ctb', bytes: async () => bytes } as never];
  }, styles.toString('base64'));
  await page.getByRole('button', { name: /^Plot styles from a file/ }).click();
  // The table is chosen as soon as it is read, under the file's name without its ending.
  await expect.poll(() => page.locator('[data-ps-print]').inputValue()).toBe('Office');
  await look('pens');
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
  // No RGB stroke colour may be left once the table read from the file is in force; the red of the
  // first print has to be gone.
  await expect.poll(async () => [...colours(await printView())]).toEqual([]);

  // two sheets, of which the set holds the second one first
  const dialog = page.locator('dialog.sheet-editor');
  for (const title of ['Ground floor', 'Upper floor']) {
    await page.getByRole('button', { name: 'New sheet', exact: true }).click();
    await dialog.getByLabel('Title', { exact: true }).fill(title);
    await dialog.locator('[data-place^="plan:"]').nth(title === 'Upper floor' ? 1 : 0).click();
    await dialog.getByRole('button', { name: 'Save sheet' }).click();
    await dialog.getByText(/is saved in the project/).waitFor();
    await dialog.getByRole('button', { name: 'Close' }).last().click();
  }
  // the upper floor goes where the ground floor stands
  const menuItem = (name: string) => page.getByRole('menuitem', { name, exact: true });
  const places = () => page.evaluate(() => halvynApp.ST.views!.now.sheets.map(({ views }) => views.map(({ x, y }) => [x, y])));
  await page.getByRole('treeitem', { name: /^A-101/ }).dblclick();
  const first = dialog.locator('.sheet-page').getByRole('button', { name: /^Ground floor/ });
  await first.waitFor();
  // The view is nudged before its place is saved, so that the two sheets do not agree merely
  // because both views were placed alike.
  await first.press('Shift+ArrowRight');
  await dialog.getByRole('button', { name: 'Places' }).click();
  await menuItem('Save these places …').click();
  await page.getByRole('dialog', { name: 'Save these places' }).getByLabel('Places').fill('Middle');
  await page.keyboard.press('Enter');
  await dialog.getByRole('button', { name: 'Save sheet' }).click();
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  await page.getByRole('button', { name: 'Same places on sheets …' }).click();
  const same = page.getByRole('dialog', { name: 'Same places on sheets' });
  await same.getByLabel(/A-102/).check();
  await same.getByRole('button', { name: 'Move the views' }).click();
  await same.getByText('Middle: one view moved.').waitFor();
  await same.getByRole('button', { name: 'Close' }).last().click();
  const [ground, upper] = await places();
  // Compares the positions of all views on each sheet; with one view on each, the upper floor must
  // stand exactly where the ground floor does.
  expect(upper).toEqual(ground);

  await page.getByRole('button', { name: 'Print sheets …' }).click();
  const sets = page.getByRole('dialog', { name: 'Sheets and sets' });
  await sets.getByRole('button', { name: 'New set' }).click();
  const rows = sets.getByRole('list', { name: 'Sheets of the set' }).getByRole('listitem');
  // The second row is dropped on the first, which turns the order of the set against the order of
  // the numbers.
  await rows.nth(1).dragTo(rows.nth(0));
  await expect.poll(() => rows.first().textContent()).toContain('A-102');
  const pdf = await given(page, () => sets.getByRole('button', { name: 'Write the set' }).click());
  const words = drawn(pdf);
  // The streams are joined in the order they have in the file, so the number that is found first
  // belongs to the page written first.
  expect(words.indexOf('(A-102)')).toBeLessThan(words.indexOf('(A-101)'));
  expect(pdf.toString('latin1')).toContain('/Count 2');
  await sets.getByText('Written before').click();
  await sets.getByText('2 pages').waitFor();
  await look('sets');
});

test('a title block drawn in the application frames the sheet and fills in what it says', async () => {
  const { page, look } = await draw(house);
  const editor = page.locator('dialog.sheet-editor');
  await command(page, 'New sheet', 'Sheets');
  await editor.getByRole('button', { name: 'Papers and title blocks …' }).click();
  await page.getByRole('button', { name: 'Draw it here …' }).click();
  const designer = page.getByRole('dialog', { name: 'Draw a title block' });
  const { x, y, width } = (await designer.locator('.design-page').boundingBox())!;
  // Turns millimetres of the title block into pixels, for a page 420 mm wide: shown at 840 pixels,
  // 30 mm is 60 pixels. Both directions use this factor, measured from the upper left corner.
  const at = (mm: number) => (mm * width) / 420;
  await designer.getByRole('button', { name: 'Text', exact: true }).click();
  // Three sources meet in one text: the project's name, the sheet's number, and `phase`, which
  // becomes a field of its own in the sheet editor and is filled in further down.
  await designer.getByLabel('Words').fill('{{@project.name}}, {{number}} {{phase}}');
  await page.mouse.click(x + at(30), y + at(270));
  await designer.getByRole('button', { name: 'Drawing area' }).click();
  // The drawing area runs from 20 to 400 mm across and from 20 to 250 mm down, so the text placed
  // at 270 mm lies below it.
  await page.mouse.move(x + at(20), y + at(20));
  await page.mouse.down();
  await page.mouse.move(x + at(400), y + at(250), { steps: 4 });
  await page.mouse.up();
  await look('designer');
  await designer.getByLabel('Name').fill('Office');
  await designer.getByRole('button', { name: 'Add title block' }).click();
  await page.getByText('Office — Drawn (SVG)').waitFor();
  await page.getByRole('dialog', { name: 'Papers and title blocks' }).getByRole('button', { name: 'Close' }).last().click();
  await editor.getByLabel('Title block').selectOption('Office');
  await editor.getByLabel('phase').fill('Tender');
  await editor.locator('.sheet-page').getByText('Sample house, A-101 Tender').waitFor();
});
