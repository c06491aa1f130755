/// Lays out loops beside the page.

import { layLoops } from '../../../engines/floorheat';
import type { LayoutAnswer, LayoutRequest } from './layout';

const MOST = 8000; // ms

onmessage = ({ data }: MessageEvent<LayoutRequest>) => {
  // The time runs anew for each request. The deadline is made here because a function cannot be
  // posted to a worker.
  const end = performance.now() + MOST;
  try {
    postMessage({ result: layLoops({ ...data, deadline: () => performance.now() > end }) } satisfies LayoutAnswer);
  } catch (error) {
    postMessage({ error: error instanceof Error ? error.message : String(error) } satisfies LayoutAnswer);
  }
};
