/*
 * Checks the bit reader and writer against each other, and the colour words and 8-bit text against
 * fixed values. Most stream tests write values with a `BitWriter` and read them back with a
 * `BitReader`. The reads must follow the order of the writes and use a matching version, because
 * the stream does not mark its types. Where a round trip could hide the same mistake on both
 * sides, hex strings or bytes set by hand pin down the form.
 */
import { describe, expect, test } from 'vitest';
import { codepageDecoder8, encode1252 } from './codepages';
import { colourFromRgbWord } from './colors';
import { BitReader, DataError, sliceBits } from './reader';
import { hex } from './text';
import { BitWriter } from './writer';

const written = (version: number, write: (w: BitWriter) => void): Uint8Array => {
  const w = new BitWriter(version);
  write(w);
  return w.bytes();
};

describe('bit streams', () => {
  test('everything the writer writes reads back, wherever in a byte it begins', () => {
    // Eight shifts cover each start within a byte, so the reader's paths for unaligned bytes,
    // longs and doubles run too.
    for (let shift = 0; shift < 8; shift++) {
      const bytes = written(32, (w) => {
        w.bits(0, shift);
        // Values at the edges of the forms: 0 and 256 have codes of their own, up to 255 fits a
        // byte, the rest needs 16 signed bits.
        for (const value of [0, 1, 255, 256, 257, -2, 32767]) w.BS(value);
        for (const value of [0, 7, 255, 256, -1, 2 ** 31 - 1]) w.BL(value);
        for (const value of [0, 3, 2 ** 40 + 5]) w.BLL(value);
        for (const value of [0, 1, Math.PI, -1e300]) w.BD(value);
        // 63 is the largest value of a single byte, whose bit 0x40 is the sign; 64 needs a second
        // one.
        for (const value of [0, 63, 64, -64, -1e6, 2 ** 33]) w.MC(value);
        // One pair for each form: equal, changed in the low four bytes, changed in the low six,
        // and changed up to the sign.
        for (const [value, fallback] of [[2, 2], [2 + 2 ** -40, 2], [2.001, 2], [-5, 2]]) w.DD(value, fallback);
        w.BE({ x: 0, y: 0, z: 1 });
        w.BT(0.5);
        w.TV('Grün €');
        w.RD(1e-7);
      });
      const r = new BitReader(bytes, { version: 32, startBit: shift });
      expect([1, 2, 3, 4, 5, 6, 7].map(() => r.BS())).toEqual([0, 1, 255, 256, 257, -2, 32767]);
      expect([1, 2, 3, 4, 5, 6].map(() => r.BL())).toEqual([0, 7, 255, 256, -1, 2 ** 31 - 1]);
      expect([r.BLL(), r.BLL(), r.BLL()]).toEqual([0, 3, 2 ** 40 + 5]);
      expect([r.BD(), r.BD(), r.BD(), r.BD()]).toEqual([0, 1, Math.PI, -1e300]);
      expect([1, 2, 3, 4, 5, 6].map(() => r.MC())).toEqual([0, 63, 64, -64, -1e6, 2 ** 33]);
      expect([r.DD(2), r.DD(2), r.DD(2), r.DD(2)]).toEqual([2, 2 + 2 ** -40, 2.001, -5]);
      expect([r.BE(), r.BT(), r.TV(), r.RD()]).toEqual([{ x: 0, y: 0, z: 1 }, 0.5, 'Grün €', 1e-7]);
      // Only the filling of the last byte may remain; more would mean that something written was
      // not read.
      expect(r.left).toBeLessThan(8);
    }
  });

  test('a double against a default takes the stored bytes in their own order', () => {
    const w = new BitWriter(15);
    w.BB(2);
    for (const byte of [1, 2, 3, 4, 5, 6]) w.RC(byte);
    // Code 2 stores bytes 4 and 5 first, then 0 to 3. The top two, F0 3F, stay from the default 1.
    const expected = new DataView(Uint8Array.from([3, 4, 5, 6, 1, 2, 0xf0, 0x3f]).buffer).getFloat64(0, true);
    expect(new BitReader(w.bytes()).DD(1)).toBe(expected);
  });

  // The object's own handle is 0x2A. Kinds 6 and 8 mean the next and the previous one, 10 and 12
  // add and subtract the value, and 5 is absolute.
  test.each([
    [6, 0, 0x2b],
    [8, 0, 0x29],
    [10, 3, 0x2d],
    [12, 3, 0x27],
    [5, 3, 3],
  ])('a handle of the kind %i with the value %i counts from the object where it is relative', (code, value, handle) => {
    const r = new BitReader(written(15, (w) => w.H(code, value)));
    // `hcode` is set by `H`, so it must be read second.
    expect([r.H(0x2a), r.hcode]).toEqual([handle, code]);
  });

  test('handles are written with as few bytes as they need', () => {
    // The first byte holds the kind and the count of bytes: 3 and 2, then 01FF with the highest
    // byte first. What is no handle gets a count of 0.
    expect(hex(written(15, (w) => w.H(3, '1FF')))).toBe('3201FF');
    expect(hex(written(15, (w) => w.H(5, 'no handle')))).toBe('50');
    expect(new BitReader(written(15, (w) => w.H(4, 2 ** 40 + 1))).H()).toBe(2 ** 40 + 1);
  });

  test('texts lose their closing zeros; only R2018 keeps escapes as typed', () => {
    const eightBit = written(15, (w) => {
      w.BS(2);
      w.RC(0x30);
      w.RC(0);
    });
    expect(new BitReader(eightBit).TV()).toBe('0');
    const wide = written(24, (w) => w.TV('\\U+00E9'));
    expect(new BitReader(wide, { version: 24 }).TV()).toBe('é');
    expect(new BitReader(wide, { version: 32 }).TV()).toBe('\\U+00E9');
  });

  test('a text longer than its data fails at once', () => {
    // A length with no text behind it: the reader compares it with the bits left before it reads
    // any unit.
    const bytes = written(32, (w) => w.BS(30000));
    expect(() => new BitReader(bytes, { version: 32 }).TV()).toThrow(DataError);
  });

  test('bits are cut out at any place', () => {
    // Ten bits are cut out. They fill one byte and two bits of the next, and the rest of that byte
    // must be 0.
    expect(hex(sliceBits(Uint8Array.of(0xff, 0xff), 3, 13))).toBe('FFC0');
    expect(hex(sliceBits(Uint8Array.of(0xff, 0), 3, 13))).toBe('F800');
    expect(sliceBits(Uint8Array.of(1, 2), 9, 3)).toHaveLength(0);
  });

  test('a size is patched in after the fact, also between bytes', () => {
    const w = new BitWriter(15);
    w.bits(5, 3);
    // All ones, so that any bit the patch misses shows; the values on both sides must survive it.
    w.RL(0xffffffff);
    w.RC(0x99);
    w.patchRL(3, 0x12345678);
    const r = new BitReader(w.bytes());
    expect([r.bits(3), r.RL(), r.RC()]).toEqual([5, 0x12345678, 0x99]);
  });

  test('appended bits follow without a gap', () => {
    const tail = new BitWriter(15);
    tail.RS(0x1234);
    tail.bits(5, 3);
    for (const shift of [0, 3]) {
      const w = new BitWriter(15);
      w.bits(0, shift);
      w.append(tail);
      const r = new BitReader(w.bytes(), { startBit: shift });
      // 16 + 3 bits are appended, without the filling that would make them 24.
      expect([w.bit, r.RS(), r.bits(3)]).toEqual([shift + 19, 0x1234, 5]);
    }
  });
});

