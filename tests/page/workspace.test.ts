/// The shared workspace with the toy application of `toy/`: what an adapter answers is what the person
/// sees, and everything that was borrowed goes home again.

import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { build } from 'vite';
import { beforeAll, expect, test } from 'vitest';
import { openApp, type AppOptions } from './harness';

const toyFolder = fileURLToPath(new URL('toy', import.meta.url));
const pages = fileURLToPath(new URL('../../test-results/toy', import.meta.url));

// Built once before the tests of this file run. The last `then` drops the build's result, because
// Vitest takes a function returned from `beforeAll` as its teardown.
beforeAll(() => build({ configFile: join(toyFolder, 'vite.config.ts'), logLevel: 'error' }).then(() => undefined));

/**
 * Options are spread after the defaults, so a test can replace `pages` or `desktop` as well as add
 * a `size` or a `space`. The returned object is what `openApp` gave, with `state` added.
 */
async function openToy(options: AppOptions = {}) {
  const app = await openApp({ pages, desktop: false, ...options });
  // Until this attribute is there a test must not act. The reload in the test of the sizes waits
  // for it again for the same reason.
  await app.page.locator('#toy[data-layout]').waitFor();
  // Reading empties the log: `splice(0)` takes the entries out in the page, so each call answers
  // what was logged since the call before. A poll on another field, such as `tool`, uses up log
  // entries too, and an exact comparison of the log has to find its entries in one single read.
  // `snaps` is spread into a plain array on its way out of the page.
  const state = () => app.page.evaluate(() => ({ ...toy.ST, snaps: [...toy.ST.snaps], log: toy.ST.log.splice(0) }));
  await state(); // what happened while it started is not what a test looks at
  return { ...app, state };
}

/**
 * The same attribute marks a tool wherever it is shown, so the region is part of the question:
 * `edit.undo` is looked for in the title bar, the others in the ribbon.
 */
const tool = (page: Page, id: string, inside = '.ribbon') => page.locator(`${inside} [data-tool="${id}"]`);
/**
 * Playwright matches `name` as a part of the label and ignores case, so a layout's name here must
 * not be contained in the name of another one.
 */
const layout = async (page: Page, name: string) => {
  await page.getByRole('button', { name: 'Workspace' }).click();
  await page.getByRole('menuitemcheckbox', { name }).click();
};

test('tools run, show that they are in hand, and say why they cannot run', async () => {
  const { page, state } = await openToy();
  await tool(page, 'wall').click();
  await expect.poll(async () => (await state()).tool).toBe('wall');
  await expect.poll(() => tool(page, 'wall').getAttribute('aria-pressed')).toBe('true');
  await page.keyboard.press('Enter'); // is meant for the drawing, not for the button that was clicked
  await expect.poll(async () => (await state()).tool).toBe('wall');

  // greyed out, with the reason as the tip; a click says it on the message line and runs nothing
  const undo = tool(page, 'edit.undo', '.title-bar');
  // Nothing has been changed yet, so undo has nothing to take back. The button says so with
  // `aria-disabled`, which leaves it able to show a tip and receive a click.
  await expect.poll(() => undo.getAttribute('aria-disabled')).toBe('true');
  await expect.poll(() => undo.getAttribute('data-tip')).toBe('There is nothing to undo.');
  // Playwright counts `aria-disabled` as disabled and would wait for the button to become enabled;
  // `force` skips that wait so that the click arrives.
  await undo.click({ force: true });
  expect(await page.locator('.message-line').innerText()).toBe('There is nothing to undo.');

  await page.keyboard.press('Escape');
  await page.keyboard.press('Delete');
  await expect.poll(() => undo.getAttribute('aria-disabled')).toBeNull();
  await expect.poll(() => page.locator('.unsaved').isVisible()).toBe(true);
  await page.keyboard.press('Control+z');
  // The log starts at the Escape because the last `state()` poll, after Enter, took away what came
  // before it. Undo is logged with the name of the step that it takes back.
  await expect.poll(async () => (await state()).log).toEqual(['escape', 'edit.done do Delete', 'edit.done undo Delete']);
});

test('Escape first ends the tool and only then clears the selection', async () => {
  const { page, state } = await openToy();
  await page.keyboard.press('w');
  await page.keyboard.press('4');
  await page.keyboard.press('Escape');
  // Tool, selection and log come from one read, since a second call would find the log empty. The
  // typed 4 went to the tool, and the selection `w3` outlives the first Escape.
  let now = await state();
  expect([now.tool, now.selected, now.log]).toEqual(['select', ['w3'], ['typed 4', 'escape']]);
  await page.keyboard.press('Escape');
  now = await state();
  // The log holds one `escape`, not two, as the read above already took the first.
  expect([now.selected, now.log]).toEqual([[], ['escape']]);
});

