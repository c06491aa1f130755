/// Opens the shell's project record with what the model keeps of it, and keeps what the person changed as one step.

import { editRecords } from '../../shell/records/records-ui';
import { ModelWriter } from '../write/writer';
import { readShell, writeShellOp } from '../model/shell-records';
import type { HalvynContext } from '../core/state';

export async function editProjectRecord(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const { editor, ifc } = entry;
  const before = readShell(new ModelWriter(editor.W, ifc.api, ifc.mid));
  const next = await editRecords(before);
  const same = (['calcs', 'reasons', 'docinfo'] as const).every((kind) => JSON.stringify(next?.[kind]) === JSON.stringify(before[kind]));
  if (!next || same || entry !== app.cur()) return;
  await app.edit(() => {
    editor.modelChange(writeShellOp(next), { label: app.t('records.title'), verb: app.t('model.verb.changed') });
    app.status(app.t('records.kept'), false, true);
  });
}
