/// TrueType fonts: which glyph stands for a character, how far it runs, and a smaller font with only some of the glyphs.
/// Numbers in font files are big-endian.

import { unzlibSync } from 'fflate';

/**
 * By four-character tag, with its trailing space where it has one, as in "cvt ". The arrays may be
 * views of the file's bytes, which therefore must not change while the font is in use.
 */
export type Tables = Readonly<Record<string, Uint8Array>>;

/**
 * The constructor reads the measures and the character map once; advances, bearings and outlines
 * are looked up in the tables when asked for. All measures are in font units, unitsPerEm to the
 * em.
 */
export class TrueType {
  readonly tables: Tables;
  readonly unitsPerEm: number;
  readonly bold: boolean;
  readonly ascent: number;
  readonly descent: number;
  readonly box: readonly [number, number, number, number];
  private readonly glyphs: Map<number, number>;
  private readonly wide: number; // how many glyphs have an advance of their own
  private readonly long: boolean; // offsets of 32 bits

  constructor(bytes: Uint8Array) {
    const tables = latin(bytes, 0, 4) === 'wOFF' ? unpacked(bytes) : tablesOf(bytes);
    // Fonts with PostScript outlines have no "glyf" or "loca" and are turned away here.
    for (const tag of ['head', 'hhea', 'hmtx', 'maxp', 'loca', 'glyf', 'cmap']) if (!tables[tag]) throw new Error(`The font has no table "${tag}"`);
    this.tables = tables;
    const head = viewOf(tables.head);
    this.unitsPerEm = head.getUint16(18);
    // Lets segments() try fonts of the wanted weight first.
    this.bold = (head.getUint16(44) & 1) !== 0;
    this.box = [head.getInt16(36), head.getInt16(38), head.getInt16(40), head.getInt16(42)];
    this.long = head.getInt16(50) === 1;
    const hhea = viewOf(tables.hhea);
    [this.ascent, this.descent, this.wide] = [hhea.getInt16(4), hhea.getInt16(6), hhea.getUint16(34)];
    this.glyphs = readCmap(tables.cmap);
  }

  /// 0 when the font has none.
  glyph(codePoint: number): number {
    return this.glyphs.get(codePoint) ?? 0;
  }

  advance(glyph: number): number {
    // Glyphs past the last full record share its advance: with 3 records, glyph 10 reads at byte
    // 8.
    return viewOf(this.tables.hmtx).getUint16(4 * Math.min(glyph, this.wide - 1));
  }

  private bearing(glyph: number): number {
    // After the full records come bare bearings of two bytes: with 3 records, glyph 5 reads at 12
    // + 4 = 16.
    const at = glyph < this.wide ? 4 * glyph + 2 : 4 * this.wide + 2 * (glyph - this.wide);
    return at + 2 <= this.tables.hmtx.length ? viewOf(this.tables.hmtx).getInt16(at) : 0;
  }

  outline(glyph: number): Uint8Array {
    const loca = viewOf(this.tables.loca);
    // The short format stores half of each offset.
    const at = (i: number) => (this.long ? loca.getUint32(4 * i) : 2 * loca.getUint16(2 * i));
    // A glyph ends where the next one begins, so entry glyph + 1 must exist as well. The result is
    // a view of the font: copy it before writing to it.
    return (glyph + 1) * (this.long ? 4 : 2) < this.tables.loca.length ? this.tables.glyf.subarray(at(glyph), at(glyph + 1)) : new Uint8Array();
  }

