/// Reads a layer back from OpenUSD's binary format, as far as `write-usdc.ts` writes it: the proof that a file
/// holds what it should. It goes by the format's own tables and checks every length on the way.

import { Layer, type Spec } from './layer';
import { type Component, type Scalar, TYPES, V, type Value } from './values';
import { ARRAY, COMPRESSED, END_OF_SET, FIELD_TYPES, IDENT, INLINE, SPEC_TYPES, WORDS } from './write-usdc';

/**
 * A file shorter than the mark gives a shorter string, so it counts as not binary instead of
 * throwing.
 */
export const isUsdc = (bytes: Uint8Array): boolean => String.fromCharCode(...bytes.subarray(0, IDENT.length)) === IDENT;

export function readUsdc(bytes: Uint8Array): Layer {
  if (!isUsdc(bytes)) throw new Error('These are no bytes of a binary layer');
  return new Crate(bytes).layer();
}

/**
 * One cursor, `at`, is shared by all the reading methods: each read moves it on, so the order of
 * calls is the order of bytes in the file. The constructor loads tokens and strings, since names
 * and values are told as indexes into them; `layer` then builds the paths before it reads values,
 * because lists of paths look them up.
 */
class Crate {
  private at = 0;
  private readonly view: DataView;
  private readonly sections = new Map<string, number>();
  private readonly tokens: string[];
  private readonly strings: number[];
  private paths: string[] = [];

  constructor(private readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    // Byte 16 holds the position of the table of contents, so the cursor jumps twice. Each entry
    // there takes 32 bytes: a name padded with zeros to 16, the start and the size. The size is
    // read only to get past it.
    this.at = 16;
    this.at = this.u64();
    for (let left = this.u64(); left > 0; left--) {
      const name = new TextDecoder().decode(this.take(16)).replace(/\0+$/, '');
      this.sections.set(name, this.u64());
      this.u64();
    }
    this.open('TOKENS');
    const count = this.u64();
    const length = this.u64();
    // Without `ignoreBOM` the decoder would drop a U+FEFF at the very start, and the first token
    // would differ from what was written.
    const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(unpack(this.take(this.u64()), length, true));
    // A zero ends each token, so splitting leaves one empty piece too many: "a\0b\0" gives a, b
    // and an empty one. Only that last piece goes; an empty token further ahead keeps its index.
    this.tokens = text.split('\0').slice(0, -1);
    if (this.tokens.length !== count) throw new Error('The file has another number of tokens than it says');
    this.open('STRINGS');
    this.strings = Array.from({ length: this.u64() }, () => this.u32());
  }

  layer(): Layer {
    this.open('PATHS');
    this.paths = new Array<string>(this.u64()).fill('');
    const listed = this.u64();
    // Arguments are evaluated from left to right, which is the order in which the three lists
    // stand in the file.
    this.buildPaths(this.ints(listed), this.ints(listed), this.ints(listed));

    this.open('FIELDS');
    const fieldCount = this.u64();
    const names = this.ints(fieldCount);
    // One word of 8 bytes for each field, little-endian: the low 32 bits first, then 16 more bits
    // of the place, then 16 bits with type and flags.
    const words = new DataView(unpack(this.take(this.u64()), 8 * fieldCount, true).buffer);
    this.open('FIELDSETS');
    const sets = this.ints(this.u64());
    this.open('SPECS');
    const specCount = this.u64();
    const [paths, firsts, types] = [this.ints(specCount), this.ints(specCount), this.ints(specCount)];

    const layer = new Layer();
    // A new layer already has a root. It is removed so that the specs are just those of the file,
    // in the file's order.
    layer.specs.clear();
    const typeOf = new Map(Object.entries(SPEC_TYPES).map(([name, number]) => [number, name as Spec['type']]));
    for (let i = 0; i < specCount; i++) {
      const fields: Record<string, Value> = {};
      // A set is told by the index of its first field and runs up to the end mark. The list was
      // decoded as signed numbers, so `>>> 0` makes the entry unsigned before it is compared.
      for (let at = firsts[i]; sets[at] >>> 0 !== END_OF_SET; at++) {
        const field = sets[at];
        fields[this.tokens[names[field]]] = this.value(words.getUint16(8 * field + 6, true), words.getUint32(8 * field, true), words.getUint16(8 * field + 4, true));
      }
      layer.specs.set(this.paths[paths[i]], { type: typeOf.get(types[i])!, fields });
    }
    return layer;
  }

