/// The parts of a compressed point record. Each item of a record has a coder of its own, which expects its next
/// value from the points before it. Coders start anew with every chunk, from the chunk's first point.
///
/// Records are laid out as in LAS, little-endian; `at` is where a record begins in its array.

import { IntegerCoder } from './integer-coder';
import { Median5, SymbolModel } from './models';
import { PcError } from './pc-error';
import type { ArithmeticDecoder, ArithmeticEncoder } from './range-coder';

export interface LazItem {
  type: number;
  size: number; // bytes
  version: number;
}

export interface ItemCoder {
  read(decoder: ArithmeticDecoder, record: Uint8Array, at: number): void;
  write(encoder: ArithmeticEncoder, record: Uint8Array, at: number): void;
}

export const ITEM = { BYTE: 0, POINT10: 6, GPSTIME11: 7, RGB12: 8 } as const;

const POINT = { type: ITEM.POINT10, size: 20, version: 2 };
const TIME = { type: ITEM.GPSTIME11, size: 8, version: 2 };
const COLOUR = { type: ITEM.RGB12, size: 6, version: 2 };
const FORMATS: readonly (readonly LazItem[])[] = [[POINT], [POINT, TIME], [POINT, COLOUR], [POINT, TIME, COLOUR]];

/// The items of a point data record format. What a record has beyond its format is a BYTE item.
export function lazItems(format: number, recordLength: number): LazItem[] {
  const items = FORMATS[format];
  if (!items) throw new PcError('laz_format', { format });
  const extra = recordLength - items.reduce((sum, item) => sum + item.size, 0);
  if (!(extra >= 0 && recordLength <= 0xffff)) throw new PcError('laz_record_length', { format, length: recordLength });
  return extra ? [...items, { type: ITEM.BYTE, size: extra, version: 2 }] : [...items];
}

/// One coder an item, in their order, seeded with the chunk's first point; `offset` is where the record begins in `first`.
export function makeCoders(items: readonly LazItem[], first: Uint8Array, offset = 0): ItemCoder[] {
  let within = 0;
  return items.map(({ type, size, version }) => {
    const place = within;
    within += size;
    const make = version === 2 && MAKERS[type];
    if (!make) throw new PcError('laz_item', { type, version });
    return make(place, first, offset + place, size);
  });
}

const MAKERS: Record<number, (place: number, first: Uint8Array, at: number, size: number) => ItemCoder> = {
  [ITEM.POINT10]: (place, first, at) => new PointCoder(place, first, at),
  [ITEM.GPSTIME11]: (place, first, at) => new TimeCoder(place, first, at),
  [ITEM.RGB12]: (place, first, at) => new ColourCoder(place, first, at),
  [ITEM.BYTE]: (place, first, at, size) => new ByteCoder(place, first, at, size),
};

/// Models of 256 symbols that come into being when they are first needed.
const learn = (models: SymbolModel[], k: number) => (models[k] ??= new SymbolModel(256));

const int32 = (bytes: Uint8Array, at: number) => bytes[at] | (bytes[at + 1] << 8) | (bytes[at + 2] << 16) | (bytes[at + 3] << 24);

function setInt32(bytes: Uint8Array, at: number, value: number): void {
  bytes[at] = value;
  bytes[at + 1] = value >> 8;
  bytes[at + 2] = value >> 16;
  bytes[at + 3] = value >> 24;
}

/// Pulses with the same number of returns and the same return behave alike: their steps, intensities and heights
/// are remembered together. By number of returns, then by return number.
const RETURNS = [
  [15, 14, 13, 12, 11, 10, 9, 8],
  [14, 0, 1, 3, 6, 10, 10, 9],
  [13, 1, 2, 4, 7, 11, 11, 10],
  [12, 3, 4, 5, 8, 12, 12, 11],
  [11, 6, 7, 8, 9, 13, 13, 12],
  [10, 10, 11, 12, 13, 14, 14, 13],
  [9, 10, 11, 12, 13, 14, 15, 14],
  [8, 9, 10, 11, 12, 13, 14, 15],
].flat();

