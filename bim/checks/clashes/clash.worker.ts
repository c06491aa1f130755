/// Looks for clashes beside the page.

import { checking } from '../../../engines/clash';
import type { ClashAnswer, ClashRequest } from './run';

/**
 * Steps through the clash engine for each request and posts progress whenever more than this time
 * has passed, then one result or one error.
 */
const TELL = 100; // ms

onmessage = ({ data }: MessageEvent<ClashRequest>) => {
  const answer = (message: ClashAnswer) => postMessage(message);
  try {
    const steps = checking(data.A, data.B, data);
    let told = performance.now();
    let step = steps.next();
    while (!step.done) {
      if (performance.now() - told > TELL) {
        told = performance.now();
        // A step value of 0 goes out as 1e-6, so progress never reads as false.
        answer({ progress: step.value || 1e-6 });
      }
      step = steps.next();
    }
    answer({ result: step.value });
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) });
  }
};
