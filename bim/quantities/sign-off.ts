/// The sentence under an exported schedule that says whether a person signed the document off.

import { csvText } from '../../base/csv';
import type { Translate } from '../../base/texts';

export interface DocumentInfo {
  signed?: unknown; // rows of name, role and day ("2026-12-22"), the newest last
}

/// `saved` is when the file was last written: a sign-off of an earlier day is out of date.
export function signoffLine(document: DocumentInfo | null | undefined, t: Translate, saved = ''): string {
  const rows = Array.isArray(document?.signed) ? (document.signed as unknown[]) : [];
  const last = rows.findLast((row): row is { name: string; on: string } => {
    const { name, on } = (row ?? {}) as Record<string, unknown>;
    return typeof name === 'string' && name.trim() !== '' && typeof on === 'string';
  });
  if (!last) return t('shell.docinfo.signoff.none');
  const stale = last.on < saved.slice(0, 10);
  return t(stale ? 'shell.docinfo.signoff.stale' : 'shell.docinfo.signoff.done', { who: last.name, when: last.on });
}

/// A table's text with the sentence under it.
export const withSignoffLine = (csv: string, line: string): string => `${csv}${csv && !csv.endsWith('\n') ? '\r\n' : ''}\r\n${csvText([[line]])}`;
