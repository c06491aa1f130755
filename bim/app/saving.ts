/// Saving, and the question before unsaved work would be lost. A recovered model counts as unsaved until it
/// is saved, whatever its list of changes says.

import { Refusal } from '../../base/refusal';
import { ask } from '../../shell/dialogs/dialog';
import type { SaveResult } from '../../shell/files/host';
import { t } from '../../shell/texts/i18n';
import type { Core } from './context';
import { wordsOf } from '../core/words-of';
import type { ModelEntry } from '../core/state';

declare module '../core/state' {
  interface ModelEntry {
    stamp?: string; // of its file when it was opened or last saved: another one there is somebody else's work
    reshaped?: boolean; // it was said that saving gave its lines another form
  }
}

/// Work that would be missed. The colours of a view are saved with the rest, but nobody is asked about them.
export const unsaved = (entry: ModelEntry): boolean => !entry.link && !entry.elsewhere?.() && (entry.recovered === true || entry.editor.worked);

const IFC = [{ description: 'IFC', extensions: ['.ifc'] }];

export interface SaveHow {
  as?: boolean; // asks for a name
  replace?: boolean; // what somebody else has written in the file meanwhile
  /// For those who can't ask the person: what would be a question fails.
  unasked?: boolean;
}

/// Writes a model to its file, or where the person says. Gives whether it is safely written. Guarded actions
/// call this one; a guard does not nest.
export async function saveEntry(core: Core, entry: ModelEntry, how: SaveHow = {}): Promise<boolean> {
  const { app, events } = core;
  const { host } = app;
  const { as = false, replace = false, unasked = false } = how;
  // asked while the person's click still counts: putting a large model together takes time
  if (!as && entry.file) await host.allowWriting(entry.file);
  // while others work on it, too, the file gets what everybody has agreed on
  await entry.settled?.().catch(() => {
    throw new Refusal('live.save.waiting');
  });
  const { state, others } = entry.editor;
  const bytes = entry.editor.save();
  const name = entry.name.replace(/\.(ifczip|ifcxml|ifcx)$/i, '.ifc');
  const result: SaveResult = as ? await host.saveAs(bytes, name, IFC, undefined, false, entry.file) : await host.saveInner(entry.file, bytes, name, IFC, undefined, replace ? '' : entry.stamp);
  if (result.changed) return unasked ? refuseChanged(entry) : changedOnDisk(core, entry);
  if (result.error) {
    if (unasked) throw result.error;
    return notSaved(core, entry, result.error, bytes, name);
  }
  if (!result.ok) return false;

  const reshaped = !!entry.file && !entry.recovered && entry.ifc.api.file(entry.ifc.mid).hasOtherLines && !entry.reshaped;
  entry.reshaped ||= reshaped;
  entry.editor.saved(state, others);
  entry.recovered = false;
  entry.size = bytes.length;
  entry.savedAt = new Date().toISOString();
  entry.file = result.target ?? entry.file;
  entry.stamp = result.target?.stamp ?? entry.stamp;
  if (result.how === 'written' && result.name) entry.name = result.name;
  if (entry === app.cur()) app.ST.ifcName = entry.name;
  await events.emit('saved', entry);
  await events.emit('models', app.models);
  const said = t(result.how === 'downloaded' ? 'save.downloaded' : 'save.done', { file: result.name ?? entry.name });
  app.status(reshaped ? `${said} ${t('save.reshaped')}` : said, false, true);
  return true;
}

function refuseChanged(entry: ModelEntry): never {
  throw new Refusal('save.changed.refused', { file: entry.name });
}

/// Somebody else has written the file since it was opened: whose work stays is the person's to say.
async function changedOnDisk(core: Core, entry: ModelEntry): Promise<boolean> {
  const answer = await ask(t('save.changed.title', { file: entry.name }), t('save.changed.text'), [
    { id: 'cancel', label: t('shell.cancel') },
    { id: 'anew', label: t('save.anew'), kind: 'danger' },
    { id: 'replace', label: t('save.replace'), kind: 'danger' },
    { id: 'as', label: t('file.saveas') },
  ]);
  if (answer === 'as') return saveEntry(core, entry, { as: true });
  if (answer === 'replace') return saveEntry(core, entry, { replace: true });
  if (answer === 'anew') await core.loadAnew?.(entry);
  return false;
}

/// The work is still there: the person gets it out another way. A copy to the downloads needs nobody else.
async function notSaved(core: Core, entry: ModelEntry, error: Error, bytes: Uint8Array, name: string): Promise<boolean> {
  const gone = (error as { code?: unknown }).code === 'gone';
  const answer = await ask(t('save.failed.title', { file: entry.name }), wordsOf(error), [
    { id: 'cancel', label: t('shell.cancel') },
    { id: 'copy', label: t('save.copy'), kind: gone ? 'primary' : 'plain' },
    ...(gone ? [] : [{ id: 'as', label: t('file.saveas') }]),
  ]);
  if (answer === 'as') return saveEntry(core, entry, { as: true });
  if (answer === 'copy' && core.app.host.sendDownload(bytes, name, 'application/x-step')) core.app.status(t('save.copied', { file: name }), false, true);
  else core.app.status(t('save.failed.title', { file: entry.name }), true);
  return false;
}

/// Asks about unsaved edits of one model, or of all. True when the person may go on: all is saved, or they
/// said that it need not be.
export async function keepEdits(core: Core, entry?: ModelEntry): Promise<boolean> {
  const open = (entry ? [entry] : core.app.models).filter(unsaved);
  if (!open.length) return true;
  const file = open[0].name;
  const answer = await ask(t('keep.title', { n: open.length, file }), t('keep.text', { n: open.length, file, files: open.map(({ name }) => name).join(', ') }), [
    { id: 'cancel', label: t('keep.goon'), kind: 'plain' },
    { id: 'drop', label: t('keep.drop'), kind: 'danger' },
    { id: 'save', label: t('keep.save', { n: open.length }) },
  ]);
  if (answer === 'drop') return true;
  if (answer !== 'save') return false;
  for (const each of open) if (!(await saveEntry(core, each))) return false;
  return true;
}
