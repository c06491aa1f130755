/// A small hub for typed events. One listener that fails does not keep the others from hearing.

import type { Dispose } from '../../base/dispose';
import { nextTurn } from '../ifc/api';

export interface Events<E> {
  on<K extends keyof E>(event: K, listener: (value: E[K]) => unknown): Dispose;
  /// Completes when every listener is through.
  emit<K extends keyof E>(event: K, value: E[K]): Promise<void>;
  /// Gives the page back between listeners that take their time. Completes when all have begun.
  emitGently<K extends keyof E>(event: K, value: E[K]): Promise<void>;
}

const STRETCH = 8; // ms

export function createEvents<E>(): Events<E> {
  const listeners = new Map<keyof E, Set<(value: never) => unknown>>();
  const call = async (listener: (value: never) => unknown, value: unknown) => (listener as (value: unknown) => unknown)(value);
  const failed = (event: keyof E, reason: unknown) => console.error(`A listener of "${String(event)}" failed.`, reason);
  return {
    on(event, listener) {
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all.add(listener));
      return () => void all.delete(listener);
    },
    async emit(event, value) {
      const running = [...(listeners.get(event) ?? [])].map((listener) => call(listener, value));
      for (const result of await Promise.allSettled(running)) {
        if (result.status === 'rejected') failed(event, result.reason);
      }
    },
    async emitGently(event, value) {
      let since = performance.now();
      for (const listener of [...(listeners.get(event) ?? [])]) {
        call(listener, value).catch((error: unknown) => failed(event, error));
        if (performance.now() - since < STRETCH) continue;
        await nextTurn();
        since = performance.now();
      }
    },
  };
}
