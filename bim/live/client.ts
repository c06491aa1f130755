/// One person's end of a live session. It keeps the connection, sends what the person does while that already stands
/// in their own model, and brings in what others do, in the order that holds for everybody.
///
/// What was not decided yet is taken off the model before the decided state changes under it, and put back on
/// afterwards. So every model in the session is the same decided lines, plus at most its own person's last moments.

import { CLOSED } from '../../base/live-relay';
import { parseCode, parseLinkSecret } from './keys/codes';
import { joinerHandshake, type JoinerHandshake, type Secret } from './keys/handshake';
import { KeyError, type SealedSession } from './keys/sealed';
import { bytesOf, type Commit, type EditRefusal, type Envelope, keysOf, packed, type Peer, plain, readEnvelope, recordOf, type Rejoin, type Role, whole } from './messages';
import { type Op, readOps, touchedBy } from './operations';
import { Arriving, type InPieces, inPieces } from './pieces';
import { CONTEXT, FRAME, MOST_HELD, PROTOCOL, TAG } from './protocol';
import type { MakeTransport, Transport } from './transport';
import { Versions } from './versions';

/// Own commits are in the model already; those of others come from afar; undecided edits go off and on again.
export type Origin = 'own' | 'remote' | 'rollback' | 'rebase';

export interface Snapshot {
  name: string;
  bytes: Uint8Array; // the file
}

/// The model, as the session sees it.
export interface ModelAdapter {
  /// Hands over what the person wrote and was not sent yet.
  flush(): void;
  apply(ops: Op[], origin: Origin): void;
  /// What takes operations back, worked out from the model as it stands.
  invert(ops: Op[]): Op[];
  validate(ops: Op[]): string | null;
  snapshot(): Snapshot;
  /// Opens a snapshot as the model.
  load(snapshot: Snapshot): Promise<void>;
  /// The line numbers to use from now on.
  claim(from: number, to: number): void;
  /// After a batch: `by` are the others whose edits it brought.
  afterApply(batch: { commits: number; by: number[]; label: string }): void;
}

export type EditKind = 'do' | 'undo' | 'redo';

export interface LocalEdit {
  label: string;
  ops: Op[];
  inverse: Op[];
  kind?: EditKind;
  about?: unknown; // comes back with a refusal
}

interface Pending extends Required<LocalEdit> {
  n: number;
  seen: number; // the last commit that the person had when they made it
  heard: number; // refusals until then
  applied: boolean;
}

export interface Refused extends EditRefusal {
  label: string;
  kind: EditKind;
  about: unknown;
}

export type Status = 'connecting' | 'reconnecting' | 'receiving' | 'live' | 'ended';

export type EndReason = 'bad-code' | 'bad-link' | 'wrong-code' | 'handshake' | 'nobody' | 'left' | (string & {});

interface Events {
  status: Status;
  peer: Peer;
  refused: Refused;
  presence: number; // whose
  held: number; // by whom
  decided: null; // nothing of the person's own waits any more
  handover: { way: unknown; session: unknown }; // the host leaves the session to this window
  receiving: number; // part of the model that is there, 0 to 1
}

export interface Timers {
  after(ms: number, run: () => void): () => void;
  every(ms: number, run: () => void): () => void;
}

export interface ClientOptions {
  name: string;
  code?: string;
  link?: { room: string; secret: string };
  secure?: boolean; // false within one page
  now?: () => number;
  timers?: Timers;
}

