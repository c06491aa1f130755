/// The list of a drawing's objects: where the record of each handle lies. It is kept in pages of pairs, each
/// pair counted from the one before it, each page with its own checksum.

import { CRC_SEED, crc16 } from './bits/crc';
import { BitReader, DataError } from './bits/reader';

export interface ObjectMap {
  handles: number[];
  offsets: number[]; // in the objects section; up to R2000 in the file
  sound: boolean; // every page has the right checksum and the list has its end
}

export function readObjectMap(section: Uint8Array): ObjectMap {
  const map: ObjectMap = { handles: [], offsets: [], sound: false };
  const places = new Map<number, number>(); // by handle, to let a later pair replace an earlier one
  let at = 0;
  let right = true;
  while (at + 4 <= section.length) {
    const size = (section[at] << 8) | section[at + 1];
    const end = at + size;
    if (size < 2 || end + 2 > section.length) break;
    if (crc16(CRC_SEED, section, at, end) !== ((section[end] << 8) | section[end + 1])) right = false;
    if (size === 2) {
      map.sound = right;
      break;
    }
    readPage(section, at + 2, end, map, places);
    at = end + 2;
  }
  return map;
}

/// Handles grow: their steps have no sign. Offsets go both ways.
function readPage(section: Uint8Array, from: number, end: number, map: ObjectMap, places: Map<number, number>): void {
  let [handle, offset, at] = [0, 0, from];
  while (at < end) {
    let unit = 1;
    let byte = section[at++];
    for (; byte & 0x80 && at < end; byte = section[at++], unit *= 128) handle += (byte & 0x7f) * unit;
    handle += (byte & 0x7f) * unit;
    if (at >= end) return;

    let step = 0;
    unit = 1;
    byte = section[at++];
    for (; byte & 0x80 && at < end; byte = section[at++], unit *= 128) step += (byte & 0x7f) * unit;
    offset += byte & 0x40 ? -(step + (byte & 0x3f) * unit) : step + byte * unit;

    const place = places.get(handle);
    if (place === undefined) {
      places.set(handle, map.handles.length);
      map.handles.push(handle);
      map.offsets.push(offset);
    } else map.offsets[place] = offset;
  }
}

/// The list made anew for a drawing whose own is damaged: records follow each other, and each has a checksum.
/// What the damaged list says besides stays where it leads to no record that was found.
export function searchObjects(objects: Uint8Array, ver: number, damaged: ObjectMap): { map: ObjectMap; found: number } {
  const places = new Map<number, number>(); // by handle
  const known = new Set<number>();
  // checksums of wrong guesses may take as much as reading the section many times over, not more
  let effort = objects.length * 16;
  for (let at = 0; at + 8 < objects.length; ) {
    const record = recordAt(objects, at, ver);
    if (record) {
      effort -= record.end - at;
      if (effort < 0) break;
      if (crc16(CRC_SEED, objects, at, record.end) === (objects[record.end] | (objects[record.end + 1] << 8))) {
        places.set(record.handle, at);
        known.add(at);
        at = record.end + 2;
        continue;
      }
    }
    at++;
  }
  damaged.handles.forEach((handle, i) => {
    if (!places.has(handle) && !known.has(damaged.offsets[i])) places.set(handle, damaged.offsets[i]);
  });
  return { map: { handles: [...places.keys()], offsets: [...places.values()], sound: false }, found: known.size };
}

/// What looks like a record: a size that fits, and a handle of the kind that records begin with.
function recordAt(objects: Uint8Array, at: number, ver: number): { handle: number; end: number } | null {
  try {
    const r = new BitReader(objects, { version: ver, startBit: at * 8 });
    const size = r.MS();
    if (size < 4) return null;
    if (ver >= 24) r.UMC();
    const end = r.pos / 8 + size;
    if (end + 2 > objects.length) return null;
    if (ver < 24) r.BS();
    else if (r.BB() > 1) r.RS();
    else r.RC();
    if (ver >= 15 && ver < 24) r.RL();
    const head = r.RC();
    if (head >> 4 !== 0 || head === 0 || head > 8) return null;
    r.pos -= 8;
    return { handle: r.H(), end };
  } catch (error) {
    if (error instanceof DataError) return null;
    throw error;
  }
}
