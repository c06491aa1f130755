/// Somebody who works with a vault on a slow share, as a program of its own that can be killed:
///
///   node person.js FOLDER NAME
///
/// Makes the vault when there is none, checks documents out and in, one after the other, and prints a line for each check-in
/// that went well. A line on its input ends it after the current one.

import { buffer } from 'node:stream/consumers';
import type { OrvaneDesktop } from '../../base/desktop';
import { desktopFolder } from '../../shell/files/host-folder';
import { vaultFolder } from '../../bim/live/vault/folder';
import { Vault } from '../../bim/live/vault/vault';
import { createFile, exists, fileStamp, listDir, makeDir, readStream, removeFile, writeFile } from '../../host/files';

const [, , place, name] = process.argv;
const SLOW = 8; // ms at most for each access to the share

const one = async function* (bytes: Uint8Array) {
  yield bytes;
};
const slow = <A extends unknown[], R>(access: (...args: A) => Promise<R>) => async (...args: A): Promise<R> => {
  await new Promise((done) => setTimeout(done, Math.random() * SLOW));
  return access(...args);
};
const share: OrvaneDesktop = {
  readFile: slow(async (path, stamped) => {
    const { stream, stamp } = await readStream(path);
    const bytes = new Uint8Array(await buffer(stream));
    stamped?.(stamp);
    return bytes;
  }),
  writeFile: slow((path, bytes, known) => writeFile(path, bytes.length, one(bytes), known)),
  createFile: slow((path, bytes) => createFile(path, bytes.length, one(bytes))),
  removeFile: slow(removeFile),
  exists: slow(exists),
  listDir: slow(listDir),
  makeDir: slow(makeDir),
  stamp: slow(fileStamp),
};

const vault = new Vault(vaultFolder(desktopFolder(place, share), share)!, { user: name, machine: name, mutexStaleMs: 1200, mutexWaitMs: 20_000 });
/// On a busy machine a program may sleep until others think that it is gone. It is told so, and has written nothing.
const patiently = async <T>(work: () => Promise<T>): Promise<T> => {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      if ((error as { code?: string }).code !== 'busy') throw error;
    }
  }
};
let ends = false;
process.stdin.once('data', () => (ends = true));
if (!(await vault.load())) await vault.init('Office');
for (const path of ['a.txt', 'b.txt']) {
  if (await vault.folder.create(path, new TextEncoder().encode('new'))) await patiently(() => vault.add(path));
}
await vault.load();
// what was checked out when the program was killed is given back first
for (const { id, lock } of vault.docs) if (lock && vault.isMine(lock)) await patiently(() => vault.undoCheckOut(id));
for (let round = 0; !ends; round++) {
  const doc = vault.docs[Math.floor(Math.random() * vault.docs.length)];
  const out = await patiently(() => vault.checkOut(doc.id));
  if (!out.ok) continue;
  const text = `${name} ${process.pid} ${round}`;
  await vault.folder.write(doc.path, new TextEncoder().encode(text));
  const done = await patiently(() => vault.checkIn(doc.id, { note: text }));
  if (done.ok) console.log(JSON.stringify([doc.id, done.rev, text]));
}
process.exit(0);
