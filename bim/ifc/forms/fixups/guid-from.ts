/// GlobalIds seeded by a text: a fix-up that runs twice on the same file makes the same ids.

import { idText } from '../id-text';

const PRIME = 0x100000001b3n;
const BITS = 0xffffffffffffffffn;

/// Two 64-bit FNV-1a hashes side by side, written in base 64.
export function guidFrom(seed: string): string {
  let high = 0xcbf29ce484222325n;
  let low = 0x84222325cbf29ce4n;
  for (let i = 0; i < seed.length; i++) {
    const c = BigInt(seed.charCodeAt(i));
    high = ((high ^ c) * PRIME) & BITS;
    low = ((low ^ (c + 31n)) * PRIME) & BITS;
  }
  return idText((high << 64n) | low);
}