describe('colours', () => {
  // The top byte of the word decides. With 0xC2 the index 5 is ignored; without a known method the
  // index counts.
  test.each([
    [5, 0xc2123456, { rgb: 0x123456 }],
    [0, 0xc3000007, { index: 7 }],
    [0, 0xc0000000, { index: 256 }],
    [0, 0xc1000000, { index: 0 }],
    [0, 0xc8000000, { index: 257 }],
    [0x1ff, 0, { index: 0x1ff }],
  ])('index %i and word %i', (index, word, color) => {
    expect(colourFromRgbWord(index, word)).toEqual(color);
  });

  test('an entity colour carries its transparency from R2004 on', () => {
    const r = new BitReader(written(18, (w) => w.ENC({ rgb: 0x00ff00 }, 0x02000080)), { version: 18 });
    // `BS` and `BL` give signed numbers, so both are made unsigned before they are compared.
    expect([r.BS() & 0xffff, r.BL() >>> 0, r.BL()]).toEqual([0xa000, 0xc200ff00, 0x02000080]);
    // Before R2004 the RGB value is not stored in the index, which reads as 256, by layer.
    expect(new BitReader(written(15, (w) => w.ENC({ rgb: 0x00ff00 }, 1))).BS()).toBe(256);
  });
});

describe('8-bit text', () => {
  test('what the page lacks is escaped, and counted when even that has no form', () => {
    // The counter belongs to the module and is never set back, so only its growth is compared.
    const lost = encode1252.lost;
    expect(new TextDecoder().decode(encode1252('€'))).toBe('\\U+20AC');
    expect(new TextDecoder().decode(encode1252('😀'))).toBe('?');
    expect(encode1252.lost).toBe(lost + 1);
  });

  // Byte 0x80 tells the pages apart; bytes below it would decode alike and never reach the
  // platform's decoder.
  test.each([
    [30, 'ANSI_1252', true, '€'],
    [29, 'ANSI_1251', true, 'Ђ'],
    [11, 'DOS437', false, '€'], // no decoder anywhere: Windows-1252 stands in
    [999, 'ANSI_1252', false, '€'],
  ])('code page %i is %s', (number, name, known, text) => {
    const page = codepageDecoder8(number);
    expect([page.name, page.known, page.decode(Uint8Array.of(0x80))]).toEqual([name, known, text]);
  });
});
