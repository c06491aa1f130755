/// Writes what `BitReader` reads, with the same names for the types: the bit streams of a DWG file, and the whole
/// bytes of its outer structures.

import { cleanText, encode1252 } from './codepages';
import { normColor } from './colors';
import type { Color } from '../colors';
import type { Handle, Point2, Point3 } from '../model';

/**
 * Encodes numbers, texts, colours and handles into growing byte arrays, at any bit in `BitWriter`
 * and at whole bytes in `ByteWriter`. The compact types of the first pick a short code where the
 * value allows it, and otherwise use the raw types; all of them end in `B`, `RC` or `raw`, which
 * move the bit position. `TV` can send texts to a second writer, so that data and texts grow side
 * by side, and `append` joins such streams. The scratch buffers are shared by all instances, and
 * each call that uses them fills them first.
 */
const scratch = new DataView(new ArrayBuffer(8));
const bytesOf = new Uint8Array(scratch.buffer);
const other = new DataView(new ArrayBuffer(8));
const otherBytes = new Uint8Array(other.buffer);

/// Kinds of handle references.
export const [SOFT_OWN, HARD_OWN, SOFT_PTR, HARD_PTR] = [2, 3, 4, 5];

/// Grows by bits, the most significant bit of each byte first.
export class BitWriter {
  /**
   * Bits from `bit` on must be zero: `B` skips over a 0 without clearing it, and `RC` joins its
   * first part with an OR. New arrays start as zeros, which keeps this true as the buffer grows.
   */
  buf = new Uint8Array(256);
  bit = 0; // bits written
  str: BitWriter | null = null; // takes the texts of an object from R2007 on

  constructor(readonly ver: number) {}

  get r2004(): boolean {
    return this.ver >= 18;
  }
  get r2007(): boolean {
    return this.ver >= 21;
  }
  get r2010(): boolean {
    return this.ver >= 24;
  }
  get r2013(): boolean {
    return this.ver >= 27;
  }
  get r2018(): boolean {
    return this.ver >= 32;
  }

  /// Room for so many more bits.
  private room(bits: number): void {
    // The one byte more is for `RC`, which also writes the byte after when it is off a byte
    // boundary. With 2044 bits written and 8 to come, 257 + 1 bytes are needed, so 256 become 512.
    const needed = Math.ceil((this.bit + bits) / 8) + 1;
    if (needed <= this.buf.length) return;
    const larger = new Uint8Array(Math.max(needed, this.buf.length * 2));
    larger.set(this.buf);
    this.buf = larger;
  }

  B(value: unknown): void {
    this.room(1);
    const place = this.bit & 7;
    if (value) this.buf[(this.bit - place) / 8] |= 0x80 >> place;
    this.bit++;
  }
  BB(value: number): void {
    this.bits(value, 2);
  }
  /// The lowest bits of a number, highest first.
  bits(value: number, count: number): void {
    for (let i = count - 1; i >= 0; i--) this.B((value >>> i) & 1);
  }

  RC(value: number): void {
    this.room(8);
    const place = this.bit & 7;
    const at = (this.bit - place) / 8;
    const byte = value & 255;
    // At bit 3 of a byte, 0xFF is split into 0x1F here and 0xE0 in the next. The second part is
    // assigned, which leaves zeros behind it.
    this.buf[at] |= byte >> place;
    if (place) this.buf[at + 1] = (byte << (8 - place)) & 255;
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
    scratch.setFloat64(0, finite(value), true);
    for (let i = 0; i < 8; i++) this.RC(bytesOf[i]);
  }

