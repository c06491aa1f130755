/// Puts an R2007 file together: compressed pages under an error-correcting code, with 64-bit numbers throughout.

import { ByteWriter } from '../bits/writer';
import { BlockOut } from './block-out';
import { crc64, headerCrc64, type Long, pageSum } from '../file/checksums2007';
import { RS_DATA, RS_SYS, type RsCode } from '../file/reed-solomon';
import { type Places, placesOf, type Section } from './file-paged';
import { compress2007 } from './lz2007';

const FIRST_PAGE = 0x480;
const HEADER_SIZE = 0x400;
const PART = 0xf800; // data in one page
const CAPACITY = 239; // data bytes of a coded block of 255

/// The numbers by which the file knows its sections.
const SECTION_CODES: Readonly<Record<string, number>> = {
  'AcDb:SummaryInfo': 0x717a060f,
  'AcDb:Preview': 0x40aa0473,
  'AcDb:AppInfo': 0x3fa0043e,
  'AcDb:RevHistory': 0x60a205b3,
  'AcDb:AcDbObjects': 0x674c05a9,
  'AcDb:ObjFreeSpace': 0x77e2061f,
  'AcDb:Template': 0x4a1404ce,
  'AcDb:Handles': 0x3f6e0450,
  'AcDb:Classes': 0x3f54045f,
  'AcDb:AuxHeader': 0x54f0050a,
  'AcDb:Header': 0x32b803d9,
};

/// The seeds of the checksums are 0, but stored under a mask that begins from a number of its own. These are such
/// a set, as the format's own writer leaves it.
const MASKED = {
  start: [0x2183af8e, 0x05700889] as Long,
  seed: [0xc2414206, 0x65d715f2] as Long,
  pageMap: [0x0241874d, 0x77c13097] as Long,
  sectionMap: [0xce2ca4d6, 0x60945464] as Long,
  header: [0x4c38ab4e, 0x07359fc3, 0x950a7c08, 0xb681e1f9],
};

/// Codes data in blocks, either interleaved byte by byte, or first all data and then all parity.
export function rsEncode(data: Uint8Array, { k, nk, parity }: RsCode, interleaved: boolean): Uint8Array {
  const blocks = Math.max(1, Math.ceil(data.length / k));
  const whole = new Uint8Array(blocks * k);
  whole.set(data);
  const out = new Uint8Array(blocks * 255);
  for (let b = 0; b < blocks; b++) {
    const check = parity(whole, b * k);
    if (interleaved) {
      for (let i = 0; i < k; i++) out[i * blocks + b] = whole[b * k + i];
      for (let i = 0; i < nk; i++) out[(k + i) * blocks + b] = check[i];
    } else {
      out.set(whole.subarray(b * k, b * k + k), b * k);
      out.set(check, blocks * k + b * nk);
    }
  }
  return out;
}

interface SystemPage {
  bytes: Uint8Array;
  factor: number; // how often the data is repeated in it
  stored: number;
  sums: { data: Long; stored: Long };
}

/// A page of the maps. It repeats its data as often as it fits, so that one copy may be lost.
export function systemPage(data: Uint8Array, size = systemPageSize(data.length)): SystemPage {
  const packed = shorter(data);
  const padded = padEnd(packed, align(packed.length, 8));
  const factor = Math.max(1, Math.floor((Math.floor(size / 255) * CAPACITY) / padded.length));
  const copies = new Uint8Array(padded.length * factor);
  for (let i = 0; i < factor; i++) copies.set(padded, i * padded.length);
  const bytes = new Uint8Array(size);
  bytes.set(rsEncode(copies, RS_SYS, true));
  return { bytes, factor, stored: packed.length, sums: { data: crc64(data), stored: crc64(packed) } };
}

/// Room for the data twice over, even if it could not be compressed.
const systemPageSize = (data: number) => align(Math.max(0x400, Math.ceil((align(data, 8) * 2) / CAPACITY) * 255), 0x20);

const align = (size: number, to: number) => Math.ceil(size / to) * to;

/// Compressed, if that makes it any shorter: a reader tells by the two sizes.
function shorter(data: Uint8Array): Uint8Array {
  const packed = compress2007(data);
  return packed.length < data.length ? packed : data;
}

