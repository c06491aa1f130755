/// The host's side of a live session. It lets people in, puts their edits into one order, has each checked against
/// the model, and passes the result to everybody. It holds no model itself: the client in the host's own window
/// answers for it.
///
/// An edit is refused when it would undo what others did to the same lines after its author last heard of them. So
/// is every later edit that its author built upon a refused one, before hearing of the refusal.

import { CLOSED } from '../../base/live-relay';
import { hostHandshake, type HostHandshake } from './keys/handshake';
import { KeyError, type SealedSession } from './keys/sealed';
import { type Body, type Commit, type EditRefusal, type Envelope, keysOf, packed, type Peer, plain, readEnvelope, recordOf, type RefusalReason, type Rejoin, type Role, whole } from './messages';
import { type Op, readOps, touchedBy, type TouchedItem } from './operations';
import { CONTEXT, FRAME, MOST_HELD, PROTOCOL, TAG } from './protocol';
import { Versions } from './versions';
import { fromB64url, toB64url } from './keys/base64url';

/// One connection, from a joiner or from the host's own window.
export interface HostLink {
  send(frame: Uint8Array): void;
  close(code?: number): void;
}

export interface LinkEnd {
  message(frame: Uint8Array): void;
  closed(): void;
}

/// Something that lets people in: an invite link or a code.
interface Way {
  secret: Uint8Array | string;
  context: string;
  role: Role;
  helper?: boolean; // looks on, and may begin to help
  tries?: number; // wrong ones that are left; a long secret needs no limit
  member?: Member; // who comes back by it
}

interface Member {
  peer: Peer;
  connection: Connection | null;
  rejoin: Rejoin;
  ready: boolean; // has the model, and gets every commit
  last: number; // number of the newest edit taken
  refusals: { refusal: EditRefusal; keys: Set<string> }[];
  blocks: [from: number, to: number][]; // line numbers to use
  presence: unknown;
  holds: Set<string>; // what nobody else may change now
  letGo?: ReturnType<typeof setTimeout>;
  helper?: boolean;
  asked: number; // times that the model was asked for
  coming: Body[]; // pieces of it that are to be sent
  onWay: number; // pieces that have not been told to have arrived
}

interface Connection {
  link: HostLink;
  keys: SealedSession | null;
  secure: boolean;
  phase: 'pake1' | 'pake3' | 'hello' | 'in';
  way?: Way;
  handshake?: HostHandshake;
  member?: Member;
}

interface Proposed {
  member: Member;
  n: number;
  label: string;
  ops: Op[];
  touched: TouchedItem[];
  seen: number; // the last commit that its author knew
  heard: number; // how many refusals its author had heard of
}

export interface SessionOptions {
  firstId: number; // the first line number that the model doesn't use
  /// A class: everybody gets a copy of the model and works on alone. What they tell of themselves only the host hears.
  copies?: boolean;
  onPeers?(peers: Peer[]): void;
}

// Line numbers given out at once. Half of them are there for one edit; whoever holds the file also brings in whole models.
const BLOCK = 1 << 16;
const HOST_BLOCK = 1 << 18;
const LAST_ID = 2 ** 28; // of any line
const MOST_PEOPLE = 40;
const MOST_LOGGED = 20_000; // commits
const MOST_KEPT = 256 << 20; // bytes of them
const LONGEST_PRESENCE = 65_536; // bytes
const MOST_HANDED = 1000; // commits that another host gets: who is here has seen them
const HELD = 8000; // ms for which a hold lasts unless it is renewed
const ON_WAY = 3; // pieces of the model
const MOST_OPS = 200_000; // of one edit
const CODE_TRIES = 10;

export class SessionHost {
  private id = toB64url(crypto.getRandomValues(new Uint8Array(12)));
  private readonly ways = new Map<string, Way>();
  private readonly members = new Map<number, Member>();
  private readonly versions = new Versions();
  private readonly log: { q: number; bytes: Uint8Array }[] = [];
  private logged = 0; // bytes
  private q = 0;
  private nextId: number;
  private readonly firstId: number;
  private readonly waiting: Proposed[] = [];
  private checking: Proposed | null = null;
  private over = false;
  private host = 1; // who holds the model

  constructor(private readonly options: SessionOptions) {
    this.firstId = this.nextId = options.firstId;
  }

  // ---- ways in

