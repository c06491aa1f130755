/// Every command answers: it changes something that can be seen, or says why it can't. None throws.

import { expect, test } from 'vitest';
import { start } from './start';

/// These leave the document or the page, so they are not tried here.
const leaving = /^(file\.(new|sample|open|folder|close)|app\.tools|model\.close|models\.closeall)/;

/// These change only what the 3D view draws: see below.
const looks = ['look.wireframe', 'look.soft', 'look.clay', 'look.ink', 'look.edges', 'look.shaded'];

/// The whole model is in sight already.
const still = ['view.fit', 'plan.fit'];

test('every command does something or says why not, and none throws', async () => {
  let asked = false; // for a file, in the system's own window
  const { page, errors } = await start({
    path: '?sample=house',
    desktop: false,
    async prepare(to) {
      to.on('dialog', (dialog) => void dialog.dismiss());
      to.on('filechooser', () => (asked = true));
      await to.addInitScript(() => Reflect.deleteProperty(globalThis, 'showOpenFilePicker'));
    },
  });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  const ids = await page.evaluate(() => halvynApp.commands.ids());
  expect(ids.length).toBeGreaterThan(100);

  const silent: string[] = [];
  const faults: string[] = [];
  for (const id of ids.filter((each) => !leaving.test(each) && ![...looks, ...still].includes(each))) {
    const before = errors.length;
    asked = false;
    let answer = await page.evaluate(async (command) => {
      const { enabled, reason } = halvynApp.commands.describe(command);
      if (!enabled) return reason ? 'reason' : 'mute';
      delete document.documentElement.dataset.answered;
      const watch = new MutationObserver(() => {
        watch.disconnect();
        document.documentElement.dataset.answered = 'yes';
      });
      watch.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
      try {
        // a command that asks something stays open until it is answered
        await Promise.race([halvynApp.commands.execute(command), new Promise((done) => setTimeout(done, 150))]);
      } catch (error) {
        return String(error);
      }
      return 'done';
    }, id);
    // on a busy machine a dialog takes its time
    const answered = () => page.evaluate(() => document.documentElement.dataset.answered === 'yes');
    for (let n = 0; n < 2000 && answer === 'done' && !asked; n++) {
      if (await answered()) answer = 'seen';
      if (answer === 'seen') break;
      await page.waitForTimeout(25);
    }
    if ((answer === 'done' && !asked) || answer === 'mute') silent.push(id);
    else if (!['seen', 'done', 'reason'].includes(answer)) faults.push(`${id}: ${answer}`);
    for (let n = 0; n < 2; n++) await page.keyboard.press('Escape');
    if (errors.length > before) faults.push(`${id}: ${errors.splice(0).join(' ')}`);
  }
  expect({ faults, silent }).toEqual({ faults: [], silent: [] });
});

test('each look of the 3D view is another picture', async () => {
  const { page } = await start({ path: '?sample=house' });
  const view = page.locator('canvas:visible').last();
  await view.waitFor();
  /// The picture once nothing in it changes any more.
  const settled = async () => {
    let picture = await view.screenshot();
    await expect.poll(async () => picture.equals((picture = await view.screenshot())), { interval: 300 }).toBe(true);
    return picture;
  };
  let last = await settled();
  for (const look of looks) {
    await page.evaluate((id) => halvynApp.commands.execute(id), look);
    await expect.poll(async () => (await view.screenshot()).equals(last), { message: look }).toBe(false);
    last = await settled();
  }
});
