/// The compression of R2004, R2010, R2013 and R2018 files: runs of literal bytes, and matches copied from
/// what came out before.

import { DataError } from '../bits/reader';

/// The decompressed bytes, `size` of them. Data that breaks off or names bytes before the first gives what
/// came out until then, in a shorter array.
export function decompress(source: Uint8Array, start: number, end: number, size: number): Uint8Array {
  // a byte of input gives at most 255 of output: a false size takes no more memory than that
  let out = new Uint8Array(Math.min(size, (end - start) * 16 + 64));
  let from = start;
  let to = 0;

  const next = () => {
    if (from >= end) throw new DataError('compressed data breaks off');
    return source[from++];
  };
  /// A count that goes on for as long as its bytes are zero.
  const long = (first: number) => {
    let count = first;
    let byte = next();
    for (; !byte; byte = next()) count += 0xff;
    return count + byte;
  };
  const room = (count: number) => {
    if (to + count <= out.length) return;
    if (to + count > size) throw new DataError('compressed data runs over');
    const wider = new Uint8Array(Math.min(size, Math.max(to + count, out.length * 2)));
    wider.set(out.subarray(0, to));
    out = wider;
  };
  const literal = (count: number) => {
    if (from + count > end) throw new DataError('compressed data breaks off');
    room(count);
    for (let i = 0; i < count; i++) out[to++] = source[from++];
  };
  /// A run of literals where the next byte announces one.
  const run = () => {
    if (from >= end || source[from] >= 0x10) return;
    const byte = next();
    literal((byte || long(0x0f)) + 3);
  };

  try {
    run();
    for (;;) {
      const code = next();
      if (code === 0x11) break;
      let length: number;
      let offset: number;
      let literals: number;
      if (code >= 0x40) {
        length = (code >> 4) - 1;
        offset = (next() << 2) | ((code >> 2) & 3);
        literals = code & 3;
      } else {
        if (code >= 0x21) length = code - 0x1e;
        else if (code === 0x20) length = longLength() + 0x21;
        else if (code >= 0x10) length = code & 7 ? (code & 7) + 2 : longLength() + 9;
        else throw new DataError('no such compression code');
        const low = next();
        offset = (low >> 2) | (next() << 6);
        if (code < 0x20) offset += 0x3fff + (code & 8 ? 0x4000 : 0);
        literals = low & 3;
      }
      let back = to - offset - 1;
      if (back < 0) throw new DataError('a match before the first byte');
      room(length);
      for (const stop = to + length; to < stop; ) out[to++] = out[back++];
      if (literals) literal(literals);
      else run();
    }
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
  }
  return out.subarray(0, to);

  function longLength(): number {
    const byte = next();
    return byte || long(0xff);
  }
}
