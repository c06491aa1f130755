/// The recovery copies of open models. A copy exists exactly while a model has work that no file holds:
/// edits since the last save, or everything, when it was itself brought back from a copy.

import { dispose, type Dispose } from '../../../base/dispose';
import { IfcFile } from '../../ifc/model';
import { type IfcDelta, ifcJournal, type IfcWhole, readIfcCopy } from '../../model/ifc-journal';
import { unsaved } from '../saving';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { Autosave, AutosaveDoc, Copy } from '../../../shell/autosave/autosave';
import { fileOf } from './copied-file';

declare module '../../core/state' {
  interface ModelEntry {
    asDoc?: AutosaveDoc;
  }
}

const POLL = 250; // ms
const POLLS = 480; // a large model that is read anew is closed for a while

/// Keeps a copy of every open model from now on.
export function keepCopies(app: HalvynContext, autosave: Autosave): Dispose {
  const follow = (entry: ModelEntry) => {
    if (unsaved(entry)) entry.asDoc?.changed();
    else if (entry.asDoc?.savedAt || entry.asDoc?.dirty) void entry.asDoc.clean();
  };
  const begin = (models: ModelEntry[]) => {
    for (const entry of models) if (!entry.link) entry.asDoc ??= docOf(autosave, entry);
  };
  begin(app.models);
  return dispose(
    app.on('models', begin),
    app.on('edit', ({ entry }) => follow(entry)),
    app.on('saved', async (entry) => {
      await entry.asDoc?.clean();
      if (entry.asDoc && entry.asDoc.name !== entry.name) await entry.asDoc.rename(entry.name);
    }),
  );
}

function docOf(autosave: Autosave, entry: ModelEntry): AutosaveDoc {
  const { ifc, editor } = entry;
  const meta = () => ({ name: entry.name, changes: editor.changes.length });
  const file = () => (ifc.modelID === undefined || !ifc.api.models.has(ifc.modelID) ? null : ifc.api.file(ifc.modelID));
  // as the model stands: its own save writes some elements as other classes, and the rows that follow don't say so
  const journal = ifcJournal({ file, whole: () => ifc.api.file(ifc.mid).save(), meta });
  const when = (give: () => Promise<unknown>) => async () => {
    for (let polls = 0; !file() && polls < POLLS; polls++) await new Promise((resolve) => setTimeout(resolve, POLL));
    return file() && unsaved(entry) ? give() : undefined;
  };
  return autosave.doc({
    id: entry.tag,
    name: entry.name,
    journal: { epoch: () => journal.epoch(), base: when(() => journal.base()), delta: when(() => journal.delta()) },
    // a browser's file handle can be stored, and a path is a text
    meta: () => ({ ...meta(), path: entry.file?.path ?? null, handle: entry.file?.handle ?? null, stamp: entry.stamp ?? '' }),
  });
}

/// Opens a copy as a model that counts as unsaved. The old copy goes only when the new page has its own, or
/// when the person has saved or given the model up.
export async function recoverModel(app: HalvynContext, autosave: Autosave, copy: Copy, instead?: () => Promise<void>): Promise<ModelEntry | null> {
  const whole = copy.data as IfcWhole;
  const bytes = readIfcCopy(whole.bytes, (copy.segments ?? []) as IfcDelta[], (each) => new IfcFile(each));
  const entry = await app.openIfc(bytes, { name: copy.name, file: fileOf(copy, app.host), recovered: true, instead });
  if (!entry) return null;
  const doc = (entry.asDoc ??= docOf(autosave, entry));
  const over = () => {
    doc.onSaved = undefined;
    off();
    void autosave.discard(copy.key);
  };
  const off = dispose(
    app.on('saved', (saved) => saved === entry && over()),
    app.on('models', (models) => models.includes(entry) || over()),
  );
  doc.onSaved = over;
  doc.changed();
  doc.write();
  return entry;
}
