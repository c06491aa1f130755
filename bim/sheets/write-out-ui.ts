/// Writes sheets as files for the person, under a card that can stop it.

import { busy } from '../../shell/busy/busy';
import type { HalvynContext } from '../core/state';
import type { Sheet } from '../views/records/sheets';
import type { Operation } from '../write/operation';
import { today, type SheetDesk } from './desk';
import { addReceipt } from './sheet-sets';
import { writeSet, type WrittenAs } from './write-set';

/// The step that keeps the receipt, once the files are saved; nothing when the person declined or stopped it.
export async function writeOut(app: HalvynContext, desk: SheetDesk, set: WrittenAs, sheets: readonly Sheet[]): Promise<Operation | null> {
  const { t } = app;
  let receipt: Operation | null = null;
  await app.guard(async () => {
    const made = await busy({ title: t('sheet.drawing'), cancel: true }, (job) => writeSet(desk, sheets, set, today(), job));
    const saved = await app.host.download(made.bytes, made.name, made.type);
    if (!saved) return;
    app.status(made.missing ? t('sheet.printed.missing', { name: saved, n: made.missing }) : t('sheet.printed', { name: saved }), false, true);
    // who writes it is not known here
    const when = `${today()}T${new Date().toTimeString().slice(0, 8)}`;
    receipt = addReceipt({ id: `r${Date.now().toString(36)}`, set: set.name, when, by: '', out: set.out, files: made.files });
  });
  return receipt;
}
