/// The data storage section that R2013 and later have: the kernel data of solids outside their records, in
/// segments that an index lists. Unlike the rest of the file it is made of whole little-endian numbers.

import { decodeLatin1 } from './bits/codepages';
import type { Entity } from './entities';
import { msg } from './messages';
import { isSab, sab, sat } from './records/solids';

const SEGMENT_HEADER = 0x30;
const BLOB = 0xbb106bb1; // stands for the size of a record that is spread over segments of its own

/// Gives each solid its kernel data out of the section, and says how many are left without.
export function attachDataStorage(solids: readonly { handle: number; entity: Entity }[], section: Uint8Array | undefined, notes: string[]): void {
  if (!solids.length) return;
  if (!section) {
    notes.push(msg('wjdwg.read.acis_no_storage', { n: solids.length }));
    return;
  }
  const records = storedRecords(section);
  let missing = 0;
  for (const { handle, entity } of solids) {
    const data = records.get(handle);
    if (data) Object.assign(entity, { acis: isSab(data) ? sab(data) : sat(decodeLatin1(data)) });
    else {
      Object.assign(entity, { acisEmpty: true });
      missing++;
    }
  }
  if (missing) notes.push(msg('wjdwg.read.acis_no_record', { n: missing }));
}

/// The bytes stored under each handle. What points outside the section is left out.
export function storedRecords(section: Uint8Array): Map<number, Uint8Array> {
  const records = new Map<number, Uint8Array>();
  const view = new DataView(section.buffer, section.byteOffset, section.byteLength);
  if (section.length < 0x38) return records;
  const segments = view.getUint32(0x18, true) + SEGMENT_HEADER;
  const count = view.getUint32(0x20, true);
  /// Where a segment begins, or past the end when there is none.
  const segmentAt = (index: number): number => {
    const entry = segments + index * 12;
    return index < count && entry + 12 <= section.length ? long(view, entry) : section.length;
  };
  const index = segmentAt(view.getUint32(0x28, true)) + SEGMENT_HEADER;
  if (index + 8 > section.length) return records;
  const entries = view.getUint32(index, true);
  const room = { left: section.length }; // the pages of different records do not overlap
  for (let i = 0, at = index + 8; i < entries && at + 12 <= section.length; i++, at += 12) {
    const segment = segmentAt(view.getUint32(at, true));
    const head = segment + SEGMENT_HEADER + view.getUint32(at + 4, true);
    if (!(head + 20 <= section.length)) continue;
    const handle = long(view, head + 8);
    const start = segment + view.getUint32(segment + 0x24, true) * 16 + view.getUint32(head + 16, true);
    if (records.has(handle) || !(start + 4 <= section.length)) continue;
    const size = view.getUint32(start, true);
    const data = size === BLOB ? readBlob(section, view, start + 4, (blob) => segmentAt(blob) + SEGMENT_HEADER, room) : section.subarray(start + 4, start + 4 + size);
    if (data && (size === BLOB || data.length === size)) records.set(handle, data);
  }
  return records;
}

/// A record in pages, each in a segment of its own. Null when it is larger than the section has room for.
export function readBlob(
  section: Uint8Array,
  view: DataView,
  at: number,
  segmentData: (index: number) => number,
  room = { left: section.length },
): Uint8Array | null {
  if (at + 32 > section.length) return null;
  const size = long(view, at);
  const pages = view.getUint32(at + 8, true);
  if (!(size >= 0 && size + pages * 8 <= room.left)) return null;
  room.left -= size + pages * 8;
  const blob = new Uint8Array(size);
  for (let i = 0, entry = at + 32; i < pages && entry + 8 <= section.length; i++, entry += 8) {
    const data = segmentData(view.getUint32(entry, true));
    if (!(data + 32 <= section.length)) continue;
    const [start, length] = [long(view, data + 8), long(view, data + 24)];
    if (start < size) blob.set(section.subarray(data + 32, data + 32 + Math.min(length, size - start)), start);
  }
  return blob;
}

const long = (view: DataView, at: number) => view.getUint32(at, true) + view.getUint32(at + 4, true) * 2 ** 32;
