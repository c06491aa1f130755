/// Builds picking trees in workers, for one display batch at a time each. A job is dropped as soon as
/// nobody wants its tree any more.

import type { SerializedBVH } from 'three-mesh-bvh';

export interface TreeRequest {
  positions: Float32Array;
  index: Uint32Array;
  groups: { start: number; count: number; materialIndex?: number }[];
}

export type TreeReply = { ready: true } | { error: string } | TreeAnswer;
export type TreeAnswer = Pick<SerializedBVH, 'roots' | 'indirectBuffer'>;

export interface TreeJob extends TreeRequest {
  wanted(): boolean;
  done(tree: TreeAnswer): void;
  failed(): void;
}

/// The options every picking tree is built with. Indirect: it leaves the triangles in their order, on which
/// the element keys rely.
export const TREE_OPTIONS = { indirect: true, targetLeafSize: 12 } as const;

interface Hand {
  worker: Worker;
  job: TreeJob | null;
  ready: boolean;
}

const IDLE = 10_000; // ms after which workers with nothing to do are let go

export class BvhWorkers {
  private readonly queue: TreeJob[] = [];
  private readonly hands: Hand[] = [];
  private broken = false; // no worker can run here
  private rest: ReturnType<typeof setTimeout> | undefined;

  /// `most` workers at once; `start` makes one.
  constructor(
    private readonly most = Math.min(4, Math.max(1, (globalThis.navigator?.hardwareConcurrency ?? 2) - 2)),
    private readonly start = () => new Worker(new URL('./bvh-build.worker.ts', import.meta.url), { type: 'module', name: 'picking tree' }),
  ) {}

  get busy(): boolean {
    return this.queue.length > 0 || this.hands.some((hand) => hand.job);
  }

  add(job: TreeJob): void {
    if (this.broken) return job.failed();
    this.queue.push(job);
    if (this.hands.length < this.most && this.hands.every((hand) => hand.job || !hand.ready)) this.hire();
    this.next();
  }

  /// Drops every job that is no longer wanted. A build under way for one is stopped with its worker.
  prune(): void {
    for (let i = this.queue.length - 1; i >= 0; i--) if (!this.queue[i].wanted()) this.queue.splice(i, 1);
    for (const hand of [...this.hands]) if (hand.job && !hand.job.wanted()) this.dismiss(hand);
    while (this.queue.length > this.hands.length && this.hands.length < this.most && !this.broken) this.hire();
    this.next();
  }

  dispose(): void {
    clearTimeout(this.rest);
    this.queue.length = 0;
    for (const hand of [...this.hands]) this.dismiss(hand);
  }

  private hire(): void {
    let worker: Worker;
    try {
      worker = this.start();
    } catch {
      return this.giveUp();
    }
    const hand: Hand = { worker, job: null, ready: false };
    this.hands.push(hand);
    worker.onmessage = ({ data }: MessageEvent<TreeReply>) => {
      if ('ready' in data) {
        hand.ready = true;
      } else {
        const { job } = hand;
        hand.job = null;
        if (job?.wanted()) {
          if ('error' in data) job.failed();
          else job.done(data);
        }
      }
      this.next();
    };
    worker.onerror = (event) => {
      event.preventDefault();
      const { job, ready } = hand;
      hand.job = null;
      this.dismiss(hand);
      job?.failed();
      // a worker that never got ready could not load; the others could not either
      if (!ready) this.giveUp();
      else this.next();
    };
  }

  private next(): void {
    for (const hand of this.hands) {
      if (hand.job || !hand.ready) continue;
      let job: TreeJob | undefined;
      do job = this.queue.shift();
      while (job && !job.wanted());
      if (!job) break;
      hand.job = job;
      const { positions, index, groups } = job;
      hand.worker.postMessage({ positions, index, groups } satisfies TreeRequest);
    }
    clearTimeout(this.rest);
    if (!this.busy && this.hands.length) this.rest = setTimeout(() => this.dispose(), IDLE);
  }

  private dismiss(hand: Hand): void {
    hand.worker.terminate();
    this.hands.splice(this.hands.indexOf(hand), 1);
  }

  private giveUp(): void {
    this.broken = true;
    for (const hand of [...this.hands]) {
      if (hand.job) this.queue.push(hand.job);
      this.dismiss(hand);
    }
    for (const job of this.queue.splice(0)) if (job.wanted()) job.failed();
  }
}
