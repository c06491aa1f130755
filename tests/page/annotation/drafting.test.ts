/// A detail as a person draws it: a drafting view by typed sizes, changed, copied, deleted, saved and opened again.
/// The folder that PAGES names is tested instead of the last build.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Drives the drafting tools through the real page and compares what the scene holds as short
 * strings of kind and extent. The first test carries one detail through drawing, undo and redo,
 * editing, saving, reopening, duplicating and deleting, so each part builds on the state that the
 * one before left. The second slows down the loading of scripts and clicks without waiting, to
 * show that early input is kept.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

/// What the view shown has, as its scene says.
const shown = ({ page }: Drawing) =>
  page.evaluate(() => {
    const { pv, S } = halvynApp.ST.modelUi!.kit;
    // Takes the smallest start and the largest end over all lines, as x0 y0 x1 y1. A circle about
    // 400, 200 with radius 30 gives 370 170 430 230.
    const box = (lines: number[][]) => [0, 1, 2, 3].map((i) => Math.round(lines.map((line) => line[i]).reduce((a, b) => (i < 2 ? Math.min(a, b) : Math.max(a, b)))));
    return {
      callout: S.callout,
      drawn: pv.scene.drafting.map(({ lines, ...item }) => `${(item as { kind?: string }).kind} ${box(lines).join(' ')}`),
      dims: pv.scene.dims.filter(({ anno }) => anno).map(({ text }) => text),
      notes: pv.scene.annos.flatMap((anno) => (anno as { note?: { lines: string[] } }).note?.lines ?? []),
    };
  });

/**
 * Adds to the drawing helpers what both openings of the file need. A pick ends only when the tool
 * bears the name of the command or a dialog is open, since some commands, such as the one for a
 * new view, ask first; clicks sent earlier could reach the previous tool. Leaving presses Escape
 * three times, to get out of a started shape, the tool and the selection alike.
 */
async function site(file: string) {
  const app = await draw(file, pages);
  const { page, press } = app;
  const pick = async (name: string) => {
    await command(page, name);
    await page.waitForFunction((label) => halvynApp.tool?.label === label || !!document.querySelector('dialog[open]'), name);
  };
  const done = async () => {
    for (let i = 0; i < 3; i++) await press('Escape');
  };
  return { ...app, pick, done, steps: () => page.evaluate(() => halvynApp.ST.editor!.changes.length) };
}