  BS(value: number): void {
    // Negative numbers wrap to 16 bits, so -1 is written in full as 0xFFFF. 0 and 256 cost two
    // bits, 1 to 255 cost ten.
    const short = whole(value) & 0xffff;
    if (short === 0) this.BB(2);
    else if (short === 256) this.BB(3);
    else if (short < 256) {
      this.BB(1);
      this.RC(short);
    } else {
      this.BB(0);
      this.RS(short);
    }
  }
  BL(value: number): void {
    const long = whole(value) | 0;
    if (long === 0) this.BB(2);
    else if (long > 0 && long < 256) {
      this.BB(1);
      this.RC(long);
    } else {
      this.BB(0);
      this.RL(long);
    }
  }
  BLL(value: number): void {
    const bytes: number[] = [];
    // Lowest byte first, behind a count of three bits, which limits it to seven bytes. 300 gives
    // the count 2, then 44 and 1; zero and negative numbers give the count 0 alone.
    for (let left = Math.max(0, whole(value)); left && bytes.length < 7; left = Math.floor(left / 256)) bytes.push(left % 256);
    this.bits(bytes.length, 3);
    for (const byte of bytes) this.RC(byte);
  }
  BD(value: number): void {
    // NaN and the infinities take the short code for zero. Minus zero is written in full, as that
    // code would lose its sign.
    if (value === 1) this.BB(1);
    else if (!finite(value) && !Object.is(value, -0)) this.BB(2);
    else {
      this.BB(0);
      this.RD(value);
    }
  }
  /// A double against a default, of which only the low bytes that differ are written.
  DD(value: number, fallback: number): void {
    const double = finite(value);
    scratch.setFloat64(0, double, true);
    other.setFloat64(0, fallback, true);
    // The bytes are little-endian, so 6 and 7 hold the sign, the exponent and the top of the
    // fraction; if they differ, the double is written whole. 1.0009765625 against 1 differs in
    // byte 5 alone, so code 2 and the six lower bytes are written.
    const differs = (from: number, to: number) => bytesOf.subarray(from, to).some((byte, i) => byte !== otherBytes[from + i]);
    if (!differs(0, 8)) this.BB(0);
    else if (differs(6, 8)) {
      this.BB(3);
      this.RD(double);
    } else {
      const wide = differs(4, 6);
      this.BB(wide ? 2 : 1);
      const bytes = bytesOf.slice();
      if (wide) {
        this.RC(bytes[4]);
        this.RC(bytes[5]);
      }
      for (let i = 0; i < 4; i++) this.RC(bytes[i]);
    }
  }

  RD2({ x, y }: Point2): void {
    this.RD(x);
    this.RD(y);
  }
  RD3({ x, y, z }: Point3): void {
    this.RD2({ x, y });
    this.RD(z);
  }
  BD2({ x, y }: Point2): void {
    this.BD(x);
    this.BD(y);
  }
  BD3({ x, y, z }: Point3): void {
    this.BD2({ x, y });
    this.BD(z ?? 0);
  }
  BE(extrusion: Point3 = UP): void {
    const up = !extrusion.x && !extrusion.y && extrusion.z === 1;
    this.B(up);
    if (!up) this.BD3(extrusion);
  }
  BT(thickness = 0): void {
    this.B(!thickness);
    if (thickness) this.BD(thickness);
  }

  /// Modular char, with the sign in the last byte.
  MC(value: number): void {
    let left = Math.abs(value);
    // The loop ends below 64, not 128, since the last byte gives its bit 0x40 to the sign. So 100
    // becomes 0xE4 and 0x00, and -100 becomes 0xE4 and 0x40.
    for (; left >= 64; left = Math.floor(left / 128)) this.RC((left % 128) | 0x80);
    this.RC(left | (value < 0 ? 0x40 : 0));
  }
  UMC(value: number): void {
    let left = value;
    for (; left >= 128; left = Math.floor(left / 128)) this.RC((left % 128) | 0x80);
    this.RC(left);
  }
  MS(value: number): void {
    let left = value;
    for (; left >= 0x8000; left = Math.floor(left / 0x8000)) this.RS((left % 0x8000) | 0x8000);
    this.RS(left);
  }

  /// A text: into the object's string stream from R2007 on, 8-bit before.
  TV(text = ''): void {
    if (this.ver >= 21) (this.str ?? this).TU(text);
    else this.T8(text);
  }
  TU(text: string): void {
    // Cut so that the count fits the 16 bits of `BS`; a larger one would wrap and no longer match
    // the characters that follow.
    const clean = cleanText(text).slice(0, 0xfffe);
    this.BS(clean.length);
    for (let i = 0; i < clean.length; i++) this.RS(clean.charCodeAt(i));
  }
  T8(text = ''): void {
    const bytes = encode1252(text).subarray(0, 0xfffe);
    this.BS(bytes.length);
    this.raw(bytes);
  }
  raw(bytes: Uint8Array): void {
    this.room(bytes.length * 8);
    if (this.bit & 7) for (const byte of bytes) this.RC(byte);
    else {
      this.buf.set(bytes, this.bit / 8);
      this.bit += bytes.length * 8;
    }
  }