  /**
   * Rebuilds the tree from its depth-first order. A jump above 0 means that a child comes next and
   * a sibling stands that many entries on; -1 a child only, 0 a sibling only, -2 neither. With the
   * jumps -1, 2, -2, -2, entry 1 is a child of the root, entry 2 is its child, and entry 3 is
   * taken from `open` as its sibling.
   */
  private buildPaths(indexes: Int32Array, names: Int32Array, jumps: Int32Array): void {
    const open: [at: number, parent: string | null][] = [[0, null]];
    while (open.length) {
      let [at, parent] = open.pop()!;
      for (; ; at++) {
        if (at >= indexes.length) throw new Error('The tree of paths runs outside its lists');
        const name = this.tokens[Math.abs(names[at])];
        // A negative index marks a property, so a property's name can't be token 0, which has no
        // sign. The root's own name is ignored.
        const path: string = parent === null ? '/' : names[at] < 0 ? `${parent}.${name}` : parent === '/' ? `/${name}` : `${parent}/${name}`;
        this.paths[indexes[at]] = path;
        const jump = jumps[at];
        if (jump > 0) open.push([at + jump, parent]);
        if (jump > 0 || jump === -1) parent = path;
        else if (jump === -2) break;
      }
    }
  }

  private value(head: number, low: number, high: number): Value {
    const type = head & 0xff;
    // The place has 48 bits. Multiplying keeps it exact, where a shift would cut it to 32.
    const place = high * 2 ** 32 + low;
    const name = (Object.keys(TYPES) as (keyof typeof TYPES)[]).find((each) => TYPES[each].e === type);
    if (name) {
      const { k, n } = TYPES[name];
      if (head & INLINE) return V(name, this.inline(k, low));
      if (!(head & ARRAY)) return this.from(place, () => V(name, n === 1 ? this.components(k, 1)[0] : this.components(k, n)));
      // Place 0 stands for an empty array: there is no count to read anywhere.
      if (!place) return V(`${name}[]`, []);
      return this.from(place, () => {
        const count = this.u64() * n;
        return V(`${name}[]`, head & COMPRESSED ? this.ints(count) : this.components(k, count));
      });
    }
    if (type === FIELD_TYPES.specifier) return V('specifier', WORDS.specifier[low]);
    if (type === FIELD_TYPES.variability) return V('variability', WORDS.variability[low]);
    return this.from(place, () => {
      if (type === FIELD_TYPES.tokens) return V('tokens', this.items((index) => this.tokens[index]));
      if (type === FIELD_TYPES.dictionary) return V('dictionary', this.dictionary());
      const kind = type === FIELD_TYPES['listop:path'] ? 'listop:path' : 'listop:token';
      if (type !== FIELD_TYPES[kind]) throw new Error(`A value of type ${type}`);
      const flags = this.take(1)[0];
      const items = this.items((index) => (kind === 'listop:path' ? this.paths : this.tokens)[index]);
      // Only two forms are known: 0b11, an explicit list with items, and 0b100000, a prepended
      // one. The lowest bit tells them apart.
      if (flags !== 0b11 && flags !== 0b100000) throw new Error(`A list with the flags ${flags}`);
      return V(kind, flags & 1 ? { explicitItems: items } : { prependedItems: items });
    });
  }

  /**
   * The 32 bits are an index, a truth value, a number or the bits of a single-precision float;
   * `low | 0` turns 0xfffffffb back into -5. Doubles also come through the last line, so an inline
   * double is stored in single precision: 0x3f000000 gives 0.5.
   */
  private inline(kind: Component, low: number): Scalar {
    if (kind === 'str') return this.tokens[this.strings[low]];
    if (kind === 'tok') return this.tokens[low];
    if (kind === 'bool') return low !== 0;
    if (kind === 'i32') return low | 0;
    return new Float32Array(Uint32Array.of(low).buffer)[0];
  }

  private components(kind: Component, count: number): Scalar[] | Float32Array | Float64Array | Int32Array {
    if (kind === 'str') return Array.from({ length: count }, () => this.tokens[this.strings[this.u32()]]);
    if (kind === 'tok') return Array.from({ length: count }, () => this.tokens[this.u32()]);
    if (kind === 'bool') return Array.from(this.take(count), Boolean);
    const Held = { i32: Int32Array, f32: Float32Array, f64: Float64Array }[kind];
    // A typed array must begin at a multiple of its element size, which a place in the file
    // needn't be. The copy begins at 0.
    return new Held(this.take(count * Held.BYTES_PER_ELEMENT).slice().buffer);
  }

