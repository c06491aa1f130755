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
