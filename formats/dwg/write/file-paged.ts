/// Puts a file of R2004, R2010, R2013 or R2018 together: sections cut into compressed pages, then the two maps
/// that lead to them.

import { checksum } from '../file/paged';
import { ByteWriter } from '../bits/writer';
import { BlockOut } from './block-out';
import { compress } from './lz';

const FIRST_PAGE = 0x100;
const PAGE_SIZE = 0x7400;
const DATA_PAGE = 0x4163043b;
const PAGE_MAP = 0x41630e3b;
const SECTION_MAP = 0x4163003b;
const PAGE_MASK = 0x4164536b;

export interface Section {
  name: string;
  data: Uint8Array | ((address: number) => Uint8Array); // made for its place in the file, where it holds addresses
  plain?: number; // stored as it is, in one page whose size is a multiple of this
}

/// Where sections lie that other programs read without following the maps.
export interface Places {
  summary: number;
  preview: number;
  info: number;
}

export const placesOf = (found: ReadonlyMap<string, number>): Places => ({ summary: found.get('AcDb:SummaryInfo') ?? 0, preview: found.get('AcDb:Preview') ?? 0, info: found.get('AcDb:AppInfo') ?? 0 });

/// The numbers of sections, in the order in which the section map has them.
const IDS: Readonly<Record<string, number>> = {
  'AcDb:AcDsPrototype_1b': 13,
  'AcDb:AppInfo': 11,
  'AcDb:Preview': 10,
  'AcDb:SummaryInfo': 9,
  'AcDb:RevHistory': 8,
  'AcDb:AcDbObjects': 7,
  'AcDb:ObjFreeSpace': 6,
  'AcDb:Template': 5,
  'AcDb:Handles': 4,
  'AcDb:Classes': 3,
  'AcDb:AuxHeader': 2,
  'AcDb:Header': 1,
};

interface Entry {
  name: string;
  id: number;
  size: number;
  most: number; // bytes in one page
  compressed: boolean;
  pages: { number: number; size: number; offset: number }[];
}

/// `head` gives the first 0x80 bytes. `sections` come in the order in which they are to lie in the file.
export function pagedFile(head: (places: Places) => Uint8Array, sections: readonly Section[]): Uint8Array {
  const out = new BlockOut().zeros(FIRST_PAGE);
  const pages: number[] = []; // sizes in the file, page 1 first
  const places = new Map<string, number>();
  const entries = sections.map(({ name, data: given, plain }): Entry => {
    places.set(name, out.pos + 32);
    const data = typeof given === 'function' ? given(out.pos + 32) : given;
    const most = plain ? Math.ceil(data.length / plain) * plain : PAGE_SIZE;
    const entry: Entry = { name, id: IDS[name], size: data.length, most, compressed: !plain, pages: [] };
    for (let offset = 0; offset < data.length; offset += most) {
      const part = padded(data.subarray(offset, offset + most), most);
      const stored = plain ? part : compress(part);
      pages.push(dataPage(out, entry.id, offset, stored));
      entry.pages.push({ number: pages.length, size: stored.length, offset });
    }
    return entry;
  });

  // the section map, and behind it the page map, which lists both
  const mapNumber = pages.length + 1;
  const sectionPage = systemPage(SECTION_MAP, sectionMap(entries));
  pages.push(aligned(sectionPage.length));
  out.raw(padded(sectionPage, aligned(sectionPage.length)));
  const mapAddress = out.pos;
  const listed = [...pages, 0];
  const listing = () => {
    const map = new ByteWriter();
    listed.forEach((size, i) => map.RL(i + 1, size));
    return systemPage(PAGE_MAP, map.bytes());
  };
  listed[listed.length - 1] = aligned(listing().length + 64); // its own size, with room for the compression to vary
  const map = listing();
  out.raw(padded(map, listed[listed.length - 1]));
  const end = out.pos;

  const header = fileHeader({ pages: listed.length, end, mapAddress, mapNumber, second: end });
  out.raw(header);
  return out.bytes(head(placesOf(places)).subarray(0, 0x80), header, BEHIND_HEADER);
}

