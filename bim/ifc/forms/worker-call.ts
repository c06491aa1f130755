/// Work on whole files that would hold up the page, done in a worker of its own; on this thread where there
/// is none.

import type { Conversion } from './convert';
import type { StepForm } from './as-step';

/// What the worker can do: the name of the work, what it gets and what it gives.
export interface FormWork {
  convert: { given: { bytes: Uint8Array; target: string; tidy?: boolean }; result: Conversion };
  step: { given: { bytes: Uint8Array }; result: StepForm };
}

export type FormRequest = { [K in keyof FormWork]: { work: K; given: FormWork[K]['given'] } }[keyof FormWork];
export type FormAnswer = { result: FormWork[keyof FormWork]['result'] } | { failed: string };

export async function apart<K extends keyof FormWork>(work: K, given: FormWork[K]['given'], here: () => FormWork[K]['result'] | Promise<FormWork[K]['result']>): Promise<FormWork[K]['result']> {
  if (typeof Worker === 'undefined' || typeof window === 'undefined') return here();
  let worker: Worker;
  try {
    worker = new Worker(new URL('./forms.worker.ts', import.meta.url), { type: 'module' });
  } catch {
    return here();
  }
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<FormAnswer>) => ('failed' in data ? reject(new Error(data.failed)) : resolve(data.result as FormWork[K]['result']));
      worker.onerror = ({ message }) => reject(new Error(message || 'The worker stopped'));
      worker.postMessage({ work, given });
    });
  } finally {
    worker.terminate();
  }
}
