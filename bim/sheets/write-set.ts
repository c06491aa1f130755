/// Writes the sheets of a set: one PDF of all, or a file for each in a zip. The page gets its turn between views, and the
/// work can be stopped there.

import { zipSync } from 'fflate';
import { sha256 } from '../../base/sha256';
import { toPdf } from '../../formats/pdf/pages';
import { toSvg } from '../../formats/pdf/svg';
import { plotted } from '../../formats/plot-styles/page-setups';
import { fontsFor } from '../../shell/files/pdf-fonts';
import type { Sheet } from '../views/records/sheets';
import { cadFile, cadModel } from './cad';
import type { SheetDesk } from './desk';
import { plotNames } from './page-setups';
import { printSheets, styleSheetOf } from './print-style';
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

/// What of a set says how it is written.
export type WrittenAs = Pick<SheetSet, 'name' | 'out' | 'cad' | 'naming' | 'setup'>;

export async function writeSet(desk: SheetDesk, sheets: readonly Sheet[], { name, out, cad, naming = DEFAULT_NAMING, setup: setupName }: WrittenAs, date: string, { signal, progress }: Progress): Promise<WrittenSet> {
  const setup = desk.setupNamed(setupName);
  const table = desk.tableOf(setup);
  const lists = [];
  for (const [i, sheet] of sheets.entries()) {
    progress(i / sheets.length, sheet.number || sheet.title);
    lists.push(await desk.compose(sheet, () => signal.throwIfAborted()));
  }
  if (out === 'cad') {
    const sheetNames = distinctNames(sheets.map(({ number, title }) => [number, title].filter(Boolean).join(' ') || 'Sheet'));
    const { bytes, ext, mime } = await cadFile(cadModel(lists.map((list, i) => ({ ...list, name: sheetNames[i] })), { table, of: sheets, plots: plotNames(desk.now.pageSetups, setup?.name, (style) => styleSheetOf(desk.tableOf({ style }))), signal }), cad, signal);
    const file = `${fileName('{set}', { set: name })}.${ext}`;
    return { bytes, name: file, type: mime, missing: 0, files: [{ name: file, sheet: '', revision: '', pages: lists.length, bytes: bytes.length, print: sha256(bytes).slice(0, 20), of: sheets.map((sheet) => ({ sheet: sheet.id, revision: sheet.fields.revision ?? '' })) }] };
  }
  const printed = printSheets(lists, table);
  const pages = printed.map((list) => (setup && out !== 'svg-each' ? plotted(list, setup) : [list]));
  const ready = pages.flat();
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
  for (const [i, list] of printed.entries()) {
    signal.throwIfAborted();
    const made = end === 'svg' ? { bytes: new TextEncoder().encode(toSvg(list)), missing: 0 } : await toPdf(pages[i], { title: names[i], fonts: await fontsFor(pages[i]) });
    const file = `${names[i]}.${end}`;
    packed[file] = made.bytes;
    missing += made.missing;
    files.push(receipt(file, made.bytes, { pages: pages[i].length, sheet: sheets[i].id, revision: revision(sheets[i]) }));
  }
  return { bytes: new Uint8Array(zipSync(packed, { level: 0 })), name: `${fileName('{set}', { set: name })}.zip`, type: 'application/zip', missing, files };
}
