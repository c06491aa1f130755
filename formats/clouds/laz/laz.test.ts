/*
 * Checks the LAZ codec from its parts up to whole files: the items of a record, the models that
 * learn, the arithmetic and whole-number coders, then compressed files read back. Fixed numbers
 * such as sizes, cycles and medians pin details that a round trip alone can't show, since a writer
 * and a reader with the same mistake would still agree. The file tests build their input in memory
 * from seeded random records, so a failure can be repeated. They read through the chunk scanner,
 * with and without a usable chunk table, and the last one goes through the loader of clouds.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../../base/random';
import { loadCloud, readCloudInfo } from '../read';
import { lasFile } from '../small-clouds';
import { scanLazChunks } from './decode';
import { IntegerCoder } from './integer-coder';
import { lazItems } from './items';
import { lazVlrPayload } from './layout';
import { BitModel, Median5, SymbolModel } from './models';
import { ArithmeticDecoder, ArithmeticEncoder } from './range-coder';
import { lazFile, lazOf, scanRecords } from './test-points';

describe('the items of a record', () => {
  // The sizes add up to the record: format 1 takes 20 + 8 = 28 bytes, so a length of 32 leaves 4,
  // which come last as an item of type 0.
  test.each([
    [0, 20, [[6, 20]]],
    [1, 32, [[6, 20], [7, 8], [0, 4]]],
    [3, 34, [[6, 20], [7, 8], [8, 6]]],
  ])('format %i with %i bytes', (format, length, items) => {
    expect(lazItems(format, length).map(({ type, size }) => [type, size])).toEqual(items);
  });

  // Format 2 needs 20 + 6 = 26 bytes, so 25 is one short; 70,000 is more than the 16 bits that an
  // item's size gets in the LASzip record.
  test.each([
    [5, 28, 'laz_format'],
    [2, 25, 'laz_record_length'],
    [2, 70_000, 'laz_record_length'],
  ])('format %i with %i bytes is refused', (format, length, code) => {
    expect(() => lazItems(format, length)).toThrow(expect.objectContaining({ name: 'PcError', code }));
  });

  test('the LASzip record names them', () => {
    const payload = new DataView(lazVlrPayload(2, 26).buffer);
    // 34 fixed bytes and two items of 6 bytes each.
    expect(payload.byteLength).toBe(46);
    // The count stands at byte 32, then type, size and version of each item: 6, 20, 2 for the
    // point and 8, 6, 2 for the colour.
    expect([32, 34, 36, 38, 40, 42, 44].map((at) => payload.getUint16(at, true))).toEqual([2, 6, 20, 2, 8, 6, 2]);
  });
});

describe('what the coders learn', () => {
  test('symbols: the updates become rarer up to a bound, the counts are halved', () => {
    const model = new SymbolModel(256);
    // The first cycle is (256 + 6) >>> 1 = 131; later ones grow by a quarter up to (256 + 6) * 8 =
    // 2096.
    expect(model.cycle).toBe(131);
    const encoder = new ArithmeticEncoder();
    const cycles = new Set<number>();
    for (let k = 0; k < 60_000; k++) {
      encoder.symbol(model, 7);
      cycles.add(model.cycle);
    }
    expect(Math.max(...cycles)).toBe(2096);
    // Counts are halved in an update, when their total is past 2^15. Until the next update one
    // cycle of at most 2096 symbols can come on top, hence the bound.
    expect(model.counts.reduce((sum, count) => sum + count)).toBeLessThan(2 ** 15 + 2096);
  });

  test('bits', () => {
    const model = new BitModel();
    const encoder = new ArithmeticEncoder();
    // From 4 the cycle grows as (5 * cycle) >>> 2: 5, 6, 7, 8, then 40 >>> 2 = 10, until it stays
    // at 64. Repeated values are left out of the list.
    const cycles = [model.cycle];
    for (let k = 0; k < 600; k++) {
      encoder.bit(model, k & 1);
      if (model.cycle !== cycles.at(-1)) cycles.push(model.cycle);
    }
    expect(cycles.slice(0, 6)).toEqual([4, 5, 6, 7, 8, 10]);
    expect(cycles.at(-1)).toBe(64);
  });

  test('the middle of the last five values, dropping from both sides in turn', () => {
    const median = new Median5();
    // The five values start as zeros, so the middle becomes 5 with the third 5. The 1 then pushes
    // out a zero and sets the flag, so that the 9 replaces a 5 at the top: 0, 1, 5, 5, 9.
    const seen = [5, 5, 5, 1, 9, -3, -3, -3, -3].map((value) => {
      median.add(value);
      return median.value;
    });
    // worked out by hand: high drops the largest, low the smallest
    expect(seen).toEqual([0, 0, 5, 5, 5, 5, 1, -3, -3]);
  });
});

describe('the arithmetic coder', () => {
  test('gives back symbols, bits and plain bits, close to the size that their shares allow', () => {
    const random = randomFrom(4);
    // About one value in twenty lies between 1 and 30, the others are 0. Such a skewed alphabet
    // shows whether the model really learns the shares.
    const rare = Array.from({ length: 40_000 }, () => (random() < 0.05 ? 1 + Math.floor(random() * 30) : 0));
    const encoder = new ArithmeticEncoder();
    const [symbols, bits] = [new SymbolModel(31), new BitModel()];
    for (const value of rare) {
      encoder.symbol(symbols, value);
      encoder.bit(bits, value ? 1 : 0);
      // At most 30 * 4,000,000 = 120,000,000, which is below 2^27. With 27 bits the coder also has
      // to split the number in two.
      if (value) encoder.bits(27, value * 4_000_000);
    }
    const bytes = encoder.finish();
    const decoder = new ArithmeticDecoder(bytes);
    const [symbols2, bits2] = [new SymbolModel(31), new BitModel()];
    for (const value of rare) {
      if (decoder.symbol(symbols2) !== value || decoder.bit(bits2) !== (value ? 1 : 0)) throw new Error('Another symbol came back.');
      if (value && decoder.bits(27) !== value * 4_000_000) throw new Error('Other bits came back.');
    }
    // The reader starts with four bytes and takes one whenever the writer puts one out, and the
    // writer ends with four more, so both counts meet.
    expect(decoder.at).toBe(bytes.length); // so that a reader without a table finds the next chunk
    const share = 0.05;
    const entropy = -(share * Math.log2(share) + (1 - share) * Math.log2(1 - share));
    // The entropy counts twice because the symbol and the bit both tell zero from not zero. A rare
    // value costs log2(30) bits more for which one it is, and 27 plain bits.
    const ideal = (rare.length * (2 * entropy + share * (Math.log2(30) + 27))) / 8;
    expect(bytes.length / ideal).toBeGreaterThan(0.95);
    expect(bytes.length / ideal).toBeLessThan(1.05);
  });

  test('a carry runs through full bytes', () => {
    const encoder = new ArithmeticEncoder();
    const decoder = () => new ArithmeticDecoder(encoder.finish());
    for (let k = 0; k < 9; k++) encoder.bits(16, 0xffff);
    const back = decoder();
    expect(Array.from({ length: 9 }, () => back.bits(16))).toEqual(Array(9).fill(0xffff));
  });

  test.each([[16 as const], [32 as const]])('whole numbers of %i bits, the outermost too', (bits) => {
    const most = 2 ** (bits - 1);
    // The last two lie a whole range less one apart, so their difference has to wrap around. For
    // 16 bits the values are folded into 0 to 65535, so -1 is written as 65535.
    const values = [0, 1, -1, 2, 255, -256, 257, 70_000 % most, most - 1, -most, 0, -most, most - 1].map((value) => (bits === 16 ? value & 0xffff : value));
    const encoder = new ArithmeticEncoder();
    const writer = new IntegerCoder(bits);
    for (const [k, value] of values.entries()) writer.write(encoder, values[k - 1] ?? 0, value);
    const decoder = new ArithmeticDecoder(encoder.finish());
    const reader = new IntegerCoder(bits);
    const back: number[] = [];
    // Each value is predicted from the one just read, not from the expected list, so a single
    // wrong value would spoil those behind it.
    for (const _ of values) back.push(reader.read(decoder, back.at(-1) ?? 0));
    expect(back).toEqual(values);
  });
});

describe('files', () => {
  // Puts the blocks that the scanner hands over back together. It keeps a copy of the first
  // `count` records of each, and also checks that the number of points returned is the one the
  // file was made with.
  const read = async (file: File, place: Parameters<typeof scanLazChunks>[1]) => {
    const all: Uint8Array[] = [];
    const read = await scanLazChunks(file, place, (bytes, count) => all.push(bytes.slice(0, count * place.length)));
    expect(read).toBe(place.points);
    return Buffer.concat(all);
  };

  test.each([
    ['format 0', 0, 20],
    ['format 1 with four more bytes', 1, 32],
    ['format 2', 2, 26],
    ['format 3', 3, 34],
  ])('%s comes back byte for byte', async (_, format, length) => {
    // With chunks of 10,000 this makes two full ones and a last one of 500, so the short chunk at
    // the end is tested too.
    const records = scanRecords(format, length, 20_500);
    const { file, place } = lazFile(records, format, length, 10_000);
    expect(file.size).toBeLessThan(records.length * 0.75);
    expect((await read(file, place)).equals(records)).toBe(true);
  });

  // A table place of 0 lies before the points and is turned down at once. In the second case the
  // count of 3 stays valid and just the coded sizes behind it are overwritten, so that the failure
  // comes while they are being decoded.
  test.each([
    ['no chunk table', (bytes: DataView, start: number) => bytes.setBigInt64(start, 0n, true)],
    ['a chunk table with impossible sizes', (bytes: DataView, start: number) => {
      const table = Number(bytes.getBigInt64(start, true));
      for (let at = table + 8; at < bytes.byteLength; at++) bytes.setUint8(at, 0xa5);
    }],
  ])('%s: the chunks are found one behind the other', async (_, harm) => {
    const records = scanRecords(1, 28, 2_500);
    const { file, place } = lazFile(records, 1, 28, 1_000);
    const bytes = new DataView(await file.arrayBuffer());
    harm(bytes, place.start);
    expect((await read(new File([bytes.buffer as ArrayBuffer], 'a.laz'), place)).equals(records)).toBe(true);
  });

  test('a file that was cut off is refused, as is one without the LASzip record', async () => {
    const { file, place } = lazFile(scanRecords(0, 20, 3_000), 0, 20, 1_000);
    // At 60 percent the chunk table is gone, and its place points behind the end of the file. The
    // chunks are then read in sequence until the bytes run out.
    const cut = new File([file.slice(0, Math.floor(file.size * 0.6))], 'cut.laz');
    await expect(scanLazChunks(cut, place, () => {})).rejects.toMatchObject({ code: 'laz_cut' });
    // Looking for the records from the start of the points on leaves the LASzip record behind, so
    // it isn't found.
    await expect(scanLazChunks(file, { ...place, vlrs: place.start }, () => {})).rejects.toMatchObject({ code: 'laz_header' });
  });

  test('a compressed cloud opens like the LAS file that it was made of', async () => {
    const points = Array.from({ length: 2500 }, (_, k) => ({ x: Math.cos(k) * 20, y: k / 90, z: Math.sin(k) * 3, rgb: [k & 255, 90, (k * 7) & 255] as const, intensity: k * 9, code: k % 7 }));
    // lazOf takes the first 375 bytes as the header and the rest as points, so the file made here
    // must have just that layout.
    const las = lasFile(points, { format: 3 }) as Uint8Array<ArrayBuffer>;
    const [plain, compressed] = await Promise.all([new File([las], 'a.las'), lazOf(las)].map(async (file) => loadCloud(file, await readCloudInfo(file))));
    expect(compressed).toEqual(plain);
  });
});
