/// Tells the desktop host and whoever listens what the person did, undid and redid, and lets them ask for
/// one undo. An application feeds it from its list of changes.

export interface UndoReport {
  kind: 'do' | 'undo' | 'redo';
  step: string; // the step's label in the person's words, or empty
}

export interface UndoSource {
  depth(): number; // steps that can be undone
  post(type: 'edit.done', data: UndoReport): void;
  undoOne(): unknown;
  label(): string; // of the newest step
  document?(): object; // whose steps these are, where several documents are open
}

export interface UndoReporter {
  stepDone(label?: string): void;
  undone(): void;
  redone(): void;
  /// One undo for the host. False when there is nothing to undo.
  undo(): Promise<boolean>;
}

export function makeUndoReporter(source: UndoSource): UndoReporter {
  // The labels by depth: that of an undone step has left the list of changes when it is reported.
  const all = new WeakMap<object, string[]>();
  const only = {};
  const labelsNow = () => {
    const of = source.document?.() ?? only;
    let labels = all.get(of);
    if (!labels) all.set(of, (labels = []));
    return labels;
  };
  const report = (kind: UndoReport['kind'], step = '') => source.post('edit.done', { kind, step });

  return {
    stepDone(label = source.label()) {
      const labels = labelsNow();
      labels.length = Math.max(0, source.depth() - 1);
      labels.push(label);
      report('do', label);
    },
    undone: () => report('undo', labelsNow()[source.depth()]),
    redone: () => report('redo', source.label() || labelsNow()[source.depth() - 1]),
    async undo() {
      if (source.depth() === 0) return false;
      await source.undoOne();
      return true;
    },
  };
}

declare global {
  /// The reporter of the open document, published by the application's editor.
  var wjUndoReporter: UndoReporter | undefined;
}
