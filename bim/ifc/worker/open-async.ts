/// Opens IFC files without holding up the page: a worker scans the bytes, several mesh the products. Where
/// no worker can be started, or all have died, the same work happens here, in slices.

import type { Piece } from '../meshes';
import { nextTurn, type IfcAPI } from '../api';
import { IfcFile } from '../model';
import { scanStep } from '../step';
import { Mesher, productsOf, unpack, type PieceGroup, type Products } from './meshing';
import { buffersOf, shared } from './messages';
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
/// Whether the scanning worker is meshing; it has one file open at a time.
let lent = false;

/// Workers that mesh. They start while a large file is being scanned, and stay a while for the next one.
const idle: Promise<Reader | null>[] = [];
const STAY = 30_000; // ms
const TRIAL = 4e6; // bytes that they get used to
let leaving: ReturnType<typeof setTimeout> | undefined;

function stay(readers: Promise<Reader | null>[]): void {
  idle.push(...readers);
  clearTimeout(leaving);
  leaving = setTimeout(() => {
    for (const reader of idle.splice(0)) void reader.then((one) => one?.stop(new Error('closed')));
  }, STAY);
}

/// Tells that a file is about to be opened: the workers for a large one start now. The earlier, the better they
/// are at their work by the time it comes.
export function expectIfc(bytes: Uint8Array): void {
  const wanted = crewSize(bytes.length) - 1;
  if (wanted < 1) return;
  const beginning = bytes.slice(0, TRIAL);
  // those that wait already practise on this file as well: each has shapes of its own
  for (const reader of idle) void reader.then((one) => one?.tell({ kind: 'warm', bytes: beginning }));
  if (wanted > idle.length) startAhead(wanted - idle.length, beginning);
}

/// The same while the person still chooses a file, with any small model to practise on.
export function prepareIfc(practice: Uint8Array): void {
  void startScanner();
  const more = crewSize(Infinity, true) - 1 - idle.length; // the page itself has something to load meanwhile
  if (more > 0) startAhead(more, practice);
}

function startAhead(count: number, practice: Uint8Array): void {
  const started = Array.from({ length: count }, () => Reader.start());
  for (const reader of started) void reader.then((one) => one?.tell({ kind: 'warm', bytes: practice }));
  stay(started);
}

const GLIMPSE = 32; // products at a time

/// Shows what the beginning of a file has in it while the rest still arrives. It may lack what comes later, such as
/// the openings of a wall; the finished model takes its place.
export async function glimpse(beginning: Uint8Array, onPieces: (pieces: Piece[]) => void, live: () => boolean): Promise<void> {
  const reader = await (idle.shift() ?? Reader.start());
  if (!reader?.alive) return;
  try {
    const share = mayShare();
    const { id: scan, index, tables, bytes } = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: beginning, giveBack: false, share }), buffersOf(beginning));
    await reader.ask('opened', (id) => ({ kind: 'open', id, file: bytes ? { bytes, index, tables } : scan, others: [] }));
    const { products: ids, elements } = await reader.ask('products', (id) => ({ kind: 'products', id }));
    if (!elements) return;
    const { matrix } = await reader.ask('origin', (id) => ({ kind: 'origin', id }));
    for (let from = 0; from < elements && live(); from += GLIMPSE) {
      const { group } = await reader.ask('meshed', (id) => ({ kind: 'mesh', id, products: ids.slice(from, Math.min(elements, from + GLIMPSE)), coordination: matrix }));
      if (live()) onPieces(unpack(group, { ids, elements }, from));
    }
  } catch {
    // the whole file comes soon
  } finally {
    reader.tell({ kind: 'close' });
    if (reader.alive) stay([Promise.resolve(reader)]);
  }
}

const mayShare = (): boolean => typeof SharedArrayBuffer !== 'undefined' && globalThis.crossOriginIsolated === true;

