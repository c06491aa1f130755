/// Recovery copies of open documents: whatever was edited and not saved is copied soon after, so that a page
/// that dies loses little. Copies of pages that still run are theirs; those of dead ones are offered back.
///
/// A document gives either its whole data each time, or a journal: a base, then only what changed since. A new
/// base is written beside the old one and takes its place with one record, so a copy is whole at any moment.

import { AUTOSAVE, SUITE_KEY } from '../dialogs/settings';
import { type CopyRecord, type CopyStore, getBig, putBig, sizeOf } from './store';

export interface CopyJournal {
  base(): Promise<unknown> | unknown;
  delta(): Promise<unknown> | unknown;
  /// Changes when segments can't go on from the last base.
  epoch?(): number;
}

export interface DocSpec {
  id?: string;
  name?: string;
  snapshot?: () => unknown;
  journal?: CopyJournal;
  meta?: () => Record<string, unknown>;
}

export interface Copy extends CopyRecord {
  data: unknown;
  segments?: unknown[];
}

export type WarnCode = 'quota' | 'unavailable' | 'write';

export interface AutosaveParts {
  app: string;
  store: CopyStore;
  session?: string;
  locks?: Pick<LockManager, 'request' | 'query'>;
  /// Lists the sessions that run now, where a host knows better than locks.
  alive?: () => Promise<Iterable<string>> | Iterable<string>;
  now?: () => number;
  settings?: Pick<Storage, 'getItem'>;
  onError?: (code: WarnCode, error: unknown, doc?: AutosaveDoc) => void;
  /// Shows a problem to the person; each code once.
  say?: (code: WarnCode) => void;
  opts?: Partial<Options>;
}

interface Options {
  delay: number; // ms after the last edit
  maxWait: number; // ms after the first edit that is in no copy yet
  stale: number; // ms after which a silent session counts as dead
  keepDays: number;
  keepPerApp: number;
}

const DAY = 86_400_000; // ms
const BEAT = 10_000; // ms between two heartbeats
const LOCK = 'wj-autosave:';
const MOST_SEGMENTS = 200;
const LONGEST_PAUSE = 10 * 60_000; // ms between two tries to write a copy

export class Autosave {
  readonly app: string;
  readonly session: string;
  readonly store: CopyStore;
  readonly opts: Options;
  readonly docs = new Map<string, AutosaveDoc>();
  readonly warned = new Set<WarnCode>();
  readonly now: () => number;
  /// Called by every edit: an offer of copies leaves then.
  onWork?: () => void;
  private readonly ends: (() => void)[] = [];
  private started = false;

  constructor(readonly parts: AutosaveParts) {
    this.app = parts.app;
    this.session = parts.session ?? newId();
    this.store = parts.store;
    this.now = parts.now ?? Date.now;
    this.opts = { delay: AUTOSAVE.delay * 1000, maxWait: AUTOSAVE.max * 1000, stale: 60_000, keepDays: 30, keepPerApp: 20, ...parts.opts };
  }

  /// Marks this page as running, and follows the settings and the page's life.
  start(): void {
    if (this.started) return;
    this.started = true;
    const { locks, alive } = this.parts;
    if (locks) {
      const held = new Promise<void>((release) => this.ends.push(release));
      void locks.request(`${LOCK}${this.app}:${this.session}`, () => held).catch(() => {});
    } else if (!alive) {
      const beat = () => void this.store.putBeat(this.app, this.session, this.now()).catch(() => {});
      beat();
      const timer = setInterval(beat, BEAT);
      this.ends.push(() => clearInterval(timer), () => void this.store.delBeat(this.app, this.session).catch(() => {}));
    }
    this.applySetting();
    if (typeof addEventListener !== 'function') return;
    const stop = new AbortController();
    const { signal } = stop;
    this.ends.push(() => stop.abort());
    addEventListener('wj-autosave-setting', () => this.applySetting(), { signal });
    addEventListener('storage', (event) => (event.key === SUITE_KEY || event.key === null) && this.applySetting(), { signal });
    // a hidden page may never be shown again
    document.addEventListener('visibilitychange', () => document.hidden && this.flush(), { signal });
    addEventListener('pagehide', () => this.flush(), { signal });
  }

  /// Ends what `start` began. The copies stay for the next start.
  stop(): void {
    for (const end of this.ends.splice(0).reverse()) end();
    for (const doc of this.docs.values()) doc.cancel();
    this.started = false;
  }

  private flush(): void {
    for (const doc of this.docs.values()) doc.write();
  }

  doc(spec: DocSpec): AutosaveDoc {
    const { journal } = spec;
    if (!spec.snapshot && !(journal?.base && journal.delta)) throw new Error('Autosave.doc needs snapshot() or a journal.');
    const doc = new AutosaveDoc(this, spec);
    this.docs.set(doc.id, doc);
    return doc;
  }

