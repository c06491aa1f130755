/// Several operations as one change, with one journal: all of them are done, or none.

import type { Journal } from './journal';
import type { ModelHandle, Operation, OpResult } from './operation';
import { ModelWriter } from './writer';

/// The result is that of the last one.
export function together(operations: readonly ((editor: ModelHandle) => OpResult & { journal: Journal })[]): Operation {
  return (editor) => {
    if (editor.mid === null) throw new Error('No model is open.');
    let result: OpResult = {};
    // runs inside this one become part of it
    const { journal } = new ModelWriter(editor.W, editor.api, editor.mid).run(() => {
      for (const operation of operations) {
        const { id, ids } = operation(editor);
        result = { id, ids };
      }
    });
    return { ...result, journal };
  };
}
