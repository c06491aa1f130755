/// PCD files: points as text, as bytes, or as compressed bytes, where each field of all points stands together.

import { refuse } from '../../base/refusal';
import { bytesOf, Bytes, eachLine, pause, type Reading } from './bytes';
import { isPlace, type CloudFile, type CloudInfo } from './cloud';
import type { Keeper } from './keeper';
import { numbersOf } from './numbers';
import { readerOf } from './ply';

interface Field {
  name: string;
  type: Parameters<typeof readerOf>[0];
  at: number; // byte in a record
  column: number;
  size: number; // bytes, of all its values
}

interface Header {
  fields: Field[];
  length: number; // bytes of a record
  columns: number;
  points: number;
  /**
   * The header states more points than the file has room for.
   */
  cut: boolean;
  data: string;
  start: number;
}

const LONGEST_HEADER = 65536;
const LONGEST_RECORD = 65536; // bytes

/**
 * Answers from the header alone, without touching the points.
 */
export async function readPcdInfo(file: CloudFile): Promise<Partial<CloudInfo>> {
  const { fields, points, cut } = await headerOf(file);
  const has = (names: RegExp) => fields.some(({ name }) => names.test(name));
  return { count: points, cut, color: has(/^rgba?$/), intensity: has(/^(intensity|i)$/), classes: has(/^(label|classification)$/) };
}

/**
 * Gives how many points were gone through, which includes those without a usable place. The three
 * kinds of data differ in how `value` and `word` reach a field; `take` is the same for them all.
 */
export async function scanPcd(file: CloudFile, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const header = await headerOf(file);
  const { fields, length, points, data, start } = header;
  const find = (names: RegExp) => fields.find(({ name }) => names.test(name));
  const [x, y, z] = [find(/^x$/)!, find(/^y$/)!, find(/^z$/)!];
  const color = find(/^rgba?$/);
  const intensity = find(/^(intensity|i)$/);
  const code = find(/^(label|classification)$/);
  const packed = new DataView(new ArrayBuffer(4));

  /// `value` reads one field of the point at hand.
  const take = (value: (field: Field) => number, word: (field: Field) => number) => {
    const [px, py, pz] = [value(x), value(y), value(z)];
    if (!isPlace(px, py, pz)) return;
    // Cut to a byte, so a label of 300 counts as 300 & 255 = 44.
    const cls = code ? value(code) & 255 : 0;
    keeper.bounds.add(px, py, pz);
    keeper.codes[cls]++;
    // Bounds and codes above take in every point with a valid place, even when the keeper doesn't
    // want this one.
    if (!keeper.wants()) return;
    const rgb = color ? word(color) : 0;
    keeper.put(px, py, pz, (rgb >> 16) & 255, (rgb >> 8) & 255, rgb & 255, intensity ? value(intensity) : 0, cls);
  };

  let read = 0;
  if (data === 'ascii') {
    const row = new Float64Array(Math.max(64, header.columns));
    const value = ({ column }: Field) => row[column];
    // a colour is written as the number that its bytes make as a float
    const word = ({ column, type }: Field) => {
      // The float 2.3418e-38 has the bits 0x00ff0000, which is plain red. Writing and reading use
      // the same byte order, so the bits come back unchanged.
      if (type !== 'f4') return row[column];
      packed.setFloat32(0, row[column]);
      return packed.getUint32(0);
    };
    await eachLine(
      file,
      start,
      (line) => {
        if (numbersOf(line, row) >= header.columns) take(value, word);
        // A line with too few numbers gives no point but still counts, and false ends the reading
        // once the stated number is reached.
        return ++read < points;
      },
      signal,
      progress,
    );
    return read;
  }

  const readers = new Map(fields.map((field) => [field, readerOf(field.type)]));
  if (data === 'binary') {
    const body = new Bytes(file, start);
    const value = (field: Field) => readers.get(field)!(body.view, body.at + field.at);
    const word = ({ at }: Field) => body.view.getUint32(body.at + at, true);
    while (read < points && (await body.fill(length))) {
      signal?.throwIfAborted();
      // Whole records in the buffer, but no more than are still missing; bytes behind the last
      // stated point are not read as points.
      const many = Math.min(points - read, Math.floor(body.left() / length));
      for (let n = 0; n < many; n++, body.at += length) take(value, word);
      read += many;
      if (progress) await pause(progress, body.done());
    }
    return read;
  }
  if (data !== 'binary_compressed') refuse('pc.broken', { name: file.name });

  const sizes = new DataView((await bytesOf(file, start, start + 8)).buffer);
  // Too short even for the two sizes: the file holds no points that could be read.
  if (sizes.byteLength < 8) return 0;
  const [small, large] = [sizes.getUint32(0, true), sizes.getUint32(4, true)];
  // three bytes stand for 264 at most
  if (large !== length * points || large > small * 88) refuse('pc.broken', { name: file.name });
  const whole = unpack(await bytesOf(file, start + 8, start + 8 + small), large);
  if (!whole) refuse('pc.broken', { name: file.name });
  const view = new DataView(whole.buffer);
  // Each field stands as one block for all points. With 1000 points, a y of 4 bytes at byte 4 of
  // the record has its block at 4000, and point 10 at 4040. `read` is the point at hand, so it may
  // move on just after `take`.
  const value = (field: Field) => readers.get(field)!(view, field.at * points + read * field.size);
  const word = ({ at, size }: Field) => view.getUint32(at * points + read * size, true);
  for (; read < points; read++) take(value, word);
  return read;
}

