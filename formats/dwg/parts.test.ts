/*
 * Checks single steps of the reader on small inputs made by hand: where header data starts, a
 * header cut short, shared table borders, kernel text, the texts of raw records, paged records and
 * the wording of messages. Inputs are literals, a zeroed array filled through a DataView, or bits
 * from a BitWriter, so no drawing is needed. Each test builds its own input and shares no state
 * with the others.
 */
import { describe, expect, test } from 'vitest';
import { CRC_SEED, crc16 } from './bits/crc';
import { decodeHeaderVars, dataStart } from './header';
import { BitReader } from './bits/reader';
import { BitWriter } from './bits/writer';
import { worded } from './messages';
import { canonicalBorders } from './records/table-content';
import { satDecrypt } from './records/solids';
import { stringsOf } from './records/raw';
import { readBlob } from './storage';

test('the header data begins where its checksum says, and the note on it comes once', () => {
  const section = new Uint8Array(40);
  const view = new DataView(section.buffer);
  view.setUint32(16, 8, true);
  // Comes after the size is written, because bytes 16 to 19 are part of the sum. 24 plus 8 bytes
  // of data gives 32, where the checksum stands.
  view.setUint16(32, crc16(CRC_SEED, section, 16, 32), true); // right for data from 24 on
  const notes: string[] = [];
  expect([dataStart(section, { ver: 24, maint: 3, notes }), dataStart(section, { ver: 24, maint: 3, notes })]).toEqual([24, 24]);
  expect(notes).toHaveLength(1);
  expect(dataStart(section, { ver: 32, maint: 0, notes: [] })).toBe(24);
  // The same bytes, whose checksum suits 24, still give 20 for this version.
  expect(dataStart(section, { ver: 21, maint: 9, notes: [] })).toBe(20);
});

test('a header that breaks off keeps what stands before', () => {
  const w = new BitWriter(15);
  for (let i = 0; i < 4; i++) w.BD(1);
  for (let i = 0; i < 4; i++) w.TV('');
  w.BL(24);
  w.BL(0);
  w.H(5, 0);
  w.B(1); // DIMASO
  w.B(0); // DIMSHO
  // `endBit` stops the reader at the last bit written, so filler in the last byte is not taken for
  // more variables.
  const { vars, error } = decodeHeaderVars(new BitReader(w.bytes(), { endBit: w.bit }), 15);
  expect(vars).toEqual({ DIMASO: 1, DIMSHO: 0 });
  expect(error).toBeTruthy();
});

test('a border between two cells belongs to the upper and to the left one', () => {
  const border = (lineweight: number) => ({ lineweight });
  const cells = [
    [{ overrides: { borders: { top: border(1), bottom: { ...border(2), visible: false } } } }, {}],
    [{ overrides: { borders: { top: border(3) } } }, { overrides: { fill: true, borders: { left: border(4) } } }],
  ];
  // Changes the cells in place. The lower cell's lineweight 3 replaces 2, the upper one's
  // `visible` stays, and borders left empty are removed.
  canonicalBorders(cells);
  expect(cells).toEqual([
    [{ overrides: { borders: { top: border(1), bottom: { lineweight: 3, visible: false } } } }, {}],
    [{ overrides: { borders: { right: border(4) } } }, { overrides: { fill: true } }],
  ]);
});

test('kernel text is stored mirrored, but for its spaces', () => {
  // A letter and its byte add up to 159: 0x3e and 0x61 give a. 0x20 stays, and 9 becomes a space
  // too.
  expect(satDecrypt(Uint8Array.of(0x3e, 0x20, 0x3d, 9))).toBe('a b ');
});

test('the texts of a raw record stand at its end', () => {
  const w = new BitWriter(21);
  w.BL(7);
  const [start, texts] = [w.bit, new BitWriter(21)];
  texts.TV('\\U+00E9');
  texts.TV('');
  w.append(texts);
  // The length in bits follows the texts, then a bit saying that there are any; reading goes
  // backwards from there.
  w.RS(texts.bit);
  w.B(1);
  expect(stringsOf(w.bytes(), w.bit)).toEqual({ nd: start, strings: ['\\U+00E9', ''] });
  expect(stringsOf(Uint8Array.of(0), 8)).toEqual({ nd: 7, strings: [] });
});

test('a record in pages is put together, and cut at its size', () => {
  const section = new Uint8Array(400);
  const view = new DataView(section.buffer);
  view.setUint32(0, 100, true); // size
  view.setUint32(8, 2, true); // pages
  view.setUint32(32, 1, true); // their segments
  view.setUint32(40, 2, true);
  const page = (at: number, start: number, size: number, value: number) => {
    view.setUint32(at + 8, start, true);
    view.setUint32(at + 24, size, true);
    section.fill(value, at + 32, at + 32 + 80);
  };
  page(100, 0, 80, 1);
  // Only 20 of its 80 bytes fit below the size of 100.
  page(250, 80, 80, 2); // runs past the total
  const blob = readBlob(section, view, 0, (index) => (index === 1 ? 100 : 250));
  expect([blob?.length, blob?.[79], blob?.[80]]).toEqual([100, 1, 2]);
  view.setUint32(0, 1e9, true);
  expect(readBlob(section, view, 0, () => 100)).toBeNull();
});

describe('messages', () => {
  const text = { '=0': 'none', one: '{n} thing', other: '{n} things' };
  // An exact `=0` goes before the plural forms, and a placeholder without a value stays as it is.
  test.each([
    [text, { n: 0 }, 'none'],
    [text, { n: 1 }, '1 thing'],
    [text, {}, '{n} things'],
    [{ other: '{n} left' }, { n: 1 }, '1 left'],
    ['{{n}} of {what}', { n: 3 }, '{n} of {what}'],
  ])('%j with %j', (pattern, values, worded_) => {
    expect(worded(pattern, values)).toBe(worded_);
  });
});
