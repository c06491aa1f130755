/// Reads the cells of spreadsheet workbooks (Office Open XML, ECMA-376, and OpenDocument) as plain values: formulas
/// give their last result, and dates, which spreadsheets keep as numbers, the ISO text.

import { unzipSync } from 'fflate';
import { SaxesParser } from 'saxes';
import { readOpenDocument } from './open-document';

export type SheetValue = string | number | boolean | undefined;

export interface ReadSheet {
  name: string;
  rows: SheetValue[][]; // cells without a value are undefined or missing
}

export interface ReadOptions {
  maxBytes?: number; // unpacked; a small file can be made to unpack into more than a machine has
  /// Gives the page back between pieces of a large sheet.
  pause?: () => Promise<unknown>;
}

const PIECE = 256 * 1024; // bytes
const LAST_ROW = 1_048_576;
const LAST_COLUMN = 16_384;

/// The sheets in their order. It fails for what is no workbook.
export async function readXlsx(bytes: Uint8Array, { maxBytes = 1e9, pause }: ReadOptions = {}): Promise<ReadSheet[]> {
  let unpacked = 0;
  const files = unzipSync(bytes, {
    filter: ({ name, originalSize }) => {
      if (!/\.(xml|rels)$/i.test(name)) return false;
      unpacked += originalSize;
      if (unpacked > maxBytes) throw new Error('The workbook unpacks into too much to be read');
      return true;
    },
  });
  const paths = new Map(Object.keys(files).map((path) => [path.toLowerCase(), path]));
  const part = (path: string): Uint8Array | undefined => files[paths.get(path.toLowerCase()) ?? ''];
  const walk = (path: string, visit: Visitor) => parse(part(path) ?? new Uint8Array(), visit, pause);

  const targets = async (of: string) => {
    const [folder, name] = [of.slice(0, of.lastIndexOf('/') + 1), of.slice(of.lastIndexOf('/') + 1)];
    const found: { id: string; type: string; path: string }[] = [];
    await walk(`${folder}_rels/${name}.rels`, {
      open: (tag, { Id = '', Type = '', Target = '' }) => {
        if (tag === 'Relationship') found.push({ id: Id, type: Type.slice(Type.lastIndexOf('/') + 1), path: resolve(folder, Target) });
      },
    });
    return found;
  };
  const workbook = (await targets('')).find(({ type }) => type === 'officeDocument')?.path ?? 'xl/workbook.xml';
  if (!part(workbook) && part('content.xml')) return readOpenDocument((visit) => walk('content.xml', visit));
  if (!part(workbook)) throw new Error('The file is no workbook');

  const listed: { name: string; id: string }[] = [];
  let from1904 = false;
  await walk(workbook, {
    open: (tag, attributes) => {
      const id = Object.keys(attributes).find((name) => name.endsWith(':id')) ?? '';
      if (tag === 'sheet') listed.push({ name: attributes.name ?? '', id: attributes[id] ?? '' });
      if (tag === 'workbookPr') from1904 = /^(1|true)$/.test(attributes.date1904 ?? '');
    },
  });
  const parts = await targets(workbook);
  const pathOf = (type: string) => parts.find((each) => each.type === type)?.path ?? '';
  const shared = await readTexts((visit) => walk(pathOf('sharedStrings'), visit));
  const dates = await readDateStyles((visit) => walk(pathOf('styles'), visit));

  const sheets: ReadSheet[] = [];
  for (const { name, id } of listed) {
    const found = parts.find((each) => each.id === id);
    if (found?.type !== 'worksheet') continue; // a chart on a sheet of its own
    sheets.push({ name, rows: await readRows((visit) => walk(found.path, visit), shared, dates, from1904) });
  }
  return sheets;
}

// ---- XML

export interface Visitor {
  open?(tag: string, attributes: Record<string, string | undefined>): void;
  text?(text: string): void;
  close?(tag: string): void;
}

type Walk = (visit: Visitor) => Promise<void>;

/// Walks through a part, piece by piece. Tags come without their prefix.
async function parse(bytes: Uint8Array, { open, text, close }: Visitor, pause?: () => Promise<unknown>): Promise<void> {
  if (!bytes.length) return;
  const parser = new SaxesParser();
  const local = (name: string) => name.slice(name.indexOf(':') + 1);
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', (tag) => open?.(local(tag.name), tag.attributes));
  parser.on('closetag', (tag) => close?.(local(tag.name)));
  if (text) {
    parser.on('text', text);
    parser.on('cdata', text);
  }
  const decoder = new TextDecoder();
  for (let at = 0; at < bytes.length; at += PIECE) {
    parser.write(decoder.decode(bytes.subarray(at, at + PIECE), { stream: at + PIECE < bytes.length }));
    if (bytes.length > PIECE) await pause?.();
  }
  parser.close();
}

/// A target is relative to the folder of the part that names it, or begins at the file's root.
function resolve(folder: string, target: string): string {
  if (target.startsWith('/')) return target.slice(1);
  const path: string[] = [];
  for (const step of `${folder}${target}`.split('/')) {
    if (step === '..') path.pop();
    else if (step && step !== '.') path.push(step);
  }
  return path.join('/');
}

