import { msg } from '../messages';

/// A file that cannot be read at all: no drawing, a version that is not read, or damage where nothing can be
/// followed. Its message says which.
export class UnsupportedDwg extends Error {
  override name = 'UnsupportedDwg';
}

/// Refuses a size that no file of this length can hold: a compressed byte gives at most 255.
export function checkSize(size: number, file: Uint8Array, what: string): void {
  if (!(size >= 0 && size <= file.length * 256)) throw new UnsupportedDwg(msg('wjdwg.open.size', { what }));
}
