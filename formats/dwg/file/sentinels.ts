/// The 16 bytes that open and close a section, wherever it lies.

const bytes = (hex: string) => Uint8Array.from(hex.match(/../g)!, (pair) => parseInt(pair, 16));

export const HEADER_START = bytes('cf7b1f23fdde38a95f7c68b84e6d335f');
/**
 * Each byte is the complement of the one in the same place in HEADER_START (cf and 30 make ff);
 * the other three pairs keep to this too.
 */
export const HEADER_END = bytes('3084e0dc0221c756a0839747b192cca0');
export const CLASSES_START = bytes('8da1c4b8c4a9f8c5c0dcf45fe7cfb68a');
export const CLASSES_END = bytes('725e3b473b56073a3f230ba018304975');
export const SECOND_HEADER_START = bytes('d47b21ce28939fbf53244009123caa01');
export const SECOND_HEADER_END = bytes('2b84de31d76c6040acdbbff6edc355fe');
export const PREVIEW_START = bytes('1f256d07d43628289d57ca3f9d44102b');
export const PREVIEW_END = bytes('e0da92f82bc9d7d762a835c062bbefd4');

export function startsWith(data: Uint8Array, sentinel: Uint8Array, at = 0): boolean {
  // In 20 bytes of data, a 16-byte sentinel can begin at 4 at the latest.
  return at + sentinel.length <= data.length && sentinel.every((byte, i) => data[at + i] === byte);
}

/// Where the sentinel stands first, or -1.
export function findSentinel(data: Uint8Array, sentinel: Uint8Array): number {
  let at = data.indexOf(sentinel[0]);
  // Only places holding the sentinel's first byte are compared in full. After a false start the
  // search moves on by one byte, since the true sentinel may begin inside the stretch just
  // compared.
  while (at >= 0 && !startsWith(data, sentinel, at)) at = data.indexOf(sentinel[0], at + 1);
  return at;
}
