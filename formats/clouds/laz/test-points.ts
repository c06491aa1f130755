/// Point records as a scanner flying over a slope gives them, and LAZ files of them, for tests.

import { randomFrom } from '../../../base/random';
import { LazChunkWriter } from './encode';
import type { LazPlace } from './decode';
import { LAZ_VLR, lazVlrPayload } from './layout';

/**
 * The seed comes from count and format, so the same arguments give the same bytes.
 */
export function scanRecords(format: number, length: number, count: number): Buffer {
  const random = randomFrom(count + format);
  const bytes = Buffer.alloc(count * length);
  // Where the colour begins: behind 20 bytes, or behind 28 when the time of 8 bytes comes first. 0
  // stands for none.
  const colour = format >= 2 ? (format === 3 ? 28 : 20) : 0;
  let x = 5_000_000;
  let time = 300_000_000.25;
  let returns = 1;
  let nth = 1;
  for (let k = 0; k < count; k++) {
    const at = k * length;
    // A pulse with three returns gives three records, nth 1 to 3, with the same x and pulse time.
    // Then the next pulse begins.
    if (nth++ >= returns) {
      nth = 1;
      returns = random() < 0.2 ? 2 + Math.floor(random() * 4) : 1;
      x += Math.round(300 + random() * 40);
      time += k % 997 === 0 ? 1234.5 : 1e-5;
    }
    // A new scan line begins after 400 points, with a jump back in x.
    if (k % 400 === 0) x -= 120_000;
    bytes.writeInt32LE(x, at);
    bytes.writeInt32LE(-7_000_000 + Math.floor(k / 400) * 290 + Math.round(random() * 30), at + 4);
    bytes.writeInt32LE(Math.round(x / 40 + random() * 20 + (returns - nth) * 3000), at + 8);
    bytes.writeUInt16LE(Math.round(900 / nth + random() * 90), at + 12);
    // Return 2 of 3 gives 2 | 24 = 26; the bit 64 turns with every scan line.
    bytes[at + 14] = nth | (returns << 3) | (Math.floor(k / 400) % 2 ? 64 : 0);
    bytes[at + 15] = nth < returns ? 5 : 2;
    bytes[at + 16] = Math.round((k % 400) / 12) - 16;
    bytes[at + 17] = k % 5000 === 0 ? 9 : 3;
    bytes.writeUInt16LE(k < count / 2 ? 11 : 65_000, at + 18);
    if (format & 1) bytes.writeDoubleLE(k % 61 === 0 ? time + 0.5 : time, at + 20); // every now and then another laser
    const grey = 100 + Math.round(random() * 90);
    // Two points of three are grey, with equal channels; the third gets three random ones. Times
    // 257 puts the same byte in both halves: 100 becomes 0x6464.
    for (let c = 0; colour && c < 3; c++) bytes.writeUInt16LE((k % 3 ? grey : Math.round(random() * 255)) * 257, at + colour + 2 * c);
    // Bytes behind the fixed part of the format change at different rates, from every point to
    // every eighth.
    for (let extra = [20, 28, 26, 34][format]; extra < length; extra++) bytes[at + extra] = k >> (extra % 4);
  }
  return bytes;
}

/// A file with nothing but what a reader of the points needs: the LASzip record at byte 100, then the points.
export function lazFile(records: Uint8Array, format: number, length: number, chunkSize: number): { file: File; place: LazPlace } {
  const vlr = vlrOf(format, length, chunkSize);
  const start = 100 + vlr.length;
  const parts = [new Uint8Array(100), vlr, ...compress(records, format, length, chunkSize, start)] as Uint8Array<ArrayBuffer>[];
  return { file: new File(parts, 'a.laz'), place: { format, length, points: records.length / length, start, vlrs: 100 } };
}

/// The same cloud as a LAS 1.4 file without other records has it, compressed.
export function lazOf(las: Uint8Array<ArrayBuffer>): File {
  // A LAS 1.4 header is 375 bytes long. Slicing copies it, so the changes below leave the given
  // cloud as it was.
  const header = las.slice(0, 375);
  const view = new DataView(header.buffer);
  const format = view.getUint8(104);
  const length = view.getUint16(105, true);
  const vlr = vlrOf(format, length, 1000);
  const start = 375 + vlr.length;
  // The high bit of the format marks the points as compressed.
  view.setUint8(104, format | 128);
  // The points now begin behind the added record, and the header has to count that record.
  view.setUint32(96, start, true);
  view.setUint32(100, 1, true);
  return new File([header, vlr, ...compress(las.subarray(375), format, length, 1000, start)] as Uint8Array<ArrayBuffer>[], 'a.laz');
}

function vlrOf(format: number, length: number, chunkSize: number): Uint8Array {
  const payload = lazVlrPayload(format, length, { chunkSize });
  // The head of a variable-length record: user at byte 2, id at 18, length of the payload at 20.
  // The rest stays zero.
  const head = Buffer.alloc(54);
  head.write(LAZ_VLR.user, 2, 'latin1');
  head.writeUInt16LE(LAZ_VLR.id, 18);
  head.writeUInt16LE(payload.length, 20);
  return Buffer.concat([head, payload]);
}

function compress(records: Uint8Array, format: number, length: number, chunkSize: number, start: number): Uint8Array[] {
  const writer = new LazChunkWriter(format, length, chunkSize);
  for (let at = 0; at < records.length; at += length) writer.write(records, at);
  // The writer needs `start` because the place of the chunk table is counted from the beginning of
  // the file.
  return writer.finish(start);
}
