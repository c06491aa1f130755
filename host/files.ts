/// The files of this machine, as the desktop host reads and writes them. A file is replaced only by one
/// that is complete: the bytes go into a new file beside it, are flushed to the disk, and take its name.

import { randomUUID } from 'node:crypto';
import { type BigIntStats, constants, type Stats } from 'node:fs';
import { access, chmod, chown, type FileHandle, mkdir, open, readdir, readlink, realpath, rename, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, normalize, resolve } from 'node:path';
import type { DirEntry, Place } from '../base/desktop';

const storeRoot = 'wj-doc:/';
const UNFINISHED = '.unfinished'; // ending of a file that is still being written
const PART = 2 << 20; // bytes written at once
const ABANDONED = 60 * 60_000; // ms without a write after which such a file is left over from a crash

export const documentStore = join(homedir(), 'Documents', 'Orvane');

/// The path as this machine knows it. Refuses what is relative or leaves the document store.
export function diskPath(path: string): string {
  if (!path || path.includes('\0')) throw new Error(`${JSON.stringify(path)} is not a file path.`);
  if (path.startsWith(storeRoot)) {
    const parts = path.slice(storeRoot.length).split(/[\\/]+/).filter((part) => part && part !== '.');
    if (parts.includes('..')) throw new Error(`${path} leaves the document folder.`);
    return join(documentStore, ...parts);
  }
  if (/^[A-Za-z]:$/.test(path)) path += '\\'; // "C:" means the drive's root, not its current folder
  if (!isAbsolute(path)) throw new Error(`${path} is not a full path.`);
  return normalize(path);
}

/// The content of a file as it is now, with the stamp that belongs to it, also when it is replaced meanwhile.
export async function readStream(path: string): Promise<{ size: number; stamp: string; stream: ReturnType<FileHandle['createReadStream']> }> {
  const file = diskPath(path);
  await regularFile(file);
  const handle = await open(file, 'r');
  const found = await handle.stat({ bigint: true });
  return { size: Number(found.size), stamp: stampOf(found), stream: handle.createReadStream({ highWaterMark: 1 << 20 }) };
}

const END = 512; // bytes

