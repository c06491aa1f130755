/// A shared folder whose documents are checked out and in, reviewed and released. Every change runs alone: it holds the
/// folder's mutex, reads the state, writes its event to the log, and only then lets go of locks. So a program that
/// ends half-way leaves at most a lock, never work that nobody knows of.

import { sha256 } from '../../../base/sha256';
import type { VaultFolder } from './folder';
import { applyEvent, cleanNumber, cleanSettings, cleanUses, type Doc, docPath, emptyState, folded, kindOf, type Lock, type Problem, type Reference, readSnapshot, replay, samePath, type Settings, snapshotText, VAULT_DIR, type VaultEvent, type VaultState } from './log';
import { firstRevision, isWork, letterOf, nextLetter, nextWork } from './revisions';

/**
 * The log is the source of truth. The snapshot beside it only saves replaying and may be missing
 * or old.
 */
const LOG = `${VAULT_DIR}/events.log`;
const SNAPSHOT = `${VAULT_DIR}/vault.json`;
const MUTEX = `${VAULT_DIR}/mutex.json`;
/**
 * A second, short-lived mutex that guards the removal of the first.
 */
const BREAKING = `${VAULT_DIR}/breaking.json`;
const LOCKS = `${VAULT_DIR}/locks`;
const lockFile = (id: string) => `${LOCKS}/${id}.json`;
/**
 * The hash is in the name, so writing the same content again hits the same file and changes
 * nothing.
 */
const copyFile = (id: string, sha: string) => `${VAULT_DIR}/copies/${id}-${sha}`;

export interface VaultContext {
  /**
   * User and machine together are the holder of a lock, so a change of either makes one's own
   * locks look like another's.
   */
  user: string;
  machine: string;
  now?: () => number;
  sleep?: (ms: number) => Promise<void>;
  mutexWaitMs?: number;
  /**
   * Also sets how often a held mutex is renewed: six times within this span.
   */
  mutexStaleMs?: number;
  /// Reads what a document refers to; null when that can't be said.
  indexer?: (path: string, bytes: Uint8Array) => Promise<{ uses: Reference[]; number?: string } | null>;
}

export type Code =
  | ('not_found' | 'outside' | 'exists' | 'missing_file' | 'locked' | 'in_review' | 'obsolete' | 'released' | 'not_locked' | 'not_holder')
  | ('no_rev' | 'state' | 'checked_out' | 'nothing_to_submit' | 'no_approver' | 'not_approver' | 'approver_is_author' | 'no_reason' | 'not_admin' | 'no_user');

export interface Refused {
  ok: false;
  code: Code;
  /**
   * Set where somebody's lock is the reason for the refusal, or where it shows who holds the
   * document.
   */
  lock?: Lock;
}
export type Result<T = object> = ({ ok: true } & T) | Refused;

export interface Scan {
  untracked: string[];
  missing: string[]; // ids
  modified: string[];
}

/// What a change comes to: an event, and what follows once it is safely in the log.
interface Done<T> {
  type: string;
  /**
   * Its fields are laid over v, seq, type, at, user and machine.
   */
  event?: object;
  events?: readonly object[]; // several of one kind, or none
  /**
   * Runs after the log is written and before the snapshot. If it throws, the event counts all the
   * same and the next load replays the log.
   */
  after?: () => Promise<unknown>;
  result: T;
}

const STALE = 30_000; // ms after which a mutex that nobody renews was left behind
const JUST_MADE = 2000; // ms that an empty mutex file may still be filled
/**
 * How many folders deep scan walks below the root.
 */
const DEPTH = 8;
const encode = (value: unknown) => new TextEncoder().encode(typeof value === 'string' ? value : JSON.stringify(value));
/**
 * A missing file gives the same empty text as an empty one; callers that need the difference have
 * to look at the bytes.
 */
const decode = (bytes: Uint8Array | null) => new TextDecoder().decode(bytes ?? undefined);
/**
 * Trims before it cuts, so text of blanks alone becomes empty and counts as not given.
 */
