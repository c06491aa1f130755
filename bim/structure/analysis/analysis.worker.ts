/// Solves frames beside the page.

import { working, type Work, type WorkAnswer } from './run';

const TELL = 100; // ms

onmessage = ({ data }: MessageEvent<Work>) => {
  const answer = (message: WorkAnswer) => postMessage(message);
  const steps = working(data);
  let told = performance.now();
  let step = steps.next();
  while (!step.done) {
    // Progress goes out at most about once every 100 ms, however quickly the steps come, and the
    // result is posted once after the last one.
    if (performance.now() - told > TELL) {
      told = performance.now();
      answer({ progress: step.value });
    }
    step = steps.next();
  }
  answer({ result: step.value });
};
