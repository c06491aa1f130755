/// Opens IFC files without holding up the page: a worker scans the bytes, several mesh the products. Where
/// no worker can be started, the same work happens here, in slices.

import { nextTurn, type IfcAPI } from '../api';
import { IfcFile } from '../model';
import { scanStep } from '../step';
import type { Piece } from '../../model/types';
import { Mesher, unpack, type PieceGroup } from './meshing';
import { buffersOf, type FromWorker, type ToWorker } from './messages';

type Answer<K extends FromWorker['kind']> = Extract<FromWorker, { kind: K }>;

/// A worker with its open questions. When it dies, they fail; nothing waits for ever.
class Reader {
  private readonly worker: Worker;
  private readonly waiting = new Map<number, { resolve: (answer: never) => void; reject: (error: Error) => void }>();
  private next = 1;
  private dead: Error | undefined;

  constructor() {
    this.worker = new Worker(new URL('./reader.worker.ts', import.meta.url), { type: 'module' });
    this.worker.onmessage = ({ data }: MessageEvent<FromWorker>) => {
      const asked = this.waiting.get(data.id);
      this.waiting.delete(data.id);
      if (data.kind === 'failed') asked?.reject(new Error(data.why));
      else asked?.resolve(data as never);
    };
    const fail = (event: Event) => this.fail(new Error((event as ErrorEvent).message || 'The reading worker stopped'));
    this.worker.onerror = fail;
    this.worker.onmessageerror = fail;
  }

  ask<K extends FromWorker['kind']>(_kind: K, message: (id: number) => ToWorker, move: Transferable[] = []): Promise<Answer<K>> {
    if (this.dead) return Promise.reject(this.dead);
    const id = this.next++;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.worker.postMessage(message(id), move);
    });
  }

  fail(error: Error): void {
    this.dead = error;
    for (const { reject } of this.waiting.values()) reject(error);
    this.waiting.clear();
    this.worker.terminate();
  }
  get alive(): boolean {
    return !this.dead;
  }
}

let scanner: Reader | null | undefined;
let state: 'idle' | 'main' | 'worker' = 'idle';

export const ifcWorkerState = (): string => state;

const canStart = (): boolean => typeof Worker !== 'undefined' && typeof window !== 'undefined';

function startScanner(): Reader | null {
  if (scanner !== undefined && (scanner === null || scanner.alive)) return scanner;
  try {
    scanner = canStart() ? new Reader() : null;
  } catch {
    scanner = null;
  }
  return scanner;
}

/// With `transfer`, the caller's own buffer moves to the worker and back, and the caller's array is empty
/// afterwards. Where pages may share memory, the bytes are put where every worker can read them.
export async function openIfcAsync(input: Uint8Array | ArrayBuffer, { worker = true, transfer = false }: { worker?: boolean; transfer?: boolean } = {}): Promise<IfcFile> {
  const bytes = input instanceof Uint8Array ? input : new Uint8Array(input);
  const reader = worker ? startScanner() : null;
  if (!reader) {
    state = 'main';
    return new IfcFile(bytes, scanStep(bytes));
  }
  state = 'worker';
  if (typeof SharedArrayBuffer !== 'undefined' && globalThis.crossOriginIsolated) {
    const shared = bytes.buffer instanceof SharedArrayBuffer ? bytes : new Uint8Array(new SharedArrayBuffer(bytes.length));
    if (shared !== bytes) shared.set(bytes);
    const { index } = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: shared, giveBack: false }));
    return new IfcFile(shared, index);
  }
  const whole = transfer && bytes.byteOffset === 0 && bytes.byteLength === bytes.buffer.byteLength;
  const sent = whole ? bytes : bytes.slice();
  const answer = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: sent, giveBack: whole }), buffersOf(sent));
  return new IfcFile(answer.bytes ?? bytes, answer.index);
}

export interface StreamOptions {
  onPieces: (pieces: Piece[]) => void;
  onNotes?: (notes: string[]) => void;
  /// Asked between groups; the stream ends with an error once it gives false.
  live?: () => boolean;
  workers?: number;
}

/// Large enough that messages cost little, small enough that the first arrive at once and the last ones end together.
const FIRST_CHUNK = 8;
const MOST_CHUNK = 256;

/// Streams the placed meshes of a model that was just opened, in the products' order, spaces last.
export async function streamPieces(api: IfcAPI, mid: number, { onPieces, onNotes, live = () => true, workers = spare() }: StreamOptions): Promise<void> {
  const deliver = (group: PieceGroup) => {
    if (!live()) throw new Error('closed');
    if (group.notes.length) onNotes?.(group.notes);
    if (group.heads.length) onPieces(unpack(group));
  };
  const file = api.file(mid);
  const coordination = api.GetCoordinationMatrix(mid);
  // workers read the bytes as they came; a file with edits is small work here, or was opened before them
  const apart = workers > 0 && canStart() && !file.edits.size && !file.gone.size;
  if (!apart) {
    const mesher = new Mesher(file, coordination, api.geometry(mid));
    for (let at = 0; at < mesher.products.length; ) {
      const started = performance.now();
      let to = at;
      while (to < mesher.products.length && performance.now() - started < 12) deliver(mesher.range(to, ++to));
      at = to;
      await nextTurn();
    }
    return;
  }

  const shared = !(file.bytes.buffer instanceof ArrayBuffer);
  // every worker needs the bytes; where they can't be shared, fewer workers keep the memory in bounds
  const most = shared ? workers : Math.max(1, Math.min(workers, Math.floor(400e6 / Math.max(1, file.bytes.length))));
  const pool: Reader[] = [];
  const done = new Map<number, PieceGroup>(); // groups that wait for an earlier one
  let delivered = 0;
  let next = 0;
  let chunk = 0;
  let failure: unknown;
  try {
    const work = async (): Promise<void> => {
      const reader = new Reader();
      pool.push(reader);
      const { products } = await reader.ask('opened', (id) => ({ kind: 'open', id, bytes: file.bytes, index: plainIndex(file), coordination }));
      while (next < products && failure === undefined) {
        const number = chunk++;
        const from = next;
        const size = Math.max(1, Math.min(MOST_CHUNK, FIRST_CHUNK * (1 + number), Math.ceil((products - from) / (most * 2))));
        next = from + size;
        const { group } = await reader.ask('meshed', (id) => ({ kind: 'mesh', id, from, to: from + size }));
        done.set(number, group);
        for (let ready = done.get(delivered); ready; ready = done.get(delivered)) {
          done.delete(delivered++);
          deliver(ready);
        }
      }
    };
    await Promise.all(
      Array.from({ length: most }, () =>
        work().catch((error: unknown) => {
          failure ??= error;
          throw error;
        }),
      ),
    );
  } finally {
    for (const reader of pool) reader.fail(new Error('closed'));
  }
}

const plainIndex = ({ ix }: IfcFile) => ix;

/// Cores left for meshing beside the page itself.
function spare(): number {
  return Math.max(1, Math.min(8, (globalThis.navigator?.hardwareConcurrency ?? 4) - 1));
}
