/// The error-correcting code of R2007 files: blocks of 255 bytes, `k` of data and the rest parity. As a
/// polynomial, parity byte j is the coefficient of x^j and data byte i that of x^(nk + i).

export interface RsCode {
  k: number; // data bytes in a block
  nk: number; // parity bytes in a block
  field: Field;
  roots: Uint8Array[]; // products with α^1 … α^nk, by factor
  parity: (data: Uint8Array, at?: number) => Uint8Array;
}

interface Field {
  exp: Uint8Array; // twice over, so that sums of two logarithms need no remainder
  log: Uint8Array;
}

function makeField(polynomial: number): Field {
  const [exp, log] = [new Uint8Array(512), new Uint8Array(256)];
  for (let i = 0, x = 1; i < 255; i++) {
    exp[i] = exp[i + 255] = x;
    log[x] = i;
    x = x & 0x80 ? (x << 1) ^ polynomial : x << 1;
  }
  return { exp, log };
}

const times = ({ exp, log }: Field, a: number, b: number) => (a && b ? exp[log[a] + log[b]] : 0);

/// An encoder giving the `nk` parity bytes of the 255 - `nk` data bytes from `at` on.
export function rsEncoder(polynomial: number, nk: number): (data: Uint8Array, at?: number) => Uint8Array {
  const field = makeField(polynomial);
  let generator = [1]; // lowest degree first: the product of (x - α^i) for i from 1 to nk
  for (let i = 1; i <= nk; i++) {
    const next = new Array<number>(generator.length + 1).fill(0);
    generator.forEach((c, j) => {
      next[j] ^= times(field, c, field.exp[i]);
      next[j + 1] ^= c;
    });
    generator = next;
  }
  const products = generator.slice(0, nk).map((c) => Uint8Array.from({ length: 256 }, (_, x) => times(field, c, x)));
  return (data, at = 0) => {
    const rest = new Uint8Array(nk);
    for (let i = at + 254 - nk; i >= at; i--) {
      const feedback = data[i] ^ rest[nk - 1];
      for (let j = nk - 1; j > 0; j--) rest[j] = rest[j - 1] ^ products[j][feedback];
      rest[0] = products[0][feedback];
    }
    return rest;
  };
}

function code(polynomial: number, k: number): RsCode {
  const [nk, field] = [255 - k, makeField(polynomial)];
  const roots = Array.from({ length: nk }, (_, i) => Uint8Array.from({ length: 256 }, (_, x) => times(field, x, field.exp[i + 1])));
  return { k, nk, field, roots, parity: rsEncoder(polynomial, nk) };
}

/// Of the file header, the page map and the section map.
export const RS_SYS = code(0x169, 239);
/// Of the data pages.
export const RS_DATA = code(0x11d, 251);

/// The data bytes of `count` interleaved blocks (byte i of block b lies at start + i·count + b), joined and
/// corrected. `statistics` counts the blocks that were mended and those beyond it.
export function deinterleave(
  bytes: Uint8Array,
  start: number,
  count: number,
  code: RsCode,
  statistics: { bad: number; corrected: number } = { bad: 0, corrected: 0 },
): Uint8Array {
  const out = new Uint8Array(count * code.k);
  const block = new Uint8Array(255);
  for (let b = 0; b < count; b++) {
    for (let i = 0, at = start + b; i < 255; i++, at += count) block[i] = bytes[at];
    const mended = correct(block, code);
    if (mended < 0) statistics.bad++;
    else statistics.corrected += mended;
    out.set(block.subarray(0, code.k), b * code.k);
  }
  return out;
}

/// Corrects a block of 255 bytes in place. Gives the number of bytes changed, or -1 for more errors than the
/// code can mend.
export function correct(block: Uint8Array, { k, nk, field, roots }: RsCode): number {
  const { exp, log } = field;
  // the block's value at each root: all 0 when nothing is wrong
  const syndromes = new Uint8Array(nk);
  let wrong = 0;
  for (let i = 0; i < nk; i++) {
    const times = roots[i];
    let sum = 0;
    for (let j = k - 1; j >= 0; j--) sum = times[sum] ^ block[j];
    for (let j = 254; j >= k; j--) sum = times[sum] ^ block[j];
    wrong |= syndromes[i] = sum;
  }
  if (!wrong) return 0;

  // Berlekamp and Massey: the shortest recurrence that makes the syndromes; its roots tell the places
  let locator = [1];
  let last = [1];
  let [errors, gap, lastSum] = [0, 1, 1];
  for (let n = 0; n < nk; n++) {
    let sum = syndromes[n];
    for (let i = 1; i <= errors; i++) sum ^= times(field, locator[i] ?? 0, syndromes[n - i]);
    if (!sum) {
      gap++;
      continue;
    }
    const factor = exp[log[sum] + 255 - log[lastSum]];
    const next = locator.slice();
    last.forEach((c, i) => (next[i + gap] = (next[i + gap] ?? 0) ^ times(field, factor, c)));
    if (2 * errors <= n) {
      [last, lastSum, errors, gap] = [locator, sum, n + 1 - errors, 1];
    } else gap++;
    locator = Array.from(next, (c) => c ?? 0);
  }
  if (errors > nk / 2) return -1;

  // Forney: the error at x^p is Ω(X⁻¹) / Λ'(X⁻¹) with X = α^p, Ω = S·Λ mod x^nk
  const evaluator = Array.from({ length: nk }, (_, n) => locator.reduce((sum, c, i) => (i <= n ? sum ^ times(field, c, syndromes[n - i]) : sum), 0));
  const at = (polynomial: readonly number[], power: number) => polynomial.reduce((sum, c, i) => (c ? sum ^ exp[(log[c] + i * power) % 255] : sum), 0);
  const slope = locator.map((c, i) => (i % 2 ? c : 0)).slice(1);
  const mended: [place: number, error: number][] = [];
  for (let degree = 0; degree < 255; degree++) {
    const inverse = (255 - degree) % 255;
    if (at(locator, inverse)) continue;
    const [top, bottom] = [at(evaluator, inverse), at(slope, inverse)];
    if (!bottom) return -1;
    mended.push([degree < nk ? k + degree : degree - nk, top ? exp[log[top] + 255 - log[bottom]] : 0]);
  }
  if (mended.length !== errors) return -1;
  for (const [place, error] of mended) block[place] ^= error;
  return errors;
}
