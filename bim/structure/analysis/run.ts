/// Solves a frame in a worker of its own, which ends with its answer or when the person stops it.

import { runInSlices } from '../../../base/slices';
import { solving, type FrameModel, type Solution, type SolveOptions } from '../../../engines/structure';
import { nextTurn } from '../../ifc/api';

export interface SolveRequest {
  model: FrameModel;
  options: SolveOptions;
}

export type SolveAnswer = { progress: number } | { result: Solution };

export interface Watched {
  signal?: AbortSignal;
  progress?(part: number): void;
}

export function solveAside(model: FrameModel, options: SolveOptions, { signal, progress }: Watched = {}): Promise<Solution> {
  let worker: Worker;
  try {
    worker = new Worker(new URL('./analysis.worker.ts', import.meta.url), { type: 'module', name: 'structure' });
  } catch {
    return onPage(model, options, { signal, progress });
  }
  const answer = new Promise<Solution>((resolve, reject) => {
    if (signal?.aborted) reject(signal.reason as Error);
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<SolveAnswer>) => {
      if ('progress' in data) progress?.(data.progress);
      else resolve(data.result);
    };
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage({ model, options } satisfies SolveRequest);
  });
  return answer.finally(() => worker.terminate());
}

async function onPage(model: FrameModel, options: SolveOptions, { signal, progress }: Watched): Promise<Solution> {
  const steps = solving(model, options);
  const told = {
    next() {
      const step = steps.next();
      if (!step.done) progress?.(step.value);
      return step as IteratorResult<void, Solution>;
    },
  };
  return runInSlices(told, async () => {
    signal?.throwIfAborted();
    await nextTurn();
  });
}
