/// The binary format's coding of lists of whole numbers: each is told by its difference to the one before, most
/// of which are one and the same small number. First that difference (32 bits), then two bits for each number
/// that say how its difference is told (0 the common one, 1 in 8 bits, 2 in 16, 3 in 32), then those that are told.

import { packChunks } from './lz4';

const PAUSE = 1 << 15; // numbers between two steps

export function* encodeInts(values: ArrayLike<number>, table: Int32Array): Generator<void, Uint8Array> {
  const { length } = values;
  const common = yield* commonDifference(values);
  const codes = 4;
  const out = new Uint8Array(codes + ((length + 3) >> 2) + 4 * length);
  new DataView(out.buffer).setInt32(0, common, true);
  let to = codes + ((length + 3) >> 2);
  let before = 0;
  for (let i = 0; i < length; i++) {
    if (i % PAUSE === PAUSE - 1) yield;
    const difference = (values[i] - before) | 0;
    before = values[i];
    if (difference === common) continue;
    const code = difference === (difference << 24) >> 24 ? 1 : difference === (difference << 16) >> 16 ? 2 : 3;
    out[codes + (i >> 2)] |= code << (2 * (i & 3));
    out[to++] = difference;
    if (code > 1) out[to++] = difference >> 8;
    if (code > 2) {
      out[to++] = difference >> 16;
      out[to++] = difference >> 24;
    }
  }
  return yield* packChunks(out.subarray(0, to), table);
}

/// The difference that most neighbours have, among the small ones.
function* commonDifference(values: ArrayLike<number>): Generator<void, number> {
  const counts = new Uint32Array(256);
  let before = 0;
  for (let i = 0; i < values.length; i++) {
    if (i % PAUSE === PAUSE - 1) yield;
    const difference = (values[i] - before) | 0;
    before = values[i];
    if (difference >= -128 && difference < 128) counts[difference + 128]++;
  }
  let most = 129;
  for (let i = 0; i < 256; i++) if (counts[i] > counts[most]) most = i;
  return most - 128;
}
