/// The layout of R2007: pages as in the versions around it, but with an error-correcting code over nearly
/// everything, a compression of its own, and 64-bit numbers throughout.

import { msg } from '../messages';
import { decompress2007 } from './lz2007';
import { RS_DATA, RS_SYS, deinterleave } from './reed-solomon';
import { UnsupportedDwg, checkSize, roomFor } from './unsupported';

const FIRST_PAGE = 0x480;
const LARGEST_PAGE = 0x20000; // of its data; a few stored bytes can stand for that many zeros

interface Page {
  address: number;
  size: number;
}

export function readR2007(bytes: Uint8Array, notes: string[]): Map<string, Uint8Array> {
  const header = fileHeader(bytes, notes);
  const map = loadSysPage(bytes, FIRST_PAGE + header(0x38), header(0x50), header(0x58), header(0x18), notes, 'page map');
  const pages = pageMap(map);
  const place = pages.get(header(0xc0)) ?? pages.get(header(0xb8)); // the section map, or its copy
  if (!place) throw new UnsupportedDwg(msg('wjdwg.open.header'));
  const entries = loadSysPage(bytes, place.address, header(0xb0), header(0xc8), header(0xd8), notes, 'section map');
  return sections(bytes, entries, pages, notes);
}

/// The file header's numbers by their place in it.
function fileHeader(bytes: Uint8Array, notes: string[]): (at: number) => number {
  if (bytes.length < FIRST_PAGE) throw new UnsupportedDwg(msg('wjdwg.open.r2007_past_end', { what: 'file header' }));
  const damage = { bad: 0, corrected: 0 };
  const coded = deinterleave(bytes, 0x80, 3, RS_SYS, damage);
  if (damage.bad) notes.push(msg('wjdwg.read.uncorrectable', { what: 'file header' }));
  const stored = viewOf(coded).getInt32(24, true);
  const data = stored < 0 ? coded.subarray(32) : decompress2007(coded, 32, Math.min(32 + stored, coded.length), 0x110);
  return (at) => long(viewOf(data), at);
}

/// The data of a page of the maps: stored several times over, of which the first is read.
export function loadSysPage(bytes: Uint8Array, address: number, stored: number, size: number, repeat: number, notes: string[], what: string): Uint8Array {
  checkSize(size, bytes, what);
  checkSize(stored * repeat, bytes, what);
  const blocks = Math.ceil((align8(stored) * repeat) / RS_SYS.k);
  if (!(address >= 0 && address + blocks * 255 <= bytes.length)) throw new UnsupportedDwg(msg('wjdwg.open.r2007_past_end', { what }));
  const damage = { bad: 0, corrected: 0 };
  const data = deinterleave(bytes, address, blocks, RS_SYS, damage);
  if (damage.bad) notes.push(msg('wjdwg.read.uncorrectable', { what }));
  return stored < size ? decompress2007(data, 0, stored, size) : data.subarray(0, size);
}

/// Pages by number; they follow each other in the file, and a negative number is a gap.
function pageMap(data: Uint8Array): Map<number, Page> {
  const view = viewOf(data);
  const pages = new Map<number, Page>();
  for (let at = 0, address = FIRST_PAGE; at + 16 <= data.length; at += 16) {
    const size = long(view, at);
    if (size < 0) break;
    pages.set(long(view, at + 8), { address, size });
    address += size;
  }
  return pages;
}

function sections(bytes: Uint8Array, map: Uint8Array, pages: ReadonlyMap<number, Page>, notes: string[]): Map<string, Uint8Array> {
  const view = viewOf(map);
  const found = new Map<string, Uint8Array>();
  const used = new Set<Page>();
  let room = roomFor(bytes);
  for (let at = 0; at + 64 <= map.length; ) {
    const [size, nameLength, encoding, count] = [0, 0x20, 0x30, 0x38].map((field) => long(view, at + field));
    at += 64;
    if (!(nameLength >= 0 && at + nameLength <= map.length)) break;
    const name = new TextDecoder('utf-16le').decode(map.subarray(at, at + nameLength)).replace(/\0+$/, '');
    at += nameLength;

    const parts: { offset: number; data: Uint8Array }[] = [];
    const damage = { bad: 0, corrected: 0 };
    let [held, lost] = [0, 0];
    for (let i = 0; i < count && at + 56 <= map.length; i++, at += 56) {
      const [offset, id, length, stored] = [0, 0x10, 0x18, 0x20].map((field) => long(view, at + field));
      const page = pages.get(id);
      const data = page && !used.has(page) && length <= room ? pageData(bytes, page, encoding, stored, length, damage) : null;
      if (page) used.add(page); // each holds one part of one section
      if (data) {
        parts.push({ offset, data });
        held += data.length;
        room -= data.length;
      } else lost++;
    }
    if (damage.bad) notes.push(msg('wjdwg.read.uncorrectable', { what: name }));
    if (lost) notes.push(msg('wjdwg.read.page_lost', { n: lost, what: name }));
    // pages of zeros are not stored; but a false size may not claim much more than the section holds
    const section = new Uint8Array(Math.max(0, Math.min(size, held * 2 + 0x10000)));
    for (const part of parts) if (part.offset >= 0 && part.offset < section.length) section.set(part.data.subarray(0, section.length - part.offset), part.offset);
    if (name) found.set(name, section);
  }
  return found;
}

function pageData(bytes: Uint8Array, { address, size }: Page, encoding: number, stored: number, length: number, damage: { bad: number; corrected: number }): Uint8Array | null {
  if (!(stored >= 0 && stored <= size && address + size <= bytes.length && length >= 0 && length <= stored * 256 + LARGEST_PAGE)) return null;
  // encoding 4 is interleaved; 1 has the data as it is and its parity behind it
  const blocks = Math.ceil(align8(stored) / RS_DATA.k);
  if (encoding === 4 && blocks * 255 > size) return null;
  const data = encoding === 4 ? deinterleave(bytes, address, blocks, RS_DATA, damage) : bytes.subarray(address, address + size);
  return stored < length ? decompress2007(data, 0, stored, length) : data.subarray(0, length);
}

const align8 = (size: number) => Math.ceil(size / 8) * 8;
const viewOf = (data: Uint8Array) => new DataView(data.buffer, data.byteOffset, data.byteLength);
const long = (view: DataView, at: number) => view.getUint32(at, true) + view.getInt32(at + 4, true) * 2 ** 32;
