/// A change that a dialog makes. The dialog stays open and says itself what went wrong.

import { wordsOf } from './words-of';
import type { HalvynContext } from './state';
import type { Journal } from '../write/journal';
import type { Operation } from '../write/operation';

export interface Committed<R> {
  result?: R; // absent when nothing was written
  problem: string; // words, or empty
}

/// One undo step; `verb` is a text key.
export async function commit<R extends object>(app: HalvynContext, operation: Operation<R>, { label, verb }: { label: string; verb: string }): Promise<Committed<R & { journal: Journal }>> {
  const done: Committed<R & { journal: Journal }> = { problem: app.t('busy.wait') };
  await app.edit((editor) => {
    try {
      done.result = editor.modelChange(operation, { label, verb: app.t(verb) });
      done.problem = '';
    } catch (error) {
      done.problem = wordsOf(error);
      throw error;
    }
  });
  return done;
}
