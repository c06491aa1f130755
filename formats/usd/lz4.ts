/// LZ4 block compression, as its published block format lays it out: sequences of literals and of matches with
/// what stands up to 64 KB before. The binary format wraps every table in it.


const SHORTEST = 4; // bytes of a match
const LAST_LITERALS = 5; // a block ends with literals
const LAST_MATCH = 12; // no match begins closer to the end
const FARTHEST = 65_535;
const PAUSE = 1 << 15; // bytes between two steps

/// What the compressor remembers while it works. One serves many blocks, but only one at a time.
export const lz4Table = (): Int32Array => new Int32Array(1 << 16);

/// The compressed block behind one byte that says that it is a single one.
export function* packChunks(source: Uint8Array, table: Int32Array): Generator<void, Uint8Array> {
  const { length } = source;
  const out = new Uint8Array(2 + length + Math.ceil(length / 255) + 16);
  let to = 1;

  const run = (more: number) => {
    for (; more >= 255; more -= 255) out[to++] = 255;
    out[to++] = more;
  };
  const write = (from: number, end: number, offset: number, match: number) => {
    const literals = end - from;
    out[to++] = (Math.min(literals, 15) << 4) | (match ? Math.min(match - SHORTEST, 15) : 0);
    if (literals >= 15) run(literals - 15);
    if (literals < 32) for (let at = from; at < end; at++) out[to++] = source[at];
    else {
      out.set(source.subarray(from, end), to);
      to += literals;
    }
    if (!match) return;
    out[to++] = offset & 255;
    out[to++] = offset >> 8;
    if (match - SHORTEST >= 15) run(match - SHORTEST - 15);
  };

  // a small block needs, and has to clear, only a small table
  const bits = Math.min(16, Math.max(8, 32 - Math.clz32(length)));
  table.fill(0, 0, 1 << bits);
  let literalsFrom = 0;
  let at = 0;
  let misses = 0;
  let pause = PAUSE;
  while (at < length - LAST_MATCH) {
    if (at > pause) {
      pause = at + PAUSE;
      yield;
    }
    const four = source[at] | (source[at + 1] << 8) | (source[at + 2] << 16) | (source[at + 3] << 24);
    const slot = Math.imul(four, 0x9e3779b1) >>> (32 - bits);
    const before = table[slot] - 1;
    table[slot] = at + 1;
    if (
      before < 0 || at - before > FARTHEST ||
      source[before] !== source[at] || source[before + 1] !== source[at + 1] || source[before + 2] !== source[at + 2] || source[before + 3] !== source[at + 3]
    ) {
      at += 1 + (misses++ >> 6); // hurries over what doesn't repeat
      continue;
    }
    misses = 0;
    const most = length - LAST_LITERALS - at;
    let match = SHORTEST;
    while (match < most && source[before + match] === source[at + match]) match++;
    write(literalsFrom, at, at - before, match);
    at += match;
    literalsFrom = at;
  }
  write(literalsFrom, length, 0, 0);
  return out.slice(0, to);
}
