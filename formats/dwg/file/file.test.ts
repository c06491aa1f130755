/*
 * Exercises the container reader from the outside in: refusals by `readContainer` first, then the
 * steps beneath it, namely decompression, error correction, page checksums and naming a section by
 * its content. Inputs are built in memory, so no drawing is needed. Compressed streams are coded
 * by hand, while blocks and maps get their parity or CRC from the library's own functions before
 * being damaged.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../../base/random';
import { readContainer } from './container';
import { decompress } from './lz';
import { checksum, sectionKind } from './paged';
import { RS_DATA, RS_SYS, correct, deinterleave } from './reed-solomon';
import { UnsupportedDwg } from './unsupported';
import { CRC_SEED, crc16 } from '../bits/crc';

/**
 * Zeros pad the text past the 0x80 bytes that `readContainer` demands, so the version decides; 127
 * is one byte short.
 */
const text = (content: string, size = 256): Uint8Array => {
  const bytes = new Uint8Array(size);
  bytes.set(new TextEncoder().encode(content));
  return bytes;
};

describe('files that cannot be read', () => {
  test.each([
    [text('AC1015', 127), 'too short'],
    [text('AC1001'), 'AC1001'],
    [text('AC2.10'), 'AC2.10'],
    [text('PK\x03\x04xy'), '"PK??xy"'],
    [text('AC1032'), 'file header'],
    [text('AC1021', 2000), 'damaged'],
  ])('%# says why', (bytes, reason) => {
    expect(() => readContainer(bytes)).toThrow(UnsupportedDwg);
    expect(() => readContainer(bytes)).toThrow(reason);
  });
});

describe('compressed pages', () => {
  const unpack = (bytes: number[], size = 100) => new TextDecoder().decode(decompress(Uint8Array.from(bytes), 0, bytes.length, size));
  const letters = (word: string) => [...word].map((letter) => letter.charCodeAt(0));

  test('literals, a match over its own output, and the end mark', () => {
    // 4 literals; 6 bytes from 4 back (0x24: 0x24 - 0x1e), 1 literal behind it; the end
    expect(unpack([0x01, ...letters('abcd'), 0x24, (3 << 2) | 1, 0, ...letters('x'), 0x11, 0, 0])).toBe('abcdabcdabx');
  });

  test('long runs count on through zeros', () => {
    // The first zero starts the count at 15, the second adds 255, the 2 ends it, and 3 is always
    // added: 275 literals.
    const run = new Array<number>(0x0f + 0xff + 2 + 3).fill(65);
    expect(unpack([0, 0, 2, ...run, 0x11], 1000)).toBe('A'.repeat(run.length));
  });

  test.each([
    ['a match before the first byte', [0x01, ...letters('abcd'), 0x24, 0xfc, 0xff, 0x11], 'abcd'],
    ['data that breaks off', [0x01, ...letters('abcd'), 0x24], 'abcd'],
    ['more than was announced', [0x01, ...letters('abcd'), 0x3f, 12, 0, 0x11], 'abcd'],
  ])('%s gives what came out before', (_, bytes, found) => {
    expect(unpack(bytes, 10)).toBe(found);
  });
});

describe('the error-correcting code', () => {
  test.each([
    ['map pages', RS_SYS, 8],
    ['data pages', RS_DATA, 2],
  ])('%s mend as many bytes as they can', (_, code, most) => {
    const next = randomFrom(7);
    const block = new Uint8Array(255);
    for (let i = 0; i < code.k; i++) block[i] = next() * 256;
    block.set(code.parity(block), code.k);
    for (let errors = 0; errors <= most; errors++) {
      const damaged = block.slice();
      // Places 0, 31, up to 217 are distinct, and `1 + i` is never zero, so exactly `errors` bytes
      // change.
      for (let i = 0; i < errors; i++) damaged[i * 31] ^= 1 + i;
      expect(correct(damaged, code)).toBe(errors);
      expect(damaged).toEqual(block);
    }
  });

  test('more errors than map pages can mend are noticed', () => {
    // All zeros is a valid block of a linear code, so these are nine errors, one beyond the limit
    // of eight.
    const block = new Uint8Array(255);
    for (let i = 0; i < 9; i++) block[i * 13] = 0x55;
    expect(correct(block, RS_SYS)).toBe(-1);
  });

  test('blocks lie interleaved', () => {
    const [first, second] = [1, 2].map((value) => {
      const block = new Uint8Array(255).fill(value, 0, RS_SYS.k);
      block.set(RS_SYS.parity(block), RS_SYS.k);
      return block;
    });
    const stored = Uint8Array.from({ length: 510 }, (_, i) => (i % 2 ? second : first)[i >> 1]);
    const data = deinterleave(stored, 0, 2, RS_SYS);
    // 478 is twice 239: parity is dropped, and the second block's data follows the first's
    // directly.
    expect([data.length, data[0], data[RS_SYS.k - 1], data[RS_SYS.k]]).toEqual([478, 1, 1, 2]);
  });
});

test('pages have the checksum of Adler-32 when it starts from 1', () => {
  expect(checksum(1, new TextEncoder().encode('Wikipedia'))).toBe(0x11e60398);
});

test('a section without a name shows by its content what it is', () => {
  const map = new Uint8Array(2042);
  // The size is big-endian and counts its own two bytes; 2040 is the largest that `sectionKind`
  // accepts.
  map.set([2040 >> 8, 2040 & 255]);
  const sum = crc16(CRC_SEED, map, 0, 2040);
  map.set([sum >> 8, sum & 255], 2040);
  expect(sectionKind(map)).toBe('AcDb:Handles');
  // The size becomes 2041, so the range check refuses it before any CRC is computed.
  map[1]++;
  expect(sectionKind(map)).toBeNull();
  expect(sectionKind(Uint8Array.of(0xca, 0x0d, 0, 0, 0, 0, 0, 0))).toBe('AcDb:AcDbObjects');
});
