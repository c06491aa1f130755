/// Solves a frame and checks its members in a worker of its own, which ends with its answer or when the person stops it.

import { runInSlices } from '../../../base/slices';
import { checking, solving, type CheckAnswer, type Design, type FrameModel, type Solution, type SolveOptions } from '../../../engines/structure';
import { nextTurn } from '../../ifc/api';

export interface SolveRequest {
  model: FrameModel;
  options: SolveOptions;
  design: Design;
}

export interface Analysed {
  sol: Solution;
  check: CheckAnswer | null; // null when the frame wasn't solved
}

export type SolveAnswer = { progress: number } | { result: Analysed };

const SOLVING = 0.8; // of the time

export function* analysing({ model, options, design }: SolveRequest): Generator<number, Analysed> {
  const solved = solving(model, options);
  let step = solved.next();
  while (!step.done) {
    yield SOLVING * step.value;
    step = solved.next();
  }
  const sol = step.value;
  if (!sol.ok) return { sol, check: null };
  const checked = checking(model, sol, design);
  let next = checked.next();
  while (!next.done) {
    yield SOLVING + (1 - SOLVING) * next.value;
    next = checked.next();
  }
  return { sol, check: next.value };
}

export interface Watched {
  signal?: AbortSignal;
  progress?(part: number): void;
}

export function solveAside(request: SolveRequest, { signal, progress }: Watched = {}): Promise<Analysed> {
  let worker: Worker;
  try {
    worker = new Worker(new URL('./analysis.worker.ts', import.meta.url), { type: 'module', name: 'structure' });
  } catch {
    return onPage(request, { signal, progress });
  }
  const answer = new Promise<Analysed>((resolve, reject) => {
    if (signal?.aborted) reject(signal.reason as Error);
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<SolveAnswer>) => {
      if ('progress' in data) progress?.(data.progress);
      else resolve(data.result);
    };
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage(request);
  });
  return answer.finally(() => worker.terminate());
}

async function onPage(request: SolveRequest, { signal, progress }: Watched): Promise<Analysed> {
  const steps = analysing(request);
  const told = {
    next() {
      const step = steps.next();
      if (!step.done) progress?.(step.value);
      return step as IteratorResult<void, Analysed>;
    },
  };
  return runInSlices(told, async () => {
    signal?.throwIfAborted();
    await nextTurn();
  });
}
