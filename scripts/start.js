/// `npm start [-- FILE …]`: installs and builds what is missing, starts the desktop host and opens the
/// application in a window. When it runs already, the files go to its window; after a new build it starts again.
///
/// `npm start -- --app wexlan` opens another application of the suite; a file of its own does so, too.
///
/// `npm start -- --root <folder>`, as often as needed, starts it without a window, for assistants that may do
/// everything with the files of these folders.

import { spawn } from 'node:child_process';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { findBrowser } from './browser.js';
import { buildAll, builtLast, isStale } from './build.js';
import { installPackages, main, root } from './tools.js';

// Applications with a page of their own beside Halvyn's, by the ending of their files.
const apps = { wexlan: '.wexlan' };

// Settings and recovered work are stored by address, so the port stays the same wherever it can.
const firstPort = 47350;
const portsTried = 20;
// Where the running host is found. Only this user may read it, because it holds the host's secret.
const record = join(root, 'host/dist/running.json');

const calledFrom = process.env.INIT_CWD ?? process.cwd(); // npm itself moves to the project's folder

main(async () => {
  const { values, positionals } = parseArgs({ options: { root: { type: 'string', multiple: true }, app: { type: 'string' } }, allowPositionals: true });
  const files = positionals.map((path) => resolve(calledFrom, path));
  const roots = values.root?.map((path) => resolve(calledFrom, path));
  const found = (path) => statSync(path, { throwIfNoEntry: false });
  for (const file of files) if (!found(file)?.isFile()) throw new Error(`There is no file ${file}.`);
  for (const folder of roots ?? []) if (!found(folder)?.isDirectory()) throw new Error(`There is no folder ${folder}.`);
  const app = values.app ?? Object.keys(apps).find((name) => files[0]?.toLowerCase().endsWith(apps[name])) ?? 'halvyn';
  if (app !== 'halvyn' && !(app in apps)) throw new Error(`There is no application "${app}", only halvyn and ${Object.keys(apps).join(', ')}.`);
  const page = app === 'halvyn' ? '' : `?app=${app}`;
  await installPackages();
  if (isStale()) {
    console.log('Building …');
    await buildAll('error');
  }

  if (roots) return startForAssistants(roots, files);
  const last = lastHost();
  const built = builtLast();
  const outdated = last?.pid && last.built !== built;
  const running = last?.secret && (await handOver(last, outdated ? [] : files));
  if (running && !outdated) {
    console.log(`Already running at ${running.address}${page}`);
    if (!running.shown || (page && !files.length)) openWindow(`${running.ticket}${page}`);
    return;
  }
  if (running) {
    console.log('Starting again with the new build …');
    await end(last);
  }

  const ports = Array.from({ length: portsTried }, (_, index) => firstPort + index);
  const { startHost } = await import('../host/dist/server.js');
  const host = await startHost({
    pages: join(root, 'dist'),
    bridge: join(root, 'host/dist/bridge.js'),
    ports: last ? [last.port, ...ports.filter((port) => port !== last.port)] : ports,
    files,
    windowKeys: last?.windowKeys, // windows that are open can go on saving
  });
  const address = host.entry(true);
  const port = Number(new URL(host.origin).port);
  const { secret, windowKeys } = host;
  remember({ port, secret, windowKeys, address, pid: process.pid, built });
  console.log(`${app === 'halvyn' ? 'Halvyn' : 'Wexlan'} runs at ${address}${page}`);
  console.log('Ctrl+C ends it.');
  openWindow(`${host.entry()}${page}`);
  endWith(host, () => remember({ port, windowKeys }));
});

/// Beside the person's own host, whose windows, settings and record it leaves alone.
async function startForAssistants(roots, files) {
  const { startWindowless } = await import('../host/windowless.js');
  const host = await startWindowless({ roots, files });
  const own = join(root, `host/dist/assistants-${process.pid}.json`);
  writeFileSync(own, JSON.stringify({ port: host.port, secret: host.secret }), { mode: 0o600 });
  console.log(`Halvyn runs without a window. Assistants may use ${roots.join(', ')}.`);
  console.log(`They connect with: node ${join(root, 'host/connect.js')} ${own}`);
  console.log('Ctrl+C ends it.');
  endWith(host, () => rmSync(own, { force: true }));
}

function endWith(host, forget) {
  for (const signal of ['SIGINT', 'SIGTERM']) {
    process.once(signal, async () => {
      forget();
      await host.close();
      process.exit(0);
    });
  }
}

/// The host that was started last from this folder. A copied folder brings the record of the original along.
function lastHost() {
  try {
    const last = JSON.parse(readFileSync(record, 'utf8'));
    return last.root === root ? last : null;
  } catch {
    return null;
  }
}

function remember(host) {
  try {
    rmSync(record, { force: true }); // a mode is set only on a new file
    writeFileSync(record, JSON.stringify({ ...host, root }), { mode: 0o600 });
  } catch {
    // another user's clone: the next start takes a window of its own
  }
}

/// Gives the files to the host that was started last, or null when it runs no more.
async function handOver({ port, secret, address }, files) {
  const origin = `http://127.0.0.1:${port}`;
  try {
    const response = await fetch(`${origin}/orvane/call/open`, {
      method: 'POST',
      headers: { origin, 'x-orvane-secret': secret, 'content-type': 'application/json' },
      body: JSON.stringify(files),
      signal: AbortSignal.timeout(3000),
    });
    return response.ok ? { address, ...(await response.json()) } : null;
  } catch {
    return null;
  }
}

/// Ends the host that has just answered, and waits until its port is free.
async function end(host) {
  process.kill(host.pid, 'SIGTERM');
  for (let tries = 0; tries < 50 && (await handOver(host, [])); tries++) await new Promise((done) => setTimeout(done, 100));
}

/// An application window where a Chromium is installed, else a tab of the default browser. Root has no
/// business in a browser, and without a display there is none to open.
function openWindow(address) {
  const { platform, env } = process;
  const display = platform === 'darwin' || platform === 'win32' || env.DISPLAY || env.WAYLAND_DISPLAY;
  if (process.getuid?.() === 0 || !display) return;
  const browser = findBrowser();
  const [program, ...args] = browser
    ? [browser, `--app=${address}`]
    : platform === 'darwin'
      ? ['open', address]
      : platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler', address]
        : ['xdg-open', address];
  // a window that doesn't open is no reason to stop: the address is printed
  spawn(program, args, { detached: true, stdio: 'ignore' }).on('error', () => {}).unref();
}
