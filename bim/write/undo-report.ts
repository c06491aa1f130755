/// Feeds the shell's undo reporter from the model editor: growth of its list of changes is a step done, and
/// the edit menu tells of what it undoes and redoes.

import { makeUndoReporter, type UndoReporter } from '../../shell/undo/reporter';

export interface UndoHook {
  rep: UndoReporter;
  settle(): void; // after every change that may have added a step
  undone(): void;
  redone(): void;
}

export interface UndoHookOptions {
  changes(): readonly { label?: string }[];
  undoOne(): unknown;
  win?: Window & typeof globalThis;
}

export function mountUndoHook({ changes, undoOne, win }: UndoHookOptions): UndoHook {
  const depth = () => changes().length;
  const label = () => changes().at(-1)?.label ?? '';
  let list = changes(); // another model has another one
  let seen = list.length;
  let asked = false; // while an undo runs that the reporter asked for
  const rep = makeUndoReporter({
    depth,
    label,
    document: changes,
    async undoOne() {
      asked = true;
      try {
        await undoOne();
      } finally {
        asked = false;
      }
    },
    post(type, data) {
      try {
        win?.dispatchEvent(new win.CustomEvent('wj-undo-report', { detail: { type, data } }));
      } catch {
        // nobody need listen
      }
    },
  });
  if (win) win.wjUndoReporter = rep;

  return {
    rep,
    settle() {
      const now = changes();
      if (now === list && now.length > seen && !asked) rep.stepDone(label());
      list = now;
      seen = now.length;
    },
    undone() {
      seen = depth();
      if (!asked) rep.undone();
    },
    redone() {
      seen = depth();
      rep.redone();
    },
  };
}
