/*
 * Starts one host on a free loopback port, over a temporary folder of pages, and checks over HTTP
 * and WebSocket whom it answers and what they get. The tables of refused callers start from valid
 * headers and change them. All tests share the host with its queue of files, its tickets and its
 * windows. The test of waiting files therefore needs an untouched queue: no earlier test may
 * launch with the right secret or leave a window joined.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { request, type IncomingHttpHeaders } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { ASSISTANT_PATH, assistantKey } from './assistants';
import { startHost, type DesktopHost } from './server';

let folder: string;
let host: DesktopHost;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'host-'));
  await writeFile(join(folder, 'index.html'), '<html><head><title>page</title></head></html>');
  await writeFile(join(folder, 'bridge.js'), '');
  // Beside the served folder, not in it: a file call can read it by its full path, while a page
  // address would have to climb out.
  await writeFile(`${folder}.secret`, 'private');
  host = await startHost({ pages: folder, bridge: join(folder, 'bridge.js'), files: ['/a.ifc'] });
});
afterAll(async () => {
  await host.close();
  await rm(folder, { recursive: true, force: true });
  await rm(`${folder}.secret`);
});

/// A request as any program can send it, with every header at will.
function ask(path: string, method = 'GET', headers: Record<string, string> = {}, body = '') {
  return new Promise<{ status: number; headers: IncomingHttpHeaders; text: string }>((done, fail) => {
    const { hostname, port } = new URL(host.origin);
    // The path goes out as written; a URL would resolve `/../` before the host saw it. Without a
    // `host` header given, node sends hostname and port, the very name the host expects.
    const sent = request({ hostname, port, path, method, headers }, (response) => {
      let text = '';
      response.on('data', (part) => (text += part));
      response.on('end', () => done({ status: response.statusCode!, headers: response.headers, text }));
    });
    sent.on('error', fail);
    sent.end(body);
  });
}
/**
 * A function, because `host` exists only after beforeAll. The path is encoded because the host
 * decodes it.
 */
const own = () => ({ origin: host.origin, 'x-orvane-secret': host.secret, 'x-orvane-path': encodeURIComponent(`${folder}.secret`) });

describe('files of this machine', () => {
  test('are read with the secret, from the own origin', async () => {
    expect((await ask('/orvane/call/read', 'POST', own())).text).toBe('private');
  });

  // `A` repeated 43 times is as long as a real secret, 32 bytes in base64url, so it gets past the
  // check of length to the comparison itself. In the last row host and origin agree with each
  // other, yet neither is the host's own.
  test.each<[string, Record<string, string>]>([
    ['no secret', { 'x-orvane-secret': '' }],
    ['a wrong secret', { 'x-orvane-secret': 'A'.repeat(43) }],
    ['a page of another origin', { origin: 'http://example.com' }],
    ['another port of this machine', { origin: 'http://127.0.0.1:1' }],
    ['a sandboxed page', { origin: 'null' }],
    ['a foreign name that leads here', { host: 'example.com' }],
    ['a foreign name with its own origin', { host: 'example.com', origin: 'http://example.com' }],
  ])('stay closed to %s', async (_, changed) => {
    for (const call of ['read', 'write', 'list', 'launch', 'open']) {
      const { status, text } = await ask(`/orvane/call/${call}`, 'POST', { ...own(), ...changed }, 'x');
      expect([status, text]).toEqual([403, 'Not for you.']);
    }
    // The refused `write` named this file with the body `x`, so the old text shows that the
    // refusal came first.
    expect(await readFile(`${folder}.secret`, 'utf8')).toBe('private');
  });

  // Either status will do, as the paths fail at different steps. `/../host.secret` is resolved to
  // `/host.secret` within the folder, where there is none: 404. `/..%2f` hides its slash until
  // decoding, then leads to the parent folder and fails the prefix check: 403.
  test.each(['/../host.secret', '/%2e%2e/x.secret', '/..%2f', '//etc/passwd', '/%00'])('are not served as pages: %s', async (path) => {
    // The random folder name is filled in here, because the table is built before beforeAll runs.
    const { status } = await ask(path.replace('x.secret', `${folder.split(/[\\/]/).at(-1)}.secret`));
    expect([403, 404]).toContain(status);
  });
});

test('the page itself never holds the secret, and other sites cannot embed it', async () => {
  const { text, headers } = await ask('/');
  expect(text).toContain('<head><script src="/orvane/bridge.js" data-start=');
  expect(text).not.toContain(host.secret);
  expect(headers['content-security-policy']).toContain("frame-ancestors 'self'");
  for (const site of ['cross-site', 'same-site']) {
    expect((await ask('/', 'GET', { 'sec-fetch-site': site, 'sec-fetch-mode': 'no-cors', 'sec-fetch-dest': 'script' })).status).toBe(403);
  }
});

