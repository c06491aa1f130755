/// Writes OpenUSD packages: zip archives whose files are stored as they are and begin at multiples of 64 bytes,
/// so that programs can read them in place. The first file is the one that is opened.

import { runThrough } from '../../base/slices';
import { Bytes, joined, lengthOf } from './bytes';

export interface PackageFile {
  name: string;
  parts: readonly Uint8Array[]; // its bytes, one after the other
}

/// Bytes that a package can hold.
export const MOST_PACKED = 2 ** 32 - 2 ** 20;

const BOUNDARY = 64; // bytes
const PADDING = 0x1986; // id of the extra field that fills the gap before a file
const UTF8 = 0x0800; // flag of a name that isn't plain ASCII
const LOCAL = 30; // bytes of a file's own header
const FIRST_DAY = 0x21; // 1 January 1980, so that the same scene gives the same bytes
const PAUSE = 1 << 17; // bytes between two steps

export const writeUsdz = (files: readonly PackageFile[]): Uint8Array => runThrough(usdzBytes(files));

export function* usdzBytes(files: readonly PackageFile[]): Generator<void, Uint8Array> {
  const out = new Bytes();
  const listed: { place: number; entry: (out: Bytes) => void; name: Uint8Array }[] = [];
  for (const { name: text, parts } of files) {
    const name = new TextEncoder().encode(text);
    const size = lengthOf(parts);
    if (out.position + size > MOST_PACKED) throw new RangeError('The package is larger than a zip archive can be');
    const sum = yield* crcOf(parts);
    const entry = (to: Bytes) => {
      to.u16(10); // version of the format
      to.u16(name.length > text.length ? UTF8 : 0);
      to.u16(0); // stored
      to.u16(0);
      to.u16(FIRST_DAY);
      to.u32(sum);
      to.u32(size);
      to.u32(size);
      to.u16(name.length);
    };
    const place = out.position;
    const gap = (BOUNDARY - ((place + LOCAL + name.length + 4) % BOUNDARY)) % BOUNDARY;
    out.u32(0x04034b50);
    entry(out);
    out.u16(4 + gap);
    out.add(name);
    out.u16(PADDING);
    out.u16(gap);
    out.add(new Uint8Array(gap));
    for (const part of parts) out.add(part);
    listed.push({ place, entry, name });
  }
  const directory = out.position;
  for (const { place, entry, name } of listed) {
    out.u32(0x02014b50);
    out.u16(10);
    entry(out);
    for (let i = 0; i < 6; i++) out.u16(0); // no extra field, comment or attributes, and on the first disk
    out.u32(place);
    out.add(name);
  }
  const end = out.position;
  out.u32(0x06054b50);
  out.u32(0);
  out.u16(listed.length);
  out.u16(listed.length);
  out.u32(end - directory);
  out.u32(directory);
  out.u16(0);
  return yield* joined(out.done());
}

/// The check sum of zip archives.
export const crc32 = (bytes: Uint8Array): number => runThrough(crcOf([bytes]));

/// Four tables: the first takes a byte further, each next one by one more.
const TABLES = Array.from({ length: 4 }, () => new Uint32Array(256));
for (let byte = 0; byte < 256; byte++) {
  let sum = byte;
  for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? 0xedb88320 ^ (sum >>> 1) : sum >>> 1;
  TABLES[0][byte] = sum;
}
for (let more = 1; more < 4; more++) {
  for (let byte = 0; byte < 256; byte++) {
    const before = TABLES[more - 1][byte];
    TABLES[more][byte] = TABLES[0][before & 255] ^ (before >>> 8);
  }
}

function* crcOf(parts: readonly Uint8Array[]): Generator<void, number> {
  const [one, two, three, four] = TABLES;
  let sum = -1;
  let pause = PAUSE;
  for (const bytes of parts) {
    let at = 0;
    while (at < bytes.length) {
      const until = Math.min(bytes.length, at + pause);
      pause -= until - at;
      for (; at + 4 <= until; at += 4) {
        sum ^= bytes[at] | (bytes[at + 1] << 8) | (bytes[at + 2] << 16) | (bytes[at + 3] << 24);
        sum = four[sum & 255] ^ three[(sum >>> 8) & 255] ^ two[(sum >>> 16) & 255] ^ one[sum >>> 24];
      }
      for (; at < until; at++) sum = one[(sum ^ bytes[at]) & 255] ^ (sum >>> 8);
      if (pause > 0) continue;
      pause = PAUSE;
      yield;
    }
  }
  return ~sum >>> 0;
}
