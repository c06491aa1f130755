/*
 * Drives a reporter from a plain array that plays the application's list of changes. The array is
 * altered first and the matching call made after, because the reporter finds a label by the depth
 * it then reads.
 */
import { expect, test } from 'vitest';
import { makeUndoReporter, type UndoReport } from './reporter';

test('steps are reported with their own labels, also after they have left the list', async () => {
  const changes: string[] = [];
  const posted: UndoReport[] = [];
  const reporter = makeUndoReporter({
    depth: () => changes.length,
    post: (type, data) => posted.push({ ...data, step: `${type} ${data.step}` }),
    undoOne: () => changes.pop(),
    label: () => changes.at(-1) ?? '',
  });
  // Empties the list as it reads, so each check sees only the reports since the one before.
  const take = () => posted.splice(0).map(({ kind, step }) => `${kind}: ${step}`);

  expect(await reporter.undo()).toBe(false);
  for (const label of ['Wall', 'Door']) {
    changes.push(label);
    reporter.stepDone();
  }
  expect(take()).toEqual(['do: edit.done Wall', 'do: edit.done Door']);

  changes.pop();
  // The depth is now 1, and the label remembered at index 1 is still "Door".
  reporter.undone();
  changes.push('Door');
  reporter.redone();
  expect(take()).toEqual(['undo: edit.done Door', 'redo: edit.done Door']);

  // the host's own undo is not told back to it
  expect(await reporter.undo()).toBe(true);
  expect(changes).toEqual(['Wall']);
  expect(take()).toEqual([]);
  changes.pop();
  reporter.undone();
  expect(take()).toEqual(['undo: edit.done Wall']);
});
