/// Makes small R2000 drawings for tests, record by record, with no more in them than the reader asks for.

import { CRC_SEED, crc16 } from './bits/crc';
import { BitWriter, ByteWriter } from './bits/writer';
import { CLASSES_END, CLASSES_START, HEADER_END, HEADER_START } from './file/sentinels';
import { FIRST_CLASS, TYPE_NAMES } from './records/types';

export interface SmallRecord {
  type: string; // a fixed type, or else a class
  handle: number;
  entity?: boolean;
  write?: (w: BitWriter) => void; // its own data
  handles?: (readonly [code: number, handle: number])[]; // its own, behind the common ones
  next?: number; // the entity after it; without it, the one with the next handle
  mode?: number; // 2 model space, 1 paper space, 0 as `owner` says
  owner?: number;
  layer?: number;
  extDict?: number;
}

/**
 * TYPE_NAMES turned round, from name to number. A type that is not in it is written as a class.
 */
const typeNumbers = new Map(Object.entries(TYPE_NAMES).map(([number, name]) => [name, Number(number)]));

export function smallDrawing(records: readonly SmallRecord[]): Uint8Array {
  // Each class once, in order of first use. Its place gives its number, so the second one is
  // FIRST_CLASS + 1.
  const classes = [...new Set(records.filter(({ type }) => !typeNumbers.has(type)).map(({ type }) => type))];
  const numberOf = (type: string) => typeNumbers.get(type) ?? FIRST_CLASS + classes.indexOf(type);

  const file = new ByteWriter();
  file.raw(new TextEncoder().encode('AC1015'));
  // With the six letters this makes 0x34 bytes: room up to 0x19 and three entries of nine bytes,
  // filled in at the end when the addresses are known.
  file.zeros(0x19 + 3 * 9 - 6);
  const sections = [section(HEADER_START, HEADER_END, new BitWriter(15))];
  const listed = new BitWriter(15);
  for (const type of classes) {
    listed.BS(numberOf(type));
    listed.BS(0);
    for (const text of ['ObjectDBX Classes', `AcDb${type}`, type]) listed.TV(text);
    listed.B(0);
    // The first record of a class decides for all of them whether it is an entity class.
    listed.BS(records.find((record) => record.type === type)!.entity ? 0x1f2 : 0x1f3);
  }
  sections.push(section(CLASSES_START, CLASSES_END, listed));
  const places = sections.map((bytes) => place(file, bytes));

  const pages: Uint8Array[] = [];
  let map = new ByteWriter();
  let [lastHandle, lastOffset] = [0, 0]; // each page counts from 0 again
  // Sorted by handle, because unsignedChar cannot write a negative step. Handles 5 and 9 are
  // stored as 5 and 4.
  for (const record of [...records].sort((a, b) => a.handle - b.handle)) {
    const [offset] = place(file, framed(record, numberOf(record.type)));
    unsignedChar(map, record.handle - lastHandle);
    map.MC(offset - lastOffset);
    [lastHandle, lastOffset] = [record.handle, offset];
    // The size is tested after a whole pair, so no pair is split between pages.
    if (map.pos < 2020) continue;
    pages.push(page(map.bytes()));
    map = new ByteWriter();
    [lastHandle, lastOffset] = [0, 0];
  }
  if (map.pos) pages.push(page(map.bytes()));
  // An empty page closes the map. The map must be placed third, as the index in `places` becomes
  // the entry's number below.
  places.push(place(file, joined(...pages, page(new Uint8Array()))));

  const bytes = file.bytes();
  const view = new DataView(bytes.buffer);
  bytes[0x13] = 30;
  view.setUint32(0x15, 3, true);
  places.forEach(([address, size], i) => {
    bytes[0x19 + i * 9] = i;
    view.setUint32(0x1a + i * 9, address, true);
    view.setUint32(0x1e + i * 9, size, true);
  });
  return bytes;
}

function place(file: ByteWriter, bytes: Uint8Array): [address: number, size: number] {
  const address = file.pos;
  file.raw(bytes);
  return [address, bytes.length];
}

/**
 * Data and handles are written side by side as two bit streams and joined at the end, the handles
 * behind.
 */
function framed(record: SmallRecord, type: number): Uint8Array {
  const [w, handles] = [new BitWriter(15), new BitWriter(15)];
  w.BS(type);
  // The size is known only after the data is written, so its position is kept and a zero holds the
  // place.
  const sizeAt = w.bit;
  w.RL(0);
  w.H(0, record.handle);
  w.BS(0); // no extended data
  if (record.entity) {
    const mode = record.mode ?? 2;
    w.B(0); // no graphics
    w.BB(mode);
    w.BL(0);
    // The bit says that no links follow. When `next` is given, it is 0 and two handles are
    // written, the first of them zero.
    w.B(record.next === undefined);
    w.CMC(256);
    w.BD(1);
    w.BB(0);
    w.BB(0);
    w.BS(0);
    w.RC(29);
    if (!mode) handles.H(4, record.owner);
    handles.H(3, record.extDict);
    if (record.next !== undefined) {
      handles.H(4, 0);
      handles.H(4, record.next);
    }
    handles.H(5, record.layer);
  } else {
    w.BL(0);
    handles.H(4, record.owner);
    handles.H(3, record.extDict);
  }
  record.write?.(w);
  for (const [code, handle] of record.handles ?? []) handles.H(code, handle);
  // This has to come before the handles are appended: the size counts the bits of the data alone.
  w.patchRL(sizeAt, w.bit);
  w.append(handles);
  const bytes = w.bytes();
  const head = new ByteWriter();
  head.MS(bytes.length);
  const whole = joined(head.bytes(), bytes);
  // The checksum covers the length in front as well, though that length counts neither itself nor
  // the checksum. The low byte goes first, unlike in `page`.
  const sum = crc16(CRC_SEED, whole);
  return joined(whole, Uint8Array.of(sum & 255, sum >> 8));
}

function section(start: Uint8Array, end: Uint8Array, data: BitWriter): Uint8Array {
  const bytes = data.bytes();
  const sized = new ByteWriter();
  sized.RL(bytes.length);
  sized.raw(bytes);
  // Length and data are summed, but not the marks around them.
  const sum = crc16(CRC_SEED, sized.bytes());
  return joined(start, sized.bytes(), Uint8Array.of(sum & 255, sum >> 8), end);
}

/// A page of the object map: its size and checksum have the high byte first.
function page(pairs: Uint8Array): Uint8Array {
  // The size counts its own two bytes but not the checksum: 300 bytes of pairs give 302, written
  // as 1 and 46, and an empty page gives 2.
  const size = pairs.length + 2;
  const body = joined(Uint8Array.of(size >> 8, size & 255), pairs);
  const sum = crc16(CRC_SEED, body);
  return joined(body, Uint8Array.of(sum >> 8, sum & 255));
}

function unsignedChar(out: ByteWriter, value: number): void {
  // Seven bits at a time, lowest first, with 0x80 on all but the last byte: 300 becomes 0xac,
  // 0x02.
  for (; value >= 0x80; value >>= 7) out.RC((value & 0x7f) | 0x80);
  out.RC(value);
}

function joined(...parts: readonly Uint8Array[]): Uint8Array {
  const out = new ByteWriter();
  for (const part of parts) out.raw(part);
  return out.bytes();
}
