/// What a client is handed: a document, the drawings of the project in one PDF, and the document's tables for
/// spreadsheets.

import { zipSync } from 'fflate';
import { csvText } from '../../../base/csv';
import type { PdfPages } from '../../../formats/pdf/pages';
import { packageEntries } from '../../checks/permit/submission';
import type { Sheet } from '../../views/records/sheets';
import type { SheetDesk } from '../desk';
import { safeName } from '../print-names';
import { type Progress, writeSet } from '../write-set';
import type { DocTable } from './offered';

export interface Pack {
  title: string;
  pdf: Pick<PdfPages, 'bytes' | 'missing'>;
  tables: ReadonlyMap<string, DocTable>;
  desk: SheetDesk;
  sheets: readonly Sheet[];
  t(key: string): string;
}

export async function packOf({ title, pdf, tables, desk, sheets, t }: Pack, work: Progress): Promise<{ bytes: Uint8Array<ArrayBuffer>; missing: number }> {
  // Without sheets no drawings are written, and the pack is only the document and its tables.
  const drawings = sheets.length ? await writeSet(desk, sheets, { name: t('docs.pack.drawings'), out: 'pdf-one' }, '', work) : null;
  // The byte order mark before each CSV lets spreadsheets recognise UTF-8. Where a table has plain
  // rows, they replace the formatted ones under the same head.
  const files = packageEntries([
    { name: `${safeName(title)}.pdf`, data: pdf.bytes },
    drawings && { name: drawings.name, data: drawings.bytes },
    ...[...tables].map(([name, { head, rows, plain = rows }]) => ({ name: `${safeName(name)}.csv`, data: `\ufeff${csvText([head, ...plain])}` })),
  ]);
  // Names become keys of an object, so they have to differ by now: of two equal ones only the
  // later would stay. Two missing in the document and one in the drawings are reported as 3.
  return { bytes: new Uint8Array(zipSync(Object.fromEntries(files.map(({ name, data }) => [name, data])), { level: 1 })), missing: pdf.missing + (drawings?.missing ?? 0) };
}
