/*
 * Checks how a recent file's time and folder are worded, with a fixed now and locale.
 */
import { expect, test } from 'vitest';
import { dayText, folderText } from './start';

test.each([
  [new Date(2026, 2, 29, 14, 2), 'Today, 14:02'],
  [new Date(2026, 2, 28, 23, 59), 'Yesterday'],
  [new Date(2026, 0, 2), '2 January'],
  [new Date(2025, 11, 18), '18 December 2025'],
])('%s reads as %s', (at, text) => {
  // Now is 23:00 on 29 March, so 23:59 the day before is "Yesterday" although less than 24 hours
  // have passed.
  expect(dayText(at.getTime(), new Date(2026, 2, 29, 23, 0).getTime(), 'en-GB')).toBe(text);
});

test.each([
  ['/home/ada/Projects/Lindenhof/4.ifc', 'Projects / Lindenhof'],
  ['C:\\Models\\a.ifc', 'C: / Models'],
  ['a.ifc', ''],
  [undefined, ''],
])('folder of %s', (path, text) => {
  expect(folderText(path)).toBe(text);
});
