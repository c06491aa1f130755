/// A worker with its open questions. When it dies, they fail; nothing waits for ever.

import type { FromWorker, ToWorker } from './messages';

type Answer<K extends FromWorker['kind']> = Extract<FromWorker, { kind: K }>;

export class Reader {
  private readonly waiting = new Map<number, { resolve: (answer: never) => void; reject: (error: Error) => void }>();
  private next = 1;
  private dead: Error | undefined;

  private constructor(private readonly worker: Worker) {}

  /// A running worker, or null where none can be started.
  static async start(): Promise<Reader | null> {
    if (typeof Worker === 'undefined' || typeof window === 'undefined') return null;
    try {
      const reader = new Reader(new Worker(new URL('./reader.worker.ts', import.meta.url), { type: 'module' }));
      await reader.listen();
      return reader;
    } catch {
      return null;
    }
  }

  private listen(): Promise<unknown> {
    const { worker, waiting } = this;
    worker.onmessage = ({ data }: MessageEvent<FromWorker>) => {
      const asked = waiting.get(data.id);
      waiting.delete(data.id);
      if (data.kind === 'failed') asked?.reject(new Error(data.why));
      else asked?.resolve(data as never);
    };
    const fail = (event: Event) => this.stop(new Error((event as ErrorEvent).message || 'The reading worker stopped'));
    worker.onerror = fail;
    worker.onmessageerror = fail;
    // it says by itself when it is ready
    return new Promise((resolve, reject) => waiting.set(0, { resolve, reject }));
  }

  /// Asks, and waits for an answer of the given kind.
  ask<K extends FromWorker['kind']>(_kind: K, message: (id: number) => ToWorker, move: Transferable[] = []): Promise<Answer<K>> {
    if (this.dead) return Promise.reject(this.dead);
    const id = this.next++;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.worker.postMessage(message(id), move);
    });
  }

  tell(message: ToWorker): void {
    if (!this.dead) this.worker.postMessage(message);
  }

  stop(error: Error): void {
    this.dead ??= error;
    for (const { reject } of this.waiting.values()) reject(error);
    this.waiting.clear();
    this.worker.terminate();
  }

  get alive(): boolean {
    return !this.dead;
  }
}
