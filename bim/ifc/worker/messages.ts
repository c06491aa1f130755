/// What the page and the reading workers say to each other.

import type { LineTables } from '../model';
import type { ScanIndex } from '../step';
import type { PieceGroup } from './meshing';

/// A file that was scanned, ready to be worked on by any thread.
export interface Scanned {
  bytes: Uint8Array;
  index: ScanIndex;
  tables: LineTables;
}

/// Where memory isn't shared, the worker that scanned a file keeps it for a while and hands copies on to
/// others, so that the page never copies a large file. Every worker passes it on to half of those that wait.
export interface Handed extends Scanned {
  others: MessagePort[];
}

export type ToWorker =
  | { kind: 'scan'; id: number; bytes: Uint8Array; giveBack: boolean; share: boolean } // `share`: memory for all threads
  | { kind: 'warm'; bytes: Uint8Array } // the beginning of a file that others are scanning
  | { kind: 'open'; id: number; file: number | Scanned; others: MessagePort[] } // the file of an earlier scan, or this one
  | { kind: 'take'; id: number; from: MessagePort }
  | { kind: 'products'; id: number }
  | { kind: 'origin'; id: number }
  | { kind: 'mesh'; id: number; products: Uint32Array; coordination: number[] }
  | { kind: 'close' };

export type FromWorker =
  | { kind: 'ready'; id: 0 }
  | ({ kind: 'scanned'; id: number; bytes?: Uint8Array } & Omit<Scanned, 'bytes'>)
  | { kind: 'opened'; id: number }
  | { kind: 'products'; id: number; products: Uint32Array; elements: number }
  | { kind: 'origin'; id: number; matrix: number[] }
  | { kind: 'meshed'; id: number; group: PieceGroup }
  | { kind: 'failed'; id: number; why: string };

/// The buffers that can move between threads; shared ones stay where they are.
export function buffersOf(...arrays: (ArrayBufferView | undefined)[]): ArrayBuffer[] {
  return arrays.map((array) => array?.buffer).filter((buffer): buffer is ArrayBuffer => buffer instanceof ArrayBuffer);
}

export const arraysOf = ({ index, tables }: Omit<Scanned, 'bytes'>): (ArrayBufferView | undefined)[] => [
  index.ids,
  index.starts,
  index.ends,
  index.types,
  tables.slots,
  tables.sorted,
  tables.typeStarts,
];

type Numbers = Uint8Array | Uint16Array | Uint32Array | Int32Array;

/// The same file with every large array passed through `copy`.
export function copied({ bytes, index, tables }: Scanned, copy: <T extends Numbers>(array: T) => T): Scanned {
  const { ids, starts, ends, types } = index;
  const { slots, sorted, typeStarts } = tables;
  return {
    bytes: copy(bytes),
    index: { ...index, ids: copy(ids), starts: copy(starts), ends: copy(ends), types: copy(types) },
    tables: { ...tables, slots: slots && copy(slots), sorted: copy(sorted), typeStarts: copy(typeStarts) },
  };
}

/// The array where every thread can read it.
export function shared<T extends Numbers>(array: T): T {
  if (!(array.buffer instanceof ArrayBuffer)) return array;
  const make = array.constructor as new (buffer: SharedArrayBuffer) => T;
  const out = new make(new SharedArrayBuffer(array.byteLength));
  out.set(array);
  return out;
}
