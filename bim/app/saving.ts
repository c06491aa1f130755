/// Saving, and the question before unsaved work would be lost. A recovered model counts as unsaved until it
/// is saved, whatever its list of changes says.

import { ask } from '../../shell/dialogs/dialog';
import type { SaveResult } from '../../shell/files/host';
import { t } from '../../shell/texts/i18n';
import type { Core } from './context';
import type { ModelEntry } from '../core/state';

export const unsaved = (entry: ModelEntry): boolean => !entry.link && (entry.recovered === true || entry.editor.dirty);

const IFC = [{ description: 'IFC', extensions: ['.ifc'] }];

/// Writes a model to its file, or where the person says. Gives whether it is safely written. Guarded actions
/// call this one; a guard does not nest.
export async function saveEntry({ app, events }: Core, entry: ModelEntry, { as = false } = {}): Promise<boolean> {
  const { host } = app;
  // asked while the person's click still counts: putting a large model together takes time
  if (!as && entry.file) await host.allowWriting(entry.file);
  const { state } = entry.editor;
  const bytes = entry.editor.save();
  const name = entry.name.replace(/\.(ifczip|ifcxml|ifcx)$/i, '.ifc');
  const result: SaveResult = as ? await host.saveAs(bytes, name, IFC) : await host.saveInner(entry.file, bytes, name, IFC);
  if (result.error) throw result.error;
  if (!result.ok) return false;

  entry.editor.saved(state);
  entry.recovered = false;
  entry.size = bytes.length;
  entry.file = result.target ?? entry.file;
  if (result.how === 'written' && result.name) entry.name = result.name;
  if (entry === app.cur()) app.ST.ifcName = entry.name;
  await events.emit('saved', entry);
  await events.emit('models', app.models);
  app.status(t(result.how === 'downloaded' ? 'save.downloaded' : 'save.done', { file: result.name ?? entry.name }), false, true);
  return true;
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
