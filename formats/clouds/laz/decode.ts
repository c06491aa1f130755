/// Reads the points of LAZ files: LAS whose point records are compressed, chunk by chunk. Each chunk begins with
/// a whole record; what follows is what the points differ by from those before them.

import type { CloudFile } from '../cloud';
import { makeCoders, lazItems } from './items';
import { LAZ_VLR, lazChunkTable, readLazVlr, type LazChunk, type LazSetup } from './layout';
import { PcError } from './pc-error';
import { ArithmeticDecoder } from './range-coder';

export interface LazPlace {
  format: number; // point data record format
  length: number; // bytes of one record
  points: number;
  start: number; // byte where the point data begin
  vlrs: number; // byte where the variable-length records begin
}

export interface ScanOptions {
  signal?: AbortSignal;
  step?: (fraction: number) => Promise<void>;
}

const BATCH = 8192; // records given at once; some milliseconds of work
const BATCH_BYTES = 4 * 1024 ** 2;

/// Gives every record in the order of the file, some thousands at a time; the bytes are only good during the call.
/// The answer is how many there were.
export async function scanLazChunks(
  file: CloudFile,
  las: LazPlace,
  records: (bytes: Uint8Array, count: number) => void,
  { signal, step }: ScanOptions = {},
): Promise<number> {
  const { length, points } = las;
  const setup = await readSetup(file, las);
  const batch = new Uint8Array(Math.min(BATCH, points, Math.floor(BATCH_BYTES / length)) * length);
  let read = 0;
  for await (const { bytes, chunk, ended } of chunksOf(file, las, setup)) {
    const work = unpackChunk(bytes, setup, chunk.points, batch, length);
    for (let next = work.next(); ; next = work.next()) {
      signal?.throwIfAborted();
      if (next.done) {
        ended(next.value);
        break;
      }
      records(batch, next.value);
      read += next.value;
      await step?.(read / points);
    }
  }
  return read;
}

async function readSetup(file: CloudFile, { format, length, start, vlrs }: LazPlace): Promise<LazSetup> {
  const expected = lazItems(format, length);
  const bytes = new Uint8Array(await file.slice(vlrs, start).arrayBuffer());
  const view = new DataView(bytes.buffer);
  for (let at = 0; at + 54 <= bytes.length; ) {
    const end = at + 54 + view.getUint16(at + 20, true);
    const user = String.fromCharCode(...bytes.subarray(at + 2, at + 18)).split('\0')[0];
    if (user === LAZ_VLR.user && view.getUint16(at + 18, true) === LAZ_VLR.id) {
      const setup = readLazVlr(bytes.subarray(at + 54, end));
      // the items must fill the record, or the coders would write beyond it
      if (setup.items.reduce((sum, item) => sum + item.size, 0) !== length || setup.items.some(({ type }, k) => type !== expected[k]?.type)) {
        throw new PcError('laz_header');
      }
      return setup;
    }
    at = end;
  }
  throw new PcError('laz_header');
}

interface ReadChunk {
  bytes: Uint8Array;
  chunk: LazChunk;
  /// Told how many bytes the points took.
  ended(used: number): void;
}

/// By the table, or one behind the other where there is none: a chunk then ends where its last point does.
async function* chunksOf(file: CloudFile, { start, points, length }: LazPlace, { chunkSize }: LazSetup): AsyncGenerator<ReadChunk> {
  const load = async ({ at, size }: LazChunk) => new Uint8Array(await file.slice(at, Math.min(at + size, file.size)).arrayBuffer());
  const table = await lazChunkTable(file, start, points, chunkSize);
  let done = 0;
  const checked = (size: number, then: (used: number) => void) => (used: number) => {
    if (used > size) throw new PcError('laz_cut', { points: done });
    then(used);
  };
  for (const chunk of table ?? []) {
    yield { bytes: await load(chunk), chunk, ended: checked(chunk.size, () => (done += chunk.points)) };
  }
  if (table) return;
  let at = start + (chunkSize === Infinity ? 0 : 8);
  while (done < points) {
    const here = Math.min(chunkSize, points - done);
    const chunk = { at, points: here, size: Math.min(file.size - at, here * length * 2 + 1024) }; // coding never doubles a record
    const bytes = await load(chunk);
    yield {
      bytes,
      chunk,
      ended: checked(bytes.length, (used) => {
        at += used;
        done += here;
      }),
    };
  }
}

/// Fills the batch again and again; gives how many records it holds each time, and the bytes used in the end.
export function* unpackChunk(bytes: Uint8Array, { items }: Pick<LazSetup, 'items'>, points: number, batch: Uint8Array, length: number): Generator<number, number> {
  if (bytes.length < length) return Infinity;
  batch.set(bytes.subarray(0, length));
  const coders = makeCoders(items, bytes);
  const decoder = new ArithmeticDecoder(bytes, length);
  const room = Math.floor(batch.length / length);
  let held = 1;
  for (let left = points - 1; left > 0; left--) {
    if (held === room) {
      yield held;
      held = 0;
      if (decoder.at > bytes.length) return Infinity;
    }
    const at = held++ * length;
    for (const coder of coders) coder.read(decoder, batch, at);
  }
  if (decoder.at > bytes.length) return Infinity;
  yield held;
  return decoder.at;
}
