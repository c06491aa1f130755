/// The search for ways in a worker of its own, which ends with its answer or when the person stops it.

import type { RouteAsk, Routed } from '../../../engines/route';

export type RouteRequest = RouteAsk[];
export type RouteAnswer = { result: Routed[] } | { error: string };

export function findRoutes(asks: RouteRequest, signal?: AbortSignal): Promise<Routed[]> {
  const worker = new Worker(new URL('./route.worker.ts', import.meta.url), { type: 'module', name: 'routes' });
  const answer = new Promise<Routed[]>((resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<RouteAnswer>) => ('error' in data ? reject(new Error(data.error)) : resolve(data.result));
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    worker.postMessage(asks);
  });
  return answer.finally(() => worker.terminate());
}
