/// Every button of the ribbon and the toolbox and every row of their menus, clicked where it stands: something
/// happens that can be seen, or the button says why not.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { start } from './start';

/// These leave the document. They have tests of their own.
const leaving = /^(New building|Open file|Open folder|Close model|Close all)/;

/// These change only the picture in the 3D view, or nothing while the whole model is in sight.
const pictures = /^(Shaded|Soft|Clay|Ink|Edges|Wireframe|Whole model|Fit)/;

/**
 * Resolves once the application is no longer busy, so that undo in tidy doesn't start in the
 * middle of other work.
 */
const settled = (page: Page) => page.waitForFunction(() => !halvynApp.ST.busy);

/// Says what a click did: 'seen', 'silent', or why it could do nothing.
async function clicked(page: Page, what: ReturnType<Page['locator']>, asked: () => boolean): Promise<string> {
  // A greyed out tool isn't clicked at all: a data-tip counts as its reason, and a missing or
  // empty one is a fault.
  if ((await what.getAttribute('aria-disabled')) === 'true') return (await what.getAttribute('data-tip')) ? 'reason' : 'greyed out without a reason';
  await what.hover();
  // The button goes down before the watch begins, so what hovering and pressing change is not
  // taken for an answer. What counts is what follows the release.
  await page.mouse.down();
  await page.evaluate(() => {
    const marks = '.menu, .tip';
    const mark = (node: Node) => node instanceof Element && node.matches(marks);
    const watch = new MutationObserver((changes) => {
      const real = changes.some(({ target, addedNodes, removedNodes, attributeName }) => {
        // Changes inside a menu or tip, and the attributes that open and close menus or move
        // focus, say nothing about the tool itself.
        if ((target instanceof Element && target.closest(marks)) || attributeName === 'aria-expanded' || attributeName === 'tabindex') return false;
        const nodes = [...addedNodes, ...removedNodes];
        // Attribute and text changes carry no nodes and count. Added or removed nodes count unless
        // each of them is a menu or a tip: a dialog put into the body is an answer, a menu closing
        // there is not.
        return !nodes.length || !nodes.every(mark);
      });
      // The mark sits on the html element while the watch covers the body, so setting it doesn't
      // set off the watch.
      if (real) document.documentElement.dataset.answered = 'yes';
    });
    delete document.documentElement.dataset.answered;
    watch.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
  });
  await page.mouse.up();
  const answered = () => page.evaluate(() => document.documentElement.dataset.answered === 'yes');
  // 600 rounds of 30 ms give a slow machine at least 18 seconds before the tool is called silent.
  // An answer ends the wait at once.
  for (let n = 0; n < 600; n++) {
    if (asked() || (await answered())) return 'seen';
    await page.waitForTimeout(30);
  }
  return 'silent';
}

