/// MessagePack, as far as plain records need it: nil, truth values, numbers that a 64-bit float holds exactly,
/// texts, binary strings, lists, and maps with text keys. The reader takes bytes of strangers: what is malformed,
/// deeper or larger than it says, or of a kind not named here throws, and no part of a value ever comes back.

export type Packed = null | undefined | boolean | number | string | Uint8Array | readonly Packed[] | { readonly [key: string]: Packed };

/**
 * Holds for both directions, so that what the writer accepts isn't too deep for the reader. The
 * outermost value has depth 0, and one within 64 lists still passes.
 */
const DEEPEST = 64;

// ---- writing

const utf8 = new TextEncoder();

class Writer {
  private bytes = new Uint8Array(256);
  private view = new DataView(this.bytes.buffer);
  private at = 0;

  done(): Uint8Array {
    // Cuts off the unused end of the buffer and copies, so that the result doesn't share memory
    // with the writer.
    return this.bytes.slice(0, this.at);
  }

  /**
   * Reserves bytes and returns where they begin. It may replace both the buffer and its view, so
   * callers take their place first and touch bytes or view only afterwards.
   */
  private room(count: number): number {
    const at = this.at;
    this.at += count;
    if (this.at > this.bytes.length) {
      // Doubling keeps the copying rare; the second term covers a single large value. With 250 of
      // 256 bytes used and 300 more wanted, 550 are taken, not 512.
      const larger = new Uint8Array(Math.max(this.bytes.length * 2, this.at));
      larger.set(this.bytes);
      this.bytes = larger;
      // The old view would go on writing into the buffer that was just given up.
      this.view = new DataView(larger.buffer);
    }
    return at;
  }

  private byte(value: number): void {
    const at = this.room(1);
    this.bytes[at] = value;
  }

  private sized(mark: number, size: 1 | 2 | 4 | 8, value: number): void {
    const at = this.room(size + 1);
    this.bytes[at] = mark;
    // DataView writes the high byte first unless told otherwise, as the format wants it: 300 in
    // two bytes is 01 2c.
    if (size === 1) this.view.setUint8(at + 1, value);
    else if (size === 2) this.view.setUint16(at + 1, value);
    else if (size === 4) this.view.setUint32(at + 1, value);
    else this.view.setBigUint64(at + 1, BigInt(value));
  }

  private raw(bytes: Uint8Array): void {
    const at = this.room(bytes.length);
    this.bytes.set(bytes, at);
  }

  private length(length: number, marks: readonly [small: number, most: number, one: number, two: number, four: number]): void {
    // Lengths up to most are folded into the mark itself: a text of 31 bytes starts with bf, one
    // of 32 with d9 20. A most of -1 rules that out for binary strings, and a zero for one says
    // that lists and maps have no one-byte length, so 16 members go straight to two bytes.
    const [small, most, one, two, four] = marks;
    if (length <= most) this.byte(small | length);
    else if (one && length < 0x100) this.sized(one, 1, length);
    else if (length < 0x10000) this.sized(two, 2, length);
    else this.sized(four, 4, length);
  }

  private number(value: number): void {
    // Fractions, NaN, infinities and whole numbers beyond the safe range go out as 64-bit floats.
    // So does -0, which would lose its sign as a whole number.
    if (!Number.isSafeInteger(value) || Object.is(value, -0)) {
      const at = this.room(9);
      this.bytes[at] = 0xcb;
      this.view.setFloat64(at + 1, value);
    } else if (value >= 0) {
      if (value < 0x80) this.byte(value);
      else if (value < 0x100) this.sized(0xcc, 1, value);
      else if (value < 0x10000) this.sized(0xcd, 2, value);
      else if (value < 0x100000000) this.sized(0xce, 4, value);
      else this.sized(0xcf, 8, value);
    } else if (value >= -32) {
      // The low byte of the two's complement is mark and value in one: -1 gives ff, -32 gives e0.
      this.byte(value & 0xff);
    } else {
      // The smallest signed size that fits: -128 takes one byte, -129 takes two.
      const size = value >= -0x80 ? 1 : value >= -0x8000 ? 2 : value >= -0x80000000 ? 4 : 8;
      const at = this.room(size + 1);
      this.bytes[at] = { 1: 0xd0, 2: 0xd1, 4: 0xd2, 8: 0xd3 }[size];
      if (size === 1) this.view.setInt8(at + 1, value);
      else if (size === 2) this.view.setInt16(at + 1, value);
      else if (size === 4) this.view.setInt32(at + 1, value);
      else this.view.setBigInt64(at + 1, BigInt(value));
    }
  }

  value(value: Packed, depth = 0): void {
    // This also ends the recursion for a list or record that contains itself.
    if (depth > DEEPEST) throw new Error('msgpack: nested too deeply');
    if (value === null || value === undefined) return this.byte(0xc0);
    if (typeof value === 'boolean') return this.byte(value ? 0xc3 : 0xc2);
    if (typeof value === 'number') return this.number(value);
    if (typeof value === 'string') {
      const text = utf8.encode(value);
      // The length counts UTF-8 bytes, not characters, so the text must be encoded first: "é" has
      // a length of 2.
      this.length(text.length, [0xa0, 31, 0xd9, 0xda, 0xdb]);
      return this.raw(text);
    }
    if (value instanceof Uint8Array) {
      this.length(value.length, [0, -1, 0xc4, 0xc5, 0xc6]);
      return this.raw(value);
    }
    if (isList(value)) {
      this.length(value.length, [0x90, 15, 0, 0xdc, 0xdd]);
      for (const member of value) this.value(member, depth + 1);
      return;
    }
    // Filtered before the length is written, since the reader expects exactly as many pairs as the
    // map announces.
    const members = Object.entries(value).filter(([, member]) => member !== undefined);
    this.length(members.length, [0x80, 15, 0, 0xde, 0xdf]);
    for (const [key, member] of members) {
      this.value(key);
      this.value(member, depth + 1);
    }
  }
}

