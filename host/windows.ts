/// The open windows of the application, each joined to the host by a socket: the files on their way to one,
/// and the control channel by which windows and hub speak of outside assistants.

import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { type Envelope, HUB } from '../base/control-channel';

/// A message of the control channel. Without `to` it is for the hub and all other windows.
export interface Posted {
  post: string;
  data: unknown;
  to?: string;
}

export type FromPage = { secret: string; page?: string; window?: string } | { used: true } | Posted;
export type ToPage = { ready: true; window: string } | { open: string[] } | ({ post: string; data: unknown } & Envelope);

interface Window {
  socket: WebSocket;
  id: string; // stays while the page lives, also when its socket is made anew
  app: string;
}

export interface Hub {
  receive(name: string, data: unknown, envelope: Envelope): void;
  left(window: string): void;
}

const PATIENCE = 5000; // ms in which a new socket must show the secret
const LARGEST = 16 << 20; // bytes of a message: an assistant may read much at once

export function connectWindows(
  server: Server,
  own: { origin: string; host: string; admits: (secret: unknown) => boolean },
  firstFiles: string[],
  hub?: Hub,
) {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST });
  const open: Window[] = []; // last used last
  let waiting = [...firstFiles];
  let joined = 0;

  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    const { host, origin } = request.headers;
    if (host !== own.host || origin !== own.origin || request.url !== '/orvane/window') return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, join);
  });

  function join(socket: WebSocket): void {
    const impatience = setTimeout(() => socket.terminate(), PATIENCE);
    let window: Window | null = null;
    const leave = () => {
      clearTimeout(impatience);
      if (!window || !open.includes(window)) return;
      open.splice(open.indexOf(window), 1);
      hub?.left(window.id);
    };
    socket.on('error', leave);
    socket.on('close', leave);
    socket.on('message', (data) => {
      const message = parse(String(data));
      if (window) {
        if (message && 'used' in message) open.push(...open.splice(open.indexOf(window), 1));
        else if (message && 'post' in message) pass(message, window);
      } else if (message && 'secret' in message && own.admits(message.secret)) {
        clearTimeout(impatience);
        const known = /^\d{1,9}$/.test(String(message.window)) && !open.some(({ id }) => id === message.window);
        window = { socket, id: known ? message.window! : String(++joined), app: appOf(message.page) };
        joined = Math.max(joined, Number(window.id));
        open.push(window);
        send(socket, { ready: true, window: window.id });
        post('control.who', null, window.id);
      } else {
        socket.terminate();
      }
    });
  }

  /// Hands a message on. Who sent it is said here, never by the sender.
  function pass({ post: name, data, to }: Posted, { id: from, app }: Window): void {
    if (typeof name !== 'string') return;
    if (to === undefined || to === HUB) hub?.receive(name, data, { from, app });
    for (const { socket, id } of open) if (id !== from && (to === undefined || to === id)) send(socket, { post: name, data, from, app });
  }

  /// A message of the hub, to one window or to all.
  function post(name: string, data: unknown, to?: string): void {
    for (const { socket, id } of open) if (to === undefined || to === id) send(socket, { post: name, data, from: HUB, app: HUB });
  }

  return {
    post,
    /// The paths for a window that starts. Each is given once.
    launchFiles(): string[] {
      const files = waiting;
      waiting = [];
      return files;
    },
    open(paths: string[]): boolean {
      // models of another application go to its window, and wait until there is one
      const modeller = paths.some((path) => /\.wexlan$/i.test(path));
      const window = open.findLast(({ app }) => !paths.length || (app === 'wexlan') === modeller);
      if (window) send(window.socket, { open: paths });
      else waiting = [...new Set([...waiting, ...paths])];
      return window !== undefined;
    },
    close(): void {
      for (const socket of sockets.clients) socket.terminate();
      sockets.close();
    },
  };
}

/// The application of a page: Halvyn stands at the root, others have pages of their own name.
const appOf = (page: unknown): string => /^\/(\w{1,40})\.html$/.exec(String(page))?.[1].replace(/^index$/, 'halvyn') ?? 'halvyn';

const send = (socket: WebSocket, message: ToPage): void => socket.send(JSON.stringify(message));

function parse(text: string): FromPage | null {
  try {
    const value = JSON.parse(text);
    return typeof value === 'object' ? value : null;
  } catch {
    return null;
  }
}
