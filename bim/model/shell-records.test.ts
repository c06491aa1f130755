/*
 * Checks the records that are kept as JSON texts on the project, through writing, replacing,
 * removing and undoing them, and the count of working hours for a list of tasks.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { savedText } from '../write/sample-model';
import { LONGEST, readShell, scheduleHours, writeShellOp } from './shell-records';

test('the shell’s records come back from the file, and undo takes them out again', async () => {
  const { editor, w } = await openBuilding([0]);
  const before = savedText(w());
  editor.modelChange(writeShellOp({ calcs: { sheets: [1, 2] }, docinfo: { title: 'Mühle' } }));
  expect(readShell(w())).toEqual({ calcs: { sheets: [1, 2] }, reasons: null, docinfo: { title: 'Mühle' } });
  // what isn't given goes
  editor.modelChange(writeShellOp({ docinfo: { title: 'Mill' } }));
  expect(readShell(w())).toEqual({ calcs: null, reasons: null, docinfo: { title: 'Mill' } });
  // One property more than at the start: the two rows of the first write are gone from the file,
  // not just unlinked from the set.
  expect(savedText(w()).match(/IFCPROPERTYSINGLEVALUE/g)).toHaveLength(1 + (before.match(/IFCPROPERTYSINGLEVALUE/g)?.length ?? 0));
  editor.modelChange(writeShellOp({}));
  expect(savedText(w())).not.toContain('Orvane_Shell');
  while (editor.undo());
  expect(savedText(w())).toBe(before);
});

test('a record that could not be read back is refused, and the old ones stay', async () => {
  const { editor, w } = await openBuilding([0]);
  editor.modelChange(writeShellOp({ calcs: { a: 1 } }));
  // The JSON around the text adds 8 characters, so this is just over the limit. The length is
  // checked before anything is written.
  expect(() => editor.modelChange(writeShellOp({ calcs: { a: 'x'.repeat(LONGEST) } }))).toThrow('shell.err.long');
  expect(readShell(w()).calcs).toEqual({ a: 1 });
});

// Day 2 gives (2 + 4) % 7 = 6 and day 3 gives 0, the two values that count no hours. A task that
// finishes before it starts is left out, and a span above 36,500 days gives null.
test.each([
  [[{ start: 0, finish: 6 }], 40], // Thursday to Wednesday
  [[{ start: 2, finish: 3 }], 0], // a weekend
  [[{ start: -1, finish: -1 }, { start: 5, finish: 4 }], 8],
  [[{ start: 0, finish: 1 }, { start: 36_501, finish: 36_501 }], null],
  [[], null],
])('%j take %s working hours', (tasks, hours) => {
  expect(scheduleHours(tasks)).toBe(hours);
});
