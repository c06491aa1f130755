/// A session without a page, for tests: some people who each have the model open, and a network that can fail.

import * as IfcEngine from '../ifc/engine';
import { IfcEditor } from '../model/editor';
import { HOUSE, ifcText } from '../write/sample-model';
import { LiveClient, type Refused } from './client';
import { newLinkSecret, newRoom } from './keys/codes';
import { changesOf, createLive, type LiveModel, type SharedModel } from './live-model';
import { ownTransport } from './own-transport';
import { SessionHost } from './session-host';
import type { MakeTransport } from './transport';

export interface Person {
  client: LiveClient;
  live: LiveModel;
  readonly editor: IfcEditor;
  refusals: Refused[];
  refreshed: number; // how often the views were told
}

async function opened(bytes: Uint8Array, name: string): Promise<SharedModel> {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  return { name, editor: new IfcEditor(IfcEngine, { api, modelID: api.OpenModel(bytes) }) };
}

/// Time goes ten times as fast for those who wait for an answer.
const FAST = 10;
const quick = {
  now: () => performance.now() * FAST,
  timers: {
    after(ms: number, run: () => void) {
      const timer = setTimeout(run, ms / FAST);
      return () => clearTimeout(timer);
    },
    every(ms: number, run: () => void) {
      const timer = setInterval(run, ms / FAST);
      return () => clearInterval(timer);
    },
  },
};

/// A network that hands frames on after a turn or more, and may break at any time.
export class Network {
  private readonly open = new Set<() => void>();
  held = false; // frames wait
  /// What becomes of a frame on the way; by default it arrives as it was sent.
  tamper: (frame: Uint8Array) => Uint8Array[] = (frame) => [frame];
  private waiting: (() => void)[] = [];
  readonly seen: Uint8Array[] = []; // what a relay could read

  constructor(public host: SessionHost) {}

  private later(run: () => void): void {
    if (this.held) this.waiting.push(run);
    else setImmediate(run);
  }

  release(): void {
    this.held = false;
    for (const run of this.waiting.splice(0)) setImmediate(run);
  }

  breakOne(random: () => number): void {
    [...this.open][Math.floor(random() * this.open.size)]?.();
  }

  breakAll(): void {
    for (const lost of [...this.open]) lost();
  }

  readonly transport: MakeTransport = ({ open, message, close }) => {
    let isOpen = true;
    const shut = (code = 0) => {
      if (!isOpen) return;
      isOpen = false;
      this.open.delete(lost);
      end.closed();
      setImmediate(() => close('', code));
    };
    const lost = () => shut();
    const carry = (frame: Uint8Array, to: (frame: Uint8Array) => void) => {
      this.seen.push(frame);
      for (const each of this.tamper(frame)) this.later(() => isOpen && to(each));
    };
    const end = this.host.accept({
      send: (frame) => carry(frame, message),
      close: (code) => this.later(() => shut(code)), // after what was sent before
    });
    this.open.add(lost);
    setImmediate(open);
    return { send: (frame) => carry(frame, end.message), close: lost, connecting: false };
  };
}

/// `before` is what the host did alone.
export async function liveRoom(before: (editor: IfcEditor) => unknown = () => {}, bytes: Uint8Array = new TextEncoder().encode(ifcText(HOUSE, 'IFC4'))) {
  const { editor } = await opened(bytes, 'house.ifc');
  before(editor);
  const people: Person[] = [];
  const add = (live: LiveModel, client: LiveClient, told: { refreshed: number }): Person => {
    const person: Person = {
      client,
      live,
      get editor() {
        return live.model!.editor;
      },
      refusals: [],
      get refreshed() {
        return told.refreshed;
      },
    };
    live.client = client;
    client.on('refused', (refusal) => {
      person.refusals.push(refusal);
      for (const change of changesOf(refusal)) live.forget(change);
    });
    people.push(person);
    client.connect();
    return person;
  };
  const adapter = (model: SharedModel | null, told: { refreshed: number }, first?: (editor: IfcEditor) => void) =>
    createLive({
      model,
      async open(bytes, name, begun) {
        const made = await opened(bytes, name);
        begun(made);
        first?.(made.editor);
        await new Promise((done) => setTimeout(done, 5)); // the views are made
      },
      refresh: () => void told.refreshed++,
      tooMany() {},
    });

  const told = { refreshed: 0 };
  const live = adapter({ name: 'house.ifc', editor }, told);
  const session = new SessionHost({ firstId: live.firstId() });
  const [room, secret] = [newRoom(), newLinkSecret()];
  session.openLink(room, secret);
  const network = new Network(session);
  const host = add(live, new LiveClient(ownTransport((link) => session.accept(link, { own: true })), live, { name: 'Anna', secure: false, ...quick }), told);
  await until(() => host.client.status === 'live');

  return {
    session,
    room,
    network,
    host,
    people,
    /// `first` is what they do before the views are there.
    async join(name: string, given = secret, transport = network.transport, first?: (editor: IfcEditor) => void): Promise<Person> {
      const heard = { refreshed: 0 };
      const own = adapter(null, heard, first);
      const person = add(own, new LiveClient(transport, own, { name, link: { room, secret: given }, ...quick }), heard);
      await until(() => ['live', 'ended'].includes(person.client.status));
      return person;
    },
    /// A window that is gone without a word, with whatever it had not sent.
    kill(person: Person): void {
      people.splice(people.indexOf(person), 1);
      person.client.finish('left');
    },
    /// When everybody has everything.
    async settled(): Promise<void> {
      await until(() => people.every(({ client }) => client.status === 'live')).catch(() => {
        throw new Error(`They are not all back: ${people.map(({ client }) => `${client.status} ${client.ended ?? ''}`).join(', ')}`);
      });
      for (;;) {
        const all = await Promise.all(people.map(({ client }) => client.whenSettled(300_000)));
        if (all.every((q) => q === all[0]) && people.every(({ client }) => !client.undecided)) return;
        await new Promise((done) => setTimeout(done, 5));
      }
    },
    close() {
      for (const { client } of people) client.finish('left');
    },
  };
}

export async function until(holds: () => boolean, ms = 30_000): Promise<void> {
  const end = performance.now() + ms;
  while (!holds()) {
    if (performance.now() > end) throw new Error('It did not happen in time.');
    await new Promise((done) => setTimeout(done, 2));
  }
}

/// What a model says, line by line: equal for two that hold the same, whatever their bytes.
export function linesOf({ api, mid }: IfcEditor): string[] {
  const file = api.file(mid!);
  return file.ids().sort((a, b) => a - b).map((id) => `#${id} ${file.type(id)} ${JSON.stringify(file.params(id))}`);
}
