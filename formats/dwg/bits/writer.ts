/// Writes what `BitReader` reads: the bit streams of a DWG file, and the whole bytes of its outer structures.

import type { Color } from '../colors';
import type { Handle, Point2, Point3 } from '../model';
import { cleanText, encode1252 } from './codepages';
import { normColor } from './colors';

const scratch = new DataView(new ArrayBuffer(8));
const scratchBytes = new Uint8Array(scratch.buffer);
const before = new Uint8Array(8);

/// Grows by bits, most significant bit of each byte first.
export class BitWriter {
  buf = new Uint8Array(256); // zeros beyond `bit`
  bit = 0; // written so far; passes 2^31 like every bit position
  str: BitWriter | null = null; // where texts go from R2007 on, if they have a stream of their own
  readonly r2004: boolean;
  readonly r2007: boolean;
  readonly r2010: boolean;
  readonly r2013: boolean;
  readonly r2018: boolean;

  constructor(readonly version: string) {
    this.r2004 = version >= 'AC1018';
    this.r2007 = version >= 'AC1021';
    this.r2010 = version >= 'AC1024';
    this.r2013 = version >= 'AC1027';
    this.r2018 = version >= 'AC1032';
  }

  /// Makes room for `bits` more.
  grow(bits: number): void {
    const needed = Math.ceil((this.bit + bits) / 8) + 1;
    if (needed <= this.buf.length) return;
    const wider = new Uint8Array(Math.max(needed, this.buf.length * 2));
    wider.set(this.buf);
    this.buf = wider;
  }

  B(value: number | boolean): void {
    this.grow(1);
    const place = this.bit & 7;
    if (value) this.buf[(this.bit - place) / 8] |= 0x80 >> place;
    this.bit++;
  }

  BB(value: number): void {
    this.bits(value, 2);
  }

  bits(value: number, count: number): void {
    for (let i = count - 1; i >= 0; i--) this.B(Math.floor(value / 2 ** i) % 2);
  }

  RC(value: number): void {
    this.grow(8);
    const place = this.bit & 7;
    const at = (this.bit - place) / 8;
    this.buf[at] |= (value & 255) >> place;
    if (place) this.buf[at + 1] = (value & 255) << (8 - place);
    this.bit += 8;
  }

  RS(value: number): void {
    this.RC(value);
    this.RC(value >> 8);
  }

  RL(value: number): void {
    this.RS(value);
    this.RS(value >> 16);
  }

  RLL(value: number): void {
    this.RL(value % 2 ** 32);
    this.RL(Math.floor(value / 2 ** 32));
  }

  RD(value: number): void {
    scratch.setFloat64(0, value, true);
    for (let i = 0; i < 8; i++) this.RC(scratchBytes[i]);
  }

  RD2({ x, y }: Point2): void {
    this.RD(x);
    this.RD(y);
  }

  BS(value: number): void {
    if (value === 0) this.BB(2);
    else if (value === 256) this.BB(3);
    else if (value > 0 && value < 256) {
      this.BB(1);
      this.RC(value);
    } else {
      this.BB(0);
      this.RS(value);
    }
  }

  BL(value: number): void {
    if (value === 0) this.BB(2);
    else if (value > 0 && value < 256) {
      this.BB(1);
      this.RC(value);
    } else {
      this.BB(0);
      this.RL(value);
    }
  }

  BLL(value: number): void {
    const bytes: number[] = [];
    for (let rest = value; rest > 0; rest = Math.floor(rest / 256)) bytes.push(rest % 256);
    this.bits(bytes.length, 3);
    for (const byte of bytes) this.RC(byte);
  }

  BD(value: number): void {
    if (value === 0) this.BB(2);
    else if (value === 1) this.BB(1);
    else {
      this.BB(0);
      this.RD(value);
    }
  }

  BD2({ x, y }: Point2): void {
    this.BD(x);
    this.BD(y);
  }

  BD3(point: Point3): void {
    this.P3(point);
  }

  P3({ x, y, z }: Point3): void {
    this.BD(x);
    this.BD(y);
    this.BD(z);
  }

  /// A double against a default, of which only the changed low bytes are stored.
  DD(value: number, fallback: number): void {
    scratch.setFloat64(0, fallback, true);
    before.set(scratchBytes);
    scratch.setFloat64(0, value, true);
    let same = 0; // bytes that agree, from the highest down
    while (same < 8 && scratchBytes[7 - same] === before[7 - same]) same++;
    const code = same === 8 ? 0 : same >= 4 ? 1 : same >= 2 ? 2 : 3;
    this.BB(code);
    const changed = code === 3 ? [0, 1, 2, 3, 4, 5, 6, 7] : code === 2 ? [4, 5, 0, 1, 2, 3] : code === 1 ? [0, 1, 2, 3] : [];
    for (const i of changed) this.RC(scratchBytes[i]);
  }

  /// An extrusion direction: one bit for the z axis.
  BE(point: Point3): void {
    const plain = point.x === 0 && point.y === 0 && point.z === 1;
    this.B(plain);
    if (!plain) this.P3(point);
  }

  /// A thickness: one bit for none.
  BT(value: number): void {
    this.B(value === 0);
    if (value !== 0) this.BD(value);
  }

  MC(value: number): void {
    for (const byte of modularChar(value)) this.RC(byte);
  }

