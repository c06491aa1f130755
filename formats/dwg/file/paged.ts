/// The layout of R2004, R2010, R2013 and R2018: sections cut into compressed pages, a page map with the
/// place of every page, and a section map with the pages of every section. Every page says itself what it
/// is, so a file whose maps are damaged is put together from its pages.

import { CRC_SEED, crc16 } from '../bits/crc';
import { msg } from '../messages';
import { decompress } from './lz';
import { CLASSES_START, HEADER_START, startsWith } from './sentinels';
import { UnsupportedDwg, checkSize, roomFor } from './unsupported';

const PAGE_MAP = 0x41630e3b;
const SECTION_MAP = 0x4163003b;
const DATA_PAGE = 0x4163043b;
const PAGE_MASK = 0x4164536b;
const FIRST_PAGE = 0x100;
const PAGE_SIZE = 0x7400; // of the data in one page, in every file seen
const MOST_TRIES = 64; // at places that look like a section map

interface SectionEntry {
  id: number;
  name: string; // '' when no section map tells
  size: number; // of its data; the last page may hold more
  compressed: boolean;
  pageSize: number; // of the data in one page
  pages: { address: number; offset: number }[]; // in the file, and in the section
}

/// A data page as its own header describes it.
export interface ScannedPage {
  address: number;
  section: number;
  offset: number;
  size: number; // of its data in the file
  pageSize: number; // in the file
}

interface PageHeader extends ScannedPage {
  checksum: number; // of the data
}

/// The sections that a drawing cannot be read without.
const NEEDED = ['AcDb:AcDbObjects', 'AcDb:Handles', 'AcDb:Classes', 'AcDb:Header'];

export function readPaged(bytes: Uint8Array, notes: string[]): Map<string, Uint8Array> {
  const file: PagedFile = { bytes, left: bytes.length, room: roomFor(bytes), scan: null };
  const mapped = mappedSections(bytes, notes);
  const sections = readSections(file, mapped ?? foundSections(file), notes);
  if (mapped && !sections.has('AcDb:AcDbObjects')) {
    [file.left, file.room] = [bytes.length, roomFor(bytes)];
    return readSections(file, foundSections(file), notes);
  }
  return sections;
}

interface PagedFile {
  bytes: Uint8Array;
  /// Bytes that pages may still take: those of a sound file do not overlap, so all of them together are no
  /// longer than the file.
  left: number;
  room: number; // for what is decompressed
  scan: ReturnType<typeof scanPages> | null; // made when the maps prove wrong
}

function readSections(file: PagedFile, entries: readonly SectionEntry[], notes: string[]): Map<string, Uint8Array> {
  const sections = new Map<string, Uint8Array>();
  const others: Uint8Array[] = [];
  for (const entry of entries) {
    const data = assemble(file, entry, notes);
    if (entry.name && !sections.get(entry.name)?.length) sections.set(entry.name, data);
    if (!NEEDED.includes(entry.name) && data.length) others.push(data);
  }
  // a section whose name is lost still shows by its content what it is
  for (const data of NEEDED.every((name) => sections.has(name)) ? [] : others) {
    const name = sectionKind(data);
    if (name && !sections.has(name)) sections.set(name, data);
  }
  return sections;
}

/// The sections as the file header's two maps list them, or null when the maps cannot be followed.
function mappedSections(bytes: Uint8Array, notes: string[]): SectionEntry[] | null {
  const header = fileHeader(bytes);
  if (!header) return null;
  const found: string[] = [];
  try {
    const pages = pageMap(readSystemPage(bytes, header.pageMapAddress, PAGE_MAP, found, 'page map'));
    const address = pages.get(header.sectionMapId);
    if (address === undefined) return null;
    const map = readSystemPage(bytes, address, SECTION_MAP, found, 'section map');
    const entries = plausibleSectionMap(map) ? sectionMap(map, pages) : null;
    if (entries) notes.push(...found);
    return entries;
  } catch (error) {
    if (error instanceof UnsupportedDwg) return null;
    throw error;
  }
}

/// The file header's data, stored under a fixed sequence of random bytes.
function fileHeader(bytes: Uint8Array): { pageMapAddress: number; sectionMapId: number } | null {
  if (bytes.length < FIRST_PAGE) return null;
  const data = new Uint8Array(0x6c);
  for (let i = 0, seed = 1; i < data.length; i++) {
    seed = (Math.imul(seed, 0x343fd) + 0x269ec3) | 0;
    data[i] = bytes[0x80 + i] ^ (seed >> 16);
  }
  if (String.fromCharCode(...data.subarray(0, 11)) !== 'AcFssFcAJMB') return null;
  const view = new DataView(data.buffer);
  return { pageMapAddress: Number(view.getBigUint64(0x54, true)) + FIRST_PAGE, sectionMapId: view.getInt32(0x5c, true) };
}