test('lent fields keep what was typed and go home with the layout', async () => {
  const { page, state } = await openToy();
  // `querySelectorAll` answers in document order whatever the order of the selectors, so the list
  // checks the place of each element and not just its presence. An element without a class shows
  // up as its tag name.
  const home = () => page.evaluate(() => [...document.querySelectorAll('.own-tools > *, .own-left > *, .own-right > *')].map((each) => each.className || each.tagName));
  await tool(page, 'wall').click();
  await page.locator('.ws-options input').fill('120');
  await page.locator('.ws-defaults select').selectOption('175 block');
  await page.keyboard.press('Tab');
  await tool(page, 'door').click();
  await page.locator('.ws-tool-options input').fill('1010');
  await tool(page, 'wall').click();
  // The door's own field leaves with the door tool, while the 120 typed for the wall is still in
  // its field.
  await expect.poll(() => page.locator('.ws-tool-options').innerHTML()).toBe('');
  await expect.poll(() => page.locator('.ws-options input').inputValue()).toBe('120');

  await layout(page, "The application's own");
  expect(await home()).toEqual(['icon-button', 'ws-field', 'line', 'line', 'tree', 'tree', 'properties', 'empty', 'what-can']);
  // The values are now read in the application's own tool area: the type chosen in `.ws-defaults`,
  // and the 1010 that was typed into the door's options.
  expect(await page.locator('.own-tools').getByLabel('Type').inputValue()).toBe('175 block');
  expect(await page.locator('.own-tools').getByLabel('Width').inputValue()).toBe('1010');
  expect(await page.locator('.own .stage .pane').count()).toBe(2);
  // Leaving the workspace has to clear its state and its mark in the page, so that nothing keeps
  // behaving as if it were on.
  expect(await page.evaluate(() => [toy.workspace.active, document.querySelector('.ws-active')])).toEqual([false, null]);

  await layout(page, 'Toolbox and palettes');
  // This is the first read since `openToy`, so it holds everything logged during the test so far.
  expect((await state()).log).toEqual(['entered nothing', 'entered nothing', 'entered palettes toolbox']);
  await page.getByRole('button', { name: 'More in Build' }).click();
  await page.getByRole('menuitem', { name: 'Stair' }).click();
  await expect.poll(async () => (await state()).tool).toBe('stair');
});

test('view tabs open, close and follow what is on the stage', async () => {
  const { page, state } = await openToy();
  // Hidden tabs are left out, so a closed view counts as gone even if its element should stay in
  // the page.
  const tabs = () => page.locator('.view-list [role="tab"]:visible').allInnerTexts();
  const all = await tabs();
  expect(all).toEqual(['Ground floor', 'Upper floor', 'Ground floor ceiling', 'North', 'Section A', '3D']);
  await page.getByRole('tab', { name: 'North' }).click();
  await expect.poll(async () => (await state()).view).toBe('elevation:north');

  await page.keyboard.press('Delete'); // closes the tab in use; its neighbour takes over
  await expect.poll(tabs).toEqual(all.filter((name) => name !== 'North'));
  // North stood fourth of six; with it gone, Section A stands in its place and is the view in use.
  await expect.poll(async () => (await state()).view).toBe('section:a');
  await page.getByRole('button', { name: 'Open another view' }).click();
  await page.getByRole('menuitem', { name: 'North' }).click();
  // The reopened view comes back to its old place between the ceiling and Section A, not to the
  // end of the row.
  await expect.poll(tabs).toEqual(all);

  await page.getByRole('tab', { name: '3D' }).click();
  await expect.poll(() => page.locator('.plan-pane').isVisible()).toBe(false);
  await expect.poll(() => page.evaluate(() => toy.workspace.context.view)).toBe('3d');

  // The toy's state is changed directly and `sync` is called afterwards, in the same step, so the
  // check below can look without polling.
  await page.evaluate(() => {
    toy.ST.open = false;
    toy.sync();
  });
  expect(await page.locator('.view-tabs').isVisible()).toBe(false);
});

