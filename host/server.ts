/// The desktop host: a web server on the loopback address that shows the built application and lets it
/// reach the files of this machine.
///
/// Any program and any web page can send requests to a local port, so the host answers only its own pages:
/// - A secret is made at each start. A page gets it by being opened at an address that only the person who
///   started the host has seen; from there it goes into the page's own storage, never into an address.
/// - The host name of every request must be the loopback address, so a foreign name that was pointed here
///   (DNS rebinding) finds nothing. Requests for files must also come from a page of this very origin.
/// - Outside assistants have a door and a key of their own (assistants.ts), which lead to the tools that the
///   person allowed and to nothing else.

import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, extname, join, normalize, resolve, sep } from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { RelayHere } from '../base/live-relay';
import { ASSISTANT_PATH, connectAssistants } from './assistants';
import { ChangedFile, createFile, exists, fileEnd, fileSize, fileStamp, listDir, makeDir, places, plainFailure, readStream, realPath, removeFile, writeFile } from './files';
import { type LiveRelay, ownAddresses, RELAY_PORT, startLiveRelay } from './live-relay';
import { picture } from './picture';
import { createControlRelay, type Hosted } from './relay';
import { createRenewal } from './renewal';
import { connectWindows } from './windows';

export interface HostOptions {
  pages: string; // folder of the built application
  bridge: string; // the built script that gives its pages `orvaneDesktop`
  ports?: number[]; // tried in this order; without them, any free one
  files?: string[]; // paths for the first window
  hosted?: Hosted; // nobody connects from elsewhere unless this says so
  windowKeys?: readonly string[]; // of hosts that ran before, whose windows may still be open
  roots?: string[]; // folders that assistants may use, of a start without a window of the person's
}

export interface DesktopHost {
  origin: string;
  secret: string;
  windowKeys: readonly string[]; // for the host that comes next
  /// An address that lets the page in: one that works once, or as long as the host runs.
  entry(lasting?: boolean): string;
  /// Hands paths to the window that was used last, or keeps them for the next one. Tells whether one took them.
  open(paths: string[]): boolean;
  close(): Promise<void>;
}

export { DOCUMENTS_PORT, startDocuments } from './documents';
export { LIBRARY_PORT, startLibrary } from './library';
export { ownAddresses, RELAY_PORT, startLiveRelay } from './live-relay';