/// Addresses by page number. Pages follow each other; a negative number is a gap with four words of its own.
function pageMap(data: Uint8Array): Map<number, number> {
  const view = viewOf(data);
  const pages = new Map<number, number>();
  let address = FIRST_PAGE;
  for (let at = 0; at + 8 <= data.length; at += 8) {
    const number = view.getInt32(at, true);
    if (number > 0) pages.set(number, address);
    else at += 16;
    address += view.getUint32(number > 0 ? at + 4 : at - 12, true);
  }
  return pages;
}

function sectionMap(data: Uint8Array, addresses: ReadonlyMap<number, number>): SectionEntry[] {
  const view = viewOf(data);
  const entries: SectionEntry[] = [];
  let at = 0x14;
  for (let left = view.getUint32(0, true); left > 0 && at + 0x60 <= data.length; left--) {
    const pages = view.getUint32(at + 8, true);
    const entry: SectionEntry = {
      id: view.getUint32(at + 0x18, true),
      name: nameAt(data, at + 0x20),
      size: Number(view.getBigUint64(at, true)),
      compressed: view.getUint32(at + 0x14, true) === 2,
      pageSize: Math.min(view.getUint32(at + 0x0c, true), PAGE_SIZE * 16),
      pages: [],
    };
    at += 0x60;
    for (let i = 0; i < pages && at + 16 <= data.length; i++, at += 16) {
      const address = addresses.get(view.getInt32(at, true)) ?? -1;
      entry.pages.push({ address, offset: Number(view.getBigUint64(at + 8, true)) });
    }
    entries.push(entry);
  }
  return entries;
}

/// The sections as their pages tell, with the names of any section map that is still in the file.
function foundSections(file: PagedFile): SectionEntry[] {
  const { bytes } = file;
  const { pages, sectionMaps } = (file.scan ??= scanPages(bytes));
  const names = new Map<number, SectionEntry>();
  for (const address of sectionMaps.slice(0, MOST_TRIES)) {
    try {
      const map = readSystemPage(bytes, address, SECTION_MAP, [], 'section map');
      if (!plausibleSectionMap(map)) continue;
      for (const entry of sectionMap(map, new Map())) names.set(entry.id, entry);
      break;
    } catch (error) {
      if (!(error instanceof UnsupportedDwg)) throw error;
    }
  }
  const entries = new Map<number, SectionEntry>();
  for (const { section, address, offset } of pages.values()) {
    let entry = entries.get(section);
    if (!entry) entries.set(section, (entry = { id: section, name: '', size: Infinity, compressed: true, pageSize: PAGE_SIZE, ...names.get(section), pages: [] }));
    entry.pages.push({ address, offset });
  }
  if (!entries.size) throw new UnsupportedDwg(msg('wjdwg.open.header'));
  return [...entries.values()];
}

/// Decompresses a section's pages and puts each in its place; what has no page is zeros.
function assemble(file: PagedFile, entry: SectionEntry, notes: string[]): Uint8Array {
  const { bytes } = file;
  const parts: { offset: number; data: Uint8Array }[] = [];
  const used = new Set<number>();
  let [held, lost] = [0, 0];
  for (const { address, offset } of entry.pages) {
    const page = pageOf(file, entry.id, address, offset);
    if (!page || used.has(page.address) || page.size > file.left || page.address + 32 + page.size > bytes.length) {
      lost++;
      continue;
    }
    used.add(page.address);
    file.left -= page.size;
    const start = page.address + 32;
    if (checksum(0, bytes, start, start + page.size) !== page.checksum) lost++;
    const most = Math.min(entry.pageSize, file.room);
    const data = entry.compressed ? decompress(bytes, start, start + page.size, most) : bytes.subarray(start, start + page.size);
    file.room -= data.length;
    held += data.length;
    parts.push({ offset, data });
  }
  if (lost && entry.name) notes.push(msg('wjdwg.read.page_lost', { n: lost, what: entry.name }));
  if (parts.length === 1 && !parts[0].offset && parts[0].data.length >= entry.size) return parts[0].data.subarray(0, entry.size);
  // pages of zeros are not stored; but a false size or offset may not claim much more than the section holds
  const most = held * 2 + 0x10000;
  const ends = parts.map((part) => part.offset + part.data.length).filter((end) => end <= most);
  const size = entry.size < Infinity ? Math.min(entry.size, most) : ends.reduce((longest, end) => Math.max(longest, end), 0);
  const section = new Uint8Array(size);
  for (const { offset, data } of parts) if (offset < section.length) section.set(data.subarray(0, section.length - offset), offset);
  return section;
}

