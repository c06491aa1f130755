/// Writes composed sheets as one PDF and gives it to the person.

import { toPdf } from '../../formats/pdf/pages';
import type { HalvynContext } from '../core/state';
import type { ComposedSheet } from './compose';

/// The name of the file as it was saved, or false when the person declined.
export async function writePdf(app: HalvynContext, sheets: readonly ComposedSheet[], name: string): Promise<string | false> {
  const { bytes, missing } = await toPdf(sheets, { title: name });
  const saved = await app.host.download(bytes, `${safeName(name)}.pdf`, 'application/pdf');
  if (saved) app.status(missing ? app.t('sheet.printed.missing', { name: saved, n: missing }) : app.t('sheet.printed', { name: saved }), false, true);
  return saved;
}

/// A text as a file's name on every system.
export const safeName = (text: string): string => text.replace(/[\\/:*?"<>|\p{Cc}]+/gu, '-').replace(/\s+/g, ' ').trim().replace(/^\.+|[. ]+$/g, '').slice(0, 120) || 'sheet';