test.each(['ribbon', 'toolbox'] as const)('every tool in the %s answers where it stands', { timeout: 600_000 }, async (layout) => {
  let files = 0;
  const { page, errors } = await start({
    path: '?sample=house',
    desktop: false,
    async prepare(to) {
      to.on('dialog', (dialog) => void dialog.dismiss());
      // A file window or a download changes nothing in the page, so both are counted here and
      // judge takes a higher count for an answer.
      to.on('filechooser', () => files++);
      to.on('download', () => files++);
      // The three pickers are removed before the page's own scripts run. Their windows belong to
      // the system and would raise no filechooser event to count.
      await to.addInitScript(() => Reflect.deleteProperty(globalThis, 'showOpenFilePicker'));
      await to.addInitScript(() => Reflect.deleteProperty(globalThis, 'showSaveFilePicker'));
      await to.addInitScript(() => Reflect.deleteProperty(globalThis, 'showDirectoryPicker'));
    },
  });
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  // on a busy machine a dialog may come after its tool was put away
  await page.addLocatorHandler(page.locator('dialog[open]').first(), () => page.keyboard.press('Escape'));
  if (layout === 'toolbox') {
    await page.getByRole('button', { name: 'Workspace', exact: true }).click();
    await page.getByRole('menuitemcheckbox', { name: /Toolbox/ }).click();
  }
  const bar = page.locator(`[data-toolbar=${layout}]`);
  const faults: string[] = [];
  let count = 0;

  /// Back to a free hand and the whole house.
  const tidy = async () => {
    // Escape is pressed twice in any case, to drop a tool and its selection, then up to four times
    // more while a dialog or menu is still there.
    for (let n = 0; n < 6 && (n < 2 || (await page.locator('dialog[open], .menu').count())); n++) await page.keyboard.press('Escape');
    await settled(page);
    await page.evaluate(async () => {
      const { commands } = halvynApp;
      // Undoes what the tool changed, five steps at most, so that the next tool meets the same
      // house.
      for (let n = 0; n < 5 && commands.describe('edit.undo').enabled; n++) await commands.execute('edit.undo');
    });
  };
  const judge = async (where: string, name: string, what: ReturnType<Page['locator']>) => {
    // Both counts are taken before the click, so that what comes after can be laid to this tool.
    const [before, asked] = [errors.length, files];
    let answer: string;
    try {
      // An exception, such as a tool that can't be hovered, becomes this tool's answer and is
      // reported with the rest instead of ending the run.
      answer = await clicked(page, what, () => files > asked);
    } catch (error) {
      answer = String(error).slice(0, 200);
    }
    count++;
    await tidy();
    // Page errors outweigh any answer, even 'seen'. The splice empties the shared list, so they
    // aren't blamed on the next tool too.
    if (errors.length > before) faults.push(`${where} › ${name}: ${errors.splice(0).join(' ').slice(0, 300)}`);
    else if (answer !== 'seen' && answer !== 'reason') faults.push(`${where} › ${name}: ${answer}`);
  };
  const skip = (name: string) => !name || leaving.test(name) || pictures.test(name);

  // Walks the groups of one tab, or of the whole toolbox. The front function brings that tab
  // forward and is called again before each tool, since the tool before may have led elsewhere.
  const bars = async (where: string, front: () => Promise<unknown>) => {
    await front();
    const groups = await bar.getByRole('group').count();
    for (let at = 0; at < groups; at++) {
      const group = bar.getByRole('group').nth(at);
      const title = `${where} › ${await group.getAttribute('aria-label')}`;
      const opener = group.locator('.opener:visible');
      const unfold = async () => {
        await front();
        // A group without room shows an opener in place of its tools, which must be clicked first.
        // Where none is visible the tools already stand in the bar.
        if (await opener.count()) await opener.click();
      };
      const tools = group.locator('[data-tool]');
      for (let n = 0; n < (await tools.count()); n++) {
        await unfold();
        const tool = tools.nth(n);
        const name = (await tool.getAttribute('aria-label')) ?? (await tool.innerText()).trim();
        if (!skip(name)) await judge(title, name, tool);
        else await page.keyboard.press('Escape');
      }
      // what the group has beyond them
      await unfold();
      const more = group.locator('[aria-haspopup=menu]:visible');
      if (!(await more.count())) continue;
      await more.first().click();
      // The names are read once and the menu is closed again. It is opened anew for each row,
      // because judging a row ends with Escape.
      const rows = await page.locator('.menu [role^=menuitem]').allInnerTexts();
      await page.keyboard.press('Escape');
      for (const [n, text] of rows.entries()) {
        const name = text.split('\n')[0].trim();
        if (skip(name)) continue;
        await unfold();
        await more.first().click();
        // Here n counts the skipped rows too, so it still points at the row whose name was read.
        await judge(`${title} › more`, name, page.locator('.menu [role^=menuitem]').nth(n));
      }
    }
  };
  if (layout === 'toolbox') await bars('Toolbox', async () => {});
  else {
    const tabs = page.getByRole('tablist', { name: 'Ribbon' }).getByRole('tab');
    for (const name of await tabs.allInnerTexts()) await bars(name, () => page.getByRole('tab', { name, exact: true }).first().click());
  }
  // If the locators matched nothing, the list of faults would be empty as well. This makes sure
  // that enough tools were really tried.
  expect(count).toBeGreaterThan(layout === 'ribbon' ? 100 : 15);
  expect(faults).toEqual([]);
});
