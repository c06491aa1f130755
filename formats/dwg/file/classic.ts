/// The layout of R13, R14 and R2000: the file header lists where each section lies, and the sections are
/// plain parts of the file.

import { CLASSES_END, CLASSES_START, HEADER_END, HEADER_START, findSentinel, startsWith } from './sentinels';

/// By record number in the file header.
const NAMES = ['AcDb:Header', 'AcDb:Classes', 'AcDb:Handles', 'AcDb:ObjFreeSpace', 'AcDb:Template', 'AcDb:AuxHeader'];

export function readClassic(bytes: Uint8Array): Map<string, Uint8Array> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const sections = new Map([['AcDb:AcDbObjects', bytes]]);
  const count = Math.min(view.getUint32(0x15, true), NAMES.length);
  for (let i = 0, at = 0x19; i < count; i++, at += 9) {
    if (at + 9 > bytes.length) break;
    const [number, address, size] = [bytes[at], view.getUint32(at + 1, true), view.getUint32(at + 5, true)];
    if (number < NAMES.length && size > 0 && address < bytes.length) sections.set(NAMES[number], bytes.subarray(address, address + size));
  }
  // a damaged entry does not lose a section that its sentinels still mark
  restore('AcDb:Header', HEADER_START, HEADER_END);
  restore('AcDb:Classes', CLASSES_START, CLASSES_END);
  return sections;

  function restore(name: string, start: Uint8Array, end: Uint8Array): void {
    if (startsWith(sections.get(name) ?? bytes, start)) return;
    const from = findSentinel(bytes, start);
    const to = from < 0 ? -1 : findSentinel(bytes.subarray(from), end);
    if (to > 0) sections.set(name, bytes.subarray(from, from + to + end.length));
  }
}
