/// Scans files and meshes their products off the page's thread.

import { IfcAPI, nextTurn } from '../api';
import { setBooleanKernel } from '../geometry/booleans';
import { loadBooleanKernel } from '../../../base/boolean-kernel';
import { Geometry } from '../geometry/products';
import { IfcFile, tablesOf } from '../model';
import { scanStep } from '../step';
import { Mesher, productsOf } from './meshing';
import { arraysOf, buffersOf, copied, shared, type FromWorker, type Handed, type Scanned, type ToWorker } from './messages';

const KEPT_FOR = 30_000; // ms that a scanned file waits here to be meshed
const LONGEST_TRIAL = 3000; // ms
const NOBODY = -1; // has asked for the answers of a trial

let kept: { file: number; scanned: Scanned } | undefined;
let mesher: Mesher | undefined;
let asked = 0; // messages that are not done with
/// Without it, convex openings are still cut. It loads while nobody waits for it yet.
const kernel = loadBooleanKernel().then(setBooleanKernel, () => {});

const answer = (message: FromWorker, move: Transferable[] = []) => postMessage(message, { transfer: move });

async function take(message: ToWorker): Promise<void> {
  switch (message.kind) {
    case 'scan':
      return scan(message);
    case 'warm':
      await kernel;
      return warm(message.bytes);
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
    case 'products': {
      const { ids, elements } = productsOf(opened().geometry);
      answer({ kind: 'products', id: message.id, products: ids, elements }, buffersOf(ids));
      return;
    }
    case 'origin': {
      const { geometry } = opened();
      const api = new IfcAPI();
      const mid = api.AdoptModel(geometry.f, { COORDINATE_TO_ORIGIN: true });
      api.models.get(mid)!.geo = geometry;
      answer({ kind: 'origin', id: message.id, matrix: api.GetCoordinationMatrix(mid) });
      return;
    }
    case 'mesh': {
      const group = opened().group(message.products, message.coordination);
      answer({ kind: 'meshed', id: message.id, group }, buffersOf(group.heads));
      return;
    }
    case 'close':
      mesher = undefined;
  }
}

function scan({ id, bytes, giveBack, share }: Extract<ToWorker, { kind: 'scan' }>): void {
  const index = scanStep(bytes);
  const scanned = { bytes, index, tables: tablesOf(index) };
  if (share) {
    answer({ kind: 'scanned', id, ...copied(scanned, shared) });
    return;
  }
  const mine = { file: id, scanned: copied(scanned, (array) => (array === bytes && !giveBack ? array : copyOf(array))) };
  kept = mine;
  setTimeout(() => kept === mine && (kept = undefined), KEPT_FOR);
  const { tables } = scanned;
  answer({ kind: 'scanned', id, index, tables, ...(giveBack ? { bytes } : {}) }, buffersOf(...arraysOf(scanned), ...(giveBack ? [bytes] : [])));
}

/// Code becomes fast only after it ran for a while. A worker that waits for a large file to be scanned runs on
/// the beginning of it, again and again, until it is asked for something.
async function warm(bytes: Uint8Array): Promise<void> {
  const index = scanStep(bytes);
  const made = { bytes, index, tables: tablesOf(index) };
  // as it would come in a message: objects of another make would need their code made anew
  const scanned = structuredClone(globalThis.crossOriginIsolated ? copied(made, shared) : made);
  const file = new IfcFile(scanned.bytes, scanned.index, scanned.tables);
  const until = performance.now() + LONGEST_TRIAL;
  let answered = false;
  for (let slice = performance.now(); slice < until; ) {
    const trial = new Mesher(new Geometry(file));
    const { ids } = productsOf(trial.geometry);
    if (!ids.length) return;
    for (let i = 0; i < ids.length; i++) {
      const group = trial.group(ids.subarray(i, i + 1), [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
      // the first time that arrays are given away, the browser drops all code that was made fast for such arrays
      if (!answered) answer({ kind: 'meshed', id: NOBODY, group }, buffersOf(group.heads));
      answered = true;
      if (performance.now() - slice < 12) continue;
      await nextTurn();
      if (asked > 1) return;
      slice = performance.now();
    }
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

async function open(id: number, { bytes, index, tables }: Scanned): Promise<void> {
  mesher = new Mesher(new Geometry(new IfcFile(bytes, index, tables)));
  await kernel;
  answer({ kind: 'opened', id });
}

const copyOf = <T extends Uint8Array | Uint16Array | Uint32Array | Int32Array>(array: T): T => array.slice() as T;

function hand({ others, ...scanned }: Handed): void {
  let waiting = others;
  while (waiting.length) {
    const [to, ...half] = waiting.slice(0, Math.ceil(waiting.length / 2));
    waiting = waiting.slice(half.length + 1);
    const copy = copied(scanned, copyOf);
    to.postMessage({ ...copy, others: half } satisfies Handed, [...buffersOf(copy.bytes, ...arraysOf(copy)), ...half]);
  }
}

// one message after the other: opening waits for the kernel, and meshing must wait for it
let before = Promise.resolve();
addEventListener('message', ({ data }: MessageEvent<ToWorker>) => {
  asked++;
  before = before
    .then(() => take(data))
    .catch((error: unknown) => answer({ kind: 'failed', id: 'id' in data ? data.id : 0, why: error instanceof Error ? error.message : String(error) }))
    .finally(() => asked--);
});
answer({ kind: 'ready', id: 0 });
