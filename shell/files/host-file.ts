/// A file that was handed to the application, whichever way it came: by a picker, a drop, the system or
/// the desktop host. Its content is read only when it is asked for.

import type { OrvaneDesktop } from '../../base/desktop';

export interface HostFile {
  readonly id: string;
  readonly name: string;
  readonly size: number | null; // bytes
  readonly lastModified: number | null; // ms since 1970
  readonly type: string; // media type, or empty
  readonly path: string | null; // in the desktop host
  readonly handle: FileSystemFileHandle | null; // where the browser gives one
  readonly writable: boolean; // may be written back in place
  file(): Promise<File>;
  bytes(): Promise<Uint8Array>;
  text(): Promise<string>;
}

export interface HostFileSource extends Partial<Omit<HostFile, 'id' | 'file' | 'bytes' | 'text'>> {
  file?: File | null;
  read?: () => Promise<Uint8Array>;
}

export function hostFile(source: HostFileSource): HostFile {
  const { name = '', size = null, lastModified = null, type = '', path = null, handle = null, writable = false, read } = source;
  let cached = source.file ?? null;
  const record: HostFile = {
    id: freshId(),
    name,
    size,
    lastModified,
    type,
    path,
    handle,
    writable,
    async file() {
      if (cached) return cached;
      if (handle) cached = await handle.getFile();
      else if (read) cached = new File([(await read()) as BlobPart], name, { type });
      else throw new Error(`host: nothing to read for ${name}`);
      return cached;
    },
    async bytes() {
      if (path && read && !cached) return read();
      return new Uint8Array(await (await record.file()).arrayBuffer());
    },
    async text() {
      return new TextDecoder().decode(await record.bytes());
    },
  };
  return record;
}

/// A file of this machine, by its path, read through the desktop host.
export function pathFile(path: string, desktop: OrvaneDesktop): HostFile {
  return hostFile({
    name: lastPart(path),
    path,
    writable: true,
    read: async () => {
      if (!desktop.readFile) throw new Error(`host: nothing to read for ${lastPart(path)}`);
      return desktop.readFile(path);
    },
  });
}

/// A file that came without a way back: from a file input or a plain drop.
export function fromFile(file: File): HostFile {
  const { name, size, lastModified, type } = file;
  return hostFile({ name, size, lastModified, type, file });
}

export const lastPart = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

/// 32 random hexadecimal digits, also where the page isn't served securely.
export function freshId(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
