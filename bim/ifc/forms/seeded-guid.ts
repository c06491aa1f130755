/// GlobalIds made from a text: the same text always gives the same one, so that what is written again keeps
/// its identity.

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

/// 22 characters from the cyrb128 hash of the seed.
export function guid(seed: string): string {
  let [a, b, c, d] = [1779033703, 3144134277, 1013904242, 2773480762];
  for (let i = 0; i < seed.length; i++) {
    const k = seed.charCodeAt(i);
    a = b ^ Math.imul(a ^ k, 597399067);
    b = c ^ Math.imul(b ^ k, 2869860233);
    c = d ^ Math.imul(c ^ k, 951274213);
    d = a ^ Math.imul(d ^ k, 2716044179);
  }
  a = Math.imul(c ^ (a >>> 18), 597399067);
  b = Math.imul(d ^ (b >>> 22), 2869860233);
  c = Math.imul(a ^ (c >>> 17), 951274213);
  d = Math.imul(b ^ (d >>> 19), 2716044179);
  a ^= b ^ c ^ d;
  b ^= a;
  c ^= a;
  d ^= a;
  let bits = [a, b, c, d].reduce((all, word) => (all << 32n) | BigInt(word >>> 0), 0n);
  // the standard's form keeps 2 bits in the first character; here they are the lowest
  const first = ALPHABET[Number(bits & 3n)];
  bits >>= 2n;
  let rest = '';
  for (let i = 0; i < 21; i++, bits >>= 6n) rest = ALPHABET[Number(bits & 63n)] + rest;
  return first + rest;
}
