/// Reads the bit stream that every section and object of a DWG file from R13 on is: most significant bit
/// of each byte first, with the compressed types that the format names B, BS, BL, BD and so on. Positions
/// are bit counts and pass 2^31 in large drawings: no 32-bit operator may touch more than their low bits.

import type { Color } from '../colors';
import type { Point2, Point3 } from '../model';
import { decode1252, type Decode, unescaped } from './codepages';
import { colourFromRgbWord } from './colors';

/// Something in a file's data that its reader cannot take. It ends the reading of one record or section.
export class DataError extends Error {
  override name = 'DataError';
}

export interface ReaderOptions {
  version?: number; // of the data: 12 R13 … 32 R2018
  decode?: Decode; // of 8-bit text
  startBit?: number;
  endBit?: number;
}

const scratch = new DataView(new ArrayBuffer(8));
const scratchBytes = new Uint8Array(scratch.buffer);

export class BitReader {
  pos: number;
  end: number; // reading past this bit throws
  readonly version: number;
  readonly decode: Decode;
  str: BitReader | null = null; // where an R2007 or later object keeps its texts
  hcode = 0; // kind of the last handle reference

  constructor(
    readonly buf: Uint8Array,
    { version = 15, decode = decode1252, startBit = 0, endBit = buf.length * 8 }: ReaderOptions = {},
  ) {
    this.pos = startBit;
    this.end = Math.min(endBit, buf.length * 8);
    this.version = version;
    this.decode = decode;
  }

  /// Bits left before the end.
  get left(): number {
    return this.end - this.pos;
  }

  overrun(bytes: number): never {
    throw new DataError(`${bytes} bytes wanted at bit ${this.pos} of ${this.end}`);
  }

  /// Moves on by `bits` and gives where they began.
  private take(bits: number): number {
    const at = this.pos;
    if (at + bits > this.end) this.overrun(Math.ceil(bits / 8));
    this.pos = at + bits;
    return at;
  }

  B(): number {
    const at = this.take(1);
    const bit = at & 7;
    return (this.buf[(at - bit) / 8] >> (7 - bit)) & 1;
  }

  BB(): number {
    const at = this.take(2);
    const bit = at & 7;
    const byte = (at - bit) / 8;
    return bit < 7 ? (this.buf[byte] >> (6 - bit)) & 3 : ((this.buf[byte] & 1) << 1) | (this.buf[byte + 1] >> 7);
  }

  /// `n` bits (up to 32) as an unsigned number.
  bits(n: number): number {
    let value = 0;
    for (let i = 0; i < n; i++) value = value * 2 + this.B();
    return value;
  }

  RC(): number {
    return this.byteAt(this.take(8));
  }

  private byteAt(at: number): number {
    const bit = at & 7;
    const byte = (at - bit) / 8;
    return bit ? ((this.buf[byte] << bit) | (this.buf[byte + 1] >> (8 - bit))) & 255 : this.buf[byte];
  }

  RSu(): number {
    const at = this.take(16);
    return this.byteAt(at) | (this.byteAt(at + 8) << 8);
  }

  RS(): number {
    return (this.RSu() << 16) >> 16;
  }

  RLs(): number {
    const at = this.take(32);
    const bit = at & 7;
    const i = (at - bit) / 8;
    const b = this.buf;
    if (!bit) return b[i] | (b[i + 1] << 8) | (b[i + 2] << 16) | (b[i + 3] << 24);
    const rest = 8 - bit;
    return (
      (((b[i] << bit) | (b[i + 1] >> rest)) & 255) |
      ((((b[i + 1] << bit) | (b[i + 2] >> rest)) & 255) << 8) |
      ((((b[i + 2] << bit) | (b[i + 3] >> rest)) & 255) << 16) |
      (((b[i + 3] << bit) | (b[i + 4] >> rest)) << 24)
    );
  }

  RL(): number {
    return this.RLs() >>> 0;
  }

  RLL(): number {
    const low = this.RL();
    return low + this.RL() * 2 ** 32;
  }

  RD(): number {
    const at = this.take(64);
    const bit = at & 7;
    const i = (at - bit) / 8;
    const b = this.buf;
    if (bit) for (let k = 0; k < 8; k++) scratchBytes[k] = (b[i + k] << bit) | (b[i + k + 1] >> (8 - bit));
    else for (let k = 0; k < 8; k++) scratchBytes[k] = b[i + k];
    return scratch.getFloat64(0, true);
  }

  BS(): number {
    switch (this.BB()) {
      case 0:
        return this.RS();
      case 1:
        return this.RC();
      case 2:
        return 0;
      default:
        return 256;
    }
  }

  /// Signed.
  BL(): number {
    switch (this.BB()) {
      case 0:
        return this.RLs();
      case 1:
        return this.RC();
      case 2:
        return 0;
      default:
        throw new DataError(`no bit long at bit ${this.pos - 2}`);
    }
  }

  BLL(): number {
    let value = 0;
    const bytes = this.bits(3);
    for (let i = 0, unit = 1; i < bytes; i++, unit *= 256) value += this.RC() * unit;
    return value;
  }

  BD(): number {
    switch (this.BB()) {
      case 0:
        return this.RD();
      case 1:
        return 1;
      case 2:
        return 0;
      default:
        throw new DataError(`no bit double at bit ${this.pos - 2}`);
    }
  }

  /// A double against a default, of which only the changed low bytes are stored.
  DD(fallback: number): number {
    const code = this.BB();
    if (code === 0) return fallback;
    if (code === 3) return this.RD();
    scratch.setFloat64(0, fallback, true);
    if (code === 2) {
      scratchBytes[4] = this.RC();
      scratchBytes[5] = this.RC();
    }
    for (let i = 0; i < 4; i++) scratchBytes[i] = this.RC();
    return scratch.getFloat64(0, true);
  }

