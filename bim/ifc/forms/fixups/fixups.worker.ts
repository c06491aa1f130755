/// Runs one call of the fix-up panel and ends with it.

import { perform, type FixAnswer, type FixMessage } from './fixups';

const BETWEEN = 100; // ms from one word of progress to the next

addEventListener('message', ({ data }: MessageEvent<FixMessage>) => {
  const answer = (message: FixAnswer, move: Transferable[] = []) => postMessage(message, { transfer: move });
  let told = performance.now();
  const progress = (done: number) => {
    if (performance.now() - told <= BETWEEN) return;
    told = performance.now();
    answer({ progress: done });
  };
  try {
    const result = perform(data, { progress });
    const made = 'files' in result ? result.files.map(({ bytes }) => bytes.buffer) : [];
    answer({ result }, [...new Set(made)].filter((buffer) => buffer instanceof ArrayBuffer));
  } catch (error) {
    const code = (error as { code?: unknown } | null)?.code;
    answer({ error: typeof code === 'string' ? code : 'fixup.unreadable' });
  }
});
