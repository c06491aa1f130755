/// Reads the body of a large file forward, a piece of 4 MB at a time: as bytes, or line by line.

import { refuse } from '../../base/refusal';
import type { CloudFile } from './cloud';

const PIECE = 4 * 1024 ** 2;
const LONGEST_LINE = 16 * 1024 ** 2; // characters; a file without lines is no text
const TURN = 10; // ms of work between two pauses

export interface Reading {
  signal?: AbortSignal;
  progress?: (fraction: number) => void;
}

export class Bytes {
  piece = new Uint8Array();
  view = new DataView(this.piece.buffer);
  at = 0; // in the piece
  private next: number; // byte of the file to fetch next

  constructor(
    private readonly file: CloudFile,
    private readonly start: number,
  ) {
    this.next = start;
  }

  left(): number {
    return this.piece.length - this.at;
  }

  /// Makes at least `n` bytes readable. False when the file ends first.
  async fill(n: number): Promise<boolean> {
    const left = this.left();
    if (left >= n) return true;
    const fetched = await bytesOf(this.file, this.next, this.next + Math.max(n - left, PIECE));
    const joined = new Uint8Array(left + fetched.length);
    joined.set(this.piece.subarray(this.at));
    joined.set(fetched, left);
    this.piece = joined;
    this.view = new DataView(joined.buffer);
    this.at = 0;
    this.next += fetched.length;
    return joined.length >= n;
  }

  /// Passes over bytes. False when that leaves the file.
  skip(n: number): boolean {
    const left = this.left();
    if (n <= left) {
      this.at += n;
      return true;
    }
    this.next += n - left;
    this.at = this.piece.length;
    return this.next <= this.file.size;
  }

  done(): number {
    return Math.min(1, (this.next - this.left() - this.start) / Math.max(1, this.file.size - this.start));
  }
}

/// Nothing where the place is none in the file.
export async function bytesOf(file: CloudFile, start: number, end: number): Promise<Uint8Array> {
  if (!(start >= 0 && start <= file.size && end >= start)) return new Uint8Array();
  return new Uint8Array(await file.slice(start, Math.min(end, file.size)).arrayBuffer());
}

/// Calls `take` with each line from a byte on, until it answers false.
export async function eachLine(file: CloudFile, start: number, take: (line: string) => boolean | void, signal?: AbortSignal, progress?: (fraction: number) => void): Promise<void> {
  const decoder = new TextDecoder();
  let held = '';
  for (let from = start; from < file.size; from += PIECE) {
    signal?.throwIfAborted();
    const end = Math.min(from + PIECE, file.size);
    const text = held + decoder.decode(await bytesOf(file, from, end), { stream: end < file.size });
    let at = 0;
    for (let stop = text.indexOf('\n'); stop >= 0; stop = text.indexOf('\n', at)) {
      const line = text.slice(at, stop > at && text.charCodeAt(stop - 1) === 13 ? stop - 1 : stop);
      at = stop + 1;
      if (take(line) === false) return;
    }
    held = text.slice(at);
    if (held.length > LONGEST_LINE) refuse('pc.broken', { name: file.name });
    if (progress) await pause(progress, (end - start) / Math.max(1, file.size - start));
  }
  if (held) take(held);
}

let turned = 0;

/// Says how far the reading is and lets the page answer, unless it just did.
export async function pause(progress: (fraction: number) => void, fraction: number): Promise<void> {
  if (performance.now() - turned < TURN) return;
  progress(Math.min(1, fraction));
  await new Promise((resolve) => setTimeout(resolve));
  turned = performance.now();
}
