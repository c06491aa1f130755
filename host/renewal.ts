/// Lets windows that are open go on with the next host. Each start has a secret of its own, so the windows of an
/// earlier one are strangers to it. But they hold a key from back then, which the record of that start has too, and
/// each side proves to the other that it knows the key without ever sending it: another program that takes the port
/// meanwhile learns nothing, and can't stand between the two, because the proofs name the address.

import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';

/// What a window says first, and then in answer to the host's challenge.
export type RenewalRequest = { id: string; nonce: string } | { id: string; challenge: string; answer: string };

export interface WindowKey {
  id: string;
  key: string;
}

const MOST_KEYS = 8; // of starts that lie behind: a laptop may sleep through several
const MOST_CHALLENGES = 200;

export function createRenewal(earlier: readonly string[] = []) {
  const own = randomBytes(32).toString('base64url');
  const keys = [own, ...earlier].slice(0, MOST_KEYS);
  const byId = new Map(keys.map((key) => [idOf(key), key]));
  const challenges = new Set<string>(); // each is answered once
  const sign = (key: string, who: string, origin: string, nonce: string) => createHmac('sha256', Buffer.from(key, 'base64url')).update(`${who} ${origin} ${nonce}`).digest('base64url');

  return {
    keys: keys as readonly string[],
    /// For a window that has shown the secret.
    windowKey: { id: idOf(own), key: own } satisfies WindowKey,

    /// Null refuses; true lets the window have the present secret.
    answer(request: unknown, origin: string): { proof: string; challenge: string } | true | null {
      const { id, nonce, challenge, answer } = (typeof request === 'object' && request !== null ? request : {}) as Record<string, unknown>;
      const key = typeof id === 'string' ? byId.get(id) : undefined;
      if (!key) return null;
      if (typeof nonce === 'string' && nonce.length >= 16 && nonce.length <= 100) {
        const made = randomBytes(24).toString('base64url');
        challenges.add(made);
        if (challenges.size > MOST_CHALLENGES) challenges.delete(challenges.values().next().value!);
        return { proof: sign(key, 'host', origin, nonce), challenge: made };
      }
      if (typeof challenge !== 'string' || typeof answer !== 'string' || !challenges.delete(challenge)) return null;
      const [given, wanted] = [answer, sign(key, 'window', origin, challenge)].map((text) => Buffer.from(text));
      return given.length === wanted.length && timingSafeEqual(given, wanted) ? true : null;
    },
  };
}

const idOf = (key: string): string => createHash('sha256').update(`window ${key}`).digest('hex').slice(0, 16);
