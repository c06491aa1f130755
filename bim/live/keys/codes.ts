/// The secrets that people pass on: the code that one reads out, and the end of an invite link.

import { CONTEXT } from '../protocol';
import { fromB64url, toB64url } from './base64url';

const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'; // without those that look like others
const TAG_LENGTH = 2;
const CODE_LENGTH = 7;

export interface PairingCode {
  tag: string; // names the code at the host
  secret: string;
  context: string;
}

/// A code as people type it: in any case, with blanks and dashes, "o" for 0 and "i" or "l" for 1.
export function parseCode(typed: string): PairingCode | null {
  const code = typed.toUpperCase().replace(/[\s-]/g, '').replaceAll('O', '0').replace(/[IL]/g, '1');
  if (code.length !== CODE_LENGTH || [...code].some((letter) => !LETTERS.includes(letter))) return null;
  const tag = code.slice(0, TAG_LENGTH);
  return { tag, secret: code.slice(TAG_LENGTH), context: CONTEXT.code + tag };
}

/// The secret bytes of an invite link, from what follows its "#".
export function parseLinkSecret(fragment: string): Uint8Array | null {
  const bytes = fromB64url(fragment.replace(/^#/, ''));
  return bytes && bytes.length >= 16 && bytes.length <= 32 ? bytes : null;
}

const random = (length: number) => crypto.getRandomValues(new Uint8Array(length));
const letters = (length: number) => Array.from(random(length), (byte) => LETTERS[byte & 31]).join('');

export const newCode = (): string => letters(CODE_LENGTH);
export const newRoom = (): string => letters(8);
export const newLinkSecret = (): string => toB64url(random(24));
