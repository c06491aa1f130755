/// The compression of R2007 files: literal runs and matches as in the other versions, coded otherwise, and
/// with the bytes of a literal run shuffled in groups.

/// Decompresses into `size` bytes. Data that breaks off leaves zeros.
export function decompress2007(source: Uint8Array, start: number, end: number, size: number): Uint8Array {
  const out = new Uint8Array(size);
  let from = start;
  let to = 0;
  let code = source[from++];
  let length = 0; // of the next literal run, where the code before it told
  if (code >> 4 === 2) {
    from += 2;
    length = source[from++] & 7;
  }
  while (from < end) {
    if (!length) {
      length = code + 8;
      if (length === 0x17) {
        let more = source[from++];
        length += more;
        if (more === 0xff) {
          do {
            more = source[from++] | (source[from++] << 8);
            length += more;
          } while (more === 0xffff);
        }
      }
    }
    if (from + length > end || to + length > size) break;
    unshuffle(source, from, out, to, length);
    from += length;
    to += length;
    length = 0;
    if (from >= end) break;
    code = source[from++];
    for (;;) {
      let match: number;
      let offset: number;
      switch (code >> 4) {
        case 0:
          match = (code & 15) + 0x13;
          offset = source[from++];
          code = source[from++];
          match += (code >> 3) & 0x10;
          offset += ((code & 0x78) << 5) + 1;
          break;
        case 1:
          match = (code & 15) + 3;
          offset = source[from++];
          code = source[from++];
          offset += ((code & 0xf8) << 5) + 1;
          break;
        case 2:
          offset = source[from++];
          offset |= source[from++] << 8;
          match = code & 7;
          if (code & 8) {
            offset++;
            match += source[from++] << 3;
            code = source[from++];
            match += ((code & 0xf8) << 8) + 0x100;
          } else {
            code = source[from++];
            match += code & 0xf8;
          }
          break;
        default:
          match = code >> 4;
          offset = code & 15;
          code = source[from++];
          offset += ((code & 0xf8) << 1) + 1;
      }
      if (from > end || offset > to || to + match > size) return out;
      for (const stop = to + match; to < stop; to++) out[to] = out[to - offset];
      length = code & 7;
      if (length || from >= end) break;
      code = source[from++];
      if (code >> 4 === 0) break;
      if (code >> 4 === 15) code &= 15;
    }
  }
  return out;
}

/// Groups in the order in which they come out, each [place in the run, length], for runs of 0 to 31 bytes;
/// groups of 2 and 3 come out backwards. Longer runs are taken 32 bytes at a time, last 8 first.
const GROUPS: readonly (readonly [from: number, length: number])[][] = [
  [],
  [[0, 1]],
  [[0, 2]],
  [[0, 3]],
  [[0, 4]],
  [[4, 1], [0, 4]],
  [[5, 1], [1, 4], [0, 1]],
  [[5, 2], [1, 4], [0, 1]],
  [[0, 8]],
  [[8, 1], [0, 8]],
  [[9, 1], [1, 8], [0, 1]],
  [[9, 2], [1, 8], [0, 1]],
  [[8, 4], [0, 8]],
  [[12, 1], [8, 4], [0, 8]],
  [[13, 1], [9, 4], [1, 8], [0, 1]],
  [[13, 2], [9, 4], [1, 8], [0, 1]],
  [[8, 8], [0, 8]],
  [[9, 8], [8, 1], [0, 8]],
  [[17, 1], [9, 8], [1, 8], [0, 1]],
  [[16, 3], [8, 8], [0, 8]],
  [[16, 4], [8, 8], [0, 8]],
  [[20, 1], [16, 4], [8, 8], [0, 8]],
  [[20, 2], [16, 4], [8, 8], [0, 8]],
  [[20, 3], [16, 4], [8, 8], [0, 8]],
  [[16, 8], [8, 8], [0, 8]],
  [[17, 8], [16, 1], [8, 8], [0, 8]],
  [[25, 1], [17, 8], [16, 1], [8, 8], [0, 8]],
  [[25, 2], [17, 8], [16, 1], [8, 8], [0, 8]],
  [[24, 4], [16, 8], [8, 8], [0, 8]],
  [[28, 1], [24, 4], [16, 8], [8, 8], [0, 8]],
  [[28, 2], [24, 4], [16, 8], [8, 8], [0, 8]],
  [[30, 1], [26, 4], [18, 8], [10, 8], [2, 8], [0, 2]],
];

export function unshuffle(source: ArrayLike<number>, from: number, out: Uint8Array | Uint32Array, to: number, length: number): void {
  for (; length >= 32; length -= 32, from += 32) {
    for (let group = 24; group >= 0; group -= 8) for (let i = 0; i < 8; i++) out[to++] = source[from + group + i];
  }
  for (const [place, count] of GROUPS[length]) {
    const backwards = count === 2 || count === 3;
    for (let i = 0; i < count; i++) out[to++] = source[from + place + (backwards ? count - 1 - i : i)];
  }
}
