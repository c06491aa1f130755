/// Writes a layer in OpenUSD's binary format, version 0.8.0.
///
/// The file is a heap of values, followed by six tables and a table of contents. A value is a word of 64 bits:
/// its type, and either the value itself or the place of its data. A field is a name and such a word, a spec is
/// a path and a set of fields, and equal fields and equal sets are written once. Every table of whole numbers is
/// coded by `encodeInts`.

import { runThrough } from '../../base/slices';
import { Bytes, joined } from './bytes';
import { encodeInts } from './integers';
import { type Layer, ROOT, type Spec, splitPath } from './layer';
import { lz4Table, packChunks } from './lz4';
import { type Component, type Plain, type Scalar, TYPES, typeInfo, type Value } from './values';

export const IDENT = 'PXR-USDC';
const VERSION = [0, 8, 0];
const HEAD = 88; // bytes: identifier, version, place of the contents, room for later versions

// flags in the upper 16 bits of a value's word, above the type's number
export const ARRAY = 0x8000;
export const INLINE = 0x4000;
export const COMPRESSED = 0x2000;

/// Types of fields that no property can have.
export const FIELD_TYPES = { dictionary: 31, 'listop:token': 32, 'listop:path': 34, tokens: 41, specifier: 42, variability: 44 } as const;
export const WORDS = { specifier: ['def', 'over', 'class'], variability: ['varying', 'uniform'] } as const;
export const SPEC_TYPES: Record<Spec['type'], number> = { attribute: 1, prim: 6, pseudoroot: 7, relationship: 8 };
export const END_OF_SET = 0xffffffff;

const EXPLICIT = 0b0000011; // a list that holds all items, and has some
const PREPENDED = 0b0100000;
const LIST_COMPRESSED = 16; // whole numbers from which an array is coded
const PAUSE = 256; // small things between two steps

export const writeUsdc = (layer: Layer): Uint8Array => runThrough(joined(runThrough(usdcParts(layer))));

/// The file in parts, made in steps.
export function* usdcParts(layer: Layer, progress?: (part: number) => void): Generator<void, Uint8Array[]> {
  const writer = new CrateWriter();
  const { size } = layer.specs;
  let done = 0;
  for (const [path, spec] of layer.specs) {
    writer.addSpecPath(path, spec);
    if (++done % PAUSE === 0) yield;
  }
  done = 0;
  for (const spec of layer.specs.values()) {
    yield* writer.addSpec(spec);
    if (++done % PAUSE === 0) progress?.(done / size);
    yield;
  }
  return yield* writer.finish();
}

interface Word {
  head: number; // flags and type, the upper 16 bits
  payload: number; // 48 bits
}

class CrateWriter {
  private readonly out = new Bytes(HEAD);
  private readonly table = lz4Table();

  private readonly tokens = new Map<string, number>();
  private readonly strings = new Map<number, number>(); // token to its place in the list of strings
  private readonly stringTokens: number[] = [];
  private readonly known = new Map<Value, Word>(); // values whose data is written

  // paths have the numbers of their specs, in the layer's order; later ones are only pointed at
  private readonly prims = new Map<string, number>();
  private readonly elements: number[] = []; // token of a path's last name, negative for a property
  private readonly parents: number[] = [];
  /// The prim that was added last, and its properties, which nearly always come right behind it.
  private latest = { path: '', index: 0, names: [] as readonly string[], next: 0 };

  private readonly fields = new Map<number, Map<number, number>>(); // by name and head, then by payload
  private readonly fieldNames: number[] = [];
  private readonly fieldHeads: number[] = [];
  private readonly fieldPayloads: number[] = [];
  private readonly sets = new Map<string, number>();
  private readonly setFields: number[] = [];
  private readonly specs = { sets: [] as number[], types: [] as number[] };

  constructor() {
    // a property's name is told by a negative number, which 0 has none of
    this.token('');
  }

  addSpecPath(path: string, { type, fields }: Spec): void {
    const { latest } = this;
    const name = latest.names[latest.next];
    if (type === 'attribute' || type === 'relationship') {
      if (path[latest.path.length] !== '.' || !path.startsWith(latest.path)) return void this.addPath(path, false);
      latest.next++;
      this.parents.push(latest.index);
      this.elements.push(-this.token(name));
    } else {
      const { properties } = fields;
      this.latest = { path, index: this.addPath(path, true), names: properties?.t === 'tokens' ? properties.v : [], next: 0 };
    }
  }

  private addPath(path: string, prim: boolean): number {
    const index = this.parents.length;
    if (prim) this.prims.set(path, index);
    if (path === ROOT) {
      this.parents.push(-1);
      this.elements.push(0);
    } else {
      const { parent, name } = splitPath(path);
      this.parents.push(this.prims.get(parent)!);
      this.elements.push(prim ? this.token(name) : -this.token(name));
    }
    return index;
  }

  private pathIndex(path: string): number {
    const known = this.prims.get(path);
    if (known !== undefined) return known;
    const { parent, name, property } = splitPath(path);
    const above = this.pathIndex(parent);
    const element = -this.token(name);
    for (let at = above + 1; property && at < this.parents.length; at++) if (this.parents[at] === above && this.elements[at] === element) return at;
    return this.addPath(path, !property);
  }

