/// A sign-in that somebody shows on joining: claims of an account, signed by a sign-in service for this one
/// connection.

import { ed25519 } from '@noble/curves/ed25519.js';
import { ASSERTION } from '../protocol';
import { fromB64url } from './base64url';

export interface VerificationKey {
  kid: string;
  key: string; // 32 bytes in base64url
}

/// The sign-in services whose word counts. There is none yet: whoever runs one adds its key.
const BUILT_IN: readonly VerificationKey[] = [];

export type AssertionFault = 'format' | 'key' | 'signature' | 'expired' | 'audience';
export type Assertion = { ok: true; name: string; sub: unknown; verified: boolean; pic: unknown } | { ok: false; reason: AssertionFault };

export interface AssertionCheck {
  aud: unknown;
  now?: number; // seconds since 1970
  keys?: readonly VerificationKey[];
  skew?: number; // seconds that two clocks may differ
}

/// Never throws. The first thing that is wrong is the reason.
export function verifyAssertion(token: unknown, { aud, now = Date.now() / 1000, keys = BUILT_IN, skew = 60 }: AssertionCheck): Assertion {
  const refuse = (reason: AssertionFault): Assertion => ({ ok: false, reason });
  const [, body, signed] = /^v1\.([\w-]{20,2000})\.([\w-]{86})$/.exec(typeof token === 'string' ? token : '') ?? [];
  const claims = body && claimsIn(fromB64url(body));
  const signature = signed && fromB64url(signed);
  if (!claims || !signature || claims.v !== 1 || typeof claims.name !== 'string') return refuse('format');
  const known = keys.find(({ kid }) => kid === claims.kid);
  const key = known && fromB64url(known.key);
  if (key?.length !== 32) return refuse('key');
  if (!verifies(signature, ASSERTION + body, key)) return refuse('signature');
  if (!(Number(claims.exp) + skew > now && Number(claims.iat) - skew <= now)) return refuse('expired');
  if (typeof aud !== 'string' || claims.aud !== aud) return refuse('audience');
  return { ok: true, name: claims.name, sub: claims.sub, verified: claims.verified === true, pic: claims.pic ?? null };
}

function claimsIn(bytes: Uint8Array | null): Record<string, unknown> | null {
  try {
    const claims: unknown = bytes && JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    return typeof claims === 'object' && claims !== null && !Array.isArray(claims) ? (claims as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}

function verifies(signature: Uint8Array, message: string, key: Uint8Array): boolean {
  try {
    // the strict rule of RFC 8032
    return ed25519.verify(signature, new TextEncoder().encode(message), key, { zip215: false });
  } catch {
    return false;
  }
}
