/// Fetches the pictures of map servers and keeps them. At most six requests run at once, in the order in which the
/// painter asked; what it no longer wants when its turn comes is never sent. An answer counts only when it is a picture
/// of a usual size. A layer whose server keeps failing is left in peace until the person switches it on again.

import { readAnswer } from '../../../base/bytes';
import { clean } from './clean';

export const FETCH_OPTS: RequestInit = { mode: 'cors', credentials: 'omit', referrerPolicy: 'no-referrer', cache: 'default' };
export const MAX_ACTIVE = 6;
export const MAX_CACHE = 200;
const MOST_FAILS = 6; // in a row, before a layer is blocked
const MOST_BYTES = 16 * 1024 * 1024;
const MOST_PIXELS = 8192; // a side
const PATIENCE = 20_000; // ms for one picture

export type Mode = 'plan' | 'drape';

/// A picture from a server, or one on its way. `plans` belongs to the painter.
export interface Entry<P = unknown> {
  status: 'queued' | 'loading' | 'ok' | 'none' | 'failed'; // none: the server has no picture of that place
  img: ImageBitmap | null;
  ctrl: AbortController | null;
  layer: string; // id of the layer that asked first
  plans: Map<string, P>;
  used: number; // ms, when it was last asked for
}

/// What happened to a layer since it was switched on.
export interface RunState {
  blocked: boolean;
  fails: number; // in a row
  good: boolean; // a picture came
  note: { key: string; values?: Record<string, unknown> } | null; // its last problem
}

export interface StoreHost {
  /// Whether maps may use the internet now.
  internet(): boolean;
  state(layer: string): RunState;
  /// A picture came, or a layer's state changed.
  changed(what: 'picture' | 'state'): void;
  fetch?: typeof fetch;
  decode?(picture: Blob): Promise<ImageBitmap>;
  now?(): number;
}

export class TileStore<P = unknown> {
  readonly cache = new Map<string, Entry<P>>();
  readonly wanted: Record<Mode, Set<string>> = { plan: new Set(), drape: new Set() };
  private queue: string[] = [];
  private active = 0;

  constructor(private readonly host: StoreHost) {}

  /// The picture of an address, asked for where it isn't there yet. Null when nothing may be asked.
  want(url: string, layer: string, mode: Mode): Entry<P> | null {
    this.wanted[mode].add(url);
    const now = (this.host.now ?? Date.now)();
    const known = this.cache.get(url);
    if (known) {
      known.used = now;
      return known;
    }
    if (!this.host.internet() || this.host.state(layer).blocked) return null;
    const entry: Entry<P> = { status: 'queued', img: null, ctrl: null, layer, plans: new Map(), used: now };
    this.cache.set(url, entry);
    this.queue.push(url);
    this.pump();
    return entry;
  }

  /// A picture that is there already. It isn't asked for.
  have(url: string): Entry<P> | null {
    const entry = this.cache.get(url);
    return entry?.status === 'ok' ? entry : null;
  }

  /// Ends what nobody wants any more, after a paint.
  settle(): void {
    for (const [url, { status, ctrl }] of this.cache) if (status === 'loading' && !this.isWanted(url)) ctrl?.abort();
    if (this.cache.size <= MAX_CACHE) return;
    const old = [...this.cache].filter(([url, { status }]) => !this.isWanted(url) && status !== 'queued' && status !== 'loading').sort(([, a], [, b]) => a.used - b.used);
    for (const [url] of old.slice(0, this.cache.size - MAX_CACHE)) this.drop(url);
  }

  /// Ends all requests of a layer, or of all; failures are forgotten, so that they are tried anew.
  stop(layer?: string): void {
    for (const [url, entry] of this.cache) {
      if (layer !== undefined && entry.layer !== layer) continue;
      entry.ctrl?.abort();
      if (entry.status !== 'ok') this.drop(url);
    }
  }

  dispose(): void {
    this.stop();
    for (const url of [...this.cache.keys()]) this.drop(url);
  }

