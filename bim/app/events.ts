/// A small hub for typed events. One listener that fails does not keep the others from hearing.

import type { Dispose } from '../../base/dispose';

export interface Events<E> {
  on<K extends keyof E>(event: K, listener: (value: E[K]) => unknown): Dispose;
  /// Completes when every listener is through.
  emit<K extends keyof E>(event: K, value: E[K]): Promise<void>;
}

export function createEvents<E>(): Events<E> {
  const listeners = new Map<keyof E, Set<(value: never) => unknown>>();
  return {
    on(event, listener) {
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all.add(listener));
      return () => void all.delete(listener);
    },
    async emit(event, value) {
      const running = [...(listeners.get(event) ?? [])].map(async (listener) => (listener as (value: unknown) => unknown)(value));
      for (const result of await Promise.allSettled(running)) {
        if (result.status === 'rejected') console.error(`A listener of "${String(event)}" failed.`, result.reason);
      }
    },
  };
}
