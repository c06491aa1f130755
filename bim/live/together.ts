/// The session that this window takes part in: sharing the open model, joining somebody else's, and what the
/// application has to do when others write into the model.

import type { Dispose } from '../../base/dispose';
import { RELAY } from '../../base/live-relay';
import type { HalvynContext, ModelEntry } from '../core/state';
import { touchedBy } from '../model/touched';
import { type Journal, mergeJournals, openJournal } from '../write/journal';
import { LiveClient, type Refused, type Status } from './client';
import { inviteLink, type Invite, roomOfCode } from './invite';
import { newCode, newLinkSecret, newRoom, parseCode } from './keys/codes';
import { changesOf, createLive, type LiveModel } from './live-model';
import type { Peer } from './messages';
import { ownTransport } from './own-transport';
import { hostThroughRelay, type RelayHost } from './relay-host';
import { SessionHost } from './session-host';
import { webSocketTransport } from './transport';

declare module '../core/state' {
  interface ModelEntry {
    /// Completes when the model holds what the session has decided, and nothing else.
    settled?(): Promise<unknown>;
    /// Whether its work is safe without being saved here: the session's host has it.
    elsewhere?(): boolean;
  }
}

export interface Together {
  readonly kind: Kind;
  readonly client: LiveClient;
  readonly hosting: SessionHost | null;
  readonly link: string; // to invite others with
  readonly code: string; // the same to be read out; empty where there is none
  readonly relay: 'open' | 'lost' | 'taken' | null; // for the host: whether people from elsewhere can come
  readonly people: Peer[]; // who is here, oneself first
  /// The elements that somebody changed last, as keys.
  changedBy(c: number): number[];
  /// Ends the session, or leaves that of somebody else. The model stays open.
  leave(): void;
  /// Leaves a session that this window holds to somebody who is there. False when nobody can take it.
  handOver(): Promise<boolean>;
  onChange(listener: () => void): Dispose;
}

/// What a session is for this window: one model for everybody, a class whose members each have a copy, or one's own
/// copy in such a class, which the teacher may look into.
export type Kind = 'shared' | 'class' | 'copy';

export interface JoinOptions {
  name: string;
  kind?: Kind;
  refused(refusal: Refused): void;
}

/// The address at which pages find a relay, and the one for its sockets.
export interface RelayAddress {
  base: string; // "http://machine:port"
  socket: string; // "ws://machine:port"
}

