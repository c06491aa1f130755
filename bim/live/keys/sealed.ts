/// Sealed frames. After the key exchange each direction of a connection has a key, an epoch and a counter, from
/// which every frame's nonce and header are made. A frame opens only in its turn: one that was changed, repeated,
/// left out or put before another does not.

import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { joinBytes } from '../../../base/bytes';
import { DIRECTION, FRAME, LABEL, LONGEST_ENVELOPE, LONGEST_PIECE, PROTOCOL } from '../protocol';
import { toB64url } from './base64url';

export type KeyFault = 'bad_message' | 'state' | 'wrong_code' | 'exhausted';

/// What goes wrong between two ends that don't trust each other yet.
export class KeyError extends Error {
  override name = 'KeyError';
  constructor(readonly code: KeyFault) {
    super(`live keys: ${code}`);
  }
}

const text = new TextEncoder();

export const derive = (key: Uint8Array, label: string): Uint8Array => hkdf(sha256, key, undefined, text.encode(label), 32);

const LAST_EPOCH = 255;
const HEADER = 11; // bytes
const TAG_BYTES = 16;
const FRAMES_OF_EPOCH = 1n << 24n;

/// The sending or the receiving end of one direction.
export class Direction {
  epoch = 0;
  counter = 0n; // of the next frame

  constructor(
    public key: Uint8Array,
    readonly dir: number,
  ) {}

  nonce(): Uint8Array {
    const nonce = new Uint8Array(12);
    nonce[0] = this.dir;
    nonce[1] = this.epoch;
    new DataView(nonce.buffer).setBigUint64(4, this.counter);
    return nonce;
  }

  header(kind: number): Uint8Array {
    const header = new Uint8Array(HEADER);
    header[0] = PROTOCOL;
    header[1] = kind;
    header[2] = this.epoch;
    new DataView(header.buffer).setBigUint64(3, this.counter);
    return header;
  }

  /// Moves on to a key from which the old one can't be worked out.
  next(): void {
    if (this.epoch === LAST_EPOCH) throw new KeyError('exhausted');
    const key = derive(this.key, LABEL.epoch);
    this.key.fill(0);
    this.key = key;
    this.epoch++;
    this.counter = 0n;
  }

  /// For trying a frame: nothing that happens to it changes this one.
  copy(): Direction {
    const copy = new Direction(this.key.slice(), this.dir);
    copy.epoch = this.epoch;
    copy.counter = this.counter;
    return copy;
  }
}

export interface Opened {
  kind: number;
  body: Uint8Array;
}

/// One end of a sealed connection.
export class SealedSession {
  private parts: Uint8Array[] = []; // of an envelope that is still arriving
  private partsLength = 0;

  constructor(
    private readonly key: Uint8Array,
    private readonly sending: Direction,
    private receiving: Direction,
  ) {}

  /// An envelope's frames: one, or several when it is long.
  seal(envelope: Uint8Array): Uint8Array[] {
    const frames: Uint8Array[] = [];
    let at = 0;
    for (; envelope.length - at > LONGEST_PIECE; at += LONGEST_PIECE) frames.push(this.frame(FRAME.part, envelope.subarray(at, at + LONGEST_PIECE)));
    frames.push(this.frame(FRAME.data, envelope.subarray(at)));
    return frames;
  }

  private frame(kind: number, body: Uint8Array): Uint8Array {
    const { sending } = this;
    if (sending.counter === FRAMES_OF_EPOCH) sending.next();
    const header = sending.header(kind);
    const sealed = chacha20poly1305(sending.key, sending.nonce(), header).encrypt(body);
    sending.counter++;
    const frame = new Uint8Array(HEADER + sealed.length);
    frame.set(header);
    frame.set(sealed, HEADER);
    return frame;
  }

  /// Throws when a frame is not the next one of the other end. Kinds other than data are this layer's own.
  open(frame: Uint8Array): Opened {
    if (frame.length < HEADER + TAG_BYTES) throw new KeyError('bad_message');
    const header = frame.subarray(0, HEADER);
    let direction = this.receiving;
    if (header[2] === direction.epoch + 1 && direction.counter > 0n) {
      direction = direction.copy();
      direction.next();
    }
    const kind = header[1];
    if (!direction.header(kind).every((byte, i) => byte === header[i])) throw new KeyError('bad_message');
    let body: Uint8Array = chacha20poly1305(direction.key, direction.nonce(), header).decrypt(frame.subarray(HEADER));
    direction.counter++;
    this.receiving = direction;
    if (kind === FRAME.part) {
      this.partsLength += body.length;
      if (this.partsLength > LONGEST_ENVELOPE) throw new KeyError('bad_message');
      this.parts.push(body);
      return { kind, body: new Uint8Array() };
    }
    if (kind === FRAME.data && this.parts.length) {
      body = joinBytes([...this.parts, body]);
      this.parts = [];
      this.partsLength = 0;
    }
    return { kind, body };
  }

  /// A value that only the two ends of this connection know, one for each label.
  exporter(label: string): Uint8Array {
    return derive(this.key, LABEL.exported + label);
  }
}

export function sealedSession(shared: Uint8Array, role: 'joiner' | 'host'): SealedSession {
  const fromJoiner = new Direction(derive(shared, LABEL.joinerFrames), DIRECTION.joinerToHost);
  const fromHost = new Direction(derive(shared, LABEL.hostFrames), DIRECTION.hostToJoiner);
  const [sending, receiving] = role === 'joiner' ? [fromJoiner, fromHost] : [fromHost, fromJoiner];
  return new SealedSession(derive(shared, LABEL.resume), sending, receiving);
}

/// What a sign-in is asked to be signed for, so that it counts on this connection only.
export const assertionAudience = (session: SealedSession): string => toB64url(session.exporter('audience'));
