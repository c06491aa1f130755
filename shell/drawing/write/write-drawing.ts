/// Writes a drawing model as a DWG or DXF file in a worker, so that the page goes on meanwhile.

import type { DrawingModel } from '../../../formats/dwg/model';
import type { Preview } from '../../../formats/dwg/write/sections';
import type { WriteReport } from '../../../formats/dwg/write/write';
import { chunkBuffers, pack, type PackedChunk } from '../read/model-pack';
import { workerStrings, type WorkerStrings } from '../read/read-dwg';

export interface WriteRequest {
  model: PackedChunk;
  version: string; // of the DWG format, or "dxf"
  preview: Preview | null;
  words: WorkerStrings | null;
}

export type WriteReply = WrittenDrawing | { error: string };

export interface WrittenDrawing {
  bytes: Uint8Array;
  report: WriteReport;
}

/**
 * Each call starts a worker of its own, and the `finally` ends it whether the promise resolves,
 * fails or is aborted. An abort therefore also stops a write that is still running.
 */
export function writeDrawing(model: DrawingModel, version: string, preview: Preview | null, signal?: AbortSignal): Promise<WrittenDrawing> {
  const worker = new Worker(new URL('./write-drawing.worker.ts', import.meta.url), { type: 'module', name: 'drawing writer' });
  const written = new Promise<WrittenDrawing>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<WriteReply>) => ('error' in data ? reject(new Error(data.error)) : resolve(data));
    worker.onerror = (event) => reject(new Error(event.message || 'The worker could not start.'));
    signal?.addEventListener('abort', () => reject(signal.reason as Error));
    // Packing is done inside the promise, so an error thrown here rejects it and the worker is
    // still ended.
    const packed = pack(model);
    // The buffers in the second argument are moved to the worker, not copied. The packed model
    // must not be used on this side afterwards.
    worker.postMessage({ model: packed, version, preview, words: workerStrings() } satisfies WriteRequest, chunkBuffers(packed));
  });
  return written.finally(() => worker.terminate());
}
