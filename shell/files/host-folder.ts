/// A folder that the person handed over. Files in it are named by relative paths with "/" between the
/// parts, and no path leads out of it.

import type { OrvaneDesktop } from '../../base/desktop';
import { toBlob, toBytes, type FileData } from './data';
import { lastPart } from './host-file';

export interface HostFolder {
  readonly name: string;
  readonly path: string | null; // in the desktop host
  readonly handle: FileSystemDirectoryHandle | null; // in a browser
  readonly writable: boolean;
  read(path: string): Promise<Uint8Array>;
  write(path: string, data: FileData): Promise<void>;
  /// The files inside, sorted, down to so many levels of subfolders. Names that begin with a point are left out.
  list(depth?: number): Promise<string[]>;
}

const DEPTH = 6;

export function desktopFolder(path: string, desktop: OrvaneDesktop): HostFolder {
  const separator = path.includes('\\') && !path.includes('/') ? '\\' : '/';
  const full = (relative: string) => {
    const parts = checkedParts(relative).join(separator);
    return path.endsWith(separator) ? path + parts : path + separator + parts;
  };
  return {
    name: lastPart(path) || path,
    path,
    handle: null,
    writable: true,
    async read(relative) {
      const file = full(relative);
      if (!desktop.readFile) throw new Error(`host: nothing to read for ${relative}`);
      return desktop.readFile(file);
    },
    async write(relative, data) {
      const file = full(relative);
      if (!desktop.writeFile) throw new Error(`host: ${relative} can't be written here.`);
      await desktop.writeFile(file, await toBytes(data));
    },
    async list(depth = DEPTH) {
      const top = path.length > 1 && /[\\/]$/.test(path) ? path.slice(0, -1) : path;
      const found: string[] = [];
      const walk = async (folder: string, prefix: string, level: number) => {
        for (const { name, dir } of (await desktop.listDir?.(folder)) ?? []) {
          if (!name || name.startsWith('.')) continue;
          if (!dir) found.push(prefix + name);
          else if (level < depth) {
            await walk(folder.endsWith(separator) ? folder + name : folder + separator + name, `${prefix}${name}/`, level + 1);
          }
        }
      };
      await walk(top, '', 0);
      return found.sort();
    },
  };
}

export function browserFolder(handle: FileSystemDirectoryHandle, writable: boolean): HostFolder {
  const fileOf = async (relative: string, create: boolean) => {
    const parts = checkedParts(relative);
    const name = parts.pop()!;
    let folder = handle;
    for (const part of parts) folder = await folder.getDirectoryHandle(part, { create });
    return folder.getFileHandle(name, { create });
  };
  return {
    name: handle.name,
    path: null,
    handle,
    writable,
    async read(relative) {
      const file = await (await fileOf(relative, false)).getFile();
      return new Uint8Array(await file.arrayBuffer());
    },
    async write(relative, data) {
      checkedParts(relative);
      if (!writable) throw new Error(`host: the folder ${handle.name} was opened for reading only.`);
      await writeStream(await fileOf(relative, true), toBlob(data));
    },
    async list(depth = DEPTH) {
      const found: string[] = [];
      const walk = async (folder: FileSystemDirectoryHandle, prefix: string, level: number) => {
        for await (const [name, entry] of folder.entries()) {
          if (name.startsWith('.')) continue;
          if (entry.kind === 'file') found.push(prefix + name);
          else if (level < depth) await walk(entry as FileSystemDirectoryHandle, `${prefix}${name}/`, level + 1);
        }
      };
      await walk(handle, '', 0);
      return found.sort();
    },
  };
}

/// The browser writes into a copy and puts it in the file's place on closing, so a failure leaves the file whole.
export async function writeStream(handle: FileSystemFileHandle, data: Blob): Promise<void> {
  const stream = await handle.createWritable();
  try {
    await stream.write(data);
  } catch (error) {
    await stream.abort().catch(() => {});
    throw error;
  }
  await stream.close();
}

/// The parts of a relative path. One that is empty, absolute or leads upwards is refused.
export function checkedParts(path: string): string[] {
  const text = String(path).replaceAll('\\', '/');
  const parts = text.split('/').filter((part) => part && part !== '.');
  if (!parts.length || text.startsWith('/') || /^[A-Za-z]:/.test(text) || parts.includes('..')) {
    throw Object.assign(new Error(`host: ${JSON.stringify(path)} is not a path inside the folder.`), { code: 'outside' });
  }
  return parts;
}