/// With `transfer`, the caller's own buffer moves to the worker and back, and the caller's array is empty
/// afterwards. Where pages may share memory, the file ends up where every worker can read it.
export async function openIfcAsync(input: Uint8Array | ArrayBuffer, { worker = true, transfer = false }: { worker?: boolean; transfer?: boolean } = {}): Promise<IfcFile> {
  const bytes = input instanceof Uint8Array ? input : new Uint8Array(input);
  const reader = worker ? await startScanner() : null;
  if (!reader) {
    state = 'main';
    return new IfcFile(bytes, scanStep(bytes));
  }
  state = 'worker';
  expectIfc(bytes);
  const share = mayShare();
  const whole = transfer && bytes.byteOffset === 0 && bytes.byteLength === bytes.buffer.byteLength;
  const sent = whole ? bytes : share ? shared(bytes) : bytes.slice();
  const { id, index, tables, bytes: back } = await reader.ask('scanned', (id) => ({ kind: 'scan', id, bytes: sent, giveBack: whole, share }), buffersOf(sent));
  const file = new IfcFile(back ?? bytes, index, tables);
  if (!share && (!holder || holder.reader !== reader || id > holder.scan)) holder = { of: new WeakRef(file), reader, scan: id };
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
const LONGEST_STRETCH = 1024; // products of one worker in a row
const AHEAD = 2; // chunks a worker has at a time, so that it never waits for a busy page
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
    const begun = crew.length ? begin(api, mid, crew, queue) : undefined;
    await Promise.all(
      crew.flatMap((member) => {
        const mine = { at: 0, end: 0 };
        return Array.from({ length: AHEAD }, () => work(member, mine, crew.length, begun!, queue));
      }),
    );
  } catch (error) {
    queue.stopped = true; // the workers may be at another file soon
    throw error;
  } finally {
    for (const { reader } of crew) reader.tell({ kind: 'close' });
    if (crew.some(({ own }) => !own)) lent = false;
    stay(crew.filter(({ reader, own }) => own && reader.alive).map(({ reader }) => Promise.resolve(reader)));
  }
  await finishHere(api, mid, queue);
}

interface Member {
  reader: Reader;
  own: boolean; // started for this stream
  opened: Promise<unknown>;
}

async function startCrew(file: IfcFile, wanted: number): Promise<Member[]> {
  const { bytes, ix: index, tables } = file;
  const common = !(bytes.buffer instanceof ArrayBuffer);
  const most = Math.min(wanted, crewSize(bytes.length, common));
  const free = lent ? null : await scanner;
  const held = !common && holder?.of.deref() === file && holder.reader === free ? holder : undefined;
  const known = !lent && free?.alive && (common || held) ? free : undefined;
  if (known) {
    holder = undefined;
    lent = true;
  }
  const more = most - (known ? 1 : 0);
  const ahead = idle.splice(0, more);
  const started = await Promise.all(Array.from({ length: more }, (_, i) => ahead[i] ?? Reader.start()));
  const readers = started.filter((reader): reader is Reader => reader?.alive === true);
  // where memory is shared, the one that only scanned yet comes last: the others ran on a part of the file already
  const all = !known ? readers : common ? [...readers, known] : [known, ...readers];
  const member = (reader: Reader, opened: Promise<unknown>): Member => {
    opened.catch(() => {}); // looked at later
    return { reader, own: reader !== known, opened };
  };
  if (common) return all.map((reader) => member(reader, reader.ask('opened', (id) => ({ kind: 'open', id, file: { bytes, index, tables }, others: [] }))));

  const [first, ...rest] = all;
  if (!first) return [];
  const channels = rest.map(() => new MessageChannel());
  const others = channels.map(({ port1 }) => port1);
  const opened = first.ask('opened', (id) => ({ kind: 'open', id, file: held?.scan ?? { bytes, index, tables }, others }), others);
  // without the first, the others would wait for the file in vain
  opened.catch((error: Error) => rest.forEach((reader) => reader.stop(error)));
  return [member(first, opened), ...rest.map((reader, i) => member(reader, reader.ask('opened', (id) => ({ kind: 'take', id, from: channels[i].port2 }), [channels[i].port2])))];
}

/// Asks the first worker what there is to mesh, and where the model stands, which takes the shape of its first element.
/// Gives the coordination matrix.
async function begin(api: IfcAPI, mid: number, crew: Member[], queue: Queue): Promise<number[]> {
  const model = api.models.get(mid);
  try {
    const [{ reader, opened }] = crew;
    await opened;
    const [{ products, elements }, origin] = await Promise.all([
      reader.ask('products', (id) => ({ kind: 'products', id })),
      model?.toOrigin && !model.C ? reader.ask('origin', (id) => ({ kind: 'origin', id })) : undefined,
    ]);
    if (model && origin) model.C ??= origin.matrix;
    queue.products = { ids: products, elements };
  } catch {
    // found here then
  }
  return api.GetCoordinationMatrix(mid);
}

