/// Reads a point cloud file in a worker, so that the page stays fluent. Cancelling ends the worker.

import { Refusal } from '../../base/refusal';
import type { CloudInfo, LoadedCloud, LoadOptions } from '../../formats/clouds/cloud';

export interface OpenedCloud {
  info: CloudInfo;
  cloud: LoadedCloud;
}

export interface ReadJob {
  file: File;
  budget?: number;
}

/**
 * Progress may come many times; one of the other three ends the job.
 */
export type ReadAnswer =
  | { progress: number }
  | { done: OpenedCloud }
  | { refused: { key: string; fill?: Record<string, unknown> } }
  | { failed: string };

export function openCloudFile(file: File, { budget, signal, progress }: LoadOptions = {}): Promise<OpenedCloud> {
  return new Promise((resolve, reject) => {
    // A signal that is already aborted fires no event, so the worker would run on to its end.
    if (signal?.aborted) return reject(signal.reason);
    const worker = new Worker(new URL('./read-cloud.worker.ts', import.meta.url), { type: 'module' });
    // Runs before the promise settles on each way out, so that neither the worker nor the listener
    // on a longer-lived signal stays behind.
    const end = () => {
      worker.terminate();
      signal?.removeEventListener('abort', stop);
    };
    const stop = () => {
      end();
      reject(signal!.reason);
    };
    signal?.addEventListener('abort', stop);
    worker.onmessage = ({ data }: MessageEvent<ReadAnswer>) => {
      if ('progress' in data) return progress?.(data.progress);
      end();
      // A refusal crosses over as key and fill and is made anew here, so that callers can still
      // tell it from a failure by its class.
      if ('done' in data) resolve(data.done);
      else reject('refused' in data ? new Refusal(data.refused.key, data.refused.fill) : new Error(data.failed));
    };
    worker.onerror = (event) => {
      end();
      reject(new Error(event.message || 'The reader of point clouds did not start.'));
    };
    worker.postMessage({ file, budget } satisfies ReadJob);
  });
}
