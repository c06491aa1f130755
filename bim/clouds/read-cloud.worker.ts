/*
 * Reads the header information first, then the points with its help, and answers with progress,
 * the cloud or the reason it failed.
 */
import { Refusal } from '../../base/refusal';
import { loadCloud, readCloudInfo } from '../../formats/clouds/read';
import type { ReadAnswer, ReadJob } from './read-cloud';

const answer = (message: ReadAnswer, moved: Transferable[] = []) => postMessage(message, { transfer: moved });

addEventListener('message', async ({ data: { file, budget } }: MessageEvent<ReadJob>) => {
  try {
    const info = await readCloudInfo(file);
    const cloud = await loadCloud(file, info, { budget, progress: (fraction) => answer({ progress: fraction }) });
    const { pos, rgb, inten, cls } = cloud;
    // The buffers are moved, not copied, which spares memory for large clouds; lists the cloud
    // lacks are left out.
    answer({ done: { info, cloud } }, [pos, rgb, inten, cls].flatMap((list) => (list ? [list.buffer as ArrayBuffer] : [])));
  } catch (error) {
    if (error instanceof Refusal) answer({ refused: { key: error.key, fill: error.fill } });
    else answer({ failed: error instanceof Error ? error.message : String(error) });
  }
});
