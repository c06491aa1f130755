/*
 * Keeps docs/addons.md equal to the reference made from the types; the sample member shows that
 * the reference isn't empty.
 */
import { expect, test } from 'vitest';
import { addonPage } from './addon-docs.js';

test('the page for add-on authors says what the types say: node scripts/addon-docs.js', () => {
  const { now, wanted } = addonPage();
  expect(now).toBe(wanted);
  expect(wanted).toContain('- `write<T>(label: string, change: (w: ModelWriter) => T): Promise<{ value: T; guids: string[] }>`  \n  Changes the model as one undo step');
});