test('palettes and the stage keep the sizes that the person gave them', async () => {
  const { page } = await openToy();
  // Rounded to whole pixels, so that fractions of a pixel do not spoil the comparisons before and
  // after the reload.
  const widths = () => page.evaluate(() => ['.ws-left', '.ws-right', '.plan-pane'].map((each) => Math.round(document.querySelector(each)!.getBoundingClientRect().width)));
  const [left, right] = await widths();
  const edge = await page.locator('.ws-left > .splitter').boundingBox();
  await page.mouse.move(edge!.x, 400);
  await page.mouse.down();
  // Several steps send moves in between, as a real drag does, instead of one jump to the end.
  await page.mouse.move(edge!.x + 50, 400, { steps: 3 });
  await page.mouse.up();
  await page.locator('.ws-right > .splitter').focus();
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('separator', { name: 'Share of the plan' }).focus();
  for (let i = 0; i < 5; i++) await page.keyboard.press('ArrowRight');
  const changed = await widths();
  // The left palette grew by the 50 px of the drag. On the right one ArrowLeft moves the edge away
  // from the window's side, so one press makes it 16 px wider. The plan is left out here, because
  // its width depends on both palettes and on its share.
  expect(changed.slice(0, 2)).toEqual([left + 50, right + 16]);
  await expect.poll(() => page.evaluate(() => Number(document.querySelector<HTMLElement>('.stage')!.style.getPropertyValue('--vq-split-f')))).toBeGreaterThan(0.55);

  await page.getByRole('tab', { name: 'Library' }).click();
  await page.waitForFunction(() => localStorage.getItem('wj-workspace:toy')?.includes('library')); // kept a moment later
  await page.reload();
  await page.locator('#toy[data-layout]').waitFor();
  // All three widths are compared this time, so the share of the plan must have been kept along
  // with the palettes.
  expect(await widths()).toEqual(changed);
  expect(await page.locator('[data-ws-slot="library"]').isVisible()).toBe(true);
  expect(await page.locator('[data-ws-slot="panel"]').isVisible()).toBe(false);
});

test('a palette that is not kept beside the stage opens over it, and the stage knows how far', async () => {
  const { page } = await openToy();
  // Reads the inline custom property of the stage. It is `0px` while no palette lies over the
  // stage, and a length in px while one does.
  const covered = () => page.evaluate(() => document.querySelector<HTMLElement>('.stage')!.style.getPropertyValue('--ws-sr'));
  expect(await covered()).toBe('0px');
  const stage = () => page.locator('.stage').boundingBox();
  await page.locator('.ws-right').getByRole('button', { name: 'Hide while not in use' }).click();
  const free = await stage();
  await page.getByRole('button', { name: 'Properties' }).click();
  // The box of the stage must stay as it was when the palette was hidden: an open palette lies
  // over it and does not push it aside.
  await expect.poll(stage).toEqual(free);
  await expect.poll(async () => parseInt(await covered())).toBeGreaterThan(260);
  // Near the top left corner, well away from the palette on the right, so the click lands on the
  // stage and closes the palette.
  await page.mouse.click(free!.x + 40, free!.y + 40);
  await expect.poll(() => page.locator('[data-ws-slot="panel"]').isVisible()).toBe(false);
  await expect.poll(covered).toBe('0px');

  // whoever needs a palette brings it up by its key
  expect(await page.evaluate(() => toy.workspace.reveal('library')?.dataset.wsSlot)).toBe('library');
  await expect.poll(() => page.locator('[data-ws-slot="library"]').isVisible()).toBe(true);
});

test('features bring tools and palettes while the workspace is on', async () => {
  const { page, state } = await openToy();
  const tab = page.getByRole('tab', { name: 'Extras' });
  expect(await tab.isVisible()).toBe(false);
  // The functions that take the additions away again are parked on `toy`, because a function
  // cannot be handed out of `evaluate`. A later call in the page finds them there.
  await page.evaluate(() => {
    const panel = document.createElement('p');
    panel.textContent = 'Late, but here.';
    toy.remove = [toy.ribbon.add({ id: 'view.fit', group: 'extras', big: true }), toy.workspace.addPalette({ id: 'late', label: 'Late', side: 'right', with: 'panel', element: panel })];
    toy.workspace.reveal('late');
  });
  expect(await page.getByText('Late, but here.').isVisible()).toBe(true);
  await tab.click();
  await tool(page, 'view.fit').click();
  await expect.poll(async () => (await state()).log).toContain('fit');

  await page.evaluate(() => toy.remove.forEach((each) => each()));
  await tab.waitFor({ state: 'hidden' });
  // Extras was the selected tab when its last tool went, so the selection has to move to a tab
  // that is still there.
  expect(await page.getByRole('tab', { selected: true, name: 'Build' }).isVisible()).toBe(true);
  // The texts of one strip come joined by line breaks. Late is gone from it, and the three others
  // are in their order.
  expect(await page.locator('.palette-tabs:visible').allInnerTexts()).toEqual(['Properties\nLibrary\nWhat now']);
});

