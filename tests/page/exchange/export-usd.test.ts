/// The open house goes out as an OpenUSD package that other programs can read.

import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import type { AssistantControl } from '../../../bim/core/assistant/control';
import { meshesOf } from '../../../bim/exchange/usd/exported';
import { readUsdc } from '../../../formats/usd/read-usdc';
import { start } from '../app/start';

// Each form goes through the same dialog with keys alone. The package is compared with what the
// viewer draws, the text form only by its name and its first line.
test('File, Export, OpenUSD saves the house in the chosen form', async () => {
  const { page, look } = await start({ desktop: false, path: '?sample=house' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.getByRole('tab', { name: 'File' }).click();
  await look('export-usd-ribbon');
  // Keys are pressed on the radio buttons before Enter; an empty list keeps the form that is
  // chosen at first.
  const exported = async (kind: string, keys: string[]) => {
    await command(page, 'OpenUSD');
    const dialog = page.getByRole('dialog', { name: 'Export as OpenUSD' });
    // The focus has to be on the first choice already, or the arrow keys would go elsewhere and
    // the wrong form would be saved.
    await expect.poll(() => dialog.getByRole('radio', { name: /Package/ }).evaluate((box) => box === document.activeElement)).toBe(true);
    for (const key of keys) await page.keyboard.press(key);
    await expect.poll(() => dialog.getByRole('radio', { name: kind }).isChecked()).toBe(true);
    if (!keys.length) await look('export-usd');
    // Waiting for the download begins before Enter is pressed, since the array is worked out in
    // order. A quick download is therefore not missed.
    const [download] = await Promise.all([page.waitForEvent('download'), page.keyboard.press('Enter')]);
    return { name: download.suggestedFilename(), bytes: await readFile(await download.path()) };
  };

  const { name, bytes } = await exported('Package (.usdz)', []);
  expect(name).toBe('sample-house.usdz');
  const [scene] = Object.values(unzipSync(bytes));
  // Three indices make one triangle, so a batch of 300 indices counts as 100. The sum over the
  // batches must be the number of triangles in the package.
  const drawn = await page.evaluate(() => halvynApp.ST.model!.batches.reduce((sum, { indices }) => sum + indices.length / 3, 0));
  expect(meshesOf(readUsdc(scene)).reduce((sum, { triangles }) => sum + triangles, 0)).toBe(drawn);
  await page.getByText(/sample-house\.usdz is saved, with \d+ elements\./).waitFor();

  // Text stands two places below Package, hence two presses.
  const text = await exported('Text (.usda)', ['ArrowDown', 'ArrowDown']);
  expect(text.name).toBe('sample-house.usda');
  expect(text.bytes.toString().startsWith('#usda 1.0\n')).toBe(true);
});

test('an assistant exports into the folder that it was given', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'usd-'));
  // The removal is registered as soon as the folder exists, so it also happens when an expectation
  // fails further down.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const { page } = await start({ path: '?sample=house' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  // The tree can't stand for the end of the work, so the calls wait until the application is no
  // longer busy.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.busy)).toBe(false);
  // The function runs in the page and can't see the variables of the test; the arguments and the
  // folder are therefore handed over as a pair.
  const call = (args: Record<string, unknown>) =>
    page.evaluate(
      async ([given, within]) => {
        const control = halvynApp.host.control as AssistantControl;
        // Each call sets the rights anew, with the temporary folder as the one place that files
        // may go to.
        control.configure({ enabled: true, groups: ['read', 'export'], folders: [within] });
        const { isError, structuredContent, content } = await control.call('usd_export', given);
        return { isError, data: structuredContent, text: JSON.stringify(content) };
      },
      [args, folder] as const,
    );

  // No format is given, so it comes from the ending, even in capitals, and the bare name lands in
  // the allowed folder.
  const { data } = await call({ path: 'House.USDZ' });
  const file = join(folder, 'House.USDZ');
  const bytes = await readFile(file);
  expect(data).toMatchObject({ format: 'usdz', path: file, bytes: bytes.length, report: { models: 1, storeys: 3 } });
  // The scene inside is named after the model, not after the file that was asked for.
  expect(Object.keys(unzipSync(bytes))).toEqual(['sample_house.usdc']);
  // Here the ending and the format contradict each other, which is an error and not a silent
  // choice of one of them.
  expect(await call({ path: 'house.usda', format: 'usdc' })).toMatchObject({ isError: true, text: expect.stringContaining('A .usdc file ends in .usdc.') });
  // This path climbs out of the allowed folder and must be refused.
  expect(await call({ path: '../house.usda' })).toMatchObject({ isError: true });
});
