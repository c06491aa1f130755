/// Converts and reads whole files off the page's thread: one request, one answer.

import { readForm } from './as-step';
import { convertIfc } from './convert';
import { tidyForExport } from './tidy';
import type { FormAnswer, FormRequest } from './worker-call';

addEventListener('message', async ({ data }: MessageEvent<FormRequest>) => {
  const answer = (message: FormAnswer, move: Transferable[] = []) => postMessage(message, { transfer: move });
  try {
    const result = data.work === 'convert' ? convertIfc(data.given.tidy ? tidyForExport(data.given.bytes).bytes : data.given.bytes, data.given.target) : await readForm(data.given.bytes);
    const { buffer } = result.bytes;
    // The buffer is moved instead of copied, so the bytes can't be used here afterwards. A buffer
    // of another kind, such as a shared one, can't be moved and goes without the list.
    answer({ result }, buffer instanceof ArrayBuffer ? [buffer] : []);
  } catch (error) {
    // A failure goes back as text, so the caller still gets its answer.
    answer({ failed: error instanceof Error ? error.message : String(error) });
  }
});
