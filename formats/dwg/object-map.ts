/// The list of a drawing's objects: where the record of each handle lies. It is kept in pages of pairs, each
/// pair counted from the one before it, each page with its own checksum.

import { CRC_SEED, crc16 } from './bits/crc';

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
