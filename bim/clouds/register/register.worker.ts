/// The worker behind `work.ts`.

import { loadCloud, LIMITS, readCloudInfo, type LoadedCloud } from '../../../formats/clouds/read';
import { refinePlacement } from './refine';
import { writeLas } from './scan-export';
import { type CloudReply, failureOf, type FitRequest, type WorkReply, type WriteRequest } from './work';
import { writeE57 } from './write-e57';

const tell = (reply: WorkReply) => postMessage(reply);

/**
 * There is one slot, so points have to be asked for one scan at a time: a second request would
 * replace the first one's resolver and leave its promise open.
 */
let give: ((cloud: LoadedCloud) => void) | null = null; // whoever waits for the points of a scan

addEventListener('message', async ({ data }: MessageEvent<FitRequest | WriteRequest | CloudReply>) => {
  try {
    // A cloud answers a `need` sent by a write job that is still awaiting it. The handler is
    // asynchronous, so this message gets through in the meantime.
    if ('cloud' in data) give?.(data.cloud);
    else if (data.job === 'fit') tell({ fitted: refinePlacement(data.moving, data.fixed, data.M, (round, M) => tell({ round, M })) });
    else tell({ written: await write(data) });
  } catch (error) {
    tell({ failure: failureOf(error) });
  }
});

function write({ kind, name, system, scans }: WriteRequest) {
  const held = (scan: number) =>
    new Promise<LoadedCloud>((resolve) => {
      give = resolve;
      tell({ need: scan });
    });
  const items = scans.map(({ file, ...scan }, n) => ({
    ...scan,
    async all() {
      if (!file) return held(n);
      try {
        // The `await` matters: without it a failed load would reject past this `catch`, and the
        // points would not be requested from the page instead.
        return await loadCloud(file, await readCloudInfo(file), { budget: LIMITS.budget });
      } catch (error) {
        tell({ unread: n, failure: failureOf(error) });
        return held(n);
      }
    },
  }));
  return (kind === 'las' ? writeLas : writeE57)(items, { name, system, step: (scan, fraction) => tell({ scan, fraction }) });
}
