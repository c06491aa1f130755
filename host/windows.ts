/// The open windows of the application, each joined to the host by a socket, and the files on their way to one.

import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';

export type FromPage = { secret: string } | { used: true };
export type ToPage = { ready: true } | { open: string[] };

const PATIENCE = 5000; // ms in which a new socket must show the secret

export function connectWindows(
  server: Server,
  own: { origin: string; host: string; admits: (secret: unknown) => boolean },
  firstFiles: string[],
) {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 1 << 20 });
  const open: WebSocket[] = []; // last used last
  let waiting = [...firstFiles];

  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    const { host, origin } = request.headers;
    if (host !== own.host || origin !== own.origin || request.url !== '/orvane/window') return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, join);
  });

  function join(socket: WebSocket): void {
    const impatience = setTimeout(() => socket.terminate(), PATIENCE);
    const leave = () => {
      clearTimeout(impatience);
      if (open.includes(socket)) open.splice(open.indexOf(socket), 1);
    };
    socket.on('error', leave);
    socket.on('close', leave);
    socket.on('message', (data) => {
      const message = parse(String(data));
      if (open.includes(socket)) {
        if (message && 'used' in message) open.push(...open.splice(open.indexOf(socket), 1));
      } else if (message && 'secret' in message && own.admits(message.secret)) {
        clearTimeout(impatience);
        open.push(socket);
        send(socket, { ready: true });
      } else {
        socket.terminate();
      }
    });
  }

  return {
    /// The paths for a window that starts. Each is given once.
    launchFiles(): string[] {
      const files = waiting;
      waiting = [];
      return files;
    },
    open(paths: string[]): boolean {
      const window = open.at(-1);
      if (window) send(window, { open: paths });
      else waiting = [...new Set([...waiting, ...paths])];
      return window !== undefined;
    },
    close(): void {
      for (const socket of sockets.clients) socket.terminate();
      sockets.close();
    },
  };
}

const send = (socket: WebSocket, message: ToPage): void => socket.send(JSON.stringify(message));

function parse(text: string): FromPage | null {
  try {
    const value = JSON.parse(text);
    return typeof value === 'object' ? value : null;
  } catch {
    return null;
  }
}
