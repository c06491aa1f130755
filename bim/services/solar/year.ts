/// The yield of a model's arrays in a year, with the shadows of all that stands in it.

import { shadeArrays, skyYear, yieldOf, type Losses, type Shaded, type Sky, type SolarSite, type YieldArray, type YieldResult } from '../../../engines/solar';

/**
 * Posted to a worker, so it holds plain data that can be cloned, with no functions.
 */
export interface SolarRequest {
  site: SolarSite;
  sky: Sky;
  arrays: (YieldArray & Shaded)[];
  tris: Float64Array<ArrayBuffer>;
  air: number;
  losses: Losses;
  pacKw?: number;
}

export interface SolarYear extends YieldResult {
  toobright: number[]; // months of which more light was stated than the sun brings
}

/**
 * The worker answers with exactly one of the two, and `findYield` tells them apart by the presence
 * of `error`.
 */
export type SolarAnswer = { result: SolarYear } | { error: string };

/**
 * The months come first because both the shading and the yield are worked out from them. Runs
 * synchronously, so it is called inside the worker.
 */
export function answer({ site, sky, arrays, tris, air, losses, pacKw }: SolarRequest): SolarYear {
  const months = skyYear(site, sky);
  const shade = shadeArrays(arrays, months, tris);
  return { ...yieldOf({ arrays, months, shade, air, losses, pacKw }), toobright: months.filter(({ toobright }) => toobright).map(({ month }) => month) };
}

/**
 * Starts a worker for each call and ends it however the promise settles.
 */
export function findYield(ask: SolarRequest, signal: AbortSignal): Promise<SolarYear> {
  const worker = new Worker(new URL('./solar.worker.ts', import.meta.url), { type: 'module', name: 'solar' });
  const found = new Promise<SolarYear>((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    worker.onmessage = ({ data }: MessageEvent<SolarAnswer>) => ('error' in data ? reject(new Error(data.error)) : resolve(data.result));
    worker.onerror = (event) => reject(new Error(event.message || 'worker'));
    // The triangle buffer is transferred, not copied: after this call the caller's `tris` is
    // detached and empty.
    worker.postMessage(ask, [ask.tris.buffer]);
  });
  // An abort only rejects the promise, so it is this step that stops the calculation itself.
  return found.finally(() => worker.terminate());
}