  /// A colour of a table or object. Table records inside others have the form of R2004 (`whole`) in all versions.
  CMC(given: Color | number | undefined, whole = this.ver >= 18): void {
    const color = normColor(given);
    // `whole` is the parameter here and hides the rounding function of that name. The short form
    // keeps the index alone: RGB and names are dropped.
    if (!whole) {
      this.BS(color.index ?? 256);
      return;
    }
    this.BS(0);
    this.BL(colorWord(color));
    this.RC((color.name ? 1 : 0) | (color.book ? 2 : 0));
    if (color.name) this.TV(color.name);
    if (color.book) this.TV(color.book);
  }
  /// An entity's colour, with its transparency.
  ENC(given: Color | number | undefined, transparency?: number): void {
    const color = normColor(given);
    if (!this.r2004) {
      this.BS(color.index ?? 256);
      return;
    }
    // A transparency of 0 counts as given and sets the flag, which announces one more `BL` at the
    // end; only undefined leaves it out.
    const clear = transparency === undefined ? 0 : 0x2000;
    if (color.rgb !== undefined) {
      this.BS(0x8000 | clear | ((color.index ?? 0) & 255));
      this.BL(0xc2000000 | color.rgb);
    } else this.BS(((color.index ?? 256) & 0x1ff) | clear);
    if (clear) this.BL(transparency! | 0);
  }

  /// A handle reference.
  H(code: number, given: number | Handle | undefined): void {
    let value = typeof given === 'string' ? Number.parseInt(given, 16) : (given ?? 0);
    // Text that is no hexadecimal number becomes the null handle, a single byte with the length 0.
    // Handle 1A2 with code 5 gives 0x52, 0x01, 0xA2.
    value = Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;
    const bytes: number[] = [];
    for (; value; value = Math.floor(value / 256)) bytes.unshift(value % 256);
    this.RC(((code & 15) << 4) | bytes.length);
    for (const byte of bytes) this.RC(byte);
  }

  /// The first bits of another writer, or of some bytes.
  append(from: BitWriter | Uint8Array, count = from instanceof BitWriter ? from.bit : from.length * 8): void {
    const source = from instanceof BitWriter ? from.buf : from;
    const bytes = Math.floor(count / 8);
    this.raw(source.subarray(0, bytes));
    // Of 13 bits, one byte is copied above, and the top five bits of the next are shifted down by
    // three. The texts in the other writer's `str` are not taken along.
    if (count % 8) this.bits(source[bytes] >> (8 - (count % 8)), count % 8);
  }
  /**
   * Overwrites 32 bits from bit `at` on, clearing as well as setting, so the old value need not be
   * zero. It neither moves `bit` nor makes room, so the place must have been written before.
   */
  patchRL(at: number, value: number): void {
    for (let i = 0; i < 4; i++) {
      const byte = (value >>> (i * 8)) & 255;
      for (let k = 0; k < 8; k++) {
        const place = at + i * 8 + k;
        const mask = 0x80 >> (place & 7);
        const index = Math.floor(place / 8);
        if ((byte >> (7 - k)) & 1) this.buf[index] |= mask;
        else this.buf[index] &= ~mask;
      }
    }
  }
  bytes(): Uint8Array {
    return this.buf.slice(0, Math.ceil(this.bit / 8));
  }
}

/// Grows by whole little-endian numbers.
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
  raw(bytes: ArrayLike<number>): this {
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
  /// Seven bits a byte, the sign in the last.
  MC(value: number): this {
    let left = Math.abs(value);
    for (; left >= 64; left = Math.floor(left / 128)) this.RC((left % 128) | 0x80);
    return this.RC(left | (value < 0 ? 0x40 : 0));
  }
  /// Fifteen bits a word.
  MS(value: number): this {
    let left = value;
    for (; left >= 0x8000; left = Math.floor(left / 0x8000)) this.RS((left % 0x8000) | 0x8000);
    return this.RS(left);
  }
  zeros(count: number): this {
    // Bytes from `pos` on are still zero, as the array starts that way and writing goes forward,
    // so moving past them is enough. Setting `pos` back would break this.
    this.room(count);
    this.pos += count;
    return this;
  }
  bytes(): Uint8Array<ArrayBuffer> {
    return this.bytes_.slice(0, this.pos);
  }
}

const UP: Readonly<Point3> = { x: 0, y: 0, z: 1 };
const finite = (value: number): number => (Number.isFinite(value) ? value : 0);
const whole = (value: number): number => (Number.isFinite(value) ? Math.trunc(value) : 0);

/// The word that stands for a colour: its kind in the top byte.
export function colorWord({ rgb, index = 256 }: Color): number {
  if (rgb !== undefined) return 0xc2000000 | rgb;
  const kinds: Record<number, number> = { 0: 0xc1, 256: 0xc0, 257: 0xc8 };
  // The shift makes a negative 32-bit number, which `BL` writes in its long form with the same
  // bits. Index 1 gives 0xC3000001; the three listed kinds carry no index.
  return ((kinds[index] ?? 0xc3) << 24) | (kinds[index] ? 0 : index);
}
