/// Two programs work in one folder on a slow share, and are killed in the middle of it again and again.

import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { replay } from './log';

/**
 * Length of the storm in seconds. Each round of it waits 300 to 1200 ms, so six seconds leave room
 * for several kills; the test wants at least two.
 */
const SECONDS = Number(process.env.VAULT_STORM ?? 6);

// With six seconds of storm the limit is 156 s: the rest is for the build and for two polls that
// may take 60 s each.
test('no check-in that was told is lost, and nothing stays locked', { timeout: SECONDS * 1000 + 150_000 }, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'vault-'));
  const running = new Set<ChildProcessWithoutNullStreams>();
  // Registered before any program is started, so that a failed expectation too leaves nothing
  // running and no folder behind.
  onTestFinished(async () => {
    for (const each of running) each.kill('SIGKILL');
    await rm(folder, { recursive: true, force: true });
  });
  const program = join(folder, 'program');
  const share = join(folder, 'share');
  await mkdir(share);
  await build({
    configFile: false,
    logLevel: 'error',
    build: { ssr: fileURLToPath(new URL('../../../tests/vault/person.ts', import.meta.url)), outDir: program, target: 'node20', rolldownOptions: { output: { entryFileNames: 'person.mjs' } } },
  });

  // One entry for each line that a program prints. Whatever is in here has to be in the log at the
  // end.
  const told: [id: string, rev: string, text: string][] = [];
  const problems: string[] = [];
  const start = (name: string) => {
    const person = spawn(process.execPath, [join(program, 'person.mjs'), share, name]);
    running.add(person);
    createInterface({ input: person.stdout }).on('line', (line) => told.push(JSON.parse(line)));
    person.stderr.on('data', (text) => problems.push(String(text)));
    // "close" comes once the output has ended, while "exit" can come before that. Whoever awaits
    // this has therefore received what the program still printed.
    const gone = new Promise<void>((done) => person.on('close', () => (running.delete(person), done())));
    return { kill: () => (person.kill('SIGKILL'), gone), end: () => (person.stdin.write('end\n'), gone) };
  };
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const anna = start('Anna');
  await expect.poll(() => told.length, { timeout: 60_000 }).toBeGreaterThan(0);
  const until = Date.now() + SECONDS * 1000;
  let kills = 0;
  for (; Date.now() < until; kills++) {
    const ben = start('Ben');
    await wait(300 + Math.random() * 900);
    await ben.kill();
  }
  const ben = start('Ben'); // gives back what he had when he was killed last
  // Ben has to tell something beyond this count, which shows that what his killed runs left behind
  // does not keep him out.
  const before = told.filter(([, , text]) => text.startsWith('Ben')).length;
  await expect.poll(() => told.filter(([, , text]) => text.startsWith('Ben')).length, { timeout: 60_000 }).toBeGreaterThan(before);
  await Promise.all([anna.end(), ben.end()]);

  const { state, problems: found } = replay(await readFile(join(share, '.orvane-vault/events.log'), 'utf8'));
  expect([problems, found]).toEqual([[], []]);
  expect(kills).toBeGreaterThan(1);
  const events = (await readFile(join(share, '.orvane-vault/events.log'), 'utf8')).trim().split('\n').map((line) => JSON.parse(line));
  // Found by its note, so each check-in needs a note of its own. One that is in the log but was
  // not told passes, since a program can be killed between the two.
  const kept = new Map(events.filter(({ type }) => type === 'checkin').map(({ id, rev, note }) => [note, [id, rev]]));
  expect(told.filter(([id, rev, text]) => kept.get(text)?.join() !== [id, rev].join())).toEqual([]);
  for (const doc of Object.values(state.files)) {
    expect(doc.lock).toBeNull();
    // The counts run without a gap or a double: A.1, A.2, A.3. Two programs that built on the same
    // revision would show here.
    expect(doc.revs.map(({ rev }) => rev)).toEqual(doc.revs.map((_, i) => `A.${i + 1}`));
  }
  const left = (await readdir(join(share, '.orvane-vault'))).filter((name) => !name.endsWith('.unfinished')); // the host sweeps these away
  expect(left.sort()).toEqual(['copies', 'events.log', 'locks', 'vault.json']);
  const locks = (await readdir(join(share, '.orvane-vault/locks'))).map((name) => readFile(join(share, '.orvane-vault/locks', name), 'utf8'));
  expect((await Promise.all(locks)).filter(Boolean)).toEqual([]); // an empty one holds nothing
});