// Bytes of the point item, behind its three coordinates and the intensity.
const FLAGS = 14; // return number, number of returns, scan direction, edge of flight line
const CLASS = 15;
const ANGLE = 16;
const USER = 17;
const SOURCE = 18;

/// Bits of the symbol that tells which of the small fields differ from the point before.
const CHANGED = { flags: 32, intensity: 16, cls: 8, angle: 4, user: 2, source: 1 };

class PointCoder implements ItemCoder {
  private readonly last: Uint8Array;
  private x: number;
  private y: number;
  private readonly stepX = Array.from({ length: 16 }, () => new Median5());
  private readonly stepY = Array.from({ length: 16 }, () => new Median5());
  private readonly intensities = new Uint16Array(16);
  private readonly heights = new Int32Array(8);

  private readonly changed = new SymbolModel(64);
  private readonly flags: SymbolModel[] = [];
  private readonly classes: SymbolModel[] = [];
  private readonly users: SymbolModel[] = [];
  private readonly angles: SymbolModel[] = [];
  private readonly intensity = new IntegerCoder(16, 4);
  private readonly source = new IntegerCoder(16);
  private readonly dx = new IntegerCoder(32, 2);
  private readonly dy = new IntegerCoder(32, 22);
  private readonly z = new IntegerCoder(32, 20);

  constructor(
    private readonly offset: number,
    first: Uint8Array,
    at: number,
  ) {
    this.last = new Uint8Array(first.subarray(at, at + 20));
    this.x = int32(first, at);
    this.y = int32(first, at + 4);
  }

  read(decoder: ArithmeticDecoder, record: Uint8Array, start: number): void {
    const { last, intensities } = this;
    const at = start + this.offset;
    const changed = decoder.symbol(this.changed);
    if (changed & CHANGED.flags) last[FLAGS] = decoder.symbol(learn(this.flags, last[FLAGS]));
    const { kind, level, single } = returnsOf(last[FLAGS]);
    if (changed & CHANGED.intensity) intensities[kind] = this.intensity.read(decoder, intensities[kind], Math.min(kind, 3));
    if (changed & CHANGED.cls) last[CLASS] = decoder.symbol(learn(this.classes, last[CLASS]));
    if (changed & CHANGED.angle) last[ANGLE] += decoder.symbol(learn(this.angles, (last[FLAGS] >> 6) & 1));
    if (changed & CHANGED.user) last[USER] = decoder.symbol(learn(this.users, last[USER]));
    if (changed & CHANGED.source) {
      const source = this.source.read(decoder, last[SOURCE] | (last[SOURCE + 1] << 8));
      last[SOURCE] = source;
      last[SOURCE + 1] = source >> 8;
    }

    const stepX = this.dx.read(decoder, this.stepX[kind].value, single);
    this.stepX[kind].add(stepX);
    this.x = (this.x + stepX) | 0;
    const stepY = this.dy.read(decoder, this.stepY[kind].value, single + even(this.dx.size, 20));
    this.stepY[kind].add(stepY);
    this.y = (this.y + stepY) | 0;
    this.heights[level] = this.z.read(decoder, this.heights[level], single + even((this.dx.size + this.dy.size) >> 1, 18));

    setInt32(record, at, this.x);
    setInt32(record, at + 4, this.y);
    setInt32(record, at + 8, this.heights[level]);
    record[at + 12] = intensities[kind];
    record[at + 13] = intensities[kind] >> 8;
    for (let k = FLAGS; k < 20; k++) record[at + k] = last[k];
  }

