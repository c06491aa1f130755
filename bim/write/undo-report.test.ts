/*
 * Checks which events a window hears when a list of changes grows, shrinks or is swapped for
 * another. A bare EventTarget plays the window and a plain array the editor's list. A test alters
 * the array and then calls settle, undone or redone by hand, as the hook does not notice the array
 * changing by itself. The details of the events are collected in order and compared at the end.
 */
import { expect, test } from 'vitest';
import { mountUndoHook } from './undo-report';

function setUp() {
  const changes: { label: string }[] = [];
  const told: unknown[] = [];
  const win = new EventTarget() as Window & typeof globalThis;
  // The hook builds its event with the window's own CustomEvent, which a bare EventTarget lacks.
  // Without this line the hook's post would throw, swallow the error and tell nothing.
  win.CustomEvent = CustomEvent;
  win.addEventListener('wj-undo-report', (event) => told.push((event as CustomEvent).detail));
  const undo = () => {
    // The entry goes before the hook hears of it, because undone takes the new length as the one
    // already seen.
    changes.pop();
    hook.undone();
  };
  const hook = mountUndoHook({ changes: () => changes, undoOne: undo, win });
  return { changes, told, hook, win, undo };
}

const report = (kind: string, step: string) => ({ type: 'edit.done', data: { kind, step } });

test('steps are told as they are done, undone and redone', () => {
  const { changes, told, hook, undo } = setUp();
  hook.settle();
  changes.push({ label: 'Wall' }, { label: 'Script' });
  changes.splice(0, 2, { label: 'Script' }); // two changes folded into one step
  hook.settle();
  undo();
  changes.push({ label: 'Script' });
  hook.redone();
  hook.settle();
  expect(told).toEqual([report('do', 'Script'), report('undo', 'Script'), report('redo', 'Script')]);
});

test('an undo that the reporter asked for is not told back to it', async () => {
  const { changes, told, hook, win } = setUp();
  changes.push({ label: 'Wall' });
  hook.settle();
  // The reporter's undo comes back through undo above, so undone runs while the hook knows that it
  // was asked, and only the length is updated.
  expect(await win.wjUndoReporter?.undo()).toBe(true);
  hook.settle();
  expect(told).toEqual([report('do', 'Wall')]);
  expect(changes).toEqual([]);
});

test('going over to another model is no step', () => {
  const models = [[{ label: 'Wall' }], [{ label: 'Door' }, { label: 'Window' }]];
  const told: string[] = [];
  const win = new EventTarget() as Window & typeof globalThis;
  win.CustomEvent = CustomEvent;
  win.addEventListener('wj-undo-report', (event) => told.push((event as CustomEvent<{ data: { step: string } }>).detail.data.step));
  let [active] = models;
  const hook = mountUndoHook({ changes: () => active, undoOne: () => {}, win });
  // The length goes from 1 to 2, just as after a step, but the array is another one, so settle
  // only takes over its length. The Roof pushed later is then the first growth it tells.
  [, active] = models;
  hook.settle();
  expect(told).toEqual([]);
  active.push({ label: 'Roof' });
  hook.settle();
  expect(told).toEqual(['Roof']);
});

test('without a window the hook still works', () => {
  const changes = [{ label: 'Wall' }];
  const hook = mountUndoHook({ changes: () => changes, undoOne: () => changes.pop() });
  hook.settle();
  hook.undone();
  expect(hook.rep).toBeDefined();
});
