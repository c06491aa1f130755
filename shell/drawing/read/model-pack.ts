/// Packs plain data into four typed arrays, which travel between threads without a copy. A drawing model has
/// hundreds of thousands of small records; packed, they cost the sending and the receiving thread a fraction of
/// what a structured copy does. Records with the same keys share them (their shape), texts that repeat are sent
/// once.

export interface PackedChunk {
  tags: Uint8Array;
  ints: Int32Array;
  nums: Float64Array;
  bytes: Uint8Array; // short texts in UTF-16, then long ones and the byte arrays
}

export const [T_UNDEF, T_NULL, T_FALSE, T_TRUE, T_INT, T_NUM, T_STR, T_ARR, T_SHAPE, T_BYTES, T_DICT] = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10];
export const MAX_SHAPE_KEYS = 40;
export const MAX_SHAPES = 4096;
const REPEATS = 64; // characters; longer texts hardly come twice

const encoder = new TextEncoder();
const decoder = new TextDecoder();

type TypedArray = Uint8Array | Int32Array | Float64Array | Uint16Array;

/// A typed array that doubles when it is full.
export class Grow<A extends TypedArray> {
  length = 0;
  constructor(private items: A) {}

  push(value: number): void {
    if (this.length === this.items.length) this.reserve(1);
    this.items[this.length++] = value;
  }
  append(values: ArrayLike<number>): void {
    this.reserve(values.length);
    this.items.set(values, this.length);
    this.length += values.length;
  }
  /// A copy of what is in it; it is empty afterwards.
  take(): A {
    const taken = this.items.slice(0, this.length) as A;
    this.length = 0;
    return taken;
  }
  private reserve(more: number): void {
    let size = Math.max(1, this.items.length);
    while (size < this.length + more) size *= 2;
    if (size === this.items.length) return;
    const larger = new (this.items.constructor as new (size: number) => A)(size);
    larger.set(this.items);
    this.items = larger;
  }
}

export function pack(value: unknown): PackedChunk {
  const tags = new Grow(new Uint8Array(1 << 16));
  const ints = new Grow(new Int32Array(1 << 16));
  const nums = new Grow(new Float64Array(1 << 16));
  const text = new Grow(new Uint16Array(1 << 16));
  const raw = new Grow(new Uint8Array(1024));
  const texts = new Map<string, number>();
  const shapes = new Map<string, number>();
  let known = 0; // texts that have a number

  const string = (value: string) => {
    const number = texts.get(value);
    if (number !== undefined) return ints.push(number);
    ints.push(known);
    if (value.length <= REPEATS) texts.set(value, known);
    known++;
    const plain = value.length > REPEATS ? encoder.encode(value) : null;
    if (plain?.length === value.length) {
      // long texts are mostly data in letters and digits: a byte each, counted below zero
      ints.push(-value.length);
      return raw.append(plain);
    }
    ints.push(value.length);
    for (let i = 0; i < value.length; i++) text.push(value.charCodeAt(i));
  };
  const record = (value: object) => {
    const keys = Object.keys(value);
    const name = keys.length <= MAX_SHAPE_KEYS ? `${keys.length}\0${keys.join('\0')}` : null;
    let shape = name === null ? undefined : shapes.get(name);
    // no shape's keys hold the mark that joins them: what else would read the same is no shape
    const fresh = shape === undefined && name !== null && shapes.size < MAX_SHAPES && !keys.some((key) => key.includes('\0'));
    if (fresh) shapes.set(name, (shape = shapes.size));
    tags.push(shape === undefined ? T_DICT : T_SHAPE);
    if (shape !== undefined) ints.push(shape);
    if (fresh || shape === undefined) {
      ints.push(keys.length);
      keys.forEach(string);
    }
    for (const key of keys) write((value as Record<string, unknown>)[key]);
  };
  const write = (value: unknown): void => {
    switch (typeof value) {
      case 'undefined':
        return tags.push(T_UNDEF);
      case 'boolean':
        return tags.push(value ? T_TRUE : T_FALSE);
      case 'number':
        if ((value | 0) === value && !Object.is(value, -0)) {
          tags.push(T_INT);
          return ints.push(value);
        }
        tags.push(T_NUM);
        return nums.push(value);
      case 'string':
        tags.push(T_STR);
        return string(value);
      case 'object':
        if (value === null) return tags.push(T_NULL);
        if (value instanceof Uint8Array) {
          tags.push(T_BYTES);
          ints.push(value.length);
          return raw.append(value);
        }
        if (!Array.isArray(value)) return record(value);
        tags.push(T_ARR);
        ints.push(value.length);
        return value.forEach(write);
      default:
        throw new TypeError(`A ${typeof value} cannot be packed.`);
    }
  };
  write(value);
  const units = text.take();
  const bytes = new Uint8Array(units.byteLength + raw.length);
  bytes.set(new Uint8Array(units.buffer));
  bytes.set(raw.take(), units.byteLength);
  ints.push(units.byteLength);
  return { tags: tags.take(), ints: ints.take(), nums: nums.take(), bytes };
}