const platformTimers: Timers = {
  after(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
  every(ms, run) {
    const timer = setInterval(run, ms);
    return () => clearInterval(timer);
  },
};

const CONNECT = 10_000; // ms
const TICK = 1000;
const STALLED = 1500;
const SILENT = 15_000;
const PING = 4000;
const HOLD = 2500; // between two times of saying what is held
const LONGEST_WAIT = 5000; // between two tries
const REFUSED_BACK = 8; // times, after which the session is another one
const TRIES = 4; // to reach a session that nobody answers for

interface Connection {
  transport: Transport | null;
  opened: boolean;
  phase: 'open' | 'pake2' | 'pake4' | 'hello';
  cancelTimeout: () => void;
}

/// What one person changed last.
export interface ChangesOf {
  c: number;
  name: string;
  n: number; // how many things
  keys: string[]; // as many as the limit allows
}

type Incoming = { commit: Commit } | { refusal: EditRefusal } | { end: string };

export class LiveClient {
  status: Status = 'connecting';
  ended: EndReason | null = null;
  c = 0; // own number
  role: Role = 'editor';
  q = 0; // the last commit applied
  session = '';
  copy = false; // the model that came is the person's own: a class
  helper = false; // looks on, and may begin to help
  readonly peers = new Map<number, Peer>();
  readonly presence = new Map<number, unknown>();
  readonly holds = new Map<number, ReadonlySet<string>>(); // what the others work on
  lastPresence: Record<string, unknown> = {};
  readonly versions = new Versions();

  private readonly lastEdits = new Map<string, number>(); // key to who changed it last
  private connection: Connection | null = null;
  private welcomed = false;
  private keys: SealedSession | null = null;
  private handshake: JoinerHandshake | null = null;
  private rejoin: Rejoin | null = null;
  private hasModel = false; // all of it has arrived
  private waits = false; // for the model
  private opening = false; // the application takes it
  private packedModel: PackedModel | null = null; // as it was last sent to somebody
  private arriving: Arriving | null = null;
  private readonly asked = new Map<number, number>(); // who waits for the model to which of their requests
  private inbox: Incoming[] = [];
  private flushing = false;
  private pending: Pending[] = [];
  private lastN = 0;
  private heard = 0;
  private readonly validated = new Set<string>();
  private lastFrame = 0;
  private lastTick = 0;
  private lastPing = 0;
  private lastHold = 0;
  private readonly myHolds = new Set<string>();
  private tries = 0;
  private refusedBack = 0; // times in a row that coming back failed
  private stopTicking: (() => void) | null = null;
  private readonly now: () => number;
  private readonly timers: Timers;
  private readonly listeners: { [K in keyof Events]?: Set<(value: Events[K]) => void> } = {};

  constructor(
    private makeTransport: MakeTransport,
    private readonly adapter: ModelAdapter,
    private options: ClientOptions,
  ) {
    this.now = options.now ?? (() => performance.now());
    this.timers = options.timers ?? platformTimers;
  }

  on<K extends keyof Events>(event: K, listener: (value: Events[K]) => void): () => void {
    const all = (this.listeners[event] ??= new Set() as never) as Set<(value: Events[K]) => void>;
    all.add(listener);
    return () => void all.delete(listener);
  }

  private emit<K extends keyof Events>(event: K, value: Events[K]): void {
    for (const listener of this.listeners[event] ?? []) listener(value);
  }

  private become(status: Status): void {
    if (this.status === status) return;
    this.status = status;
    this.emit('status', status);
  }

  // ---- connecting

  connect(): void {
    if (this.ended) return;
    this.become(this.rejoin ? 'reconnecting' : 'connecting');
    this.welcomed = false;
    this.holds.clear(); // they are told anew
    this.keys = this.handshake = null;
    const connection: Connection = { transport: null, opened: false, phase: 'open', cancelTimeout: () => {} };
    this.connection = connection;
    const isCurrent = () => this.connection === connection;
    connection.cancelTimeout = this.timers.after(CONNECT, () => {
      if (!isCurrent() || connection.opened) return;
      connection.transport?.close();
      this.dropped('connect timeout');
    });
    const opened = () => {
      if (!isCurrent()) return;
      // a transport within the page may open before it is here
      if (!connection.transport) return queueMicrotask(opened);
      connection.opened = true;
      connection.cancelTimeout();
      this.lastFrame = this.now();
      this.first(connection);
    };
    connection.transport = this.makeTransport({
      open: opened,
      message: (frame) => isCurrent() && this.frame(connection, frame),
      close: (reason, code) => {
        connection.cancelTimeout();
        if (isCurrent()) this.dropped(reason, code);
      },
    });
    this.stopTicking ??= this.timers.every(TICK, () => this.tick());
  }

  /// Goes on in a session that this window holds now.
  stayWith(transport: MakeTransport): void {
    this.makeTransport = transport;
    this.options = { ...this.options, secure: false };
    this.hangUp('handover');
  }

  private dropped(_reason: string, code = 0): void {
    const { rejoin } = this;
    this.connection = null;
    this.welcomed = false;
    if (this.ended) return;
    // who was in knows the secret: what failed then is the way
    if (code === CLOSED.wrong && (!rejoin || ++this.refusedBack >= REFUSED_BACK)) return this.finish(rejoin ? 'over' : 'wrong-code');
    if (code === CLOSED.full) return this.finish('full');
    if (!rejoin && code === CLOSED.nobody && ++this.tries >= TRIES) return this.finish('nobody');
    this.arriving = null;
    this.become(rejoin ? 'reconnecting' : 'connecting');
    const wait = Math.min(LONGEST_WAIT, 200 * 2 ** Math.min(this.tries++, 5));
    this.timers.after(wait, () => !this.connection && this.connect());
  }

  private hangUp(reason: string): void {
    const { connection } = this;
    this.dropped(reason);
    connection?.transport?.close();
  }

  /// Ends this client for good. The model stays as it is.
  finish(reason: EndReason): void {
    if (this.ended) return;
    this.ended = reason;
    this.stopTicking?.();
    const { connection } = this;
    this.connection = null;
    connection?.transport?.close();
    this.become('ended');
  }

  private first(connection: Connection): void {
    const { code, link, secure = true } = this.options;
    if (!secure) return this.hello(connection);
    let way: { secret: Secret; context: string; kid: string } | null = this.rejoin;
    if (!way && code !== undefined) {
      const parsed = parseCode(code);
      if (!parsed) return this.finish('bad-code');
      way = { ...parsed, kid: parsed.tag };
    }
    if (!way) {
      const secret = link && parseLinkSecret(link.secret);
      if (!link || !secret) return this.finish('bad-link');
      way = { secret, context: CONTEXT.link + link.room, kid: link.room };
    }
    this.handshake = joinerHandshake(way.secret, way.context);
    connection.phase = 'pake2';
    connection.transport!.send(packed(TAG.pake, { kid: way.kid, m: this.handshake.message }));
  }

  private exchange(connection: Connection, { t, b }: Envelope): void {
    if (t !== TAG.pake || !(b.m instanceof Uint8Array)) return this.hangUp('handshake');
    try {
      if (connection.phase === 'pake2') {
        const confirmation = this.handshake!.receive(b.m);
        connection.phase = 'pake4';
        return connection.transport!.send(packed(TAG.pake, { m: confirmation }));
      }
      this.keys = this.handshake!.finish(b.m);
      this.handshake = null;
    } catch (error) {
      if (this.rejoin) return this.hangUp('handshake');
      return this.finish(error instanceof KeyError && error.code === 'wrong_code' ? 'wrong-code' : 'handshake');
    }
    this.hello(connection);
  }

  private hello(connection: Connection): void {
    connection.phase = 'hello';
    this.send(TAG.hello, { v: PROTOCOL, name: this.options.name, q: this.q, heard: this.heard, model: this.hasModel });
  }

  private send(tag: string, body: object): void {
    const { connection, keys } = this;
    if (!connection?.transport) return;
    const envelope = packed(tag, body);
    if (this.options.secure === false) return connection.transport.send(envelope);
    if (keys) for (const frame of keys.seal(envelope)) connection.transport.send(frame);
  }

  private tick(): void {
    const now = this.now();
    const stalled = now - this.lastTick > STALLED;
    this.lastTick = now;
    if (!this.connection?.opened || this.ended) return;
    if (this.welcomed && this.myHolds.size && now - this.lastHold >= HOLD) this.tellHolds();
    if (this.options.secure === false) return;
    // a page that stood still has not heard, which doesn't mean that nobody spoke
    if (stalled || this.loading) this.lastFrame = Math.max(this.lastFrame, now - TICK);
    if (now - this.lastFrame > SILENT) return this.hangUp('silent');
    if (this.welcomed && now - this.lastPing >= PING) {
      this.lastPing = now;
      this.send(TAG.ping, {});
    }
    if (this.welcomed && !this.loading) this.adapter.flush();
  }

  // ---- messages

  private frame(connection: Connection, frame: Uint8Array): void {
    this.lastFrame = this.now();
    let envelope: Envelope;
    try {
      let body = frame;
      if (this.keys) {
        const opened = this.keys.open(frame);
        if (opened.kind !== FRAME.data) return;
        body = opened.body;
      }
      envelope = readEnvelope(body);
    } catch {
      return this.hangUp('bad frame');
    }
    if (connection.phase === 'pake2' || connection.phase === 'pake4') this.exchange(connection, envelope);
    else this.message(envelope);
  }

  private message({ t, b }: Envelope): void {
    switch (t) {
      case TAG.welcome:
        return this.welcome(b);
      case TAG.model:
        return void this.receive(b);
      case TAG.commit: {
        const ops = readOps(b.ops);
        if (!ops) return this.hangUp('bad frame');
        return this.take({ commit: { q: whole(b.q), c: whole(b.c), n: whole(b.n), label: plain(b.label), ops, touched: touchedBy(ops) } });
      }
      case TAG.refused:
        return this.take({ refusal: { n: whole(b.n), reason: plain(b.reason), by: whole(b.by), byName: plain(b.byName, 60) } });
      case TAG.end:
        return this.take({ end: plain(b.reason) || 'over' });
      case TAG.peer:
        return this.peer(b);
      case TAG.presence: {
        const c = whole(b.c);
        if (this.peers.get(c)?.state !== 'here') return;
        this.presence.set(c, b.r);
        return this.emit('presence', c);
      }
      case TAG.held: {
        const c = whole(b.c);
        this.holds.set(c, new Set(keysOf(b.keys, MOST_HELD)));
        return this.emit('held', c);
      }
      case TAG.handover:
        return this.emit('handover', { way: b.way, session: b.session });
      case TAG.ids:
        return this.claim(b.ids);
      case TAG.validate:
        return this.validate(whole(b.c), whole(b.n), readOps(b.ops));
      case TAG.want:
        return void this.makeSnapshot(whole(b.for), whole(b.s));
    }
  }

  private claim(ids: unknown): void {
    if (Array.isArray(ids)) this.adapter.claim(whole(ids[0]), whole(ids[1]));
  }

  private welcome(b: Envelope['b']): void {
    const { secret, context, kid } = recordOf(b.rejoin);
    this.rejoin = { secret: bytesOf(secret), context: plain(context), kid: plain(kid) };
    this.c = whole(b.c);
    this.role = plain(b.role) as Role;
    this.session = plain(b.session);
    this.copy = b.copy === true;
    this.helper = b.helper === true;
    this.welcomed = true;
    this.tries = this.refusedBack = 0;
    this.waits = b.model === true;
    this.claim(b.ids);
    this.become('receiving');
    if (!this.waits) {
      this.hasModel = true;
      if (!this.opening) this.goOn();
    }
  }

  private get loading(): boolean {
    return this.waits || this.opening;
  }

  /// The model and the connection are there.
  private goOn(): void {
    // the host knows by their numbers which of them it has
    for (const edit of this.pending) this.propose(edit);
    this.become('live');
    this.flushSoon();
  }

  private peer(b: Envelope['b']): void {
    const c = whole(b.c);
    const peer: Peer = { c, name: plain(b.name, 60), role: plain(b.role) as Role, state: plain(b.state) as Peer['state'] };
    this.peers.set(c, peer);
    if (c === this.c) this.role = peer.role;
    if (peer.state !== 'here') this.presence.delete(c);
    this.emit('peer', peer);
  }

  private async receive(b: Envelope['b']): Promise<void> {
    if (!this.waits || whole(b.i) !== (this.arriving?.count ?? 0)) return;
    try {
      const arriving = (this.arriving ??= new Arriving(whole(b.size), plain(b.enc)));
      arriving.add(bytesOf(b.data));
      this.send(TAG.got, {});
      this.emit('receiving', arriving.count / arriving.of);
      if (arriving.count < arriving.of) return;
      this.arriving = null;
      this.q = whole(b.q);
      this.hasModel = this.opening = true;
      this.waits = false;
      await this.adapter.load({ name: plain(b.name), bytes: await arriving.whole() });
    } catch (error) {
      console.error(error);
      return this.finish('no-model');
    }
    this.opening = false;
    if (this.welcomed && !this.ended) this.goOn();
  }

  /// Begins to work in a pupil's copy, or only looks on again.
  help(on: boolean): void {
    this.send(TAG.help, { on });
  }

  setPresence(record: Record<string, unknown>): void {
    this.lastPresence = record;
    if (this.welcomed) this.send(TAG.presence, { r: record });
  }

  /// Keeps others from changing things while the person works on them. An empty list lets go of all.
  hold(keys: Iterable<string>): void {
    const wanted = new Set(keys);
    if (wanted.size === this.myHolds.size && [...wanted].every((key) => this.myHolds.has(key))) return;
    this.myHolds.clear();
    for (const key of wanted) this.myHolds.add(key);
    this.tellHolds();
  }

  private tellHolds(): void {
    this.lastHold = this.now();
    if (this.welcomed) this.send(TAG.hold, { keys: [...this.myHolds] });
  }

  get othersHold(): boolean {
    return !this.ended && [...this.holds.values()].some(({ size }) => size);
  }

  /// Who works on one of these things now, or null when nobody else does.
  holderOf(keys: Iterable<string>): Peer | null {
    if (!this.othersHold) return null;
    for (const key of keys) for (const [c, held] of this.holds) if (held.has(key)) return this.peers.get(c) ?? null;
    return null;
  }

  // ---- own edits

  /// Sends an edit that is in the model already.
  localChange({ label, ops, inverse, kind = 'do', about = null }: LocalEdit): void {
    const edit: Pending = { label, ops, inverse, kind, about, n: ++this.lastN, seen: this.q, heard: this.heard, applied: true };
    this.pending.push(edit);
    if (this.welcomed && !this.loading) this.propose(edit);
  }

  private propose({ n, label, ops, seen, heard }: Pending): void {
    this.send(TAG.edit, { n, label, ops, seen, heard });
  }

  get undecided(): number {
    return this.pending.length;
  }

  /// Who changed what last since the person joined, whoever did most first.
  changedBy({ keep = () => true, cap = 5000 }: { keep?: (key: string) => boolean; cap?: number } = {}): { groups: ChangesOf[]; total: number; capped: boolean } {
    const groups = new Map<number, ChangesOf>();
    let total = 0;
    for (const [key, c] of this.lastEdits) {
      if (!keep(key)) continue;
      let group = groups.get(c);
      if (!group) groups.set(c, (group = { c, name: this.peers.get(c)?.name ?? '', n: 0, keys: [] }));
      group.n++;
      if (total++ < cap) group.keys.push(key);
    }
    return { groups: [...groups.values()].sort((a, b) => b.n - a.n || a.c - b.c), total, capped: total > cap };
  }

  /// Completes when the model holds exactly what is decided.
  async whenSettled(timeoutMs = 10_000): Promise<number> {
    const until = this.now() + timeoutMs;
    for (;;) {
      if (!this.loading) this.adapter.flush();
      if (!this.pending.length && !this.inbox.length && !this.loading && !this.flushing && !this.validated.size) return this.q;
      if (this.ended) throw new Error('the session is over');
      if (this.now() > until) throw new Error('edits still waiting');
      await new Promise<void>((done) => this.timers.after(10, done));
    }
  }

  // ---- what was decided

  private take(item: Incoming): void {
    this.inbox.push(item);
    this.flushSoon();
  }

  private flushSoon(): void {
    if (this.flushing) return;
    this.flushing = true;
    queueMicrotask(() => {
      this.flushing = false;
      this.flush();
    });
  }

  private takeOff(): void {
    for (const edit of this.pending.toReversed()) {
      if (!edit.applied) continue;
      this.adapter.apply(edit.inverse, 'rollback');
      edit.applied = false;
    }
  }

  private putBack(doomed = new Set<string>()): void {
    for (const edit of this.pending) {
      if (edit.applied) continue;
      const touched = touchedBy(edit.ops);
      // it will be refused, too; until then, what others did must not seem undone
      if (this.versions.clash(touched, this.c, edit.seen) || touched.some(({ k }) => doomed.has(k))) {
        for (const { k } of touched) doomed.add(k);
        continue;
      }
      try {
        edit.inverse = this.adapter.invert(edit.ops);
        this.adapter.apply(edit.ops, 'rebase');
        edit.applied = true;
      } catch (error) {
        this.adapter.apply(edit.inverse, 'rollback'); // of what was written until then
        console.warn('An edit waits for its refusal.', error);
      }
    }
  }

  private flush(): void {
    if (this.loading || !this.inbox.length) return;
    this.adapter.flush();
    const items = this.inbox.splice(0);
    const refused: Refused[] = [];
    const doomed = new Set<string>(); // what refused edits were about
    const by = new Set<number>();
    let commits = 0;
    let label = '';
    let end = '';
    // own commits in their order are in the model already
    const first = this.pending[0];
    const only = items.length === 1 && 'commit' in items[0] ? items[0].commit : null;
    const quiet = only?.c === this.c && first?.n === only.n && first.applied;
    if (!quiet) this.takeOff();
    for (const item of items) {
      if ('end' in item) end = item.end;
      else if ('refusal' in item) {
        this.heard++;
        const at = this.pending.findIndex(({ n }) => n === item.refusal.n);
        if (at < 0) continue;
        const [{ label, kind, about, ops }] = this.pending.splice(at, 1);
        for (const { k } of touchedBy(ops)) doomed.add(k);
        refused.push({ ...item.refusal, byName: item.refusal.byName || (this.peers.get(item.refusal.by)?.name ?? ''), label, kind, about });
      } else if (this.commit(item.commit, quiet)) {
        commits++;
        if (item.commit.c === this.c) continue;
        by.add(item.commit.c);
        ({ label } = item.commit);
      }
    }
    if (!quiet) this.putBack(doomed);
    this.adapter.afterApply({ commits, by: [...by], label });
    for (const refusal of refused) this.emit('refused', refusal);
    if (!this.pending.length) this.emit('decided', null);
    if (end) this.finish(end);
  }

  private commit({ q, c, n, ops, touched }: Commit, quiet: boolean): boolean {
    if (q <= this.q) return false;
    if (q > this.q + 1) {
      // what is missing comes with the next connection
      queueMicrotask(() => this.hangUp('gap'));
      return false;
    }
    this.q = q;
    this.versions.record(touched, c, q);
    for (const { k, m } of touched) {
      if (m !== 'r') this.lastEdits.set(k, c);
      if (m === 'd') this.myHolds.delete(k);
    }
    const at = c === this.c ? this.pending.findIndex((edit) => edit.n === n) : -1;
    if (at >= 0) this.pending.splice(at, 1);
    if (quiet) return true;
    if (!this.validated.delete(`${c}:${n}`)) this.adapter.apply(ops, 'remote');
    return true;
  }

  // ---- for the session's host

  private validate(c: number, n: number, ops: Op[] | null): void {
    this.flush();
    this.adapter.flush();
    this.takeOff();
    let reason = ops ? this.adapter.validate(ops) : 'invalid';
    // an own edit stays among those that wait
    if (ops && !reason && c !== this.c) {
      const inverse = this.adapter.invert(ops);
      try {
        this.adapter.apply(ops, 'remote');
        this.validated.add(`${c}:${n}`);
      } catch {
        this.adapter.apply(inverse, 'rollback');
        reason = 'invalid';
      }
    }
    this.putBack();
    this.send(TAG.valid, { c, n, ok: !reason, ...(reason && { reason }) });
  }

  /// Sends the model to somebody in pieces, the first before the last are ready.
  private async makeSnapshot(wantedBy: number, s: number): Promise<void> {
    this.asked.set(wantedBy, s);
    const { q, name, enc, size, pieces } = this.snapshotNow();
    const of = pieces.length;
    for (let i = 0; i < of; i++) {
      const data = await pieces[i]();
      if (this.asked.get(wantedBy) !== s || this.ended) return; // they came anew, and get it anew
      this.send(TAG.snap, { for: wantedBy, s, q, i, of, name, enc, size, data });
    }
  }

  /// The decided state. Many who join at once get the same.
  private snapshotNow(): PackedModel {
    this.flush();
    this.adapter.flush();
    const q = this.q + this.validated.size;
    if (this.packedModel?.q === q) return this.packedModel;
    this.takeOff();
    try {
      const { name, bytes } = this.adapter.snapshot();
      return (this.packedModel = { q, name, ...inPieces(bytes) });
    } finally {
      this.putBack();
      this.adapter.afterApply({ commits: 0, by: [], label: '' });
    }
  }
}

interface PackedModel extends InPieces {
  q: number; // the last commit in it
  name: string;
}
