/*
 * Drives the worker queue by hand, without real workers or timing. The injected factory records
 * each fake worker in the order it was hired, and a test then plays its part by sending ready, a
 * tree, an error or a load failure. Jobs write their outcome to a shared log, so a job that was
 * dropped shows up as a missing entry.
 */
import { expect, test } from 'vitest';
import { BvhWorkers, type TreeJob, type TreeReply, type TreeRequest } from './bvh-workers';

/// Workers that answer when the test says so.
class FakeWorker {
  onmessage: ((event: MessageEvent<TreeReply>) => void) | null = null;
  onerror: ((event: ErrorEvent) => void) | null = null;
  got: TreeRequest[] = [];
  ended = false;
  postMessage(request: TreeRequest): void {
    this.got.push(request);
  }
  terminate(): void {
    this.ended = true;
  }
  answer(data: TreeReply): void {
    this.onmessage?.({ data } as MessageEvent<TreeReply>);
  }
  break(): void {
    this.onerror?.({ preventDefault() {} } as ErrorEvent);
  }
}

function setUp(most: number) {
  const made: FakeWorker[] = [];
  const workers = new BvhWorkers(most, () => {
    const worker = new FakeWorker();
    made.push(worker);
    return worker as unknown as Worker;
  });
  const log: string[] = [];
  const job = (name: string): TreeJob & { keep: boolean } => ({
    keep: true,
    positions: new Float32Array(9),
    index: new Uint32Array(3),
    groups: [],
    // Read through `this` at each call, so a test can flip `keep` while the job is queued or being
    // built.
    wanted() {
      return this.keep;
    },
    done: () => log.push(`${name} done`),
    failed: () => log.push(`${name} failed`),
  });
  return { workers, made, log, job };
}

const tree: TreeReply = { roots: [], indirectBuffer: null };

test('a worker gets one job at a time, and those nobody wants any more are skipped', () => {
  const { workers, made, log, job } = setUp(1);
  const jobs = ['a', 'b', 'c', 'd'].map(job);
  for (const each of jobs) workers.add(each);
  const [worker] = made;
  expect(worker.got).toHaveLength(0);
  worker.answer({ ready: true });
  // b is dropped while still queued and never reaches the worker, but d is dropped after it was
  // sent. That makes three requests, a, c and d, with d's tree ignored.
  jobs[1].keep = false;
  worker.answer(tree);
  worker.answer({ error: 'no memory' });
  jobs[3].keep = false;
  worker.answer(tree);
  expect(log).toEqual(['a done', 'c failed']);
  expect([made.length, worker.got.length, workers.busy]).toEqual([1, 3, false]);
});

test('closing a model stops the build under way for it, and the next job gets a new worker', () => {
  const { workers, made, log, job } = setUp(1);
  const [closed, open] = [job('closed'), job('open')];
  workers.add(closed);
  made[0].answer({ ready: true });
  // The one worker allowed is taken, so this job waits until `prune` ends that worker and hires
  // another.
  workers.add(open);
  closed.keep = false;
  workers.prune();
  expect([made[0].ended, made.length]).toEqual([true, 2]);
  made[1].answer({ ready: true });
  made[1].answer(tree);
  expect(log).toEqual(['open done']);
});

test('where workers cannot load, every job is told so, later ones too', () => {
  const { workers, made, log, job } = setUp(2);
  workers.add(job('a'));
  workers.add(job('b'));
  // It breaks before reporting ready, which counts as workers not loading at all: b fails too,
  // though its own worker never broke.
  made[0].break();
  workers.add(job('c'));
  expect(log.toSorted()).toEqual(['a failed', 'b failed', 'c failed']);
});
