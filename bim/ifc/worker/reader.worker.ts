/// Scans files and meshes their products off the page's thread.

import { IfcAPI } from '../api';
import { setBooleanKernel } from '../geometry/booleans';
import { loadBooleanKernel } from '../geometry/kernel';
import { IfcFile } from '../model';
import { scanStep } from '../step';
import { Mesher } from './meshing';
import { arraysOf, buffersOf, type FromWorker, type Handed, type Scanned, type ToWorker } from './messages';

const KEPT_FOR = 30_000; // ms that a scanned file waits here to be meshed

let kept: { file: number; scanned: Scanned } | undefined;
let mesher: Mesher | undefined;
/// Without it, convex openings are still cut. It loads while nobody waits for it yet.
const kernel = loadBooleanKernel().then(setBooleanKernel, () => {});

const answer = (message: FromWorker, move: Transferable[] = []) => postMessage(message, { transfer: move });

async function take(message: ToWorker): Promise<void> {
  switch (message.kind) {
    case 'scan': {
      const { id, bytes, giveBack } = message;
      const index = scanStep(bytes);
      const mine = { file: id, scanned: copyOf({ bytes, index }, !giveBack) };
      kept = mine;
      setTimeout(() => kept === mine && (kept = undefined), KEPT_FOR);
      answer({ kind: 'scanned', id, index, ...(giveBack ? { bytes } : {}) }, buffersOf(...arraysOf(index), ...(giveBack ? [bytes] : [])));
      return;
    }
    case 'open': {
      const scanned = typeof message.file === 'number' ? found(message.file) : message.file;
      hand({ ...scanned, others: message.others });
      return open(message.id, scanned);
    }
    case 'take': {
      const handed = await new Promise<Handed>((resolve) => (message.from.onmessage = ({ data }: MessageEvent<Handed>) => resolve(data)));
      message.from.close();
      hand(handed);
      return open(message.id, handed);
    }
    case 'origin': {
      const api = new IfcAPI();
      const mid = api.AdoptModel(opened().geometry.f, { COORDINATE_TO_ORIGIN: true });
      api.models.get(mid)!.geo = opened().geometry;
      answer({ kind: 'origin', id: message.id, matrix: api.GetCoordinationMatrix(mid) });
      return;
    }
    case 'mesh': {
      const group = opened().range(message.from, message.to, message.coordination);
      answer({ kind: 'meshed', id: message.id, group }, buffersOf(group.heads, group.colors, group.floats, group.indices));
      return;
    }
    case 'close':
      mesher = undefined;
  }
}

function found(file: number): Scanned {
  if (kept?.file !== file) throw new Error('The file is no longer here');
  const { scanned } = kept;
  kept = undefined;
  return scanned;
}

function opened(): Mesher {
  if (!mesher) throw new Error('No file is open');
  return mesher;
}

async function open(id: number, { bytes, index }: Scanned): Promise<void> {
  mesher = new Mesher(new IfcFile(bytes, index));
  await kernel;
  answer({ kind: 'opened', id, products: mesher.products.length });
}

function copyOf({ bytes, index }: Scanned, sameBytes = false): Scanned {
  const { ids, starts, ends, types } = index;
  return {
    bytes: sameBytes || !(bytes.buffer instanceof ArrayBuffer) ? bytes : bytes.slice(),
    index: { ...index, ids: ids.slice(), starts: starts.slice(), ends: ends.slice(), types: types.slice() },
  };
}

function hand({ others, ...scanned }: Handed): void {
  let waiting = others;
  while (waiting.length) {
    const [to, ...half] = waiting.slice(0, Math.ceil(waiting.length / 2));
    waiting = waiting.slice(half.length + 1);
    const copy = copyOf(scanned);
    to.postMessage({ ...copy, others: half } satisfies Handed, [...buffersOf(copy.bytes, ...arraysOf(copy.index)), ...half]);
  }
}

// one message after the other: opening waits for the kernel, and meshing must wait for it
let before = Promise.resolve();
addEventListener('message', ({ data }: MessageEvent<ToWorker>) => {
  before = before
    .then(() => take(data))
    .catch((error: unknown) => answer({ kind: 'failed', id: 'id' in data ? data.id : 0, why: error instanceof Error ? error.message : String(error) }));
});
answer({ kind: 'ready', id: 0 });