  /// Reads the interval setting again; gives whether the timing changed.
  applySetting(): boolean {
    const { delay, maxWait } = readInterval(this.parts.settings ?? globalThis.localStorage) ?? { delay: AUTOSAVE.delay * 1000, maxWait: AUTOSAVE.max * 1000 };
    if (delay === this.opts.delay && maxWait === this.opts.maxWait) return false;
    Object.assign(this.opts, { delay, maxWait });
    for (const doc of this.docs.values()) doc.retime();
    return true;
  }

  records(): Promise<CopyRecord[]> {
    return this.store.index(this.app);
  }

  /// The copies that can be offered back, newest first. Old ones, and more than anybody looks through, go.
  async orphans(): Promise<CopyRecord[]> {
    const live = await liveSessions(this);
    const dead = (await this.records()).filter(({ session }) => !live.has(session)).sort((a, b) => b.savedAt - a.savedAt);
    const kept: CopyRecord[] = [];
    for (const record of dead) {
      const old = this.now() - record.savedAt > this.opts.keepDays * DAY;
      if (old || kept.length >= this.opts.keepPerApp) await this.store.del(record.key).catch(() => {});
      else kept.push(record);
    }
    if (!this.parts.locks && !this.parts.alive) {
      for (const { session } of await this.store.beats(this.app)) if (!live.has(session)) await this.store.delBeat(this.app, session).catch(() => {});
    }
    return kept;
  }

  /// A copy with its data, or nothing when it is gone: another page recovered or discarded it.
  async load(which: CopyRecord | string): Promise<Copy | undefined> {
    const key = typeof which === 'string' ? which : which.key;
    const record = (await this.records()).find((each) => each.key === key);
    const data = record && (await getBig(this.store, baseKey(record)));
    if (!record || data === undefined || data === null) return undefined;
    if (!record.journal) return { ...record, data };
    const segments: unknown[] = [];
    for (let at = 0; at < record.segs; at++) {
      const segment = await getBig(this.store, segmentKey(record, at));
      // a missing one ends the copy at the last whole state before it
      if (segment === undefined) break;
      segments.push(segment);
    }
    return { ...record, data, segments };
  }

  discard(key: string): Promise<void> {
    return this.store.del(key).catch(() => {});
  }

  warn(code: WarnCode, error: unknown, doc?: AutosaveDoc): void {
    try {
      this.parts.onError?.(code, error, doc);
    } catch {
      // the application's own trouble is no reason to stop copying
    }
    if (this.warned.has(code)) return;
    this.warned.add(code);
    this.parts.say?.(code);
  }
}

const baseKey = ({ key, at }: CopyRecord) => `${key}/${at}`;
const segmentKey = (record: CopyRecord, number: number) => `${baseKey(record)}/s${number}`;

export class AutosaveDoc {
  readonly id: string;
  readonly key: string;
  name: string;
  dirty = false;
  rev = 0; // counts the edits
  firstDirty: number | undefined;
  savedAt: number | undefined;
  saving: Promise<void> | undefined;
  gen = 0; // a write that began before a `clean` or `close` must not leave a copy behind
  closed = false;
  /// Called after each copy that was written.
  onSaved?: () => void;

