/// Long calculations of add-ons, each in a worker of its own that ends with it.

import type { AddonJobs, JobContext } from './api';

export type ToJob = { t: 'run'; url: string; fn: string; args: unknown } | { t: 'cancel' };
export type FromJob = { t: 'progress'; f: number; detail: unknown } | { t: 'done'; value: unknown } | { t: 'error'; code: string; message: string };

const STEP = 50; // ms between two reports
const PATIENCE = 1000; // ms that a cancelled job has to give up by itself
const LONGEST = 500; // characters of a message

/// `url` gives the address of a module of the add-on.
export function makeJobs(url: (path: string) => string | null, track: (cleanUp: () => void) => () => void): AddonJobs {
  return {
    run(module, name, args, { signal, progress } = {}) {
      const address = url(module);
      if (!address) return Promise.reject(new Error(`jobs.run: there is no "${module}" in this add-on`));
      // A throw in here rejects the promise, so a signal that was aborted beforehand fails the
      // call before a worker is made.
      return new Promise((done, fail) => {
        signal?.throwIfAborted();
        const worker = new Worker(new URL('./job.worker.ts', import.meta.url), { type: 'module' });
        // Handing the ending to `track` also ends the worker when the add-on is switched off
        // during the job.
        const end = track(() => {
          worker.terminate();
          signal?.removeEventListener('abort', cancel);
          fail(fault('cancelled', 'The job was ended.')); // unless it has an end already
        });
        const cancel = () => {
          worker.postMessage({ t: 'cancel' } satisfies ToJob);
          // The worker sees the message only when its job gives the event loop a turn. An answer
          // within this second still settles the promise; after it, `end` rejects with
          // "cancelled".
          setTimeout(end, PATIENCE);
        };
        signal?.addEventListener('abort', cancel);
        worker.onerror = ({ message }) => (fail(fault('job_failed', message || 'The worker did not start.')), end());
        worker.onmessage = ({ data }: MessageEvent<FromJob>) => {
          if (data.t === 'progress') return progress?.(data.f, data.detail);
          // The promise must be settled before `end()`, which calls `fail` itself: the first call
          // counts, and later ones do nothing.
          if (data.t === 'done') done(data.value);
          else fail(fault(data.code, data.message));
          end();
        };
        // Made absolute here against the page, because an import in the worker would resolve a
        // relative address against the worker's own script.
        worker.postMessage({ t: 'run', url: new URL(address, document.baseURI).href, fn: name, args } satisfies ToJob);
      });
    },
  };
}

const fault = (code: string, message: string) => Object.assign(new Error(message), { code });

// ---- the worker's side

export function jobContext(post: (message: FromJob) => void, now: () => number = () => performance.now()): { own: JobContext; cancel(): void } {
  let cancelled = false;
  // Lets the first report through, whatever the clock says.
  let last = -Infinity;
  return {
    cancel: () => void (cancelled = true),
    own: {
      cancelled: () => cancelled,
      progress(part, detail = null) {
        // What isn't a number counts as 0, and 1.7 becomes 1.
        const f = Math.min(1, Math.max(0, Number(part) || 0));
        // With reports at 0, 30 and 60 ms the second is dropped. A full 1 is exempt, so the end of
        // the bar isn't lost.
        if (f < 1 && now() - last < STEP) return;
        last = now();
        post({ t: 'progress', f, detail });
      },
    },
  };
}

export function jobFault(error: unknown, cancelled: boolean): FromJob {
  const code = (error as { code?: unknown } | null)?.code;
  const message = error instanceof Error ? error.message : String(error);
  // The error's own code comes first, then "cancelled" if that was asked for, else "job_failed".
  return { t: 'error', code: typeof code === 'string' && code ? code : cancelled ? 'cancelled' : 'job_failed', message: message.slice(0, LONGEST) };
}

/// The buffers inside an answer, which move instead of being copied.
export function buffersIn(value: unknown, found = new Set<ArrayBuffer>(), seen = new Set<unknown>()): ArrayBuffer[] {
  // `seen` keeps values that contain themselves from recursing forever. `found` is a set because a
  // transfer list may not name one buffer twice, as two views of it would. Keys of a Map and
  // members of a Set aren't searched.
  if (typeof value === 'object' && value !== null && !seen.has(value)) {
    seen.add(value);
    if (value instanceof ArrayBuffer) found.add(value);
    else if (ArrayBuffer.isView(value)) buffersIn(value.buffer, found, seen);
    else for (const each of value instanceof Map ? value.values() : Object.values(value)) buffersIn(each, found, seen);
  }
  return [...found];
}