  /// Lets people in who know a link's secret. A helper looks on at first.
  openLink(room: string, secret: string, { helper = false } = {}): void {
    this.ways.set(room, { secret: fromB64url(secret)!, context: CONTEXT.link + room, role: helper ? 'viewer' : 'editor', helper });
  }

  openCode({ tag, secret, context }: { tag: string; secret: string; context: string }): void {
    this.ways.set(tag, { secret, context, role: 'editor', tries: CODE_TRIES });
  }

  // ---- connections

  /// Takes a connection. That of the host's own window needs no keys, since it never leaves the page.
  accept(link: HostLink, { own = false }: { own?: boolean } = {}): LinkEnd {
    const connection: Connection = { link, keys: null, secure: !own, phase: own ? 'hello' : 'pake1', ...(own && { way: { secret: '', context: '', role: 'host', member: this.members.get(this.host) } }) };
    if (this.over) link.close(CLOSED.ended);
    return {
      message: (frame) => {
        try {
          this.frame(connection, frame);
        } catch (error) {
          // whatever a stranger sends ends their connection, and nothing else
          this.drop(connection, error instanceof KeyError && error.code === 'wrong_code' ? CLOSED.wrong : undefined);
        }
      },
      closed: () => this.left(connection),
    };
  }

  private drop(connection: Connection, code?: number): void {
    connection.link.close(code);
    this.left(connection);
  }

  private left(connection: Connection): void {
    const { member } = connection;
    if (!member || member.connection !== connection) return;
    member.connection = null;
    member.presence = null;
    this.hold(member, []);
    if (member.peer.state === 'here') this.tell(member, 'gone');
  }

  private frame(connection: Connection, frame: Uint8Array): void {
    let body = frame;
    if (connection.keys) {
      const opened = connection.keys.open(frame);
      if (opened.kind !== FRAME.data) return;
      body = opened.body;
    }
    const envelope = readEnvelope(body);
    if (connection.phase === 'pake1' || connection.phase === 'pake3') this.exchange(connection, envelope);
    else if (connection.phase === 'hello') this.hello(connection, envelope);
    else if (envelope.t !== TAG.presence || body.length <= LONGEST_PRESENCE) this.message(connection.member!, envelope);
  }

  private exchange(connection: Connection, { t, b }: Envelope): void {
    if (t !== TAG.pake) throw new KeyError('bad_message');
    if (connection.phase === 'pake1') {
      const way = this.ways.get(String(b.kid));
      if (!way || (way.tries ?? 1) <= 0) throw new KeyError('wrong_code');
      connection.way = way;
      connection.handshake = hostHandshake(way.secret, way.context);
      connection.phase = 'pake3';
      return connection.link.send(packed(TAG.pake, { m: connection.handshake.receive(b.m) }));
    }
    const { handshake, way } = connection;
    // counted before it is known, so that trying at once in many connections gains nothing
    if (way!.tries !== undefined && way!.tries-- <= 0) throw new KeyError('wrong_code');
    const { confirm, session } = handshake!.finish(b.m);
    if (way!.tries !== undefined) way!.tries++;
    connection.handshake = undefined;
    connection.link.send(packed(TAG.pake, { m: confirm }));
    connection.keys = session;
    connection.phase = 'hello';
  }

  private hello(connection: Connection, { t, b }: Envelope): void {
    if (t !== TAG.hello) throw new Error('live: no hello');
    const way = connection.way!;
    const end = (reason: string) => {
      this.to(connection, TAG.end, { reason });
      connection.link.close(CLOSED.ended);
    };
    if (b.v !== PROTOCOL) return end('version');
    const back = way.member;
    if (!back && [...this.members.values()].filter(({ connection: open }) => open).length >= MOST_PEOPLE) return end('full');
    if (back?.peer.state === 'removed') return end('removed');
    const seen = whole(b.q);
    if (back && (back.ready ? seen : this.q) + 1 < (this.log[0]?.q ?? this.q + 1)) return end('stale');

    const member = back ?? this.newMember(plain(b.name, 60), way.role);
    member.helper ||= !!way.helper;
    member.connection?.link.close();
    member.connection = connection;
    connection.member = member;
    connection.phase = 'in';
    const { peer, rejoin, blocks } = member;
    const { copies = false } = this.options;
    const hasModel = peer.role === 'host' || ((member.ready || copies) && b.model === true);
    member.ready = hasModel && (!copies || peer.role === 'host');
    this.to(connection, TAG.welcome, { c: peer.c, role: peer.role, session: this.id, q: this.q, rejoin, ids: blocks.at(-1), model: !hasModel, copy: copies && peer.role !== 'host', helper: !!(way.helper || back?.helper) });
    for (const other of this.members.values()) {
      if (other !== member) this.to(connection, TAG.peer, other.peer);
      if (other !== member && other.presence && this.hears(member)) this.to(connection, TAG.presence, { c: other.peer.c, r: other.presence });
      if (other.holds.size) this.to(connection, TAG.held, { c: other.peer.c, keys: [...other.holds] });
    }
    this.tell(member, 'here');
    member.coming = [];
    member.onWay = 0;
    if (!hasModel) this.toHost(TAG.want, { for: peer.c, s: ++member.asked });
    else if (member.ready) {
      for (const { q, bytes } of this.log) if (q > seen) this.raw(connection, bytes);
      for (const { refusal } of member.refusals.slice(whole(b.heard))) this.to(connection, TAG.refused, refusal);
    }
  }

