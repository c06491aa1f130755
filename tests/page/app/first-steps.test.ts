/// What a person can begin with before anything is open, and from what others have kept.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { guid, ifcText } from '../../../bim/write/sample-model';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

/**
 * This function is handed to page.evaluate and runs in the browser, so it may use only what exists
 * there. It gives 0 while there is no app, no model or no wall, which lets a poll call it at any
 * time.
 */
const walls = () => globalThis.halvynApp?.ST.model?.types.find(({ name }) => name === 'IfcWall')?.count ?? 0;

test('Wall, picked while no model is open, begins a building and is then in hand', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'Tools' }).click();
  const wall = page.getByRole('button', { name: 'Wall', exact: true });
  await wall.click();
  // Cancelling must leave a hint and no building. The second click on the tool then asks again,
  // which shows that the first refusal is not remembered.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('status').filter({ hasText: 'Drawing begins with a building' }).waitFor();
  await wall.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Create' }).click();
  const plan = page.getByRole('application', { name: 'Plan' });
  await plan.waitFor();
  // Nothing is clicked between Create and this check: the tool asked for before there was a model
  // must be the one in hand afterwards.
  await expect.poll(() => wall.getAttribute('aria-pressed')).toBe('true');
  const box = (await plan.boundingBox())!;
  // The click sets the start of the wall and the mouse, moved 180 pixels to the right at the same
  // height, gives its direction. The typed length then decides where it ends, and Enter sets it.
  await page.mouse.click(box.x + 120, box.y + 200);
  await page.mouse.move(box.x + 300, box.y + 200);
  await page.keyboard.type('4 m');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.evaluate(walls)).toBe(1);
});

test('a building made from a template has its levels at the same heights', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByLabel('Levels', { exact: true }).fill('3');
  await page.getByLabel('Height of each').fill('2.8 m');
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('tab', { name: 'File' }).click();
  await page.getByRole('button', { name: 'Save as template' }).click();
  await page.getByLabel('Name of the template').fill('Three levels');
  await page.getByRole('dialog').getByRole('button', { name: 'Save as template' }).click();
  await page.getByRole('status').filter({ hasText: 'Three levels is kept as a template' }).first().waitFor();

  // Going to the bare origin leaves any path and query behind and loads the page afresh, so the
  // template must come from where it was kept. The origin stays the same because browser storage
  // belongs to it.
  await page.goto(`${new URL(page.url()).origin}/`);
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByRole('radio', { name: /From a template/ }).check();
  await page.getByText('Levels: 3').waitFor();
  await page.getByRole('dialog').getByLabel('Name', { exact: true }).fill('Mill');
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Level 2/ }).waitFor();
  const heights = await page.evaluate(() => {
    const { ifc, name } = halvynApp.cur()!;
    const file = ifc.api.file(ifc.mid);
    return [name, ...file.ofType('IFCBUILDINGSTOREY').map((id) => file.attr(id, 'Elevation'))];
  });
  // Three levels of 2.8 m stand at 0, 2.8 and 5.6 m, which the file gives in millimetres. The name
  // in front shows that the new building took the typed one and not that of the template.
  expect(heights).toEqual(['Mill.ifc', 0, 2800, 5600]);
});

/**
 * The number 42 is a property of the hoist, #5, while the file's own ids end at #8. So a search
 * for #42 cannot succeed by way of an id, and the crane, which has no number, must stay out of the
 * result.
 */
const numbered = ifcText(
  `#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,$,#2);
#2=IFCUNITASSIGNMENT((#3));
#3=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#4=IFCBUILDINGELEMENTPROXY('${guid('a')}',$,'Crane',$,$,$,$,$,$);
#5=IFCBUILDINGELEMENTPROXY('${guid('b')}',$,'Hoist',$,$,$,$,$,$);
#6=IFCPROPERTYSINGLEVALUE('Number',$,IFCINTEGER(42),$);
#7=IFCPROPERTYSET('${guid('set')}',$,'Orvane_ElementNumber',$,(#6));
#8=IFCRELDEFINESBYPROPERTIES('${guid('rel')}',$,$,$,(#5),#7);`,
  'IFC4',
);

test('#42 finds the element with that number', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'Tools' }).click();
  // The button shows that the app is running, so halvynApp can be called in the next step.
  await page.getByRole('button', { name: 'Wall', exact: true }).waitFor();
  await page.evaluate((text) => halvynApp.openIfc(new TextEncoder().encode(text), { name: 'lift.ifc' }), numbered);
  await page.keyboard.press('Control+f');
  await page.getByRole('searchbox').first().fill('#42');
  await page.keyboard.press('Enter');
  // The selection holds keys. In this only open model the key of the hoist equals its id, 5.
  await expect.poll(() => page.evaluate(() => [...halvynApp.ST.viewer.selection])).toEqual([5]);
});

test.skipIf(!hasData)('the quantities of an infrastructure model go out as a file', async () => {
  const { page } = await start({ desktop: false });
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('button', { name: 'Wall', exact: true }).waitFor();
  // The bytes travel into the page as base64 text, and there each character of the decoded string
  // becomes one byte again.
  const bytes = readFileSync(join(dataFolder, 'models/ifc4x3/sectioned-solid-horizontal.ifc'), 'base64');
  await page.evaluate((data) => halvynApp.openIfc(Uint8Array.from(atob(data), (each) => each.charCodeAt(0)), { name: 'Bridge.IFC' }), bytes);
  await page.getByRole('tab', { name: 'Model', exact: true }).first().click();
  const [file] = await Promise.all([page.waitForEvent('download'), command(page, 'Quantities file')]);
  // The ending goes whatever its case: Bridge.IFC gives Bridge both for the file name and for the
  // project written inside.
  expect(file.suggestedFilename()).toBe('Bridge.quantities.json');
  expect(JSON.parse(readFileSync(await file.path(), 'utf8'))).toMatchObject({ format: 'orvane-quantities', version: 1, app: 'Halvyn', project: 'Bridge' });
});
