/// Runs a rule set over the open models. The search has a worker of its own, which ends with its answer or when the
/// person stops it.

import { runInSlices } from '../../../base/slices';
import { checking, type ClashElement, type ClashOptions, type RawClash } from '../../../engines/clash';
import type { ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { preparing, type MatrixOf } from './gather';
import type { RuleSet } from './rules';

/**
 * Turns a rule set into a list of clashes, worst first. Gathering the two sides runs in slices on
 * the page; the search then goes to a worker, or is stepped through on the page when creating one
 * throws. The same abort signal covers gathering and search, while progress is told of the search
 * only. Limits are divided by 1000 on the way in, so 10 in the rule set becomes 0.01 m.
 */
export interface ClashRequest extends ClashOptions {
  A: ClashElement[];
  B: ClashElement[];
}

export type ClashAnswer = { progress: number } | { result: RawClash[] } | { error: string };

export interface Watched {
  signal?: AbortSignal;
  progress?(part: number): void;
}

export function workerClashes(A: ClashElement[], B: ClashElement[], options: ClashOptions, { signal, progress }: Watched = {}): Promise<RawClash[]> {
  let worker: Worker;
  try {
    worker = new Worker(new URL('./clash.worker.ts', import.meta.url), { type: 'module', name: 'clashes' });
  } catch {
    return onPage(A, B, options, { signal, progress });
  }
  const answer = new Promise<RawClash[]>((resolve, reject) => {
    // A signal that is already aborted fires no further event, so the listener below would never
    // hear of it.
    if (signal?.aborted) reject(signal.reason as Error);
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<ClashAnswer>) => {
      if ('progress' in data) progress?.(data.progress);
      else if ('error' in data) reject(new Error(data.error));
      else resolve(data.result);
    };
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage({ A, B, ...options } satisfies ClashRequest);
  });
  // However the promise settles, the worker ends here; after an abort this is what halts its
  // search.
  return answer.finally(() => worker.terminate());
}

async function onPage(A: ClashElement[], B: ClashElement[], options: ClashOptions, { signal, progress }: Watched): Promise<RawClash[]> {
  const steps = checking(A, B, options);
  // Hands each step on to runInSlices and reports progress on the way, except for the last step,
  // whose value is the list of clashes itself.
  const told = {
    next() {
      const step = steps.next();
      if (!step.done) progress?.(step.value);
      return step as IteratorResult<void, RawClash[]>;
    },
  };
  return runInSlices(told, async () => {
    signal?.throwIfAborted();
    await nextTurn();
  });
}

export interface RunAnswer {
  raw: RawClash[];
  tol: number; // m
  compared: boolean; // false when one side had no elements
}

export async function runRuleSet(models: readonly ModelEntry[], set: RuleSet, matrixOf: MatrixOf, { signal, progress }: Watched = {}): Promise<RunAnswer> {
  const tol = set.tolerance / 1000;
  const job = await runInSlices(preparing(models, set, matrixOf), async () => {
    signal?.throwIfAborted();
    await nextTurn();
  });
  if (!job.A.length || !job.B.length) return { raw: [], tol, compared: job.asked };
  const options = { tolerance: tol, clearance: set.clearance / 1000, touching: set.ignore.touching / 1000, skip: job.skip };
  const raw = await workerClashes(job.A, job.B, options, { signal, progress });
  // the worst first
  const rank = ({ kind, depth }: RawClash) => (kind === 'hard' ? -depth : depth + 1e6);
  // Hard clashes of 0.05 and 0.01 rank -0.05 and -0.01, so the deeper leads; another kind at 0.02
  // ranks 1000000.02 and follows both.
  return { raw: raw.sort((a, b) => rank(a) - rank(b)), tol, compared: true };
}
