/// Puts an R2007 file together: pages under an error-correcting code, with 64-bit numbers throughout. The data is
/// stored as it is, without compression.

import { RS_DATA, RS_SYS, type RsCode } from '../file/reed-solomon';
import type { Section } from './file-paged';
import { ByteWriter } from './sections';

const FIRST_PAGE = 0x480;
const HEADER_SIZE = 0x3d8;
const PART = 0xf800; // data in one page
const CAPACITY = 239; // data bytes of a coded block of 255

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
}

/// A page of the maps. It repeats its data as often as it fits, so that one copy may be lost.
export function systemPage(data: Uint8Array): SystemPage {
  const padded = new Uint8Array(align(data.length, 8));
  padded.set(data);
  const size = align(Math.max(0x400, Math.ceil((padded.length * 2) / CAPACITY) * 255), 0x20);
  const factor = Math.max(1, Math.floor((Math.floor(size / 255) * CAPACITY) / Math.max(8, padded.length)));
  const copies = new Uint8Array(padded.length * factor);
  for (let i = 0; i < factor; i++) copies.set(padded, i * padded.length);
  const bytes = new Uint8Array(size);
  bytes.set(rsEncode(copies, RS_SYS, true));
  return { bytes, factor, stored: data.length };
}

const align = (size: number, to: number) => Math.ceil(size / to) * to;

export function r2007File(head: (places: { summary: number; preview: number; info: number }) => Uint8Array, sections: readonly Section[]): Uint8Array {
  const out = new ByteWriter(1 << 22);
  const pages: { id: number; size: number }[] = [];
  out.zeros(FIRST_PAGE);
  // the page map's place is fixed, its length depends on the pages: they are counted first
  const counts = sections.map(({ data }) => Math.ceil(data.length / PART));
  const total = counts.reduce((sum, count) => sum + count, 0) + 4; // two page maps, two section maps
  const mapSize = systemPage(new Uint8Array(total * 16)).bytes.length;
  const mapId = total;
  pages.push({ id: mapId, size: mapSize });
  out.zeros(mapSize);

  const places = new Map<string, number>();
  const listed = new ByteWriter();
  let id = 0;
  for (const { name, data } of sections) {
    const parts: { offset: number; id: number; data: Uint8Array }[] = [];
    for (let offset = 0; offset < data.length; offset += PART) parts.push({ offset, id: ++id, data: data.subarray(offset, offset + PART) });
    const units = name.length * 2 + 2;
    listed.RLL(data.length, PART, 0, 0, units, 0, 4, parts.length);
    for (const character of `${name}\0`) listed.RS(character.charCodeAt(0));
    for (const part of parts) {
      if (!places.has(name)) places.set(name, out.pos);
      const coded = rsEncode(padTo8(part.data), RS_DATA, true);
      const size = align(coded.length, 0x20);
      pages.push({ id: part.id, size });
      out.raw(coded).zeros(size - coded.length);
      listed.RLL(part.offset, size, part.id, part.data.length, part.data.length, 0, 0);
    }
  }
  const sectionData = listed.bytes();
  const sectionMap = systemPage(sectionData);
  const sectionIds = [++id, ++id];
  for (const each of sectionIds) {
    pages.push({ id: each, size: sectionMap.bytes.length });
    out.raw(sectionMap.bytes);
  }
  const secondId = ++id;
  const secondAt = out.pos;
  pages.push({ id: secondId, size: mapSize });

  const map = new ByteWriter();
  for (const page of pages) map.RLL(page.size, page.id);
  const pageData = map.bytes();
  const pageMap = systemPage(pageData);
  out.raw(pageMap.bytes);

  const header = new ByteWriter(0x110);
  header.RLL(0x70, out.pos + HEADER_SIZE, 0, pageMap.factor, 0, secondAt - FIRST_PAGE, secondId, 0, mapId, out.pos);
  header.RLL(pageMap.stored, pageData.length, pages.length, id, 0x20, 0x40, 0, 0xf800, 4, 1, sections.length + 1);
  header.RLL(0, sectionMap.stored, sectionIds[1], sectionIds[0], sectionData.length, 0, sectionMap.factor, 0, 0x60100, 0, 0, 0, 0);
  const stored = new ByteWriter(717);
  stored.zeros(24).RL(-header.pos, 0).raw(header.bytes()); // a length below zero: not compressed
  const coded = new Uint8Array(HEADER_SIZE);
  coded.set(rsEncode(padEnd(stored.bytes(), 717), RS_SYS, true));
  out.raw(coded);

  const bytes = out.bytes();
  bytes.set(head({ summary: places.get('AcDb:SummaryInfo') ?? 0, preview: places.get('AcDb:Preview') ?? 0, info: places.get('AcDb:AppInfo') ?? 0 }));
  bytes.set(coded, 0x80);
  bytes.set(pageMap.bytes, FIRST_PAGE);
  return bytes;
}

const padTo8 = (data: Uint8Array) => padEnd(data, align(data.length, 8));

function padEnd(data: Uint8Array, size: number): Uint8Array {
  const whole = new Uint8Array(Math.max(size, data.length));
  whole.set(data);
  return whole;
}