/// The page of a section where the map has it, or else wherever in the file it says itself what it is.
function pageOf(file: PagedFile, section: number, address: number, offset: number): PageHeader | null {
  const page = pageHeader(file.bytes, address);
  if (page?.section === section) return page;
  const found = (file.scan ??= scanPages(file.bytes)).pages.get(`${section}:${offset}`);
  return found ? pageHeader(file.bytes, found.address) : null;
}

/// The header of the data page at an address; it is stored under a mask made from the address.
function pageHeader(bytes: Uint8Array, address: number): PageHeader | null {
  if (address < FIRST_PAGE || address + 32 > bytes.length) return null;
  const view = viewOf(bytes);
  const mask = PAGE_MASK ^ address;
  const word = (i: number) => (view.getInt32(address + i * 4, true) ^ mask) >>> 0;
  if (word(0) !== DATA_PAGE) return null;
  return { address, section: word(1), size: word(2), pageSize: word(3), offset: word(4) + word(5) * 2 ** 32, checksum: word(7) };
}

/// One page of the maps, decompressed. A wrong checksum is a note; what cannot be followed is thrown.
export function readSystemPage(bytes: Uint8Array, address: number, type: number, notes: string[], what: string): Uint8Array {
  if (!(address >= 0 && address + 20 <= bytes.length)) throw new UnsupportedDwg(msg('wjdwg.open.past_end', { what }));
  const view = viewOf(bytes);
  const [found, size, compressed, method, sum] = [0, 4, 8, 12, 16].map((at) => view.getUint32(address + at, true));
  if (found !== type) throw new UnsupportedDwg(msg('wjdwg.open.page_type', { what, type: found.toString(16).toUpperCase() }));
  checkSize(size, bytes, what);
  const start = address + 20;
  const stored = method === 2 ? compressed : size;
  if (start + stored > bytes.length) throw new UnsupportedDwg(msg('wjdwg.open.runs_past', { what }));
  const header = bytes.slice(address, start).fill(0, 16);
  if (checksum(checksum(0, header), bytes, start, start + stored) !== sum) notes.push(msg('wjdwg.read.system_checksum', { what }));
  return method === 2 ? decompress(bytes, start, start + compressed, size) : bytes.slice(start, start + size);
}

/// The checksum of pages: two running sums, as in Adler-32 but from a given start.
export function checksum(seed: number, bytes: Uint8Array, start = 0, end = bytes.length): number {
  let [a, b] = [seed & 0xffff, seed >>> 16];
  for (let i = start; i < end; ) {
    for (const stop = Math.min(end, i + 0x15b0); i < stop; i++) b += a += bytes[i]; // below 2^32 until the remainder is taken
    a %= 0xfff1;
    b %= 0xfff1;
  }
  return b * 0x10000 + a;
}

/// Every data page in the file, by section and offset, and the places that look like a section map.
export function scanPages(bytes: Uint8Array): { pages: Map<string, ScannedPage>; sectionMaps: number[] } {
  const view = viewOf(bytes);
  const pages = new Map<string, ScannedPage>();
  const sectionMaps: number[] = [];
  for (let address = FIRST_PAGE; address + 32 <= bytes.length; address += 4) {
    const first = view.getInt32(address, true);
    if (first === SECTION_MAP) sectionMaps.push(address);
    else if ((first ^ PAGE_MASK ^ address) === DATA_PAGE) {
      const page = pageHeader(bytes, address)!;
      if (page.size <= bytes.length && page.section <= 0xffff) pages.set(`${page.section}:${page.offset}`, page);
    }
  }
  return { pages, sectionMaps };
}

export function plausibleSectionMap(data: Uint8Array): boolean {
  if (data.length < 0x14 + 0x60) return false;
  const count = viewOf(data).getUint32(0, true);
  const name = nameAt(data, 0x34);
  return count >= 1 && count <= 256 && (!name || name.startsWith('AcDb:'));
}

/// What a section without a name must be, by its content.
export function sectionKind(data: Uint8Array): string | null {
  if (startsWith(data, HEADER_START)) return 'AcDb:Header';
  if (startsWith(data, CLASSES_START)) return 'AcDb:Classes';
  if (data.length >= 8 && viewOf(data).getUint32(0, true) === 0x0dca) return 'AcDb:AcDbObjects';
  const size = (data[0] << 8) | data[1];
  const isMap = data.length >= 4 && size > 2 && size <= 2040 && size + 2 <= data.length;
  if (isMap && crc16(CRC_SEED, data, 0, size) === ((data[size] << 8) | data[size + 1])) return 'AcDb:Handles';
  return null;
}

const viewOf = (data: Uint8Array) => new DataView(data.buffer, data.byteOffset, data.byteLength);

function nameAt(data: Uint8Array, at: number): string {
  const name = String.fromCharCode(...data.subarray(at, at + 64));
  return name.split('\0', 1)[0];
}
