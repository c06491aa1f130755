/// Sessions over the real relay.

import { afterEach, expect, test } from 'vitest';
import { WebSocket as NodeSocket } from 'ws';
import { RELAY } from '../../base/live-relay';
import { type LiveRelay, startLiveRelay } from '../../host/live-relay';
import { LiveClient } from './client';
import { newLinkSecret, newRoom } from './keys/codes';
import { linesOf, liveRoom, until } from './live-room';
import { ownTransport } from './own-transport';
import { hostThroughRelay, type RelayHost } from './relay-host';
import { SessionHost } from './session-host';
import { type MakeSocket, webSocketTransport } from './transport';

let relay: LiveRelay;
let way: RelayHost | undefined;
// The idle test below assigns neither variable, so after it this closes the previous test's pair
// once more. Closing twice has to stay harmless.
afterEach(async () => {
  way?.close();
  await relay?.close();
});
const socket: MakeSocket = (to) => new NodeSocket(to) as unknown as WebSocket;

async function shared() {
  relay = await startLiveRelay({ address: '127.0.0.1' });
  const address = `ws://127.0.0.1:${relay.port}`;
  const session = await liveRoom();
  const { room } = session;
  const states: string[] = [];
  // States are collected from the first one on, so an 'open' that comes before the wait below
  // begins is still found.
  way = hostThroughRelay({ address, room, accept: (link) => session.session.accept(link), onChange: (state) => states.push(state), socket });
  // Without this wait a guest could knock before the room is claimed and end with 'nobody', as the
  // next test shows for an unclaimed room.
  await until(() => states.includes('open'));
  return { session, room, address, join: (given?: string, into = room) => session.join('Ben', given, webSocketTransport(address + RELAY.join + into, socket)) };
}

test('a guest works through the relay, also after it was started again', async () => {
  const { session, join } = await shared();
  const ben = await join();
  ben.editor.setAttribute(30, 'Name', 'by Ben');
  await session.settled();
  // The port is part of the address that host and guest keep dialling, so the second relay must
  // listen on the same one to be found.
  const { port } = relay;
  await relay.close();
  // Made while no relay runs, so it can reach the host only if the guest's client keeps it and
  // sends it after reconnecting.
  ben.editor.setAttribute(30, 'Name', 'without a relay');
  relay = await startLiveRelay({ address: '127.0.0.1', port });
  await session.settled();
  expect(session.host.editor.api.file(session.host.editor.mid!).attr(30, 'Name')).toBe('without a relay');
  expect(linesOf(ben.editor)).toEqual(linesOf(session.host.editor));
  session.close();
});

test('a wrong secret and a room that nobody answers for are told apart', async () => {
  const { session, join } = await shared();
  // The first has the right room and a wrong secret, so the host's handshake turns it down. The
  // second has a room without a host, so no handshake takes place.
  const [wrong, nobody] = await Promise.all([join(newLinkSecret()), join(undefined, newRoom())]);
  expect([wrong, nobody].map(({ client }: { client: LiveClient }) => client.ended)).toEqual(['wrong-code', 'nobody']);
  session.close();
});

test('a room belongs to who claimed it', async () => {
  const { session, room, address } = await shared();
  const told = await new Promise((done) => {
    // The callback uses thief, which is set only once hostThroughRelay has returned, so a state
    // reported during that call would throw. The promise takes the first state, hence 'taken' must
    // come before any other.
    const thief = hostThroughRelay({ address, room, accept: () => ({ message() {}, closed() {} }), onChange: (state) => (thief.close(), done(state)), socket });
  });
  expect(told).toBe('taken');
  session.close();
});

test('a relay that nobody uses closes by itself', async () => {
  // There is no assertion: if the relay stays open, closed is never called and the test times out.
  const closed = new Promise<void>((done) => void startLiveRelay({ address: '127.0.0.1', idle: { after: 50, closed: done } }));
  await closed;
});

test('who is handed the session goes on in the same room, and the others find them', async () => {
  relay = await startLiveRelay({ address: '127.0.0.1' });
  const address = `ws://127.0.0.1:${relay.port}`;
  const session = await liveRoom();
  // Both hosts give this same claim, which sets the second apart from the stranger above who was
  // told 'taken'.
  const [{ room }, claim] = [session, newLinkSecret()];
  const open = (of: SessionHost) => new Promise<RelayHost>((done) => {
    const made = hostThroughRelay({ address, room, claim, accept: (link) => of.accept(link), onChange: (state) => state === 'open' && done(made), socket });
  });
  const first = await open(session.session);
  const join = (name: string) => session.join(name, undefined, webSocketTransport(address + RELAY.join + room, socket));
  // The order matters: handOver picks the first ready editor by order of joining, which makes it
  // Ben.
  const [ben, cleo] = [await join('Ben'), await join('Cleo')];
  ben.client.on('handover', ({ session: state }) => {
    const next = SessionHost.goOn(state);
    // Ben's client becomes the new session's own window. With own set, accept skips the handshake
    // and ties the connection to the member whom the handover named as host.
    ben.client.stayWith(ownTransport((link) => next.accept(link, { own: true })));
    void open(next).then((made) => (way = made));
  });
  expect(session.session.handOver({})).toBe(true);
  session.kill(session.host);
  first.close(100);
  await until(() => ben.client.role === 'host' && ben.client.status === 'live');
  // Cleo was given no new address, so this arrives only if she came back to the same room and
  // found Ben's session there.
  cleo.editor.setAttribute(30, 'Name', 'by Cleo');
  await until(() => ben.editor.api.file(ben.editor.mid!).attr(30, 'Name') === 'by Cleo');
  session.close();
});
