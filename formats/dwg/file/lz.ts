/// The compression of R2004, R2010, R2013 and R2018 files: runs of literal bytes, and matches copied from
/// what came out before.

/// The decompressed bytes, `size` of them. Data that breaks off or refers to bytes before the first gives what
/// came out until then, in a shorter array.
export function decompress(source: Uint8Array, start: number, end: number, size: number): Uint8Array {
  // a byte of input gives at most 255 of output: a false size takes no more memory than that
  const out = new Uint8Array(Math.min(size, (end - start) * 255));
  let from = start;
  let to = 0;
  let literals = -1; // how many follow; -1 where the next byte tells

  /// A count that goes on for as long as its bytes are zero.
  const long = (count: number): number => {
    while (from < end && !source[from]) {
      from++;
      count += 0xff;
    }
    return count + source[from++];
  };

  while (from < end) {
    if (literals < 0) {
      literals = 0;
      if (source[from] < 0x10) {
        const byte = source[from++];
        literals = (byte || long(0x0f)) + 3;
      }
    }
    if (from + literals > end || to + literals > out.length) break;
    for (const stop = to + literals; to < stop; ) out[to++] = source[from++];

    const code = source[from++];
    let length: number;
    let offset: number;
    if (code >= 0x40) {
      length = (code >> 4) - 1;
      offset = (source[from++] << 2) | ((code >> 2) & 3);
      literals = code & 3;
    } else {
      if (code === 0x11 || code < 0x10) break;
      if (code > 0x20) length = code - 0x1e;
      else {
        const short = code === 0x20 ? 0 : code & 7;
        if (short) length = short + 2;
        else {
          const byte = source[from++];
          length = (byte || long(0xff)) + (code === 0x20 ? 0x21 : 9);
        }
      }
      const low = source[from++];
      offset = (low >> 2) | (source[from++] << 6);
      if (code < 0x20) offset += 0x3fff + (code & 8 ? 0x4000 : 0);
      literals = low & 3;
    }
    literals ||= -1;
    let back = to - offset - 1;
    if (from > end || back < 0 || to + length > out.length) break;
    for (const stop = to + length; to < stop; ) out[to++] = out[back++];
  }
  return out.subarray(0, to);
}
