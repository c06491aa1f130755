/// Bytes as text for the model: hexadecimal, and base64 for long data. Drawings hold megabytes of both, so the
/// characters are written as bytes first and made text in one step.

const codes = (characters: string) => Uint8Array.from(characters, (character) => character.charCodeAt(0));
const ascii = new TextDecoder();

const DIGITS = codes('0123456789ABCDEF');
/// Both digits of each byte, to be written at once.
const PAIRS = new Uint16Array(Uint8Array.from({ length: 512 }, (_, i) => DIGITS[i % 2 ? (i >> 1) & 15 : i >> 5]).buffer);

/// Two digits for each of `count` bytes, the first of which begins at any bit.
export function hex(source: Uint8Array, from = 0, count = source.length): string {
  const pairs = new Uint16Array(count);
  const bit = from & 7;
  let at = (from - bit) / 8;
  let word = source[at];
  for (let i = 0; i < count; i++) {
    word = (word << 8) | source[++at]; // past the end counts as 0
    pairs[i] = PAIRS[(word >> (8 - bit)) & 255];
  }
  return ascii.decode(pairs);
}

const LETTERS = codes('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/');
const FILL = 61; // "="

export function base64(bytes: Uint8Array): string {
  const out = new Uint8Array(Math.ceil(bytes.length / 3) * 4);
  for (let i = 0, at = 0; i < bytes.length; i += 3) {
    const three = (bytes[i] << 16) | (bytes[i + 1] << 8) | bytes[i + 2]; // bytes past the end count as 0
    out[at++] = LETTERS[three >> 18];
    out[at++] = LETTERS[(three >> 12) & 63];
    out[at++] = i + 1 < bytes.length ? LETTERS[(three >> 6) & 63] : FILL;
    out[at++] = i + 2 < bytes.length ? LETTERS[three & 63] : FILL;
  }
  return ascii.decode(out);
}

export function fromBase64(text: string): Uint8Array {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i);
  return bytes;
}