  DD3(fallback: Point3): Point3 {
    return { x: this.DD(fallback.x), y: this.DD(fallback.y), z: this.DD(fallback.z) };
  }

  RD2(): Point2 {
    return { x: this.RD(), y: this.RD() };
  }

  RD3(): Point3 {
    return { x: this.RD(), y: this.RD(), z: this.RD() };
  }

  BD2(): Point2 {
    return { x: this.BD(), y: this.BD() };
  }

  BD3(): Point3 {
    return { x: this.BD(), y: this.BD(), z: this.BD() };
  }

  /// An extrusion direction: from R2000 one bit stands for the z axis.
  BE(): Point3 {
    return this.version >= 15 && this.B() ? { x: 0, y: 0, z: 1 } : this.BD3();
  }

  /// A thickness: from R2000 one bit stands for none.
  BT(): number {
    return this.version >= 15 && this.B() ? 0 : this.BD();
  }

  /// Modular char: 7 bits a byte, least significant first; bit 0x40 of the last byte is the sign.
  MC(): number {
    let value = 0;
    for (let unit = 1; ; unit = this.higher(unit, 128)) {
      const byte = this.RC();
      if (byte & 0x80) value += (byte & 0x7f) * unit;
      else return byte & 0x40 ? -(value + (byte & 0x3f) * unit) : value + byte * unit;
    }
  }

  /// The same without a sign.
  UMC(): number {
    let value = 0;
    for (let unit = 1; ; unit = this.higher(unit, 128)) {
      const byte = this.RC();
      value += (byte & 0x7f) * unit;
      if (!(byte & 0x80)) return value;
    }
  }

  /// Modular short: 15 bits a word, least significant first.
  MS(): number {
    let value = 0;
    for (let unit = 1; ; unit = this.higher(unit, 0x8000)) {
      const word = this.RSu();
      value += (word & 0x7fff) * unit;
      if (!(word & 0x8000)) return value;
    }
  }

  /// The next place of a modular number; none has more than 64 bits.
  private higher(unit: number, by: number): number {
    if (unit > 2 ** 56) throw new DataError(`no modular number at bit ${this.pos}`);
    return unit * by;
  }

  /// Tables have the form of R2004 (`whole`) in earlier versions too.
  CMC(whole = this.version >= 18): Color {
    const index = this.BS();
    if (!whole) return { index: index & 0x1ff };
    const color = colourFromRgbWord(index, this.BL());
    const named = this.RC();
    if (named & 1) color.name = this.TV();
    if (named & 2) color.book = this.TV();
    return color;
  }

  /// A text: UTF-16 from R2007 on (out of the object's string stream, where it has one), 8-bit before.
  TV(): string {
    if (this.version >= 21) return (this.str ?? this).TU();
    const bytes = this.bytes(this.BS() & 0xffff);
    let length = bytes.length;
    while (length && !bytes[length - 1]) length--; // files count a closing zero
    return length ? unescaped(this.decode(bytes.subarray(0, length))) : '';
  }

  T(): string {
    return this.TV();
  }

  TU(): string {
    return this.wide(this.BS() & 0xffff);
  }

  /// `count` UTF-16 units as text. R2018 keeps "\U+XXXX" as typed, earlier versions mean the character.
  wide(count: number): string {
    if (count * 16 > this.left) this.overrun(count * 2);
    let text = '';
    const units: number[] = [];
    for (let i = 0; i < count; i++) {
      units.push(this.RSu());
      if (units.length === 8192) text += String.fromCharCode(...units.splice(0));
    }
    text += String.fromCharCode(...units);
    if (text.endsWith('\0')) text = text.replace(/\0+$/, '');
    return this.version < 32 ? unescaped(text) : text;
  }

  /// A handle reference as an absolute handle; relative ones count from `ref`, the object's own handle.
  H(ref = 0): number {
    const head = this.RC();
    this.hcode = head >> 4;
    let value = 0;
    for (let i = head & 15; i > 0; i--) value = value * 256 + this.RC();
    switch (this.hcode) {
      case 6:
        return ref + 1;
      case 8:
        return ref - 1;
      case 10:
        return ref + value;
      case 12:
        return ref - value;
      default:
        return value;
    }
  }

  /// Passes over `n` bytes.
  skip(n: number): void {
    this.take(n * 8);
  }

  /// The next `n` whole bytes; a view of the file's own where they are aligned.
  bytes(n: number): Uint8Array {
    const at = this.take(n * 8);
    return sliceBits(this.buf, at, at + n * 8, true);
  }
}

/// The bits from `from` up to `to` as bytes, the first of them the highest bit of byte 0. With `shared`,
/// whole bytes come as a view of the source.
export function sliceBits(source: Uint8Array, from: number, to: number, shared = false): Uint8Array {
  const count = Math.max(0, to - from);
  const length = Math.ceil(count / 8);
  const bit = from & 7;
  const first = (from - bit) / 8;
  const past = count % 8;
  if (!bit && !past && shared) return source.subarray(first, first + length);
  const out = new Uint8Array(length);
  if (bit) {
    const rest = 8 - bit;
    let head = source[first];
    for (let i = 0; i < length; i++) {
      const tail = source[first + i + 1]; // past the end counts as 0
      out[i] = (head << bit) | (tail >> rest);
      head = tail;
    }
  } else out.set(source.subarray(first, first + length));
  if (past) out[length - 1] &= 0xff00 >> past;
  return out;
}
