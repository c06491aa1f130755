/// Opens IFC files without holding up the page: a worker scans the bytes, several mesh the products. Where
/// no worker can be started, or all have died, the same work happens here, in slices.

import { nextTurn, type IfcAPI } from '../api';
import { IfcFile } from '../model';
import { scanStep } from '../step';
import type { Piece } from '../../model/types';
import { Mesher, unpack, type PieceGroup } from './meshing';
import { buffersOf } from './messages';
import { Reader } from './reader';

let scanner: Promise<Reader | null> | undefined;
let state: 'idle' | 'main' | 'worker' = 'idle';

export const ifcWorkerState = (): string => state;

/// The one scanning worker. A failed start is remembered; one that died later is started anew.
async function startScanner(): Promise<Reader | null> {
  const reader = await (scanner ??= Reader.start());
  return reader && !reader.alive ? (scanner = Reader.start()) : reader;
}

/// Where a worker still has a file that was scanned there, by the number of the scan. It keeps the last one.
let holder: { of: WeakRef<IfcFile>; reader: Reader; scan: number } | undefined;
/// Whether that worker is meshing; it has one file open at a time.
let lent = false;

/// Workers that start while a large file is being scanned, to mesh it right after.
let waiting: Promise<Reader | null>[] = [];
const WAIT = 30_000; // ms

function startAhead(size: number): void {
  if (waiting.length) return;
  const started = Array.from({ length: crewSize(size) - 1 }, () => Reader.start());
  waiting = started;
  setTimeout(() => {
    if (waiting !== started) return;
    waiting = [];
    for (const reader of started) void reader.then((one) => one?.stop(new Error('closed')));
  }, WAIT);
}

/// With `transfer`, the caller's own buffer moves to the worker and back, and the caller's array is empty
/// afterwards. Where pages may share memory, the bytes are put where every worker can read them.
export async function openIfcAsync(input: Uint8Array | ArrayBuffer, { worker = true, transfer = false }: { worker?: boolean; transfer?: boolean } = {}): Promise<IfcFile> {
  const bytes = input instanceof Uint8Array ? input : new Uint8Array(input);
  const reader = worker ? await startScanner() : null;
  if (!reader) {
    state = 'main';
    return new IfcFile(bytes, scanStep(bytes));
  }
  state = 'worker';
  startAhead(bytes.length);
  if (typeof SharedArrayBuffer !== 'undefined' && globalThis.crossOriginIsolated) {
    const shared = bytes.buffer instanceof SharedArrayBuffer ? bytes : new Uint8Array(new SharedArrayBuffer(bytes.length));
    if (shared !== bytes) shared.set(bytes);
    const { id, index } = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: shared, giveBack: false }));
    return held(new IfcFile(shared, index), reader, id);
  }
  const whole = transfer && bytes.byteOffset === 0 && bytes.byteLength === bytes.buffer.byteLength;
  const sent = whole ? bytes : bytes.slice();
  const answer = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: sent, giveBack: whole }), buffersOf(sent));
  return held(new IfcFile(answer.bytes ?? bytes, answer.index), reader, answer.id);
}

function held(file: IfcFile, reader: Reader, scan: number): IfcFile {
  if (!holder || holder.reader !== reader || scan > holder.scan) holder = { of: new WeakRef(file), reader, scan };
  return file;
}

export interface StreamOptions {
  onPieces: (pieces: Piece[]) => void;
  onNotes?: (notes: string[]) => void;
  /// Asked between groups; the stream ends with an error once it gives false.
  live?: () => boolean;
  workers?: number; // at most; 0 keeps the work on this thread
}

/// Large enough that messages cost little, small enough that the first arrive at once and the last ones end together.
const FIRST_CHUNK = 4;
const MOST_CHUNK = 128;
const PER_WORKER = 12e6; // bytes of a file that are worth another worker
/// What the copies of a file may take in all; where memory is shared there are none.
const MOST_COPIED = 1e9;

/// Streams the placed meshes of a model that was just opened, in the products' order, spaces last.
export async function streamPieces(api: IfcAPI, mid: number, options: StreamOptions): Promise<void> {
  const file = api.file(mid);
  const queue = new Queue(options);
  // workers read the bytes as they came; a file with edits is small work here, or was opened before them
  const { workers = Infinity } = options;
  const crew = file.edits.size || file.gone.size || !workers ? [] : await startCrew(file, workers);
  try {
    // the first says where the model stands, which takes the shape of its first element
    const origin = crew.length ? originFrom(api, mid, crew[0]) : undefined;
    await Promise.all(crew.map((member) => work(member, origin!, queue)));
  } finally {
    for (const { reader, own } of crew) {
      if (own) reader.stop(new Error('closed'));
      else {
        reader.tell({ kind: 'close' });
        lent = false;
      }
    }
  }
  await finishHere(api, mid, queue);
}

interface Member {
  reader: Reader;
  own: boolean; // started for this stream
  opened: Promise<{ products: number }>;
}

