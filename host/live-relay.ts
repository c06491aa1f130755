/// The relay of live sessions: it hands frames on between the host of a session and those who joined, and can read
/// none of them. It also serves the application, so that an invite link opens in any browser of the office.
///
/// It knows nothing but room codes. A room belongs to who claimed it first; the claim is a random text that gives it
/// back after a lost connection, and after the relay was started again.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { CLOSED, framed, type FromHost, isRoom, RELAY, type ToHost, unframed } from '../base/live-relay';

export interface RelayOptions {
  pages?: string; // folder of the built application
  port?: number;
  address?: string; // where it listens; everywhere when absent
  /// After so many ms without a session it closes by itself, and says so.
  idle?: { after: number; closed(): void };
}

export interface LiveRelay {
  port: number;
  close(): Promise<void>;
}

interface Room {
  claim: string; // as a hash
  host: WebSocket;
  joiners: Map<number, WebSocket>;
  next: number;
}

/// The same at every start, so that links go on working.
export const RELAY_PORT = 47390;

const MOST_ROOMS = 500;
const MOST_JOINERS = 60;
const MOST_WAITING = 256 << 20; // bytes for one who reads too slowly
const BEAT = 20_000; // ms

export async function startLiveRelay({ pages, port = 0, address, idle }: RelayOptions = {}): Promise<LiveRelay> {
  const rooms = new Map<string, Room>();
  const server = createServer((request, response) => {
    serve(pages, request, response).catch(() => response.destroy());
  });
  const sockets = new WebSocketServer({ noServer: true, maxPayload: RELAY.longest, perMessageDeflate: false });

  server.on('upgrade', (request, socket, head) => {
    const path = new URL(request.url ?? '/', 'http://relay').pathname;
    const kind = (['join', 'host'] as const).find((each) => path.startsWith(RELAY[each]));
    const room = kind ? path.slice(RELAY[kind].length) : '';
    if (!kind || !isRoom(room)) return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, (opened) => {
      keepAlive(opened);
      opened.on('error', () => opened.terminate());
      if (kind === 'host') host(room, opened);
      else joiner(room, opened);
    });
  });

  function host(code: string, socket: WebSocket): void {
    let room: Room | null = null;
    const say = (message: ToHost) => socket.send(JSON.stringify(message));
    socket.on('message', (data, binary) => {
      if (!room) {
        room = binary ? null : claimed(code, socket, data);
        if (!room) return socket.close(CLOSED.taken);
        return say({ room: true });
      }
      if (binary) {
        const message = unframed(bytesOf(data));
        const to = message && room.joiners.get(message.joiner);
        if (to) pass(to, message.frame);
        return;
      }
      const message = parsed<FromHost>(data);
      if (message && 'close' in message) room.joiners.get(message.close)?.close(message.code ?? 1000);
    });
    socket.on('close', () => {
      if (!room || rooms.get(code) !== room) return; // the host is back already
      rooms.delete(code);
      // they come back when the host does
      for (const each of room.joiners.values()) each.close(CLOSED.nobody);
    });
  }

  function claimed(code: string, socket: WebSocket, data: RawData): Room | null {
    const message = parsed<FromHost>(data);
    if (!message || !('claim' in message) || typeof message.claim !== 'string' || message.claim.length < 16) return null;
    const claim = createHash('sha256').update(message.claim).digest('hex');
    const before = rooms.get(code);
    if (before ? before.claim !== claim : rooms.size >= MOST_ROOMS) return null;
    const room: Room = { claim, host: socket, joiners: new Map(), next: 1 };
    rooms.set(code, room);
    if (before) {
      before.host.close(CLOSED.taken);
      for (const each of before.joiners.values()) each.close(CLOSED.nobody);
    }
    return room;
  }

  function joiner(code: string, socket: WebSocket): void {
    const room = rooms.get(code);
    if (!room) return socket.close(CLOSED.nobody);
    if (room.joiners.size >= MOST_JOINERS) return socket.close(CLOSED.full);
    const number = room.next++;
    room.joiners.set(number, socket);
    const say = (message: ToHost) => room.host.readyState === 1 && room.host.send(JSON.stringify(message));
    say({ joined: number });
    socket.on('message', (data, binary) => binary && pass(room.host, framed(number, bytesOf(data))));
    socket.on('close', () => {
      room.joiners.delete(number);
      say({ left: number });
    });
  }

  // the number before a joiner's frame takes a little more than the frame itself
  (sockets.options as { maxPayload: number }).maxPayload = RELAY.longest + 4;
  await new Promise<void>((done, fail) => {
    server.once('error', fail);
    server.listen(port, address, done);
  });
  let used = Date.now();
  const watch = idle && setInterval(() => {
    if (rooms.size) used = Date.now();
    else if (Date.now() - used > idle.after) void relay.close().then(idle.closed);
  }, Math.min(idle.after, BEAT));
  const relay: LiveRelay = {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((done) => {
        clearInterval(watch);
        for (const socket of sockets.clients) socket.terminate();
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
  return relay;
}

/// Under which other machines of the network find this one.
export function ownAddresses(): string[] {
  // networks that end in this machine come last
  const inner = ([name]: [string, unknown]) => Number(/^(docker|br-|veth|virbr|vmnet|vboxnet|vEthernet|utun|tun|tap|zt)/i.test(name));
  const all = Object.entries(networkInterfaces()).sort((a, b) => inner(a) - inner(b)).flatMap(([, each]) => each ?? []);
  return all.filter(({ family, internal }) => family === 'IPv4' && !internal).map(({ address }) => address);
}

function pass(to: WebSocket, frame: Uint8Array): void {
  if (to.readyState !== 1) return;
  if (to.bufferedAmount > MOST_WAITING) return to.close(CLOSED.slow);
  to.send(frame);
}

function bytesOf(data: RawData): Uint8Array {
  if (Array.isArray(data)) return Buffer.concat(data);
  return data instanceof ArrayBuffer ? new Uint8Array(data) : data;
}

function parsed<T>(data: RawData): T | null {
  try {
    const message: unknown = JSON.parse(Buffer.from(bytesOf(data)).toString('utf8'));
    return typeof message === 'object' && message !== null ? (message as T) : null;
  } catch {
    return null;
  }
}

/// A machine that went to sleep says nothing, and would keep its place.
function keepAlive(socket: WebSocket): void {
  let answered = true;
  socket.on('pong', () => (answered = true));
  const beat = setInterval(() => {
    if (!answered) return socket.terminate();
    answered = false;
    socket.ping();
  }, BEAT);
  socket.on('close', () => clearInterval(beat));
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

async function serve(pages: string | undefined, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname } = new URL(request.url ?? '/', 'http://relay');
  const asked = pages && normalize(join(pages, decodeURIComponent(pathname)));
  const inside = pages && asked && (asked + sep).startsWith(normalize(pages + sep)) && !asked.includes('\0');
  const found = inside ? await stat(asked).catch(() => null) : null;
  const file = found?.isDirectory() ? join(asked!, 'index.html') : asked!;
  const known = found && (await stat(file).catch(() => null));
  if (!known?.isFile() || !/^(GET|HEAD)$/.test(request.method ?? '')) return void response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found.');
  response.writeHead(200, {
    'content-type': types[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'content-length': known.size,
    'cache-control': /-[\w-]{8}\.\w+$/.test(file) ? 'max-age=31536000, immutable' : 'no-cache',
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
  });
  if (request.method === 'HEAD') return void response.end();
  await pipeline(createReadStream(file), response);
}
