/// Files that belong to documents of a model and travel beside it in a package, such as a warranty as PDF. They are told
/// apart by their digests: two different files may have one name.

import { unzipSync } from 'fflate';
import { sha256 } from '../../base/sha256';

export const MAX_FILE = 100 * 1024 * 1024; // bytes
export const BESIDE = 'handover/'; // their folder in a package

const files = new Map<string, Uint8Array>();

export function keepFile(bytes: Uint8Array): string {
  const digest = sha256(bytes);
  files.set(digest, bytes);
  return digest;
}

export const keptFile = (digest: string): Uint8Array | undefined => files.get(digest);

/// Takes over the files of a package that was opened. One that does not read is left out, and its document says so.
export function adoptFiles(zip: Uint8Array): number {
  try {
    const found = unzipSync(zip, { filter: ({ name, originalSize }) => name.startsWith(BESIDE) && !name.endsWith('/') && !name.includes('..') && originalSize <= MAX_FILE });
    for (const bytes of Object.values(found)) keepFile(bytes);
    return Object.keys(found).length;
  } catch {
    return 0; // the model itself may read all the same
  }
}
