/// Add-ons travel as one JSON file: the manifest, every file in base64, and where it is signed, an Ed25519 signature
/// over the digest text. Reading refuses by a reason and never throws.

import { sha256 as hashHere } from '../../base/sha256';
import { isRecord } from '../../base/tool-dispatcher';
import type { AddonManifest } from './api';
import { FILE_PATH } from './manifest';

export const PACKAGE_FORMAT = 'wj-addon';
export const PACKAGE_VERSION = 1;
const PKG_FORMAT_TAG = 'wj-addon-files:1\n';
export const LIMITS = { files: 500, bytes: 32 * 1024 * 1024 };

export interface Signature {
  alg: string;
  key: string; // id of the signing key
  sig: string; // base64
}

export type PackageFiles = Record<string, Uint8Array>;

export interface AddonPackage {
  manifest: AddonManifest; // as it came: `checkManifest` says whether it is one
  files: PackageFiles;
  signature: Signature | null;
}

export type PackageRead = { ok: true; pkg: AddonPackage } | { ok: false; reason: 'format' | 'files' };

export function readPackageJson(raw: unknown): PackageRead {
  if (!isRecord(raw) || raw.format !== PACKAGE_FORMAT || raw.version !== PACKAGE_VERSION || !isRecord(raw.manifest) || !isRecord(raw.files)) return { ok: false, reason: 'format' };
  const paths = Object.keys(raw.files);
  if (!paths.length || paths.length > LIMITS.files) return { ok: false, reason: 'files' };
  const files: PackageFiles = {};
  let total = 0;
  for (const path of paths) {
    const text = raw.files[path];
    // what is too long isn't even decoded
    const bytes = FILE_PATH.test(path) && typeof text === 'string' && total + text.length * 0.75 - 2 <= LIMITS.bytes ? fromBase64(text) : null;
    if (!bytes || (total += bytes.length) > LIMITS.bytes) return { ok: false, reason: 'files' };
    files[path] = bytes;
  }
  const given = isRecord(raw.signature) ? raw.signature : null;
  const signature = given && { alg: textOf(given.alg), key: textOf(given.key), sig: textOf(given.sig) };
  return { ok: true, pkg: { manifest: raw.manifest as unknown as AddonManifest, files, signature } };
}

/// The text that is signed: what the package is, and the hash of each file in the order of their paths.
export async function packageDigest({ manifest, files }: Pick<AddonPackage, 'manifest' | 'files'>): Promise<string> {
  const paths = Object.keys(files).sort();
  const refuse = () => Object.assign(new Error('These files make no package.'), { code: 'files' });
  if (!paths.length || paths.length > LIMITS.files) throw refuse();
  const lines = [`${PACKAGE_FORMAT} ${PACKAGE_VERSION}`, `${manifest.id} ${manifest.version}`];
  let total = 0;
  for (const path of paths) {
    if (!FILE_PATH.test(path) || (total += files[path].length) > LIMITS.bytes) throw refuse();
    lines.push(`${await sha256(files[path])}  ${path}`);
  }
  return `${lines.join('\n')}\n`;
}

/// Names the exact content of a package.
export async function packageKey(files: PackageFiles): Promise<string> {
  const parts: Uint8Array[] = [utf8(PKG_FORMAT_TAG)];
  for (const path of Object.keys(files).sort()) parts.push(utf8(`${path}\0${files[path].length}\0`), files[path], utf8('\n'));
  return sha256(new Uint8Array(await new Blob(parts as BlobPart[]).arrayBuffer()));
}

/// The same text for the same values, whatever the order of their fields.
export const canonical = (value: unknown): string =>
  JSON.stringify(value, (_, each: unknown) => (isRecord(each) ? Object.fromEntries(Object.entries(each).sort(([a], [b]) => (a < b ? -1 : 1))) : each));

export const utf8 = (text: string): Uint8Array => new TextEncoder().encode(text);

/// The bytes of base64, or null when it isn't any.
export function fromBase64(text: string): Uint8Array | null {
  try {
    const binary = atob(text);
    const bytes = new Uint8Array(binary.length);
    for (let at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
    return bytes;
  } catch {
    return null;
  }
}

async function sha256(bytes: Uint8Array): Promise<string> {
  if (!globalThis.crypto?.subtle) return hashHere(bytes); // the page has no secure context
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as BufferSource));
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));