  private dictionary(): Map<string, Value> {
    const found = new Map<string, Value>();
    for (let left = this.u64(); left > 0; left--) {
      const key = this.tokens[this.strings[this.u32()]];
      const here = this.at;
      // The offset counts from where it stands itself and leads past the entry's data to its word.
      // The next entry follows that word, and `value` puts the cursor back there after reading
      // elsewhere.
      this.at = here + this.u64();
      const low = this.u32();
      const high = this.u32();
      found.set(key, this.value(high >>> 16, low, high & 0xffff));
    }
    return found;
  }

  private items(read: (index: number) => string): string[] {
    return Array.from({ length: this.u64() }, () => read(this.u32()));
  }

  private ints(count: number): Int32Array {
    return decodeInts(this.take(this.u64()), count);
  }

  /**
   * Reads elsewhere and returns, so values can be nested without losing the place in the outer
   * one.
   */
  private from<T>(place: number, read: () => T): T {
    const { at } = this;
    this.at = place;
    const found = read();
    this.at = at;
    return found;
  }

  private open(section: string): void {
    const start = this.sections.get(section);
    if (start === undefined) throw new Error(`The file has no ${section}`);
    this.at = start;
  }

  /**
   * Each read of the file passes through here, so none runs past its end. What comes back is a
   * view of the file's bytes, not a copy.
   */
  private take(length: number): Uint8Array {
    if (this.at + length > this.bytes.length) throw new Error('The file ends too early');
    this.at += length;
    return this.bytes.subarray(this.at - length, this.at);
  }

  private u32(): number {
    this.take(4);
    return this.view.getUint32(this.at - 4, true);
  }

  private u64(): number {
    this.take(8);
    return Number(this.view.getBigUint64(this.at - 8, true));
  }
}

function decodeInts(packed: Uint8Array, length: number): Int32Array {
  const told = 4 + ((length + 3) >> 2);
  const coded = unpack(packed, told + 4 * length);
  const view = new DataView(coded.buffer);
  const common = view.getInt32(0, true);
  const out = new Int32Array(length);
  let from = told;
  let before = 0;
  for (let i = 0; i < length; i++) {
    const code = (coded[4 + (i >> 2)] >> (2 * (i & 3))) & 3;
    const difference = code === 0 ? common : code === 1 ? view.getInt8(from) : code === 2 ? view.getInt16(from, true) : view.getInt32(from, true);
    from += [0, 1, 2, 4][code];
    // The sum wraps at 32 bits just as the encoder's difference does: from 2147483647 to
    // -2147483648 the difference is told as 1, and adding 1 wraps back.
    out[i] = before = (before + difference) | 0;
  }
  if (from !== coded.length) throw new Error('A list of numbers is longer than it says');
  return out;
}

/// What an LZ4 block holds: at most, or exactly, as many bytes as `length`.
export function unpack(packed: Uint8Array, length: number, exactly = false): Uint8Array {
  if (packed[0] !== 0) throw new Error('The block is divided into several');
  const out = new Uint8Array(length);
  let from = 1;
  let to = 0;
  const run = (short: number) => {
    let sum = short;
    // A length of 15 goes on in further bytes until one is below 255: 15, 255 and 10 make 280.
    if (short === 15) for (let more = 255; more === 255; sum += more) more = packed[from++];
    return sum;
  };
  for (;;) {
    const token = packed[from++];
    const literals = run(token >> 4);
    out.set(packed.subarray(from, from + literals), to);
    from += literals;
    to += literals;
    // The last sequence has literals and no match, so the block can end only here.
    if (from >= packed.length) break;
    const offset = packed[from++] | (packed[from++] << 8);
    if (!offset || offset > to) throw new Error('A match begins before the block');
    // Goes byte by byte because a match may overlap what it writes: offset 1 repeats the last
    // byte. Writes beyond `out` have no effect, but `to` still counts them, so the length test
    // below finds them.
    for (let match = run(token & 15) + 4; match > 0; match--, to++) out[to] = out[to - offset];
  }
  if (to > length || (exactly && to !== length)) throw new Error('The block has another length than it says');
  // A copy with a buffer of its own that begins at 0, which callers rely on when they put a
  // DataView on `.buffer`.
  return out.slice(0, to);
}
