/// The smaller sections of a file: object map, free space, second header, summary, preview.

import { CRC_SEED, crc16 } from '../bits/crc';
import { encode1252 } from '../bits/codepages';

/// Bytes of little-endian numbers.
export class ByteWriter {
  private bytes_: Uint8Array<ArrayBuffer>;
  pos = 0;

  constructor(room = 1024) {
    this.bytes_ = new Uint8Array(room);
  }
  private room(count: number): void {
    if (this.pos + count <= this.bytes_.length) return;
    const larger = new Uint8Array(Math.max(this.pos + count, this.bytes_.length * 2));
    larger.set(this.bytes_);
    this.bytes_ = larger;
  }
  raw(bytes: Uint8Array | readonly number[]): this {
    this.room(bytes.length);
    this.bytes_.set(bytes, this.pos);
    this.pos += bytes.length;
    return this;
  }
  RC(...values: number[]): this {
    return this.raw(values);
  }
  RS(...values: number[]): this {
    for (const value of values) this.raw([value & 255, (value >> 8) & 255]);
    return this;
  }
  RL(...values: number[]): this {
    for (const value of values) this.raw([value & 255, (value >> 8) & 255, (value >> 16) & 255, (value >>> 24) & 255]);
    return this;
  }
  RLL(...values: number[]): this {
    for (const value of values) this.RL(value % 2 ** 32, Math.floor(value / 2 ** 32));
    return this;
  }
  zeros(count: number): this {
    this.room(count);
    this.pos += count;
    return this;
  }
  bytes(): Uint8Array<ArrayBuffer> {
    return this.bytes_.slice(0, this.pos);
  }
}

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
      modular(page, handles[i] - handle, false);
      modular(page, offsets[i] - offset, true);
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

/// Seven bits a byte. A number without a sign keeps 0x40 free all the same, so that it reads alike either way.
function modular(to: ByteWriter, value: number, signed: boolean): void {
  let left = Math.abs(value);
  for (; left >= 64; left = Math.floor(left / 128)) to.RC((left % 128) | 0x80);
  to.RC(left | (signed && value < 0 ? 0x40 : 0));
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
const CODES: Readonly<Record<number, number>> = { 15: 0x17, 18: 0x19, 21: 0x1b, 24: 0x1d, 27: 0x1f, 32: 0x21 };

export function auxHeader(ver: number, created: Julian, updated: Julian, seed: number): Uint8Array {
  const out = new ByteWriter();
  const pair = () => out.RS(CODES[ver], 0, ...(ver >= 32 ? [0] : []));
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

const hex = (digits: string) => Uint8Array.from(digits.match(/../g)!, (pair) => Number.parseInt(pair, 16));
const PREVIEW_START = hex('1f256d07d43628289d57ca3f9d44102b');
const PREVIEW_END = hex('e0da92f82bc9d7d762a835c062bbefd4');

/// The picture that file lists show. Its places are addresses in the file, so the section's own must be known.
export function previewSection(image: { code: number; data: Uint8Array } | null, address: number): Uint8Array {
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