  write(encoder: ArithmeticEncoder, record: Uint8Array, start: number): void {
    const { last, intensities } = this;
    const at = start + this.offset;
    const { kind, level, single } = returnsOf(record[at + FLAGS]);
    const intensity = record[at + 12] | (record[at + 13] << 8);
    const source = record[at + SOURCE] | (record[at + SOURCE + 1] << 8);
    const lastSource = last[SOURCE] | (last[SOURCE + 1] << 8);
    const changed =
      (last[FLAGS] !== record[at + FLAGS] ? CHANGED.flags : 0) |
      (intensities[kind] !== intensity ? CHANGED.intensity : 0) |
      (last[CLASS] !== record[at + CLASS] ? CHANGED.cls : 0) |
      (last[ANGLE] !== record[at + ANGLE] ? CHANGED.angle : 0) |
      (last[USER] !== record[at + USER] ? CHANGED.user : 0) |
      (lastSource !== source ? CHANGED.source : 0);
    encoder.symbol(this.changed, changed);
    if (changed & CHANGED.flags) encoder.symbol(learn(this.flags, last[FLAGS]), record[at + FLAGS]);
    if (changed & CHANGED.intensity) this.intensity.write(encoder, intensities[kind], intensity, Math.min(kind, 3));
    if (changed & CHANGED.cls) encoder.symbol(learn(this.classes, last[CLASS]), record[at + CLASS]);
    if (changed & CHANGED.angle) encoder.symbol(learn(this.angles, (record[at + FLAGS] >> 6) & 1), (record[at + ANGLE] - last[ANGLE]) & 255);
    if (changed & CHANGED.user) encoder.symbol(learn(this.users, last[USER]), record[at + USER]);
    if (changed & CHANGED.source) this.source.write(encoder, lastSource, source);
    intensities[kind] = intensity;
    for (let k = FLAGS; k < 20; k++) last[k] = record[at + k];

    const x = int32(record, at);
    const stepX = (x - this.x) | 0;
    this.dx.write(encoder, this.stepX[kind].value, stepX, single);
    this.stepX[kind].add(stepX);
    const y = int32(record, at + 4);
    const stepY = (y - this.y) | 0;
    this.dy.write(encoder, this.stepY[kind].value, stepY, single + even(this.dx.size, 20));
    this.stepY[kind].add(stepY);
    const z = int32(record, at + 8);
    this.z.write(encoder, this.heights[level], z, single + even((this.dx.size + this.dy.size) >> 1, 18));
    this.heights[level] = z;
    this.x = x;
    this.y = y;
  }
}

/// A size in bits without its lowest one, at most `most`: the even contexts, beside which the odd ones serve
/// pulses with a single return.
const even = (size: number, most: number) => (size < most ? size & ~1 : most);

function returnsOf(flags: number): { kind: number; level: number; single: number } {
  return ALIKE[flags & 63];
}

const ALIKE = Array.from({ length: 64 }, (_, flags) => {
  const nth = flags & 7;
  const of = flags >> 3;
  return { kind: RETURNS[of * 8 + nth], level: Math.abs(of - nth), single: of === 1 ? 1 : 0 };
});

/// Symbols of a time that comes after a known step: multiples of that step from 0 to 500, then −1 to −10.
const MOST_STEPS = 500;
const LEAST_STEPS = -10;
const SAME_TIME = 511;
const NEW_TIME = 512; // in full; the next three stand for the other sequences

/// GPS times are 64-bit floats, taken as whole numbers. Up to four sequences, such as the pulses of several
/// lasers, go on side by side, each with the step that its times usually make.
class TimeCoder implements ItemCoder {
  private readonly times = new BigInt64Array(4);
  private readonly steps = new Int32Array(4);
  private readonly unusual = new Uint8Array(4); // steps in a row that were far from the usual one
  private now = 0; // the sequence in use
  private newest = 0;

  private readonly multiples = new SymbolModel(516);
  private readonly starts = new SymbolModel(6); // while the sequence has no step yet
  private readonly times32 = new IntegerCoder(32, 9);

  constructor(
    private readonly offset: number,
    first: Uint8Array,
    at: number,
  ) {
    this.times[0] = viewOf(first).getBigInt64(at, true);
  }