const aligned = (size: number) => Math.ceil(size / 32) * 32;

function padded(data: Uint8Array, size: number): Uint8Array {
  if (data.length >= size) return data;
  const whole = new Uint8Array(size);
  whole.set(data);
  return whole;
}

/// One page with its header, which is stored under a mask made from its address. Gives its size.
function dataPage(out: BlockOut, section: number, offset: number, data: Uint8Array): number {
  const address = out.pos;
  const size = aligned(32 + data.length);
  const words = [DATA_PAGE, section, data.length, size, offset, 0, 0, checksum(0, data)];
  words[6] = checksum(words[7], new ByteWriter(32).RL(...words).bytes());
  out.raw(new ByteWriter(32).RL(...words.map((word) => word ^ PAGE_MASK ^ address)).bytes());
  out.raw(padded(data, size - 32));
  return size;
}

/// A page of the maps.
export function systemPage(type: number, data: Uint8Array): Uint8Array {
  const compressed = compress(data);
  const header = (sum: number) => new ByteWriter(20).RL(type, data.length, compressed.length, 2, sum).bytes();
  const sum = checksum(checksum(0, header(0)), compressed);
  return new ByteWriter().raw(header(sum)).raw(compressed).RL(type, 0, 0, 2, 0).bytes();
}

function sectionMap(entries: readonly Entry[]): Uint8Array {
  const map = new ByteWriter();
  map.RL(entries.length + 1, 2, PAGE_SIZE, 0, entries.length + 1);
  const entry = (size: number, pages: number, most: number, compressed: boolean, id: number, name: string) => {
    map.RLL(size).RL(pages, most, 1, compressed ? 2 : 1, id, 0);
    map.raw(Uint8Array.from({ length: 64 }, (_, i) => name.charCodeAt(i) || 0));
  };
  entry(0, 0, PAGE_SIZE, true, 0, '');
  for (const { name, id, size: whole, most, compressed, pages } of [...entries].sort((a, b) => b.id - a.id)) {
    entry(whole, pages.length, most, compressed, id, name);
    for (const { number, size, offset } of pages) map.RL(number, size).RLL(offset);
  }
  return map.bytes();
}

/// Fixed bytes between the file header and the first page.
const BEHIND_HEADER = Uint8Array.of(0xf8, 0x46, 0x6a, 0x04, 0x96, 0x73, 0x0e, 0xd9, 0x16, 0x2f, 0x67, 0x68, 0xd4, 0xf7, 0x4a, 0x4a, 0xd0, 0x57, 0x68, 0x76);

interface HeaderFields {
  pages: number;
  end: number;
  mapAddress: number;
  mapNumber: number; // of the section map's page; the page map's is the next
  second: number; // where the copy of the header lies
}

function fileHeader({ pages, end, mapAddress, mapNumber, second }: HeaderFields): Uint8Array {
  const header = new ByteWriter(0x6c);
  header.raw(Uint8Array.from('AcFssFcAJMB\0', (character) => character.charCodeAt(0)));
  header.RL(0, 0x6c, 4, 0, 0, 0, 1, pages).RLL(end - FIRST_PAGE, second).RL(0, pages, 0x20, 0x80, 0x40);
  header.RL(mapNumber + 1).RLL(mapAddress - FIRST_PAGE).RL(mapNumber, pages, 0, 0);
  const bytes = header.bytes();
  new DataView(bytes.buffer).setUint32(0x68, crc32(bytes), true);
  return magic(bytes.length).map((byte, i) => byte ^ bytes[i]);
}

/// The fixed sequence under which the header is stored.
function magic(length: number): Uint8Array {
  let seed = 1;
  return Uint8Array.from({ length }, () => {
    seed = (Math.imul(seed, 0x343fd) + 0x269ec3) | 0;
    return seed >> 16;
  });
}

function crc32(bytes: Uint8Array): number {
  let crc = -1;
  for (const byte of bytes) {
    crc ^= byte;
    for (let i = 0; i < 8; i++) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1;
  }
  return ~crc >>> 0;
}