test('a detail drawn by typed sizes is changed, saved, opened again, copied and deleted', async () => {
  const app = await site(await emptyHouse());
  const { page, click, to, type, press, pick, done, look, steps, file } = app;
  await page.getByRole('tab', { name: 'Annotate', exact: true }).first().click();
  await pick('Drafting view');
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Eaves');
  await page.getByRole('dialog').getByRole('combobox', { name: 'Scale' }).fill('1:8');
  await press('Enter');
  await expect.poll(() => shown(app)).toMatchObject({ callout: 'draft-1', drawn: [] });
  expect(await page.evaluate(() => halvynApp.stage.layout)).toBe('plan');

  await pick('Rectangle');
  await click(0, 0);
  await to(300, 300);
  // Width and height in one entry: they overrule the pointer at 300, 300, so the rectangle ends at
  // 240, 400.
  await type('240;400');
  await pick('Hatch');
  await page.locator('[data-option="shape"] select').selectOption('rect');
  await page.locator('[data-option="pattern"] select').selectOption('insulation');
  await click(240, 0);
  await to(300, 300);
  await type('100;400');
  await pick('Line');
  await click(0, 400);
  await to(100, 500);
  // Length first, then the angle after Tab. From 0, 400 a line of 500 at 30 degrees runs 433
  // across and 250 up, and so ends at 433, 650.
  await page.keyboard.type('500');
  await press('Tab');
  await type('30');
  await press('Enter');
  await pick('Arc');
  // The two clicks are the ends, 100 apart, and the pointer above them chooses the side. A radius
  // of 50 is half that distance, so the arc is a half circle that reaches up to 50.
  await click(340, 0);
  await click(440, 0);
  await to(400, 60);
  await type('50');
  await pick('Circle');
  await click(400, 200);
  await type('30');
  await pick('Dimension');
  await click(0, 0);
  await click(240, 0);
  await click(100, -40);
  await pick('Text');
  await page.getByLabel('With an arrow').check();
  await click(300, 300);
  await click(380, 350);
  await page.getByRole('textbox', { name: 'Words', exact: true }).fill('Mineral wool\n100 mm');
  await press('Control+Enter');
  await done();
  const detail = {
    drawn: ['lines 0 0 240 400', 'hatch 240 0 340 400', 'lines 0 400 433 650', 'lines 340 0 440 50', 'lines 370 170 430 230'],
    dims: ['240'],
    notes: ['Mineral wool', '100 mm'],
  };
  expect(await shown(app)).toMatchObject(detail);
  await press('f');
  await look('drafting-detail');

  // every step is one undo
  expect(await steps()).toBe(8);
  for (let i = 0; i < 8; i++) await press('Control+z');
  expect(await page.evaluate(() => halvynApp.ST.views!.now.dviews.length)).toBe(0);
  for (let i = 0; i < 8; i++) await press('Control+Shift+z');
  await page.locator('[data-pb-drafting="draft-1"]').click();
  await expect.poll(() => shown(app)).toMatchObject(detail);

  // picked, its pattern changes; dragged by a corner, it goes there; deleted, it is gone
  await click(290, 200);
  await page.getByRole('combobox', { name: 'Pattern', exact: true }).selectOption({ label: 'Solid' });
  await click(400, 230);
  // The point 400, 230 is the top of the circle. Moved up by 100, the whole circle goes along: its
  // extent changes from 170–230 to 270–330 in height and keeps its width.
  await app.drag([400, 230], [400, 330]);
  await expect.poll(async () => (await shown(app)).drawn.at(-1)).toBe('lines 370 270 430 330');
  await press('Delete');
  await expect.poll(async () => (await shown(app)).drawn.length).toBe(4);
  await press('Control+s');
  const text = await readFile(file, 'utf8');
  expect(text).toMatch(/IFCANNOTATIONFILLAREA/);
  // An entity that the drawing has nothing to do with has to come out of the save letter for
  // letter.
  expect(text).toContain("#15=IFCBUILDING('0000000000000000000002',$,'House',$,$,#12,$,$,.ELEMENT.,$,$,$);");

  const again = await site(file);
  await again.page.getByRole('treeitem', { name: /^Drafting views/ }).click();
  await again.page.locator('[data-pb-drafting="draft-1"]').click();
  // The circle was deleted before the save, so only the first four of the drawn items come back.
  await expect.poll(() => shown(again)).toMatchObject({ ...detail, drawn: detail.drawn.slice(0, 4) });

  // a copy has all of it, and goes without the first one
  const row = again.page.locator('[data-pb-drafting]');
  await row.first().click({ button: 'right' });
  await again.page.getByRole('menuitem', { name: 'Duplicate…' }).click();
  await again.press('Enter');
  await expect.poll(() => shown(again)).toMatchObject({ callout: 'draft-2', notes: detail.notes, drawn: detail.drawn.slice(0, 4) });
  // The copy is the last row. Deleting it while it is shown leaves no view open, which the empty
  // callout tells, and the first view must still have its notes.
  await row.last().click({ button: 'right' });
  await again.page.getByRole('menuitem', { name: /^Delete/ }).click();
  await again.page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await expect.poll(() => row.count()).toBe(1);
  await expect.poll(() => shown(again)).toMatchObject({ callout: '', drawn: [] });
  await row.first().click();
  await expect.poll(() => shown(again)).toMatchObject({ callout: 'draft-1', notes: detail.notes });
});

test('what is clicked while a tool loads, and while an undo is shown, is drawn', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { page, context, see, idle } = app;
  await see({ x0: -1000, y0: -1000, x1: 5000, y1: 4000 });
  await idle();
  // The places on the screen are worked out beforehand, so that the clicks below can follow each
  // other with no call into the page between them.
  const at = await page.evaluate(() => {
    const { pv } = halvynApp.ST.modelUi!.kit;
    const { left, top } = pv.element.getBoundingClientRect();
    return ([[1000, 1000], [2000, 1000], [3000, 2000], [3500, 2000]] as const).map((p) => pv.toScreen([...p])).map(([x, y]) => [left + x, top + y]);
  });
  const circles = async () => (await shown(app)).drawn;
  // Each script now arrives at least 300 ms late, so the tool's code is still on its way when the
  // first two clicks come.
  await context.route('**/*.js', (route) => setTimeout(() => void route.continue(), 300));
  await page.evaluate(() => void halvynApp.commands.execute('drafting.circle'));
  for (const [x, y] of at.slice(0, 2)) await page.mouse.click(x, y);
  await expect.poll(circles).toEqual(['lines 0 0 2000 2000']);
  await idle();
  await page.keyboard.press('Control+z');
  for (const [x, y] of at.slice(2)) await page.mouse.click(x, y);
  // The tool is still active after the undo. Centre 3000, 2000 and a point 500 beside it give this
  // extent, and the first circle is gone.
  await expect.poll(circles).toEqual(['lines 2500 1500 3500 2500']);
});