  read(decoder: ArithmeticDecoder, record: Uint8Array, start: number): void {
    const { times, steps } = this;
    for (;;) {
      const { now } = this;
      const fresh = steps[now] === 0;
      const symbol = decoder.symbol(fresh ? this.starts : this.multiples);
      const jump = symbol - (fresh ? 2 : NEW_TIME);
      if (jump > 0) {
        this.now = (now + jump) & 3;
        continue;
      }
      if (jump === 0) {
        const high = this.times32.read(decoder, Number(times[now] >> 32n), 8);
        this.begin((BigInt(high) << 32n) | BigInt(decoder.bits(32)));
      } else if (fresh) {
        if (symbol === 1) {
          steps[now] = this.times32.read(decoder, 0, 0);
          times[now] += BigInt(steps[now]);
          this.unusual[now] = 0;
        }
      } else if (symbol !== SAME_TIME) {
        const { expected, context, far } = expectedStep(symbol, steps[now]);
        const step = this.times32.read(decoder, expected, context);
        times[now] += BigInt(step);
        this.took(symbol, step, far);
      }
      break;
    }
    viewOf(record).setBigInt64(start + this.offset, times[this.now], true);
  }

  write(encoder: ArithmeticEncoder, record: Uint8Array, start: number): void {
    const { times, steps } = this;
    const time = viewOf(record).getBigInt64(start + this.offset, true);
    for (;;) {
      const { now } = this;
      const fresh = steps[now] === 0;
      const model = fresh ? this.starts : this.multiples;
      const base = fresh ? 2 : NEW_TIME;
      const away = BigInt.asIntN(64, time - times[now]);
      const step = Number(BigInt.asIntN(32, away));
      if (away === 0n) encoder.symbol(model, fresh ? 0 : SAME_TIME);
      else if (away === BigInt(step)) {
        if (fresh) {
          encoder.symbol(model, 1);
          this.times32.write(encoder, 0, step, 0);
          steps[now] = step;
          this.unusual[now] = 0;
        } else {
          const symbol = multipleOf(step, steps[now]);
          const { expected, context, far } = expectedStep(symbol, steps[now]);
          encoder.symbol(model, symbol);
          this.times32.write(encoder, expected, step, context);
          this.took(symbol, step, far);
        }
        times[now] = time;
      } else {
        const near = [1, 2, 3].find((ahead) => {
          const other = BigInt.asIntN(64, time - times[(now + ahead) & 3]);
          return other === BigInt.asIntN(32, other);
        });
        if (near) {
          encoder.symbol(model, base + near);
          this.now = (now + near) & 3;
          continue;
        }
        encoder.symbol(model, base);
        this.times32.write(encoder, Number(times[now] >> 32n), Number(time >> 32n), 8);
        encoder.bits(32, Number(BigInt.asUintN(32, time)));
        this.begin(time);
      }
      return;
    }
  }

  private begin(time: bigint): void {
    this.now = this.newest = (this.newest + 1) & 3;
    this.times[this.now] = time;
    this.steps[this.now] = this.unusual[this.now] = 0;
  }

  /// After four far steps the usual step is a new one.
  private took(symbol: number, step: number, far: boolean): void {
    const { now } = this;
    if (symbol === 1) this.unusual[now] = 0;
    else if (far && ++this.unusual[now] > 3) {
      this.steps[now] = step;
      this.unusual[now] = 0;
    }
  }
}

/// What step a symbol announces, and the context in which its correction is coded.
function expectedStep(symbol: number, usual: number): { expected: number; context: number; far: boolean } {
  const steps = symbol <= MOST_STEPS ? symbol : MOST_STEPS - symbol;
  const expected = Math.imul(steps, usual);
  if (steps === 1) return { expected, context: 1, far: false };
  if (steps === 0) return { expected, context: 7, far: true };
  if (steps === MOST_STEPS) return { expected, context: 4, far: true };
  if (steps > 0) return { expected, context: steps < 10 ? 2 : 3, far: false };
  return steps > LEAST_STEPS ? { expected, context: 5, far: false } : { expected, context: 6, far: true };
}

function multipleOf(step: number, usual: number): number {
  const steps = Math.max(LEAST_STEPS, Math.min(MOST_STEPS, Math.round(step / usual)));
  return steps < 0 ? MOST_STEPS - steps : steps;
}

let seen: { bytes: Uint8Array; view: DataView } | null = null;