/// The relay that an address names, or null when it is none.
export function relayAt(typed: string): RelayAddress | null {
  try {
    const { protocol, host } = new URL(/^https?:\/\//i.test(typed) ? typed : `http://${typed}`);
    return { base: `${protocol}//${host}`, socket: `${protocol === 'https:' ? 'wss:' : 'ws:'}//${host}` };
  } catch {
    return null;
  }
}

/// Shares the active model. The model and the order of all edits stay in this window.
export function share(app: HalvynContext, relay: RelayAddress, options: JoinOptions): Together {
  const entry = app.cur()!;
  const live = liveModelOf(app, entry);
  const { kind = 'shared' } = options;
  const hosting = new SessionHost({ firstId: live.firstId(), copies: kind === 'class' });
  const [room, secret] = [newRoom(), newLinkSecret()];
  hosting.openLink(room, secret, { helper: kind === 'copy' });
  const client = new LiveClient(ownTransport((link) => hosting.accept(link, { own: true })), live, { name: options.name, secure: false });
  const claim = newLinkSecret();
  const rooms: Room[] = [{ room, claim }];
  let way: RelayHost | null = null;
  let spoken: RelayHost | null = null;
  let code = '';
  const session = together(app, client, live, options, {
    hosting,
    link: inviteLink(relay.base, room, secret),
    leave() {
      hosting.end();
      closeSoon(way, spoken);
    },
    handOver() {
      const done = hosting.handOver({ rooms, code });
      if (done) closeSoon(way, spoken);
      return done;
    },
    get code() {
      return code;
    },
  });
  way = hostThroughRelay({ address: relay.socket, room, claim, accept: (link) => hosting.accept(link), onChange: session.relayIs });
  /// Two letters may be somebody else's already: then it is another code.
  const speak = () => {
    const made = newCode();
    const parsed = parseCode(made)!;
    hosting.openCode(parsed);
    const further: Room = { room: roomOfCode(parsed.tag), claim: newLinkSecret() };
    const own = hostThroughRelay({
      address: relay.socket,
      ...further,
      accept: (link) => hosting.accept(link),
      onChange(state) {
        if (state === 'taken') {
          own.close();
          if (!client.ended) speak();
        } else if (state === 'open') {
          if (!code) rooms.push(further);
          code = made;
          session.relayIs('open');
        }
      },
    });
    spoken = own;
  };
  if (kind !== 'copy') speak();
  return session;
}

/// Joins the session that a link leads to. Its model opens beside what is open, when it has arrived.
export function join(app: HalvynContext, { room, secret, code, url }: Invite, options: JoinOptions): Together {
  const live = liveModelOf(app, null);
  const client = new LiveClient(webSocketTransport(url), live, { name: options.name, ...(code ? { code } : { link: { room, secret } }) });
  const socket = url.slice(0, -RELAY.join.length - room.length);
  const base = socket.replace(/^ws/, 'http');
  const ends: Ends = { hosting: null, link: code ? `${base}/?live` : inviteLink(base, room, secret), code: code ?? '', leave() {}, handOver: () => false };
  const session = together(app, client, live, options, ends);
  client.on('handover', ({ way, session: state }) => {
    const { rooms, code: spoken } = way as { rooms: Room[]; code: string };
    const hosting = SessionHost.goOn(state);
    client.stayWith(ownTransport((link) => hosting.accept(link, { own: true })));
    const ways = rooms.map((each, i) => hostThroughRelay({ address: socket, ...each, accept: (link) => hosting.accept(link), onChange: (now) => i || session.relayIs(now) }));
    Object.assign(ends, {
      hosting,
      code: spoken,
      leave() {
        hosting.end();
        closeSoon(...ways);
      },
      handOver() {
        const done = hosting.handOver({ rooms, code: spoken });
        if (done) closeSoon(...ways);
        return done;
      },
    } satisfies Partial<Ends>);
  });
  return session;
}

/// A room of the relay, with what makes it one's own.
interface Room {
  room: string;
  claim: string;
}

/// The others still have to hear it.
const closeSoon = (...ways: (RelayHost | null)[]): void => ways.forEach((way) => way?.close(500));

interface Ends extends Pick<Together, 'link' | 'leave'> {
  handOver(): boolean;
  hosting: SessionHost | null;
  code: string;
}

function together(app: HalvynContext, client: LiveClient, live: LiveModel, { refused, kind = 'shared' }: JoinOptions, ends: Ends): Together & { relayIs(state: Together['relay']): void } {
  const listeners = new Set<() => void>();
  const changed = () => {
    for (const listener of [...listeners]) listener();
  };
  const entry = () => app.models.find(({ editor }) => editor === live.model?.editor);
  live.client = client;
  /// Who only looks on need not be refused each time.
  const lock = () => {
    const open = entry();
    if (open && !client.copy) open.editor.lock = client.role === 'viewer' && !client.ended ? app.t('live.refused.role') : undefined;
  };
  const mark = (status: Status) => {
    if (client.copy) return changed(); // the model is the person's own from now on
    const open = entry();
    if (open && status !== 'ended') {
      open.settled = () => client.whenSettled();
      if (ends.hosting) delete open.elsewhere;
      else open.elsewhere = () => client.status === 'live' && !client.undecided;
    } else if (open) {
      delete open.settled;
      delete open.elsewhere;
    }
    if (status === 'ended') live.leave();
    lock();
    changed();
  };
  client.on('status', mark);
  client.on('peer', () => {
    lock();
    changed();
  });
  client.on('presence', () => kind === 'class' && changed());
  if (!ends.hosting) client.on('decided', () => app.ST.workspace?.refresh()); // what the host has need not be saved here
  client.on('refused', (refusal) => {
    for (const change of changesOf(refusal)) live.forget(change);
    app.ST.workspace?.refresh();
    refused(refusal);
  });
  const off = app.on('models', () => {
    // closed: nobody else can go on without the host, and a guest has nothing to go on with
    if (live.model && !entry()) session.leave();
  });
  const stop = () => {
    off();
    removeEventListener('pagehide', gone);
    removeEventListener('beforeunload', warn);
    if (!client.copy) live.flush();
  };
  const gone = () => session.leave();
  /// Without this window the others can't go on.
  const warn = (event: BeforeUnloadEvent) => {
    if (ends.hosting && kind !== 'copy' && session.people.length > 1) event.preventDefault();
  };
  addEventListener('pagehide', gone);
  addEventListener('beforeunload', warn);
  let relay: Together['relay'] = null;
  const session = {
    client,
    kind,
    get hosting() {
      return ends.hosting;
    },
    link: ends.link,
    get code() {
      return ends.code;
    },
    get relay() {
      return relay;
    },
    get people() {
      const { c } = client;
      return [...client.peers.values()].filter(({ state }) => state === 'here').sort((a, b) => Number(b.c === c) - Number(a.c === c) || Number(b.role === 'host') - Number(a.role === 'host') || a.c - b.c);
    },
    changedBy(c: number) {
      const open = entry();
      const keys = client.changedBy().groups.find((group) => group.c === c)?.keys ?? [];
      const file = open?.ifc.api.file(open.ifc.mid);
      // a relation names many elements, of which the person may have changed one
      const created = keys.map((key) => Number(key.slice(2))).filter((id) => file?.has(id) && !file.schema.isA(file.type(id)!, 'IFCRELATIONSHIP'));
      if (!open || !created.length) return [];
      const journal = { ...openJournal(), created };
      const { drawn } = touchedBy(open.ifc.api, open.ifc.mid, { kind: 'model', label: '', journal });
      return [...drawn].filter((id) => open.model.classOf.has(id)).map((id) => open.model.keyBase + id);
    },
    leave() {
      if (client.ended) return;
      stop();
      ends.leave();
      client.finish('left');
    },
    async handOver() {
      live.flush();
      await client.whenSettled().catch(() => {}); // the last steps go along
      if (client.ended || !ends.handOver()) return false;
      stop();
      client.finish('left');
      return true;
    },
    onChange(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    relayIs(state: Together['relay']) {
      relay = state;
      changed();
    },
  };
  client.connect();
  return session;
}

const REST = 30; // ms between two looks whether the person's action has ended
const ELSEWHERE = 300; // ms between two looks whether the person is back at this model
const LONGEST_REST = 2000; // ms between two times that the views follow the others

const after = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));
/// When the next frame is on the screen. One that nobody sees is not waited for.
const drawn = () => Promise.race([new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done))), after(LONGEST_REST)]);