async function headerOf(file: CloudFile): Promise<Header> {
  const text = new TextDecoder('latin1').decode(await bytesOf(file, 0, LONGEST_HEADER));
  const end = /^DATA\s+(\w+)[ \t]*\r?\n/m.exec(text);
  // One entry per header line, first word to the words behind it. Lines may come in any order, and
  // one that is missing leads to the defaults below.
  const rows = new Map(text.slice(0, end?.index ?? 0).split(/\r?\n/).map((line) => line.trim().split(/\s+/)).map(([word, ...rest]) => [word, rest]));
  const names = rows.get('FIELDS') ?? [];
  const fields: Field[] = [];
  let at = 0;
  let column = 0;
  for (const [n, name] of names.entries()) {
    const size = Number(rows.get('SIZE')?.[n] ?? 4);
    const count = Number(rows.get('COUNT')?.[n] ?? 1);
    const type = `${rows.get('TYPE')?.[n]?.toLowerCase() ?? 'f'}${size}`;
    // A field of another type is left out, but its bytes and columns still count, or the fields
    // behind it would be read from the wrong place.
    if (/^([iu][124]|f[48])$/.test(type)) fields.push({ name: name.toLowerCase(), type: type as Field['type'], at, column, size: size * count });
    at += size * count;
    column += count;
  }
  const found = (name: string) => fields.some((field) => field.name === name);
  // Asking for `at > 0` inside a negation also refuses NaN, which a SIZE or COUNT that isn't a
  // number would give.
  if (!end || !found('x') || !found('y') || !found('z') || !(at > 0 && at <= LONGEST_RECORD && column <= LONGEST_RECORD)) refuse('pc.broken', { name: file.name });
  // POINTS counts first, then WIDTH times HEIGHT. When neither gives a number the cloud has 0
  // points.
  const stated = Number(rows.get('POINTS')?.[0]) || Number(rows.get('WIDTH')?.[0]) * Number(rows.get('HEIGHT')?.[0] ?? 1) || 0;
  const start = end.index + end[0].length;
  // compressed points take less room, but none takes nothing
  const most = end[1] === 'binary' ? Math.floor((file.size - start) / at) : end[1] === 'ascii' ? Math.ceil((file.size - start) / 6) : (file.size - start) * 264;
  // A binary file with 1600 bytes of points and 16 per record has room for 100; if 150 are stated,
  // 100 are read and `cut` is set.
  return { fields, length: at, columns: column, points: Math.min(stated, most), cut: stated > most, data: end[1], start };
}

/// LZF: runs of plain bytes, and references to what came up to 8 kB before.
function unpack(packed: Uint8Array, length: number): Uint8Array | null {
  const out = new Uint8Array(length);
  let to = 0;
  for (let at = 0; at < packed.length; ) {
    const control = packed[at++];
    // A control byte below 32 announces control + 1 plain bytes, so 1 to 32 of them.
    if (control < 32) {
      const many = control + 1;
      if (to + many > length || at + many > packed.length) return null;
      out.set(packed.subarray(at, at + many), to);
      at += many;
      to += many;
      continue;
    }
    // The upper three bits are the length less 2, and 7 means that another byte adds to it: at
    // most 7 + 255 + 2 = 264. The lower five bits and the next byte give the distance less one.
    let many = control >> 5;
    if (many === 7) many += packed[at++];
    let from = to - ((control & 31) << 8) - packed[at++] - 1;
    // Input that ends inside a reference makes `from` NaN, which fails this test as well as a
    // place before the start does.
    if (!(from >= 0) || to + many + 2 > length) return null;
    // Byte by byte, since source and target may overlap: at distance 1 the last byte is repeated,
    // which copying a block at once would not do.
    for (let n = many + 2; n > 0; n--) out[to++] = out[from++];
  }
  // Anything but exactly the stated length counts as broken.
  return to === length ? out : null;
}
