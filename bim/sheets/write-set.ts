/// Writes the sheets of a set: one PDF of all, or a file for each in a zip. The page gets its turn between views, and the
/// work can be stopped there.

import { zipSync } from 'fflate';
import { sha256 } from '../../base/sha256';
import { PdfOut } from '../../formats/pdf/pages';
import { toSvg } from '../../formats/pdf/svg';
import { plotted } from '../../formats/plot-styles/page-setups';
import { fontsFor } from '../../shell/files/pdf-fonts';
import { nextTurn } from '../ifc/api';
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

/**
 * Compared with the number of sheets in the set: 30 keep their drawings, 31 do not.
 */
const MOST_KEPT = 30; // sheets; the drawings of longer sets are let go as soon as they are written

/**
 * Three ways out: a CAD set gathers all its lists and writes one file; one PDF grows sheet by
 * sheet; separate PDFs or SVGs collect in `packed` and are zipped at the end. An abort throws out
 * of here, so no half-written set is returned.
 */
export async function writeSet(desk: SheetDesk, sheets: readonly Sheet[], { name, out, cad, naming = DEFAULT_NAMING, setup: setupName }: WrittenAs, date: string, { signal, progress }: Progress): Promise<WrittenSet> {
  const setup = desk.setupNamed(setupName);
  const table = desk.tableOf(setup);
  const composed = async (i: number) => {
    const sheet = sheets[i];
    // Told before the work on a sheet, so four sheets report 0, 0.25, 0.5 and 0.75, and never 1.
    progress(i / sheets.length, sheet.number || sheet.title);
    // The callback lets `compose` stop in the middle of a sheet; the check after it catches an
    // abort that came since.
    const made = await desk.compose(sheet, () => signal.throwIfAborted());
    signal.throwIfAborted();
    return made;
  };
  const revision = (sheet: Sheet) => sheet.fields.revision ?? '';
  // `more` is spread last, so it overrides the blank sheet, the blank revision and the single
  // page. The print is the first 20 hex digits of the digest.
  const receipt = async (file: string, bytes: Uint8Array<ArrayBuffer>, more: Partial<ReceiptFile>): Promise<ReceiptFile> => ({ name: file, sheet: '', revision: '', pages: 1, bytes: bytes.length, print: (await digest(bytes)).slice(0, 20), ...more });
  const of = sheets.map((sheet) => ({ sheet: sheet.id, revision: revision(sheet) }));
  if (out === 'cad') {
    const sheetNames = distinctNames(sheets.map(({ number, title }) => [number, title].filter(Boolean).join(' ') || 'Sheet'));
    const lists = [];
    // One after the other, not at once, so that progress climbs in order and an abort leaves the
    // later sheets undone.
    for (const [i] of sheets.entries()) lists.push({ ...(await composed(i)), name: sheetNames[i] });
    const plots = plotNames(desk.now.pageSetups, setup?.name, (style) => styleSheetOf(desk.tableOf({ style })));
    const { bytes, ext, mime } = await cadFile(await cadModel(lists, { table, of: sheets, plots, signal }), cad, signal);
    const file = `${fileName('{set}', { set: name })}.${ext}`;
    return { bytes, name: file, type: mime, missing: 0, files: [await receipt(file, bytes, { pages: lists.length, of })] };
  }
  const one = out === 'pdf-one' ? new PdfOut(name) : null;
  // Two sheets may come to the same name under the naming pattern; as keys of `packed` the second
  // would replace the first.
  const names = distinctNames(sheets.map((sheet) => fileName(naming, { number: sheet.number, title: sheet.title, revision: revision(sheet), set: name, date })));
  const packed: Record<string, Uint8Array> = {};
  const files: ReceiptFile[] = [];
  let missing = 0;
  for (const [i, sheet] of sheets.entries()) {
    const [list] = printSheets([await composed(i)], table);
    if (out === 'svg-each') {
      packed[`${names[i]}.svg`] = new TextEncoder().encode(toSvg(list));
      files.push(await receipt(`${names[i]}.svg`, packed[`${names[i]}.svg`] as Uint8Array<ArrayBuffer>, { sheet: sheet.id, revision: revision(sheet) }));
    } else {
      // A page setup may turn one sheet into several pages, so the receipt counts these and not
      // the sheets.
      const pages = setup ? plotted(list, setup) : [list];
      // The shared PDF if there is one, or a fresh one that is finished within this turn of the
      // loop.
      const pdf = one ?? new PdfOut(names[i]);
      for (const page of pages) await pdf.add(page, await fontsFor([page]));
      if (!one) {
        const made = pdf.finish();
        packed[`${names[i]}.pdf`] = made.bytes;
        // Adds up over separate PDFs only. The shared PDF gives its own total when it is finished,
        // after the loop.
        missing += made.missing;
        files.push(await receipt(`${names[i]}.pdf`, made.bytes, { pages: pages.length, sheet: sheet.id, revision: revision(sheet) }));
      }
    }
    // The second list holds the views that later sheets still need, so that a view shared with one
    // of them can be told apart.
    if (sheets.length > MOST_KEPT) desk.sources.forget(sheet.views, sheets.slice(i + 1).flatMap(({ views }) => views));
    await nextTurn();
  }
  if (one) {
    const { bytes, missing: lost } = one.finish();
    const file = `${fileName('{set}', { set: name })}.pdf`;
    return { bytes, name: file, type: 'application/pdf', missing: lost, files: [await receipt(file, bytes, { pages: one.length, of })] };
  }
  // Level 0 stores the files without compressing them.
  return { bytes: new Uint8Array(zipSync(packed, { level: 0 })), name: `${fileName('{set}', { set: name })}.zip`, type: 'application/zip', missing, files };
}

/// The platform's own digest leaves the page its turn. Pages of plain addresses have none.
async function digest(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const subtle = (globalThis.crypto as Partial<Crypto> | undefined)?.subtle;
  // Each byte is padded to two digits: 10 must give "0a", or the digits after it would shift.
  return subtle ? [...new Uint8Array(await subtle.digest('SHA-256', bytes))].map((byte) => byte.toString(16).padStart(2, '0')).join('') : sha256(bytes);
}