export function r2007File(head: (places: Places) => Uint8Array, sections: readonly Section[]): Uint8Array {
  const out = new BlockOut();
  const pages: { id: number; size: number }[] = [];
  const page = (id: number, bytes: Uint8Array, size = align(bytes.length, 0x20)) => {
    pages.push({ id, size });
    out.raw(bytes).zeros(size - bytes.length);
  };
  out.zeros(FIRST_PAGE);
  // the page map stands first, but is known last: its size follows from the number of pages
  const parts = (data: Section['data'], plain?: number) => (plain || typeof data === 'function' ? 1 : Math.ceil(data.length / PART));
  const count = sections.reduce((sum, { data, plain }) => sum + parts(data, plain), 0) + 4;
  const mapSize = systemPageSize(count * 16);
  page(count - 1, new Uint8Array(mapSize));

  const places = new Map<string, number>();
  const listed = new ByteWriter();
  const entry = (name: string, size: number, most: number, encoding: number, pageCount: number) => {
    const units = name ? name.length * 2 + 2 : 0;
    listed.RLL(size, most, 0, SECTION_CODES[name] ?? 0, units, 0, encoding, pageCount);
    for (let i = 0; i * 2 < units; i++) listed.RS(name.charCodeAt(i) || 0);
  };
  let id = 0;
  for (const { name, data: given, plain } of sections) {
    places.set(name, out.pos);
    const data = typeof given === 'function' ? given(out.pos) : given;
    const most = plain ? align(data.length, plain) : PART;
    entry(name, data.length, most, plain ? 1 : 4, parts(data, plain));
    for (let offset = 0; offset < data.length; offset += most) {
      const part = data.subarray(offset, offset + most);
      const stored = plain ? part : shorter(part);
      page(++id, plain ? padEnd(part, most) : rsEncode(padEnd(stored, align(stored.length, 8)), RS_DATA, true));
      listed.RLL(offset, part.length, id, part.length, stored.length).RL(pageSum(part), 0, ...crc64(stored));
    }
  }
  entry('', 0, PART, 4, 0); // ends the list

  const sectionData = listed.bytes();
  const sectionMap = systemPage(sectionData);
  const sectionIds = [++id, ++id];
  for (const each of sectionIds) page(each, sectionMap.bytes);
  const secondMap = out.pos;
  pages.push({ id: count, size: mapSize });
  const map = new ByteWriter();
  for (const { id: number, size } of pages) map.RLL(size, number);
  const pageData = map.bytes();
  const pageMap = systemPage(pageData, mapSize);
  out.raw(pageMap.bytes);

  const secondHeader = out.pos;
  const header = new ByteWriter(0x110);
  header.RLL(0x70, secondHeader + HEADER_SIZE).RL(...pageMap.sums.stored).RLL(pageMap.factor).RL(...MASKED.pageMap);
  header.RLL(secondMap - FIRST_PAGE, count, 0, count - 1, secondHeader - FIRST_PAGE, pageMap.stored, pageData.length, pages.length, count, 0x20, 0x40);
  header.RL(...pageMap.sums.data).RLL(PART, 4, 1, sections.length + 1).RL(...sectionMap.sums.data);
  header.RLL(sectionMap.stored, sectionIds[1], sectionIds[0], sectionData.length).RL(...sectionMap.sums.stored).RLL(sectionMap.factor).RL(...MASKED.sectionMap);
  header.RLL(0x60100, 0).RL(...MASKED.seed, ...MASKED.start, 0, 0);
  const whole = fileHeader(header.bytes());
  out.raw(whole);

  const bytes = out.bytes(head(placesOf(places)));
  bytes.set(whole, 0x80);
  bytes.set(pageMap.bytes, FIRST_PAGE);
  return bytes;
}

/// The file header as it is stored at the start and once more at the end. Its own checksum counts as 0 in itself.
function fileHeader(fields: Uint8Array): Uint8Array {
  const view = new DataView(fields.buffer, fields.byteOffset);
  headerCrc64(fields).forEach((word, i) => view.setUint32(0x108 + i * 4, word, true));
  const packed = compress2007(fields);
  const data = new ByteWriter(3 * CAPACITY).RL(...MASKED.header, ...headerCrc64(packed), packed.length, 0).raw(packed);
  return padEnd(rsEncode(padEnd(data.bytes(), 3 * CAPACITY), RS_SYS, true), HEADER_SIZE);
}

function padEnd(data: Uint8Array, size: number): Uint8Array {
  if (data.length >= size) return data;
  const whole = new Uint8Array(size);
  whole.set(data);
  return whole;
}
