/// Writes composed sheets as one PDF and gives it to the person.

import { toPdf } from '../../formats/pdf/pages';
import { fontsFor } from '../../shell/files/pdf-fonts';
import type { HalvynContext } from '../core/state';
import type { ComposedSheet } from './compose';
import { safeName } from './print-names';
import { printSheets, type PrintStyle } from './print-style';

/// The name of the file as it was saved, or false when the person declined. All prints through the project's table.
export async function writePdf(app: HalvynContext, sheets: readonly ComposedSheet[], name: string, table: PrintStyle): Promise<string | false> {
  const ready = printSheets(sheets, table);
  const { bytes, missing } = await toPdf(ready, { title: name, fonts: await fontsFor(ready) });
  const saved = await app.host.download(bytes, `${safeName(name)}.pdf`, 'application/pdf');
  if (saved) app.status(missing ? app.t('sheet.printed.missing', { name: saved, n: missing }) : app.t('sheet.printed', { name: saved }), false, true);
  return saved;
}
