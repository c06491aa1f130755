/// The desktop host seen from outside: what its own pages get, what all others don't, and what happens
/// to a file when the host dies while it writes.

import { spawn } from 'node:child_process';
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { openApp } from './harness';

/**
 * One folder serves all tests of this file, so each uses a file name of its own.
 */
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'host-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test('a page of the host reads and replaces files of this machine', async () => {
  // The name is hard to carry in a request: a letter outside ASCII, spaces, an ampersand, and
  // "%41", which would turn into "A" if it were decoded once too often.
  const file = join(folder, 'Müller & Söhne %41.ifc');
  await writeFile(file, 'old');
  const { page } = await openApp({ toy: 'files' });
  const seen = await page.evaluate(async (path) => {
    const desktop = globalThis.orvaneDesktop!;
    const before = new TextDecoder().decode(await desktop.readFile!(path));
    await desktop.writeFile!(path, new TextEncoder().encode('new'));
    // The rejection is turned into its message here, as it would otherwise end the whole
    // evaluation.
    const missing = await desktop.readFile!(`${path}.none`).catch((error: Error) => error.message);
    return { before, missing };
  }, file);
  expect(seen.before).toBe('old');
  expect(seen.missing).toContain('there is no such file');
  expect(await readFile(file, 'utf8')).toBe('new');
});

test('200 MB go to the disk and back unchanged', async () => {
  const { page } = await openApp({ toy: 'files' });
  const same = await page.evaluate(async (path) => {
    const bytes = new Uint8Array(200_000_000);
    // A byte keeps the lowest eight bits of its position: 4093 is stored as 253, 8186 as 250.
    // Neighbouring marks differ, so pieces that are lost or change places show up.
    for (let at = 0; at < bytes.length; at += 4093) bytes[at] = at;
    await orvaneDesktop!.writeFile!(path, bytes);
    const back = await orvaneDesktop!.readFile!(path);
    // The comparison runs in the page, which spares sending 200 MB on to the test.
    return back.length === bytes.length && back.every((byte, at) => byte === bytes[at]);
  }, join(folder, 'large.ifc'));
  expect(same).toBe(true);
});

test('a page of another origin gets nothing, not even with the secret', async () => {
  const foreign = createServer((_, response) => response.writeHead(200, { 'content-type': 'text/html' }).end('<link rel="icon" href="data:,">'));
  // Port 0 lets the system choose a free one. Another port on the same address is already another
  // origin.
  await new Promise<void>((done) => foreign.listen(0, '127.0.0.1', done));
  onTestFinished(() => void foreign.close());
  // The page visits the host first, so the foreign page is then opened in a browser that has
  // already been let in.
  const { page, host, errors } = await openApp({ toy: 'files' });

  await page.goto(`http://127.0.0.1:${(foreign.address() as AddressInfo).port}/`);
  const got = await page.evaluate(
    async ({ origin, secret }) => {
      // Four ways to reach the host: a call with the secret, reading a page, running its script
      // and opening its socket. The last two are not held back by the browser's same-origin rule,
      // so the host itself must refuse them.
      const tries = [
        fetch(`${origin}/orvane/call/places`, { method: 'POST', headers: { 'x-orvane-secret': secret } }),
        fetch(`${origin}/files.html`),
        new Promise((done, fail) => {
          const script = document.createElement('script');
          Object.assign(script, { src: `${origin}/orvane/bridge.js`, onload: done, onerror: () => fail(new Error()) });
          document.body.append(script);
        }),
        new Promise((done, fail) => {
          const socket = new WebSocket(`${origin.replace('http', 'ws')}/orvane/window`);
          Object.assign(socket, { onopen: done, onerror: () => fail(new Error()) });
        }),
      ];
      // Waits for all four, whether they fail or not, so that one refusal doesn't hide the others.
      const ends = await Promise.allSettled(tries);
      const frame = document.createElement('iframe');
      frame.src = `${origin}/files.html`;
      document.body.append(frame);
      // The load event alone doesn't tell whether the frame was let in; its content is looked at
      // from outside, further down.
      await new Promise((done) => (frame.onload = done));
      // Asking for the type of a global that doesn't exist gives "undefined" instead of throwing.
      return { ends: ends.map(({ status }) => status), storage: localStorage.length, desktop: typeof orvaneDesktop };
    },
    { origin: host.origin, secret: host.secret },
  );
  expect(got).toEqual({ ends: Array(4).fill('rejected'), storage: 0, desktop: 'undefined' });
  // The first frame is the foreign page itself, so only the embedded one is checked.
  for (const frame of page.frames().slice(1)) expect(await frame.content()).not.toContain('<title>Files');
  // The array is emptied in place because the harness looks at this same one when the test ends.
  errors.length = 0; // the browser reports each refusal
});

test('the host killed in the middle of a 200 MB write leaves the old file whole', async () => {
  const file = join(folder, 'house.ifc');
  await writeFile(file, 'the old model');
  const server = fileURLToPath(new URL('../../host/dist/server.js', import.meta.url));
  // The host runs in a process of its own, which can be killed without the test, and prints its
  // origin and secret as one line of JSON.
  const start = `import(${JSON.stringify(server)}).then(async ({ startHost }) => {
    const { origin, secret } = await startHost({ pages: '.', bridge: '.' });
    console.log(JSON.stringify({ origin, secret }));
  })`;
  const child = spawn(process.execPath, ['-e', start], { stdio: ['ignore', 'pipe', 'inherit'] });
  const { origin, secret } = JSON.parse(await new Promise((done) => child.stdout.once('data', (text) => done(String(text)))));

  const size = 200_000_000;
  // The request announces 200 MB but sends only half, so the host keeps waiting for the rest and
  // can't finish the write.
  const sent = request(`${origin}/orvane/call/write`, {
    method: 'POST',
    headers: { origin, 'x-orvane-secret': secret, 'x-orvane-path': encodeURIComponent(file), 'content-length': size },
  });
  // Killing the host breaks the connection, and an error event without a listener would be thrown.
  sent.on('error', () => {});
  sent.write(Buffer.alloc(size / 2));
  // Unfinished data goes to a hidden file beside the target, found here by the start of its name.
  // Until it exists the size counts as 0.
  const unfinished = async () => {
    const name = (await readdir(folder)).find((other) => other.startsWith('.house.ifc.'));
    return name ? (await stat(join(folder, name))).size : 0;
  };
  // Over 50 MB must have reached the disk before the kill, so it falls in the middle of the write.
  await expect.poll(unfinished).toBeGreaterThan(size / 4);
  // SIGKILL can't be caught, so the host has no chance to tidy up.
  child.kill('SIGKILL');
  await new Promise((done) => child.once('exit', done));
  expect(await readFile(file, 'utf8')).toBe('the old model');
});
