/// Scans files and meshes their products off the page's thread.

import { setBooleanKernel } from '../geometry/booleans';
import { loadBooleanKernel } from '../geometry/kernel';
import { IfcFile } from '../model';
import { scanStep } from '../step';
import { Mesher } from './meshing';
import { buffersOf, type FromWorker, type ToWorker } from './messages';

let mesher: Mesher | undefined;
let kernel: Promise<unknown> | undefined;

const answer = (message: FromWorker, move: Transferable[] = []) => postMessage(message, { transfer: move });

async function take(message: ToWorker): Promise<void> {
  switch (message.kind) {
    case 'scan': {
      const index = scanStep(message.bytes);
      const bytes = message.giveBack ? message.bytes : undefined;
      answer({ kind: 'scanned', id: message.id, index, bytes }, buffersOf(index.ids, index.starts, index.ends, index.types, ...(bytes ? [bytes] : [])));
      return;
    }
    case 'open':
      kernel ??= loadBooleanKernel().then(setBooleanKernel, () => {}); // without it, convex openings are still cut
      await kernel;
      mesher = new Mesher(new IfcFile(message.bytes, message.index), message.coordination);
      answer({ kind: 'opened', id: message.id, products: mesher.products.length });
      return;
    case 'mesh': {
      if (!mesher) throw new Error('No file is open');
      const group = mesher.range(message.from, message.to);
      answer({ kind: 'meshed', id: message.id, group }, buffersOf(group.heads, group.colors, group.floats, group.indices));
      return;
    }
    case 'close':
      mesher = undefined;
  }
}

// one message after the other: opening waits for the kernel, and meshing must wait for it
let before = Promise.resolve();
addEventListener('message', ({ data }: MessageEvent<ToWorker>) => {
  before = before
    .then(() => take(data))
    .catch((error: unknown) => answer({ kind: 'failed', id: 'id' in data ? data.id : 0, why: error instanceof Error ? error.message : String(error) }));
});
