/// The checksums of R2007 files. All of them take the bytes of a group of eight in one fixed order, and begin from
/// a seed made of the data's length. A 64-bit number is [low, high].

export type Long = readonly [low: number, high: number];

const ORDER = [6, 7, 4, 5, 2, 3, 0, 1];
/// How the last, shorter group is taken.
const TAILS = [[], [0], [0, 1], [0, 1, 2], [2, 3, 0, 1], [2, 3, 0, 1, 4], [2, 3, 0, 1, 4, 5], [2, 3, 0, 1, 4, 5, 6]];

function inOrder(data: Uint8Array): Uint8Array {
  const out = new Uint8Array(data.length);
  const whole = data.length - (data.length % 8);
  for (let at = 0; at < whole; at += 8) for (let i = 0; i < 8; i++) out[at + i] = data[at + ORDER[i]];
  TAILS[data.length - whole].forEach((place, i) => (out[whole + i] = data[whole + place]));
  return out;
}

/// Remainders of each byte by a polynomial, as [low, high] words; `mirrored` has the lowest bit first.
function remainders(polynomial: bigint, mirrored: boolean): Uint32Array {
  const table = new Uint32Array(512);
  for (let byte = 0; byte < 256; byte++) {
    let value = mirrored ? BigInt(byte) : BigInt(byte) << 56n;
    for (let i = 0; i < 8; i++) {
      const out = mirrored ? value & 1n : value >> 63n;
      value = mirrored ? value >> 1n : BigInt.asUintN(64, value << 1n);
      if (out) value ^= polynomial;
    }
    table[byte * 2] = Number(value & 0xffffffffn);
    table[byte * 2 + 1] = Number(value >> 32n);
  }
  return table;
}

const NORMAL = remainders(0x42f0e1eba9ea3693n, false);
const MIRRORED = remainders(0x95ac9329ac4bc9b5n, true);

const [FACTOR, STEP] = [0x343fdn, 0x269ec3n];
const words = (value: bigint): [number, number] => [Number(value & 0xffffffffn) | 0, Number(BigInt.asUintN(64, value) >> 32n) | 0];

/// Of pages and maps.
export function crc64(data: Uint8Array): Long {
  const first = BigInt(data.length) * FACTOR + STEP;
  let [low, high] = words(~BigInt.asUintN(64, first | (first * (FACTOR << 32n) + (STEP << 32n))));
  for (const byte of inOrder(data)) {
    const at = ((low ^ byte) & 255) * 2;
    low = ((low >>> 8) | (high << 24)) ^ MIRRORED[at];
    high = (high >>> 8) ^ MIRRORED[at + 1];
  }
  return [low >>> 0, high >>> 0];
}

/// Of the file header.
export function headerCrc64(data: Uint8Array): Long {
  const first = BigInt(data.length) * FACTOR + STEP;
  let [low, high] = words(~(first * ((1n << 32n) + FACTOR) + BigInt(data.length) + STEP));
  for (const byte of inOrder(data)) {
    const at = ((high >>> 24) ^ byte) * 2;
    high = ((high << 8) | (low >>> 24)) ^ NORMAL[at + 1];
    low = (low << 8) ^ NORMAL[at];
  }
  return [~low >>> 0, ~high >>> 0];
}

/// Of a page's data before it is compressed: two running sums.
export function pageSum(data: Uint8Array): number {
  const seed = Number(BigInt.asUintN(32, BigInt(data.length) * FACTOR + STEP));
  let [a, b] = [seed & 0xffff, seed >>> 16];
  for (const byte of inOrder(data)) {
    a = (a + byte) % 0xfff1;
    b = (b + a) % 0xfff1;
  }
  return b * 0x10000 + a;
}