/// The view of an array, kept for the records that follow in it.
function viewOf(bytes: Uint8Array): DataView {
  if (seen?.bytes !== bytes) seen = { bytes, view: new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength) };
  return seen.view;
}

const COLOURED = 64; // of the symbol that tells which bytes changed: the colour isn't grey

/// Colours of 16 bits a channel, each byte for itself. Green and blue are expected to change as red did.
class ColourCoder implements ItemCoder {
  private readonly last: Uint8Array;
  private readonly changed = new SymbolModel(128);
  private readonly models = Array.from({ length: 6 }, () => new SymbolModel(256)); // by byte

  constructor(
    private readonly offset: number,
    first: Uint8Array,
    at: number,
  ) {
    this.last = new Uint8Array(first.subarray(at, at + 6));
  }

  read(decoder: ArithmeticDecoder, record: Uint8Array, start: number): void {
    const { last, models } = this;
    const at = start + this.offset;
    const changed = decoder.symbol(this.changed);
    for (let k = 0; k < 2; k++) record[at + k] = changed & (1 << k) ? last[k] + decoder.symbol(models[k]) : last[k];
    for (let k = 0; k < 2; k++) {
      if (!(changed & COLOURED)) {
        record[at + 2 + k] = record[at + 4 + k] = record[at + k];
        continue;
      }
      const red = record[at + k] - last[k];
      const [green, blue] = [2 + k, 4 + k];
      record[at + green] = changed & (1 << green) ? byte(last[green] + red) + decoder.symbol(models[green]) : last[green];
      const both = Math.trunc((red + record[at + green] - last[green]) / 2);
      record[at + blue] = changed & (1 << blue) ? byte(last[blue] + both) + decoder.symbol(models[blue]) : last[blue];
    }
    for (let k = 0; k < 6; k++) last[k] = record[at + k];
  }

  write(encoder: ArithmeticEncoder, record: Uint8Array, start: number): void {
    const { last, models } = this;
    const at = start + this.offset;
    let changed = 0;
    for (let k = 0; k < 6; k++) {
      if (record[at + k] !== last[k]) changed |= 1 << k;
      if (record[at + k] !== record[at + (k & 1)]) changed |= COLOURED;
    }
    encoder.symbol(this.changed, changed);
    for (let k = 0; k < 2; k++) if (changed & (1 << k)) encoder.symbol(models[k], (record[at + k] - last[k]) & 255);
    for (let k = 0; k < 2 && changed & COLOURED; k++) {
      const red = record[at + k] - last[k];
      const [green, blue] = [2 + k, 4 + k];
      if (changed & (1 << green)) encoder.symbol(models[green], (record[at + green] - byte(last[green] + red)) & 255);
      const both = Math.trunc((red + record[at + green] - last[green]) / 2);
      if (changed & (1 << blue)) encoder.symbol(models[blue], (record[at + blue] - byte(last[blue] + both)) & 255);
    }
    for (let k = 0; k < 6; k++) last[k] = record[at + k];
  }
}

const byte = (value: number) => Math.max(0, Math.min(255, value));

/// Bytes of no known meaning, each as its difference to the same byte of the point before.
class ByteCoder implements ItemCoder {
  private readonly last: Uint8Array;
  private readonly models: SymbolModel[];

  constructor(
    private readonly offset: number,
    first: Uint8Array,
    at: number,
    size: number,
  ) {
    this.last = new Uint8Array(first.subarray(at, at + size));
    this.models = Array.from({ length: size }, () => new SymbolModel(256));
  }

  read(decoder: ArithmeticDecoder, record: Uint8Array, start: number): void {
    const { last, models, offset } = this;
    for (let k = 0; k < last.length; k++) {
      last[k] += decoder.symbol(models[k]);
      record[start + offset + k] = last[k];
    }
  }

  write(encoder: ArithmeticEncoder, record: Uint8Array, start: number): void {
    const { last, models, offset } = this;
    for (let k = 0; k < last.length; k++) {
      const value = record[start + offset + k];
      encoder.symbol(models[k], (value - last[k]) & 255);
      last[k] = value;
    }
  }
}
