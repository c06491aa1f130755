/// Writing what tools change, each as one undo step, and letting the views follow while the person draws on.

import { say } from '../../../shell/dialogs/message';
import { wordsOf } from '../../core/words-of';
import type { EditorChange, IfcEditor } from '../../model/editor';
import { mergeJournals, type Journal } from '../../write/journal';
import type { OpResult } from '../../write/operation';
import type { CommitMeta, DrawKit } from './kit';
import type { Surface } from './surface';

export interface Commits {
  members: Pick<DrawKit, 'commit' | 'follow' | 'mergeJournals' | 'status' | 'undo'>;
  goOn(): void; // the person does something else: what went wrong needs no longer be said
}

export function planCommits({ app, S, extensions }: Surface, settled: () => void): Commits {
  const { ST } = app;
  /// What went wrong is said until the person goes on.
  let erred = false;
  const status = (text: string, isError = false) => {
    erred = isError;
    if (isError) app.status(text, true);
    else say(text);
  };

  const commit = <R extends OpResult & { journal: Journal }>(operation: (editor: IfcEditor) => R, meta: CommitMeta = {}): R | null => {
    const { editor } = ST;
    const refused = (error: unknown) => {
      const text = wordsOf(error);
      if (meta.onError) meta.onError(error, text);
      else status(text, true);
      return null;
    };
    if (!editor || !app.cur()) return refused(new Error(app.t('app.why.nomodel')));
    if (ST.busy && !S.reloading) return refused(new Error(app.t('busy.wait')));
    let result: R;
    try {
      result = editor.modelChange(operation, { label: meta.label, verb: meta.verb, by: meta.by, look: meta.look });
    } catch (error) {
      return refused(error);
    }
    status(''); // what was said before is over
    void follow(editor.changes.at(-1)!, meta.select);
    return result;
  };

  /// The views follow changes one after the other.
  const waiting: { change: EditorChange; select?: Iterable<number>; shown?: () => void }[] = [];
  const show = async () => {
    try {
      while (waiting.length) {
        const { change, select: keys, shown } = waiting.shift()!;
        await app.afterEdit('done', change).finally(shown);
        if (keys) app.select(keys);
      }
    } finally {
      S.reloading = false;
    }
    if (S.reselect) app.select(S.reselect());
    S.reselect = null;
    settled();
    for (const each of extensions.with('settled')) each.settled();
  };
  const follow = async (change: EditorChange, select?: Iterable<number>, shown?: () => void) => {
    waiting.push({ change, select, shown });
    if (S.reloading) return;
    S.reloading = true;
    // again, should something else take so long that this gave up
    while (waiting.length) await app.guard(show);
  };

  return {
    members: { commit, follow: (change) => new Promise((shown) => void follow(change, undefined, shown)), mergeJournals, status, undo: () => void app.commands.execute('edit.undo') },
    goOn() {
      if (erred) status('');
    },
  };
}