test('an entry opens once, the printed one as long as the host runs', async () => {
  const once = new URL(host.entry()).pathname;
  const lasting = new URL(host.entry(true)).pathname;
  expect((await ask(once)).text).toContain(host.secret);
  expect((await ask(once)).text).not.toContain(host.secret);
  // The first use is thrown away, so that the next line tests a second one.
  await ask(lasting);
  expect((await ask(lasting)).text).toContain(host.secret);
  expect((await ask(`${lasting}x`)).status).toBe(403);
});

describe('windows', () => {
  const connect = (origin: string) => new WebSocket(`${host.origin.replace('http', 'ws')}/orvane/window`, { origin });
  const next = (socket: WebSocket) => new Promise<string>((done) => socket.once('message', (data) => done(String(data))));

  test('one from elsewhere, or without the secret, hears nothing', async () => {
    // An upgrade refused before the handshake gives `error` and then `close`, and the first to
    // settle the promise wins. A socket that did open and is then dropped gives only `close`.
    const ends = (socket: WebSocket) =>
      new Promise((done) => {
        socket.once('error', () => done('refused'));
        socket.once('close', () => done('closed'));
      });
    expect(await ends(connect('http://example.com'))).toBe('refused');
    const guessing = connect(host.origin);
    guessing.once('open', () => guessing.send('{"secret":"guess"}'));
    expect(await ends(guessing)).toBe('closed');
  });

  test('files go to the window used last, and wait while there is none', async () => {
    const launch = async () => JSON.parse((await ask('/orvane/call/launch', 'POST', own())).text);
    // No window has joined, so the path queues behind the `/a.ifc` given at the start, and the
    // first launch takes both.
    expect(host.open(['/b.ifc'])).toBe(false);
    expect(await launch()).toEqual(['/a.ifc', '/b.ifc']);
    expect(await launch()).toEqual([]);

    const join = async () => {
      const socket = connect(host.origin);
      socket.once('open', () => socket.send(JSON.stringify({ secret: host.secret })));
      expect(JSON.parse(await next(socket))).toMatchObject({ ready: true });
      return socket;
    };
    const [first, second] = [await join(), await join()];
    // The second window joined last and would get the files; this moves the first to the end of
    // the host's list. Nothing answers it, hence the pause before files are opened.
    first.send('{"used":true}');
    await new Promise((done) => setTimeout(done, 50));
    const heard = next(first);
    expect(host.open(['/c.ifc'])).toBe(true);
    expect(JSON.parse(await heard)).toEqual({ open: ['/c.ifc'] });
    first.close();
    second.close();
  });

  test('a message says who sent it, whatever its sender says', async () => {
    const join = async (page: string) => {
      const socket = connect(host.origin);
      const heard: Record<string, unknown>[] = [];
      socket.on('message', (data) => heard.push(JSON.parse(String(data))));
      socket.once('open', () => socket.send(JSON.stringify({ secret: host.secret, page })));
      await expect.poll(() => heard.length).toBe(2); // ready, and what the hub asks of a new window
      return { socket, heard, id: heard[0].window };
    };
    const [one, other] = [await join('/'), await join('/orvane.html')];
    // The host takes only `post`, `data` and `to` from this and adds `from` and `app` from its own
    // record, where the app was derived from `/orvane.html` at joining.
    other.socket.send(JSON.stringify({ post: 'hello', data: 1, from: 'hub', app: 'halvyn', to: one.id }));
    await expect.poll(() => one.heard.at(-1)).toEqual({ post: 'hello', data: 1, from: other.id, app: 'orvane' });
    one.socket.close();
    other.socket.close();
  });
});

describe('outside assistants', () => {
  const hello = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'test', version: '1' } };
  const greet = (changed: Record<string, string> = {}) => {
    const headers = { authorization: `Bearer ${assistantKey(host.secret)}`, accept: 'application/json, text/event-stream', 'content-type': 'application/json', ...changed };
    return ask(ASSISTANT_PATH, 'POST', headers, JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params: hello }));
  };

  test('are let in with the key of this start, which opens nothing else', async () => {
    const { status, text } = await greet();
    expect([status, text]).toEqual([200, expect.stringContaining('"protocolVersion":"2025-06-18"')]);
    expect((await ask('/orvane/call/read', 'POST', { ...own(), 'x-orvane-secret': assistantKey(host.secret) })).status).toBe(403);
  });

  // Functions, because secret and origin are unknown while the table is built. The host's own
  // origin is refused here although file calls demand it.
  test.each<[string, () => Record<string, string>]>([
    ['no key', () => ({ authorization: '' })],
    ['a wrong key', () => ({ authorization: `Bearer ${'A'.repeat(43)}` })],
    ['the secret of the pages', () => ({ authorization: `Bearer ${host.secret}` })],
    ['a web page elsewhere', () => ({ origin: 'http://example.com' })],
    ['a page of the host', () => ({ origin: host.origin })],
    ['a page that hides its origin', () => ({ 'sec-fetch-site': 'none' })],
    ['a foreign name that leads here', () => ({ host: 'example.com' })],
  ])('are kept out with %s', async (_, changed) => {
    expect(await greet(changed())).toMatchObject({ status: 403, text: 'Not for you.' });
  });
});