/// One worker's share: chunk after chunk, until none is left or the worker dies.
async function work({ reader, opened }: Member, mine: Stretch, crew: number, begun: Promise<number[]>, queue: Queue): Promise<void> {
  const coordination = await begun;
  try {
    await opened;
  } catch {
    return;
  }
  for (let chunk = queue.next(mine, crew); chunk; chunk = queue.next(mine, crew)) {
    const { products } = chunk;
    let group: PieceGroup;
    try {
      ({ group } = await reader.ask('meshed', (id) => ({ kind: 'mesh', id, products, coordination })));
    } catch {
      queue.again(chunk, mine);
      return;
    }
    queue.done(chunk, group);
  }
}

/// What is left when no worker is: everything, where none could be started.
async function finishHere(api: IfcAPI, mid: number, queue: Queue): Promise<void> {
  if (queue.finished) return;
  const geometry = api.geometry(mid);
  const mesher = new Mesher(geometry);
  const coordination = api.GetCoordinationMatrix(mid);
  queue.products ??= productsOf(geometry);
  const mine = { at: 0, end: 0 };
  let slice = performance.now();
  for (let chunk = queue.next(mine, 1, 1); chunk; chunk = queue.next(mine, 1, 1)) {
    queue.done(chunk, mesher.group(chunk.products, coordination));
    if (performance.now() - slice < 12) continue;
    await nextTurn();
    slice = performance.now();
  }
}

interface Chunk {
  from: number; // place of its first product among all
  products: Uint32Array;
}

/// A stretch of products that one worker goes through. Neighbours in a file share shapes, and whoever meshed a
/// shape has it still.
interface Stretch {
  at: number;
  end: number;
}

/// Products still to be meshed, and groups that wait for an earlier one.
class Queue {
  products: Products | undefined;
  stopped = false;
  private from = 0; // no worker has what comes from here on
  private count = 0;
  private readonly left: Chunk[] = []; // given back by workers that died
  private readonly open = new Set<Stretch>();
  private readonly orphans = new Set<Stretch>(); // of workers that died
  private readonly waiting = new Map<number, [Chunk, PieceGroup]>(); // by the place of their first product
  private delivered = 0;

  constructor(private readonly options: StreamOptions) {}

  get finished(): boolean {
    return this.products !== undefined && this.from >= this.products.ids.length && !this.left.length && !this.open.size;
  }

  /// The next products for a worker, out of its own stretch as long as that lasts.
  next(mine: Stretch, crew = 1, most = Math.min(MOST_CHUNK, FIRST_CHUNK * (1 + (this.count >> 2)))): Chunk | undefined {
    if (this.stopped) return undefined;
    const given = this.left.shift();
    const { products } = this;
    if (given || !products) return given;
    if (mine.at >= mine.end) {
      this.open.delete(mine);
      const all = products.ids.length;
      // towards the end they get smaller, so that all are done at one time
      const size = Math.min(LONGEST_STRETCH, Math.max(MOST_CHUNK / 4, Math.ceil((all - this.from) / (crew * 3))));
      mine.at = this.from;
      this.from = mine.end = Math.min(all, mine.at + size);
      if (mine.at >= all) return this.abandoned();
      this.open.add(mine);
    }
    const from = mine.at;
    mine.at = Math.min(mine.end, from + most);
    this.count++;
    return { from, products: products.ids.slice(from, mine.at) };
  }

  /// What a worker that died still had before it.
  private abandoned(): Chunk | undefined {
    for (const stretch of this.open) if (this.orphans.has(stretch)) return this.next(stretch);
    return undefined;
  }

  again(chunk: Chunk, mine: Stretch): void {
    this.left.push(chunk);
    this.orphans.add(mine);
  }

  done(chunk: Chunk, group: PieceGroup): void {
    this.waiting.set(chunk.from, [chunk, group]);
    const { live = () => true, onNotes, onPieces } = this.options;
    for (let ready = this.waiting.get(this.delivered); ready; ready = this.waiting.get(this.delivered)) {
      this.waiting.delete(this.delivered);
      if (!live()) throw new Error('closed');
      const [{ from, products }, { notes, heads }] = ready;
      this.delivered = from + products.length;
      if (notes.length) onNotes?.(notes);
      if (heads.length) onPieces(unpack(ready[1], this.products!, from));
    }
  }
}

/// How many workers mesh a file: enough for its size, no more than there are cores beside the page's own,
/// and as far as copies of the file fit in memory.
function crewSize(size: number, common = mayShare()): number {
  const cores = Math.min(8, (globalThis.navigator?.hardwareConcurrency ?? 4) - 1);
  const room = common ? Infinity : Math.floor(MOST_COPIED / (size * 1.6 + 1));
  return Math.max(1, Math.min(cores, room, Math.ceil(size / PER_WORKER)));
}