export async function startHost({ pages, bridge, ports = [0], files = [], hosted = { on: false, levels: [] }, windowKeys, roots }: HostOptions): Promise<DesktopHost> {
  const secret = randomBytes(32).toString('base64url');
  const renewal = createRenewal(windowKeys);
  // tells a page whether the secret it keeps is of this start, and nothing more
  const start = createHash('sha256').update(`start ${secret}`).digest('hex').slice(0, 16);
  const tickets = new Map<string, 'once' | 'lasting'>();

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      if (response.headersSent) return void response.destroy(); // the reader sees a broken answer, not a short file
      response.writeHead(500, { 'content-type': 'text/plain; charset=utf-8' });
      response.end(error instanceof Error ? error.message : String(error));
    });
  });
  const port = await listen(server, ports);
  const host = `127.0.0.1:${port}`;
  const origin = `http://${host}`;
  const assistants = connectAssistants(secret);
  const relay = createControlRelay({ hosted, post: (name, data, to) => windows.post(name, data, to), notify: assistants.notify });
  const windows = connectWindows(server, { origin, host, admits: isSecret }, files, relay);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    for (const [name, value] of Object.entries(guards)) response.setHeader(name, value);
    const url = new URL(request.url ?? '/', origin);
    if (request.headers.host === `localhost:${port}` && request.method === 'GET') {
      // one address only, because settings and recovered work are stored by address
      return void response.writeHead(302, { location: origin + url.pathname + url.search }).end();
    }
    if (request.headers.host !== host || fromElsewhere(request)) return refuse(response);

    if (url.pathname === ASSISTANT_PATH) {
      return assistants.admits(request) ? assistants.handle(request, response, relay) : refuse(response);
    }
    if (url.pathname.startsWith('/orvane/call/')) {
      const key = request.headers['x-orvane-secret'];
      if (request.method !== 'POST' || request.headers.origin !== origin || !isSecret(key)) return refuse(response);
      return call(url.pathname.slice('/orvane/call/'.length), request, response);
    }
    if (url.pathname === '/orvane/renew' && request.method === 'POST' && request.headers.origin === origin) return renew(request, response);
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response);
    if (url.pathname.startsWith('/orvane/open/')) return letIn(url.pathname.slice('/orvane/open/'.length), url.searchParams.get('app') ?? '', response);
    if (url.pathname === '/orvane/bridge.js') return sendFile(request, response, bridge);
    return sendPage(request, response, url.pathname);
  }

  function isSecret(value: unknown): boolean {
    const given = Buffer.from(typeof value === 'string' ? value : '');
    return given.length === secret.length && timingSafeEqual(given, Buffer.from(secret));
  }

  /// Takes a window of an earlier start on.
  async function renew(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = renewal.answer(await shortJson(request), origin);
    if (!answer) return refuse(response);
    sendJson(response, answer === true ? { start, secret } : answer);
  }

  /// Trades a ticket for the secret, and replaces the address that held it by the page of an application.
  function letIn(ticket: string, app: string, response: ServerResponse): void {
    const page = /^[a-z]{1,20}$/.test(app) ? `/${app}.html` : '/';
    const kind = tickets.get(ticket);
    if (kind === 'once') tickets.delete(ticket);
    response.writeHead(kind ? 200 : 403, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' });
    const kept = JSON.stringify(JSON.stringify({ start, secret }));
    response.end(
      `<!doctype html><meta name="color-scheme" content="light dark"><link rel="icon" href="data:,">${
        kind
          ? `<script>localStorage.setItem("orvane.desktop", ${kept}); location.replace("${page}")</script>`
          : '<title>Not open any more</title><p>This address has been used. The terminal where the program was started shows one that works.'
      }`,
    );
  }

  async function call(name: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodeURIComponent(String(request.headers['x-orvane-path'] ?? ''));
    try {
      if (name === 'read') {
        const { size, stamp, stream } = await readStream(path);
        response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': size, 'cache-control': 'no-store', 'x-orvane-stamp': stamp });
        return await pipeline(stream, response);
      }
      if (name === 'write') {
        // a failure must leave the request open, or the page would never hear of it
        const bytes = request.iterator({ destroyOnReturn: false });
        const known = request.headers['x-orvane-stamp'];
        return sendJson(response, await writeFile(path, Number(request.headers['content-length']), bytes, typeof known === 'string' ? known : undefined));
      }
      if (name === 'create') return sendJson(response, await createFile(path, Number(request.headers['content-length']), request.iterator({ destroyOnReturn: false })));
      if (name === 'open') {
        // a second start of the program, which has the secret from the first
        const shown = windows.open(JSON.parse(await text(request)));
        return sendJson(response, { shown, ticket: entry() });
      }
      if (!Object.hasOwn(calls, name)) return refuse(response);
      sendJson(response, (await calls[name](path)) ?? null);
    } catch (error) {
      if (response.headersSent) throw error;
      request.resume(); // what is left of a file that can't be written; the page reads the answer after it
      // with a good status, because a browser reports the others as errors of the page
      response.setHeader('x-orvane-failed', error instanceof ChangedFile ? error.code : 'yes');
      sendJson(response, plainFailure(error, path));
    }
  }

  const calls: Record<string, (path: string) => unknown> = {
    list: listDir,
    exists,
    size: fileSize,
    stamp: fileStamp,
    end: fileEnd,
    mkdir: makeDir,
    remove: removeFile,
    realpath: realPath,
    places,
    launch: () => windows.launchFiles(),
    picture,
    activity: () => relay.activity,
    command: () => `node ${quoted(resolve(dirname(bridge), '../connect.js'))}`,
    roots: () => roots,
    'window-key': () => renewal.windowKey,
    'live-relay': relayHere,
  };

  let liveRelay: Promise<LiveRelay> | null = null;
  /// Nothing of this machine is open to the network until a session is shared, and again when none is.
  async function relayHere(): Promise<RelayHere> {
    const idle = { after: RELAY_IDLE, closed: () => void (liveRelay = null) };
    liveRelay ??= startLiveRelay({ pages, idle, port: RELAY_PORT }).catch(() => startLiveRelay({ pages, idle }));
    const { port } = await liveRelay;
    return { port, addresses: ownAddresses() };
  }

  async function sendPage(request: IncomingMessage, response: ServerResponse, pathname: string): Promise<void> {
    const file = normalize(join(pages, decodeURIComponent(pathname)));
    if (!file.startsWith(normalize(pages + sep)) || file.includes('\0')) return refuse(response);
    const found = await stat(file).catch(() => null);
    const page = found?.isDirectory() ? join(file, 'index.html') : file;
    if (extname(page) !== '.html') return sendFile(request, response, page);
    const html = await readFile(page, 'utf8').catch(() => null);
    if (html === null) return notFound(response);
    response.writeHead(200, { 'content-type': types['.html'], 'cache-control': 'no-cache' });
    // first in the head, so that the application finds `orvaneDesktop` as soon as it looks for it
    response.end(html.replace(/<head[^>]*>/i, `$&<script src="/orvane/bridge.js" data-start="${start}"></script>`));
  }

  function entry(lasting = false): string {
    const ticket = randomBytes(16).toString('base64url');
    tickets.set(ticket, lasting ? 'lasting' : 'once');
    return `${origin}/orvane/open/${ticket}`;
  }

  return {
    origin,
    secret,
    windowKeys: renewal.keys,
    entry,
    open: windows.open,
    close: () =>
      new Promise((done) => {
        relay.close();
        void liveRelay?.then((each) => each.close());
        void assistants.close();
        windows.close();
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
}

// ------------------------------------------------------------------------------------------------

const guards = {
  'content-security-policy': "frame-ancestors 'self'",
  // with the next, workers may share memory with the page: one copy of a large file is enough for all of them
  'cross-origin-embedder-policy': 'credentialless',
  'cross-origin-opener-policy': 'same-origin',
  'cross-origin-resource-policy': 'same-origin',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
};

/// Other sites may link to the application, but not fetch or embed anything of it. Another port of this
/// machine counts as another site.
function fromElsewhere(request: IncomingMessage): boolean {
  const site = request.headers['sec-fetch-site'];
  const linked = request.headers['sec-fetch-mode'] === 'navigate' && request.headers['sec-fetch-dest'] === 'document';
  return (site === 'cross-site' || site === 'same-site') && !linked;
}

const RELAY_IDLE = 5 * 60_000; // ms
const LONGEST_JSON = 4096; // characters

/// A small record, or nothing when it is too long or none.
async function shortJson(request: IncomingMessage): Promise<unknown> {
  let said = '';
  for await (const part of request) if ((said += String(part)).length > LONGEST_JSON) return null;
  try {
    return JSON.parse(said);
  } catch {
    return null;
  }
}

const quoted = (path: string): string => (/[^\w./\\:-]/.test(path) ? `"${path}"` : path);

function refuse(response: ServerResponse): void {
  response.writeHead(403, { 'content-type': 'text/plain', connection: 'close' }).end('Not for you.');
}

function notFound(response: ServerResponse): void {
  response.writeHead(404, { 'content-type': 'text/plain', 'cache-control': 'no-store' }).end('Not found.');
}

function sendJson(response: ServerResponse, value: unknown): void {
  response.writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' }).end(JSON.stringify(value));
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/// The page asks each time whether a file is still the same, which costs nothing on the loopback address
/// and never leaves it with half an old build.
async function sendFile(request: IncomingMessage, response: ServerResponse, file: string): Promise<void> {
  const found = await stat(file).catch(() => null);
  if (!found?.isFile()) return notFound(response);
  const etag = `"${found.size.toString(36)}-${Math.round(found.mtimeMs).toString(36)}"`;
  const headers = { etag, 'cache-control': 'no-cache' };
  if (request.headers['if-none-match'] === etag) return void response.writeHead(304, headers).end();
  const type = types[extname(file).toLowerCase()] ?? 'application/octet-stream';
  response.writeHead(200, { ...headers, 'content-type': type, 'content-length': found.size });
  if (request.method === 'HEAD') return void response.end();
  await pipeline(createReadStream(file), response);
}

async function listen(server: ReturnType<typeof createServer>, ports: number[]): Promise<number> {
  for (const [index, port] of ports.entries()) {
    const failure = await new Promise<NodeJS.ErrnoException | null>((done) => {
      server.once('error', done);
      server.listen(port, '127.0.0.1', () => {
        server.off('error', done);
        done(null);
      });
    });
    if (!failure) return (server.address() as AddressInfo).port;
    if (index === ports.length - 1 || !['EADDRINUSE', 'EACCES'].includes(failure.code ?? '')) throw failure;
  }
  throw new Error('No port to listen on.');
}
