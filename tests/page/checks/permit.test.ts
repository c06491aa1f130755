/// An invented authority's list against the sheets of a drawn house: a sheet is linked, the answer stays with the file,
/// and the package holds what is handed in.

import { readFileSync } from 'node:fs';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { start } from '../app/start';

/**
 * Loads an invented rule pack into the sample house and works through the permit checklist it
 * brings. The pack feeds two places: its submission items become the rows to answer, and its
 * process steps become the text with fees. Answering a row changes the problems reported under the
 * permit source, and undo and redo act on that answer. The answer must stand at "supplied" when
 * the package is saved, since the zip's contents are checked against it.
 */
const SOURCES = [{ title: 'Tide bylaw', url: 'https://example.org/tides', fetched: '2026-01-05' }];
/**
 * A source is given as an index into the list of sources, so source 0 of the fee is shown as "Tide
 * bylaw, 2026-01-05". The deed is marked as a document and has nothing that satisfies it, so it is
 * reported missing until a person answers.
 */
const PACK = {
  id: 'atlantis-permit', name: 'Permits of Atlantis', jurisdiction: { country: 'XX', name: 'Atlantis' }, rules: {},
  process: { authority: 'Council of Tides', sources: SOURCES, steps: [{ id: 'ask', title: 'Preliminary enquiry', who: 'Owner', handIn: 'A sketch', fee: { text: '120 shells', source: 0 } }, { id: 'apply', title: 'Application', documents: ['Floor plans', 'Deed'], time: { text: '8 weeks', source: 0 } }] },
  submission: { sources: SOURCES, format: { files: 'One PDF a sheet', papers: ['a3', 'a4'] }, items: [{ id: 'plans', title: 'Floor plans', clause: '3.1', satisfy: [{ view: ['plan'] }] }, { id: 'deed', title: 'Deed of the plot', document: true, satisfy: [] }] },
};

test('a permit checklist is answered, undone and packed', async () => {
  const app = await start({ path: '?sample=house', downloads: true });
  const { page } = app;
  // The typeof test comes first because naming the global before the page has defined it would
  // throw. Waiting for a model that is no longer busy keeps the clicks from coming too early.
  await page.waitForFunction(() => typeof halvynApp !== 'undefined' && halvynApp.models.length > 0 && !halvynApp.ST.busy);
  await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  await page.getByRole('button', { name: 'Permit checklist', exact: true }).first().click();
  // The exact match matters: "Load a pack" is also the beginning of "Load a pack of rules", which
  // is pressed next.
  await page.getByRole('button', { name: 'Load a pack', exact: true }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Load a pack of rules' }).filter({ visible: true }).first().click();
  await (await chooser).setFiles({ name: 'atlantis.json', mimeType: '', buffer: Buffer.from(JSON.stringify(PACK)) });
  await page.getByText('Permits of Atlantis').first().waitFor();
  await page.getByRole('button', { name: 'Permit checklist', exact: true }).first().click();
  await page.getByLabel('Authority’s list').selectOption({ label: 'Permits of Atlantis' });
  const rows = page.getByRole('list', { name: 'Permit checklist', exact: true }).getByRole('listitem');
  await expect.poll(() => rows.count()).toBe(2);
  // Asks the problem store for the codes of this one source, so findings of other checks can't
  // disturb the test.
  const told = () => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.permit' }).map(({ code }) => code));
  await expect.poll(told).toContain('submission.document.missing');

  const deed = page.getByLabel('Answer: Deed of the plot');
  await deed.selectOption('supplied');
  await expect.poll(told).not.toContain('submission.document.missing');
  // Undo has to bring back the unanswered state, which the select shows as an empty value, and
  // redo the answer.
  await page.keyboard.press('Control+z');
  await expect.poll(() => deed.inputValue()).toBe('');
  await page.keyboard.press('Control+y');
  await expect.poll(() => deed.inputValue()).toBe('supplied');

  await page.getByText('Steps of the permit', { exact: true }).click();
  await page.getByText('Fee: 120 shells (Tide bylaw, 2026-01-05)').waitFor();
  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save the package' }).click();
  // The archive is unpacked in memory into a map from file name to bytes, whose keys follow the
  // order of the entries.
  const files = unzipSync(readFileSync(await (await saved).path()));
  const names = Object.keys(files);
  // The first three names are compared in order, and exactly one IFC file must be among all of
  // them.
  expect([names.slice(0, 3), names.filter((name) => name.endsWith('.ifc')).length]).toEqual([['README.md', 'comments.csv', 'checklist.csv'], 1]);
  const text = (name: string) => new TextDecoder().decode(files[name]);
  expect(text('README.md')).toContain('Deed of the plot: supplied separately');
  // The pack's id is looked for in the text of the IFC file itself, so the model carries the link
  // to the list when it is handed on.
  expect(text(names.find((name) => name.endsWith('.ifc'))!)).toContain('atlantis-permit');
});