test('the problems list shows, filters, accepts and mends', async () => {
  const { page, state } = await openToy();
  const rows = page.locator('.problem');
  const flag = page.locator('.problems-flag');
  await flag.click();
  await expect.poll(() => rows.locator('.problem-text').allInnerTexts()).toHaveLength(3);
  await expect.poll(() => flag.innerText()).toBe('3 problems');

  await rows.nth(1).locator('.problem-text').click();
  // One problem can be about several elements; clicking its text selects them together, in the
  // order that the problem names them.
  await expect.poll(async () => (await state()).selected).toEqual(['w2', 'w1']);

  await page.getByRole('button', { name: /^Errors/ }).click();
  await expect.poll(() => rows.count()).toBe(1);
  await rows.getByRole('button', { name: 'Widen' }).click();
  // The filter for errors is still on and its single row has been mended, so the list is empty and
  // says so. Either wording will do.
  await page.getByText('Nothing', { exact: false }).or(page.getByText('No problem matches')).first().waitFor();
  await page.getByRole('button', { name: 'Show all' }).click();
  // Of three problems one was mended, which leaves two.
  await expect.poll(() => rows.count()).toBe(2);

  await rows.first().getByRole('button', { name: 'Accept' }).click();
  await page.keyboard.press('Enter'); // without a reason
  // An accepted problem no longer counts: 2 becomes 1. Showing it again below brings back its row,
  // and `Back into view` brings the count to 2.
  await expect.poll(() => flag.innerText()).toBe('1 problem');
  await page.getByRole('button', { name: 'Also show what was accepted' }).click();
  await expect.poll(() => rows.count()).toBe(2);
  await page.getByRole('button', { name: 'Back into view' }).click();
  await expect.poll(() => flag.innerText()).toBe('2 problems');
});

test('ten thousand problems are a short list of rows', async () => {
  const { page } = await openToy();
  await page.locator('.problems-flag').click();
  await page.evaluate(() => {
    const list = Array.from({ length: 10_000 }, (_, at) => ({ code: 'many', severity: 'warning' as const, text: `Number ${at}`, about: [{ kind: 'element', id: at }] }));
    toy.problems.source({ id: 'many' }).set(list);
  });
  // `exact` matters, as Number 3 is also the beginning of Number 30 and Number 300.
  await page.getByText('Number 3', { exact: true }).waitFor();
  // The page holds rows for the part in view and not for the whole list. The number is a generous
  // limit, not the expected count.
  expect(await page.locator('.problem').count()).toBeLessThan(60);
  await page.locator('.problems').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  // Numbers run from 0, so 9999 is the last of the ten thousand, and its row appears after
  // scrolling to the end.
  await page.getByText('Number 9999', { exact: true }).waitFor();
});

test('a lesson ticks what the person has done, and the links know the selection', async () => {
  const { page, state } = await openToy();
  await page.keyboard.press('F1');
  const steps = page.locator('.lesson li');
  const ticked = () => steps.evaluateAll((all) => all.map((each) => each.className));
  await expect.poll(() => page.locator('.lesson [aria-current="step"]').innerText()).toContain('It stands in the tree');

  await page.getByRole('tab', { name: 'What now' }).click();
  const links = page.locator('.what-can');
  await expect.poll(() => links.innerText()).toMatch(/Wall\s+1\s+Delete\s+Join/);
  await page.getByRole('treeitem', { name: 'Roof' }).last().click();
  // `and` keeps the steps that also have the class `done`. Waiting on a locator fails when it
  // matches more than one element, so this also says that no second step is ticked yet.
  await steps.and(page.locator('.done')).waitFor();
  await links.getByRole('button', { name: 'Delete' }).click();
  await expect.poll(async () => (await state()).things).toHaveLength(5);
  await steps.and(page.locator('.done')).nth(1).waitFor();
  await page.keyboard.press('Control+s');
  await page.getByText('You have earned “House mover”').waitFor();
  expect(await ticked()).toEqual(['done', 'done', 'done']);
  // Deleting the roof left nothing selected, so the links fall back to their hint.
  expect(await links.innerText()).toContain('Select something');
});

