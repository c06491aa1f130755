/// Tells the shell and the desktop host of every step that is done, undone or done again, and lets them ask
/// for one undo.

import { makeUndoReporter, type UndoReporter } from '../../shell/undo/reporter';
import type { EditorChange } from '../model/editor';

export interface UndoHook {
  rep: UndoReporter;
  /// After every change that may have added a step.
  settle(): void;
  undone(): void;
  redone(): void;
}

export interface UndoHookParts {
  changes(): readonly EditorChange[];
  undoOne(): unknown;
  win?: Window & typeof globalThis;
}

export function mountUndoHook({ changes, undoOne, win }: UndoHookParts): UndoHook {
  let depth = changes().length;
  let asked = false; // the reporter itself undoes, and needs no report of it
  const rep = makeUndoReporter({
    depth: () => changes().length,
    label: () => changes().at(-1)?.label ?? '',
    post(type, data) {
      try {
        win?.dispatchEvent(new CustomEvent('wj-undo-report', { detail: { type, data } }));
      } catch {
        // nobody has to listen
      }
    },
    async undoOne() {
      asked = true;
      try {
        await undoOne();
      } finally {
        asked = false;
      }
    },
  });
  if (win) win.wjUndoReporter = rep;
  return {
    rep,
    settle() {
      const grown = changes().length > depth;
      depth = changes().length;
      if (grown && !asked) rep.stepDone();
    },
    undone() {
      depth = changes().length;
      if (!asked) rep.undone();
    },
    redone() {
      depth = changes().length;
      rep.redone();
    },
  };
}