/// The last bytes of a file as text, one character each.
export async function fileEnd(path: string): Promise<string> {
  const handle = await open(diskPath(path), 'r');
  try {
    const { size } = await handle.stat();
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(END), 0, END, Math.max(0, size - END));
    return buffer.toString('latin1', 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/// Tells one state of a file from every other: whoever writes the file changes it. Null when there is no file.
export async function fileStamp(path: string): Promise<string | null> {
  const found = await stat(diskPath(path), { bigint: true }).catch(() => null);
  return found && stampOf(found);
}

const stampOf = ({ size, mtimeNs }: BigIntStats): string => `${size}-${mtimeNs}`;

/// The file on the disk is not the one that the writer has read: somebody else's work would be lost.
export class ChangedFile extends Error {
  readonly code = 'changed';
}

export async function exists(path: string): Promise<boolean> {
  return (await statOf(diskPath(path))) !== null;
}

export async function fileSize(path: string): Promise<number | null> {
  return (await statOf(diskPath(path)))?.size ?? null;
}

/// Makes a file with the bytes of the stream, unless there is one of that name: of two who try at once, one makes it.
export async function createFile(path: string, size: number, bytes: AsyncIterable<Uint8Array>): Promise<boolean> {
  const file = diskPath(path);
  const handle = await open(file, 'wx').catch((error: unknown) => (codeOf(error) === 'EEXIST' ? null : Promise.reject(error)));
  if (!handle) {
    for await (const _ of bytes); // the sender hears the answer only when it has been heard out
    return false;
  }
  try {
    let written = 0;
    for await (const part of bytes) {
      await handle.writeFile(part);
      written += part.byteLength;
    }
    if (written !== size) throw new Error(`Only ${written} of ${size} bytes arrived.`);
    await handle.sync();
  } catch (error) {
    await handle.close();
    await rm(file, { force: true });
    throw error;
  }
  await handle.close();
  return true;
}

export async function removeFile(path: string): Promise<void> {
  const file = diskPath(path);
  const found = await statOf(file);
  if (!found) return;
  await regularFile(file);
  await rm(file, { force: true });
}

/// Where a path really leads, links followed. What isn't there yet lies where its nearest folder does.
export async function realPath(path: string): Promise<string> {
  const missing: string[] = [];
  for (let at = await linkTarget(diskPath(path)); ; at = dirname(at)) {
    const real = await realpath(at).catch(() => null);
    if (real !== null || at === dirname(at)) return join(real ?? at, ...missing);
    missing.unshift(basename(at));
  }
}

export async function makeDir(path: string): Promise<void> {
  await mkdir(diskPath(path));
}

export async function listDir(path: string): Promise<DirEntry[] | null> {
  const folder = diskPath(path);
  const names = await readdir(folder).catch(() => null);
  if (!names) return null;
  const entries = await Promise.all(
    names
      .filter((name) => !name.endsWith(UNFINISHED))
      .map(async (name): Promise<DirEntry | null> => {
        const found = await statOf(join(folder, name)); // follows links; one that leads nowhere is left out
        if (!found) return null;
        const modified = Math.round(found.mtimeMs);
        return found.isDirectory() ? { name, dir: true, modified } : { name, dir: false, size: found.size, modified };
      }),
  );
  return entries.filter((entry) => entry !== null);
}

export async function places(): Promise<Place[]> {
  const home = homedir();
  const candidates: Place[] = [
    { kind: 'home', path: home },
    { kind: 'desktop', path: join(home, 'Desktop') },
    { kind: 'documents', path: join(home, 'Documents') },
    { kind: 'downloads', path: join(home, 'Downloads') },
    { kind: 'store', path: documentStore },
  ];
  if (process.platform === 'win32') {
    for (const letter of 'CDEFGHIJKLMNOPQRSTUVWXYZ') candidates.push({ kind: 'drive', path: `${letter}:\\` });
  } else {
    candidates.push({ kind: 'drive', path: '/' });
  }
  const there = await Promise.all(candidates.map(({ path }) => statOf(path)));
  return candidates.filter((_, index) => there[index]?.isDirectory());
}

const writing = new Map<string, Promise<string>>(); // the last write to each file, so that they keep their order

/// Replaces the file, or makes it, with the bytes of the stream, and gives its new stamp. When fewer or more than
/// `size` bytes come, the file stays as it was. With `known`, a file of another stamp stays as well; one that is
/// gone is made again.
export async function writeFile(path: string, size: number, bytes: AsyncIterable<Uint8Array>, known?: string): Promise<string> {
  const file = diskPath(path);
  const earlier = writing.get(file);
  const write = (async () => {
    await earlier?.catch(() => {});
    if (path.startsWith(storeRoot)) await mkdir(dirname(file), { recursive: true });
    return replace(await linkTarget(file), size, bytes, known);
  })();
  writing.set(file, write);
  try {
    return await write;
  } finally {
    if (writing.get(file) === write) writing.delete(file);
  }
}

async function replace(file: string, size: number, bytes: AsyncIterable<Uint8Array>, known?: string): Promise<string> {
  const unchanged = async () => {
    const now = known === undefined ? null : await fileStamp(file);
    if (now !== null && now !== known) throw new ChangedFile(`${file} was changed since it was opened.`);
  };
  await unchanged();
  const old = await statOf(file);
  if (old) {
    await regularFile(file);
    await access(file, constants.W_OK); // a renamed file would slip past a write protection
  }
  const folder = dirname(file);
  await sweep(folder, basename(file));
  const fresh = join(folder, `${unfinishedStem(basename(file))}${randomUUID().slice(0, 8)}${UNFINISHED}`);
  const handle = await open(fresh, 'wx', old ? old.mode & 0o777 : 0o666);
  let stamp: string;
  try {
    try {
      let written = 0;
      for await (const part of inParts(bytes)) {
        await handle.writeFile(part);
        written += part.byteLength;
      }
      if (written !== size) throw new Error(`Only ${written} of ${size} bytes arrived.`);
      await handle.sync();
    } finally {
      await handle.close();
    }
    if (old) await keepRights(fresh, old);
    await unchanged(); // a large model takes a while to arrive
    stamp = (await fileStamp(fresh))!;
    await takeName(fresh, file);
  } catch (error) {
    await rm(fresh, { force: true });
    throw error;
  }
  await syncFolder(folder);
  return stamp;
}

/// How the names of a file's unfinished successors begin; cut, because a name has an end somewhere.
const unfinishedStem = (name: string): string => `.${name.slice(0, 40)}.`;

/// A network hands over small pieces; the disk is faster with larger ones.
async function* inParts(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let held: Uint8Array[] = [];
  let size = 0;
  for await (const piece of bytes) {
    held.push(piece);
    size += piece.byteLength;
    if (size < PART) continue;
    yield Buffer.concat(held);
    held = [];
    size = 0;
  }
  if (size) yield Buffer.concat(held);
}

async function keepRights(fresh: string, old: Stats): Promise<void> {
  if (process.platform === 'win32') return;
  // only an administrator may give files away; others keep at least the group where they belong to it
  await chown(fresh, old.uid, old.gid).catch(() => chown(fresh, -1, old.gid).catch(() => {}));
  await chmod(fresh, old.mode & 0o7777);
}

/// On Windows a virus scanner or a viewer may hold the old file for a moment.
async function takeName(fresh: string, file: string): Promise<void> {
  for (let wait = 50; ; wait *= 2) {
    try {
      return await rename(fresh, file);
    } catch (error) {
      const held = process.platform === 'win32' && ['EPERM', 'EBUSY', 'EACCES'].includes(codeOf(error));
      if (!held || wait > 1000) throw error;
      await new Promise((done) => setTimeout(done, wait));
    }
  }
}

/// Makes the new name itself last through a power failure, where the system offers that.
async function syncFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

/// Removes what a crash left beside this file. Never fails: it is only tidying.
async function sweep(folder: string, name: string): Promise<void> {
  for (const other of await readdir(folder).catch(() => [])) {
    if (!other.startsWith(unfinishedStem(name)) || !other.endsWith(UNFINISHED)) continue;
    const left = await statOf(join(folder, other));
    if (left && Date.now() - left.mtimeMs > ABANDONED) await rm(join(folder, other), { force: true }).catch(() => {});
  }
}

/// The file that a write means: a link is followed, so that it still links afterwards.
async function linkTarget(file: string): Promise<string> {
  for (let hops = 0; hops < 40; hops++) {
    const real = await realpath(file).catch(() => null);
    if (real) return real;
    const next = await readlink(file).catch(() => null); // a link whose file is not there yet
    if (next === null) {
      const folder = await realpath(dirname(file)).catch(() => dirname(file));
      return join(folder, basename(file));
    }
    file = resolve(dirname(file), next);
  }
  throw new Error(`${file} links in a circle.`);
}

async function regularFile(file: string): Promise<Stats> {
  const found = await stat(file);
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  return found;
}

const statOf = (file: string): Promise<Stats | null> => stat(file).catch(() => null);

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? '';

/// A failure as the person reads it: what went wrong and where, without the system's call names.
export function plainFailure(error: unknown, path: string): string {
  const reasons: Record<string, string> = {
    ENOENT: 'there is no such file or folder',
    EACCES: 'this user may not do that',
    EPERM: 'this user may not do that',
    EROFS: 'the disk can only be read',
    ENOSPC: 'the disk is full',
    EDQUOT: 'the disk is full',
    EISDIR: 'this is a folder',
    ENOTDIR: 'a part of the path is not a folder',
    EEXIST: 'there is already something of that name',
    EFBIG: 'the file is too large for this disk',
    ENAMETOOLONG: 'the name is too long',
    EBUSY: 'another program is using the file',
  };
  const reason = reasons[codeOf(error)];
  return reason ? `${path}: ${reason}.` : error instanceof Error ? error.message : String(error);
}
