/// Runs one job of an add-on: imports its module by address, calls the function, and tells how far it is at most every
/// 50 ms.

import type { FromJob, ToJob } from './jobs';
import { buffersIn, jobContext, jobFault } from './jobs';

const context = jobContext((message) => postMessage(message));

onmessage = async ({ data }: MessageEvent<ToJob>) => {
  if (data?.t === 'cancel') context.cancel();
  if (data?.t !== 'run') return;
  let answer: FromJob;
  let moved: Transferable[] = [];
  try {
    const module = (await import(/* @vite-ignore */ data.url)) as Record<string, unknown>;
    const run = Object.hasOwn(module, data.fn) ? module[data.fn] : undefined;
    if (typeof run !== 'function') throw Object.assign(new Error(`${data.fn} is not a function of the job module`), { code: 'bad_fn' });
    answer = { t: 'done', value: await run(data.args, context.own) };
    moved = buffersIn(answer.value);
  } catch (error) {
    answer = jobFault(error, context.own.cancelled());
  }
  for (const transfer of [moved, []]) {
    try {
      return postMessage(answer, { transfer });
    } catch (error) {
      // some buffers can't be moved, and some values can't even be copied
      if (!transfer.length) postMessage(jobFault(error, false));
    }
  }
};
