/// The model tree: walked with the keys, and never longer than what is asked for.

import { expect, test } from 'vitest';
import { guid, ifcText } from '../../../bim/write/sample-model';
import { start } from './start';

/**
 * Builds a small model as text, with three storeys and 250 columns that all stand on the ground
 * storey, and drops it on the page as a file. The keys then walk the tree down to the first
 * column, where only the first hundred rows may be present. Selecting a column far down the list
 * has to bring in the pages up to it.
 */
const COUNT = 250;
/**
 * Column i is written as record 100 + i, so the columns take #100 to #349, clear of the records
 * below them. The storeys are #5 to #7 at heights 0, 3 and 6, and #10 puts every column in #6,
 * Ground.
 */
const many = ifcText(
  [
    `#1=IFCPROJECT('${guid('project')}',$,'Project',$,$,$,$,$,#2);`,
    '#2=IFCUNITASSIGNMENT((#3));',
    '#3=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);',
    `#4=IFCBUILDING('${guid('building')}',$,'House',$,$,$,$,$,.ELEMENT.,$,$,$);`,
    ...['Cellar', 'Ground', 'Attic'].map((name, i) => `#${5 + i}=IFCBUILDINGSTOREY('${guid(name)}',$,'${name}',$,$,$,$,$,.ELEMENT.,${i * 3}.);`),
    `#8=IFCRELAGGREGATES('${guid('a')}',$,$,$,#1,(#4));`,
    `#9=IFCRELAGGREGATES('${guid('b')}',$,$,$,#4,(#5,#6,#7));`,
    ...Array.from({ length: COUNT }, (_, i) => `#${100 + i}=IFCCOLUMN('${guid(`c${i}`)}',$,'Column ${i}',$,$,$,$,$,$);`),
    `#10=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('c')}',$,$,$,(${Array.from({ length: COUNT }, (_, i) => `#${100 + i}`).join()}),#6);`,
  ].join('\n'),
  'IFC4',
);

test('a long branch shows a page at a time, and as many as it takes to show what is selected', async () => {
  const { page } = await start();
  // The file is made inside the page, since a DataTransfer can't be passed in from the test. The
  // event bubbles, so a listener above the body hears it too.
  await page.evaluate((text) => {
    const data = new DataTransfer();
    data.items.add(new File([text], 'many.ifc'));
    document.body.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
  }, many);
  const tree = page.getByRole('tree', { name: 'Model' });
  const row = (name: string) => tree.getByRole('treeitem', { name: new RegExp(`^${name}`) });
  await row('Ground').waitFor();
  // the chain down to the storeys is open, the highest storey first
  expect(await tree.getByRole('treeitem').locator('> span').allInnerTexts()).toEqual(['Project', 'House', 'Attic', 'Ground', 'Cellar']);

  await row('Ground').focus();
  const focused = () => page.evaluate(() => document.activeElement?.querySelector(':scope > span')?.textContent);
  // From the closed Ground, left goes to its parent. Right on a closed branch opens it and keeps
  // the focus, and right on an open one steps to its first child, which is why Ground and Columns
  // each appear twice in a row.
  for (const [key, name] of [['ArrowLeft', 'House'], ['ArrowDown', 'Attic'], ['ArrowDown', 'Ground'], ['ArrowRight', 'Ground'], ['ArrowRight', 'Columns'], ['ArrowRight', 'Columns'], ['ArrowDown', 'Column 0']]) {
    await page.keyboard.press(key);
    await expect.poll(focused).toBe(name);
  }
  const columns = tree.getByRole('treeitem', { name: /^Column \d/ });
  expect(await columns.count()).toBe(100);
  await page.keyboard.press('Enter');
  await expect.poll(() => columns.first().getAttribute('aria-selected')).toBe('true');

  // Record 320 is Column 220, which lies on the third page of a hundred. Three pages would reach
  // 300, so all 250 columns are shown and no button for more remains.
  await page.evaluate(() => halvynApp.select([halvynApp.ST.model!.keyBase + 320]));
  await tree.getByRole('treeitem', { name: 'Column 220', selected: true }).waitFor();
  expect(await columns.count()).toBe(COUNT);
  expect(await tree.getByRole('button', { name: /more of/ }).count()).toBe(0);
});
