/// The key exchange: from a short secret that both ends know to keys that nobody else can have, the relay between
/// them included. It is SPAKE2 over edwards25519 (RFC 9382 gives its two fixed points), followed by a confirmation
/// from each side. Who guesses a secret has one try for each exchange, and learns nothing but that it was wrong.

import { ed25519 } from '@noble/curves/ed25519.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256, sha512 } from '@noble/hashes/sha2.js';
import { hexToBytes } from '@noble/hashes/utils.js';
import { joinBytes } from '../../../base/bytes';
import { CONFIRMS, IDENTITY, LABEL } from '../protocol';
import { derive, KeyError, sealedSession, type SealedSession } from './sealed';

const { Point } = ed25519;
type Element = InstanceType<typeof Point>;
const ORDER = Point.Fn.ORDER;

export const FIXED = {
  M: 'd048032c6ea0b6d697ddc2e86bda85a33adac920f1bf18e1b0c6d166a5cecdaf',
  N: 'd3bfb518f44f3430f29d0c92af503865a1ed3281dc69b35dd868ba85f886c4ab',
} as const;
const point = (hex: string) => Point.fromBytes(hexToBytes(hex));

const JOINER = 0x41;
const HOST = 0x42;
const MESSAGE = 33; // bytes: the role, then a point

export interface HandshakeOptions {
  rng?: (length: number) => Uint8Array; // for the secret scalar
}

export type Secret = Uint8Array | string;

const text = new TextEncoder();
const bytesOf = (secret: Secret) => (typeof secret === 'string' ? text.encode(secret) : secret);
const platformRandom = (length: number) => crypto.getRandomValues(new Uint8Array(length));

/// 64 bytes as a scalar: so many that no value is likelier than another.
function scalar(bytes: Uint8Array): bigint {
  let value = 0n;
  for (const byte of bytes.toReversed()) value = (value << 8n) | BigInt(byte);
  return value % ORDER;
}

interface Side {
  role: typeof JOINER | typeof HOST;
  secret: Uint8Array;
  context: string;
  own: bigint; // secret scalar
  password: bigint;
  message: Uint8Array;
}

function startSide(role: Side['role'], given: Secret, context: string, { rng = platformRandom }: HandshakeOptions = {}): Side {
  const secret = bytesOf(given);
  const password = scalar(sha512(joinBytes([text.encode(LABEL.password), secret])));
  let own = 0n;
  while (own === 0n) own = scalar(rng(64));
  const element = Point.BASE.multiply(own).add(times(point(role === JOINER ? FIXED.M : FIXED.N), password));
  return { role, secret, context, own, password, message: joinBytes([Uint8Array.of(role), element.toBytes()]) };
}

const times = (base: Element, by: bigint): Element => (by === 0n ? Point.ZERO : base.multiply(by));

/// The other side's element. One outside the group of prime order could give parts of the secret away.
function elementOf(message: unknown, role: number): Element {
  if (!(message instanceof Uint8Array) || message.length !== MESSAGE || message[0] !== role) throw new KeyError('bad_message');
  let element: Element;
  try {
    element = Point.fromBytes(message.subarray(1));
  } catch {
    throw new KeyError('bad_message');
  }
  if (element.is0() || !element.isTorsionFree()) throw new KeyError('bad_message');
  return element;
}

/// The shared key, the same for both sides when they know the same secret.
function spakeFinish({ role, secret, context, own, password, message }: Side, other: Uint8Array): Uint8Array {
  const element = elementOf(other, role === JOINER ? HOST : JOINER);
  const unmasked = element.add(times(point(role === JOINER ? FIXED.N : FIXED.M), (ORDER - password) % ORDER));
  const shared = times(unmasked, own);
  const [joiner, host] = role === JOINER ? [message, other] : [other, message];
  const identity = (who: string) => sha256(text.encode(context + who));
  return sha256(joinBytes([sha256(secret), identity(IDENTITY.joiner), identity(IDENTITY.host), joiner.subarray(1), host.subarray(1), shared.toBytes()]));
}

function confirmation(shared: Uint8Array, role: 'joiner' | 'host', joiner: Uint8Array, host: Uint8Array): Uint8Array {
  const key = derive(shared, role === 'joiner' ? LABEL.confirmJoiner : LABEL.confirmHost);
  return hmac(sha256, key, joinBytes([text.encode(CONFIRMS[role]), joiner, host]));
}

/// Takes as long for a wrong value as for the right one.
function same(given: unknown, wanted: Uint8Array): boolean {
  if (!(given instanceof Uint8Array) || given.length !== wanted.length) return false;
  return wanted.reduce((differs, byte, i) => differs | (byte ^ given[i]), 0) === 0;
}

export interface JoinerHandshake {
  readonly message: Uint8Array;
  /// Takes the host's message, and gives the confirmation to send.
  receive(hostMessage: unknown): Uint8Array;
  finish(hostConfirmation: unknown): SealedSession;
}

export function joinerHandshake(secret: Secret, context: string, options?: HandshakeOptions): JoinerHandshake {
  let side: Side | null = startSide(JOINER, secret, context, options);
  let known: { shared: Uint8Array; wanted: Uint8Array } | null = null;
  return {
    message: side.message,
    receive(hostMessage) {
      if (!side || known) throw new KeyError('state');
      const shared = spakeFinish(side, hostMessage as Uint8Array);
      const messages = [side.message, hostMessage as Uint8Array] as const;
      known = { shared, wanted: confirmation(shared, 'host', ...messages) };
      return confirmation(shared, 'joiner', ...messages);
    },
    finish(hostConfirmation) {
      if (!known) throw new KeyError('state');
      const { shared, wanted } = known;
      side = known = null;
      if (!same(hostConfirmation, wanted)) throw new KeyError('wrong_code');
      return sealedSession(shared, 'joiner');
    },
  };
}

export interface HostHandshake {
  /// Takes the joiner's message, and gives the one to answer with.
  receive(joinerMessage: unknown, options?: HandshakeOptions): Uint8Array;
  /// One try for each exchange. The host confirms only to who has proved to know the secret.
  finish(joinerConfirmation: unknown): { confirm: Uint8Array; session: SealedSession };
}

export function hostHandshake(secret: Secret, context: string): HostHandshake {
  let state: 'new' | 'received' | 'done' = 'new';
  let known: { shared: Uint8Array; wanted: Uint8Array; confirm: Uint8Array } | null = null;
  return {
    receive(joinerMessage, options) {
      if (state !== 'new') throw new KeyError('state');
      elementOf(joinerMessage, JOINER);
      state = 'received';
      const side = startSide(HOST, secret, context, options);
      const shared = spakeFinish(side, joinerMessage as Uint8Array);
      const messages = [joinerMessage as Uint8Array, side.message] as const;
      known = { shared, wanted: confirmation(shared, 'joiner', ...messages), confirm: confirmation(shared, 'host', ...messages) };
      return side.message;
    },
    finish(joinerConfirmation) {
      if (state !== 'received' || !known) throw new KeyError('state');
      state = 'done';
      const { shared, wanted, confirm } = known;
      known = null;
      if (!same(joinerConfirmation, wanted)) throw new KeyError('wrong_code');
      return { confirm, session: sealedSession(shared, 'host') };
    },
  };
}
