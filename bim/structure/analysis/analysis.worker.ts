/// Solves frames beside the page.

import { solving } from '../../../engines/structure';
import type { SolveAnswer, SolveRequest } from './run';

const TELL = 100; // ms

onmessage = ({ data: { model, options } }: MessageEvent<SolveRequest>) => {
  const answer = (message: SolveAnswer) => postMessage(message);
  const steps = solving(model, options);
  let told = performance.now();
  let step = steps.next();
  while (!step.done) {
    if (performance.now() - told > TELL) {
      told = performance.now();
      answer({ progress: step.value });
    }
    step = steps.next();
  }
  answer({ result: step.value });
};
