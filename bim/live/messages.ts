/// The messages of a live session. An envelope has a tag and a body; what comes in is read member by member, since
/// the other end may be anybody who got hold of an invite.

import { pack, type Packed, unpack } from '../../formats/msgpack/msgpack';
import type { Op, TouchedItem } from './operations';

export type Body = Readonly<Record<string, unknown>>;

export interface Envelope {
  t: string;
  b: Body;
}

export const packed = (t: string, b: object = {}): Uint8Array => pack({ t, b } as unknown as Packed);

/// Throws when the bytes are no envelope.
export function readEnvelope(bytes: Uint8Array): Envelope {
  const { t, b } = record(unpack(bytes));
  if (typeof t !== 'string') throw new Error('live: a message without a tag');
  return { t, b: record(b) };
}

const record = (value: unknown): Body => (typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Uint8Array) ? (value as Body) : {});

export const whole = (value: unknown): number => (Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : 0);
export const bytesOf = (value: unknown): Uint8Array => (value instanceof Uint8Array ? value : new Uint8Array());
export const recordOf = record;

const LONGEST_TEXT = 200;

/// A name or a label as it can be shown: one line, without marks that turn the text round.
export function plain(value: unknown, most = LONGEST_TEXT): string {
  // eslint-disable-next-line no-control-regex
  return typeof value === 'string' ? value.replace(/[\s\p{Cc}\p{Cf}]+/gu, ' ').trim().slice(0, most) : '';
}

export type Role = 'host' | 'editor' | 'viewer';

export interface Peer {
  c: number;
  name: string;
  role: Role;
  state: 'here' | 'gone' | 'removed';
}

export interface Commit {
  q: number; // its place in the order that holds for everybody
  c: number; // who made it
  n: number; // which edit of theirs
  label: string;
  ops: Op[];
  touched: TouchedItem[];
}

export type RefusalReason = 'held' | 'changed' | 'deleted' | 'invalid' | 'flood' | 'role';

export interface EditRefusal {
  n: number;
  reason: string; // a RefusalReason; a newer host may know others
  by: number; // who was first, or 0
  byName: string;
}

/// Keys of what somebody works on, as far as they are some.
export const keysOf = (value: unknown, most: number): string[] => (Array.isArray(value) ? value.slice(0, most).filter((key): key is string => typeof key === 'string' && key.length <= 40) : []);

/// What a client may need to come back after a lost connection.
export interface Rejoin {
  secret: Uint8Array;
  context: string;
  kid: string;
}