  *addSpec({ type, fields }: Spec): Generator<void, void> {
    const own: number[] = [];
    for (const name in fields) own.push(this.field(name, yield* this.pack(fields[name])));
    const key = own.join();
    let set = this.sets.get(key);
    if (set === undefined) {
      this.sets.set(key, (set = this.setFields.length));
      for (const field of own) this.setFields.push(field);
      this.setFields.push(END_OF_SET);
    }
    this.specs.sets.push(set);
    this.specs.types.push(SPEC_TYPES[type]);
  }

  private field(name: string, { head, payload }: Word): number {
    const token = this.token(name);
    const kind = token * 2 ** 16 + head;
    let same = this.fields.get(kind);
    if (!same) this.fields.set(kind, (same = new Map()));
    let index = same.get(payload);
    if (index === undefined) {
      same.set(payload, (index = this.fieldNames.length));
      this.fieldNames.push(token);
      this.fieldHeads.push(head);
      this.fieldPayloads.push(payload);
    }
    return index;
  }

  private token(text: string): number {
    let index = this.tokens.get(text);
    if (index === undefined) this.tokens.set(text, (index = this.tokens.size));
    return index;
  }

  private string(text: string): number {
    const token = this.token(text);
    let index = this.strings.get(token);
    if (index === undefined) {
      this.strings.set(token, (index = this.strings.size));
      this.stringTokens.push(token);
    }
    return index;
  }

  // ---- values

  private *pack(value: Value): Generator<void, Word> {
    const inline = this.inline(value);
    if (inline) return inline;
    const written = this.known.get(value);
    if (written) return written;
    const word = yield* this.write(value);
    this.known.set(value, word);
    return word;
  }

  /// Values that stand in the word itself.
  private inline({ t, v }: Value): Word | null {
    if (t === 'specifier' || t === 'variability') return { head: INLINE | FIELD_TYPES[t], payload: (WORDS[t] as readonly string[]).indexOf(v as string) };
    if (!(t in TYPES)) return null;
    const { e, k, n } = TYPES[t as keyof typeof TYPES];
    if (n > 1) return null;
    if (k === 'f64' && !Object.is(Math.fround(v as number), v)) return null;
    const payload =
      k === 'str' ? this.string(String(v)) : k === 'tok' ? this.token(String(v)) : k === 'bool' ? Number(v) : k === 'i32' ? (v as number) >>> 0 : floatBits(v as number);
    return { head: INLINE | e, payload };
  }

  private *write({ t, v }: Value): Generator<void, Word> {
    const { out } = this;
    if (t === 'dictionary') {
      const words: Word[] = [];
      for (const each of v.values()) words.push(yield* this.pack(each));
      return this.place(FIELD_TYPES[t], () => {
        out.u64(v.size);
        for (const [at, key] of [...v.keys()].entries()) {
          out.u32(this.string(key));
          out.u64(8); // from here to the value's word, which comes at once
          this.word(words[at]);
        }
      });
    }
    if (t === 'tokens') return this.place(FIELD_TYPES[t], () => this.indices(v, (name) => this.token(name)));
    if (t === 'listop:token' || t === 'listop:path') {
      const explicit = 'explicitItems' in v;
      return this.place(FIELD_TYPES[t], () => {
        out.u8(explicit ? EXPLICIT : PREPENDED);
        this.indices(explicit ? v.explicitItems : v.prependedItems, (item) => (t === 'listop:path' ? this.pathIndex(item) : this.token(item)));
      });
    }
    const { array, def } = typeInfo(t)!;
    return array ? yield* this.packArray(def, v as Exclude<Plain, Scalar>) : this.place(def.e, () => this.components(def.k, typeof v === 'object' ? (v as ArrayLike<Scalar>) : [v]));
  }

  private *packArray({ e, k, n }: { e: number; k: Component; n: number }, values: Exclude<Plain, Scalar>): Generator<void, Word> {
    const head = ARRAY | e;
    if (!values.length) return { head, payload: 0 };
    const coded = k === 'i32' && n === 1 && values.length >= LIST_COMPRESSED ? yield* encodeInts(values as Int32Array, this.table) : null;
    return this.place(coded ? head | COMPRESSED : head, () => {
      this.out.u64(values.length / n);
      if (coded) this.sized(coded);
      else if (ArrayBuffer.isView(values)) this.out.add(values);
      else this.components(k, values);
    });
  }

  private place(head: number, write: () => void): Word {
    this.out.align();
    const payload = this.out.position;
    write();
    return { head, payload };
  }