export const chunkBuffers = ({ tags, ints, nums, bytes }: PackedChunk): ArrayBuffer[] => [tags, ints, nums, bytes].map(({ buffer }) => buffer as ArrayBuffer);

/// Makes records of one shape. Keys come out of files, so one named "__proto__" must stay a plain key.
export function compile(keys: readonly string[], value: () => unknown): () => Record<string, unknown> {
  const special = keys.includes('__proto__');
  return () => {
    const record: Record<string, unknown> = {};
    for (const key of keys) {
      if (special && key === '__proto__') Object.defineProperty(record, key, { value: value(), enumerable: true, configurable: true, writable: true });
      else record[key] = value();
    }
    return record;
  };
}

export function unpack({ tags, ints, nums, bytes }: PackedChunk): unknown {
  const end = ints[ints.length - 1]; // of the texts
  const all = wide(bytes.subarray(0, end));
  const texts: string[] = [];
  const makers: (() => Record<string, unknown>)[] = [];
  let [tag, int, num, unit, raw] = [0, 0, 0, 0, end];
  const string = () => {
    const number = ints[int++];
    if (number < texts.length) return texts[number];
    const length = ints[int++];
    if (length < 0) {
      texts.push(decoder.decode(bytes.subarray(raw, raw - length)));
      raw -= length;
    } else {
      texts.push(all.slice(unit, unit + length));
      unit += length;
    }
    return texts[number];
  };
  const keys = () => Array.from({ length: ints[int++] }, string);
  const read = (): unknown => {
    switch (tags[tag++]) {
      case T_NULL:
        return null;
      case T_FALSE:
        return false;
      case T_TRUE:
        return true;
      case T_INT:
        return ints[int++];
      case T_NUM:
        return nums[num++];
      case T_STR:
        return string();
      case T_ARR: {
        const list = new Array<unknown>(ints[int++]);
        for (let i = 0; i < list.length; i++) list[i] = read();
        return list;
      }
      case T_SHAPE: {
        const shape = ints[int++];
        if (shape === makers.length) makers.push(compile(keys(), read));
        return makers[shape]();
      }
      case T_DICT:
        return compile(keys(), read)();
      case T_BYTES: {
        const length = ints[int++];
        raw += length;
        return bytes.slice(raw - length, raw);
      }
      default:
        return undefined;
    }
  };
  return read();
}

/// Text from its UTF-16 bytes. The platform's decoder would change lone halves of pairs; they are kept.
function wide(bytes: Uint8Array): string {
  const units = new Uint16Array(bytes.buffer, bytes.byteOffset, bytes.byteLength >> 1);
  const pieces: string[] = [];
  for (let i = 0; i < units.length; i += 8192) pieces.push(String.fromCharCode(...units.subarray(i, i + 8192)));
  return pieces.join('');
}