  private newMember(name: string, role: Role): Member {
    const c = this.members.size + 1;
    const kid = toB64url(crypto.getRandomValues(new Uint8Array(9)));
    const rejoin: Rejoin = { secret: crypto.getRandomValues(new Uint8Array(32)), context: CONTEXT.rejoin + kid, kid };
    const member: Member = { peer: { c, name, role, state: 'here' }, connection: null, rejoin, ready: false, last: 0, refusals: [], blocks: [], presence: null, holds: new Set(), asked: 0, coming: [], onWay: 0 };
    this.members.set(c, member);
    this.ways.set(kid, { ...rejoin, role, member });
    this.giveIds(member);
    return member;
  }

  private giveIds(member: Member): void {
    const to = this.nextId + (member.peer.role === 'host' ? HOST_BLOCK : BLOCK);
    if (to > LAST_ID) return; // what needs more is refused
    member.blocks.push([this.nextId, to]);
    this.nextId = to;
  }

  // ---- telling people

  private raw({ link, keys }: Connection, envelope: Uint8Array): void {
    if (keys) for (const frame of keys.seal(envelope)) link.send(frame);
    else link.send(envelope);
  }

  private to(connection: Connection | null | undefined, tag: string, body: object): void {
    if (connection) this.raw(connection, packed(tag, body));
  }

  private toHost(tag: string, body: object): void {
    this.to(this.members.get(this.host)?.connection, tag, body);
  }

  private tell(member: Member, state: Peer['state']): void {
    member.peer = { ...member.peer, state };
    for (const { connection } of this.members.values()) this.to(connection, TAG.peer, member.peer);
    this.options.onPeers?.(this.peers);
  }

  /// In a class, only the teacher hears what pupils tell.
  private hears(member: Member): boolean {
    return !this.options.copies || member.peer.role === 'host';
  }

  get peers(): Peer[] {
    return [...this.members.values()].map(({ peer }) => peer);
  }

  /// Sends somebody away for good.
  remove(c: number): void {
    const member = this.members.get(c);
    if (!member || member.peer.role === 'host') return;
    const { connection } = member;
    this.tell(member, 'removed');
    this.to(connection, TAG.end, { reason: 'removed' });
    connection?.link.close(CLOSED.ended);
  }

  /// Leaves the session to somebody who has the model. `way` is what they need to be found by the others, who come back
  /// by themselves. False when nobody can take it.
  handOver(way: object): boolean {
    const next = [...this.members.values()].find(({ peer, connection, ready }) => connection && ready && peer.role === 'editor' && peer.c !== this.host);
    if (!next || this.options.copies) return false;
    // what was not decided yet is proposed anew
    for (const { member, n } of [...(this.checking ? [this.checking] : []), ...this.waiting].reverse()) member.last = Math.min(member.last, n - 1);
    this.checking = null;
    this.waiting.length = 0;
    this.over = true;
    const { id, q, nextId, firstId } = this;
    const members = [...this.members.values()].map(({ peer, rejoin, ready, last, refusals, blocks, helper = false }) => ({
      peer: { ...peer, state: peer.state === 'removed' ? 'removed' : 'gone', role: peer.c === next.peer.c ? 'host' : peer.role === 'host' ? 'editor' : peer.role },
      rejoin, ready, last, blocks, helper, refusals: refusals.map(({ refusal, keys }) => ({ refusal, keys: [...keys] })),
    }));
    const ways = [...this.ways].flatMap(([name, { member, ...each }]) => (member ? [] : [{ name, ...each }]));
    const log = this.log.slice(-MOST_HANDED);
    this.to(next.connection, TAG.handover, { way, session: { id, q, nextId, firstId, host: next.peer.c, members, ways, log, versions: this.versions.toRecord() } });
    return true;
  }

