/// Solves frames beside the page.

import { analysing, type SolveAnswer, type SolveRequest } from './run';

const TELL = 100; // ms

onmessage = ({ data }: MessageEvent<SolveRequest>) => {
  const answer = (message: SolveAnswer) => postMessage(message);
  const steps = analysing(data);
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