  /// A font of these glyphs in this order, with those that they are put together of behind them.
  subset(wanted: readonly number[], name: string): Uint8Array {
    // The wanted glyphs keep their places, because FontUse has already written those places into
    // the pages as codes.
    const order = [...wanted];
    const place = new Map(order.map((glyph, i) => [glyph, i]));
    // The loop also visits what is pushed while it runs, so nested parts are found, and the check
    // of `place` stops repeats. If glyph 50 is made of 7 and 9, [0, 50] becomes [0, 50, 7, 9].
    for (const glyph of order) {
      for (const { gid } of components(this.outline(glyph))) {
        if (!place.has(gid)) place.set(gid, order.push(gid) - 1); // and what that one is made of, in its turn
      }
    }
    const outlines = order.map((glyph) => {
      // A copy, since the part numbers are rewritten to their new places: 7 becomes 2 and 9
      // becomes 3 in that example.
      const own = this.outline(glyph).slice();
      for (const { gid, at } of components(own)) viewOf(own).setUint16(at, place.get(gid)!);
      return own;
    });
    // One entry more than there are glyphs, so that the last one has an end.
    const loca = new Uint8Array(4 * (order.length + 1));
    const glyf = new Uint8Array(outlines.reduce((sum, { length }) => sum + padded(length), 0));
    const hmtx = new Uint8Array(4 * order.length);
    let end = 0;
    outlines.forEach((own, i) => {
      viewOf(loca).setUint32(4 * i, end);
      glyf.set(own, end);
      end += padded(own.length);
      // Every glyph gets a full record, which is why "hhea" below counts them all.
      viewOf(hmtx).setUint16(4 * i, this.advance(order[i]));
      viewOf(hmtx).setInt16(4 * i + 2, this.bearing(order[i]));
    });
    viewOf(loca).setUint32(4 * order.length, end);
    // Works on a copy, so the font can be cut again for another file.
    const changed = (tag: string, write: (view: DataView) => void) => {
      const table = this.tables[tag].slice();
      write(viewOf(table));
      return table;
    };
    const post = new Uint8Array(32);
    viewOf(post).setUint32(0, 0x00030000); // without names of glyphs
    // Glyph instructions may call on these tables, so they go along whole where the font has them.
    const hints = Object.fromEntries(['cvt ', 'fpgm', 'prep'].flatMap((tag) => (this.tables[tag] ? [[tag, this.tables[tag]]] : [])));
    // In "head" the file's checksum field must be 0 while the sums are taken, and the offset
    // format becomes 1 for the 32-bit "loca" built above.
    const font = sfnt({
      ...hints, glyf, loca, hmtx, post,
      head: changed('head', (view) => (view.setUint32(8, 0), view.setInt16(50, 1))),
      hhea: changed('hhea', (view) => view.setUint16(34, order.length)),
      maxp: changed('maxp', (view) => view.setUint16(4, order.length)),
      name: nameTable(name, name),
    });
    // Must come last: with the field still 0, adding this difference brings the sum of the whole
    // file to 0xb1b0afba. The shift wraps a negative difference to 32 unsigned bits.
    viewOf(font).setUint32(tableOffset(font, 'head') + 8, (0xb1b0afba - checksum(font, 0, font.length)) >>> 0);
    return font;
  }
}

function tablesOf(bytes: Uint8Array): Record<string, Uint8Array> {
  const view = viewOf(bytes);
  const tables: Record<string, Uint8Array> = {};
  for (let i = 0; i < view.getUint16(4); i++) {
    // A 12-byte header, then records of 16 bytes: tag, checksum, offset, length.
    const at = 12 + 16 * i;
    tables[latin(bytes, at, 4)] = bytes.subarray(view.getUint32(at + 8), view.getUint32(at + 8) + view.getUint32(at + 12));
  }
  return tables;
}

/// A font made for the web has the same tables, each packed by itself.
function unpacked(bytes: Uint8Array): Record<string, Uint8Array> {
  const view = viewOf(bytes);
  const tables: Record<string, Uint8Array> = {};
  for (let i = 0; i < view.getUint16(12); i++) {
    const at = 44 + 20 * i;
    const [offset, packed, length] = [4, 8, 12].map((field) => view.getUint32(at + field));
    const data = bytes.subarray(offset, offset + packed);
    // Equal lengths mean that the table was stored unpacked.
    tables[latin(bytes, at, 4)] = packed < length ? unzlibSync(data, { out: new Uint8Array(length) }) : data;
  }
  return tables;
}

/**
 * Tables are mostly slices of a larger buffer; without the offset a view would read the start of
 * the file instead.
 */
