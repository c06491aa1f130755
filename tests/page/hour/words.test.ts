/// What a newcomer reads: words on every tab of the ribbon, never the key of a text, and no empty icon.

import { expect, test } from 'vitest';
import { start } from './start';

test('no tab shows the key of a text or an empty icon', async () => {
  const { page } = await start({ path: '?sample=house' });
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  // A set, because a fault that shows on several tabs should be told once.
  const found = new Set<string>();
  for (const tab of ['File', 'Build', 'Modify', 'Annotate', 'Views', 'Model', 'Check']) {
    await page.getByRole('tab', { name: tab, exact: true }).first().click();
    const faults = await page.evaluate(() => {
      // Parts joined by dots, each starting with a small letter: "ribbon.wall" counts as a key,
      // "Wall" does not. A file name such as "plan.pdf" has the same form, so the next pattern
      // lets it through.
      const key = /^[a-z]\w*(\.[a-z]\w*)+$/;
      const file = /\.(ifc|dwg|dxf|pdf|csv)$/;
      const list: string[] = [];
      for (const element of document.body.querySelectorAll('*')) {
        // Text directly inside the element, without its children's, so that a long text around a
        // key does not hide it.
        const own = [...element.childNodes].filter((node) => node.nodeType === Node.TEXT_NODE).map((node) => node.textContent ?? '');
        const said = ['aria-label', 'data-tip', 'title', 'placeholder'].map((name) => element.getAttribute(name) ?? '');
        if (!/^(SCRIPT|STYLE)$/.test(element.tagName)) list.push(...[...own, ...said].map((text) => text.trim()).filter((text) => key.test(text) && !file.test(text)));
        if (element.matches('button svg') && !element.childElementCount) list.push(`empty icon: ${element.parentElement?.outerHTML.slice(0, 120)}`);
      }
      return list;
    });
    for (const fault of faults) found.add(fault);
  }
  expect([...found]).toEqual([]);
});
