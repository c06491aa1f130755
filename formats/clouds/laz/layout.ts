/// Where the chunks of a LAZ file lie. The LASzip record among the header's variable-length records tells how the
/// points are compressed. The point data begin with the place of the chunk table, which stands behind the chunks.

import type { CloudFile } from '../cloud';
import { IntegerCoder } from './integer-coder';
import { lazItems, type LazItem } from './items';
import { PcError } from './pc-error';
import { ArithmeticDecoder, ArithmeticEncoder } from './range-coder';

export const LAZ_VLR = { user: 'laszip encoded', id: 22204 } as const;

/// Points per chunk when a writer has no reason for another number.
export const CHUNK_SIZE = 50_000;

const VARIABLE = 0xffffffff; // as chunk size: the table also tells how many points each chunk has
const POINTWISE = 1; // one chunk, without a table
const CHUNKED = 2;

/// The payload of the LASzip record, for a file that is about to be written.
export function lazVlrPayload(format: number, recordLength: number, { chunkSize = CHUNK_SIZE }: { chunkSize?: number } = {}): Uint8Array {
  const items = lazItems(format, recordLength);
  const view = new DataView(new ArrayBuffer(34 + 6 * items.length));
  view.setUint16(0, CHUNKED, true);
  view.setUint8(4, 3); // version 3.4, revision 3
  view.setUint8(5, 4);
  view.setUint16(6, 3, true);
  view.setUint32(12, chunkSize, true);
  view.setBigInt64(16, -1n, true); // no special records behind the points
  view.setBigInt64(24, -1n, true);
  view.setUint16(32, items.length, true);
  for (const [i, { type, size, version }] of items.entries()) {
    for (const [k, value] of [type, size, version].entries()) view.setUint16(34 + 6 * i + 2 * k, value, true);
  }
  return new Uint8Array(view.buffer);
}

export interface LazSetup {
  items: LazItem[];
  chunkSize: number; // points; Infinity when all points are one chunk
}

export function readLazVlr(payload: Uint8Array): LazSetup {
  const view = new DataView(payload.buffer, payload.byteOffset, payload.byteLength);
  const count = payload.length >= 34 ? view.getUint16(32, true) : 0;
  if (!count || payload.length < 34 + 6 * count) throw new PcError('laz_header');
  const compressor = view.getUint16(0, true);
  const coder = view.getUint16(2, true);
  if ((compressor !== POINTWISE && compressor !== CHUNKED) || coder !== 0) throw new PcError('laz_coder', { compressor });
  const items = Array.from({ length: count }, (_, i) => {
    const [type, size, version] = [0, 2, 4].map((k) => view.getUint16(34 + 6 * i + k, true));
    return { type, size, version };
  });
  const chunkSize = view.getUint32(12, true);
  return { items, chunkSize: compressor === CHUNKED && chunkSize ? chunkSize : Infinity };
}

export interface LazChunk {
  at: number; // byte in the file
  size: number; // bytes; as many as it may at most have when there is no table
  points: number;
}

/// The chunks, by the table that the file keeps of them. Nothing when it has none, or one that can't be true.
export async function lazChunkTable(file: CloudFile, start: number, points: number, chunkSize: number): Promise<LazChunk[] | null> {
  const bytes = async (at: number, end: number) => new DataView(await file.slice(at, Math.min(end, file.size)).arrayBuffer());
  if (chunkSize === Infinity || file.size < start + 8) return null;
  let at = Number((await bytes(start, start + 8)).getBigInt64(0, true));
  if (at === -1) at = Number((await bytes(file.size - 8, file.size)).getBigInt64(0, true)); // a writer that could not go back
  if (!(at >= start + 8 && at + 8 <= file.size)) return null;

  const head = await bytes(at, at + 8);
  const count = head.getUint32(4, true);
  const variable = chunkSize === VARIABLE;
  if (head.getUint32(0, true) !== 0 || count > points || (!variable && count !== Math.ceil(points / chunkSize))) return null;
  const table = await bytes(at + 8, at + 8 + 16 * count + 16);
  const decoder = new ArithmeticDecoder(new Uint8Array(table.buffer));
  const coder = new IntegerCoder(32, 2);
  const chunks: LazChunk[] = [];
  let next = start + 8;
  let left = points;
  let lastPoints = 0;
  let lastSize = 0;
  for (let k = 0; k < count; k++) {
    if (variable) lastPoints = coder.read(decoder, lastPoints, 0);
    lastSize = coder.read(decoder, lastSize, 1);
    const here = variable ? lastPoints : Math.min(chunkSize, left);
    if (lastSize <= 0 || here <= 0 || here > left || next + lastSize > at) return null;
    chunks.push({ at: next, size: lastSize, points: here });
    next += lastSize;
    left -= here;
  }
  return left === 0 ? chunks : null;
}

/// The chunk table of chunks with these sizes, as it stands behind them.
export function writeChunkTable(sizes: readonly number[]): Uint8Array {
  const encoder = new ArithmeticEncoder();
  const coder = new IntegerCoder(32, 2);
  for (const [k, size] of sizes.entries()) coder.write(encoder, sizes[k - 1] ?? 0, size, 1);
  const coded = encoder.finish();
  const table = new Uint8Array(8 + coded.length);
  new DataView(table.buffer).setUint32(4, sizes.length, true);
  table.set(coded, 8);
  return table;
}
