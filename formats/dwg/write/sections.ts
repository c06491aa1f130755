/// The smaller sections of a file: object map, free space, second header, summary, preview.

import { CRC_SEED, crc16 } from '../bits/crc';
import { encode1252 } from '../bits/codepages';
import { BitWriter, ByteWriter } from '../bits/writer';
import { PREVIEW_END, PREVIEW_START, SECOND_HEADER_END, SECOND_HEADER_START } from '../file/sentinels';

/// A moment as the format has it.
export interface Julian {
  day: number;
  ms: number; // into the day
}

export const julian = (date: number): Julian => ({ day: Math.floor(date), ms: Math.round((date % 1) * 86_400_000) });

const PAGE = 2020; // bytes of pairs after which a page is full

/// Handles and offsets in the order of the handles, cut into pages; an empty page ends the map.
export function objectMap(handles: ArrayLike<number>, offsets: ArrayLike<number>): Uint8Array {
  const out = new ByteWriter(handles.length * 4 + 8);
  let i = 0;
  for (;;) {
    const page = new ByteWriter(PAGE + 32);
    page.RC(0, 0);
    for (let [handle, offset] = [0, 0]; i < handles.length && page.pos - 2 < PAGE; i++) {
      // the first of the two has no sign, but keeps its bit free: it reads alike either way
      page.MC(handles[i] - handle).MC(offsets[i] - offset);
      [handle, offset] = [handles[i], offsets[i]];
    }
    const bytes = page.bytes();
    bytes[0] = bytes.length >> 8;
    bytes[1] = bytes.length & 255;
    const sum = crc16(CRC_SEED, bytes, 0, bytes.length);
    out.raw(bytes).RC(sum >> 8, sum & 255);
    if (bytes.length === 2) return out.bytes();
  }
}

const FREE = [0x32, 0x64, 0x200, 0xffffffff];

export function objFreeSpace(count: number, { day, ms }: Julian, objects: number, ver: number): Uint8Array {
  const out = new ByteWriter();
  if (ver >= 24) {
    out.RLL(0, count).RL(day, ms).RC(4);
    for (const value of FREE) out.RLL(value, 0);
  } else {
    out.RL(0, count, day, ms, objects).RC(4);
    for (const value of FREE) out.RL(value, 0);
  }
  return out.bytes();
}

/// What a version is called inside files.
export const FORMAT_CODES: Readonly<Record<number, number>> = { 15: 0x17, 18: 0x19, 21: 0x1b, 24: 0x1d, 27: 0x1f, 32: 0x21 };

export function auxHeader(ver: number, created: Julian, updated: Julian, seed: number): Uint8Array {
  const out = new ByteWriter();
  const pair = () => out.RS(FORMAT_CODES[ver], 0, ...(ver >= 32 ? [0] : []));
  out.RC(0xff, 0x77, 0x01);
  pair();
  out.RL(1, 0xffffffff).RS(1, 0).RL(0);
  pair();
  pair();
  out.RS(0x0005, 0x0893, 0x0005, 0x0893, 0, 1).RL(0, 0, 0, 0, 0);
  out.RL(created.day, created.ms, updated.day, updated.ms, seed < 0x7fffffff ? seed : 0xffffffff);
  out.RL(0).RS(0, 1).RL(0, 0, 0, 1, 0, 0, 0, 0);
  return out.bytes();
}

export interface Summary {
  title?: string;
  author?: string;
  savedBy?: string;
}

/// Texts are 8-bit in R2004 and UTF-16 later; each is counted with its closing zero.
export function summaryInfo(ver: number, created: Julian, updated: Julian, { title = '', author = '', savedBy = 'wj-dwg' }: Summary = {}): Uint8Array {
  const out = new ByteWriter();
  for (const text of [title, '', author, '', '', savedBy, '', '']) {
    if (ver < 21) {
      const bytes = encode1252(text);
      out.RS(bytes.length + 1).raw(bytes).RC(0);
    } else {
      out.RS(text.length + 1);
      for (let i = 0; i < text.length; i++) out.RS(text.charCodeAt(i));
      out.RS(0);
    }
  }
  out.RL(0, 0, created.day, created.ms, updated.day, updated.ms).RS(0).RL(0, 0);
  return out.bytes();
}

export interface Preview {
  code: 2 | 6; // a bitmap without its file header, or from R2013 on a PNG
  data: Uint8Array;
}

/// The picture that file lists show. Its places are addresses in the file, so the section's own must be known.
export function previewSection(image: Preview | null, address: number): Uint8Array {
  const out = new ByteWriter();
  out.raw(PREVIEW_START);
  if (!image?.data.length) out.RL(1).RC(0);
  else {
    const { code, data } = image;
    const first = address + 16 + 4 + 1 + 18;
    out.RL(1 + 2 * 9 + 80 + data.length).RC(2);
    out.RC(1).RL(first, 80).RC(code).RL(first + 80, data.length);
    out.zeros(80).raw(data);
  }
  return out.raw(PREVIEW_END).bytes();
}

/// The copy of an R2000 file header that programs mend a damaged file with: the places of the sections, and the
/// handles from which everything else is found.
export function secondHeader(version: string, address: number, places: readonly (readonly [address: number, size: number])[], handles: readonly number[]): Uint8Array {
  const w = new BitWriter(15);
  w.BL(address);
  for (const character of version) w.RC(character.charCodeAt(0));
  for (const byte of [0, 0, 0, 0, 0, 0, 1]) w.RC(byte);
  w.BB(0);
  w.RS(FORMAT_CODES[15]);
  w.RS(30); // code page
  w.BS(places.length);
  places.forEach(([place, size], number) => {
    w.RC(number);
    // the template comes behind this header, whose length is not known yet
    w.BL(number === 4 ? 0 : place);
    w.BL(number === 4 ? 0 : size);
  });
  w.BS(handles.length);
  handles.forEach((handle, number) => {
    const digits = handle.toString(16).padStart(2, '0');
    const bytes = digits.padStart(digits.length + (digits.length % 2), '0').match(/../g)!;
    w.RC(bytes.length);
    w.RC(number);
    for (const pair of bytes) w.RC(Number.parseInt(pair, 16));
  });
  const data = w.bytes();
  const body = new ByteWriter().RL(4 + data.length + 2 + 8).raw(data).bytes();
  return new ByteWriter().raw(SECOND_HEADER_START).raw(body).RS(crc16(CRC_SEED, body, 0, body.length)).zeros(8).raw(SECOND_HEADER_END).bytes();
}
