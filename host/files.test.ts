/*
 * Runs the file functions on real files in a temporary folder that is made before each test and
 * removed after it. Tests of writing set up a state on the disk where they need one, call
 * writeFile, and check what the disk holds or which error comes back. Node's own writeFile is
 * imported as put, so that the setup doesn't pass through the code under test.
 */
import { chmod, lstat, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile as put } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { diskPath, documentStore, listDir, writeFile } from './files';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'files-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function* bytes(...texts: string[]) {
  for (const text of texts) yield Buffer.from(text);
}
const write = (path: string, text: string) => writeFile(path, Buffer.byteLength(text), bytes(text));

describe('writing a file', () => {
  test('an upload that breaks off leaves the old file and nothing beside it', async () => {
    const file = join(folder, 'house.ifc');
    await put(file, 'old');
    async function* broken() {
      yield Buffer.from('half');
      throw new Error('gone');
    }
    await expect(writeFile(file, 8, broken())).rejects.toThrow('gone');
    // This stream ends without an error, so only the count of 4 bytes against the announced 8
    // gives the loss away.
    await expect(writeFile(file, 8, bytes('half'))).rejects.toThrow('4 of 8');
    expect(await readFile(file, 'utf8')).toBe('old');
    // Read with readdir, because listDir would hide a leftover that ends in .unfinished.
    expect(await readdir(folder)).toEqual(['house.ifc']);
  });

  test.skipIf(process.platform === 'win32')('keeps the mode, and a link stays a link', async () => {
    await mkdir(join(folder, 'real'));
    const real = join(folder, 'real', 'house.ifc');
    const link = join(folder, 'link.ifc');
    const ahead = join(folder, 'ahead.ifc');
    await put(real, 'old');
    await chmod(real, 0o640);
    await symlink('real/house.ifc', link);
    await symlink('real/new.ifc', ahead); // leads to a file that is not there yet
    // A rename onto the link's own name would replace the link, so the write has to go to the file
    // it leads to.
    await write(link, 'new');
    await write(ahead, 'first');
    expect((await lstat(link)).isSymbolicLink() && (await lstat(ahead)).isSymbolicLink()).toBe(true);
    expect(await readFile(real, 'utf8')).toBe('new');
    expect(await readFile(join(folder, 'real', 'new.ifc'), 'utf8')).toBe('first');
    // The content now sits in a new file, which has this mode only because the old one was carried
    // over.
    expect((await stat(real)).mode & 0o777).toBe(0o640);
  });

  test('the later of two writes to one file wins, even when the first takes longer', async () => {
    const file = join(folder, 'house.ifc');
    async function* slow() {
      await new Promise((done) => setTimeout(done, 60));
      yield Buffer.from('one');
    }
    // The first call registers its write before it waits, so the second finds it and holds back
    // until the slow stream is done.
    await Promise.all([writeFile(file, 3, slow()), write(file, 'two')]);
    expect(await readFile(file, 'utf8')).toBe('two');
  });

  test('tidies up after a crash, but not after a write that may still run', async () => {
    const left = join(folder, '.house.ifc.11111111.unfinished');
    const running = join(folder, '.house.ifc.22222222.unfinished');
    await Promise.all([put(left, ''), put(running, '')]);
    // utimes takes seconds; a day is well past the hour after which a leftover counts as
    // abandoned.
    const yesterday = Date.now() / 1000 - 86_400;
    await utimes(left, yesterday, yesterday);
    await write(join(folder, 'house.ifc'), 'new');
    expect((await readdir(folder)).sort()).toEqual(['.house.ifc.22222222.unfinished', 'house.ifc']);
    expect((await listDir(folder))?.map(({ name }) => name)).toEqual(['house.ifc']);
  });

  test('refuses a folder and a folder that is missing', async () => {
    await expect(write(folder, 'x')).rejects.toThrow('not a file');
    // Missing folders are made only for paths in the document store.
    await expect(write(join(folder, 'none', 'x.ifc'), 'x')).rejects.toThrow('ENOENT');
  });
});

test('paths are full ones, and the document store is never left', () => {
  expect(diskPath('wj-doc:/a\\b/./c.ifc')).toBe(join(documentStore, 'a', 'b', 'c.ifc'));
  // A .. in a store path is refused wherever it stands, not resolved first.
  for (const path of ['', 'house.ifc', '../x', 'wj-doc:/../x', 'wj-doc:/a/../../x', '/a\0b']) {
    expect(() => diskPath(path), path).toThrow();
  }
});