  private drop(url: string): void {
    this.cache.get(url)?.img?.close();
    this.cache.delete(url);
  }

  private isWanted(url: string): boolean {
    return this.wanted.plan.has(url) || this.wanted.drape.has(url);
  }

  private pump(): void {
    while (this.active < MAX_ACTIVE && this.queue.length) {
      const url = this.queue.shift()!;
      const entry = this.cache.get(url);
      if (entry?.status !== 'queued') continue;
      if (!this.isWanted(url) || this.host.state(entry.layer).blocked || !this.host.internet()) {
        this.cache.delete(url);
        continue;
      }
      entry.status = 'loading';
      entry.ctrl = new AbortController();
      this.active++;
      void this.load(url, entry, entry.ctrl).finally(() => {
        this.active--;
        this.pump();
      });
    }
  }

  private async load(url: string, entry: Entry<P>, ctrl: AbortController): Promise<void> {
    const state = this.host.state(entry.layer);
    let late = false;
    const clock = setTimeout(() => {
      late = true;
      ctrl.abort();
    }, PATIENCE);
    try {
      const img = await this.picture(url, ctrl.signal);
      if (ctrl.signal.aborted || this.cache.get(url) !== entry) return void img?.close();
      entry.img = img;
      entry.status = img ? 'ok' : 'none';
      state.fails = 0;
      state.good ||= !!img;
      // a place without a picture is nothing unusual, a service without any is
      const note = state.good ? null : { key: 'mapl.http.404' };
      if (note?.key !== state.note?.key) {
        state.note = note;
        this.host.changed('state');
      }
      this.host.changed('picture');
    } catch (error) {
      if (ctrl.signal.aborted && !late) {
        if (this.cache.get(url) === entry) this.cache.delete(url); // it may be wanted again
        return;
      }
      entry.status = 'failed';
      state.fails++;
      state.note = late ? { key: 'mapl.err.slow' } : error instanceof Answer ? error.note : { key: 'mapl.err.server' };
      if (state.fails >= MOST_FAILS) state.blocked = true;
      this.host.changed('state');
    } finally {
      clearTimeout(clock);
      entry.ctrl = null;
    }
  }

  /// Null where the server has no picture of that place, which is no failure.
  private async picture(url: string, signal: AbortSignal): Promise<ImageBitmap | null> {
    const answer = await (this.host.fetch ?? fetch)(url, { ...FETCH_OPTS, signal });
    if (answer.status === 404 || answer.status === 204 || answer.status === 400) return null; // 400 also for a zoom that isn't served
    if (answer.status === 401 || answer.status === 403) throw new Answer({ key: 'mapl.http.denied', values: { status: answer.status } });
    if (!answer.ok) throw new Answer({ key: 'mapl.http.status', values: { status: answer.status } });
    const type = (answer.headers.get('content-type') ?? '').split(';')[0].trim().toLowerCase();
    const bytes = await readAnswer(answer, MOST_BYTES);
    // drawings could bring more than a picture; servers that refuse a view answer with text
    if (!bytes || (type && !/^(image\/(?!svg)|application\/octet-stream$|binary\/)/.test(type))) {
      const said = bytes && /xml|text|json/.test(type) ? clean(new TextDecoder().decode(bytes.subarray(0, 4000)).replace(/<[^>]*>/g, ' '), 160) : '';
      throw new Answer(said ? { key: 'mapl.err.said', values: { said } } : { key: 'mapl.err.nopicture' });
    }
    const img = await (this.host.decode ?? createImageBitmap)(new Blob([bytes], { type })).catch(() => null);
    if (img && img.width <= MOST_PIXELS && img.height <= MOST_PIXELS) return img;
    img?.close();
    throw new Answer({ key: 'mapl.err.nopicture' });
  }
}

class Answer extends Error {
  constructor(readonly note: NonNullable<RunState['note']>) {
    super(note.key);
  }
}
