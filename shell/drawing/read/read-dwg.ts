/// Reads DWG files in a worker, so that the page goes on meanwhile. Where no worker can start, the page reads
/// them itself, with the same result.

import type { Text } from '../../../base/texts';
import type { DrawingModel } from '../../../formats/dwg/model';
import type { ReadOptions } from '../../../formats/dwg/read';
import { type PackedChunk, unpack } from './model-pack';

export interface ReadDwgOptions extends ReadOptions {
  worker?: boolean; // false reads on the page
  pack?: boolean; // false sends the model as a structured copy
  onHead?: (head: DrawingHead) => void; // before the model is there
  onSlice?: (done: number) => void; // how much of the packed model has come, 0 to 1
}

/// What can be said of a drawing before its model arrives.
export interface DrawingHead {
  version: string;
  entities: number;
}

/// The texts in which the reader speaks, from the page's catalogue.
export interface WorkerStrings {
  locale: string;
  strings: Record<string, Text>;
}

export interface ReadRequest {
  id: number;
  bytes: Uint8Array;
  opts: ReadOptions;
  pack: boolean;
  words: WorkerStrings | null;
}

export type ReadReply = { id: number } & ({ head: DrawingHead } | { packed: PackedChunk } | { model: DrawingModel } | { error: string });

interface Pending {
  resolve(model: DrawingModel): void;
  reject(error: Error): void;
  bytes: Uint8Array;
  options: ReadDwgOptions;
}

let worker: Worker | null | undefined;
let state: 'idle' | 'worker' | 'main' = 'idle';
let requests = 0;
const pending = new Map<number, Pending>();

export const dwgWorkerState = (): string => state;

export async function readDwgAsync(given: Uint8Array | ArrayBuffer, options: ReadDwgOptions = {}): Promise<DrawingModel> {
  const bytes = given instanceof Uint8Array ? given : new Uint8Array(given);
  const reader = options.worker === false ? null : sharedWorker();
  if (!reader) return readHere(bytes, options);
  const { worker: _worker, pack = true, onHead: _head, onSlice: _slice, trace: _trace, ...opts } = options;
  const id = ++requests;
  const copy = bytes.slice(); // the caller's own stays usable
  return new Promise((resolve, reject) => {
    pending.set(id, { resolve, reject, bytes, options });
    reader.postMessage({ id, bytes: copy, opts, pack, words: workerStrings() } satisfies ReadRequest, [copy.buffer]);
  });
}

async function readHere(bytes: Uint8Array, { worker: _worker, pack: _pack, onHead: _head, onSlice: _slice, ...options }: ReadDwgOptions): Promise<DrawingModel> {
  state = 'main';
  const { readDwg } = await import('../../../formats/dwg/read');
  return readDwg(bytes, options);
}

function sharedWorker(): Worker | null {
  if (worker !== undefined) return worker;
  try {
    worker = new Worker(new URL('./dwg.worker.ts', import.meta.url), { type: 'module', name: 'drawings' });
    worker.onmessage = ({ data }: MessageEvent<ReadReply>) => answered(data);
    worker.onerror = (event) => {
      event.preventDefault();
      // it never started or is gone: the page reads what it still owes, and all that comes
      worker?.terminate();
      worker = null;
      const owed = [...pending.values()];
      pending.clear();
      for (const { bytes, options, resolve, reject } of owed) readHere(bytes, options).then(resolve, reject);
    };
  } catch {
    worker = null;
  }
  return worker;
}

function answered(reply: ReadReply): void {
  const waiting = pending.get(reply.id);
  if (!waiting) return;
  if ('head' in reply) {
    waiting.options.onHead?.(reply.head);
    return;
  }
  pending.delete(reply.id);
  state = 'worker';
  if ('error' in reply) {
    waiting.reject(new Error(reply.error));
    return;
  }
  const model = 'packed' in reply ? (unpack(reply.packed) as DrawingModel) : reply.model;
  waiting.options.onSlice?.(1);
  waiting.resolve(model);
}

/// Nothing when the page has no catalogue with texts of the reader; it then speaks English.
export function workerStrings(): WorkerStrings | null {
  const catalogue = (globalThis as { wjI18n?: { catalog?: () => { locale?: string; strings?: Record<string, Text> } } }).wjI18n;
  const { locale = 'en', strings = {} } = catalogue?.catalog?.() ?? {};
  const own = Object.entries(strings).filter(([key]) => key.startsWith('wjdwg.'));
  return own.length ? { locale, strings: Object.fromEntries(own) } : null;
}
