/// 128 bits as the 22 characters of a GlobalId, the first of which holds the two highest.

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

export function idText(bits: bigint): string {
  let text = '';
  for (let i = 0; i < 22; i++, bits >>= 6n) text = ALPHABET[Number(bits & 63n)] + text;
  return text;
}

/// The GlobalId that stands for a UUID; undefined for anything else.
export function idOfUuid(uuid: string): string | undefined {
  const hex = uuid.trim().replace(/^\{|\}$/g, '').replaceAll('-', '');
  return /^[0-9a-f]{32}$/i.test(hex) ? idText(BigInt(`0x${hex}`)) : undefined;
}

/// The UUID that a GlobalId stands for; undefined for anything else.
export function uuidOf(id: string): string | undefined {
  if (!/^[0-3][\w$]{21}$/.test(id)) return undefined;
  const bits = [...id].reduce((sum, one) => (sum << 6n) | BigInt(ALPHABET.indexOf(one)), 0n);
  const hex = bits.toString(16).padStart(32, '0');
  return [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)].join('-');
}

/// A GlobalId that is always the same for the same seed: the cyrb128 hash in 22 characters.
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
