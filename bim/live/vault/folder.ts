/// A shared folder as the vault uses it. There is no server: what makes it safe is that a file can be made only where
/// none is. Where a platform doesn't offer that, the folder says so.

import type { OrvaneDesktop } from '../../../base/desktop';
import { type HostFile, hostFile, pathFile, stampOf } from '../../../shell/files/host-file';
import { type HostFolder, writeStream } from '../../../shell/files/host-folder';

export interface VaultFolder {
  readonly label: string;
  readonly exclusive: boolean; // whether `create` can be relied on
  readonly remote?: boolean; // its files are on no drive of this computer
  /// `stamped` is told which state of the file these bytes are.
  read(path: string, stamped?: (stamp: string) => void): Promise<Uint8Array | null>;
  /// With the stamp that the writer knows, it fails with the code "changed" when somebody else has written meanwhile.
  write(path: string, bytes: Uint8Array, known?: string): Promise<void>;
  /// False when there is a file already.
  create(path: string, bytes: Uint8Array): Promise<boolean>;
  remove(path: string): Promise<void>;
  list(path: string): Promise<{ name: string; dir: boolean }[]>;
  /// Tells one state of a file from every other, so that what was read once need not be read again; null without a file.
  stamp?(path: string): Promise<string | null>;
  /// For opening a document in place.
  file?(path: string): Promise<HostFile>;
}

export const changedMeanwhile = (path: string): Error => Object.assign(new Error(`${path} was changed meanwhile.`), { code: 'changed' });

const DRIVE = /^[a-z]:/i;

/// A path inside the folder, or an error with the code "outside".
export function cleanRel(path: string): string {
  const outside = (text: string): never => {
    throw Object.assign(new Error(text), { code: 'outside' });
  };
  const text = path.replaceAll('\\', '/');
  if (!text || text.startsWith('/') || DRIVE.test(text)) outside(`vault: not a relative path: ${path}`);
  const names = text.split('/');
  if (names.some((name) => !name || name === '.' || name === '..')) outside(`vault: not a clean path: ${path}`);
  if (names.some((name) => [...name].some((letter) => letter < ' '))) outside('vault: control characters in a path');
  return names.join('/');
}

/// The place in the folder that a reference leads to; nothing for one that begins elsewhere, or leads out.
export function resolveRef(from: string, reference: string): string | null {
  const text = reference.trim().replaceAll('\\', '/');
  if (!text || /^([a-z]:|\/|[a-z][\w+.-]*:\/\/)/i.test(text)) return null;
  const names = from.split('/').slice(0, -1);
  for (const name of text.split('/')) {
    if (!name || name === '.') continue;
    if (name !== '..') names.push(name);
    else if (names.pop() === undefined) return null;
  }
  return names.join('/') || null;
}

export function vaultFolder(folder: HostFolder, desktop: OrvaneDesktop | undefined): VaultFolder | null {
  if (folder.path && desktop?.createFile && desktop.removeFile) return onDesktop(folder.path, desktop);
  return folder.handle && folder.writable ? inBrowser(folder.handle) : null;
}

function onDesktop(root: string, desktop: OrvaneDesktop): VaultFolder {
  const slash = root.includes('\\') && !root.includes('/') ? '\\' : '/';
  const full = (path: string) => [root.replace(/[\\/]+$/, ''), ...(path ? cleanRel(path).split('/') : [])].join(slash);
  const holder = async (path: string) => {
    const names = cleanRel(path).split('/').slice(0, -1);
    for (let i = 1; i <= names.length; i++) {
      const folder = full(names.slice(0, i).join('/'));
      // somebody else may make it at the same moment
      if (!(await desktop.exists!(folder))) await desktop.makeDir!(folder).catch(() => {});
    }
  };
  return {
    label: root,
    exclusive: true,
    async read(path, stamped) {
      // a mutex may be taken away, and made anew, between two looks
      for (let tries = 1; await desktop.exists!(full(path)); tries++) {
        try {
          return await desktop.readFile!(full(path), stamped);
        } catch (error) {
          if (tries === 5) throw error;
        }
      }
      return null;
    },
    async write(path, bytes, known) {
      await holder(path);
      await desktop.writeFile!(full(path), bytes, known);
    },
    async create(path, bytes) {
      await holder(path);
      return desktop.createFile!(full(path), bytes);
    },
    remove: (path) => desktop.removeFile!(full(path)),
    list: async (path) => (await desktop.listDir!(full(path))) ?? [],
    stamp: desktop.stamp && ((path) => desktop.stamp!(full(path))),
    file: async (path) => pathFile(full(path), desktop),
  };
}

const WAIT = 400; // ms in which another writer's file would show

function inBrowser(handle: FileSystemDirectoryHandle): VaultFolder {
  const folderOf = async (names: string[], create: boolean) => {
    let folder = handle;
    for (const name of names) folder = await folder.getDirectoryHandle(name, { create });
    return folder;
  };
  const missing = (error: unknown) => (['NotFoundError', 'TypeMismatchError'].includes((error as { name?: string }).name ?? '') ? null : Promise.reject(error));
  const split = (path: string) => {
    const names = cleanRel(path).split('/');
    return { name: names.pop()!, names };
  };
  const fileAt = async (path: string) => {
    const { name, names } = split(path);
    return folderOf(names, false).then((folder) => folder.getFileHandle(name)).then((found) => found.getFile()).catch(missing);
  };
  const self: VaultFolder = {
    label: handle.name,
    exclusive: false,
    async read(path, stamped) {
      const file = await fileAt(path);
      if (file) stamped?.(stampOf(file));
      return file && new Uint8Array(await file.arrayBuffer());
    },
    async stamp(path) {
      const file = await fileAt(path);
      return file && stampOf(file);
    },
    async write(path, bytes, known) {
      const file = known === undefined ? null : await fileAt(path);
      if (file && stampOf(file) !== known) throw changedMeanwhile(path);
      const { name, names } = split(path);
      await writeStream(await (await folderOf(names, true)).getFileHandle(name, { create: true }), new Blob([bytes as Uint8Array<ArrayBuffer>]));
    },
    /// Looks, writes and reads back what is there a moment later: two who write at once see that they did.
    async create(path, bytes) {
      if (await self.read(path)) return false;
      await self.write(path, bytes);
      await new Promise((done) => setTimeout(done, WAIT));
      const now = await self.read(path);
      return now?.length === bytes.length && now.every((byte, i) => byte === bytes[i]);
    },
    async remove(path) {
      const { name, names } = split(path);
      await folderOf(names, false).then((folder) => folder.removeEntry(name)).catch(missing);
    },
    async list(path) {
      const folder = await folderOf(path ? cleanRel(path).split('/') : [], false).catch(missing);
      const found: { name: string; dir: boolean }[] = [];
      if (folder) for await (const [name, entry] of folder.entries()) found.push({ name, dir: entry.kind === 'directory' });
      return found;
    },
    async file(path) {
      const { name, names } = split(path);
      return hostFile({ name, handle: await (await folderOf(names, false)).getFileHandle(name), writable: true });
    },
  };
  return self;
}
