/*
 * Compares the project's own digest with Node's.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { sha256 } from './sha256';

test('agrees with the platform at every length around a block, and beyond', () => {
  // A rest of 55 bytes fits one tail block; 56 needs a second.
  for (const length of [0, 1, 3, 55, 56, 57, 63, 64, 65, 119, 120, 128, 5000]) {
    const bytes = Uint8Array.from({ length }, (_, i) => (i * 31 + length) & 255);
    expect(sha256(bytes)).toBe(createHash('sha256').update(bytes).digest('hex'));
  }
});