const isList = (value: Packed): value is readonly Packed[] => Array.isArray(value);

/// The bytes of one value. Members that are undefined are left out.
export function pack(value: Packed): Uint8Array {
  const writer = new Writer();
  writer.value(value);
  return writer.done();
}

// ---- reading

export class Reader {
  at = 0;
  private readonly view: DataView;
  /**
   * With fatal set, malformed UTF-8 throws instead of turning into replacement characters.
   * ignoreBOM keeps a leading byte order mark as part of the text, so that it isn't lost on the
   * way.
   */
  private readonly text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

  constructor(private readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  /**
   * The reading methods move on through here, so this one check keeps them within the bytes. It
   * comes before the place moves.
   */
  private take(count: number): number {
    const at = this.at;
    if (count > this.bytes.length - at) throw new Error('msgpack: the bytes end within a value');
    this.at += count;
    return at;
  }

  private whole(size: 1 | 2 | 4 | 8, signed = false): number {
    const at = this.take(size);
    const { view } = this;
    if (size === 1) return signed ? view.getInt8(at) : view.getUint8(at);
    if (size === 2) return signed ? view.getInt16(at) : view.getUint16(at);
    if (size === 4) return signed ? view.getInt32(at) : view.getUint32(at);
    const value = Number(signed ? view.getBigInt64(at) : view.getBigUint64(at));
    // Beyond 2 ** 53 - 1 the conversion to Number could round silently, so such values throw.
    if (!Number.isSafeInteger(value)) throw new Error('msgpack: a whole number is too large');
    return value;
  }

  private string(length: number): string {
    const at = this.take(length);
    return this.text.decode(this.bytes.subarray(at, at + length));
  }

  /// A copy, so that it outlives the frame that it came in.
  private binary(length: number): Uint8Array {
    const at = this.take(length);
    return this.bytes.slice(at, at + length);
  }

  private list(length: number, depth: number): Packed[] {
    // each member takes a byte at least, so that a made-up length can't fill the memory
    if (length > this.bytes.length - this.at) throw new Error('msgpack: the bytes end within a list');
    const members: Packed[] = [];
    for (let i = 0; i < length; i++) members.push(this.value(depth + 1));
    return members;
  }

  private map(length: number, depth: number): Record<string, Packed> {
    // A key and its value take at least one byte each, hence twice the length.
    if (length * 2 > this.bytes.length - this.at) throw new Error('msgpack: the bytes end within a map');
    const members: Record<string, Packed> = {};
    for (let i = 0; i < length; i++) {
      // The key is read before its value, as they stand in the bytes. If a key comes twice, the
      // later value replaces the earlier one.
      const key = this.value(depth + 1);
      if (typeof key !== 'string') throw new Error('msgpack: a key is no text');
      // "__proto__" must become a member like any other
      Object.defineProperty(members, key, { value: this.value(depth + 1), enumerable: true, configurable: true, writable: true });
    }
    return members;
  }

  /// The value that begins at the reader's place.
  value(depth = 0): Packed {
    if (depth > DEEPEST) throw new Error('msgpack: nested too deeply');
    const mark = this.whole(1);
    // The tests build on each other, from small marks to large. The low bits carry the value or
    // length: 92 is a list of 2, since 0x92 & 15 is 2.
    if (mark < 0x80) return mark;
    if (mark < 0x90) return this.map(mark & 15, depth);
    if (mark < 0xa0) return this.list(mark & 15, depth);
    if (mark < 0xc0) return this.string(mark & 31);
    // Marks from e0 to ff are the numbers -32 to -1: 0xff - 0x100 is -1.
    if (mark >= 0xe0) return mark - 0x100;
    switch (mark) {
      case 0xc0: return null;
      case 0xc2: return false;
      case 0xc3: return true;
      // The inner call runs first: it reads the length and moves past it, so that the outer one
      // starts at the content.
      case 0xc4: return this.binary(this.whole(1));
      case 0xc5: return this.binary(this.whole(2));
      case 0xc6: return this.binary(this.whole(4));
      case 0xca: return this.view.getFloat32(this.take(4));
      case 0xcb: return this.view.getFloat64(this.take(8));
      case 0xcc: return this.whole(1);
      case 0xcd: return this.whole(2);
      case 0xce: return this.whole(4);
      case 0xcf: return this.whole(8);
      case 0xd0: return this.whole(1, true);
      case 0xd1: return this.whole(2, true);
      case 0xd2: return this.whole(4, true);
      case 0xd3: return this.whole(8, true);
      case 0xd9: return this.string(this.whole(1));
      case 0xda: return this.string(this.whole(2));
      case 0xdb: return this.string(this.whole(4));
      case 0xdc: return this.list(this.whole(2), depth);
      case 0xdd: return this.list(this.whole(4), depth);
      case 0xde: return this.map(this.whole(2), depth);
      case 0xdf: return this.map(this.whole(4), depth);
      default: throw new Error(`msgpack: values of kind ${mark} are not read`);
    }
  }
}

/// The one value that the bytes hold.
export function unpack(bytes: ArrayBuffer | ArrayBufferView): Packed {
  // Looks at the same memory without copying. Offset and length must be passed on, because a view
  // may cover just a part of its buffer.
  const all = ArrayBuffer.isView(bytes) ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength) : new Uint8Array(bytes);
  const reader = new Reader(all);
  const value = reader.value();
  // A complete value with bytes left behind it is refused. To read several values in a row, use a
  // Reader and call value() repeatedly.
  if (reader.at < all.length) throw new Error('msgpack: trailing bytes');
  return value;
}
