/// Calls the fix-up engine from the page: each call has a worker of its own, so that it can be stopped at any
/// moment. Where none can be started, the page does the work itself.

import { perform, type FixAnswer, type FixMessage, type FixResult } from './fixups';

/// Why a call gave no result, by the code of its text.
export class FixFailure extends Error {
  constructor(
    readonly code: string,
    readonly why = '',
  ) {
    super(why || code);
  }
}

export interface CallOptions {
  progress: (done: number) => void;
  stop: AbortSignal;
}

export async function callFixups(message: FixMessage, { progress, stop }: CallOptions): Promise<FixResult> {
  // copies go, so that the caller's own bytes stay for the next call
  const files = message.files.map(({ name, bytes }) => ({ name, bytes: bytes.slice() }));
  let worker: Worker;
  try {
    worker = new Worker(new URL('./fixups.worker.ts', import.meta.url), { type: 'module' });
  } catch {
    return perform({ ...message, files });
  }
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<FixAnswer>) => {
        if ('progress' in data) progress(data.progress);
        else if ('result' in data) resolve(data.result);
        else reject(new FixFailure(data.error));
      };
      worker.onerror = ({ message: why }) => reject(new FixFailure('fixup.unreadable', why ?? ''));
      stop.addEventListener('abort', () => reject(new FixFailure('cancelled')), { once: true });
      worker.postMessage({ ...message, files }, files.map(({ bytes }) => bytes.buffer));
    });
  } finally {
    worker.terminate();
  }
}