  private record: CopyRecord | undefined;
  private epoch: number | undefined;
  private baseBytes = 0;
  private failures = 0; // writes in a row
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly owner: Autosave,
    private readonly spec: DocSpec,
  ) {
    this.id = spec.id ?? newId();
    this.name = spec.name ?? '';
    this.key = [owner.app, owner.session, this.id].join('|');
  }

  /// After every edit.
  changed(): void {
    if (this.closed) return;
    this.owner.onWork?.();
    this.dirty = true;
    this.rev++;
    this.firstDirty ??= this.owner.now();
    this.retime();
  }

  /// Times the waiting copy again.
  retime(): void {
    if (!this.dirty || this.closed) return;
    const { delay, maxWait } = this.owner.opts;
    const left = (this.firstDirty ?? 0) + maxWait - this.owner.now();
    this.cancel();
    this.timer = setTimeout(() => this.write(), Math.max(0, Math.min(delay, left)));
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  /// The document is as a file has it again: there is nothing to recover.
  async clean(): Promise<void> {
    this.cancel();
    this.dirty = false;
    this.firstDirty = this.savedAt = undefined;
    this.gen++;
    this.record = undefined;
    await this.owner.store.del(this.key).catch(() => {});
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    this.owner.docs.delete(this.id);
    await this.clean();
  }

  async rename(name: string): Promise<void> {
    this.name = name;
    // a write on its way takes the new name along
    if (!this.record || this.saving) return;
    this.record = { ...this.record, name };
    await this.owner.store.putIndex(this.record).catch(() => {});
  }

  /// Writes what is not copied yet, now. Only one write runs at a time.
  write(): void {
    this.cancel(); // what comes during a write is timed anew at its end
    if (!this.dirty || this.closed || this.saving) return;
    const { gen, rev } = this;
    this.saving = this.copy(gen)
      .then(
        () => {
          this.failures = 0;
          if (gen !== this.gen || rev !== this.rev) return;
          this.dirty = false;
          this.firstDirty = undefined;
        },
        (error: unknown) => {
          // what the journal gave may not have arrived, so the next copy begins anew
          this.epoch = undefined;
          this.failures++;
          const name = (error as Error | undefined)?.name ?? '';
          const code = /quota/i.test(`${name} ${String(error)}`) ? 'quota' : /did not allow/.test(String(error)) ? 'unavailable' : 'write';
          this.owner.warn(code, error, this);
        },
      )
      .finally(() => {
        this.saving = undefined;
        if (this.dirty && !this.closed) {
          // edits that came meanwhile are waiting since now
          if (rev !== this.rev) this.firstDirty = this.owner.now();
          // what can't be written now will hardly be in a few seconds, and putting a large model together takes time
          this.timer ??= setTimeout(() => this.write(), Math.max(this.owner.opts.delay, Math.min(LONGEST_PAUSE, this.owner.opts.delay * 4 ** (this.failures - 1))));
        }
      });
  }

  private async copy(gen: number): Promise<void> {
    const { store, now } = this.owner;
    const { journal, snapshot } = this.spec;
    const before = this.record;
    const epoch = journal?.epoch?.() ?? 0;
    const goesOn = journal && before && this.epoch === epoch && before.segs < MOST_SEGMENTS && before.size < this.baseBytes * 2 + 1_000_000;
    const data = goesOn ? await journal.delta() : await (journal ? journal.base() : snapshot!());
    if (data === undefined || data === null || gen !== this.gen) {
      // a journal that can't go on says so by its epoch
      if (goesOn && journal.epoch && journal.epoch() !== epoch && gen === this.gen) return this.copy(gen);
      return;
    }
    const size = sizeOfData(data);
    const record: CopyRecord = {
      key: this.key,
      app: this.owner.app,
      session: this.owner.session,
      id: this.id,
      journal: !!journal,
      at: goesOn ? before.at : (before?.at ?? 0) + 1,
      segs: goesOn ? before.segs + 1 : 0,
      size: goesOn ? before.size + size : size,
      name: this.name,
      savedAt: now(),
      meta: {},
    };
    await putBig(store, goesOn ? segmentKey(record, before.segs) : baseKey(record), data, size);
    Object.assign(record, { name: this.name, savedAt: now(), meta: this.spec.meta?.() ?? {} });
    if (gen === this.gen) await store.putIndex(record);
    if (gen !== this.gen) return store.del(this.key);
    this.record = record;
    this.savedAt = record.savedAt;
    this.epoch = epoch;
    if (!goesOn) {
      this.baseBytes = size;
      if (before) await store.del(baseKey(before)).catch(() => {});
    }
    this.onSaved?.();
  }
}

/// Data that carries its bytes tells its own size.
function sizeOfData(data: unknown): number {
  const bytes = (data as { bytes?: unknown } | null)?.bytes;
  return typeof bytes === 'number' ? bytes : ArrayBuffer.isView(bytes) ? bytes.byteLength : sizeOf(data);
}

/// The sessions of an application that run now; its own is always among them.
export async function liveSessions({ app, session, parts, store, opts, now }: Autosave): Promise<Set<string>> {
  if (parts.alive) return new Set(await parts.alive());
  const live = new Set([session]);
  if (parts.locks) {
    const prefix = `${LOCK}${app}:`;
    const { held = [], pending = [] } = await parts.locks.query();
    for (const { name = '' } of [...held, ...pending]) if (name.startsWith(prefix)) live.add(name.slice(prefix.length));
  } else {
    for (const beat of await store.beats(app)) if (now() - beat.beat < opts.stale) live.add(beat.session);
  }
  return live;
}

/// The interval that the person set, in milliseconds, or nothing.
export function readInterval(settings: Pick<Storage, 'getItem'> | undefined): { delay: number; maxWait: number } | null {
  let record: unknown;
  try {
    record = JSON.parse(settings?.getItem(SUITE_KEY) ?? 'null');
  } catch {
    return null;
  }
  const { asDelay, asMax } = (typeof record === 'object' && record !== null ? record : {}) as Record<string, unknown>;
  const seconds = (value: unknown, usual: number) =>
    typeof value === 'number' && Number.isFinite(value) ? Math.min(AUTOSAVE.most, Math.max(AUTOSAVE.least, value)) : usual;
  if (!Number.isFinite(asDelay) && !Number.isFinite(asMax)) return null;
  const delay = seconds(asDelay, AUTOSAVE.delay) * 1000;
  return { delay, maxWait: Math.max(delay, seconds(asMax, AUTOSAVE.max) * 1000) };
}

export function newId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