  /// Goes on with a session that was handed over.
  static goOn(raw: unknown, options: Pick<SessionOptions, 'onPeers'> = {}): SessionHost {
    const { id, q, nextId, firstId, host, members, ways, log, versions } = recordOf(raw);
    const session = new SessionHost({ ...options, firstId: whole(firstId) });
    session.id = plain(id);
    session.q = whole(q);
    session.nextId = whole(nextId);
    session.host = whole(host);
    session.versions.restore(recordOf(versions));
    session.log.push(...(log as SessionHost['log']));
    for (const { name, ...way } of ways as (Way & { name: string })[]) session.ways.set(name, way);
    for (const { refusals, ...each } of members as (Omit<Member, 'refusals'> & { refusals: { refusal: EditRefusal; keys: string[] }[] })[]) {
      const member: Member = { ...each, connection: null, presence: null, holds: new Set(), asked: 0, coming: [], onWay: 0, refusals: refusals.map(({ refusal, keys }) => ({ refusal, keys: new Set(keys) })) };
      session.members.set(member.peer.c, member);
      session.ways.set(member.rejoin.kid, { ...member.rejoin, role: member.peer.role, member });
    }
    return session;
  }

  /// Ends the session for everybody.
  end(): void {
    this.over = true;
    for (const { connection, peer } of this.members.values()) {
      if (peer.role === 'host') continue;
      this.to(connection, TAG.end, { reason: 'over' });
      connection?.link.close(CLOSED.ended);
    }
  }

  // ---- messages

  private message(member: Member, { t, b }: Envelope): void {
    const isHost = member.peer.role === 'host';
    if (t === TAG.ping) return this.to(member.connection, TAG.ping, {});
    if (t === TAG.edit) return this.propose(member, b);
    if (t === TAG.help && member.helper) {
      member.peer = { ...member.peer, role: b.on === true ? 'editor' : 'viewer' };
      return this.tell(member, 'here');
    }
    if (t === TAG.presence) {
      member.presence = recordOf(b.r);
      for (const other of this.members.values()) if (other !== member && this.hears(other)) this.to(other.connection, TAG.presence, { c: member.peer.c, r: member.presence });
      return;
    }
    if (t === TAG.hold) return this.hold(member, keysOf(b.keys, MOST_HELD));
    if (t === TAG.got) {
      member.onWay = Math.max(0, member.onWay - 1);
      return this.sendModel(member);
    }
    if (t === TAG.valid && isHost) return this.verdict(whole(b.c), whole(b.n), b.ok === true);
    if (t === TAG.snap && isHost) return this.deliver(this.members.get(whole(b.for)), b);
  }

  /// Takes a piece of the model for somebody. Few are on their way at once: on a slow line, what the others do must not
  /// wait behind a whole file.
  private deliver(member: Member | undefined, piece: Body): void {
    if (!member || member.ready || whole(piece.s) !== member.asked) return;
    member.coming.push(piece);
    this.sendModel(member);
  }

  /// Passes pieces on, and after the last one what was committed meanwhile.
  private sendModel(member: Member): void {
    const { connection, coming } = member;
    while (connection && coming.length && member.onWay < ON_WAY) {
      const { q, i, of, name, enc, size, data } = coming.shift()!;
      this.to(connection, TAG.model, { q, i, name, enc, size, data });
      member.onWay++;
      if (this.options.copies || whole(i) + 1 < whole(of)) continue;
      member.ready = true;
      for (const entry of this.log) if (entry.q > whole(q)) this.raw(connection, entry.bytes);
    }
  }

