/// The model on its way to somebody: cut into pieces that are packed and opened each by itself, so that the first
/// travel while the last are made. In a page workers do it, and the windows of both ends stay usable meanwhile.

import { readBytes } from '../../base/bytes';

export const PIECE = 2 << 20; // bytes of the file
const SMALL = 65_536; // bytes that are not worth packing

export interface InPieces {
  enc: '' | 'deflate';
  size: number; // bytes of the whole
  pieces: (() => Promise<Uint8Array>)[]; // to be taken one after the other
}

export function inPieces(bytes: Uint8Array): InPieces {
  const enc = bytes.length > SMALL && typeof CompressionStream === 'function' ? 'deflate' : '';
  const of = Math.max(1, Math.ceil(bytes.length / PIECE));
  const made: Promise<Uint8Array>[] = [];
  let left: Uint8Array | null = bytes;
  const makeTo = (end: number) => {
    while (left && made.length < end) {
      const piece = left.slice(made.length * PIECE, (made.length + 1) * PIECE);
      made.push(enc ? pack('deflate', piece) : Promise.resolve(piece));
      if (made.length === of) left = null;
    }
  };
  const pieces = Array.from({ length: of }, (_, i) => () => {
    // every hand has its next piece waiting
    makeTo(Math.min(of, i + 2 * HANDS));
    return made[i];
  });
  return { enc, size: bytes.length, pieces };
}

/// What has arrived of a file. Pieces are opened while the next ones are on their way.
export class Arriving {
  count = 0;
  private readonly bytes: Uint8Array;
  private readonly opened: Promise<void>[] = [];

  constructor(
    readonly size: number,
    private readonly enc: string,
  ) {
    this.bytes = new Uint8Array(size);
  }

  get of(): number {
    return Math.max(1, Math.ceil(this.size / PIECE));
  }

  add(data: Uint8Array): void {
    const at = this.count++ * PIECE;
    const length = Math.min(PIECE, this.size - at);
    const put = (piece: Uint8Array) => {
      if (piece.length !== length) throw new Error('live: a piece of the model has another size');
      this.bytes.set(piece, at);
    };
    const done = this.enc ? pack('inflate', data, length).then(put) : Promise.resolve(data).then(put);
    done.catch(() => {}); // told by whoever waits for the whole
    this.opened.push(done);
  }

  async whole(): Promise<Uint8Array> {
    await Promise.all(this.opened);
    return this.bytes;
  }
}

// ---- packing

export type Way = 'deflate' | 'inflate';

export interface PackRequest {
  way: Way;
  bytes: Uint8Array;
  most: number; // bytes that may come out
}

export type PackAnswer = { bytes: Uint8Array } | { error: string };

/// Runs bytes through the platform's packer. A few bytes can stand for very many: more than `most` throws.
export async function packHere({ way, bytes, most }: PackRequest): Promise<Uint8Array> {
  const stream = way === 'deflate' ? new CompressionStream('deflate') : new DecompressionStream('deflate');
  const writer = stream.writable.getWriter();
  // a fault comes out at the other end as well
  writer.write(bytes as Uint8Array<ArrayBuffer>).catch(() => {});
  writer.close().catch(() => {});
  const all = await readBytes(stream.readable, most);
  if (!all) throw new Error('live: a piece of the model is too large');
  return all;
}

interface Hand {
  worker: Worker;
  job: Job | null;
}

interface Job {
  request: PackRequest;
  done(bytes: Uint8Array): void;
  failed(error: Error): void;
}

const HANDS = Math.min(6, Math.max(1, (globalThis.navigator?.hardwareConcurrency ?? 2) - 1));
const STAY = 10_000; // ms that workers wait for more

const queue: Job[] = [];
let hands: Hand[] = [];
let none = typeof Worker === 'undefined' || typeof window === 'undefined'; // no worker can run here
let leaving: ReturnType<typeof setTimeout> | undefined;

function pack(way: Way, bytes: Uint8Array, most = Infinity): Promise<Uint8Array> {
  const request = { way, bytes, most };
  if (none) return packHere(request);
  return new Promise((done, failed) => {
    queue.push({ request, done, failed });
    next();
  });
}

function next(): void {
  while (queue.length) {
    const hand = hands.find(({ job }) => !job) ?? hire();
    if (!hand) break;
    hand.job = queue.shift()!;
    hand.worker.postMessage(hand.job.request);
  }
  clearTimeout(leaving);
  if (hands.every(({ job }) => !job)) leaving = setTimeout(() => hands.splice(0).forEach(({ worker }) => worker.terminate()), STAY);
}

function hire(): Hand | null {
  if (none || hands.length >= HANDS) return null;
  const hand: Hand = { worker: new Worker(new URL('./pieces.worker.ts', import.meta.url), { type: 'module', name: 'shared model' }), job: null };
  hand.worker.onmessage = ({ data }: MessageEvent<PackAnswer>) => {
    const { job } = hand;
    hand.job = null;
    if ('error' in data) job?.failed(new Error(data.error));
    else job?.done(data.bytes);
    next();
  };
  // one that can't start leaves the work to the page
  hand.worker.onerror = (event) => {
    event.preventDefault();
    none = true;
    const left = [...hands.flatMap(({ job }) => job ?? []), ...queue.splice(0)];
    for (const { worker } of hands) worker.terminate();
    hands = [];
    for (const { request, done, failed } of left) packHere(request).then(done, failed);
  };
  hands.push(hand);
  return hand;
}
