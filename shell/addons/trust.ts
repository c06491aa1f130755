/// Whether a package is what its maker signed. The public keys that count are part of the application.

import { isRecord } from '../../base/tool-dispatcher';
import { type AddonPackage, canonical, fromBase64, packageDigest, utf8 } from './package-file';

/// Ed25519 public keys by their ids, 32 bytes in base64.
export const TRUSTED_KEYS: Readonly<Record<string, string>> = {
  'suite-2026': 'G9fR+gy5KO09XBVFoa+oytDShtoFsf29wZ8JwT85M/s=',
};

export type TrustFault = 'unsigned' | 'key' | 'manifest' | 'files' | 'signature';
export type Verified = { ok: true; reason: '' } | { ok: false; reason: TrustFault };

/**
 * The checks run in the order in which `TrustFault` lists the faults, and the first that fails
 * gives the reason. An unexpected error doesn't reach the caller: it counts as a bad signature.
 */
export async function verifyPackage({ manifest, files, signature }: AddonPackage, { keys = TRUSTED_KEYS } = {}): Promise<Verified> {
  const no = (reason: TrustFault): Verified => ({ ok: false, reason });
  try {
    if (signature?.alg !== 'Ed25519' || typeof signature.sig !== 'string' || !signature.sig) return no('unsigned');
    // `hasOwn` keeps names such as `constructor`, which plain objects inherit, from passing as key
    // ids.
    if (typeof signature.key !== 'string' || !Object.hasOwn(keys, signature.key)) return no('key');
    // The manifest comes twice, parsed and as the bytes of `addon.json`; the two must say the same
    // before the digest is made.
    if (!sameManifest(files['addon.json'], manifest)) return no('manifest');
    let digest: string;
    try {
      digest = await packageDigest({ manifest, files });
    } catch (error) {
      return no(isRecord(error) && error.code === 'files' ? 'files' : 'signature');
    }
    const key = fromBase64(keys[signature.key]);
    const sig = fromBase64(signature.sig);
    // The signature is checked against the digest as text, not against the package's own bytes.
    return key && sig && (await ed25519Verify(key, sig, utf8(digest))) ? { ok: true, reason: '' } : no('signature');
  } catch {
    return no('signature');
  }
}

function sameManifest(bytes: Uint8Array | undefined, manifest: unknown): boolean {
  try {
    return !!bytes && canonical(JSON.parse(new TextDecoder().decode(bytes))) === canonical(manifest);
  } catch {
    return false;
  }
}

/// Whether this page's platform verifies Ed25519; unknown until it was tried.
let platform: boolean | undefined;

export async function ed25519Verify(key: Uint8Array, signature: Uint8Array, message: Uint8Array): Promise<boolean> {
  if (key.length !== 32 || signature.length !== 64) return false;
  if (platform !== false) {
    try {
      const imported = await crypto.subtle.importKey('raw', key as BufferSource, { name: 'Ed25519' }, false, ['verify']);
      const good = await crypto.subtle.verify({ name: 'Ed25519' }, imported, signature as BufferSource, message as BufferSource);
      // Set for a false answer too: only a throw hints that the platform may lack the algorithm.
      platform = true;
      return good;
    } catch {
      if (platform) return false; // it works, so this key is bad
      // The first throw may come from a bad key as well, but the check below then decides, so the
      // answer doesn't hang on the cause.
      platform = false;
    }
  }
  return verifyEd25519(key, signature, message);
}

/// The check of RFC 8032, 5.1.7, without the cofactor: S·B = R + k·A.
export async function verifyEd25519(key: Uint8Array, signature: Uint8Array, message: Uint8Array): Promise<boolean> {
  const [{ ed25519 }, { sha512 }] = await Promise.all([import('@noble/curves/ed25519.js'), import('@noble/hashes/sha2.js')]);
  const { Point } = ed25519;
  const order = Point.Fn.ORDER;
  // The last byte counts most: bytes 1, 2 give 2 · 256 + 1 = 513.
  const little = (bytes: Uint8Array) => bytes.reduceRight((value, byte) => (value << 8n) | BigInt(byte), 0n);
  const half = signature.subarray(0, 32);
  const s = little(signature.subarray(32));
  // S plus the order would satisfy the same equation, so without this line one signature would
  // have a second form.
  if (s >= order) return false;
  try {
    const a = Point.fromBytes(key);
    const r = Point.fromBytes(half);
    const k = little(sha512(new Uint8Array([...half, ...key, ...message]))) % order;
    // Zero factors are handled apart: S = 0 gives the neutral point, and k = 0 leaves R alone on
    // the right.
    const left = s ? Point.BASE.multiplyUnsafe(s) : Point.ZERO;
    return left.equals(k ? r.add(a.multiplyUnsafe(k)) : r);
  } catch {
    return false; // one of them is no point of the curve
  }
}