/// The model as the session sees it, with views that follow what others write.
function liveModelOf(app: HalvynContext, model: ModelEntry | null): LiveModel {
  let waiting: { journal: Journal; by: number[]; label: string } | null = null;
  let following = false;
  const follow = async (entry: () => ModelEntry | undefined) => {
    if (following) return;
    following = true;
    while (waiting) {
      // the model need not be the one that is worked on
      if (app.ST.busy || entry() !== app.cur()) {
        if (!entry()) break;
        await after(app.ST.busy ? REST : ELSEWHERE);
        continue;
      }
      const { journal, by, label } = waiting;
      waiting = null;
      const name = by.length === 1 ? live.client?.peers.get(by[0])?.name : undefined;
      const began = performance.now();
      await app.ST.modelUi!.kit.follow({ kind: 'model', label, journal, ...(by.length && { by: { kind: 'person', name } }) });
      await drawn();
      // however busy the others are, most of the window's time is its own person's; what comes meanwhile is shown at once
      await after(Math.min(LONGEST_REST, 2 * (performance.now() - began)));
    }
    following = false;
  };
  const live = createLive({
    model,
    async open(bytes, name, begun) {
      if (!(await app.openIfc(bytes, { name, begun }))) throw new Error(app.t('live.err.model'));
    },
    refresh(shared, journal, by, label) {
      waiting = { journal: mergeJournals(waiting?.journal, journal), by: [...new Set([...(waiting?.by ?? []), ...by])], label };
      void follow(() => app.models.find(({ editor }) => editor === shared.editor));
    },
    tooMany: () => app.status(app.t('live.refused.flood', { what: '' }), true),
  });
  return live;
}
