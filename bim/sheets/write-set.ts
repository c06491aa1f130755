/// Writes the sheets of a set: one PDF of all, or a file for each in a zip. The page gets its turn between views, and the
/// work can be stopped there.

import { zipSync } from 'fflate';
import { sha256 } from '../../base/sha256';
import { toPdf } from '../../formats/pdf/pages';
import { toSvg } from '../../formats/pdf/svg';
import { fontsFor } from '../../shell/files/pdf-fonts';
import type { Sheet } from '../views/records/sheets';
import { cadFile, cadModel } from './cad';
import type { SheetDesk } from './desk';
import { printSheets } from './print-style';
import { DEFAULT_NAMING, distinctNames, fileName, type ReceiptFile, type SheetSet } from './sheet-sets';

export interface WrittenSet {
  bytes: Uint8Array<ArrayBuffer>;
  name: string;
  type: string;
  missing: number; // characters that stand as "?"
  files: ReceiptFile[];
}

export interface Progress {
  signal: AbortSignal;
  progress(part: number, doing: string): void;
}

export async function writeSet(desk: SheetDesk, sheets: readonly Sheet[], { name, out, cad, naming = DEFAULT_NAMING }: Pick<SheetSet, 'name' | 'out' | 'cad' | 'naming'>, date: string, { signal, progress }: Progress): Promise<WrittenSet> {
  const lists = [];
  for (const [i, sheet] of sheets.entries()) {
    progress(i / sheets.length, sheet.number || sheet.title);
    lists.push(await desk.compose(sheet, () => signal.throwIfAborted()));
  }
  if (out === 'cad') {
    const sheetNames = distinctNames(sheets.map(({ number, title }) => [number, title].filter(Boolean).join(' ') || 'Sheet'));
    const { bytes, ext, mime } = await cadFile(cadModel(lists.map((list, i) => ({ ...list, name: sheetNames[i] })), { table: desk.printTable, of: sheets, signal }), cad, signal);
    const file = `${fileName('{set}', { set: name })}.${ext}`;
    return { bytes, name: file, type: mime, missing: 0, files: [{ name: file, sheet: '', revision: '', pages: lists.length, bytes: bytes.length, print: sha256(bytes).slice(0, 20), of: sheets.map((sheet) => ({ sheet: sheet.id, revision: sheet.fields.revision ?? '' })) }] };
  }
  const ready = printSheets(lists, desk.printTable);
  const revision = (sheet: Sheet) => sheet.fields.revision ?? '';
  const receipt = (file: string, bytes: Uint8Array, more: Partial<ReceiptFile>): ReceiptFile => ({ name: file, sheet: '', revision: '', pages: 1, bytes: bytes.length, print: sha256(bytes).slice(0, 20), ...more });
  if (out === 'pdf-one') {
    const { bytes, missing } = await toPdf(ready, { title: name, fonts: await fontsFor(ready) });
    const file = `${fileName('{set}', { set: name })}.pdf`;
    return { bytes, name: file, type: 'application/pdf', missing, files: [receipt(file, bytes, { pages: ready.length, of: sheets.map((sheet) => ({ sheet: sheet.id, revision: revision(sheet) })) })] };
  }
  const end = out === 'svg-each' ? 'svg' : 'pdf';
  const names = distinctNames(sheets.map((sheet) => fileName(naming, { number: sheet.number, title: sheet.title, revision: revision(sheet), set: name, date })));
  const packed: Record<string, Uint8Array> = {};
  const files: ReceiptFile[] = [];
  let missing = 0;
  for (const [i, list] of ready.entries()) {
    signal.throwIfAborted();
    const made = end === 'svg' ? { bytes: new TextEncoder().encode(toSvg(list)), missing: 0 } : await toPdf(list, { title: names[i], fonts: await fontsFor([list]) });
    const file = `${names[i]}.${end}`;
    packed[file] = made.bytes;
    missing += made.missing;
    files.push(receipt(file, made.bytes, { sheet: sheets[i].id, revision: revision(sheets[i]) }));
  }
  return { bytes: new Uint8Array(zipSync(packed, { level: 0 })), name: `${fileName('{set}', { set: name })}.zip`, type: 'application/zip', missing, files };
}