  /// Holds things for somebody, in place of what they held before. What another holds already stays theirs, and who
  /// falls silent holds nothing.
  private hold(member: Member, keys: readonly string[]): void {
    clearTimeout(member.letGo);
    if (this.options.copies || member.peer.role === 'viewer') return;
    const holds = new Set(keys.filter((key) => !this.holderOf(key, member)));
    if (holds.size) member.letGo = setTimeout(() => this.hold(member, []), HELD);
    const same = holds.size === member.holds.size && [...holds].every((key) => member.holds.has(key));
    member.holds = holds;
    if (same) return;
    for (const other of this.members.values()) if (other !== member) this.to(other.connection, TAG.held, { c: member.peer.c, keys: [...holds] });
  }

  private holderOf(key: string, except: Member): Member | undefined {
    for (const member of this.members.values()) if (member !== except && member.holds.has(key)) return member;
    return undefined;
  }

  // ---- edits

  private propose(member: Member, b: Envelope['b']): void {
    const n = whole(b.n);
    if (n <= member.last) return; // sent again after a lost connection
    member.last = n;
    const ops = readOps(b.ops);
    const edit: Proposed = { member, n, label: plain(b.label), ops: ops ?? [], touched: ops ? touchedBy(ops) : [], seen: whole(b.seen), heard: whole(b.heard) };
    if (!ops) return this.refuse(edit, 'invalid');
    this.waiting.push(edit);
    this.next();
  }

  private next(): void {
    while (!this.checking && this.waiting.length) {
      const edit = this.waiting.shift()!;
      const { member, n, ops } = edit;
      const fault = this.faultOf(edit);
      if (fault) this.refuse(edit, fault.reason, fault.by);
      // the host's own window has checked an edit by making it, unless others came between
      else if (member.peer.role === 'host' && edit.seen === this.q) this.commit(edit);
      else {
        this.checking = edit;
        this.toHost(TAG.validate, { c: member.peer.c, n, ops });
      }
    }
  }

  private faultOf({ member, ops, touched, seen, heard }: Proposed): { reason: RefusalReason; by?: number } | null {
    if (member.peer.role === 'viewer') return { reason: 'role' };
    if (ops.length > MOST_OPS) return { reason: 'flood' };
    const upon = member.refusals.slice(heard).find(({ keys }) => touched.some(({ k }) => keys.has(k)));
    if (upon) return { reason: upon.refusal.reason as RefusalReason, by: upon.refusal.by };
    for (const { k } of touched) {
      const holder = this.holderOf(k, member);
      if (holder) return { reason: 'held', by: holder.peer.c };
    }
    const clash = this.versions.clash(touched, member.peer.c, seen);
    if (clash) return clash;
    // a new line has a number that its author was given, or comes back after it was removed
    const own = (id: number) => id < this.firstId || this.versions.has(`e:${id}`) || member.blocks.some(([from, to]) => id >= from && id < to);
    return ops.every((op) => op.o !== 'line' || own(op.id)) ? null : { reason: 'flood' };
  }

  private verdict(c: number, n: number, ok: boolean): void {
    const edit = this.checking;
    if (!edit || edit.member.peer.c !== c || edit.n !== n) return;
    this.checking = null;
    if (ok) this.commit(edit);
    else this.refuse(edit, 'invalid');
    this.next();
  }

  private refuse({ member, n, touched }: Proposed, reason: RefusalReason, by = 0): void {
    const refusal: EditRefusal = { n, reason, by, byName: this.members.get(by)?.peer.name ?? '' };
    member.refusals.push({ refusal, keys: new Set(touched.map(({ k }) => k)) });
    this.to(member.connection, TAG.refused, refusal);
  }

  private commit({ member, n, label, ops, touched }: Proposed): void {
    const { c } = member.peer;
    const commit: Commit = { q: ++this.q, c, n, label, ops, touched };
    this.versions.record(touched, c, this.q);
    const bytes = packed(TAG.commit, commit);
    this.log.push({ q: this.q, bytes });
    this.logged += bytes.length;
    // who was away for longer than this gets no further, and joins again
    while (this.log.length > MOST_LOGGED || (this.logged > MOST_KEPT && this.log.length > 1)) this.logged -= this.log.shift()!.bytes.length;
    for (const { connection, ready } of this.members.values()) if (connection && ready) this.raw(connection, bytes);
    // whoever has used half of their numbers gets the next ones, before they run out
    const [from, to] = member.blocks.at(-1) ?? [0, 0];
    if (ops.some((op) => op.o === 'line' && op.id >= (from + to) / 2 && op.id < to)) {
      this.giveIds(member);
      this.to(member.connection, TAG.ids, { ids: member.blocks.at(-1) });
    }
  }
}