test('everything can be reached from the keyboard', async () => {
  const { page, state } = await openToy();
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('data-tool') ?? document.activeElement?.className);
  await tool(page, 'wall').focus();
  const way = [];
  for (const key of ['ArrowRight', 'ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowLeft', 'End', 'Home']) {
    await page.keyboard.press(key);
    way.push(await focused());
  }
  // ArrowRight goes from wall to window and ArrowDown to opening, where a second ArrowDown stays,
  // being at the bottom. From floor, ArrowLeft lands on window and not on opening. End and Home go
  // to the last and the first tool.
  expect(way).toEqual(['window', 'opening', 'opening', 'floor', 'window', 'underlay.trace', 'wall']);

  // F6 goes round the regions and comes back to where it left
  await page.keyboard.press('ArrowRight');
  const regions = [];
  // Answers the first class of the nearest region around the focus. Both palette sides answer
  // `dock`, which is why that word comes twice in the round.
  const region = () => page.evaluate(() => document.activeElement?.closest('.ws-left, .ws-right, .view-tabs, .stage, .title-bar, .status-bar, .ribbon')?.classList[0]);
  for (let i = 0; i < 7; i++) {
    await page.keyboard.press('F6');
    regions.push(await region());
  }
  expect(regions).toEqual(['dock', 'view-tabs', 'stage', 'dock', 'status-bar', 'title-bar', 'ribbon']);
  // The round ends on the tool that ArrowRight had reached before the first F6, not on the first
  // tool of the ribbon.
  expect(await focused()).toBe('window');

  await page.keyboard.press('Shift+F');
  await expect.poll(async () => (await state()).log).toContain('fit');
});

test('the person gives a command other keys', async () => {
  const { page, state } = await openToy();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('tab', { name: 'Keyboard' }).click();
  await page.getByRole('searchbox', { name: 'Search commands or keys' }).fill('door');
  await page.locator('[data-keys-of="door"]').click();
  await page.keyboard.press('w');
  await expect.poll(() => page.getByText('W belonged to Wall').isVisible()).toBe(true);
  await page.locator('dialog[open]').getByText('Close', { exact: true }).click();
  // The key must now run the door. Had it merely been added, wall would still answer to it as
  // well.
  await page.keyboard.press('w');
  await expect.poll(async () => (await state()).tool).toBe('door');
});

test.each([1440, 1024, 760])('nothing of the ribbon is cut off at %i px', async (width) => {
  const { page } = await openToy({ size: [width, 700] });
  const cut = await page.evaluate(() =>
    ['.ribbon', '.ribbon-tabs', '.view-list', '.title-bar', '.status-bar'].filter((each) => {
      const { scrollWidth, clientWidth } = document.querySelector(each)!;
      // One pixel is allowed, since both widths are rounded to whole numbers.
      return scrollWidth > clientWidth + 1;
    }),
  );
  expect(cut).toEqual([]);
  // The rest needs folded groups, so of the three widths it runs at 760 alone.
  if (width > 800) return;
  await page.locator('.folded .opener').last().click();
  await tool(page, 'modify.copy').click();
  await expect.poll(() => page.locator('.message-line').innerText()).toContain('Copy');
  // Running a tool from an opened group folds the group again, which hides the tool.
  await expect.poll(() => tool(page, 'modify.copy').isVisible()).toBe(false);
});

/**
 * The path is resolved through `require`, as the script is read as text and put into the page, not
 * imported here.
 */
const axe = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

test.each(['paper', 'model'] as const)('an accessibility check finds nothing serious (%s)', async (space) => {
  const { page } = await openToy({ space });
  await page.addScriptTag({ content: await readFile(axe, 'utf8') });
  const faults = async (where: string) => {
    const found = await page.evaluate(async () => {
      const { violations } = await (globalThis as unknown as { axe: { run(): Promise<{ violations: { id: string; impact: string; nodes: { html: string; failureSummary: string }[] }[] }> } }).axe.run();
      // Each rule gives one line with its first element and the number of elements concerned,
      // which keeps a failure readable.
      return violations.filter(({ impact }) => impact === 'serious' || impact === 'critical').map(({ id, nodes }) => `${id}: ${nodes[0].html} ${nodes[0].failureSummary} (${nodes.length})`);
    });
    return found.map((fault) => `${where}: ${fault}`);
  };
  await page.locator('.problems-flag').click();
  const found = await faults('ribbon');
  await tool(page, 'wall').click();
  found.push(...(await faults('wall tool')));
  await layout(page, 'Toolbox and palettes');
  found.push(...(await faults('toolbox')));
  // Compared once at the end, so a failure lists the faults of all three situations, each with its
  // name in front.
  expect(found).toEqual([]);
});