async function startCrew(file: IfcFile, wanted: number): Promise<Member[]> {
  const most = Math.min(wanted, crewSize(file.bytes.length, !(file.bytes.buffer instanceof ArrayBuffer)));
  const known = !lent && holder?.of.deref() === file && holder.reader.alive ? holder : undefined;
  if (known) {
    holder = undefined;
    lent = true;
  }
  const ahead = waiting;
  waiting = [];
  const more = most - (known ? 1 : 0);
  const started = await Promise.all(Array.from({ length: Math.max(ahead.length, more) }, (_, i) => ahead[i] ?? Reader.start()));
  const running = started.filter((reader): reader is Reader => reader?.alive === true);
  const readers = running.slice(0, more);
  for (const reader of running.slice(more)) reader.stop(new Error('closed'));
  const first = known?.reader ?? readers.shift();
  if (!first) return [];
  const channels = readers.map(() => new MessageChannel());
  const others = channels.map(({ port1 }) => port1);
  const opened = first.ask('opened', (id) => ({ kind: 'open', id, file: known?.scan ?? { bytes: file.bytes, index: file.ix }, others }), others);
  const crew = [{ reader: first, own: !known, opened }, ...readers.map((reader, i) => ({ reader, own: true, opened: reader.ask('opened', (id) => ({ kind: 'take', id, from: channels[i].port2 }), [channels[i].port2]) }))];
  for (const member of crew) member.opened.catch(() => {}); // looked at later
  // without the first, the others would wait for the file in vain
  opened.catch((error: Error) => readers.forEach((reader) => reader.stop(error)));
  return crew;
}

async function originFrom(api: IfcAPI, mid: number, { reader, opened }: Member): Promise<number[]> {
  const model = api.models.get(mid);
  if (model?.toOrigin && !model.C) {
    try {
      await opened;
      const { matrix } = await reader.ask('origin', (id) => ({ kind: 'origin', id }));
      model.C ??= matrix;
    } catch {
      // found here then
    }
  }
  return api.GetCoordinationMatrix(mid);
}

/// One worker's share: chunk after chunk, until none is left or the worker dies.
async function work({ reader, opened }: Member, origin: Promise<number[]>, queue: Queue): Promise<void> {
  const coordination = await origin;
  try {
    queue.products = (await opened).products;
  } catch {
    return;
  }
  for (let chunk = queue.next(); chunk; chunk = queue.next()) {
    const { from, to } = chunk;
    let group: PieceGroup;
    try {
      ({ group } = await reader.ask('meshed', (id) => ({ kind: 'mesh', id, from, to, coordination })));
    } catch {
      queue.again(chunk);
      return;
    }
    queue.done(chunk, group);
  }
}

/// What is left when no worker is: everything, where none could be started.
async function finishHere(api: IfcAPI, mid: number, queue: Queue): Promise<void> {
  if (queue.finished) return;
  const mesher = new Mesher(api.file(mid), api.geometry(mid));
  const coordination = api.GetCoordinationMatrix(mid);
  queue.products = mesher.products.length;
  let slice = performance.now();
  for (let chunk = queue.next(1); chunk; chunk = queue.next(1)) {
    queue.done(chunk, mesher.range(chunk.from, chunk.to, coordination));
    if (performance.now() - slice < 12) continue;
    await nextTurn();
    slice = performance.now();
  }
}

interface Chunk {
  number: number;
  from: number;
  to: number;
}

/// Products still to be meshed, and groups that wait for an earlier one.
class Queue {
  products: number | undefined;
  private from = 0;
  private count = 0;
  private readonly left: Chunk[] = []; // given back by workers that died
  private readonly waiting = new Map<number, PieceGroup>();
  private delivered = 0;

  constructor(private readonly options: StreamOptions) {}

  get finished(): boolean {
    return this.products !== undefined && this.from >= this.products && !this.left.length;
  }

  next(most = Math.min(MOST_CHUNK, FIRST_CHUNK * (1 + (this.count >> 2)))): Chunk | undefined {
    const given = this.left.shift();
    if (given || this.products === undefined || this.from >= this.products) return given;
    // towards the end they get smaller again
    const size = Math.max(1, Math.min(most, Math.ceil((this.products - this.from) / 16)));
    const chunk = { number: this.count++, from: this.from, to: this.from + size };
    this.from += size;
    return chunk;
  }

  again(chunk: Chunk): void {
    this.left.push(chunk);
  }

  done({ number }: Chunk, group: PieceGroup): void {
    this.waiting.set(number, group);
    const { live = () => true, onNotes, onPieces } = this.options;
    for (let ready = this.waiting.get(this.delivered); ready; ready = this.waiting.get(this.delivered)) {
      this.waiting.delete(this.delivered++);
      if (!live()) throw new Error('closed');
      if (ready.notes.length) onNotes?.(ready.notes);
      if (ready.heads.length) onPieces(unpack(ready));
    }
  }
}

/// How many workers mesh a file: enough for its size, no more than there are cores beside the page's own,
/// and as far as copies of the file fit in memory.
function crewSize(size: number, shared = globalThis.crossOriginIsolated === true): number {
  const cores = Math.min(8, (globalThis.navigator?.hardwareConcurrency ?? 4) - 1);
  const room = shared ? Infinity : Math.floor(MOST_COPIED / (size * 1.4 + 1));
  return Math.max(1, Math.min(cores, room, Math.ceil(size / PER_WORKER)));
}