const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
const latin = (bytes: Uint8Array, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
/**
 * Up to the next multiple of four: 5 gives 8, and 8 stays 8.
 */
const padded = (length: number) => (length + 3) & ~3;

function readCmap(table: Uint8Array): Map<number, number> {
  const view = viewOf(table);
  const glyphs = new Map<number, number>();
  const subtables = Array.from({ length: view.getUint16(2) }, (_, i) => ({ platform: view.getUint16(4 + 8 * i), encoding: view.getUint16(6 + 8 * i), at: view.getUint32(8 + 8 * i) }));
  // Platform 0 is Unicode; on platform 3, encoding 1 covers the basic plane and 10 all of Unicode.
  // Other subtables use other character codes.
  const unicode = subtables.filter(({ platform, encoding }) => platform === 0 || (platform === 3 && (encoding === 1 || encoding === 10)));
  for (const { at } of unicode) {
    const format = view.getUint16(at);
    if (format === 12) {
      for (let i = 0; i < view.getUint32(at + 12); i++) {
        const group = at + 16 + 12 * i;
        const [from, to, first] = [view.getUint32(group), view.getUint32(group + 4), view.getUint32(group + 8)];
        // Codes in a group run along with their glyphs: from 0x20 with first glyph 3, 0x41 gets
        // 36. The limit keeps a damaged group from running for billions of steps.
        for (let code = from; code <= to && code - from < 65536; code++) glyphs.set(code, first + code - from);
      }
    } else if (format === 4) {
      const count = view.getUint16(at + 6) / 2;
      // Four parallel arrays, with two spare bytes after the first, hence 16 and not 14 for the
      // rest.
      const [ends, starts, deltas, offsets] = [14, 16 + 2 * count, 16 + 4 * count, 16 + 6 * count].map((from) => at + from);
      for (let i = 0; i < count; i++) {
        const [from, to] = [view.getUint16(starts + 2 * i), view.getUint16(ends + 2 * i)];
        const offset = view.getUint16(offsets + 2 * i);
        for (let code = from; code <= to && code < 0xffff; code++) {
          // The offset counts in bytes from the place where it is itself stored.
          const place = offsets + 2 * i + offset + 2 * (code - from);
          const raw = offset ? (place + 2 <= table.length ? view.getUint16(place) : 0) : code;
          // A 0 from the glyph array means missing and takes no delta. Otherwise the sum wraps at
          // 16 bits, which makes negative deltas work: 0x41 + 0xffc3 gives 4.
          const glyph = offset && !raw ? 0 : (raw + view.getUint16(deltas + 2 * i)) & 0xffff;
          // Format 4 only fills gaps, so an entry that is already there stays.
          if (glyph && !glyphs.has(code)) glyphs.set(code, glyph);
        }
      }
    }
  }
  return glyphs;
}

const MOST_COMPONENTS = 256;

/// What a glyph is put together of, with the place of each number in its data.
export function components(glyph: Uint8Array): { gid: number; at: number }[] {
  const found: { gid: number; at: number }[] = [];
  const view = viewOf(glyph);
  // Empty outlines are shorter than the header; a contour count below zero marks a glyph made of
  // others.
  if (glyph.length < 10 || view.getInt16(0) >= 0) return found;
  for (let at = 10; at + 4 <= glyph.length && found.length < MOST_COMPONENTS; ) {
    const flags = view.getUint16(at);
    found.push({ gid: view.getUint16(at + 2), at: at + 2 });
    // Offsets take 4 bytes as words, else 2; then come 2 bytes for one scale, 4 for two or 8 for a
    // matrix. Flag 0x0020 says that another part follows.
    at += 4 + (flags & 0x0001 ? 4 : 2) + (flags & 0x0008 ? 2 : flags & 0x0040 ? 4 : flags & 0x0080 ? 8 : 0);
    if (!(flags & 0x0020)) break;
  }
  return found;
}

export function nameTable(postscript: string, family: string): Uint8Array {
  const records = [[1, family], [2, 'Regular'], [4, family], [6, postscript]] as const;
  const storage = 6 + 12 * records.length;
  const table = new Uint8Array(storage + records.reduce((sum, [, text]) => sum + 2 * text.length, 0));
  const view = viewOf(table);
  [0, records.length, storage].forEach((value, i) => view.setUint16(2 * i, value));
  let at = 0;
  records.forEach(([id, text], i) => {
    // Windows, Unicode, US English. Lengths are in bytes of UTF-16, and `at` counts from the start
    // of the string storage.
    [3, 1, 0x0409, id, 2 * text.length, at].forEach((value, field) => view.setUint16(6 + 12 * i + 2 * field, value));
    for (let k = 0; k < text.length; k++) view.setUint16(storage + at + 2 * k, text.charCodeAt(k));
    at += 2 * text.length;
  });
  return table;
}

/// The sum of the 32-bit words, a last one filled up with zeros.
export function checksum(bytes: Uint8Array, offset: number, length: number): number {
  let sum = 0;
  for (let at = offset; at < offset + length; at += 4) {
    // Multiplied rather than shifted, because a shift would turn a high first byte negative. Bytes
    // 1 and 2 alone count as 0x01020000.
    for (let k = 0; k < 4; k++) sum += at + k < offset + length ? bytes[at + k] * 2 ** (24 - 8 * k) : 0;
  }
  return sum % 2 ** 32;
}

export function sfnt(tables: Tables): Uint8Array {
  // The directory has to be sorted by tag, as readers may search it by halves.
  const tags = Object.keys(tables).sort();
  const n = tags.length;
  const log = Math.floor(Math.log2(n));
  const font = new Uint8Array(tags.reduce((sum, tag) => sum + padded(tables[tag].length), 12 + 16 * n));
  const view = viewOf(font);
  view.setUint32(0, 0x00010000);
  // The count and three search aids based on the largest power of two within it: 11 tables give
  // 128, 3 and 48.
  [n, 16 * 2 ** log, log, 16 * n - 16 * 2 ** log].forEach((value, i) => view.setUint16(4 + 2 * i, value));
  let at = 12 + 16 * n;
  tags.forEach((tag, i) => {
    const table = tables[tag];
    const record = 12 + 16 * i;
    for (let k = 0; k < 4; k++) font[record + k] = tag.charCodeAt(k);
    // The record holds the true length; the padding after the data is left at zero.
    [checksum(table, 0, table.length), at, table.length].forEach((value, k) => view.setUint32(record + 4 + 4 * k, value));
    font.set(table, at);
    at += padded(table.length);
  });
  return font;
}

/// Where a table of a font file begins, or -1.
export function tableOffset(font: Uint8Array, tag: string): number {
  // Reads the directory of a plain font, not of one packed for the web.
  for (let i = 0; i < viewOf(font).getUint16(4); i++) if (latin(font, 12 + 16 * i, 4) === tag) return viewOf(font).getUint32(12 + 16 * i + 8);
  return -1;
}