// ---- texts

/// Texts may be cut into runs of different looks, and carry a reading aid that isn't part of them.
function textReader(): Visitor & { take(): string } {
  let whole = '';
  let inText = false;
  let aside = false;
  return {
    open(tag) {
      if (tag === 'rPh') aside = true;
      inText = tag === 't';
    },
    text: (some) => void (inText && !aside && (whole += some)),
    close(tag) {
      if (tag === 'rPh') aside = false;
      if (tag === 't') inText = false;
    },
    take() {
      const taken = decoded(whole);
      whole = '';
      return taken;
    },
  };
}

/// Characters that XML can't hold are written by their code.
const decoded = (text: string) => text.replace(/_x([0-9a-f]{4})_/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)));

async function readTexts(walk: Walk): Promise<string[]> {
  const texts: string[] = [];
  const reader = textReader();
  await walk({ ...reader, close: (tag) => (reader.close?.(tag), tag === 'si' && texts.push(reader.take())) });
  return texts;
}

// ---- dates

/// Number formats that every workbook has and that show dates or times.
const BUILT_IN = new Set([14, 15, 16, 17, 18, 19, 20, 21, 22, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 45, 46, 47, 50, 51, 52, 53, 54, 55, 56, 57, 58]);

/// The cell formats that show a date, by their place.
async function readDateStyles(walk: Walk): Promise<Set<number>> {
  const own = new Map<number, string>();
  const dates = new Set<number>();
  let inCells = false;
  let at = 0;
  await walk({
    open(tag, attributes) {
      if (tag === 'numFmt') own.set(Number(attributes.numFmtId), attributes.formatCode ?? '');
      if (tag === 'cellXfs') inCells = true;
      if (tag !== 'xf' || !inCells) return;
      const format = Number(attributes.numFmtId);
      const code = own.get(format);
      if (code === undefined ? BUILT_IN.has(format) : showsDate(code)) dates.add(at);
      at++;
    },
    close: (tag) => void (tag === 'cellXfs' && (inCells = false)),
  });
  return dates;
}

/// Letters of a date stand outside quotes, escapes and brackets; [h] counts hours.
const showsDate = (code: string) => /[ymdhs]/i.test(code.replace(/"[^"]*"|\\.|_.|\*.|\[(?!h+\]|m+\]|s+\])[^\]]*\]/gi, '').replace(/general/gi, ''));

/// Day 60 is a 29 February 1900 that never was; the days before it are one further on.
export function dateText(serial: number, from1904 = false): string {
  const day = from1904 ? serial + 1462 : serial < 60 ? serial + 1 : serial;
  const time = new Date(Math.round((day - 25_569) * 86_400) * 1000);
  if (Number.isNaN(time.getTime())) return String(serial);
  const [date, clock] = time.toISOString().slice(0, 19).split('T');
  if (serial >= 0 && serial < 1) return clock;
  return clock === '00:00:00' ? date : `${date}T${clock}`;
}

// ---- cells

async function readRows(walk: Walk, shared: string[], dates: ReadonlySet<number>, from1904: boolean): Promise<SheetValue[][]> {
  const rows: SheetValue[][] = [];
  const inline = textReader();
  let row = -1;
  let column = -1;
  let type = '';
  let style = 0;
  let value = '';
  let inValue = false;
  const valueOf = (): SheetValue => {
    if (type === 'inlineStr') return inline.take();
    if (!value) return undefined;
    if (type === 's') return shared[Number(value)];
    if (type === 'b') return value === '1' || value === 'true';
    if (type && type !== 'n') return decoded(value);
    const number = Number(value);
    return dates.has(style) ? dateText(number, from1904) : number;
  };
  await walk({
    open(tag, { r = '', t = '', s = '' }) {
      inline.open?.(tag, {});
      inValue = tag === 'v';
      if (tag === 'row') {
        row = r ? Number(r) - 1 : row + 1;
        column = -1;
      } else if (tag === 'c') {
        column = r ? columnOf(r) : column + 1;
        [type, style, value] = [t, Number(s), ''];
      }
    },
    text(text) {
      if (inValue) value += text;
      else inline.text?.(text);
    },
    close(tag) {
      inline.close?.(tag);
      inValue = false;
      if (tag !== 'c') return;
      const found = valueOf();
      inline.take();
      if (found === undefined || !(row >= 0 && row < LAST_ROW && column >= 0 && column < LAST_COLUMN)) return;
      while (rows.length <= row) rows.push([]);
      rows[row][column] = found;
    },
  });
  return rows;
}

/// The column of a cell's place: 27 for "AB12".
function columnOf(place: string): number {
  let column = 0;
  for (const letter of place.toUpperCase()) {
    if (letter < 'A' || letter > 'Z') break;
    column = column * 26 + letter.charCodeAt(0) - 64;
  }
  return column - 1;
}
