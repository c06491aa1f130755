import { msg } from '../messages';

/// A file that cannot be read at all: no drawing, a version that is not read, or damage where nothing can be
/// followed. Its message says which.
export class UnsupportedDwg extends Error {
  override name = 'UnsupportedDwg';
}

/// Refuses a map of pages or sections that is too large for a file of this length: every page it names takes
/// more room in the file than in the map.
export function checkSize(size: number, file: Uint8Array, what: string): void {
  if (!(size >= 0 && size <= file.length + 0x10000)) throw new UnsupportedDwg(msg('wjdwg.open.size', { what }));
}

/// How much all sections of a file may take together once they are decompressed. Real drawings are stored in a
/// half to a tenth of it; only a file made to do harm gets near this.
export const roomFor = (file: Uint8Array): number => file.length * 64 + 0x100000;