const cut = (text = '', most = 500) => text.trim().slice(0, most);

/**
 * Makes the error rather than asking a question. Being busy rejects the promise, while a rule that
 * forbids a change resolves to a Refused.
 */
const isBusy = () => Object.assign(new Error('vault: the folder is busy'), { code: 'busy' });
const refuse = (code: Code, lock?: Lock | null): Refused => ({ ok: false, code, ...(lock && { lock }) });

async function hashOf(bytes: Uint8Array): Promise<string> {
  // Browsers offer crypto.subtle only in secure contexts, so a page on plain http takes the other
  // way. Both have to give the same hex text, or copies and comparisons would differ between
  // machines.
  if (!globalThis.crypto?.subtle) return sha256(bytes);
  return Array.from(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
/**
 * Null is never the same, since its length is undefined; two empty files are.
 */
const isSame = (one: Uint8Array, other: Uint8Array | null) => one.length === other?.length && one.every((byte, i) => byte === other[i]);
/**
 * Two digits for each byte, so 8 gives 16 characters. Without the padding a byte of 10 would be
 * "a" instead of "0a".
 */
const randomHex = (count: number) => Array.from(crypto.getRandomValues(new Uint8Array(count)), (byte) => byte.toString(16).padStart(2, '0')).join('');

/// Of files that were read, by their stamps.
const hashes = new WeakMap<VaultFolder, Map<string, { stamp: string; sha: string }>>();

/**
 * One person's view of a vault. State and log are what the last load or change found, so a reader
 * calls load() first, while each change loads anew under the mutex. Changes hand alone() an event
 * and leave the writing of the log to it.
 */
export class Vault {
  state: VaultState = emptyState();
  problems: Problem[] = [];
  /**
   * The log's bytes as last read or written; a change appends to them and history() reads them.
   */
  private log = new Uint8Array() as Uint8Array;
  private stamp: string | undefined; // of the log as it was read
  private readonly now: () => number;
  private readonly sleep: (ms: number) => Promise<void>;
  private last: Promise<unknown> = Promise.resolve(); // changes of this page run one after the other

  constructor(
    readonly folder: VaultFolder,
    private readonly context: VaultContext,
  ) {
    this.now = context.now ?? Date.now;
    this.sleep = context.sleep ?? ((ms) => new Promise((done) => setTimeout(done, ms)));
  }

  /**
   * Cut the same way wherever it is written or compared, so that a long name still matches its own
   * lock.
   */
  get user(): string {
    return cut(this.context.user, 80);
  }
  private get machine(): string {
    return cut(this.context.machine, 80) || 'this computer';
  }

  /// Whether the folder is a vault already.
  async load(): Promise<boolean> {
    // Cleared first, because a folder may read without telling a stamp, and an old one must not be
    // kept for the new bytes.
    this.stamp = undefined;
    this.log = (await this.folder.read(LOG, (stamp) => (this.stamp = stamp))) ?? new Uint8Array();
    const snapshot = readSnapshot(await this.folder.read(SNAPSHOT));
    // Each change adds to the log, so a snapshot made for another length is out of date. This is
    // how a kill between writing the log and the snapshot is noticed.
    if (snapshot?.logSize === this.log.length) {
      const { logSize: _, ...state } = snapshot;
      this.state = state;
      this.problems = [];
    } else {
      ({ state: this.state, problems: this.problems } = replay(decode(this.log)));
    }
    // who holds a document, its lock file says: a program that was killed may have left one that the log doesn't know
    const locked = new Set((await this.folder.list(LOCKS)).map(({ name }) => name));
    for (const doc of this.docs) {
      const isLocked = locked.has(`${doc.id}.json`);
      // Works both ways: a lock file the log doesn't know is read, and a lock the log still has
      // without a file is dropped. An empty file gives null here too.
      if (isLocked !== !!doc.lock) doc.lock = isLocked ? await this.lockOf(doc.id) : null;
    }
    // The first event, init, gets seq 1, so 0 means there is no vault yet.
    return this.state.seq > 0;
  }

  /**
   * The array is new but the documents in it are those of the state, which load() relies on when
   * it sets their locks.
   */
  get docs(): Doc[] {
    return Object.values(this.state.files).sort((a, b) => a.path.localeCompare(b.path));
  }

  /**
   * Oldest first, from the log as last loaded. Lines that can't be parsed are passed over, and
   * events without an id, such as init and settings, belong to no document.
   */
  history(id: string): VaultEvent[] {
    return decode(this.log).split('\n').flatMap((line) => {
      try {
        const event = JSON.parse(line);
        return event?.id === id ? [event as VaultEvent] : [];
      } catch {
        return [];
      }
    });
  }

  // ---- one at a time

  private nonce = '';

  /**
   * The time tells others how old the mutex is, and the nonce tells its holder that it is still
   * their own.
   */
  private record(): Uint8Array {
    return encode({ user: this.user, machine: this.machine, at: new Date(this.now()).toISOString(), nonce: this.nonce });
  }

  /**
   * Who manages to create the file has the mutex. With the defaults, a mutex of somebody else that
   * is 10 s old and never released gives a busy error after 8 s, as it is only 18 s old by then;
   * one that is 31 s old is broken at the first attempt.
   */
  async lockMutex(): Promise<void> {
    const { mutexWaitMs = 8000, mutexStaleMs = STALE } = this.context;
    // New for each change, so that a mutex left from an earlier one is not taken for this one.
    this.nonce = randomHex(8);
    const began = this.now();
    let empty = 0; // since when the file has been empty
    for (let attempt = 0; ; attempt++) {
      if (await this.folder.create(MUTEX, this.record())) return;
      const text = decode(await this.folder.read(MUTEX));
      // Keeps the first moment it was seen empty, and starts over as soon as there is text. A file
      // that vanished in between reads as empty too.
      if (!text) empty ||= this.now();
      else empty = 0;
      const age = this.now() - Date.parse(timeIn(text));
      // one that is just being made has nothing in it yet
      const stale = text ? !(age <= mutexStaleMs) : this.now() - empty > JUST_MADE;
      // Tries again at once, though somebody else may still be quicker to create the file.
      if (stale && (await this.breakMutex(text, mutexStaleMs))) continue;
      if (this.now() - began > mutexWaitMs) throw isBusy();
      // 5 to 29 ms at first and 30 ms more from the tenth attempt on. The random part keeps
      // several waiting programs from trying in step.
      await this.sleep(5 + (crypto.getRandomValues(new Uint8Array(1))[0] % 25) + 3 * Math.min(attempt, 10));
    }
  }

  /// Takes away a mutex that was left behind. Of several who find it only one may, or the last would take the mutex of
  /// the first.
  private async breakMutex(text: string, staleMs: number): Promise<boolean> {
    // Somebody else is breaking the mutex, or was killed doing so. An old file of that kind is
    // cleared, but this attempt still ends with false and the caller comes round again.
    if (!(await this.folder.create(BREAKING, this.record()))) {
      const age = this.now() - Date.parse(timeIn(decode(await this.folder.read(BREAKING))));
      if (!(age <= staleMs)) await this.folder.remove(BREAKING);
      return false;
    }
    // Read once more: between the judgement and now the holder may have renewed it, or a new one
    // may have been made, and then the text differs.
    const same = decode(await this.folder.read(MUTEX)) === text;
    if (same) await this.folder.remove(MUTEX);
    // Goes last, so that nobody else starts breaking while the mutex is being compared and
    // removed.
    await this.folder.remove(BREAKING);
    return same;
  }

  private async renew(): Promise<void> {
    // Looks first whose mutex it is, so as not to write over another's. Errors are swallowed, as
    // the timer tries again and alone() checks before it writes the log.
    if (await this.holdsMutex().catch(() => false)) await this.folder.write(MUTEX, this.record()).catch(() => {});
  }

  private async holdsMutex(): Promise<boolean> {
    // A mutex that is gone reads as empty text and is not held. Means something only after
    // lockMutex() has set the nonce.
    return decode(await this.folder.read(MUTEX)).includes(this.nonce);
  }

  /// Runs one change. What it refuses has written nothing.
  private change<T extends object>(work: () => Promise<Done<T> | Refused>): Promise<Result<T>> {
    // Waits for the change before it, so work must not call and await another change of the same
    // Vault: each would wait for the other.
    const run = this.last.then(() => this.alone(work));
    // The queue forgets a failure so that later changes still run; the caller gets it through run.
    this.last = run.catch(() => {});
    return run;
  }

  private async alone<T extends object>(work: () => Promise<Done<T> | Refused>): Promise<Result<T>> {
    if (!this.user) return refuse('no_user');
    await this.lockMutex();
    // a large file on a slow share may take longer than a mutex counts
    const renewing = setInterval(() => void this.renew(), (this.context.mutexStaleMs ?? STALE) / 6);
    try {
      // Loaded only under the mutex, so that what work() checks can't be changed by another
      // program that keeps to it.
      await this.load();
      const done = await work();
      // Only a refusal has ok; a Done has none, and that tells them apart.
      if ('ok' in done) return done;
      const about = { type: done.type, at: new Date(this.now()).toISOString(), user: this.user, machine: this.machine };
      // Numbers go on without a gap: after seq 4 two events become 5 and 6.
      const events = (done.events ?? [done.event]).map((event, i): VaultEvent => ({ v: 1, seq: this.state.seq + 1 + i, ...about, ...event }));
      // When every path was refused there is nothing to log, and the log and snapshot are left
      // alone.
      if (!events.length) return { ok: true, ...done.result };
      // Work on large files may have outlasted the mutex. Whoever lost it must not write a log
      // based on a state that others may have changed.
      if (!(await this.holdsMutex())) throw isBusy();
      // what a crash has torn off must not swallow the next event
      const torn = this.log.length > 0 && this.log.at(-1) !== 10;
      const line = encode((torn ? '\n' : '') + events.map((event) => `${JSON.stringify(event)}\n`).join(''));
      // The folder only writes whole files, so old and new bytes go out together.
      const log = new Uint8Array(this.log.length + line.length);
      log.set(this.log);
      log.set(line, this.log.length);
      // who slept so long that others took the folder over finds a log that has gone on
      await this.folder.write(LOG, log, this.stamp).catch((error: unknown) => Promise.reject((error as { code?: string }).code === 'changed' ? isBusy() : error));
      this.log = log;
      // Brings the state to where the log now is, so that after() and the snapshot see the change.
      for (const event of events) applyEvent(this.state, event);
      this.state.seq += events.length;
      await done.after?.();
      // Carries the length of the log just written, by which load() knows that it fits.
      await this.folder.write(SNAPSHOT, encode(snapshotText(this.state, log.length)));
      return { ok: true, ...done.result };
    } finally {
      // Stopped before the mutex is removed, so that no later tick renews it.
      clearInterval(renewing);
      // Only one's own is removed; after a takeover the file belongs to somebody else.
      if (await this.holdsMutex().catch(() => false)) await this.folder.remove(MUTEX).catch(() => {});
    }
  }

  // ---- documents

  private doc(id: string): Doc | undefined {
    // An id comes from outside, and hasOwn keeps one such as "constructor" from finding something
    // on the prototype.
    return Object.hasOwn(this.state.files, id) ? this.state.files[id] : undefined;
  }

  /**
   * No file and an empty file both mean no lock. Text that can't be parsed still is one, with "?"
   * as its holder, so it blocks the document until somebody breaks it.
   */
  async lockOf(id: string): Promise<Lock | null> {
    const text = decode(await this.folder.read(lockFile(id)));
    if (!text) return null;
    try {
      const { user, machine, at, note } = JSON.parse(text);
      return { user: String(user), machine: String(machine), at: String(at), note: String(note ?? '') };
    } catch {
      return { user: '?', machine: '?', at: '', note: '' };
    }
  }

  isMine({ user, machine }: Lock): boolean {
    return user === this.user && machine === this.machine;
  }

  /**
   * Null means go on. It also makes sure that the document exists, which is why callers may use
   * doc(id)! afterwards.
   */
  private async held(id: string): Promise<Refused | null> {
    if (!this.doc(id)) return refuse('not_found');
    const lock = await this.lockOf(id);
    if (!lock) return refuse('not_locked');
    return this.isMine(lock) ? null : refuse('not_holder', lock);
  }

  /**
   * From A to B; with I, O and Q left out, from H to J.
   */
  private letterAfter({ rev }: Doc): string {
    return nextLetter(letterOf(rev), this.state.settings.revSkip);
  }

  /**
   * Called before the event is logged, so the log doesn't name a copy that is still to be written.
   * A kill in between leaves a copy that nothing refers to.
   */
  private async keepCopy(id: string, bytes: Uint8Array): Promise<string> {
    const sha = await hashOf(bytes);
    await this.folder.write(copyFile(id, sha), bytes);
    return sha;
  }

  /// What the log keeps of a document's references.
  private async links(path: string, bytes: Uint8Array): Promise<{ uses?: Reference[]; number?: string }> {
    const { uses, number } = (await this.context.indexer?.(path, bytes)) ?? {};
    // Leaves a key out when nothing is known, so that spreading the result doesn't put undefined
    // over a value set before it.
    return { ...(uses && { uses: cleanUses(uses) }), ...(cleanNumber(number) && { number: cleanNumber(number) }) };
  }

  init(name: string, settings: unknown = null): Promise<Result> {
    // Any event at all makes the folder a vault, so a second init can't replace its settings.
    return this.change(async () => (this.state.seq ? refuse('exists') : { type: 'init', event: { name: cut(name, 120), settings: cleanSettings(settings) }, result: {} }));
  }

  async add(path: string, note = ''): Promise<Result<{ id: string; rev: string }>> {
    const done = await this.addAll([path], note);
    if (!done.ok) return done;
    const [made] = done.added;
    // One path gives exactly one entry, either in added or in refused.
    return made ? { ok: true, ...made } : refuse(done.refused[0]);
  }

  /// Adds files in one change, which many of them need: each change writes the whole log.
  addAll(paths: readonly string[], note = ''): Promise<Result<{ added: { id: string; rev: string }[]; refused: Code[] }>> {
    return this.change(async () => {
      // Compared in folded form, so that names differing in case alone count as the same document.
      const taken = new Set(this.docs.map((doc) => folded(doc.path)));
      const refused: Code[] = [];
      const events: ({ id: string; rev: string } & Record<string, unknown>)[] = [];
      for (const path of paths) {
        let clean: string;
        try {
          clean = docPath(path);
        } catch {
          refused.push('outside');
          continue;
        }
        // Undefined stands for a path already taken and null for a file that isn't there; the
        // codes below are chosen by that.
        const bytes = taken.has(folded(clean)) ? undefined : await this.folder.read(clean);
        if (!bytes) {
          refused.push(bytes === undefined ? 'exists' : 'missing_file');
          continue;
        }
        // Also guards against a path that comes twice in the same list: the second is refused as
        // "exists".
        taken.add(folded(clean));
        const id = randomHex(8);
        const rev = firstRevision(this.state.settings.revSkip);
        // The empty list holds unless the indexer knows better, since its result is spread after
        // it.
        events.push({ id, path: clean, kind: kindOf(clean), rev, sha: await this.keepCopy(id, bytes), size: bytes.length, uses: [], ...(await this.links(clean, bytes)), note: cut(note) });
      }
      return { type: 'add', events, result: { added: events.map(({ id, rev }) => ({ id, rev })), refused } };
    });
  }

  checkOut(id: string, { note = '', newRevision = false } = {}): Promise<Result<{ lock: Lock }>> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      const before = await this.lockOf(id);
      // One's own lock refuses too, so checking out twice is not a way to change the note.
      if (before) return refuse('locked', before);
      if (doc.state === 'review') return refuse('in_review');
      if (doc.state === 'obsolete') return refuse('obsolete');
      if (doc.state === 'released' && !newRevision) return refuse('released');
      const lock: Lock = { user: this.user, machine: this.machine, at: new Date(this.now()).toISOString(), note: cut(note) };
      // The lock file is made while the change is worked out, before the event is logged; a kill
      // in between leaves a lock without a check-out.
      const take = () => this.folder.create(lockFile(id), encode(lock));
      if (!(await take())) {
        const other = await this.lockOf(id);
        if (other) return refuse('locked', other);
        // an empty file, left by a program that was killed while it made it
        await this.folder.remove(lockFile(id));
        // A second failure means that somebody made the file in the meantime, so that lock is
        // reported.
        if (!(await take())) return refuse('locked', await this.lockOf(id));
      }
      // Put into the event so that the letter is settled at check-out: with revision A released,
      // next is B and the check-in makes B.1.
      const next = doc.state === 'released' ? this.letterAfter(doc) : undefined;
      return { type: 'checkout', event: { id, note: lock.note, ...(next && { next }) }, result: { lock } };
    });
  }

  checkIn(id: string, { note = '', keep = false } = {}): Promise<Result<{ rev: string; same: boolean }>> {
    return this.change(async () => {
      const refused = await this.held(id);
      if (refused) return refused;
      const doc = this.doc(id)!;
      const bytes = await this.folder.read(doc.path);
      if (!bytes) return refuse('missing_file');
      // a check-out that was killed half-way has left no letter
      const next = doc.next ?? (doc.state === 'released' ? this.letterAfter(doc) : undefined);
      // With a new letter pending even unchanged bytes make a revision. Otherwise the hash
      // decides, not the time of the file.
      const same = !next && (await hashOf(bytes)) === doc.sha;
      // Unchanged stays A.1, changed goes to A.2, and with B as next letter it becomes B.1.
      const rev = same ? doc.rev : next ? `${next}.1` : nextWork(doc.rev);
      const made = same ? { same: true } : { rev, sha: await this.keepCopy(id, bytes), size: bytes.length };
      // The lock goes only once the event is logged, and with keep it stays. References are read
      // again even when the bytes are the same.
      return { type: 'checkin', event: { id, note: cut(note), ...made, ...(await this.links(doc.path, bytes)), ...(keep && { keep }) }, after: async () => keep || this.folder.remove(lockFile(id)), result: { rev, same } };
    });
  }

  undoCheckOut(id: string, { revert = false } = {}): Promise<Result> {
    return this.change(async () => {
      const refused = await this.held(id);
      if (refused) return refused;
      const doc = this.doc(id)!;
      // The file is put back before the event is logged. Without a copy the change is refused and
      // the lock stays, so nothing is lost.
      if (revert && !(await this.putBack(doc, doc.sha, doc.size))) return refuse('no_rev');
      return { type: 'undo-checkout', event: { id, ...(revert && { revert }) }, after: () => this.folder.remove(lockFile(id)), result: {} };
    });
  }

  private async putBack(doc: Doc, sha: string, size: number): Promise<boolean> {
    // An empty revision needs no copy to be put back.
    const bytes = size ? await this.folder.read(copyFile(doc.id, sha)) : new Uint8Array();
    if (!bytes) return false;
    await this.folder.write(doc.path, bytes);
    return true;
  }

  submit(id: string, note = ''): Promise<Result> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      if (doc.state !== 'wip') return refuse('state');
      // Asked of the lock file, since a document under review must not have somebody still working
      // on it.
      const lock = await this.lockOf(id);
      if (lock) return refuse('checked_out', lock);
      return isWork(doc.rev) ? { type: 'submit', event: { id, note: cut(note) }, result: {} } : refuse('nothing_to_submit');
    });
  }

  reject(id: string, reason = ''): Promise<Result> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      return doc.state === 'review' ? { type: 'reject', event: { id, reason: cut(reason) }, result: {} } : refuse('state');
    });
  }

  approve(id: string, note = ''): Promise<Result<{ rev: string }>> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      if (doc.state !== 'review') return refuse('state');
      const { approvers, approverNotAuthor } = this.state.settings;
      const approver = this.user;
      // An empty list means that anyone may approve.
      if (approvers.length && !approvers.includes(approver)) return refuse('not_approver');
      // The author is whoever made the latest revision, not whoever first added the document.
      if (approverNotAuthor && doc.revs.at(-1)?.by === approver) return refuse('approver_is_author');
      // A.2 is released as A. No bytes are read or written, so what is released is the last
      // revision checked in, whatever the working file holds now.
      return { type: 'approve', event: { id, approver, note: cut(note) }, result: { rev: letterOf(doc.rev) } };
    });
  }

  obsolete(id: string, reason = ''): Promise<Result> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      if (doc.state !== 'released') return refuse('state');
      // A released document can have a lock: a check-out for a new revision that was killed before
      // its event leaves one.
      const lock = await this.lockOf(id);
      return lock ? refuse('checked_out', lock) : { type: 'obsolete', event: { id, reason: cut(reason) }, result: {} };
    });
  }

  /// Gives a document another name or folder.
  rename(id: string, to: string): Promise<Result<{ path: string }>> {
    return this.change(async () => {
      const doc = this.doc(id);
      if (!doc) return refuse('not_found');
      let path: string;
      try {
        path = docPath(to);
      } catch {
        return refuse('outside');
      }
      const lock = await this.lockOf(id);
      // The holder may rename while working; for others the file must not move away under the
      // holder.
      if (lock && !this.isMine(lock)) return refuse('locked', lock);
      if (doc.state === 'released') return refuse('released');
      if (doc.state === 'review') return refuse('in_review');
      // Leaves the document itself out, or a change of case alone would clash with its own name.
      if (this.docs.some((other) => other !== doc && samePath(other.path, path))) return refuse('exists');
      const from = doc.path;
      const bytes = await this.folder.read(from);
      if (!bytes) return refuse('missing_file');
      const onlyCase = samePath(from, path);
      // Where case doesn't count, create would find the old file under the new name and refuse, so
      // it is written over.
      if (onlyCase) await this.folder.write(path, bytes);
      else if (!(await this.folder.create(path, bytes)) && !isSame(bytes, await this.folder.read(path))) return refuse('exists'); // the same file is left of a change of name that was killed half-way
      const after = async () => {
        // where case counts, the old name is a file of its own
        const names = (await this.folder.list(from.split('/').slice(0, -1).join('/'))).map(({ name }) => name);
        // After a change of case alone, the old name is removed only if both are listed. With one
        // listed they are the same file, and removing it would lose the document.
        if (from !== path && (!onlyCase || [from, path].every((each) => names.includes(each.split('/').at(-1)!)))) await this.folder.remove(from);
      };
      return { type: 'rename', event: { id, from, to: path }, after, result: { path } };
    });
  }

  breakLock(id: string, reason: string): Promise<Result<{ lock: Lock }>> {
    return this.change(async () => {
      if (!this.doc(id)) return refuse('not_found');
      // Asked before the rights, so a missing reason is reported to anyone.
      if (!cut(reason)) return refuse('no_reason');
      if (!this.isAdmin) return refuse('not_admin');
      const lock = await this.lockOf(id);
      if (!lock) return refuse('not_locked');
      // The broken lock goes into the event, so that the log still tells whose it was once the
      // file is gone.
      return { type: 'lock-broken', event: { id, reason: cut(reason), lock }, after: () => this.folder.remove(lockFile(id)), result: { lock } };
    });
  }

  get isAdmin(): boolean {
    // An empty list makes everybody an admin, as it is in a new vault unless init sets one.
    const { admins } = this.state.settings;
    return !admins.length || admins.includes(this.user);
  }

  restore(id: string, rev: string): Promise<Result> {
    return this.change(async () => {
      const refused = await this.held(id);
      if (refused) return refused;
      const doc = this.doc(id)!;
      // The latest of that name, should there be several.
      const found = doc.revs.findLast((each) => each.rev === rev);
      // Only the working file changes. The document keeps its revision until a check-in, and the
      // lock stays with the holder.
      if (!found || !(await this.putBack(doc, found.sha, found.size))) return refuse('no_rev');
      return { type: 'restore', event: { id, rev }, result: {} };
    });
  }

  setSettings(patch: Partial<Settings>): Promise<Result<{ settings: Settings }>> {
    return this.change(async () => {
      if (!this.isAdmin) return refuse('not_admin');
      // The patch goes over the present settings, so fields it leaves out stay; the result is
      // cleaned as a whole.
      const settings = cleanSettings({ ...this.state.settings, ...patch });
      return { type: 'settings', event: { settings }, result: { settings } };
    });
  }

  /// What lies in the folder, beside what the vault knows.
  async scan(): Promise<Scan> {
    const seen: string[] = [];
    const walk = async (folder: string, depth: number) => {
      for (const { name, dir } of await this.folder.list(folder)) {
        // Dot names include the vault's own folder, whose copies and locks are no documents. Names
        // with ~$ are owner files that office programs put beside an open document.
        if (name.startsWith('.') || name.startsWith('~$')) continue;
        const path = folder ? `${folder}/${name}` : name;
        if (!dir) seen.push(path);
        else if (depth < DEPTH) await walk(path, depth + 1);
      }
    };
    await walk('', 0);
    const { docs } = this;
    // Folded, so a file whose name differs from its document's only in case isn't called
    // untracked.
    const tracked = new Set(docs.map(({ path }) => folded(path)));
    const scan: Scan = { untracked: seen.filter((path) => !tracked.has(folded(path))).sort(), missing: [], modified: [] };
    for (const doc of docs) {
      // asked for itself: it may lie deeper than the walk goes
      const sha = await this.shaOf(doc.path);
      if (!sha) scan.missing.push(doc.id);
      else if (sha !== doc.sha) scan.modified.push(doc.id);
    }
    return scan;
  }

  /// The hash of a file as it is now, or null when there is none.
  private async shaOf(path: string): Promise<string | null> {
    let known = hashes.get(this.folder);
    if (!known) hashes.set(this.folder, (known = new Map()));
    // Taken before the bytes are read: if the file changes in between, the new hash is kept under
    // the old stamp, and the next stamp no longer matches. Null means no file, undefined a folder
    // without stamps.
    const stamp = await this.folder.stamp?.(path);
    if (stamp === null) return null;
    const before = known.get(path);
    // The same stamp spares reading the file, which matters when scan goes through every document.
    if (stamp && before?.stamp === stamp) return before.sha;
    const bytes = await this.folder.read(path);
    const sha = bytes && (await hashOf(bytes));
    // Without a stamp there is nothing to tell later whether the hash still holds, so it isn't
    // kept.
    if (stamp && sha) known.set(path, { stamp, sha });
    return sha;
  }

  /// How the file of a document stands to its revision now.
  async compare({ path, sha }: Doc): Promise<'same' | 'modified' | 'missing'> {
    const now = await this.shaOf(path);
    return now === sha ? 'same' : now ? 'modified' : 'missing';
  }
}

/**
 * The empty text for what can't be read becomes NaN in Date.parse, and both callers take that as
 * too old.
 */
function timeIn(text: string): string {
  try {
    return String(JSON.parse(text).at);
  } catch {
    return '';
  }
}
