/// Solves a frame and checks its members, or finds how it swings, in a worker of its own, which ends with its answer or
/// when the person stops it.

import { runInSlices } from '../../../base/slices';
import { checking, checkJoints, designSlabs, findingModes, pushing, reserves, solving, type CheckAnswer, type ComboReserve, type Design, type FrameModel, type JointAnswer, type ModalAnswer, type ModalOptions, type PushAnswer, type PushOptions, type ShakeResult, type SlabAnswer, type Solution, type SolveOptions } from '../../../engines/structure';
import { nextTurn } from '../../ifc/api';
import { shakingModes, type ShakeRequest } from './quake';

/**
 * Runs the long calculations away from the page and reports how far they are. Each request is
 * turned into a generator that yields its progress and returns its answer. The functions ending in
 * `Aside` post the request to a worker; if the worker can't be created, the same generator is run
 * on the page in slices. Both ways take an abort signal and a progress callback and settle one
 * promise.
 */
export interface SolveRequest {
  model: FrameModel;
  options: SolveOptions;
  design: Design;
}

export interface Analysed {
  sol: Solution;
  check: CheckAnswer | null; // null when the frame wasn't solved
  joints: JointAnswer | null;
  slabs: SlabAnswer | null;
}

export interface ReserveRequest {
  model: FrameModel;
  reserve: Extract<Solution, { ok: true }>;
  design: Design;
}

export interface PushRequest {
  model: FrameModel;
  push: PushOptions;
}

export interface ModesRequest {
  model: FrameModel;
  modes: ModalOptions;
}

/**
 * A kind of request is told apart by a property that only it has, not by a tag, so a new kind
 * needs a property of its own.
 */
export type Work = SolveRequest | ModesRequest | ShakeRequest | PushRequest | ReserveRequest;
export type Worked = Analysed | ModalAnswer | ShakeResult | PushAnswer | ComboReserve[];
export type WorkAnswer = { progress: number } | { result: Worked };

/**
 * The remaining 0.2 goes to the member checks, so that progress runs from 0 to 1 over both stages.
 */
const SOLVING = 0.8; // of the time

/**
 * The solve request is what is left when no other property is found. Another kind must therefore
 * be tested for ahead of it, or it would be solved as a plain frame.
 */
export const working = (work: Work): Generator<number, Worked> => ('shake' in work ? shakingModes(work) : 'push' in work ? pushing(work.model, work.push) : 'reserve' in work ? reserves(work.model, work.reserve, work.design) : 'modes' in work ? findingModes(work.model, work.modes) : analysing(work));

function* analysing({ model, options, design }: SolveRequest): Generator<number, Analysed> {
  const solved = solving(model, options);
  let step = solved.next();
  while (!step.done) {
    // Half of the solving shows as 0.4.
    yield SOLVING * step.value;
    step = solved.next();
  }
  const sol = step.value;
  // Checks need a solution, so a frame that couldn't be solved goes back with its error and
  // without them.
  if (!sol.ok) return { sol, check: null, joints: null, slabs: null };
  const checked = checking(model, sol, design);
  let next = checked.next();
  while (!next.done) {
    // Half of the checking shows as 0.9.
    yield SOLVING + (1 - SOLVING) * next.value;
    next = checked.next();
  }
  // Joints and slabs are worked out in one go after the last progress step, so progress stands
  // still meanwhile.
  return { sol, check: next.value, joints: checkJoints(model, sol, design), slabs: designSlabs(model, sol, design, design.slab) };
}

export interface Watched {
  signal?: AbortSignal;
  progress?(part: number): void;
}

/**
 * The casts here and below rest on `working` giving the answer that belongs to each request; the
 * compiler doesn't check this pairing.
 */
export const solveAside = (request: SolveRequest, watched?: Watched) => aside(request, watched) as Promise<Analysed>;
export const shakeAside = (request: ShakeRequest, watched?: Watched) => aside(request, watched) as Promise<ShakeResult>;
export const reserveAside = (request: ReserveRequest, watched?: Watched) => aside(request, watched) as Promise<ComboReserve[]>;
export const pushAside = (request: PushRequest, watched?: Watched) => aside(request, watched) as Promise<PushAnswer>;
export const modesAside = (request: ModesRequest, watched?: Watched) => aside(request, watched) as Promise<ModalAnswer>;

function aside(request: Work, { signal, progress }: Watched = {}): Promise<Worked> {
  let worker: Worker;
  try {
    // Only a failure to create the worker leads to the page. An error later on rejects the promise
    // instead.
    worker = new Worker(new URL('./analysis.worker.ts', import.meta.url), { type: 'module', name: 'structure' });
  } catch {
    return onPage(request, { signal, progress });
  }
  const answer = new Promise<Worked>((resolve, reject) => {
    // A signal that was aborted earlier doesn't fire its event again, so its state is looked at
    // first.
    if (signal?.aborted) reject(signal.reason as Error);
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<WorkAnswer>) => {
      if ('progress' in data) progress?.(data.progress);
      else resolve(data.result);
    };
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage(request);
  });
  // Ending the worker is what stops the calculation after an abort, and it frees the worker after
  // an answer or an error.
  return answer.finally(() => worker.terminate());
}

async function onPage(request: Work, { signal, progress }: Watched): Promise<Worked> {
  const steps = working(request);
  const told = {
    // Passes each step through and reports its progress on the way; the last step carries the
    // answer, not a number.
    next() {
      const step = steps.next();
      if (!step.done) progress?.(step.value);
      return step as IteratorResult<void, Worked>;
    },
  };
  // The signal is looked at only between slices, so a stop takes effect when the current slice is
  // over.
  return runInSlices(told, async () => {
    signal?.throwIfAborted();
    await nextTurn();
  });
}
