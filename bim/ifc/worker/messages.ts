/// What the page and the reading workers say to each other.

import type { ScanIndex } from '../step';
import type { PieceGroup } from './meshing';

export interface Scanned {
  bytes: Uint8Array;
  index: ScanIndex;
}

/// The worker that scanned a file keeps it for a while, and hands copies on to other workers, so that the
/// page never copies a large file. Every worker passes it on to half of those that still wait.
export interface Handed extends Scanned {
  others: MessagePort[];
}

export type ToWorker =
  | { kind: 'scan'; id: number; bytes: Uint8Array; giveBack: boolean }
  | { kind: 'open'; id: number; file: number | Scanned; others: MessagePort[] } // the file of an earlier scan, or this one
  | { kind: 'take'; id: number; from: MessagePort }
  | { kind: 'origin'; id: number }
  | { kind: 'mesh'; id: number; from: number; to: number; coordination: number[] }
  | { kind: 'close' };

export type FromWorker =
  | { kind: 'ready'; id: 0 }
  | { kind: 'scanned'; id: number; index: ScanIndex; bytes?: Uint8Array }
  | { kind: 'opened'; id: number; products: number }
  | { kind: 'origin'; id: number; matrix: number[] }
  | { kind: 'meshed'; id: number; group: PieceGroup }
  | { kind: 'failed'; id: number; why: string };

/// The typed arrays of a scan that can move between threads; shared ones stay where they are.
export function buffersOf(...arrays: ArrayBufferView[]): ArrayBuffer[] {
  return arrays.map((array) => array.buffer).filter((buffer): buffer is ArrayBuffer => buffer instanceof ArrayBuffer);
}

export const arraysOf = ({ ids, starts, ends, types }: ScanIndex): ArrayBufferView[] => [ids, starts, ends, types];
