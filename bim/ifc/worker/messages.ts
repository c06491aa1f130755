/// What the page and the reading workers say to each other.

import type { ScanIndex } from '../step';
import type { PieceGroup } from './meshing';

export type ToWorker =
  | { kind: 'scan'; id: number; bytes: Uint8Array; giveBack: boolean }
  | { kind: 'open'; id: number; bytes: Uint8Array; index: ScanIndex; coordination: number[] }
  | { kind: 'mesh'; id: number; from: number; to: number }
  | { kind: 'close' };

export type FromWorker =
  | { kind: 'scanned'; id: number; index: ScanIndex; bytes?: Uint8Array }
  | { kind: 'opened'; id: number; products: number }
  | { kind: 'meshed'; id: number; group: PieceGroup }
  | { kind: 'failed'; id: number; why: string };

/// The typed arrays of a scan that can move between threads; shared ones stay where they are.
export function buffersOf(...arrays: ArrayBufferView[]): ArrayBuffer[] {
  return arrays.map((array) => array.buffer).filter((buffer): buffer is ArrayBuffer => buffer instanceof ArrayBuffer);
}