  private components(kind: Component, values: ArrayLike<Scalar>): void {
    const { out } = this;
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      if (kind === 'f32') out.f32(value as number);
      else if (kind === 'f64') out.f64(value as number);
      else if (kind === 'bool') out.u8(Number(value));
      else out.u32(kind === 'str' ? this.string(String(value)) : kind === 'tok' ? this.token(String(value)) : (value as number));
    }
  }

  private indices(items: readonly string[], indexOf: (item: string) => number): void {
    this.out.u64(items.length);
    for (const item of items) this.out.u32(indexOf(item));
  }

  private word({ head, payload }: Word): void {
    this.out.u32(payload % 2 ** 32);
    this.out.u16(payload / 2 ** 32);
    this.out.u16(head);
  }

  private sized(data: Uint8Array): void {
    this.out.u64(data.length);
    this.out.add(data);
  }

  // ---- tables

  *finish(): Generator<void, Uint8Array[]> {
    const { out, table } = this;
    const contents: { name: string; start: number; size: number }[] = [];
    const section = (name: string, start: number) => void contents.push({ name, start, size: out.position - start });

    out.align();
    let start = out.position;
    const names = yield* this.tokenBytes();
    out.u64(this.tokens.size);
    out.u64(names.length);
    this.sized(yield* packChunks(names, table));
    section('TOKENS', start);

    start = out.position;
    out.u64(this.stringTokens.length);
    out.add(new Uint32Array(this.stringTokens));
    section('STRINGS', start);

    start = out.position;
    out.u64(this.fieldNames.length);
    this.sized(yield* encodeInts(this.fieldNames, table));
    const words = new Uint16Array(4 * this.fieldNames.length);
    for (const [at, payload] of this.fieldPayloads.entries()) {
      words[4 * at] = payload;
      words[4 * at + 1] = payload / 2 ** 16;
      words[4 * at + 2] = payload / 2 ** 32;
      words[4 * at + 3] = this.fieldHeads[at];
      if (at % PAUSE === 0) yield;
    }
    this.sized(yield* packChunks(new Uint8Array(words.buffer), table));
    section('FIELDS', start);

    start = out.position;
    out.u64(this.setFields.length);
    this.sized(yield* encodeInts(this.setFields, table));
    section('FIELDSETS', start);

    start = out.position;
    out.u64(this.parents.length);
    out.u64(this.parents.length); // all of them are in the tree
    for (const list of yield* this.encodePaths()) this.sized(yield* encodeInts(list, table));
    section('PATHS', start);

    start = out.position;
    const { sets, types } = this.specs;
    const paths = new Int32Array(types.length);
    for (let at = 0; at < paths.length; at++) paths[at] = at;
    out.u64(types.length);
    for (const list of [paths, sets, types]) this.sized(yield* encodeInts(list, table));
    section('SPECS', start);

    start = out.position;
    out.u64(contents.length);
    for (const { name, start: at, size } of contents) {
      for (let i = 0; i < 16; i++) out.u8(i < name.length ? name.charCodeAt(i) : 0);
      out.u64(at);
      out.u64(size);
    }
    const head = new Uint8Array(HEAD);
    head.set([...IDENT].map((each) => each.charCodeAt(0)));
    head.set(VERSION, 8);
    new DataView(head.buffer).setBigUint64(16, BigInt(start), true);
    return [head, ...out.done()];
  }

  /// All tokens, each followed by a zero.
  private *tokenBytes(): Generator<void, Uint8Array> {
    const encoder = new TextEncoder();
    const parts: Uint8Array[] = [];
    let some: string[] = [];
    for (const token of this.tokens.keys()) {
      some.push(token.replaceAll('\0', ''), '\0');
      if (some.length < 4 * PAUSE) continue;
      parts.push(encoder.encode(some.join('')));
      some = [];
      yield;
    }
    return yield* joined([...parts, encoder.encode(some.join(''))]);
  }

  /// The tree of paths, children after their parent: each path's index, its last name, and the way on. That is
  /// -2 where there is neither child nor next sibling, -1 where there is only a child, 0 where there is only a
  /// sibling, and with both how many places further the sibling stands.
  private *encodePaths(): Generator<void, Int32Array[]> {
    const { parents, elements } = this;
    const n = parents.length;
    const [first, last, next, size] = Array.from({ length: 4 }, () => new Int32Array(n).fill(-1));
    for (let i = 1; i < n; i++) {
      const parent = parents[i];
      if (first[parent] < 0) first[parent] = i;
      else next[last[parent]] = i;
      last[parent] = i;
      if (i % 4096 === 0) yield;
    }
    // a parent has a lower index than its children
    size.fill(1);
    for (let i = n - 1; i > 0; i--) size[parents[i]] += size[i];
    yield;

    const [indexes, names, jumps] = Array.from({ length: 3 }, () => new Int32Array(n));
    for (let at = 0, path = 0; at < n; at++) {
      indexes[at] = path;
      names[at] = elements[path];
      const [child, sibling] = [first[path], next[path]];
      jumps[at] = child < 0 ? (sibling < 0 ? -2 : 0) : sibling < 0 ? -1 : size[path];
      if (child >= 0) path = child;
      else {
        while (path >= 0 && next[path] < 0) path = parents[path];
        path = next[path] ?? 0;
      }
      if (at % 4096 === 0) yield;
    }
    return [indexes, names, jumps];
  }
}

const bits = new DataView(new ArrayBuffer(4));

function floatBits(value: number): number {
  bits.setFloat32(0, value);
  return bits.getUint32(0);
}
