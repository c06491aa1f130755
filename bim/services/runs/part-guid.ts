/// GlobalIds of a run's parts. They follow from the run's own, so that everybody who replays one change in a shared
/// session makes the same elements.

import type { ModelWriter } from '../../write/writer';

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

/// The first one that the model does not hold yet.
export function partGuid(w: ModelWriter, run: string): string {
  for (let n = 0; ; n++) {
    const guid = derived(run, n);
    if (!w.index.withGuid(guid).length) return guid;
  }
}

function derived(run: string, n: number): string {
  let text = '';
  for (let word = 0; word < 5; word++) {
    let hash = 0x811c9dc5 ^ (word * 0x9e3779b1);
    for (const letter of `${run}/${n}`) hash = Math.imul(hash ^ letter.charCodeAt(0), 0x01000193);
    hash ^= hash >>> 15;
    hash = Math.imul(hash, 0x2c1b3c6d) ^ (hash >>> 12);
    for (let i = 0; i < 5; i++, hash >>>= 6) text += DIGITS[hash & 63];
  }
  return String(text.charCodeAt(0) % 4) + text.slice(1, 22); // 128 bits: the first digit holds two
}