  CMC(value: Color | number | null | undefined): void {
    const color = normColor(value);
    if (!this.r2004) {
      this.BS(color.index ?? 256);
      return;
    }
    this.BS(0);
    this.BL(colorWord(color));
    this.RC((color.name ? 1 : 0) | (color.book ? 2 : 0));
    if (color.name) this.TV(color.name);
    if (color.book) this.TV(color.book);
  }

  /// An entity's colour, with its transparency from R2004 on.
  ENC(value: Color | number | null | undefined, transparency?: number | null): void {
    const color = normColor(value);
    if (!this.r2004) {
      this.BS(color.index ?? 256);
      return;
    }
    const seen = transparency === undefined || transparency === null ? 0 : 0x2000;
    if (color.rgb === undefined) this.BS(((color.index ?? 256) & 0x1ff) | seen);
    else {
      this.BS(0x8000 | seen | ((color.index ?? 0) & 255));
      this.BL((0xc2000000 | color.rgb) >>> 0);
    }
    if (seen) this.BL(transparency!);
  }

  /// A handle reference: its kind and its value, a number or hexadecimal text.
  H(code: number, value: Handle | number | null | undefined): void {
    let rest = typeof value === 'string' ? Number.parseInt(value, 16) : Math.trunc(value ?? 0);
    if (!(rest > 0)) rest = 0;
    const bytes: number[] = [];
    for (; rest > 0; rest = Math.floor(rest / 256)) bytes.push(rest % 256);
    this.RC(((code & 15) << 4) | bytes.length);
    for (const byte of bytes.reverse()) this.RC(byte);
  }

  TV(text: string): void {
    if (!this.r2007) {
      this.T8(text);
      return;
    }
    const out = this.str ?? this;
    const clean = cleanText(text);
    out.BS(clean.length);
    for (let i = 0; i < clean.length; i++) out.RS(clean.charCodeAt(i));
  }

  T8(text: string): void {
    const bytes = encode1252(text);
    this.BS(bytes.length);
    for (const byte of bytes) this.RC(byte);
  }

  append(other: BitWriter, count = other.bit): void {
    this.grow(count);
    let done = 0;
    if (this.bit % 8 === 0 && count >= 8) {
      done = count - (count % 8);
      this.buf.set(other.buf.subarray(0, done / 8), this.bit / 8);
      this.bit += done;
    }
    for (; count - done >= 8; done += 8) this.RC(other.buf[done / 8]);
    for (; done < count; done++) this.B((other.buf[Math.floor(done / 8)] >> (7 - (done % 8))) & 1);
  }

  /// Overwrites the 32 bits at `at`, a place kept for a size that is known only now.
  patchRL(at: number, value: number): void {
    for (let i = 0; i < 32; i++) {
      const [place, from] = [at + i, i - (i % 8) + 7 - (i % 8)];
      const [byte, mask] = [Math.floor(place / 8), 0x80 >> (place % 8)];
      if ((value >>> from) & 1) this.buf[byte] |= mask;
      else this.buf[byte] &= ~mask;
    }
  }

  /// What was written, the last byte filled up with zeros.
  bytes(): Uint8Array {
    return this.buf.slice(0, Math.ceil(this.bit / 8));
  }

  reset(): void {
    this.buf.fill(0, 0, Math.ceil(this.bit / 8));
    this.bit = 0;
  }
}

function colorWord({ rgb, index = 256 }: Color): number {
  if (rgb !== undefined) return (0xc2000000 | rgb) >>> 0;
  const special: Record<number, number> = { 256: 0xc0000000, 0: 0xc1000000, 257: 0xc8000000 };
  return special[index] ?? (0xc3000000 | index) >>> 0;
}

/// 7 bits a byte, least significant first; bit 0x40 of the last byte is the sign.
function modularChar(value: number): number[] {
  const bytes: number[] = [];
  let rest = Math.abs(value);
  for (; rest >= 0x40; rest = Math.floor(rest / 128)) bytes.push((rest % 128) | 0x80);
  bytes.push(rest | (value < 0 ? 0x40 : 0));
  return bytes;
}

/// Grows by whole little-endian values.
export class ByteWriter {
  pos = 0;
  private buf: Uint8Array;

  constructor(capacity = 1024) {
    this.buf = new Uint8Array(capacity);
  }

  raw(bytes: ArrayLike<number>): void {
    const needed = this.pos + bytes.length;
    if (needed > this.buf.length) {
      const wider = new Uint8Array(Math.max(needed, this.buf.length * 2));
      wider.set(this.buf.subarray(0, this.pos));
      this.buf = wider;
    }
    this.buf.set(bytes, this.pos);
    this.pos = needed;
  }

  RC(value: number): void {
    this.raw([value & 255]);
  }

  RS(value: number): void {
    this.raw([value & 255, (value >> 8) & 255]);
  }

  RL(value: number): void {
    this.raw([value & 255, (value >> 8) & 255, (value >> 16) & 255, (value >>> 24) & 255]);
  }

  RLL(value: number): void {
    this.RL(value % 2 ** 32);
    this.RL(Math.floor(value / 2 ** 32));
  }

  MC(value: number): void {
    this.raw(modularChar(value));
  }

  /// 15 bits a word, least significant first.
  MS(value: number): void {
    let rest = value;
    for (; rest > 0x7fff; rest = Math.floor(rest / 0x8000)) this.RS((rest % 0x8000) | 0x8000);
    this.RS(rest);
  }

  zeros(count: number): void {
    this.raw(new Uint8Array(count));
  }

  /// A copy of what was written.
  bytes(): Uint8Array {
    return this.buf.slice(0, this.pos);
  }
}
