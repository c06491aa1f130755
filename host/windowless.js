/// A host without a window of the person's, for assistants that work alone: its page runs in a browser without a
/// screen. With nobody there to ask, naming the folders is the permission.

import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../scripts/browser.js';

/// Both end with this program, or with `close`. `files` are opened at once.
export async function startWindowless({ roots, files = [], ports }) {
  const program = findBrowser();
  if (!program) throw new Error('Halvyn needs Chromium or Chrome: install one of them, or name its program in CHROMIUM.');
  const { startHost } = await import('./dist/server.js');
  const host = await startHost({ pages: join(import.meta.dirname, '../dist'), bridge: join(import.meta.dirname, 'dist/bridge.js'), roots, files, ports });
  const profile = mkdtempSync(join(tmpdir(), 'halvyn-'));
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []; // a browser of root's has none
  // the browser ends when the pipe does, so it never outlives this program
  const args = ['--headless=new', '--remote-debugging-pipe', '--no-first-run', `--user-data-dir=${profile}`, ...sandbox];
  const browser = spawn(program, [...args, host.entry()], { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const gone = new Promise((done) => browser.once('exit', done).once('error', done));
  return {
    port: Number(new URL(host.origin).port),
    secret: host.secret,
    async close() {
      browser.kill();
      await Promise.all([gone, host.close()]);
      await rm(profile, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
    },
  };
}
